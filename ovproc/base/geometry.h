#pragma once

// Points, boxes and orientation on the grid.
//
// Signs of cross products decide the order of the segment store and so the topology. They are taken
// in 128-bit integers, where they never contradict each other; that is also faster than a test in
// doubles first. Differences of data coordinates stay below 2^54, so products fit. The frame's
// limits lie 2^63 apart: never subtract them from each other.

#include <algorithm>
#include <cstdint>

struct OvPoint {
  int64_t x, y;
  constexpr bool operator==(const OvPoint&) const = default;
};

struct OvBox {
  int64_t xmin, xmax, ymin, ymax;
  constexpr bool operator==(const OvBox&) const = default;

  // One branch is faster than four that nobody can foresee.
  constexpr bool meets(const OvBox& other) const {
    return (xmax >= other.xmin) & (xmin <= other.xmax) & (ymax >= other.ymin) &
           (ymin <= other.ymax);
  }
  constexpr bool holds(const OvPoint& p) const {
    return xmin <= p.x && p.x <= xmax && ymin <= p.y && p.y <= ymax;
  }
  constexpr bool holds(const OvBox& other) const { return united(other) == *this; }
  constexpr OvBox grown(int64_t by) const { return {xmin - by, xmax + by, ymin - by, ymax + by}; }
  constexpr OvBox united(const OvBox& other) const {
    return {std::min(xmin, other.xmin), std::max(xmax, other.xmax), std::min(ymin, other.ymin),
            std::max(ymax, other.ymax)};
  }
};

// Lower Y first, then lower X.
constexpr bool ov_point_before(const OvPoint& a, const OvPoint& b) {
  return a.y != b.y ? a.y < b.y : a.x < b.x;
}

// The sign of a * d - b * c for differences of data coordinates.
inline int ov_cross_sign(int64_t a, int64_t b, int64_t c, int64_t d) {
  __extension__ using Wide = __int128;
  const Wide left = static_cast<Wide>(a) * d;
  const Wide right = static_cast<Wide>(b) * c;
  return (left > right) - (left < right);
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
