#pragma once

// The tile stage of a dissolve, which the buffers use too.

#include <cstdio>

#include "request/feature_cache.h"
#include "tiling/base/box_index.h"
#include "tiling/parentage_numbers.h"

constexpr int32_t kNoSegmentLimit = -1;

struct KN_TiledDissolve {
  KN_Mbr extent;  // that is cut into tiles; what lies beyond it may be cut off
  knfeaturecache& input;
  KN_FeatureBoxIndex& index;  // has a box for every area of the input
  KN_Class& output;
  KN_OPTION parts;  // single or multi

  KN_Class* tile_class = nullptr;
  int32_t start_level = 1, bottom_level = 1;  // the bottom level is at least 15
  FILE* log = nullptr;

  // Takes the results in place of the host, each under the identifier that follows its highest.
  // Those of a multi-part dissolve still come as one.
  knfeaturecache* queue = nullptr;

  // Those of the input's parentage; null when that names its sources.
  const KN_ParentageNumbers* numbers = nullptr;

  int32_t most_tile_segments = kNoSegmentLimit;  // a tile with more is split
};

// Dissolves all areas of the input, without rows. It takes two free slots, and a third and fourth
// to cut up an oversized result. On every way out the context has the slots, the current channel
// cache, the memory cache and the no-progress flag that it had; its limits for the segments of a
// feature stay set. The input's reader is gone afterwards: finish the cache again to read it.
//
// Reports a cycle of steps and closes no class. Throws its failures; results that were handed over
// before stay.
void KN_Areas_Dissolve_Tiled_Core(const KN_TiledDissolve& dissolve);
