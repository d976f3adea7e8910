#pragma once

// Decides with the run's selection expression what the result is: which sides of a segment are
// selected, which boundaries dissolve, which vertices are nodes. 0 or a status.

#include "ovproc/base/work_area.h"

// Chooses and runs the classifier for the run's result kind and working code, with the passes that
// follow it in tiled runs and for inputs with part identifiers.
int32_t ov_classify_run(OvWorkArea& work);

// The classifiers that other runs ask for by name.
int32_t ov_classify_areas(OvWorkArea& work);
int32_t ov_classify_areas_features(OvWorkArea& work);
int32_t ov_classify_areas_relate(OvWorkArea& work);
int32_t ov_classify_lines(OvWorkArea& work);
