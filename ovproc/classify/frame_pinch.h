#pragma once

// Lines that cross beside the border of a tile meet its frame in one vertex, unless their angle is
// wide. The short piece between crossing and frame then belongs to all of them, though they do not
// run together: it must not hide the crossing, and counts for each line by itself.

#include <vector>

#include "ovproc/base/work_area.h"

class OvFramePinch {
 public:
  explicit OvFramePinch(OvWorkArea& work) : work_(work) {}

  // Where the crossing lies, seen from a half of a segment that several lines share. When the piece
  // itself lies on the frame, either end may be the crossing.
  enum class Crossing { none, here, at_partner, at_either };
  Crossing find(const OvHalfSegment& half);

 private:
  struct Way {
    OvPoint to;
    OvClassKey line;
  };

  bool lines_part_at_frame(const OvHalfSegment& half);
  bool lies_on_frame(const OvHalfSegment* first_at_point) const;
  bool lines_part(const OvHalfSegment* first_at_point, const OvPoint& from);

  OvWorkArea& work_;
  std::vector<Way> onward_;  // from the frame
};
