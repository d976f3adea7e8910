/*
 * Checks how a tiling is planned before any tile is worked on: which features belong to a tile,
 * which tiles are split or dropped, and at what level the tree starts. Features are put into an
 * index, `start` builds a tree over a square of side 100 and spreads them over its tiles, and an
 * Initial function then reshapes the tree. `waiting` reads the outcome by taking the tiles that
 * remain. The memory limit of the context decides what fits, so tests set it before planning.
 */
#include "tiling/plan.h"

#include <random>

#include "host/mbr.h"
#include "tests/writers/writer_fixture.h"

namespace {

constexpr int32_t kInput = 1, kOverlay = 2;
// By the formula in region_scene.h, 208 segments need 5.09986 and 209 need 5.10012, so the limit
// falls between them.
constexpr double kRoomFor208Segments = 5.1;

class PlanTest : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    open_graph();
    index.input_class = kInput;
    index.overlay_class = kOverlay;
  }

  void put(int32_t cls, int32_t segments, const KN_Mbr& envelope) {
    // The ids fall as features are added (0, -1, -2), so they arrive out of order and the index
    // has to sort them.
    index.features.push_back({cls, segments, -std::ssize(index.features), envelope});
  }
  // As 100 small features in a square of side 50.
  void spread(int32_t cls, int32_t segments, double x, double y) {
    // `segments` should be a multiple of 100, as the division drops the rest. The boxes end at
    // 46.1 and keep clear of 25 and 50, so splitting the square gives each quarter 25 of them.
    for (int i = 0; i < 100; ++i)
      put(cls, segments / 100,
          {x + i % 10 * 5 + 1, y + i / 10 * 5 + 1, x + i % 10 * 5 + 1.1, y + i / 10 * 5 + 1.1});
  }
  // Members of an earlier tree would stay in the index, so they are cleared first. Level 2 gives
  // tiles 1 to 4, level 3 gives 16.
  void start(int32_t level) {
    index.tiles.clear();
    tree.emplace(*graph, level, 8, nullptr, KN_TiledOperation::Unnamed);
    KN_Tiling_Start_PRL(*tree, index, {0, 0, 100, 100});
  }
  // The tiles that are left for the tracks, with marks for locked and overloaded ones.
  std::string waiting() {
    std::string list;
    while (const KN_Tile* tile = KN_TileTree_Next_Tile(*tree))
      list +=
          std::to_string(tile->id) + (tile->locked ? "L" : "") + (tile->grid_overload ? "O " : " ");
    return list;
  }

  KN_TileFeatureIndex index;
  std::optional<KN_TileTree> tree;
};

// Envelopes lie on a lattice that holds the tiles' borders.
TEST_F(PlanTest, MembersAreTheFeaturesThatTouchATile) {
  std::mt19937 random(1);
  const auto on_lattice = [&](int steps) { return 6.25 * (random() % steps); };
  for (int i = 0; i < 300; ++i) {
    const double x = on_lattice(17), y = on_lattice(17);
    // Class 3 is neither input nor overlay: its features must be listed as members but add to
    // neither sum. Some envelopes have no width or height.
    put(1 + i % 3, i, {x, y, x + on_lattice(4), y + on_lattice(4)});
  }
  for (const double margin : {0.0, 7.0}) {
    index.margin = margin;
    start(3);
    ASSERT_TRUE(std::ranges::is_sorted(index.features, {}, [](const KN_IndexedFeature& feature) {
      return std::pair(feature.class_number, feature.id);
    }));
    while (KN_Tile* tile = KN_TileTree_Next_Tile(*tree)) {
      KN_TileMembers expected;
      // The expected members come from trying every feature against the tile. Positions count from
      // 0 in the sorted list, whatever the class.
      for (int32_t i = 0; const KN_IndexedFeature& feature : index.features) {
        if (KN_Mbr_Meets(KN_Mbr_Widened(feature.envelope, margin), tile->extent)) {
          expected.positions.push_back(i);
          if (feature.class_number == kInput) expected.input_segments += feature.segments;
          if (feature.class_number == kOverlay) expected.overlay_segments += feature.segments;
        }
        ++i;
      }
      const KN_TileMembers& members = KN_TileFeatureIndex_Find_Tile(index, tile->id);
      ASSERT_EQ(members.positions, expected.positions);
      ASSERT_EQ(members.input_segments, expected.input_segments);
      ASSERT_EQ(members.overlay_segments, expected.overlay_segments);
      if (tile->level == 6 || random() % 2) continue;
      // The children must exist before the members can be shared out among them. `members` still
      // refers to the parent's entry, which has to stay in place while theirs are added, and is
      // emptied.
      KN_TileTree_Subdivide_Tile(*tree, *tile);
      KN_TileFeatureIndex_Split_Tile(index, *tile);
      EXPECT_TRUE(members.positions.empty());
    }
  }
  // Even with the margin of 7 this lies beyond the 100 by 100 extent, and building the index
  // throws 229.
  put(kInput, 1, {200, 0, 201, 1});
  EXPECT_EQ(thrown([&] { start(2); }).code, 229);
}

TEST_F(PlanTest, MembersHaveAnExtent) {
  put(kInput, 4, {10, 10, 20, 20});
  put(kOverlay, 4, {30, 5, 40, 15});
  start(2);
  // The box around both members runs from 10 to 40 and from 5 to 20. A tile without members has an
  // empty one.
  EXPECT_EQ(KN_Mbr_Area(KN_TileFeatureIndex_Print_Tile_Ratio(index, tree->tile(1))), 30 * 15);
  EXPECT_TRUE(KN_Mbr_Is_Empty(KN_TileFeatureIndex_Print_Tile_Ratio(index, tree->tile(2))));
}

