/*
 * Converts tolerances between the data's units and grid steps, raises those below the grid's
 * minimum and refuses those too large for the extent. For a run, ov_tol_setup does this on a frame
 * whose mapping is already set, and derives the cluster tolerance from the result. The exported
 * functions need no run: they build a frame of their own from an extent, or go by a scale alone. A
 * refusal over the extent is thrown, not returned.
 */
#include "ovproc/base/tolerances.h"

#include <algorithm>

#include "glenvor/tolerance.h"
#include "ovproc/base/coords.h"
#include "runtime/log.h"

namespace {

// A length is only scaled, not shifted, hence the 0 for the offset.
double xy_from_grid(const OvCoordConversion& c, double length) {
  return ov_coord_from_grid(length, 0, c.xy.scale, c.xy.inverse_scale, c.rounding);
}
double z_from_grid(const OvCoordConversion& c, double length) {
  return ov_coord_from_grid(length, 0, c.z.scale, c.z.inverse_scale, c.rounding);
}

void check_extent(const OvCoordFrame& frame, double tolerance) {
  const OvCoordConversion& c = frame.mapping;
  const OvPoint low{ov_coord_x_to_grid(c, c.xy.xmin), ov_coord_y_to_grid(c, c.xy.ymin)};
  const OvPoint high{ov_coord_x_to_grid(c, c.xy.xmax), ov_coord_y_to_grid(c, c.xy.ymax)};
  ov_coord_check_range(frame, low);
  ov_coord_check_range(frame, high);
  if (low == high) return;  // all data at one point: no tolerance can do harm
  const auto exceeds = [=](int64_t from, int64_t to) {
    return tolerance > kToleranceOfExtent * static_cast<double>(to - from);
  };
  // Refused only if too large for width and height alike, so long, narrow data passes. With 1000
  // steps by 0, every positive tolerance exceeds the height's limit of 0, and the width alone
  // decides.
  if (exceeds(low.x, high.x) && exceeds(low.y, high.y)) throw OV_TOLERANCE_TOO_LARGE;
}

void print(const OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  const OvCoordConversion& c = work.frame.mapping;
  const auto row = [&](const char* name, double external, double internal) {
    KN_Log_Print(work.log, "  %s: %19.16f %19.16f\n", name, external, internal);
  };
  KN_Log_Print(work.log, "\n");
  KN_Log_Section(work.log, "TOLERANCES");
  KN_Log_Print(work.log,
               "\n            XY External            XY Internal\n"
               "            -----------            -----------\n");
  row("In ", params.xy_requested, params.xy_requested_grid);
  row("Out", params.xy_used, params.xy_used_grid);
  row("Min", xy_from_grid(c, kMinXYGridTolerance), kMinXYGridTolerance);
  row("C/C", xy_from_grid(c, params.cluster_tolerance), params.cluster_tolerance);
  KN_Log_Print(work.log,
               "\n             Z External             Z Internal\n"
               "             ----------             ----------\n");
  KN_Log_Print(work.log, "  In : %19.16f\n", params.z_tolerance);
  // No external value here: unlike XY, a Z tolerance raised to the minimum is not written back in
  // the data's units.
  KN_Log_Print(work.log, "  Out:                     %19.16f\n", params.z_tolerance_grid);
  row("Min", z_from_grid(c, kMinZGridTolerance), kMinZGridTolerance);
  KN_Log_Print(work.log, "\n");
}

using ExtentTolerance = void (*)(const KN_Mbr&, int32_t, double&);

KN_Status export_for_extent(const char* name, ExtentTolerance compute, const KN_Mbr* extent,
                            KN_OPTION precision, double* tolerance) {
  KN_Log_Operation_Banner(name);
  if (!extent || !tolerance) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  const int32_t kind = ov_precision_kind(precision);
  if (!kind) return {KN_KIND_ENGINE, KN_STATUS_BAD_PRECISION};
  // Both computations can throw through check_extent, so they run under the guard.
  return KN_Guarded([&] {
    compute(*extent, kind, *tolerance);
    return KN_OK;
  });
}

KN_Status export_for_scale(const char* name, double minimum, double scale, OvprocStatEnum refusal,
                           double* tolerance) {
  KN_Log_Operation_Banner(name);
  if (!tolerance) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  // Put this way round, the test refuses NaN as well as zero and negative scales.
  if (!(scale > 0)) return {KN_KIND_PROCESSOR, refusal};
  *tolerance = minimum / scale;
  return KN_OK;
}

}  // namespace

