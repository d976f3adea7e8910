#pragma once

// The dissolve that the engine uses itself.

#include "request/feature_cache.h"

// Adds one area that covers all areas of `input` to `output`, with the identifier 1 and without
// rows or parentage; nothing when none is left. Both caches are of the class, and lie outside slot
// 1, which the run takes. Reports no progress and closes no class.
//
// KN_STATUS_TOO_MANY_TO_DISSOLVE for more than 30,000,000 segments, OV_CRACK_OVERFLOW where they
// are too dense for one run.
KN_Status KN_Areas_Dissolve_FeatureCache(KN_Class& cls, knfeaturecache& input,
                                         knfeaturecache& output);
