/*
 * Drives hand-filled segment stores through classification, structuring and output, and reads the
 * polygons, references and tables that come out. Most tests add rings with their layer and
 * feature, run a selection and compare records of the named channels; some pause after
 * classification to mark dividing segments themselves. Random rectangles are checked against a
 * flood over unit squares. For coverages the functions of ov_exchange are replaced by ones that
 * note what they are told, and are put back afterwards. Tests with several cases call start()
 * again, which empties the store and the channels but keeps most parameters.
 */
#include <fstream>
#include <iterator>
#include <map>
#include <random>
#include <set>

#include "ovproc/base/exchange.h"
#include "ovproc/output/text_tables.h"
#include "runtime/engine_state.h"
#include "tests/ovproc/area_fixture.h"
#include "tests/support/scratch_user.h"

namespace {

class AreaOutputTest : public AreaRun {
 protected:
  // Holes run against the outer ring and count negative, so the sum is the net area: 100 * 100
  // with a hole of 20 * 20 gives 9600. The outside has holes only and comes out below zero.
  int64_t area(int32_t number) {
    int64_t sum = 0;
    for (const auto& ring : parts("run.poly", number)) sum += twice_area(ring);
    return sum / 2;
  }
};

TEST_F(AreaOutputTest, WritesAPolygonWithItsHole) {
  whole_edges = true;
  add(1, 5, Rectangle{0, 0, 100, 100}.ring());
  add(1, 5, Rectangle{40, 40, 60, 60}.ring(true));
  ASSERT_EQ(run("{SEL 1}"), 0);
  constexpr int64_t none = OV_GRID_NULL;
  // The count of 11 is two closed rings of 5 vertices and the separator between them, which is a
  // vertex of two nulls. Both rings start at their upper right corner, the outer one clockwise,
  // the hole the other way.
  EXPECT_EQ(records("run.poly"),
            std::vector<Words>{RecordWords()
                                   .add({0, 11, 0, 0, 0, 0, 0, 0, 0, 0})
                                   .add_long({100, 100, 100, 0, 0, 0, 0, 100, 100, 100})
                                   .add_long({none, none})
                                   .add_long({60, 60, 40, 60, 40, 40, 60, 40, 60, 60})});
  EXPECT_EQ(records("run.prf"), (std::vector<Words>{{1, 1, 5}}));
  EXPECT_TRUE(records("run.arf").empty());  // the boundary has no features of its own
  EXPECT_TRUE(records("run.nrf").empty());
}

TEST_F(AreaOutputTest, NumbersPolygonsAsTheyClose) {
  add(1, 3, Rectangle{0, 0, 10, 10}.ring());
  add(2, 4, Rectangle{5, 5, 15, 15}.ring());
  ASSERT_EQ(run("{SEL 1; SEL 2; OR}"), 0);
  EXPECT_EQ(records("run.poly").size(), 3u);
  // The squares overlap in 5 * 5 = 25, which each loses from its 100. Polygon 2 is the overlap and
  // so has a reference to both features.
  EXPECT_EQ(area(1), 75);
  EXPECT_EQ(area(2), 25);
  EXPECT_EQ(area(3), 75);
  EXPECT_EQ(records("run.prf"), (std::vector<Words>{{1, 1, 3}, {2, 1, 3}, {2, 2, 4}, {3, 2, 4}}));
}

// A point alone makes no node where points are put into areas, but it may lie where a ring starts.
TEST_F(AreaOutputTest, NamesTheFeaturesAtNodes) {
  const struct {
    int32_t code;
    OvPoint point;
    int32_t nodes;
    std::vector<Words> references;
  } cases[] = {{17, {0, 1}, 1, {{1, 2, 6}}}, {1, {0, 1}, 1, {}}, {1, {0, 0}, 1, {}}};
  for (const auto& c : cases) {
    start(c.code, 2);
    // start() makes every layer an area layer, so the type is changed after it.
    params.layers[1].type = OvKind::point;
    add(1, 1, Rectangle{0, 0, 1, 2}.ring());
    own_vertex(c.point, {0, c.point.y + 1}, key(2, 6));
    ASSERT_EQ(run("{SEL 1}"), 0);
    EXPECT_EQ(work.numbers.nodes, c.nodes);
    // With code 17 the point makes a node in the middle of the left side and the ring starts
    // there. With code 1 the ring starts at its upper right corner and the point leaves no
    // reference.
    EXPECT_EQ(parts("run.poly", 1)[0].front(), c.code == 17 ? c.point : (OvPoint{1, 2}));
    EXPECT_EQ(records("run.nrf"), c.references);
  }
}

// Runs over parts of the data want the outside too; their polygons count without it.
TEST_F(AreaOutputTest, WritesTheOutsideFirst) {
  params.rings_needed = false;
  params.rings_wanted = params.merge_repel_switch = true;
  add(1, 4, Rectangle{0, 0, 3, 1}.ring());
  add(1, 5, Rectangle{9, 0, 11, 1}.ring());
  ASSERT_EQ(run("{SEL 1}"), 0);
  // The outside is bounded by the two rectangles alone: -(3 + 2). References skip it, so their
  // polygons 1 and 2 are records 2 and 3 of run.poly.
  EXPECT_EQ(area(1), -5);
  EXPECT_EQ(area(2), 3);
  EXPECT_EQ(area(3), 2);
  EXPECT_EQ(records("run.prf"), (std::vector<Words>{{1, 1, 4}, {2, 1, 5}}));
}

// Against a flood over unit squares: each polygon is one connected piece of what the same features
// cover, and names just these.
TEST_F(AreaOutputTest, PolygonsAreThePiecesOfEqualCover) {
  constexpr int32_t kSize = 16;
  using Sources = std::set<std::pair<int32_t, int32_t>>;  // layer and feature
  using Piece = std::pair<int64_t, Sources>;              // with its area
  // A fixed seed repeats the same rectangles in every run, and the traced round finds a failing
  // one again.
  std::mt19937 random(11);
  const auto below = [&](int32_t n) { return static_cast<int32_t>(random() % n); };

  for (int32_t round = 0; round < 200; ++round) {
    SCOPED_TRACE(round);
    params.rings_wanted = round % 2;  // gaps become polygons too
    params.rings_needed = !params.rings_wanted;
    start(17, 2);
    Sources cover[kSize + 2][kSize + 2];
    for (int32_t feature = 1; feature <= 1 + round / 8; ++feature) {
      // Rectangles stay within 1 to 16, so the squares along the margin are free and the outside
      // is one piece, reached from square (0, 0). A hole lies one unit inside its rectangle and
      // needs a side of at least 3 both ways.
      const int32_t layer = 1 + below(2), x = 1 + below(kSize - 1), y = 1 + below(kSize - 1);
      const Rectangle outer{x, y, x + 1 + below(kSize - x), y + 1 + below(kSize - y)};
      const Rectangle hole{outer.xmin + 1, outer.ymin + 1, outer.xmax - 1, outer.ymax - 1};
      const bool has_hole = hole.xmin < hole.xmax && hole.ymin < hole.ymax && below(2);
      add(layer, feature, outer.ring());
      if (has_hole) add(layer, feature, hole.ring(true));
      for (int32_t i = 0; i < kSize + 2; ++i)
        for (int32_t j = 0; j < kSize + 2; ++j)
          if (outer.covers(i, j) && !(has_hole && hole.covers(i, j)))
            cover[i][j].insert({layer, feature});
    }
    ASSERT_EQ(run("{SEL 1; SEL 2; OR}"), 0);

    std::multiset<Piece> expected, found;
    bool visited[kSize + 2][kSize + 2] = {};
    for (int32_t i = 0; i < kSize + 2; ++i)
      for (int32_t j = 0; j < kSize + 2; ++j) {
        // Starting on a square that was visited before leaves the size at 0, and nothing is
        // expected from it. Neighbours share a side; squares that touch at a corner alone are
        // separate polygons.
        std::vector<std::pair<int32_t, int32_t>> open{{i, j}};
        const bool around = i == 0 && j == 0;
        int64_t size = 0;
        while (!open.empty()) {
          const auto [x, y] = open.back();
          open.pop_back();
          if (x < 0 || y < 0 || x >= kSize + 2 || y >= kSize + 2 || visited[x][y] ||
              cover[x][y] != cover[i][j])
            continue;
          visited[x][y] = true;
          ++size;
          for (const auto& [a, b] : {std::pair{x + 1, y}, {x - 1, y}, {x, y + 1}, {x, y - 1}})
            open.push_back({a, b});
        }
        // Covered pieces are always expected, gaps just in the rounds that want them, and the
        // piece around everything in neither.
        const bool written = !cover[i][j].empty() || (params.rings_wanted && !around);
        if (size && written) expected.insert({size, cover[i][j]});
      }

    std::map<int32_t, Sources> sources;
    for (const Words& words : records("run.prf")) sources[words[0]].insert({words[1], words[2]});
    const auto count = static_cast<int32_t>(records("run.poly").size());
    for (int32_t number = 1; number <= count; ++number) {
      // A gap has no reference, so the lookup yields an empty set, as its cover does. Multisets
      // are compared because pieces may agree in size and features, and the numbering is not under
      // test.
      found.insert({area(number), sources[number]});
      const auto rings = parts("run.poly", number);
      for (const auto& ring : rings) {
        EXPECT_EQ(ring.front(), ring.back());
        EXPECT_EQ(twice_area(ring) > 0, &ring == &rings.front());
      }
    }
    EXPECT_EQ(found, expected);
  }
}

TEST_F(AreaOutputTest, WritesTheTopologyAsTables) {
  ScratchFolder folder;
  const std::string root = folder.path / "run";
  root.copy(params.output_root, sizeof params.output_root - 1);
  params.outputs = {};
  params.outputs.cx = params.outputs.pc = params.outputs.ct = params.outputs.px = true;
  params.rings_needed = false;
  whole_edges = true;
  add(1, 1, Rectangle{0, 0, 10, 10}.ring());
  add(1, 2, Rectangle{10, 0, 20, 10}.ring());
  ASSERT_EQ(run("{SEL 1}"), 0);
  ov_output_put_in_place(work);
  // The three arcs have 2 + 4 + 4 = 10 vertices, and the closed rings of the three polygons 7 + 5
  // + 5 = 17. The 6 and 3 rows are those read below.
  EXPECT_EQ(ov_table_rows(work), 10 + 6 + 3 + 17);

  const auto numbers = [&](const char* suffix) {
    std::ifstream file(root + suffix);
    return std::vector<double>(std::istream_iterator<double>(file), {});
  };
  // Node 1 is at (10, 0), node 2 at (10, 10); polygon 1 lies around both.
  using Rows = std::vector<double>;
  // A row holds the arc, its two polygons and its two nodes. Arc 3 is the side that the squares
  // share, between polygons 3 and 2.
  EXPECT_EQ(numbers(".ct"), (Rows{1, 2, 1, 2, 1,  //
                                  2, 3, 1, 1, 2,  //
                                  3, 3, 2, 2, 1}));
  // Every arc occurs twice, once for each polygon beside it. Arc 3 stands as 3 in polygon 2 and as
  // -3 in polygon 3, where it is followed backwards and its nodes are swapped.
  EXPECT_EQ(numbers(".pc"), (Rows{1, 2, 1,  2, 1,  //
                                  1, 2, 2,  1, 2,  //
                                  2, 3, -1, 1, 2,  //
                                  2, 3, 3,  2, 1,  //
                                  3, 4, -3, 1, 2,  //
                                  3, 4, -2, 2, 1}));
}

// Left of x = 2 lies only the first square, right of x = 4 only the second. The frame covers both.
TEST_F(AreaOutputTest, NamesThePolygonsOfEachRegion) {
  using Code = void (*)(OvParamBlock & params);
  const struct {
    const char* what;
    int32_t layers;
    Code set;
    std::vector<Words> references;
  } cases[] = {
      {"an overlay", 2, [](OvParamBlock&) {}, {{1, 3, 1}, {1, 3, 2}, {2, 1, 2}, {2, 1, 3}}},
      {"an update",
       2,
       [](OvParamBlock& p) { p.markers.update_nonplanar = true; },
       {{1, 3, 1}, {2, 1, 2}, {2, 1, 3}}},
      {"a tile",
       3,
       [](OvParamBlock& p) { p.tiled_run = true; },
       {{1, 3, 1}, {1, 3, 2}, {2, 1, 2}, {2, 1, 3}}},
      {"a chunk, which has no tile frame",
       2,
       [](OvParamBlock& p) { p.tiled_run = true; },
       {{1, 3, 1}, {1, 3, 2}, {2, 1, 2}, {2, 1, 3}}},
      {"merged errors",
       3,
       [](OvParamBlock& p) {
         p.markers.merges_area_errors = true;
         p.layers[0].features = 0;
       },
       {{1, 1, 2}, {1, 1, 3}}},
      {"a split area",
       2,
       [](OvParamBlock& p) { p.code = OV_OP_SPLIT_AREA; },
       {{1, 1, 1}, {1, 2, 2}, {1, 3, 3}}},
      {"polygons 2 and 3 nest alike",
       2,
       [](OvParamBlock& p) {
         p.code = OV_OP_SPLIT_AREA;
         // The map need only be non-null here, since the hook does not look at it. The level takes
         // the feature's place in the references, which are sorted by it: 5 for polygons 2 and 3,
         // then 9 for polygon 1.
         p.request.NestingMap = reinterpret_cast<KN_NestingMap*>(&p);
         p.request.NestingLevelHook = [](const OvParamBlock*, int32_t, int32_t polygon, int32_t,
                                         int32_t* level) { *level = polygon == 1 ? 9 : 5; };
       },
       {{1, 5, 2}, {1, 5, 3}, {1, 9, 1}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    // Cases change the shared parameters, so markers and the tile switch are reset for each. The
    // nesting request is not reset, which is why its case comes last.
    params.markers = {};
    params.markers.feature_overlay = true;
    params.tiled_run = false;
    start(18, c.layers);
    params.layers[0].features = 3;
    params.layers[1].features = 4;
    params.layers[2].features = 5;
    // Must follow start() and the feature counts, as cases replace the code and a count set there.
    c.set(params);
    // Polygon 1 is x from 0 to 2, polygon 2 the overlap, polygon 3 x from 4 to 6. With code 18 a
    // reference reads layer, feature, polygon, while code 17 puts the polygon first.
    add(1, 3, Rectangle{0, 0, 4, 4}.ring());
    add(2, 1, Rectangle{2, 0, 6, 4}.ring());
    if (c.layers == 3) add(3, 1, Rectangle{-1, -1, 7, 5}.ring());
    ASSERT_EQ(run("{SEL 1; SEL 2; OR}"), 0);
    EXPECT_EQ(records("run.poly").size(), 3u);
    EXPECT_EQ(records("run.prf"), c.references);
  }
}

// A line cuts a square in two and hangs over on both sides.
TEST_F(AreaOutputTest, WritesTheLinesThatSplitAreas) {
  params.markers = {};
  start(4, 2);
  params.layers[1].type = OvKind::line;
  // The boundary gets the feature as well, because the loop below reads the self list of segments
  // on the square's sides.
  add(1, 5, Rectangle{0, 0, 4, 4}.ring(), true);
  add_line(2, 9, {{-1, 2}, {5, 2}});
  add_line(2, 8, {{1, 3}, {2, 3}});
  ASSERT_EQ(classify("{SEL 1}"), 0);
  for_each_segment([](const OvHalfSegment& half, OvSegmentRecord& segment) {
    const bool inside =
        half.at().x >= 0 && half.at().x < 4 && segment.classes->self->first->key > 0;
    if (inside && !segment.selected_left && !segment.selected_right)
      segment.selected_left = segment.selected_right = true;
  });
  ASSERT_EQ(structure_and_write(), 0);
  EXPECT_EQ(area(1), 8);
  EXPECT_EQ(area(2), 8);
  EXPECT_EQ(records("run.prf"), (std::vector<Words>{{1, 1, 5}, {2, 1, 5}}));
  const std::vector<OvPoint> cut{{0, 2}, {1, 2}, {2, 2}, {3, 2}, {4, 2}};
  ASSERT_EQ(records("run.rte").size(), 1u);
  std::vector<OvPoint> line = parts("run.rte", 1)[0];
  // Either direction of the line is accepted, and so is either sign of its feature below.
  if (line.front().x) std::ranges::reverse(line);
  EXPECT_EQ(line, cut);
  ASSERT_EQ(records("run.arf").size(), 1u);
  EXPECT_EQ(record("run.arf", 1)[1], 2);
  EXPECT_EQ(std::abs(record("run.arf", 1)[2]), 9);
}

TEST_F(AreaOutputTest, TakesPolygonsOnOneSideOfALine) {
  const struct {
    int32_t code;
    std::size_t polygons;
    int64_t first_area;
  } cases[] = {{63, 1, 8}, {64, 1, 12}, {17, 3, 1}};
  // The line at x = 2 leaves 2 * 4 = 8 on one side and 3 * 4 = 12 on the other. Codes 63 and 64
  // each keep one of these and drop the unit square, which has no line beside it. Code 17 keeps
  // all three, the unit square first because it ends lowest.
  for (const auto& [code, polygons, first_area] : cases) {
    params.markers = {};
    start(code, 2);
    params.layers[1].type = OvKind::line;
    add(1, 5, Rectangle{0, 0, 5, 4}.ring());
    add(1, 5, Rectangle{9, 0, 10, 1}.ring());
    add_line(2, 9, {{2, 0}, {2, 4}});
    ASSERT_EQ(classify("{SEL 1}"), 0);
    for (int32_t y = 0; y < 4; ++y) {
      OvSegmentRecord& cut = segment({2, y}, {2, y + 1});
      cut.selected_left = cut.selected_right = true;
    }
    ASSERT_EQ(structure_and_write(), 0);
    EXPECT_EQ(records("run.poly").size(), polygons);
    EXPECT_EQ(area(1), first_area);
  }
}

TEST_F(AreaOutputTest, ReportsWhatLiesAlongTheTile) {
  params.request.TileBoundaryRefs = 1;
  params.request.TileLayer = 2;
  start(17, 2);
  const std::vector<OvPoint> frame = Rectangle{0, 0, 50, 40}.ring();
  whole_edges = true;
  // With whole edges nothing splits segments on the way, so side 1 is entered in two parts that
  // meet at (0, 10), where the triangle begins. Its second part then equals the triangle's left
  // side and merges with it.
  add(2, 1, {{0, 0}, {0, 10}}, true, 1);
  add(2, 1, {{0, 10}, {0, 40}}, true, 1);
  for (std::size_t side = 2; side <= 4; ++side)
    add(2, 1, {frame[side - 1], frame[side]}, true, static_cast<uint32_t>(side));
  add(1, 7, {{0, 10}, {0, 40}, {20, 25}, {0, 10}}, true);
  ASSERT_EQ(run("{SEL 1; SEL 2; AND}"), 0);
  // Polygon 1 lies along side 1, given as -1, from 10 to 40.
  EXPECT_EQ(records("run.tbrf"), std::vector<Words>{RecordWords().add({1, -1}).add_long({10, 40})});
}

TEST_F(AreaOutputTest, FindsTheWindowOfAPreOverlay) {
  params.outputs = {};
  params.outputs.cx = true;
  params.pre_overlay_pass = true;
  add(1, 1, Rectangle{-3, 0, 4, 9}.ring());
  add(2, 1, Rectangle{2, 5, 8, 30}.ring());
  ASSERT_EQ(run("{SEL 1; SEL 2; AND}"), 0);
  // The box lists both x bounds before both y bounds: the overlap is x from 2 to 4 and y from 5 to
  // 9.
  EXPECT_EQ(params.window, (OvBox{2, 4, 5, 9}));
}

// Stands in for a coverage.
struct Told {
  std::size_t room = 100;
  OvprocStatEnum failure{};  // of the vertex that fills an arc
  std::vector<OvPoint> arc;
  std::vector<std::vector<OvPoint>> arcs;
  std::vector<int32_t> chains, polygons;
};
// The replacement functions capture nothing, so what they note has to live outside the fixture.
Told told;

class ForeignSinksTest : public AreaOutputTest {
 protected:
  ForeignSinksTest() {
    // The notes outlast a test and would otherwise leak into the next.
    told = {};
    ov_exchange.Coverage_Create_Area_Output = [](OvWorkArea&) {};
    ov_exchange.Coverage_Close_Output = [](OvWorkArea&) {};
    ov_exchange.Coverage_Arc_Add_Vertex = [](OvWorkArea&, const OvPoint& at) {
      told.arc.push_back(at);
      // Returning true says that the arc is full. The vertex has been noted by then, and a failure
      // set by the test is thrown from here.
      if (told.arc.size() < told.room) return false;
      ov_check(told.failure);
      return true;
    };
    ov_exchange.Coverage_Write_Arc = [](OvWorkArea&, const OvArc&) {
      told.arcs.push_back(std::exchange(told.arc, {}));
    };
    ov_exchange.Coverage_Polygon_Add_Vertex = [](OvWorkArea&, bool, const OvPoint&) {};
    ov_exchange.Coverage_Pal_Add_Entry = [](OvWorkArea&, int32_t chain, int32_t, int32_t) {
      told.chains.push_back(chain);
    };
    ov_exchange.Coverage_Write_Polygon = [](OvWorkArea&, int32_t polygon) {
      told.polygons.push_back(polygon);
    };
    ov_exchange.Coverage_Write_Polygon_Parentage = [](OvWorkArea&, int32_t, int32_t, int32_t) {};
    params.outputs.coverage = true;
    whole_edges = true;
  }
  ~ForeignSinksTest() override { ov_exchange = kept; }

  // Initialised before the constructor's body runs, so it holds the functions as they were before
  // they are replaced.
  const OvExchange kept = ov_exchange;
};

TEST_F(ForeignSinksTest, CutsChainsThatGrowTooLong) {
  told.room = 3;
  add(1, 1, Rectangle{0, 0, 9, 9}.ring());
  ASSERT_EQ(run("{SEL 1}"), 0);
  // The third vertex, (0, 0), fills the arc; one more ends it at (0, 9), which becomes a second
  // node, and the next arc starts from there.
  EXPECT_EQ(told.arcs, (std::vector<std::vector<OvPoint>>{{{9, 9}, {9, 0}, {0, 0}, {0, 9}},
                                                          {{0, 9}, {9, 9}}}));
  EXPECT_EQ(told.chains, (Words{1, 2, 0}));
  EXPECT_EQ(work.numbers.nodes, 2);
}

TEST_F(ForeignSinksTest, PassesOnWhatASinkRefuses) {
  told.room = 2;
  told.failure = OvprocStatEnum{91};
  add(1, 1, Rectangle{0, 0, 9, 9}.ring());
  EXPECT_EQ(run("{SEL 1}"), 91);
}

// A coverage keeps no trace of polygons that are not wanted, and has polygon 1 even without any.
TEST_F(ForeignSinksTest, KeepsWholePolygonsOnly) {
  params.markers = {};
  start(63, 1);
  add(1, 1, Rectangle{0, 0, 9, 9}.ring());
  ASSERT_EQ(run("{SEL 1}"), 0);
  // The arc is still handed over, though the polygon inside is dropped for want of a line beside
  // it.
  EXPECT_EQ(told.arcs.size(), 1u);
  EXPECT_TRUE(told.chains.empty());
  EXPECT_TRUE(told.polygons.empty());

  // The store is empty now, and no polygon was noted before, so the 1 comes from this run.
  start(17, 1);
  ASSERT_EQ(run("{SEL 1}"), 0);
  EXPECT_EQ(told.polygons, Words{1});
}

TEST_F(AreaOutputTest, ReportsToTheRunsLog) {
  KN_EngineState& engine = KN_EngineState_Get();
  engine.log_switch_read = engine.logging = true;
  params.log_run = true;
  char* text = nullptr;
  std::size_t size = 0;
  work.log = open_memstream(&text, &size);
  params.markers = {};
  start(4, 1);
  add(1, 1, Rectangle{0, 0, 9, 9}.ring());
  add(1, 1, Rectangle{2, 2, 3, 3}.ring(true));
  add_line(1, 1, {{5, 5}, {6, 5}});
  ASSERT_EQ(classify("{SEL 1}"), 0);
  OvSegmentRecord& cut = segment({5, 5}, {6, 5});
  cut.selected_left = cut.selected_right = true;
  // Structuring and output write over what classification logged, so the text begins with them. It
  // may be read only after the stream is closed, and is then the test's to free.
  std::rewind(work.log);
  ASSERT_EQ(structure_and_write(), 0);
  std::fclose(work.log);
  // The engine's state is shared, so later tests must find logging off.
  engine.log_switch_read = engine.logging = false;
  // The short line inside the square divides nothing, so one polygon remains; the two void ones
  // fit the hole and the outside.
  EXPECT_STREQ(text,
               "\n__STRUCTURING________________________________\n\n"
               "  Polygons: 1\n"
               "  Singularities removed\n"
               "\n__OUTPUT_____________________________________\n\n"
               "  Void polygons: 2\n"
               "  Rows: 0\n");
  std::free(text);
}

}  // namespace
