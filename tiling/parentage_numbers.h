#pragma once

// Keeps the parentage of areas apart that are dissolved in several runs.
//
// Where the outlines of two areas meet, one run ends a stretch, also when both come from the same
// source. A later run sees only what is left of them, and would take both stretches for one. So
// until the last run each stretch of the input goes by a number of its own.

#include <cstdint>
#include <vector>

#include "glenvor/records.h"

class KN_ParentageNumbers {
 public:
  // Puts new numbers in the place of an area's sources.
  void number(KN_Feature& area);

  // Puts the sources back in what runs have made of such areas, as one run would write them.
  void restore(KN_Feature& area) const;

 private:
  std::vector<int32_t> sources_;  // of number n at n - 1
};
