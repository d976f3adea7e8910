/*
 * Works out the scale and origin that turn coordinates in doubles into whole numbers on a grid,
 * and refuses grid values outside the valid limits. The centred setups put the origin in the
 * middle of a range and derive the scale from the digits that its numbers can keep.
 * ov_coord_setup_all runs them on a scratch mapping and turns the result into false-origin
 * parameters, which ov_coord_setup_host weighs against the host's own. The checks read limits from
 * the frame, so ov_coord_set_valid_ranges has to run after the mapping is set and before them.
 */
#include "ovproc/base/coords.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>

#include "glenvor/tolerance.h"
#include "ovproc/base/tolerances.h"
#include "runtime/log.h"

namespace {

// Neither empty nor endless, nor no number at all.
bool is_range(double range) {
  return range > 0 && std::isfinite(range);
}

// Caps the digits on either side of the origin. A range then spans at most 2 * 10^9 units, which a
// signed 32-bit integer can count, or 2 * 10^15 for kind 3, still below 2^53, up to which doubles
// hold whole numbers exactly.
double largest_digits(int32_t precision) {
  return precision == 3 ? 15 : 9;
}

// The decimal digits that a range of this size keeps on the grid when its coordinates have
// `significant` ones.
double range_digits(double significant, double minimum, double maximum, double size) {
  // Digits spent on the distance from zero are lost to the range: from 4,000,000 to 4,001,000 with
  // 15 significant ones, 15 - 6 + 3 leaves 12. With both ends at 0 and a size put in place of the
  // empty range, the result is plus infinity, which the caller's cap brings down.
  return significant - ov_whole_log10(std::max(std::fabs(minimum), std::fabs(maximum))) +
         ov_whole_log10(size);
}

// The centred mapping of a Z or M range; false when it is empty.
bool setup_value(OvCoordValue& value, int32_t precision, double minimum, double maximum) {
  value.minimum = minimum;
  value.maximum = maximum;
  const double range = maximum - minimum;
  if (!is_range(range)) return false;
  const double digits =
      std::min(range_digits(15, minimum, maximum, range), largest_digits(precision));
  value.present = 1;
  // The range covers 2 * 10^digits units, half of them on either side of the origin. From 0 to 100
  // with kind 3, the digits are 15 - 2 + 2 = 15 and the scale is 2 * 10^13.
  value.scale = 2 * std::pow(10.0, digits) / range;
  value.inverse_scale = 1 / value.scale;
  value.origin = (minimum + maximum) / 2;
  return true;
}

void set_extent(OvCoordXY& xy, double xmin, double ymin, double xmax, double ymax) {
  xy.xmin = xmin;
  xy.xmax = xmax;
  xy.ymin = ymin;
  xy.ymax = ymax;
}

void set_xy_grid_extent(OvCoordConversion& c) {
  // The conversions work from the mapping itself, so scale and origins have to be set before this
  // is called.
  c.xy.grid_xmin = ov_coord_x_to_grid(c, c.xy.xmin);
  c.xy.grid_xmax = ov_coord_x_to_grid(c, c.xy.xmax);
  c.xy.grid_ymin = ov_coord_y_to_grid(c, c.xy.ymin);
  c.xy.grid_ymax = ov_coord_y_to_grid(c, c.xy.ymax);
}

// The grid is made for sides of this length.
void set_centred_xy(OvCoordConversion& c, int32_t precision, double width, double height) {
  if (!is_range(width)) throw OV_EXTENT_X_EMPTY;
  if (!is_range(height)) throw OV_EXTENT_Y_EMPTY;
  const double significant = precision == 1 ? 7 : 15;
  // One scale serves both axes, so the axis with fewer digits to spare decides. Dividing by the
  // longer side keeps both within 10^digits of the origin.
  const double digits = std::min({range_digits(significant, c.xy.xmin, c.xy.xmax, width),
                                  range_digits(significant, c.xy.ymin, c.xy.ymax, height),
                                  largest_digits(precision)});
  c.xy.scale = 2 * std::pow(10.0, digits) / std::max(width, height);
  c.xy.inverse_scale = 1 / c.xy.scale;
  c.xy.x_origin = (c.xy.xmin + c.xy.xmax) / 2;
  c.xy.y_origin = (c.xy.ymin + c.xy.ymax) / 2;
  set_xy_grid_extent(c);
}

void ask_host(const OverlayControlData& request, OvCoordParams& params) {
  ov_check(request.GraphPrecisionHook(request.ProgressImage, &params.xy_scale, &params.false_x,
                                      &params.false_y, &params.z_scale, &params.false_z,
                                      &params.m_scale, &params.false_m));
  if (!(params.xy_scale > 0)) throw OV_GRAPH_XY_SCALE;
}

OvCoordValue false_origin_value(double scale, double origin, double minimum, double maximum) {
  OvCoordValue value;
  value.present = maximum > minimum;
  value.origin = origin;
  value.scale = scale;
  // An empty range arrives with scale 0 from ov_coord_setup_all; its inverse becomes 0 and not
  // infinity.
  value.inverse_scale = scale != 0 ? 1 / scale : 0;
  value.minimum = minimum;
  value.maximum = maximum;
  return value;
}

void set_false_origin(OvCoordConversion& c, const OvCoordParams& params, const OvExtent& extent) {
  c.rounding = OvRounding::false_origin;
  c.xy.scale = params.xy_scale;
  c.xy.inverse_scale = 1 / params.xy_scale;
  c.xy.x_origin = params.false_x;
  c.xy.y_origin = params.false_y;
  set_extent(c.xy, extent.xmin, extent.ymin, extent.xmax, extent.ymax);
  set_xy_grid_extent(c);
  c.z = false_origin_value(params.z_scale, params.false_z, extent.zmin, extent.zmax);
  c.m = false_origin_value(params.m_scale, params.false_m, extent.mmin, extent.mmax);
  c.z.null_value = extent.z_null;
}

// The finest grid for an extent, unless it is too flat for one.
bool allows(const OvExtent& extent, OvCoordParams& finest) {
  try {
    // The parameters are assigned last in there, so a refusal leaves them as they were. An endless
    // Z or M range is refused too.
    ov_coord_setup_all(3, extent, finest);
    return true;
  } catch (const OvprocStatEnum) {
    return false;
  }
}

}  // namespace

