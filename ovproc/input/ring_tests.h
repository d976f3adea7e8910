#pragma once

// Tells from the coordinates of a ring what lies in it or near it, without the segment store.

#include <algorithm>
#include <cmath>

#include "ovproc/base/geometry.h"
#include "ovproc/base/nearest.h"
#include "runtime/record_pool.h"

// 1 when a way from A to B leads north past a place, -1 when it leads south past it, else 0.
inline int32_t ov_passes(const OvPoint& at, const OvPoint& a, const OvPoint& b) {
  return (b.y > at.y) - (a.y > at.y);
}

// What a segment of a ring adds to the number of times that the ring runs clockwise around a place
// beside it: only segments east of the place count.
inline int32_t ov_turns_of(const OvPoint& at, const OvPoint& a, const OvPoint& b) {
  const int32_t passed = ov_passes(at, a, b);
  return passed && ov_orientation(at, a, b) == -passed ? passed : 0;
}

inline bool ov_lies_near(const OvPoint& at, const OvPoint& a, const OvPoint& b, int64_t distance) {
  constexpr OvCoord kPlace{0, 0};
  const auto seen_from_place = [&at](const OvPoint& p) {
    return OvCoord{static_cast<double>(p.x - at.x), static_cast<double>(p.y - at.y)};
  };
  const OvCoord nearest = ov_nearest_on_segment(kPlace, seen_from_place(a), seen_from_place(b));
  return ov_squared_distance(nearest, kPlace) <= std::pow(static_cast<double>(distance), 2);
}

// As KN_RecordPool_Count, for many tests at once.
inline void ov_count_tests(KN_PoolSet& pools, int64_t count) {
  int32_t& countdown = pools.memory.poll_countdown;
  countdown -= static_cast<int32_t>(std::min<int64_t>(countdown, count));
  if (countdown == 0) KN_RecordPool_Poll(pools);
}
