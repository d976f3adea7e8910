/*
 * Runs real overlays tile by tile and checks that the pieces add up to what one single tile gives.
 * describe() sets up a run for areas, lines or points, whose write step calls measure() to sum up
 * area, length or number. run_tiles() clears the sums, builds a tree and drives it in sequence or
 * on several tracks. The allocation limit set before each call decides how far the tree splits.
 * Classes must be filled before open_graph(), and the graph must be open before tiles run.
 */
#include "tiling/tile_run.h"

#include <cmath>
#include <mutex>
#include <random>

#include "host/shape_measures.h"
#include "request/shape_builder.h"
#include "tests/writers/writer_fixture.h"
#include "tiling/plan.h"

namespace {

constexpr KN_Mbr kExtent{0, 0, 100, 100};
constexpr double kRoomFor208Segments = 5.1;

// Runs tiles, and adds up the area, length or number of what their runs leave.
class TileRunTest : public HostSession {
 protected:
  // The kind of input is told by its address, so it has to be one of the fixture's own members and
  // not a copy.
  KN_TileRun describe(const Class& input, KN_OPTION type) {
    const bool of_areas = &input == &areas, of_lines = &input == &lines;
    const char* channel = of_areas ? ".poly" : of_lines ? ".rte" : ".pnt";
    return {.input = *open_class(input),
            .overlay = *open_class(overlay),
            .options = {type, KN_OPTION_PLANAR, KN_OPTION_GAPS_KEEP, KN_OPTION_PARTS_SINGLE},
            .loader = of_areas   ? KN_TileLoader::Areas
                      : of_lines ? KN_TileLoader::Plain
                                 : KN_TileLoader::Widened,
            .union_needs_input = !of_areas,
            .setup = of_areas   ? KN_Setup::Areas_Overlay_Planar_Tiled
                     : of_lines ? KN_Setup::Lines_Overlay_Areas_Planar_Tiled
                                : KN_Setup::Points_Overlay_Areas_Planar_Tiled_SEQ,
            .refs = of_areas || of_lines ? KN_Refs::Overlay : KN_Refs::Node,
            .write = [=, this](KN_ResultWriter& writer, int32_t) { measure(writer, channel); }};
  }

  void measure(KN_ResultWriter& writer, std::string_view channel) {
    // Several tracks can write at once, and the lock guards both the sums and the run counter. A
    // run counts even if it leaves no record.
    const std::lock_guard lock(mutex);
    ++runs;
    KN_Write_Each_Record(writer, channel.data(), [&](int32_t, const KN_ResultHeader& header) {
      KN_ResultWriter_Assemble_Feature(writer, header);
      const auto& xy = writer.assembly.xy;
      if (channel == ".poly") {
        KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYGON, false, false, false);
        total += KN_Shape_Area(writer.feature.shape);
      }
      for (int32_t i = 1; channel == ".rte" && i < xy.count; ++i)
        total += std::hypot(xy[i].x - xy[i - 1].x, xy[i].y - xy[i - 1].y);
      total += channel == ".pnt";
      KN_ResultWriter_Release_Feature(writer);
    });
  }

  // In sequence for 0 tracks.
  double run_tiles(const KN_TileRun& run, int32_t start, int32_t bottom, int32_t tracks = 0) {
    total = runs = 0;
    taken.clear();
    KN_TileTree tree(*graph, start, bottom, nullptr, KN_TiledOperation::Unnamed);
    if (tracks) {
      const KN_OperationSlot slot(inside(), 4);
      KN_CachedInput cached(*graph, 4);
      // The fetch has to come before the start, which is given the index of the cached input.
      KN_Tiling_Fetch_Upfront_Input(cached, run.input, run.overlay, kExtent);
      KN_Tiling_Start_PRL(tree, cached.index, kExtent);
      KN_Tiles_Run_PRL(tracks, tree, KN_TileRules::Area_And_Line_Tracks,
                       KN_Tile_Run_Steps_PRL(run, cached));
    } else {
      KN_TileTree_Create_Top_Tiles(tree, kExtent);
      KN_TileSteps steps = KN_Tile_Run_Steps(run, nullptr);
      // The old step is copied into the lambda before the new one replaces it, so the wrapper
      // calls the real run and not itself. Only runs in sequence fill taken.
      steps.run = [this, run_tile = steps.run](KN_Tile& tile) {
        taken.push_back(tile.id);
        return run_tile(tile);
      };
      KN_Tiles_Run(tree, KN_TileRules::Areas_Overlay, steps);
    }
    // The tree ends with this call, so its size is kept for the caller.
    tiles = tree.tiles.size();
    return total;
  }

