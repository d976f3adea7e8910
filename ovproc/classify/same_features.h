#pragma once

#include "ovproc/base/segment_store.h"

// Whether the same features run along two segments, in whichever direction; if asked, also whether
// each that runs along one both ways does so along the other.
bool ov_same_features(const OvHalfSegment& a, const OvHalfSegment& b, bool as_often = false);
