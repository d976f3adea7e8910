#pragma once

// Replaces a segment by its pieces, in the middle of a sweep.

#include "ovproc/base/work_area.h"
#include "ovproc/crack/split_points.h"

// `position` is where the sweep stands. It moves back so far that the sweep meets every new piece
// from there on: at the first half, or at a second half that is marked as changed. Pieces that
// equal stored segments become part of them.
void ov_crack_split_segment(OvWorkArea& work, OvHalfSegment* half, const OvSplitList& points,
                            OvHalfSegment*& position);
