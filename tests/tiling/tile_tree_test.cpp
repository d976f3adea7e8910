/*
 * Checks the tile tree by itself, without a loop: tests take tiles with KN_TileTree_Next_Tile and
 * split, keep or cancel them by hand. Random trees are compared with plain searches over their
 * tiles, and small ones with worked-out ids, flags and log text. plant() builds the tree and its
 * top tiles, and the fixture collects the events that the tree sends.
 */
#include "tiling/base/tile_tree.h"

#include <cstdlib>
#include <random>

#include "host/mbr.h"
#include "tests/tiling/tree_fixture.h"

namespace {

using TileTree = TreeTest;

// Every place of the finest lattice of edges lies in one finished tile, so no edge is off by a bit.
TEST_F(TileTree, FinishedTilesFillTheExtentExactly) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(0, 1000);
  for (int round = 0; round < 40; ++round) {
    const double x = any(random), y = -any(random);
    const KN_Mbr extent =
        round < 2 ? KN_Mbr{0.1, 0.1, 1.2, 1.2} : KN_Mbr{x, y, x + any(random), y + any(random)};
    plant(1 + round % 3, 5, extent);
    std::vector<KN_Mbr> finished;
    std::set<double> xs, ys;
    while (KN_Tile* tile = KN_TileTree_Next_Tile(*tree)) {
      // Locked tiles are not split, so the loop ends; a split tile is not recorded, as its
      // children take its place.
      if (!tile->locked && random() % 2) {
        KN_TileTree_Subdivide_Tile(*tree, *tile);
        continue;
      }
      finished.push_back(events.back().extent);
      xs.insert({tile->extent.xmin, tile->extent.xmax});
      ys.insert({tile->extent.ymin, tile->extent.ymax});
    }
    EXPECT_EQ(std::tuple(*xs.begin(), *ys.begin(), *xs.rbegin(), *ys.rbegin()),
              std::tuple(extent.xmin, extent.ymin, extent.xmax, extent.ymax));
    // Walks the strips between neighbouring edges. If two tiles disagreed on a shared border by
    // one bit, a sliver would appear here that no tile holds, or that two hold.
    for (auto west = xs.begin(), east = std::next(west); east != xs.end(); west = east++) {
      for (auto south = ys.begin(), north = std::next(south); north != ys.end(); south = north++) {
        const auto holds = [&](const KN_Mbr& tile) {
          return KN_Mbr_Contains(tile, {*west, *south, *east, *north});
        };
        ASSERT_EQ(std::ranges::count_if(finished, holds), 1) << round;
      }
    }
  }
}

TEST_F(TileTree, FindsTheTilesThatABoxMeetsOrTouches) {
  plant(3, 6, {0, 0, 16, 16});
  std::mt19937 random(2);
  while (KN_Tile* tile = KN_TileTree_Next_Tile(*tree))
    if (tile->level < 5 && random() % 3 == 0) KN_TileTree_Subdivide_Tile(*tree, *tile);

  for (int round = 0; round < 500; ++round) {
    // Tiles of levels 3 to 5 are 4, 2 and 1 wide, so whole numbers often hit their edges. Boxes
    // may be points or lines, or lie outside the extent, and round 0 asks with an empty one.
    const double x = random() % 22 - 3.0, y = random() % 22 - 3.0;
    const KN_Mbr box = round ? KN_Mbr{x, y, x + random() % 6, y + random() % 6} : KN_EMPTY_MBR;
    std::vector<const KN_Tile*> expected;
    for (const KN_Tile& tile : tree->tiles)
      if (KN_Mbr_Meets(tile.extent, box)) expected.push_back(&tile);
    std::ranges::sort(expected, KN_TileOrder{});
    ASSERT_EQ(KN_TileTree_Tiles_Meeting(*tree, box), expected) << round;
  }
}

