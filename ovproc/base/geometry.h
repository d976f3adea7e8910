#pragma once

// Points, boxes and orientation on the grid.
//
// Signs of cross products decide the order of the segment store and so the topology. They are taken
// in doubles where those decide surely, and in 128-bit integers where they do not, so that they
// never contradict each other. Differences of data coordinates stay below 2^54 and their products
// fit.

#include <algorithm>
#include <cmath>
#include <cstdint>

struct OvPoint {
  int64_t x, y;
  constexpr bool operator==(const OvPoint&) const = default;
};

struct OvBox {
  int64_t xmin, xmax, ymin, ymax;

  constexpr bool meets(const OvBox& other) const {
    return xmax >= other.xmin && xmin <= other.xmax && ymax >= other.ymin && ymin <= other.ymax;
  }
};

// Lower Y first, then lower X.
constexpr bool ov_point_before(const OvPoint& a, const OvPoint& b) {
  return a.y != b.y ? a.y < b.y : a.x < b.x;
}

// The sign of a * d - b * c for differences of data coordinates.
inline int ov_cross_sign(int64_t a, int64_t b, int64_t c, int64_t d) {
  const double left = static_cast<double>(a) * static_cast<double>(d);
  const double right = static_cast<double>(b) * static_cast<double>(c);
  const double difference = left - right;
  // Four roundings of at most half a unit in the last place each stay far below this bound.
  if (std::fabs(difference) > 1e-15 * (std::fabs(left) + std::fabs(right)))
    return difference > 0 ? 1 : -1;
  __extension__ using Wide = __int128;
  const Wide exact = static_cast<Wide>(a) * d - static_cast<Wide>(b) * c;
  return exact > 0 ? 1 : exact < 0 ? -1 : 0;
}

// Where P lies from the directed line A to B: 1 left, -1 right, 0 on it.
inline int ov_orientation(const OvPoint& p, const OvPoint& a, const OvPoint& b) {
  return ov_cross_sign(b.x - a.x, b.y - a.y, p.x - a.x, p.y - a.y);
}

// The side test of the sweeps: 0 when P is A or B, 1 when it lies left of the line from A to B,
// else 2.
inline int ov_sweep_side(const OvPoint& p, const OvPoint& a, const OvPoint& b) {
  if (p == a || p == b) return 0;
  return ov_orientation(p, a, b) > 0 ? 1 : 2;
}
