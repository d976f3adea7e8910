#pragma once

// One box for each feature of an in-engine class, and the features that each tile of a dissolve has
// to load. A feature is listed in every tile that its box meets or touches.
//
// All features are added first, each identifier once; then they are assigned to the top tiles and
// handed down whenever a tile is split. There is no lock. Missing memory throws
// KN_STATUS_BOOKKEEPING_MEMORY.

#include <ranges>
#include <span>
#include <vector>

#include "tiling/base/tile_tree.h"

struct KN_FeatureBox {
  int64_t id;
  KN_Mbr box;
};

struct KN_FeatureBoxIndex {
  std::vector<KN_FeatureBox> boxes;  // as added; by identifier once the tiles are assigned

  // Of tile n at n - 1: ascending positions among the boxes. Empty once they are handed down.
  std::vector<std::vector<int32_t>> tiles;
};

// ---- Adding. The box of a feature is the envelope of its shape, that of a point the point. A
// shape without vertices lies nowhere and is left out. Shapes are checked as by
// KN_Shape_Read_Layout.

void KN_FeatureBoxIndex_Add(KN_FeatureBoxIndex& index, int64_t id, const KN_Mbr& box);
void KN_FeatureBoxIndex_Add_Feature(KN_FeatureBoxIndex& index, const KN_Feature& feature);

// Each side moves out by the distance, unless it would then lie beyond the limit: then it stays.
void KN_FeatureBoxIndex_Add_Buffered(KN_FeatureBoxIndex& index, const KN_Mbr& limit,
                                     const KN_Feature& feature, double distance);

// ---- Tiles

// Lists the features in the top tiles, and forgets those of an earlier tree.
// KN_STATUS_OUTSIDE_TILES for a feature that meets none.
void KN_FeatureBoxIndex_Assign_Tiles(KN_FeatureBoxIndex& index, const KN_TileTree& tree);

// Moves the features of a tile that has just been split to its children. KN_STATUS_NO_CURRENT_TILE
// when it has no children, KN_STATUS_OUTSIDE_TILES for a feature that meets none.
void KN_FeatureBoxIndex_Split_Tile(KN_FeatureBoxIndex& index, const KN_Tile& tile);

bool KN_FeatureBoxIndex_Has_Features(const KN_FeatureBoxIndex& index, int32_t tile);

// The identifiers of a tile's features in ascending order, valid until the tile is split.
// KN_STATUS_TILE_EMPTY when it has none.
inline auto KN_FeatureBoxIndex_Select_Tile(const KN_FeatureBoxIndex& index, int32_t tile) {
  if (!KN_FeatureBoxIndex_Has_Features(index, tile)) throw KN_STATUS_TILE_EMPTY;
  return std::span(index.tiles[tile - 1]) |
         std::views::transform([&index](int32_t position) { return index.boxes[position].id; });
}
