#pragma once

// Random features for tests, written to the result channels like those of a run. They fill the
// extent of the class-image table that is the request's first layer. The same request gives the
// same features. Answers and failures are those of Ovproc_Run.

#include "glenvor/request.h"

// Winding lines of at least 11 and at most about `most_vertices` vertices.
KN_Status Ovproc_Generate_Lines(const OverlayControlData& request, int32_t lines,
                                int32_t most_vertices);
KN_Status Ovproc_Generate_Points(const OverlayControlData& request, int32_t points);
