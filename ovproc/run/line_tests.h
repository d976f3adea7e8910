#pragma once

// Runs that answer a question about lines and write nothing: they load the lines from the request's
// first layer, make them planar and look at the segments. Each sets its answer only with KN_OK. A
// run that ends early is thrown, as with Ovproc_Run.

#include "glenvor/request.h"

// About the lines of the records a + 1 and b + 1: whether they have all segments in common. Lines
// of one vertex whose values differ do not.
KN_Status Ovproc_Test_Features_Coincide(const OverlayControlData& request, int32_t a, int32_t b,
                                        bool& coincide);

// Whether the layer's lines cross or touch themselves. A ring may end where it starts.
KN_Status Ovproc_Test_Line_Self_Intersect(const OverlayControlData& request, bool& meets);
