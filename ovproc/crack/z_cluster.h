#pragma once

// Brings the Z values that meet at one position together where they lie within the Z tolerance.

#include "ovproc/base/work_area.h"

void ov_zcluster_nodes(OvWorkArea& work);
