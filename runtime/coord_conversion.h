#pragma once

// Coordinates on the integer grid. All geometry is computed on signed 64-bit integers; this record
// says how coordinates map to them. Every processor run sets its own mapping up; the context keeps
// the last one, with which results are turned back into coordinates.

#include <cstdint>
#include <limits>

constexpr int64_t OV_GRID_NULL = int64_t{1} << 62;       // a missing Z or M
constexpr int64_t OV_GRID_LIMIT = int64_t{1} << 53;      // largest coordinate on the grid
constexpr double OV_NO_VALUE = -1.7976931348623157e308;  // a missing Z or M coordinate
constexpr double OV_NO_VALUE_BELOW = -1e38;              // M (and Z) below this is missing

enum class OvRounding : int32_t {
  centred = 0,       // origin in the middle of the extent, halves away from zero
  false_origin = 1,  // origin below all data, halves upwards
};

struct OvCoordXY {
  double x_origin = 0, y_origin = 0;
  double scale = 0;  // grid units per coordinate unit
  double inverse_scale = 0;
  double xmin = 0, xmax = 0, ymin = 0, ymax = 0;
  int64_t grid_xmin = 0, grid_xmax = 0, grid_ymin = 0, grid_ymax = 0;
};

// The mapping of Z or of M.
struct OvCoordValue {
  int32_t present = 0;
  double origin = 0, scale = 0, inverse_scale = 0;
  double null_value = 0;  // the coordinate of a missing value
  double minimum = 0, maximum = 0;
};

struct OvCoordConversion {
  OvCoordXY xy;
  OvCoordValue z;
  OvCoordValue m;
  OvRounding rounding = OvRounding::centred;
};

// A double as a grid value. What does not fit, and what is no number, becomes the smallest integer,
// which every range check refuses.
inline int64_t ov_to_integer(double value) {
  if (!(value > -9.2e18 && value < 9.2e18)) return std::numeric_limits<int64_t>::min();
  return static_cast<int64_t>(value);
}

// The nearest integer, halves away from zero. Not llround: the sum is rounded first, as stored
// grids expect.
inline int64_t ov_round(double value) {
  constexpr double kWholeFrom = int64_t{1} << 52;  // adding a half would make odd numbers even
  if (value >= kWholeFrom || value <= -kWholeFrom) return ov_to_integer(value);
  return ov_to_integer(value < 0 ? value - 0.5 : value + 0.5);
}

inline int64_t ov_coord_to_grid(double value, double origin, double scale, OvRounding rounding) {
  const double t = (value - origin) * scale;
  return rounding == OvRounding::centred ? ov_round(t) : ov_to_integer(t + 0.5);
}

inline int64_t ov_coord_x_to_grid(const OvCoordConversion& c, double x) {
  return ov_coord_to_grid(x, c.xy.x_origin, c.xy.scale, c.rounding);
}
inline int64_t ov_coord_y_to_grid(const OvCoordConversion& c, double y) {
  return ov_coord_to_grid(y, c.xy.y_origin, c.xy.scale, c.rounding);
}

// A distance or coordinate back from the grid.
inline double ov_coord_from_grid(double grid, double origin, double scale, double inverse_scale,
                                 OvRounding rounding) {
  return (rounding == OvRounding::centred ? grid * inverse_scale : grid / scale) + origin;
}
inline double ov_coord_x_from_grid(const OvCoordConversion& c, int64_t x) {
  return ov_coord_from_grid(static_cast<double>(x), c.xy.x_origin, c.xy.scale, c.xy.inverse_scale,
                            c.rounding);
}
inline double ov_coord_y_from_grid(const OvCoordConversion& c, int64_t y) {
  return ov_coord_from_grid(static_cast<double>(y), c.xy.y_origin, c.xy.scale, c.xy.inverse_scale,
                            c.rounding);
}

// Both at once, as any record of an x and a y.
template <class Point, class GridPoint>
Point ov_coord_xy_from_grid(const OvCoordConversion& c, const GridPoint& at) {
  return {ov_coord_x_from_grid(c, at.x), ov_coord_y_from_grid(c, at.y)};
}

// Missing values come back as the Z null value, or OV_NO_VALUE for M.
inline double ov_coord_z_from_grid(const OvCoordConversion& c, int64_t z) {
  if (!c.z.present || z == OV_GRID_NULL) return c.z.null_value;
  return ov_coord_from_grid(static_cast<double>(z), c.z.origin, c.z.scale, c.z.inverse_scale,
                            c.rounding);
}
inline double ov_coord_m_from_grid(const OvCoordConversion& c, int64_t m) {
  if (!c.m.present || m == OV_GRID_NULL) return OV_NO_VALUE;
  return ov_coord_from_grid(static_cast<double>(m), c.m.origin, c.m.scale, c.m.inverse_scale,
                            c.rounding);
}
