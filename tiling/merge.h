#pragma once

// The first stage of a dissolve: neighbours are merged before strangers.
//
// Where areas lie in heaps, most of their outlines lie deep inside the union, and one run over all
// of them would meet every crossing there. So small groups of neighbours are dissolved first, then
// groups of groups, for as long as that drops some of the segments. What remains covers the same
// ground, but may still overlap: whoever merges dissolves it once more.

#include "request/feature_cache.h"
#include "request/kept_shape.h"
#include "tiling/base/box_index.h"
#include "tiling/parentage_numbers.h"
#include "writers/buffer.h"

struct KN_Merge {
  KN_Context& context;  // may be a track's; the runs take its first free slot
  KN_Graph& graph;
  const KN_FeatureClass& cls;
  const KN_BufferTarget& target;
  bool keeps_origins = false;  // each merged area then names those that lie in it
};

// Merges areas that fit in memory, at the precision of the grid. An area covers what its rings run
// around, whichever way they do. Groups that hardly overlap, or that the processor cannot dissolve,
// stay as they are; other failures are thrown.
KN_KeptShapes KN_Merge_Neighbours(const KN_Merge& merge, KN_KeptShapes areas);

struct KN_MergeBatches {
  knfeaturecache& areas;
  const KN_FeatureBoxIndex& index;         // has a box for each of them
  KN_ParentageNumbers* numbers = nullptr;  // for the parentage, which is dropped without them
  int32_t tracks = 1;

  // The host gets a cycle with a step for each area, and the engine log the segments of each batch.
  // On one track only.
  bool reports = false;
};

// The same for any number of areas. What remains reaches the sink in an order that the tracks have
// no part in, and no two features at a time.
void KN_Areas_Dissolve_Batches(const KN_Merge& merge, const KN_MergeBatches& batches,
                               const KN_BufferSink& sink);
