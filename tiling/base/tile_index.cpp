/*
 * Keeps a list of which features each tile has to load, and how many segments they bring. Features
 * are gathered first, then sorted by class and id and dealt to the top tiles; when a tile is
 * divided, its list is dealt on to the children. Lists hold positions in the sorted features, so
 * sorting must come before dealing and the order must not change afterwards. As positions are
 * dealt in rising order, each list is itself sorted by class.
 */
#include "tiling/base/tile_index.h"

#include <algorithm>
#include <utility>

#include "host/mbr.h"
#include "host/shape_buffer.h"
#include "runtime/out_of_memory.h"
#include "runtime/status.h"

namespace {

constexpr int32_t kFeatureSite = 1145, kTileSite = 1146, kMemberSite = 1147;

std::pair<int32_t, int64_t> key_of(const KN_IndexedFeature& feature) {
  return {feature.class_number, feature.id};
}

// Most hosts give each class in order. That leaves two runs, of which the second may be the lower.
void sort_by_key(std::deque<KN_IndexedFeature>& features) {
  // Keys 2, 3, 1 form the runs 2, 3 and 1: the last is below the first, so a rotation suffices.
  // Keys 1, 4, 2, 5 overlap and are merged. Where there are more than two runs, everything after
  // the first is sorted into one beforehand.
  const auto second = std::ranges::is_sorted_until(features, {}, key_of);
  if (!std::ranges::is_sorted(second, features.end(), {}, key_of))
    std::ranges::stable_sort(second, features.end(), {}, key_of);
  // The test for a second run also keeps front and back from being called on an empty list.
  if (second != features.end() && key_of(features.back()) < key_of(features.front()))
    std::rotate(features.begin(), second, features.end());
  else
    std::ranges::inplace_merge(features, second, {}, key_of);
}

KN_Mbr reach_of(const KN_TileFeatureIndex& index, int32_t position) {
  return KN_Mbr_Widened(index.features[position].envelope, index.margin);
}

void add_to_tile(const KN_TileFeatureIndex& index, KN_TileMembers& members, int32_t position) {
  // Comes before the counts, so a list that cannot grow leaves them as they were. If input and
  // overlay are the same class, a feature counts for both.
  KN_Insert_At_Site(kMemberSite, [&] { members.positions.push_back(position); });
  const KN_IndexedFeature& feature = index.features[position];
  if (feature.class_number == index.input_class) members.input_segments += feature.segments;
  if (feature.class_number == index.overlay_class) members.overlay_segments += feature.segments;
}

}  // namespace

void KN_TileFeatureIndex_Add_Feature(KN_TileFeatureIndex& index, int32_t class_number,
                                     const KN_Feature& feature) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape);
  // Positions are int32_t, so the list stops growing before one could overflow.
  if (index.features.size() >= INT32_MAX) throw SkipListError{};
  KN_Insert_At_Site(kFeatureSite, [&] {
    index.features.push_back({class_number, KN_Shape_Segments(layout), feature.id,
                              KN_Shape_Box(feature.shape, layout),
                              static_cast<int32_t>(index.features.size())});
  });
}

void KN_TileFeatureIndex_Assign_Tiles(KN_TileFeatureIndex& index, const KN_TileTree& tree) {
  sort_by_key(index.features);
  KN_Grow_At_Site(kTileSite, index.tiles, tree.tiles.size());
  for (int32_t position = 0; position < std::ssize(index.features); ++position) {
    const KN_TileRange range = KN_TileTree_Top_Range(tree, reach_of(index, position));
    // A feature whose widened envelope meets no top tile ends the run with a status, as it would
    // otherwise be missing from the result unnoticed.
    if (range.first_row >= range.end_row || range.first_column >= range.end_column)
      throw KN_STATUS_OUTSIDE_TILES;
    // Top tiles lie row by row: with 4 columns, row 2 and column 1 give index 9. The 64-bit row
    // keeps the product from overflowing.
    for (int64_t row = range.first_row; row < range.end_row; ++row)
      for (int32_t column = range.first_column; column < range.end_column; ++column)
        add_to_tile(index, index.tiles[row * range.columns + column], position);
  }
}

void KN_TileFeatureIndex_Split_Tile_Keep(KN_TileFeatureIndex& index, const KN_Tile& tile) {
  if (!tile.children.back()) throw KN_STATUS_NO_CURRENT_TILE;
  // Grown up to the last child's id before the loop, because growing inside it could move the very
  // list being read. A feature that reaches several children enters the list of each.
  KN_Grow_At_Site(kTileSite, index.tiles, tile.children.back()->id);
  for (const int32_t position : index.tiles[tile.id - 1].positions) {
    const KN_Mbr reach = reach_of(index, position);
    for (const KN_Tile* child : tile.children)
      if (KN_Mbr_Meets(reach, child->extent))
        add_to_tile(index, index.tiles[child->id - 1], position);
  }
}

void KN_TileFeatureIndex_Split_Tile(KN_TileFeatureIndex& index, const KN_Tile& tile) {
  KN_TileFeatureIndex_Split_Tile_Keep(index, tile);
  KN_TileFeatureIndex_Delete_Member_List(index, tile.id);
}

void KN_TileFeatureIndex_Delete_Member_List(KN_TileFeatureIndex& index, int32_t tile) {
  // Assigning a new vector gives the memory back, which clear() would not. The segment counts
  // remain.
  if (tile <= std::ssize(index.tiles)) index.tiles[tile - 1].positions = std::vector<int32_t>();
}

KN_Mbr KN_TileFeatureIndex_Envelope(const KN_TileFeatureIndex& index, int32_t class_number,
                                    int64_t id) {
  // Needs the sorted order, and a class and id that are in the index.
  return std::ranges::lower_bound(index.features, std::pair(class_number, id), {}, key_of)
      ->envelope;
}

const KN_TileMembers& KN_TileFeatureIndex_Find_Tile(const KN_TileFeatureIndex& index,
                                                    int32_t tile) {
  static const KN_TileMembers none;
  return tile <= std::ssize(index.tiles) ? index.tiles[tile - 1] : none;
}

std::span<const int32_t> KN_TileFeatureIndex_Members_Of_Class(const KN_TileFeatureIndex& index,
                                                              const KN_TileMembers& members,
                                                              int32_t class_number) {
  // Works by binary search, since the list is sorted by class. Positions 0, 3, 5, 8 of classes 1,
  // 1, 2, 2 give 5 and 8 for class 2.
  return std::ranges::equal_range(members.positions, class_number, {}, [&](int32_t position) {
    return index.features[position].class_number;
  });
}

KN_Mbr KN_TileFeatureIndex_Print_Tile_Ratio(const KN_TileFeatureIndex& index,
                                            const KN_TileStatus& tile) {
  // Joins the envelopes without the margin, whether or not a log is written. Features may stick
  // out of the tile, so the ratio can exceed 1.
  KN_Mbr extent = KN_EMPTY_MBR;
  for (const int32_t position : KN_TileFeatureIndex_Find_Tile(index, tile.id).positions)
    extent = KN_Mbr_Union(extent, index.features[position].envelope);
  if (!KN_Log_Enabled()) return extent;
  if (KN_Mbr_Is_Empty(extent))
    KN_Log_Print_Both("-- Tile is empty\n");
  else
    KN_Log_Print_Both("-- Chunk/tile area ratio: %f\n",
                      KN_Mbr_Area(extent) / KN_Mbr_Area(tile.extent));
  return extent;
}
