#pragma once

// The tiled integration, for operations that use it as one of their steps.

#include <cstdio>

#include "glenvor/records.h"

struct KN_IntegrationTiling {
  const KN_Mbr* extent;  // null: the graph's
  KN_Class* tile_class;  // may be null
  int32_t start_level, bottom_level;
  FILE* log;  // may be null
};

// KN_Graph_Integrate_Tiled, but it throws its failure. It counts as an operation, so inside another
// that counts it writes no logs. Slots 1 and 2 of the graph's context must be free. It closes no
// class but those that it has opened itself.
void KN_Graph_Integrate_Tiled_Core(KN_Graph& graph, const KN_IntegrationTiling& tiling);
