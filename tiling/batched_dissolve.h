#pragma once

// The first stage of a dissolve of areas that overlap heavily: each batch of them is dissolved by
// itself, which leaves far fewer segments on the same ground.

#include "request/feature_cache.h"
#include "tiling/base/box_index.h"
#include "tiling/batch_plan.h"

// How far the box of an area reaches beyond it in the index of a dissolve, in tolerances.
constexpr double kDissolveBoxReach = 10;

// `list` names the areas of `input`. Every polygon of every batch is added to `output`, without
// rows and under the context's running number, and to the index, with its box grown within `limit`.
// Both caches are of the class and lie outside slot 1, which the runs take.
//
// {2, 299} when batches are not worth it: the first has kept more than nine tenths of its segments,
// or one that is run only because others were divided. After a failure `output` and the index hold
// what was added until then. Reports a cycle of steps and closes no class; the context's runs
// report no steps from then on.
KN_Status KN_Areas_Dissolve_Batches(const KN_Mbr& limit, KN_Class& cls, knfeaturecache& input,
                                    knfeaturecache& output, KN_FeatureBoxIndex& index,
                                    KN_BatchList& list);
