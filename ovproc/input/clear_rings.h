#pragma once

// Spares a run of points and areas the outlines that no point lies near, which are most of them.
// All that the run could tell of such a ring is which points lie in it, and that the coordinates
// tell at once. Rings near a point enter the store, with the tolerance and all that follows.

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
  void add_areas_around(KN_PoolSet& pools, const OvPoint& at, int32_t lists,
                        OvClassList& around) const;

 private:
  struct Point {
    OvPoint at;
    std::size_t last_answer;  // its number, from 1; 0: none
  };
  struct Band {
    int64_t ymin, ymax;
    std::size_t begin, end;  // of its points, which go by X
  };
  struct Answer {
    std::size_t before;  // another of the same point, or 0
    OvClassKey area;
    int32_t turns;  // of the ring around the point, clockwise
  };
  struct Inside {
    std::size_t point;
    int32_t turns;
  };

  template <class Visit>
  bool each_point_in(const OvBox& box, Visit visit) const;

  const int64_t clear_distance_;
  OvLooks looks_;
  std::vector<Point> points_;
  std::vector<Band> bands_;  // from south to north
  std::vector<Answer> answers_;
  std::vector<Inside> inside_;  // the ring at hand
};
