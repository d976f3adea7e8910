/*
 * Checks the index of feature boxes that tells which features each tile has to load. Boxes are
 * added first, then the tiles of a planted tree are assigned; once a tile is subdivided, its list
 * passes to its children. A second test checks how buffered boxes keep within a limit.
 */
#include "tiling/base/box_index.h"

#include "tests/tiling/tree_fixture.h"

namespace {

using Ids = std::vector<int64_t>;

class BoxIndexTest : public TreeTest {
 protected:
  Ids listed_in(int32_t tile) {
    const auto ids = KN_FeatureBoxIndex_Select_Tile(index, tile);
    return {ids.begin(), ids.end()};
  }

  KN_FeatureBoxIndex index;
};

TEST_F(BoxIndexTest, FeaturesGoToEveryTileThatTheyTouchAndFollowItsSplit) {
  KN_FeatureBoxIndex_Add(index, 30, {10, 10, 50, 20});
  KN_FeatureBoxIndex_Add(index, 7, {1, 1, 2, 2});
  KN_FeatureBoxIndex_Add(index, 9, {90, 90, 120, 120});
  KN_FeatureBoxIndex_Assign_Tiles(index, plant(2, 5));
  // Identifiers come in ascending order, although 30 was added before 7.
  EXPECT_EQ(listed_in(1), (Ids{7, 30}));
  EXPECT_EQ(listed_in(2), Ids{30});
  EXPECT_EQ(listed_in(4), Ids{9});
  EXPECT_EQ(thrown([&] { listed_in(3); }).code, KN_STATUS_TILE_EMPTY);

  KN_Tile& tile = *KN_TileTree_Next_Tile(*tree);
  // The list can be split only when the tree has subdivided the tile; until then the call throws.
  EXPECT_EQ(thrown([&] { KN_FeatureBoxIndex_Split_Tile(index, tile); }).code, 164);
  KN_TileTree_Subdivide_Tile(*tree, tile);
  KN_FeatureBoxIndex_Split_Tile(index, tile);
  EXPECT_EQ(listed_in(5), (Ids{7, 30}));
  EXPECT_EQ(listed_in(6), Ids{30});
  for (const int32_t empty : {1, 7, 8, 9})
    EXPECT_FALSE(KN_FeatureBoxIndex_Has_Features(index, empty)) << empty;

  KN_FeatureBoxIndex_Add(index, 40, {101, 0, 102, 1});
  EXPECT_EQ(thrown([&] { KN_FeatureBoxIndex_Assign_Tiles(index, plant(2, 5)); }).code, 229);
}

TEST_F(BoxIndexTest, ASideThatWouldLeaveTheLimitStays) {
  const auto add = [&](const memory_host::Shape& shape) {
    std::vector<int32_t> words = memory_host::write_shape(shape);
    KN_Feature feature;
    feature.shape = words.data();
    KN_FeatureBoxIndex_Add_Buffered(index, {0, 0, 100, 100}, feature, 5);
  };
  // Grown by 5, xmin 4 would become -1 and ymax 96 would become 101, so both stay. The sides at 5
  // and 95 land exactly on the limit and move. The empty polygon adds no box.
  add({Geometry::polygon, {box(4, 5, 95, 96)}});
  add({Geometry::polygon, {}});
  add({Geometry::point, {{{50, 2}}}});

  std::vector<std::array<double, 4>> boxes;
  for (const auto& [id, at] : index.boxes) boxes.push_back({at.xmin, at.ymin, at.xmax, at.ymax});
  EXPECT_EQ(boxes, (decltype(boxes){{4, 0, 100, 96}, {45, 2, 55, 7}}));
}

}  // namespace
