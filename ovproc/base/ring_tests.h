#pragma once

// Tells from the coordinates of a ring what lies in it or near it, without the segment store.

#include <algorithm>
#include <cmath>
#include <span>

#include "ovproc/base/geometry.h"
#include "ovproc/base/nearest.h"

// 1 when a way from A to B leads north past a place, -1 when it leads south past it, else 0.
inline int32_t ov_passes(const OvPoint& at, const OvPoint& a, const OvPoint& b) {
  return (b.y > at.y) - (a.y > at.y);
}

// What a segment of a ring adds to the number of times that the ring runs clockwise around a place
// beside it: only segments west of the place count.
inline int32_t ov_turns_of(const OvPoint& at, const OvPoint& a, const OvPoint& b) {
  const int32_t passed = ov_passes(at, a, b);
  return passed && ov_orientation(at, a, b) == -passed ? passed : 0;
}

inline bool ov_lies_near(const OvPoint& at, const OvPoint& a, const OvPoint& b, double distance) {
  constexpr OvCoord kPlace{0, 0};
  const auto seen_from_place = [&at](const OvPoint& p) {
    return OvCoord{static_cast<double>(p.x - at.x), static_cast<double>(p.y - at.y)};
  };
  const OvCoord nearest = ov_nearest_on_segment(kPlace, seen_from_place(a), seen_from_place(b));
  return ov_squared_distance(nearest, kPlace) <= distance * distance;
}

// From one vertex of a line or ring to the next.
struct OvWay {
  OvPoint from, to;

  OvBox box() const {
    return {std::min(from.x, to.x), std::max(from.x, to.x), std::min(from.y, to.y),
            std::max(from.y, to.y)};
  }
  bool comes_near(const OvPoint& at, double distance) const {
    return ov_lies_near(at, from, to, distance);
  }
};

inline bool ov_cross(const OvWay& a, const OvWay& b) {
  return ov_orientation(a.from, b.from, b.to) != ov_orientation(a.to, b.from, b.to) &&
         ov_orientation(b.from, a.from, a.to) != ov_orientation(b.to, a.from, a.to);
}

// Where two ways cross: which share of the first lies before that place.
inline double ov_share_before_crossing(const OvWay& a, const OvWay& b) {
  const auto between = [](const OvPoint& from, const OvPoint& to) {
    return OvCoord{static_cast<double>(to.x - from.x), static_cast<double>(to.y - from.y)};
  };
  const OvCoord way = between(a.from, a.to), across = between(b.from, b.to),
                to_b = between(a.from, b.from);
  return (to_b.x * across.y - to_b.y * across.x) / (way.x * across.y - way.y * across.x);
}

inline OvPoint ov_point_along(const OvWay& way, double share) {
  return {way.from.x + std::llround(share * static_cast<double>(way.to.x - way.from.x)),
          way.from.y + std::llround(share * static_cast<double>(way.to.y - way.from.y))};
}

// Whether two ways cross far from the ends of both, or keep away from each other.
inline bool ov_meet_plainly(const OvWay& a, const OvWay& b, double distance) {
  return !a.comes_near(b.from, distance) && !a.comes_near(b.to, distance) &&
         !b.comes_near(a.from, distance) && !b.comes_near(a.to, distance);
}
inline bool ov_keep_apart(const OvWay& a, const OvWay& b, double distance) {
  return ov_meet_plainly(a, b, distance) && !ov_cross(a, b);
}

// The last vertex of a ring repeats the first: its ways count from 1.
inline OvWay ov_way(std::span<const OvPoint> ring, std::size_t number) {
  return {ring[number - 1], ring[number]};
}

// Whether two ways of a ring keep apart. Those next to each other may only lead away.
inline bool ov_parts_keep_apart(const OvWay& way, const OvWay& other, double distance) {
  if (other.from == way.to)
    return !way.comes_near(other.to, distance) && !other.comes_near(way.from, distance);
  return other.to == way.from ? ov_parts_keep_apart(other, way, distance)
                              : ov_keep_apart(way, other, distance);
}
