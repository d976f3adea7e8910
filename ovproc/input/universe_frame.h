#pragma once

// The frame that encloses all data in the store says what the outside belongs to: feature 1 of each
// layer that has an outside, and the layers of points and lines.

#include "ovproc/base/work_area.h"

// Called once on a store that is set up and empty.
void ov_input_add_universe_frame(OvWorkArea& work);
