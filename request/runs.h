#pragma once

// Runs a request that is set up. The answer is KN_OK, or {3, code} when the processor fails.
// Request and channels stay as the run left them.

#include "request/overlay_request.h"

// These also answer a whole KN_Status that is thrown during the run. Other exceptions pass.
KN_Status KN_Request_Run(const KN_OverlayRequest& request);
KN_Status KN_Request_Run_Track(const KN_OverlayRequest& request, int32_t track);

// A run of a validation, whose name goes to the logs. It catches nothing.
KN_Status KN_Request_Run_Validate_Step(const KN_OverlayRequest& request, const char* name);

// The kinds of features in the two layers of a relate run.
enum class KN_Pairing { area_area, line_area, point_area, line_line, point_line, point_point };

// Makes the passes that decide the relation (ovproc/base/relation_codes.h); reference_loader.h
// reads their records. Throws KN_STATUS_RELATION_OPTION, before anything runs, for a relation that
// the pairing has no passes for, and whatever is thrown during the run.
KN_Status KN_Request_Run_Relate(const KN_OverlayRequest& request, KN_Pairing pairing,
                                KN_OPTION relation);
