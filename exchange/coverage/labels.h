#pragma once

// After the output, each label learns its polygon and is entered in that polygon's centroid, which
// names 100 at most. Failures are thrown (failure.h).

#include "ovproc/base/work_area.h"

// A label keeps the user identifier of the source's label that it came from.
void KN_Coverage_Transfer_Labels(OvWorkArea& work);

// It takes the identifier of its polygon.
void KN_Coverage_Transfer_Labels_By_Id(OvWorkArea& work);
