#pragma once

// A run cuts everything that it reads with each other. But where points or lines are related to
// areas, nobody asks how these lie to each other: where they lie a hundred deep, cutting them takes
// most of the time and gigabytes of memory. So they are shared out to several runs.

#include <vector>

#include "relate/input.h"

// The areas of the second input in shares, each an image in which they keep their numbers. None
// when one run over all of them is better. Throws what opening tables and channel records do.
std::vector<KN_BlockPtr<KN_ClassImage>> KN_Relate_Share_Areas(const KN_RelateCall& call,
                                                              const KN_RelateInputs& inputs);
