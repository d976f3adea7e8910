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

// Where one place lies, seen from another.
inline OvCoord ov_from_to(const OvPoint& a, const OvPoint& b) {
  return {static_cast<double>(b.x - a.x), static_cast<double>(b.y - a.y)};
}

inline bool ov_lies_near(const OvPoint& at, const OvPoint& a, const OvPoint& b, double distance) {
  constexpr OvCoord kPlace{0, 0};
  const OvCoord nearest = ov_nearest_on_segment(kPlace, ov_from_to(at, a), ov_from_to(at, b));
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

// All that lies no further from a way than a distance, and little else.
class OvCorridor {
 public:
  OvCorridor(const OvWay& way, int64_t distance)
      : from_(way.from),
        way_(ov_from_to(way.from, way.to)),
        reach_(static_cast<double>(2 * distance + kLostByRounding)),
        box_(way.box().grown(distance)) {}

  bool meets(const OvBox& box) const { return box_.meets(box) && !lies_beside(box); }

 private:
  // In doubles, where coordinates lie as far apart as they can.
  static constexpr int64_t kLostByRounding = 16;

  // Whether all corners of a box lie on one side. Twice its middle is without a fraction.
  bool lies_beside(const OvBox& box) const {
    const auto x = static_cast<double>(box.xmin - from_.x + (box.xmax - from_.x)),
               y = static_cast<double>(box.ymin - from_.y + (box.ymax - from_.y)),
               width = static_cast<double>(box.xmax - box.xmin) + reach_,
               height = static_cast<double>(box.ymax - box.ymin) + reach_;
    return std::abs(way_.x * y - way_.y * x) > std::abs(way_.x) * height + std::abs(way_.y) * width;
  }

  OvPoint from_;
  OvCoord way_;
  double reach_;
  OvBox box_;
};

inline bool ov_cross(const OvWay& a, const OvWay& b) {
  return ov_orientation(a.from, b.from, b.to) != ov_orientation(a.to, b.from, b.to) &&
         ov_orientation(b.from, a.from, a.to) != ov_orientation(b.to, a.from, a.to);
}

// Where two ways cross: which share of the first lies before that place.
inline double ov_share_before_crossing(const OvWay& a, const OvWay& b) {
  const OvCoord way = ov_from_to(a.from, a.to), across = ov_from_to(b.from, b.to),
                to_b = ov_from_to(a.from, b.from);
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

// Twice the ground within a ring that runs clockwise.
inline double ov_twice_ground(std::span<const OvPoint> ring) {
  double ground = 0;
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const OvCoord a = ov_from_to(ring[0], ring[i - 1]), b = ov_from_to(ring[0], ring[i]);
    ground += b.x * a.y - a.x * b.y;
  }
  return ground;
}
