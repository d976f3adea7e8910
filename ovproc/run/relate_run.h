#pragma once

// A run that makes its layers planar and classifies them, but builds no result: it writes which
// features meet to the channel ".binrel" (ovproc/base/relation_codes.h). Answers and failures are
// those of Ovproc_Run.

#include "glenvor/request.h"
#include "ovproc/base/relation_codes.h"

KN_Status Ovproc_Run_Relate(const OverlayControlData& request, OvRelateCode code);
