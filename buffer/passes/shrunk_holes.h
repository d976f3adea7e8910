#pragma once

// The holes of a large area that grows. Nothing but a hole's own ring reaches far into it, so what
// is left of it is found without the area and the other holes. A country may have a hundred
// thousand lakes.

#include "buffer/passes/steps.h"

// Marks the holes of up to a stretch in an area that a dissolve has made, and answers the area with
// what the distance leaves of them in their place. Its other rings are as they were, and have yet
// to be outlined. The image is renewed.
std::vector<int32_t> KN_Buffer_Shrink_Holes(KN_BufferOperation& op, KN_WorkImage& image,
                                            KN_AreaOutlining how, int32_t* area);
