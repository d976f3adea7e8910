#pragma once

// A line that runs along a tile border comes out of the tiles on both sides. A seam run would keep
// both copies, but for a planar one where they have the same sources.

#include "tiling/base/output_store.h"
#include "tiling/base/reach.h"

struct KN_GroupingRules {
  bool planar = false;  // a tile has each stretch once, however many lines or passes run along it
  double shortest_spare = kTileDrift;  // tolerances; what is no longer has been lost by no tile
};

// Leaves out of each line piece what others cover, if these come from the same line and another
// tile, and run the same way, hardly beyond the graph's tolerance. Planar pieces may run either
// way. The piece with more lines stays, of two with as many that of the lower tile. Their other
// sources may differ: within the tolerance either tile is right about the areas beside a stretch,
// and about the lines that run along it. A stretch of several lines is left out only if each of
// them has it from elsewhere. One that a line runs twice comes as often as in the tile that has it
// more often. The same goes for an upright line, which has no length. Only the geometry is
// compared, never the tags.
//
// Of a spare part only those stretches are left that no other part of the line comes near: each
// tile has moved them to its neighbour's side.
//
// What is left of a piece is staged anew and takes its place in the store; a new end gets the tag
// of the part that goes on from there. The store is flattened and the seam image finished, and so
// they are afterwards. Throws OV_NO_SUCH_PIECE for a part without end tags, and what the image
// throws.
void KN_TileOutputStore_Group_Pieces(KN_TileOutputStore& store, KN_ClassImage& seam,
                                     const KN_GroupingRules& rules = {});