// Tile 1 holds 70,000 of 100,000 segments and is split although memory is ample; its children take
// its place in the order. Among 16 tiles, even a feature of 1,000,000 segments causes no split.
TEST_F(PlanTest, ADominantTileIsSplitOnlyAmongFour) {
  inside().memory.allocation_limit = 1000;
  spread(kInput, 70'000, 0, 0);
  for (const auto& [x, y] : {std::pair(50, 0), {0, 50}, {50, 50}}) spread(kOverlay, 10'000, x, y);
  start(2);
  KN_Tiling_Initial_Areas(*tree, index, KN_OPTION_UNION, 2.5);
  EXPECT_EQ(waiting(), "5 6 7 8 2 3 4 ");

  put(kInput, 1'000'000, {1, 1, 2, 2});
  start(3);
  KN_Tiling_Initial_Areas(*tree, index, KN_OPTION_UNION, 2.5);
  EXPECT_EQ(tree->tiles.size(), 16u);
}

TEST_F(PlanTest, TilesAreSplitUntilTheyFitOrDropped) {
  inside().memory.allocation_limit = kRoomFor208Segments;
  spread(kOverlay, 200, 0, 0);
  put(kInput, 10, {60, 10, 61, 11});
  // Tiles 3 and 4 are empty and go in each case; tile 2 has input alone and stays only for the
  // union. The 200 segments of tile 1 fit at factor 1. At 2.5 they weigh as 500, over 208, while a
  // quarter with 50 weighs 125.
  const std::tuple<KN_OPTION, double, const char*> cases[] = {
      {KN_OPTION_UNION, 1, "1 2 "},
      {KN_OPTION_CLIP, 1, "1 "},
      {KN_OPTION_INTERSECTION, 2.5, "5 6 7 8 "}};
  for (const auto& [type, factor, expected] : cases) {
    start(2);
    KN_Tiling_Initial_Areas(*tree, index, type, factor);
    EXPECT_EQ(waiting(), expected);
  }

  index.features.clear();
  put(kOverlay, INT32_MAX, {1, 1, 2, 2});  // never fits
  start(2);
  KN_Tiling_Initial_Areas(*tree, index, KN_OPTION_UNION, 2.5);
  // Tile 1 is split into 5 to 8, tile 5 into 9 to 12 and tile 9 into 13 to 16. There it ends,
  // though the feature still does not fit.
  EXPECT_EQ(tree->tile(13).level, 5);
  EXPECT_EQ(waiting(), "13 ");
}

// The one feature reaches into all four quarters, so each would again hold its 1000 segments. The
// children are locked against further splits; planning for lines and points leaves tile 1 whole,
// with its member.
TEST_F(PlanTest, ASplitThatOnlyCopiesSegmentsIsTheLast) {
  inside().memory.allocation_limit = kRoomFor208Segments;
  put(kOverlay, 1000, {1, 1, 49, 49});
  start(2);
  KN_Tiling_Initial_Areas(*tree, index, KN_OPTION_UNION, 1);
  EXPECT_EQ(waiting(), "5L 6L 7L 8L ");
  start(2);
  KN_Tiling_Initial_Lines_Points(*tree, index, 5, KN_OPTION_UNION, 1);
  EXPECT_EQ(waiting(), "1 ");
  EXPECT_EQ(KN_TileFeatureIndex_Find_Tile(index, 1).positions.size(), 1u);
}

TEST_F(PlanTest, SegmentLimitsFollowTheMemory) {
  // `low` is no floor: without memory 650,000 drops to 449,000, and ample memory stops at
  // 1,000,000. The lower limits agree with three sevenths of the upper, to the thousand, but the
  // last row has 50,000 where that gives 48,000.
  const struct {
    int32_t low;
    double bytes;
    int32_t upper, lower;
  } cases[] = {{650'000, 1.24e9, 650'000, 279'000},
               {650'000, 1e18, 1'000'000, 429'000},
               {650'000, 0, 449'000, 192'000},
               {200'000, 1e9, 111'000, 50'000}};
  for (const auto& expected : cases) {
    KN_Tiling_Max_Segs_Per_Feature(inside(), expected.low, 1'000'000, expected.bytes);
    EXPECT_EQ(inside().output.upper_segments, expected.upper);
    EXPECT_EQ(inside().output.lower_segments, expected.lower);
  }
}

TEST_F(PlanTest, TheTopLevelOnlyMovesDown) {
  inside().memory.allocation_limit = kRoomFor208Segments;
  // Level 2 has 4 tiles, so 208 segments make 52 in each, and 209 need level 3. For 1 << 30 level
  // 13 still leaves 64 in a tile and level 14 leaves 16. If the bottom comes too early, the answer
  // is the start.
  const struct {
    int64_t segments;
    int32_t start, bottom, top;
  } cases[] = {
      {208, 1, 9, 2}, {209, 1, 9, 3}, {209, 5, 9, 5}, {209, 1, 2, 1}, {1 << 30, 1, 20, 14}};
  for (const auto& expected : cases)
    EXPECT_EQ(
        KN_Tiling_Choose_Top_Level(inside(), expected.segments, expected.start, expected.bottom, 4),
        expected.top);
  // Under this limit not even an empty tile fits, so going deeper cannot help, and the search must
  // not run on towards INT32_MAX.
  inside().memory.allocation_limit = 1;
  EXPECT_EQ(KN_Tiling_Choose_Top_Level(inside(), 5, 2, INT32_MAX, 4), 2);
}

}  // namespace
