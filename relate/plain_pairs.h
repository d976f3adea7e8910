#pragma once

// The pairs of lines and areas whose relation shows in their coordinates, without a planar store:
// outlines that cross far from every vertex, features deep inside others, features far apart.
//
// A run hardly moves anything by more than a few tolerances. So a finding holds for it too when it
// keeps to a wide margin. The rest is left to a run over the features that are still open. Only
// where a gap is close to the tolerance could one that is missing there have tipped its answer.

#include <vector>

#include "relate/pairs.h"

struct KN_PlainPairs {
  bool decided = false;  // else every pair is open, and the rest is empty
  std::vector<KN_Link> related{};
  std::vector<bool> open{};  // by place: the features that a run has to relate to each other

  bool is_open(int32_t place) const { return !decided || open[place]; }
};

// Decides what it can, and nothing where most is unclear, or where a run is as fast. Throws what
// reading the inputs' records does, and the status of a host that ends the operation.
KN_PlainPairs KN_Relate_Plain_Pairs(const KN_RelateCall& call, const KN_RelateInputs& inputs);