  // Star-shaped areas of all sizes, some with holes; lines; points. Only the areas of the first
  // class have vertices and edges on the tiles' borders.
  void scatter(uint32_t seed) {
    std::mt19937 random(seed);
    // Reducing the raw numbers by hand gives the same scene with each standard library, which the
    // library's own distributions do not promise.
    const auto between = [&](double low, double high) {
      return low + (high - low) * (random() % 10007) / 10007;
    };
    for (int i = 0; i < 25; ++i) {
      const double radius = i ? between(1, 15) : 49;
      const double x = between(radius, 100 - radius), y = between(radius, 100 - radius);
      std::vector<Part> rings(1);
      for (int k = 0; k < 12; ++k) {
        const double reach = radius * between(0.5, 1), angle = -k * M_PI / 6;
        rings[0].push_back({x + reach * std::cos(angle), y + reach * std::sin(angle)});
      }
      rings[0].push_back(rings[0][0]);
      // Swapping the x values turns the box around, which makes it a hole. It fits: its corners
      // lie 0.25 * 1.41 = 0.35 radii from the centre, and the star's edge comes no nearer than
      // 0.40.
      if (i % 2 == 0)
        rings.push_back(box(x + radius / 4, y - radius / 4, x - radius / 4, y + radius / 4));
      add(overlay, "", Geometry::polygon, rings);
      // A tile of level 4 is 100 / 8 = 12.5 wide, so multiples of 6.25 put many edges exactly on
      // borders. The largest, 13 * 6.25 + 12.5 = 93.75, stays inside the extent.
      const double west = 6.25 * (random() % 14), south = 6.25 * (random() % 14);
      add(areas, "", Geometry::polygon, {box(west, south, west + 12.5, south + 6.25)});
      add(lines, "", Geometry::polyline, {{{x, y}, {between(1, 99), between(1, 99)}}});
      add(points, "", Geometry::point, {{{between(1, 99), between(1, 99)}}});
    }
  }

  void expect_tiles_to_add_up(int32_t tracks) {
    scatter(1);
    open_graph();
    for (const Class* input : {&areas, &lines, &points}) {
      for (const KN_OPTION type : {KN_OPTION_INTERSECTION, KN_OPTION_ERASE}) {
        const KN_TileRun run = describe(*input, type);
        inside().memory.allocation_limit = 1000;
        // The reference is a single tile, run in sequence whatever tracks says. The next check
        // keeps two empty results from passing as equal.
        const double whole = run_tiles(run, 1, 1);
        EXPECT_GT(whole, 1);
        inside().memory.allocation_limit = 5.06;  // 51 segments
        EXPECT_NEAR(run_tiles(run, 2, 4, tracks), whole, 0.2) << input->name.name << type;
        // Four top tiles grow by four with each split, so more than 20 takes at least five splits.
        EXPECT_GT(tiles, 20u);
      }
    }
  }

  Class& areas = host.add_class("areas", 1);
  Class& lines = host.add_class("lines", 3);
  Class& points = host.add_class("points", 5);
  Class& overlay = host.add_class("overlay", 1);
  std::mutex mutex;
  double total = 0;
  int runs = 0;
  std::size_t tiles = 0;
  std::vector<int32_t> taken;
};

TEST_F(TileRunTest, TilesAddUpToTheWholeWhenMemoryIsScarce) {
  expect_tiles_to_add_up(0);
}

using TileRunThreads = TileRunTest;

TEST_F(TileRunThreads, TilesAddUpToTheWholeWhenMemoryIsScarce) {
  expect_tiles_to_add_up(4);
}

TEST_F(TileRunTest, ASplitInVainLocksTheFamilyOnce) {
  // Sixty boxes have 240 sides, more than there is room for, and a quarter of each box has four
  // sides again. Splitting tile 1 thus gains nothing; tile 2 runs twice, its siblings once. The
  // union covers 90 * 90 = 8100.
  for (int i = 0; i < 60; ++i) add(areas, "", Geometry::polygon, {box(5, 5, 95, 95)});
  add(overlay, "", Geometry::polygon, {box(60, 60, 70, 70)});
  open_graph();
  inside().memory.allocation_limit = kRoomFor208Segments;
  EXPECT_NEAR(run_tiles(describe(areas, KN_OPTION_UNION), 1, 3), 8100, 1e-6);
  EXPECT_EQ(taken, (std::vector{1, 2, 2, 3, 4, 5}));
}

// One tile has both classes, two have only the overlay, one has nothing.
TEST_F(TileRunTest, TilesThatCanGiveNothingMakeNoRun) {
  add(areas, "", Geometry::polygon, {box(10, 10, 20, 20)});
  add(lines, "", Geometry::polyline, {{{10, 10}, {20, 20}}});
  for (const auto& [x, y] : {std::pair(15, 15), {60, 10}, {60, 60}})
    add(overlay, "", Geometry::polygon, {box(x, y, x + 10, y + 10)});
  open_graph();
  // Expected are the runs that reach the writer out of four tiles. With lines, a union needs the
  // input and drops the two tiles that have only the overlay, while a symmetric difference keeps
  // them.
  const std::tuple<Class&, KN_OPTION, int> cases[] = {
      {areas, KN_OPTION_UNION, 3},    {areas, KN_OPTION_UPDATE, 3},
      {areas, KN_OPTION_IDENTITY, 1}, {areas, KN_OPTION_CLIP, 1},
      {lines, KN_OPTION_UNION, 1},    {lines, KN_OPTION_SYMMETRIC_DIFFERENCE, 3}};
  for (const auto& [input, type, expected] : cases) {
    run_tiles(describe(input, type), 2, 2);
    EXPECT_EQ(runs, expected) << type;
  }
}

}  // namespace
