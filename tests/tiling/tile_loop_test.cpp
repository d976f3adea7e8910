/*
 * Drives the sequential and the parallel tile loop over small planted trees, with runs that throw
 * chosen codes, and judges the outcome by the tree's events, its tiles and the status that comes
 * back. play() turns a script of run numbers into throws and passes it to loop(), which picks the
 * driver by the rules. Both work on the tree that plant() left, so a test plants first. Later
 * tests give the loop its full set of steps, a busy context or several tracks.
 */
#include "tiling/tile_loop.h"

#include <atomic>
#include <thread>

#include "tests/tiling/tree_fixture.h"
#include "tiling/tracks.h"

namespace {

using enum KN_TileRules;

// The code that the n-th run answers; 0 when it is not listed.
using Script = std::map<int, int32_t>;

class TileLoop : public TreeTest {
 protected:
  // The counter goes up before the look-up, so a script's keys start at 1, and a tile that comes
  // again counts as a new run. A plain int will do because loop() gets its default of one track.
  KN_Status play(KN_TileRules rules, const Script& script, int32_t kind = 2) {
    int runs = 0;
    return loop(rules, [&](KN_TileStatus&) {
      if (script.contains(++runs)) throw KN_Status{kind, script.at(runs)};
    });
  }

  KN_Status loop(KN_TileRules rules, const std::function<void(KN_TileStatus&)>& run,
                 int32_t tracks = 1) {
    return thrown([&] {
      // These two rules go to the parallel driver, whose run returns nothing. The sequential one
      // wants outlines back, and empty ones draw nothing.
      if (rules == Area_And_Line_Tracks || rules == Point_Tracks)
        return KN_Tiles_Run_PRL(tracks, *tree, rules,
                                {[&](KN_Context&, int32_t, KN_TileStatus& tile) { run(tile); }});
      KN_Tiles_Run(*tree, rules, {[&](KN_Tile& tile) {
        run(tile);
        return KN_TileOutlines{};
      }});
    });
  }
};

TEST_F(TileLoop, ChildrenComeFirstAndARestoredParentComesAgain) {
  plant(2, 4);
  EXPECT_EQ(play(Chunks, {{2, 227}}), KN_OK);
  // Tiles 1 to 4 are the top ones. The split of 2 makes 5 to 8, which overtake the waiting 3 and
  // 4.
  EXPECT_EQ(tiles_with(KN_TILE_TAKEN), (TileIds{1, 2, 5, 6, 7, 8, 3, 4}));

  plant(2, 4);
  EXPECT_EQ(play(Chunks, {{2, 227}, {3, 166}}), KN_OK);
  EXPECT_EQ(tiles_with(KN_TILE_TAKEN), (TileIds{1, 2, 5, 2, 3, 4}));
  EXPECT_EQ(tiles_with(KN_TILE_CHILD_CANCELLED), (TileIds{5, 6, 7, 8}));
  EXPECT_EQ(tiles_with(KN_TILE_PARENT_RESTORED), TileIds{2});
  EXPECT_TRUE(tree->tile(2).locked);

  plant(1, 3);
  // Areas_Overlay answers 166 in another way: the parent stays split, tile 2 runs again, and its
  // siblings are locked with it.
  EXPECT_EQ(play(Areas_Overlay, {{1, 287}, {2, 166}}), KN_OK);
  EXPECT_EQ(tiles_with(KN_TILE_TAKEN), (TileIds{1, 2, 2, 3, 4, 5}));
  EXPECT_TRUE(tree->tile(2).locked && tree->tile(5).locked);
}

TEST_F(TileLoop, EachDriverHasItsCodes) {
  using Codes = std::set<int32_t>;
  const struct {
    KN_TileRules rules;
    Codes split, overloaded = {}, marked = {}, done = {};
    bool takes_166 = false;
  } rows[] = {
      {Areas_Overlay, {2, 150, 227, 243, 244, 254, 287}, {285, 310}, {}, {}, true},
      {Chunks, {227, 287}, {}, {}, {}, true},
      {Lines_Overlay_Areas, {227, 272, 287}, {285}},
      {Lines_Overlay_Lines, {227, 287}, {285}, {}, {}, true},
      {Points_Overlay_Areas, {227, 287, 296}, {}, {}, {}, true},
      {Get_Arcs, {227, 272, 287}, {285}},
      {Integrate_And_Get_Arcs, {227, 287}, {285}},
      {Labeled_Areas, {150, 227, 287}, {148, 285}, {}, {}, true},
      {Dissolve, {150, 227, 239, 254, 287}, {285}, {286}, {232}},
      {Subdivide, {150, 227, 241}, {}, {}, {232}},
      {Area_And_Line_Tracks, {150, 227, 254, 287}, {285, 286, 310}},
      {Point_Tracks, {150, 227, 287, 296}, {285, 286}},
  };
  for (const auto& row : rows) {
    Codes split, overloaded, marked, done;
    for (int32_t code = 1; code < 400; ++code) {
      plant(2, 4);
      // The first run on a fresh tree throws the code, so a code that the row does not list has to
      // come back as the status.
      const KN_Status status = play(row.rules, {{1, code}});
      const KN_Tile* child = tree->tile(1).children[0];
      if (!status.ok())
        EXPECT_EQ(status.code, code == 166 && row.takes_166 ? 164 : code);  // it has no parent
      else if (!child)
        done.insert(code);
      else
        (child->grid_overload ? overloaded : child->split_mark ? marked : split).insert(code);
    }
    EXPECT_EQ(std::tie(split, overloaded, marked, done),
              std::tie(row.split, row.overloaded, row.marked, row.done))
        << &row - rows;
  }
}

TEST_F(TileLoop, SomeRulesDependOnTheTile) {
  // The sums in taken are the first tile plus those of the new tree: 4 * 4 = 16 at level 3, or 4
  // where the bottom is 2. In the fifth case the new tree already starts at the bottom, so its
  // first 254 cannot split and comes back.
  const struct {
    KN_TileRules rules;
    int32_t start, bottom;
    Script script;
    int32_t answer, taken, kind = 2;
  } cases[] = {
      {Areas_Overlay, 1, 4, {{1, 254}}, 0, 1 + 16, 3},  // a new tree
      {Areas_Overlay, 1, 3, {{1, 2}}, 0, 1 + 16},
      {Areas_Overlay, 1, 2, {{1, 254}}, 0, 1 + 4},
      {Areas_Overlay, 1, 1, {{1, 254}}, 254, 1},
      {Areas_Overlay, 1, 3, {{1, 254}, {2, 254}}, 254, 2},
      {Areas_Overlay, 1, 4, {{1, 243}}, 243, 1, 3},
      {Areas_Overlay, 1, 4, {{1, 227}, {2, 166}, {3, 166}}, 166, 3},  // locked already
      {Lines_Overlay_Areas, 2, 2, {{1, 272}}, 272, 1},
      {Dissolve, 2, 2, {{1, 254}}, 254, 1},
      {Chunks, 1, 4, {{1, 227}, {3, 166}}, 166, 3},                      // a sibling is done
      {Chunks, 1, 4, {{1, 227}, {2, 166}, {3, 227}, {4, 166}}, 166, 4},  // restored before
  };
  for (const auto& c : cases) {
    plant(c.start, c.bottom);
    EXPECT_EQ(play(c.rules, c.script, c.kind).code, c.answer) << &c - cases;
    EXPECT_EQ(std::ssize(tiles_with(KN_TILE_TAKEN)), c.taken) << &c - cases;
  }
}

TEST_F(TileLoop, EndsWithAFailureThatStaysAndRunsNothingTwice) {
  for (const KN_TileRules rules : {Areas_Overlay, Dissolve, Point_Tracks}) {
    plant(1, 3);
    EXPECT_EQ(loop(rules, [](KN_TileStatus&) { throw KN_Status{3, 227}; }), (KN_Status{3, 227}));
    // Each 227 leads one level down until the bottom tile cannot split, so three levels make three
    // runs.
    EXPECT_EQ(std::ssize(tiles_with(KN_TILE_TAKEN)), tree->last_level);
    KN_TileTree_Print_Summary(*tree);

    for (const int32_t code : {227, 232, 254}) {
      plant(1, 4);
      const auto fail_half_way = [&](KN_TileStatus& tile) {
        // Once handed_over is set, codes that would otherwise split or finish a tile must come
        // back unchanged after one run.
        tile.handed_over = true;
        throw KN_Status{7, code};
      };
      EXPECT_EQ(loop(rules, fail_half_way), (KN_Status{7, code}));
      EXPECT_EQ(tiles_with(KN_TILE_TAKEN), TileIds{1});
    }
  }
}

TEST_F(TileLoop, NoticesAnInterruptBetweenShortTiles) {
  KN_Engine_Register_CB_Interrupt_Call(context, [](void*) { return KN_Status{7, 227}; });
  for (const KN_TileRules rules : {Chunks, Point_Tracks}) {
    plant(5, 5);
    const auto nap = [](KN_TileStatus&) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    // Thrown by a run, 227 asks for a split; from the interrupt it has to end the loop. The tree
    // therefore keeps its 4^4 = 256 tiles, whose naps would last over 2.5 seconds on one track.
    EXPECT_EQ(loop(rules, nap), (KN_Status{7, 227}));
    EXPECT_EQ(tree->tiles.size(), 256u);
  }
}

TEST_F(TileLoop, TakesItsStepsInOrderAndWritesOutlines) {
  const KN_OperationSlot drivers(inside(), 2);
  std::string steps;
  const auto run = [&](KN_Tile& tile) {
    EXPECT_EQ(KN_ChannelCache_Current_Slot(inside()), 2);
    // Clearing this gives the check above its force for the next tile: the loop has to select slot
    // 2 again before each run.
    inside().channels.current = nullptr;
    if (tile.id == 1) throw KN_STATUS_MEMORY_ESTIMATE;
    if (tile.id == 2) throw KN_STATUS_TILE_EMPTY;
    if (tile.id == 3) return KN_TileOutlines{};
    const auto mask = tile.id == 4 ? std::vector<Part>{box(1, 1, 2, 2)} : std::vector<Part>{};
    return KN_TileOutlines{tile.extent, memory_host::write_shape({Geometry::polygon, mask})};
  };
  KN_Tiles_Run(plant(1, 4), Dissolve,
               {.run = run,
                .after_done = [&](KN_Tile& tile) { steps += " done " + std::to_string(tile.id); },
                .after_split = [&](KN_Tile& tile) { steps += "split " + std::to_string(tile.id); },
                .tile_class = open_class(*areas)});
  // Tile 2 counts as done although it threw, and still gets its outline below. Tile 3 is done
  // without one, since it returned empty outlines.
  EXPECT_EQ(steps, "split 1 done 2 done 3 done 4 done 5");

  Drawings outlines;
  for (const auto& [id, feature] : areas->features) {
    std::string drawn;
    for (const memory_host::Attribute& attribute : feature.rows.at(0))
      drawn += attribute.name + std::to_string(std::get<int32_t>(attribute.value));
    outlines.push_back(drawn + draw(feature));
  }
  EXPECT_EQ(outlines, (Drawings{"TILENUMBER2ISMASK0 (0 0, 0 50, 50 50, 50 0)",
                                "TILENUMBER4ISMASK0 (0 50, 0 100, 50 100, 50 50)",
                                "TILENUMBER4ISMASK1 (1 1, 1 2, 2 2, 2 1)",
                                "TILENUMBER5ISMASK0 (50 50, 50 100, 100 100, 100 50)"}));
}

// Between two tiles slot 1 is free, and a callback may try to use that.
TEST_F(TileLoop, ABusyContextRefusesASecondOperationButNoInnerOne) {
  KN_Class* cls = open_class(*areas);
  const auto overlay = [&] {
    return KN_Areas_Overlay_With_Areas(nullptr, cls, cls, cls, KN_OPTION_DEFAULT, KN_OPTION_DEFAULT,
                                       KN_OPTION_DEFAULT, KN_OPTION_DEFAULT);
  };
  {
    const KN_BusyContext busy(inside());
    // If the flush did not reach the hook, this would stay KN_OK and fail the check below.
    KN_Status second = KN_OK;
    host.before_callback = [&](const std::string& callback) {
      if (callback == "Class_Flush") second = overlay();
      return KN_OK;
    };
    KN_Class_Flush(cls);
    host.before_callback = nullptr;
    EXPECT_EQ(second, (KN_Status{2, 31}));
    // Called directly under the same KN_BusyContext, the overlay counts as an inner operation. It
    // has to succeed and leave busy set.
    EXPECT_EQ(overlay(), KN_OK);
    EXPECT_TRUE(inside().busy);
  }
  EXPECT_EQ(overlay(), KN_OK);
  EXPECT_EQ(KN_Class_Close(cls), KN_OK);
}

using TileLoopThreads = TileLoop;

TEST_F(TileLoopThreads, EveryPlaceIsRunOnceOnAnyNumberOfTracks) {
  for (const int32_t tracks : {1, 4, 8, 10}) {
    // The tiles measure 4 by 4 at level 3 and 1 by 1 at level 5, so each covers whole cells.
    plant(3, 5, {0, 0, 16, 16});
    std::atomic<int> cells[16][16] = {};
    const auto run = [&](KN_TileStatus& tile) {
      tile.segments = tile.id;
      // Locked tiles do not throw, which brings the splitting to an end.
      if (!tile.locked && (tile.column + tile.row) % 3) throw KN_Status{3, tile.id % 2 ? 227 : 286};
      for (int x = tile.extent.xmin; x < tile.extent.xmax; ++x)
        for (int y = tile.extent.ymin; y < tile.extent.ymax; ++y) ++cells[x][y];
    };
    EXPECT_EQ(loop(Area_And_Line_Tracks, run, tracks), KN_OK);
    for (const auto& column : cells)
      for (const auto& runs : column) ASSERT_EQ(runs, 1);
    // Segments are set before the throw, so this covers split tiles too: what a run writes has to
    // reach its own tile in the tree.
    for (const KN_Tile& tile : tree->tiles) EXPECT_EQ(tile.segments, tile.id);
  }
}

TEST_F(TileLoopThreads, AFailureEndsOnlyItsTrack) {
  plant(4, 4);
  const auto run = [](KN_TileStatus& tile) {
    if (tile.id == 1) throw KN_Status{7, 77};
  };
  EXPECT_EQ(loop(Point_Tracks, run, 8), (KN_Status{7, 77}));
  // Level 4 has 64 tiles, and the other tracks have to take those that the failed one left.
  EXPECT_EQ(tiles_with(KN_TILE_TAKEN).size(), 64u);

  plant(1, 4);
  // Every run fails here, and one top tile has to serve ten tracks; the call must still return.
  EXPECT_EQ(loop(
                Point_Tracks,
                [](KN_TileStatus&) {
                  throw KN_Status{2, 150};
                },
                10)
                .code,
            150);
}

}  // namespace
