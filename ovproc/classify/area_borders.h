#pragma once

// Tells where areas end, and nothing of what lies inside them. An integration gives every area its
// own outline back, and an overlay that is not planar as much of it as is selected: where hundreds
// lie over each other, lists of all that cover a segment's sides would take far more time and
// memory than the outlines themselves.

#include "ovproc/base/work_area.h"

// Selects the same sides as the classifications that it stands for. Afterwards the lists of a
// selected segment name the areas of which something is left only on its left side, and those of
// which it is only on its right one.
void ov_classify_area_borders(OvWorkArea& work);

// The same for a run that merges areas, and so cannot tell before its polygons are there what they
// consist of: of all areas that cover some of them. Does nothing in other runs.
void ov_classify_merged_borders(OvWorkArea& work);
