#pragma once

// Which pairs of features a relate leaves to runs, and how these share them.

#include <cstddef>
#include <vector>

#include "relate/outlines.h"

// So many features may lie over each other in a run without need.
constexpr std::ptrdiff_t kMostStrangers = 50;

struct KN_OpenPair {
  int32_t a, b;  // places; a feature that is open by itself is its own partner
};

// The features of each run, by place. Every pair comes together in one of them. The first run also
// has something of each input. `in_one_run` asks for no other.
std::vector<std::vector<int32_t>> KN_Relate_Share_Out(KN_Outlines& outlines,
                                                      const KN_RelateInputs& inputs,
                                                      const std::vector<KN_OpenPair>& open,
                                                      bool in_one_run);
