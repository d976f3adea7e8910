#pragma once

#include "ovproc/base/work_area.h"

// Whether a crack pass would find nothing to cut and nothing that is about to merge. Only a store
// that has been through a pass is known to have settled.
bool ov_crack_has_settled(OvWorkArea& work);