void ov_tol_setup(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  const OvCoordConversion& c = work.frame.mapping;
  params.xy_requested_grid = params.xy_requested * c.xy.scale;
  params.xy_used_grid = params.xy_used * c.xy.scale;
  // Negated so that NaN also ends at the minimum. Both values are replaced, or the external one
  // would no longer match the grid one.
  if (!(params.xy_used_grid >= kMinXYGridTolerance)) {
    params.xy_used_grid = kMinXYGridTolerance;
    params.xy_used = xy_from_grid(c, kMinXYGridTolerance);
  }
  // Comes after the raise, since even the minimum can be too large for a tiny extent.
  check_extent(work.frame, params.xy_used_grid);
  params.cluster_tolerance = kClusterReach * params.xy_used_grid;
  // Zero or less leaves z_tolerance_grid as it was. At a Z scale of 100, a tolerance of 0.5
  // becomes 50 steps, or the minimum if that is more.
  if (params.z_tolerance > 0)
    params.z_tolerance_grid = std::max(kMinZGridTolerance, params.z_tolerance * c.z.scale);
  if (ov_logging(work)) print(work);
}

void ov_tol_for_extent(const KN_Mbr& extent, int32_t precision, double& tolerance) {
  OvCoordFrame frame;
  ov_coord_setup_xy(frame.mapping, precision, extent.xmin, extent.ymin, extent.xmax, extent.ymax);
  // check_extent needs the mapping and the valid ranges, so both are set up before it.
  ov_coord_set_valid_ranges(frame);
  tolerance = xy_from_grid(frame.mapping, kMinXYGridTolerance);
  check_extent(frame, kMinXYGridTolerance);
}

void ov_tol_max_for_extent(const KN_Mbr& extent, int32_t precision, double& tolerance) {
  double smallest;
  // This also throws for an extent too small for the minimum itself. The result goes to a local,
  // so the caller's value is then still unchanged.
  ov_tol_for_extent(extent, precision, smallest);
  tolerance =
      std::min(smallest * kMaxToleranceFactor, kToleranceOfExtent * (extent.xmax - extent.xmin));
}

KN_Status KN_Mbr_Get_Minimum_Tolerance(const KN_Mbr* extent, KN_OPTION precision,
                                       double* tolerance) {
  return export_for_extent("KN_Mbr_Get_Minimum_Tolerance", ov_tol_for_extent, extent, precision,
                           tolerance);
}

KN_Status KN_Mbr_Get_Maximum_Tolerance(const KN_Mbr* extent, KN_OPTION precision,
                                       double* tolerance) {
  return export_for_extent("KN_Mbr_Get_Maximum_Tolerance", ov_tol_max_for_extent, extent, precision,
                           tolerance);
}

// Knows no extent, so the result may still be too large for small data. At a scale of 1000 it is a
// thousandth of the grid minimum.
KN_Status KN_Get_Minimum_XYTolerance(double xy_scale, double* tolerance) {
  return export_for_scale("KN_Get_Minimum_XYTolerance", kMinXYGridTolerance, xy_scale,
                          OV_XY_SCALE_NOT_POSITIVE, tolerance);
}

KN_Status KN_Get_Minimum_ZTolerance(double z_scale, double* tolerance) {
  return export_for_scale("KN_Get_Minimum_ZTolerance", kMinZGridTolerance, z_scale,
                          OV_Z_SCALE_NOT_POSITIVE, tolerance);
}
