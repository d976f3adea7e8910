#pragma once

// One request through all phases of the processor. Results lie afterwards in the sinks that the
// request switched on, usually result channels in the context's current channel cache. The answer
// is 0, OV_GROUP_EMPTY when the run went well but its selected group of areas was empty, or the
// status of what failed. A host that stops the run, and what breaks a limit, is thrown as KN_Status
// {3, status} once everything is released.

#include "glenvor/request.h"

int32_t Ovproc_Run(const OverlayControlData& request);

// The same on one of the parallel tracks 1 to 10, logging to the track's log.
int32_t Ovproc_Run_Track(const OverlayControlData& request, int32_t track);
