#pragma once

// Routes over the arcs of the run's output coverage, which must be its first layer. Each class of
// the layer's lines becomes a route system, each line a route, and each stretch of it that runs one
// way along one arc at a constant rate of measure a section. Nothing enters the store. Failures are
// thrown (failure.h); OV_COVERAGE_ROUTE_OFF_ARCS for a segment that runs along no arc.

#include "ovproc/base/work_area.h"

void KN_Coverage_Build_Route_Sections(OvWorkArea& work, int32_t layer);
