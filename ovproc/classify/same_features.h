#pragma once

#include "ovproc/base/segment_store.h"

// Whether the same features run along two segments, in whichever direction.
bool ov_same_features(const OvHalfSegment& a, const OvHalfSegment& b);
