#pragma once

// The pairs of features whose relation shows in their coordinates, without a planar store: outlines
// that cross far from every vertex, features deep inside others, features far apart.
//
// A run hardly moves anything by more than a few tolerances. So a finding holds for it too when it
// keeps to a wide margin. The rest is left to runs over the features that are still open. Only
// where a gap is close to the tolerance could one that is missing there have tipped its answer.

#include <vector>

#include "relate/pairs.h"

struct KN_PlainPairs {
  std::vector<KN_Link> related{};

  // What is left to relate: the features of one run after the other, by place. Every pair that is
  // still open is together in one of them.
  std::vector<std::vector<int32_t>> runs{};
};

// Decides what it can. Everything is left to one run where most is unclear, and where that is
// faster. Throws what reading the inputs' records does, and the status of a host that ends the
// operation.
KN_PlainPairs KN_Relate_Plain_Pairs(const KN_RelateCall& call, const KN_RelateInputs& inputs);
