#pragma once

// A line that runs along a tile border comes out of the tiles on both sides. A planar seam run
// merges the two copies; any other would keep both.

#include "tiling/base/output_store.h"

// Leaves out of each line piece what a piece of the same key from a tile with a lower id covers,
// running the same way within the graph's tolerance. What one tile holds twice stays twice. The
// same goes for an upright line, which has no length. Only the geometry is compared, never the
// tags.
//
// What is left of a piece is staged anew and takes its place in the store; a new end gets the tag
// of the part that goes on from there. The store is flattened and the seam image finished, and so
// they are afterwards. Throws {3, 289} for a part without end tags, and what the image throws.
void KN_TileOutputStore_Group_Pieces(KN_TileOutputStore& store, KN_ClassImage& seam);
