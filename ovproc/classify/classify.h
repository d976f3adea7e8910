#pragma once

// Decides with the run's selection expression what the result is: which sides of a segment are
// selected, which boundaries dissolve, which vertices are nodes.

#include "ovproc/base/work_area.h"

// Chooses and runs the classifier for the run's result kind and working code, with the passes that
// follow it in tiled runs and for inputs with part identifiers.
void ov_classify_run(OvWorkArea& work);

// The classifiers that other runs ask for by name.
void ov_classify_areas(OvWorkArea& work);
void ov_classify_areas_features(OvWorkArea& work);
void ov_classify_areas_relate(OvWorkArea& work);
void ov_classify_lines(OvWorkArea& work);

// Whether the run's expression selects a point of layer 1 that lies in or on these features, all
// counted as layer 2 or each as its own layer. Throw OV_DISSOLVE_POINT when the expression
// dissolves boundaries.
bool ov_classify_eval_point(const OvWorkArea& work, const OvClassList* features);
bool ov_classify_eval_point_list(const OvWorkArea& work, const OvClassList* features);
