#pragma once

// Where each feature of a tile feature cache lies, and which features belong to each tile. A
// feature is a member of every tile that its envelope meets or touches, so neighbours share some.
//
// All features are added first, then assigned to the top tiles, and handed down whenever a tile is
// split. There is no lock inside. While tracks run, finding and splitting tiles needs
// KN_ActionLock; the features, and the members of a tile that was taken, can be read without.
// Missing memory throws KN_STATUS_BOOKKEEPING_MEMORY.

#include <deque>
#include <span>
#include <vector>

#include "tiling/base/tile_tree.h"

struct KN_IndexedFeature {
  int32_t class_number;  // as the cache knows it
  int32_t segments;
  int64_t id;
  KN_Mbr envelope;     // of a point the point
  int32_t number = 0;  // in the order in which they were added
};

struct KN_TileMembers {
  // Positions among the index's features, ordered by class and identifier. Empty once they are
  // handed down; the counts stay.
  std::vector<int32_t> positions;
  int64_t input_segments = 0, overlay_segments = 0;

  int64_t segments() const { return input_segments + overlay_segments; }
};

struct KN_TileFeatureIndex {
  // Whose segments are counted. The two differ also when a class is overlaid with itself.
  int32_t input_class = -1, overlay_class = -1;

  // Set before tiles are assigned: envelopes count as so much wider on all sides.
  double margin = 0;

  std::deque<KN_IndexedFeature> features;  // may be very many, so they are never moved together
  std::deque<KN_TileMembers> tiles;        // of tile n at n - 1; they never move
};

// Throws as KN_Shape_Read_Layout does.
void KN_TileFeatureIndex_Add_Feature(KN_TileFeatureIndex& index, int32_t class_number,
                                     const KN_Feature& feature);

// Makes the features members of the top tiles. KN_STATUS_OUTSIDE_TILES for one that meets none.
void KN_TileFeatureIndex_Assign_Tiles(KN_TileFeatureIndex& index, const KN_TileTree& tree);

// Hands the members of a tile that has just been split to its children; KN_STATUS_NO_CURRENT_TILE
// when it has none. The second form leaves them to the tile as well.
void KN_TileFeatureIndex_Split_Tile(KN_TileFeatureIndex& index, const KN_Tile& tile);
void KN_TileFeatureIndex_Split_Tile_Keep(KN_TileFeatureIndex& index, const KN_Tile& tile);

void KN_TileFeatureIndex_Delete_Member_List(KN_TileFeatureIndex& index, int32_t tile);

// ---- Questions

// Of a feature that the index has, once the tiles are assigned.
KN_Mbr KN_TileFeatureIndex_Envelope(const KN_TileFeatureIndex& index, int32_t class_number,
                                    int64_t id);

// A tile that the index does not know has no members.
const KN_TileMembers& KN_TileFeatureIndex_Find_Tile(const KN_TileFeatureIndex& index, int32_t tile);

std::span<const int32_t> KN_TileFeatureIndex_Members_Of_Class(const KN_TileFeatureIndex& index,
                                                              const KN_TileMembers& members,
                                                              int32_t class_number);

// The extent of a tile's members; empty without any. The log gets its ratio to the tile's area.
KN_Mbr KN_TileFeatureIndex_Print_Tile_Ratio(const KN_TileFeatureIndex& index,
                                            const KN_TileStatus& tile);
