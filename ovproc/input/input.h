#pragma once

// The first phase of every run: maps coordinates to the grid and loads all layers into the segment
// store. What a failed call has set up goes with the run.

#include "ovproc/base/work_area.h"

// The whole phase. When it sets the parameters' no_features, no store was made: the run opens and
// closes its sinks, writes its report and ends well. It leaves its settings to later runs all the
// same, since those that continue it need a mapping.
void ov_input_run(OvWorkArea& work);

// Its steps besides those of ovproc/input/extents.h, for runs that read their input themselves. The
// source check says which layers' feature 1 is an ordinary one. The store set-up needs started
// pools and leaves an empty store with tolerances, frame and input switches; it can be repeated
// once the pools are released.
void ov_input_check_sources(OvParamBlock& params);
void ov_input_init_store(OvWorkArea& work);
