/*
 * Keeps a box for each feature and, for each tile, a list of positions among those boxes.
 * Assigning sorts the boxes by identifier and fills the top tiles from the row and column range
 * that each box spans; splitting hands a tile's list down to its children. Since the lists hold
 * positions, the boxes must keep their order from then on.
 */
#include "tiling/base/box_index.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "host/mbr.h"
#include "host/shape_buffer.h"
#include "runtime/out_of_memory.h"
#include "runtime/status.h"

namespace {

constexpr int32_t kBoxSite = 1142, kTileSite = 1143, kMemberSite = 1144;

std::optional<KN_Mbr> box_of(const KN_Feature& feature) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape, KN_PartStarts::marked);
  if (layout.points == 0) return std::nullopt;
  return KN_Shape_Box(feature.shape, layout);
}

void add_to_tile(std::vector<int32_t>& list, int32_t position) {
  KN_Insert_At_Site(kMemberSite, [&] { list.push_back(position); });
}

}  // namespace

// ---- Adding

void KN_FeatureBoxIndex_Add(KN_FeatureBoxIndex& index, int64_t id, const KN_Mbr& box) {
  // Tile lists store positions as int32_t, so the count must stay within that type.
  if (index.boxes.size() >= INT32_MAX) throw SkipListError{};
  KN_Insert_At_Site(kBoxSite, [&] { index.boxes.push_back({id, box}); });
}

void KN_FeatureBoxIndex_Add_Feature(KN_FeatureBoxIndex& index, const KN_Feature& feature) {
  if (const auto box = box_of(feature)) KN_FeatureBoxIndex_Add(index, feature.id, *box);
}

void KN_FeatureBoxIndex_Add_Buffered(KN_FeatureBoxIndex& index, const KN_Mbr& limit,
                                     const KN_Feature& feature, double distance) {
  const auto box = box_of(feature);
  if (!box) return;
  const KN_Mbr grown = KN_Mbr_Widened(*box, distance);
  // Each side is decided alone and is never clamped: with a limit of 0, a side at 3 widened by 5
  // would reach -2, so it stays at 3.
  KN_FeatureBoxIndex_Add(index, feature.id,
                         {grown.xmin >= limit.xmin ? grown.xmin : box->xmin,
                          grown.ymin >= limit.ymin ? grown.ymin : box->ymin,
                          grown.xmax <= limit.xmax ? grown.xmax : box->xmax,
                          grown.ymax <= limit.ymax ? grown.ymax : box->ymax});
}

// ---- Tiles

void KN_FeatureBoxIndex_Assign_Tiles(KN_FeatureBoxIndex& index, const KN_TileTree& tree) {
  // Sorting comes before any position is handed out; ascending positions then mean ascending
  // identifiers in every tile.
  if (!std::ranges::is_sorted(index.boxes, {}, &KN_FeatureBox::id))
    std::ranges::stable_sort(index.boxes, {}, &KN_FeatureBox::id);
  index.tiles.clear();
  KN_Grow_At_Site(kTileSite, index.tiles, tree.tiles.size());
  for (int32_t position = 0; position < std::ssize(index.boxes); ++position) {
    // Tested inside the loop, so that a tree without tiles is accepted as long as there are no
    // boxes.
    if (tree.tiles.empty()) throw KN_STATUS_OUTSIDE_TILES;
    const KN_TileRange range = KN_TileTree_Top_Range(tree, index.boxes[position].box);
    if (range.first_row >= range.end_row || range.first_column >= range.end_column)
      throw KN_STATUS_OUTSIDE_TILES;
    // Tiles are numbered row by row: with 10 columns, row 2 and column 3 give entry 23, which is
    // tile 24.
    for (int64_t row = range.first_row; row < range.end_row; ++row)
      for (int32_t column = range.first_column; column < range.end_column; ++column)
        add_to_tile(index.tiles[row * range.columns + column], position);
  }
}

void KN_FeatureBoxIndex_Split_Tile(KN_FeatureBoxIndex& index, const KN_Tile& tile) {
  if (!tile.children.back()) throw KN_STATUS_NO_CURRENT_TILE;
  KN_Grow_At_Site(kTileSite, index.tiles, tile.children.back()->id);
  // The list is taken out whole, which leaves the parent empty; going through it in order keeps
  // the children's lists ascending.
  for (const int32_t position : std::exchange(index.tiles[tile.id - 1], {})) {
    bool placed = false;
    for (const KN_Tile* child : tile.children) {
      if (!KN_Mbr_Meets(index.boxes[position].box, child->extent)) continue;
      add_to_tile(index.tiles[child->id - 1], position);
      placed = true;
    }
    if (!placed) throw KN_STATUS_OUTSIDE_TILES;
  }
}

bool KN_FeatureBoxIndex_Has_Features(const KN_FeatureBoxIndex& index, int32_t tile) {
  return tile >= 1 && tile <= std::ssize(index.tiles) && !index.tiles[tile - 1].empty();
}