TEST_F(TileTree, ChildrenTakeAfterTheirParent) {
  KN_Tile& parent = plant(2, 3).tile(2);
  KN_TileTree_Keep_Tile(*tree, parent);
  parent.feature = 77;
  KN_TileTree_Subdivide_Tile(*tree, parent, {.marked = true});
  const KN_Tile& child = *parent.children[2];
  // Tile 2 is column 2, row 1, and its children are 5 to 8. The third is the western one of the
  // upper row: column 2 * 2 - 1 = 3, row 2 * 1 = 2.
  EXPECT_EQ(std::tuple(child.id, child.level, child.column, child.row, child.feature),
            std::tuple(7, 3, 3, 2, 77));
  EXPECT_TRUE(child.locked && child.split_mark && !child.grid_overload && parent.grid_overload);

  KN_TileTree_Cancel_Subdivision(*tree, *KN_TileTree_Next_Tile(*tree));
  KN_TileTree_Keep_Tile(*tree, parent);
  KN_TileTree_Subdivide_Tile(*tree, parent);
  EXPECT_TRUE(parent.children[0]->grid_overload);
  // Cancelled ids are not used again: the second split gives 9 to 12 after 5 to 8.
  EXPECT_EQ(KN_TileTree_Next_Tile(*tree)->id, 9);
}

TEST_F(TileTree, ASplitIsInVainWhenTheChildrenKeepTheSegments) {
  KN_Tile& parent = *KN_TileTree_Next_Tile(plant(1, 4));
  KN_TileTree_Subdivide_Tile(*tree, parent);
  const struct {
    // A first child may keep half of its parent's segments, 50 of 100 but not 51. All children
    // together may have twice as many: 150 + 50 = 200 passes, 201 does not. An overloaded grid
    // excuses both.
    int32_t parent, child, segments, siblings, quarter, children;
  } cases[] = {{100, 0, 50, 150, 0, 0},
               {100, 0, 51, 150, 166, 166},
               {100, 1, 99, 0, 0, 0},
               {0, 0, 1, 0, 0, 166}};
  for (const auto& c : cases) {
    KN_Tile& child = *parent.children[c.child];
    parent.segments = c.parent;
    child.segments = c.segments;
    for (const bool overloaded : {false, true}) {
      child.grid_overload = overloaded;
      EXPECT_EQ(KN_TileTree_Check_Quarter_Progress(child).code, overloaded ? 0 : c.quarter);
      EXPECT_EQ(KN_TileTree_Check_Children_Progress(child, c.siblings).code,
                overloaded ? 0 : c.children);
    }
  }
}

TEST_F(TileTree, RefusesLevelsAndEndsWithARefusedEvent) {
  EXPECT_EQ(thrown([&] { plant(3, 2); }), (KN_Status{2, KN_STATUS_TILE_LEVELS}));
  EXPECT_EQ(thrown([&] { KN_TileTree_Create_Top_Tiles_PRL(*tree, {0, 0, 1, 1}); }), KN_OK);
  EXPECT_EQ(thrown([&] { plant(17, 20); }), (KN_Status{2, KN_STATUS_TILE_LEVELS}));
  // Level 2 has four top tiles, so the third event falls while they are being made.
  refused_event = 3;
  EXPECT_EQ(thrown([&] { plant(2, 2); }), (KN_Status{2, KN_STATUS_NO_CURRENT_TILE}));
}

TEST_F(TileTree, WritesToTheCallersStream) {
  char* text = nullptr;
  std::size_t size = 0;
  FILE* stream = open_memstream(&text, &size);
  plant(1, 2, {0, 0, 4, 2}, stream);
  KN_TileTree_Subdivide_Tile(*tree, *KN_TileTree_Next_Tile(*tree));
  while (KN_TileTree_Next_Tile(*tree)) {
  }
  KN_TileTree_Print_Summary(*tree);
  // The text and its size can be relied on only after the stream is closed or flushed, and the
  // buffer is then the caller's to free.
  std::fclose(stream);
  const std::string log = text;
  std::free(text);
  // The middle text places tile 3 in the lower right quarter of a 4 by 2 extent. In the summary,
  // tile 1 no longer counts because it was split.
  for (const char* expected :
       {"=\nKN_Areas_Dissolve_Tiled\n",
        "--Subdividing tile: 1---------------------------------------------------\n"
        "  Tile: 3, Level: 2/2, Column: 2/2, Row: 1/2, Parent: 1\n"
        "  XMin: 2.000000, YMin: 0.000000\n  XMax: 4.000000, YMax: 1.000000\n",
        "      1         0\n      2         4\n  ------------------------\n  Total Tiles: 4\n"})
    EXPECT_NE(log.find(expected), std::string::npos) << expected << log;
}

}  // namespace
