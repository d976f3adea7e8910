#pragma once

// Areas that all grow by one distance are dissolved before anything is outlined: boundaries between
// neighbours would be outlined in vain.

#include "buffer/frame.h"

// The second identifier of slivers in what the next function answers: no dissolve has made their
// rings.
constexpr int64_t kSliverMark = 1;

// The areas of a cache dissolved into a new one, a feature for each polygon, at the graph's
// tolerance. Holes and inlets that the buffers close may be gone. Of slivers, of which the dissolve
// may leave nothing, the edges follow (slivers.h).
std::unique_ptr<knfeaturecache> KN_Buffer_Dissolve_Input(KN_BufferOperation& op,
                                                         knfeaturecache& input);
