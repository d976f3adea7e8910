#pragma once

// A run of points and areas can skip the outlines that no point lies near, which are most of them.
// All that it could tell of such a ring is which points lie in it, and that the coordinates tell at
// once. Rings near a point enter the store, with the tolerance and all that follows.

#include <vector>

#include "ovproc/base/ring_index.h"
#include "ovproc/input/feature_record.h"

class OvClearRings {
 public:
  // Takes the points that are in the store. What moves a point must move it by less than half of
  // the clear distance.
  OvClearRings(OvWorkArea& work, int64_t clear_distance);

  // Whether a ring is clear of all points. It then counts as around those that lie in it, and must
  // not enter the store. Its record has been read.
  bool take(const OvFeatureRecord& record);

  // Adds the taken rings that lie around a vertex. `around` is the sum of so many lists of the
  // store, and each of these lacks them.
  void add_areas_around(KN_PoolSet& pools, const OvPoint& at, int32_t lists, OvClassList& around);

 private:
  // A ring around all points of a node, or around a single one.
  struct Answer {
    std::size_t before;  // the number of another one around the same, from 1; 0: none
    OvClassKey area;
    int32_t turns;  // of the ring, clockwise
  };
  struct Inside {
    std::size_t place;
    int32_t turns;
  };

  bool look_through(const std::vector<OvPoint>& ring);

  std::vector<OvPoint> points_;  // neighbours follow each other
  std::vector<OvNode> nodes_;    // of a tree of them
  std::vector<Answer> answers_;
  std::vector<std::size_t> last_answers_;  // of each point; then of each node, once one has any
  OvRingIndex ring_;                       // the one at hand
  std::vector<Inside> inside_;
  std::vector<Answer> found_;  // around the vertex at hand
  const int64_t clear_distance_;
};
