#pragma once

// Setting up a run's mapping between coordinates and the grid, and checking points against it.

#include "ovproc/base/work_area.h"

// An extent in coordinates with its Z and M ranges; a range is empty while its minimum is not below
// its maximum.
struct OvExtent {
  double xmin = 0, ymin = 0, xmax = 0, ymax = 0;
  double zmin = 0, zmax = 0, mmin = 0, mmax = 0;
  double z_null = 0;
};

struct OvCoordParams {
  double xy_scale = 0, false_x = 0, false_y = 0;
  double z_scale = 0, false_z = 0;
  double m_scale = 0, false_m = 0;
};

// The precision kind of an option; 0 for what is no precision option.
constexpr int32_t ov_precision_kind(KN_OPTION option) {
  return option == KN_OPTION_PRECISION_SINGLE   ? 1
         : option == KN_OPTION_PRECISION_DOUBLE ? 2
         : option == KN_OPTION_PRECISION_FULL   ? 3
                                                : 0;
}

// The power of ten of a value, cut towards zero.
double ov_whole_log10(double value);

// Centred on the extent, with as many digits as the precision kind (1, 2, 3) allows. An empty range
// throws OV_EXTENT_X_EMPTY (X), OV_EXTENT_Y_EMPTY (Y), OV_EXTENT_Z_EMPTY (Z) or OV_EXTENT_M_EMPTY
// (M) and leaves the mapping partly set.
void ov_coord_setup_xy(OvCoordConversion& c, int32_t precision, double xmin, double ymin,
                       double xmax, double ymax);

// The same for features that may lie in a row, or be a single point. The short side of their extent
// is mere rounding then, or nothing, and a grid made for it would be metres wide.
void ov_coord_setup_any_xy(OvCoordConversion& c, int32_t precision, const OvExtent& extent);

void ov_coord_setup_z(OvCoordConversion& c, int32_t precision, double zmin, double zmax,
                      double null_value);
void ov_coord_setup_m(OvCoordConversion& c, int32_t precision, double mmin, double mmax);

// The parameters that a false-origin mapping of the extent would have; scale 0 for an empty Z or M
// range.
void ov_coord_setup_all(int32_t precision, const OvExtent& extent, OvCoordParams& params);

// At a false origin below all data, as the host's graph asks, or as the extent asks.
void ov_coord_setup_host(OvWorkArea& work, const OvExtent& extent);

// The same for a run without data: runs that continue it find a mapping all the same.
void ov_coord_setup_empty(OvWorkArea& work);

// The ranges in which grid values are valid follow from the rounding mode.
void ov_coord_set_valid_ranges(OvCoordFrame& frame);

inline bool ov_coord_in_range(const OvCoordFrame& frame, const OvPoint& p) {
  return p.x >= frame.xy_low && p.x <= frame.xy_high && p.y >= frame.xy_low && p.y <= frame.xy_high;
}

// Throw OV_X_OUT_OF_RANGE and its siblings.
void ov_coord_check_range(const OvCoordFrame& frame, const OvPoint& p);
void ov_coord_check_z(const OvCoordFrame& frame, int64_t z);
void ov_coord_check_m(const OvCoordFrame& frame, int64_t m);
