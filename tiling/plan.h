#pragma once

// What a driver decides before its first tile runs: how finely to tile, and how large a result may
// be. All of it runs on the caller's thread.

#include "tiling/base/tile_index.h"

// The initial tiling of a parallel overlay whose features are assigned to the top tiles. Tiles that
// can give no result under the overlay's type are withdrawn. The others are split, down to a level
// limit, until `factor` times their segments fit in memory. Where there are no more than four, one
// that holds most of a large input is split too. What is left waits for the tracks.
//
// A split that more than doubles the segments is the last of its line. For areas it stays, and the
// children are locked; for lines and points it is undone.
void KN_Tiling_Initial_Areas(KN_TileTree& tree, KN_TileFeatureIndex& index, KN_OPTION type,
                             double factor);
void KN_Tiling_Initial_Lines_Points(KN_TileTree& tree, KN_TileFeatureIndex& index,
                                    int32_t level_limit, KN_OPTION type, double factor);

// The way there for a new tree: its top tiles over the extent, and the features assigned to them.
void KN_Tiling_Start_PRL(KN_TileTree& tree, KN_TileFeatureIndex& index, const KN_Mbr& extent);

// Sets the context's two limits for the segments of a result feature. The upper one is `low` with
// 1.24 GB of memory, rises to `high` at 3.4 GB, and the lower one is 3/7 of it; neither is below
// 50,000.
void KN_Tiling_Max_Segs_Per_Feature(KN_Context& context, int32_t low, int32_t high,
                                    double available_bytes);

// The first level down to the bottom one at which `factor` times an even share of the segments fits
// in memory. The start level when that is deeper, or when none fits.
int32_t KN_Tiling_Choose_Top_Level(KN_Context& context, int64_t segments, int32_t start_level,
                                   int32_t bottom_level, int32_t factor);
