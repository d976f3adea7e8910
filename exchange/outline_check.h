#pragma once

// A file that is cut short or has lost a row leaves outlines open. The processor would take them as
// they are, and give fewer or wrong polygons without a failure.

#include <cstdint>
#include <map>
#include <tuple>

#include "ovproc/base/geometry.h"

// An outline is closed when its pieces, in any order, leave each point as often as they come to it.
class KN_OutlineCheck {
 public:
  // A piece that has the area on its right.
  void add(int64_t area, const OvPoint& from, const OvPoint& to);

  // A piece between two polygons of a layer that divides the plane. Numbers up to 1, the outside,
  // are passed over.
  void add_between(int64_t left, int64_t right, const OvPoint& from, const OvPoint& to);

  // Gaps up to the tolerance, in grid units, are left to the clustering.
  bool all_close(double tolerance) const;

 private:
  void count(int64_t area, const OvPoint& at, int64_t leaving);

  // By area, X and Y: how many more pieces leave than come. Never 0.
  std::map<std::tuple<int64_t, int64_t, int64_t>, int64_t> loose_;
};
