#pragma once

// One request through all phases of the processor. Results lie afterwards in the sinks that the
// request switched on, usually result channels in the context's current channel cache. The answer
// is KN_OK, OV_GROUP_EMPTY when the run went well but its selected group of areas was empty, or the
// status of what failed. A host that stops the run, and what breaks a limit, is thrown, with kind 3
// too, once everything is released.

#include "glenvor/request.h"

KN_Status Ovproc_Run(const OverlayControlData& request);

// The same on one of the parallel tracks 1 to 10, logging to the track's log.
KN_Status Ovproc_Run_Track(const OverlayControlData& request, int32_t track);
