#pragma once

// Where one segment is to be cut because another comes close to it or crosses it.

#include "ovproc/base/segment_store.h"

struct OvSplitPoint {
  OvPoint at;
  int32_t serial;
  double weight;
  double fraction;  // of the way along the segment
  uint32_t rank;
};

// In the order along the segment, no two at one place.
struct OvSplitList {
  static constexpr int32_t kRoom = 3;

  int32_t count = 0;
  OvSplitPoint points[kRoom];

  const OvSplitPoint* begin() const { return points; }
  const OvSplitPoint* end() const { return points + count; }
};

// What a pass works by, and what it has found so far.
struct OvCrackFindings {
  double tolerance;
  bool only_crossings = false;  // leaves ends alone that lie near a segment, but not on it
  int64_t unstable = 0;         // times that things lay so close together that they will move ...
  int64_t crossings = 0;        // ... among them segments that cross
  int64_t feet = 0;             // cuts beside another segment's end

  int64_t merges() const { return unstable - crossings + feet; }  // in sight
};

// A crossing near an end may wait: when the end has been fitted there may be none.
enum class OvCrossing { none, may_wait, cut };

struct OvCrossingPoint {
  OvCrossing state;
  OvPoint at;
};

// Finds where to cut the target. A crossing that may wait either waits from here on or is settled,
// so that both segments are treated alike. New serials come from the counter, downwards.
OvSplitList ov_crack_split_points(int32_t& last_serial, OvCrackFindings& findings,
                                  OvCrackSegment& target, const OvCrackSegment& other,
                                  OvCrossingPoint& crossing);

// Whether the ends of a segment are about to merge.
bool ov_crack_collapses(const OvCrackSegment& segment, double tolerance);

// Whether two segments neither cut each other nor have ends that are about to merge.
bool ov_crack_stay_apart(OvCrackSegment& a, OvCrackSegment& b, double tolerance);
