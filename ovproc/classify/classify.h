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

// For the point output, once the store is classified: whether the run's expression selects a point
// of layer 1 that lies in or on these features, all counted as layer 2 or each as its own layer. 1,
// 0, or OV_DISSOLVE_POINT when the expression dissolves boundaries.
int32_t ov_classify_eval_point(const OvWorkArea& work, const OvClassList* features);
int32_t ov_classify_eval_point_list(const OvWorkArea& work, const OvClassList* features);