double ov_whole_log10(double value) {
  // Cut towards zero and not down: 600,000 gives 5, and 0.005 gives -2, not -3.
  return std::trunc(std::log10(value));
}

void ov_coord_setup_xy(OvCoordConversion& c, int32_t precision, double xmin, double ymin,
                       double xmax, double ymax) {
  set_extent(c.xy, xmin, ymin, xmax, ymax);
  set_centred_xy(c, precision, xmax - xmin, ymax - ymin);
}

void ov_coord_setup_any_xy(OvCoordConversion& c, int32_t precision, const OvExtent& extent) {
  const double flattest = precision == 1 ? 10 : 1000;  // floats have no digits to spare
  set_extent(c.xy, extent.xmin, extent.ymin, extent.xmax, extent.ymax);
  const double width = c.xy.xmax - c.xy.xmin, height = c.xy.ymax - c.xy.ymin;
  const double longer = std::max(width, height), size = longer == 0 ? 1 : longer;
  // A side below a thousandth of the longer one (a tenth for kind 1) counts as equally long. For
  // 5000 by 2 with kind 3 and Y near 4,000,000, the true height would leave 15 - 6 + 0 = 9 digits,
  // the replaced one 12. The stored extent and the origin keep the true sides.
  const auto unless_flat = [=](double side) { return side * flattest < size ? size : side; };
  set_centred_xy(c, precision, unless_flat(width), unless_flat(height));
}

void ov_coord_setup_z(OvCoordConversion& c, int32_t precision, double zmin, double zmax,
                      double null_value) {
  if (!setup_value(c.z, precision, zmin, zmax)) throw OV_EXTENT_Z_EMPTY;
  c.z.null_value = null_value;
}

void ov_coord_setup_m(OvCoordConversion& c, int32_t precision, double mmin, double mmax) {
  if (!setup_value(c.m, precision, mmin, mmax)) throw OV_EXTENT_M_EMPTY;
}

void ov_coord_setup_all(int32_t precision, const OvExtent& extent, OvCoordParams& params) {
  OvCoordConversion c;
  ov_coord_setup_xy(c, precision, extent.xmin, extent.ymin, extent.xmax, extent.ymax);
  if (extent.zmax > extent.zmin) ov_coord_setup_z(c, precision, extent.zmin, extent.zmax, 0);
  if (extent.mmax > extent.mmin) ov_coord_setup_m(c, precision, extent.mmin, extent.mmax);
  // The false origin lies a twentieth of a side below the minimum, so that the data lie above 0 on
  // the grid: X from 1000 to 3000 gets 900. Z and M start at their minimum itself.
  params = {
      .xy_scale = c.xy.scale,
      .false_x = extent.xmin - (extent.xmax - extent.xmin) / 20,
      .false_y = extent.ymin - (extent.ymax - extent.ymin) / 20,
      .z_scale = c.z.scale,
      .false_z = extent.zmin,
      .m_scale = c.m.scale,
      .false_m = extent.mmin,
  };
}

void ov_coord_setup_host(OvWorkArea& work, const OvExtent& extent) {
  const OverlayControlData& request = work.params->request;
  OvCoordParams params;
  if (request.ZeroTolerance || !request.GraphPrecisionHook) {
    ov_coord_setup_all(3, extent, params);
  } else {
    ask_host(request, params);
    // A tolerance of a few grid units would move vertices by a good part of itself. An extent that
    // allows no finer grid keeps the host's.
    const double tolerance = work.params->xy_requested;
    OvCoordParams finer;
    // The product is the tolerance in grid units: 0.001 at a scale of 1000 is 1. The order of the
    // tests matters, as the finer parameters hold nothing of use until allows has filled them.
    if (tolerance > 0 && tolerance * params.xy_scale < kFinestGridTolerance &&
        allows(extent, finer) && finer.xy_scale > params.xy_scale) {
      // The origin changes with the scale: measured from the host's origin, values would grow with
      // the larger scale, towards the upper limit. Z and M keep what the host gave.
      params.xy_scale = finer.xy_scale;
      params.false_x = finer.false_x;
      params.false_y = finer.false_y;
    }
  }
  set_false_origin(work.frame.mapping, params, extent);
}

