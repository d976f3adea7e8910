#pragma once

// Runs that answer a question about lines and write nothing: they load the lines from the request's
// first layer, make them planar and look at the segments. Each answers 0 or a status, and sets its
// answer only with 0. A run that ends early is thrown, as with Ovproc_Run.

#include "glenvor/request.h"

// About the lines of the records a + 1 and b + 1: whether they have all segments in common. Lines
// of one vertex whose values differ do not.
int32_t Ovproc_Test_Features_Coincide(const OverlayControlData& request, int32_t a, int32_t b,
                                      bool& coincide);

// Whether the layer's lines cross or touch themselves. A ring may end where it starts.
int32_t Ovproc_Test_Line_Self_Intersect(const OverlayControlData& request, bool& meets);
