#pragma once

// Replaces a segment by its pieces, in the middle of a sweep.

#include "ovproc/base/work_area.h"
#include "ovproc/crack/crack_walk.h"
#include "ovproc/crack/split_points.h"

// The walk will meet every new piece. Pieces that equal stored segments become part of them.
void ov_crack_split_segment(OvWorkArea& work, OvHalfSegment* half, const OvSplitList& points,
                            OvCrackWalk& walk);