void ov_coord_setup_empty(OvWorkArea& work) {
  const OverlayControlData& request = work.params->request;
  const OvCoordParams plain{.xy_scale = 1, .z_scale = 1, .m_scale = 1};
  OvCoordParams params = plain;
  try {
    if (request.GraphPrecisionHook) ask_host(request, params);
  } catch (const OvprocStatEnum) {
    // The hook may have written some values before the failure, so all go back to the plain ones.
    params = plain;
  }
  // The extent is the single point at the false origin. Z and M ranges stay empty, so neither
  // counts as present, though their scales are kept.
  set_false_origin(work.frame.mapping, params,
                   {.xmin = params.false_x,
                    .ymin = params.false_y,
                    .xmax = params.false_x,
                    .ymax = params.false_y,
                    .z_null = OV_NO_VALUE});
}

void ov_coord_set_valid_ranges(OvCoordFrame& frame) {
  const bool centred = frame.mapping.rounding == OvRounding::centred;
  frame.xy_low = frame.zm_low = centred ? -OV_GRID_LIMIT : 0;
  frame.xy_high = frame.zm_high = OV_GRID_LIMIT;
}

void ov_coord_check_range(const OvCoordFrame& frame, const OvPoint& p) {
  if (ov_coord_in_range(frame, p)) return;
  // The point is known to be outside here, so what is not X must be Y. One that is outside in both
  // is reported for X.
  const bool is_x = p.x < frame.xy_low || p.x > frame.xy_high;
  const char axis = is_x ? 'X' : 'Y';
  if (KN_Log_Enabled()) {
    KN_Log_Print(stdout, "Bad %c coordinate at: %" PRId64 " %" PRId64 "\n", axis, p.x, p.y);
    KN_Log_Print_Both("%c coord out of extent at: %f %f\n", axis,
                      ov_coord_x_from_grid(frame.mapping, p.x),
                      ov_coord_y_from_grid(frame.mapping, p.y));
  }
  throw is_x ? OV_X_OUT_OF_RANGE : OV_Y_OUT_OF_RANGE;
}

void ov_coord_check_z(const OvCoordFrame& frame, int64_t z) {
  // A null passes before the limits are looked at, since it stands for no height that could be
  // measured against them.
  if (z == OV_GRID_NULL || (z >= frame.zm_low && z <= frame.zm_high)) return;
  if (KN_Log_Enabled()) {
    const double value = ov_coord_z_from_grid(frame.mapping, z);
    KN_Log_Print(stdout, "Bad Z coordinate: %f\n", value);
    KN_Log_Print(KN_Log_Stream(), "Z coord out of extent: %f\n", value);
  }
  throw OV_Z_OUT_OF_RANGE;
}

void ov_coord_check_m(const OvCoordFrame& frame, int64_t m) {
  if (m == OV_GRID_NULL || (m >= frame.zm_low && m <= frame.zm_high)) return;
  if (KN_Log_Enabled()) KN_Log_Print_Both("Bad M of %f\n", ov_coord_m_from_grid(frame.mapping, m));
  throw OV_M_OUT_OF_RANGE;
}

KN_Status KN_GetFenwoldConvParamsFromExtents(KN_OPTION precision, const KN_Mbr* extent, double zmin,
                                             double zmax, double mmin, double mmax,
                                             double* xy_scale, double* false_x, double* false_y,
                                             double* z_scale, double* false_z, double* m_scale,
                                             double* false_m) {
  if (!extent || !xy_scale || !false_x || !false_y || !z_scale || !false_z || !m_scale || !false_m)
    return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  const int32_t kind = ov_precision_kind(precision);
  if (!kind) return {KN_KIND_ENGINE, KN_STATUS_BAD_PRECISION};
  return KN_Guarded([&] {
    OvCoordParams params;
    // The caller's values are written only after this has returned, so an extent that it refuses
    // leaves them untouched.
    ov_coord_setup_all(kind,
                       {.xmin = extent->xmin,
                        .ymin = extent->ymin,
                        .xmax = extent->xmax,
                        .ymax = extent->ymax,
                        .zmin = zmin,
                        .zmax = zmax,
                        .mmin = mmin,
                        .mmax = mmax,
                        .z_null = 0},
                       params);
    *xy_scale = params.xy_scale;
    *false_x = params.false_x;
    *false_y = params.false_y;
    *z_scale = params.z_scale;
    *false_z = params.false_z;
    *m_scale = params.m_scale;
    *false_m = params.false_m;
    return KN_OK;
  });
}
