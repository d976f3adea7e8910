#pragma once

// What the tiles of an integration leave for its end, and that end.

#include "tiling/seams.h"
#include "writers/tiled_integrate.h"

// Its images lie in the channel cache that was current when it was made.
struct KN_IntegrationSeams {
  KN_SeamImage images[4];
  KN_IntegratedPieces areas, lines, points, split_lines;

  // Crossing sources that a tile did not reproduce, by class number and second identifier.
  KN_PairSet unwritten;

  explicit KN_IntegrationSeams(KN_Graph& graph);
};

// Joins the pieces and writes their sources, kind by kind, then deletes those that nobody has
// written. Reports nine steps, and leaves the engine's step offsets at the last. Throws.
void KN_Graph_Integrate_Tiled_Seams(KN_IntegrationSeams& seams);
