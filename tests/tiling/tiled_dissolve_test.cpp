/*
 * Dissolves areas tile by tile and compares the rings with sizes worked out by hand or with those
 * of the untiled operation. dissolve() goes through the public call, which finds the extent
 * itself, while run_core() fills a cache and an index and starts the tile stage with an extent and
 * settings of the test's choice. Most tests repeat one scene at several start levels, since level
 * 1 has no seams and each further level adds borders across which pieces must be joined again.
 */
#include <cmath>
#include <numbers>

#include "operations/frame.h"
#include "runtime/lent_value.h"
#include "runtime/memory_cache.h"
#include "tests/tiling/dense_box.h"
#include "tests/tiling/region_scene.h"
#include "tiling/dissolve.h"

namespace {

constexpr KN_OPTION kSingle = KN_OPTION_PARTS_SINGLE, kMulti = KN_OPTION_PARTS_MULTI;

struct DissolveScene : RegionScene {
  // Each ring becomes an area of its own, so a hole cannot be put in this way.
  void put(const std::vector<Part>& rings) {
    for (const Part& ring : rings) add(input, "A", Geometry::polygon, {ring});
  }

  KN_Status dissolve(KN_OPTION parts, int32_t level) {
    // Old results go first, which lets a test call this once per level. run_core() does not do so,
    // and its callers clear the output themselves where they need to.
    output.features.clear();
    tiles.features.clear();
    return KN_Areas_Dissolve_Tiled(nullptr, open(input), open(output), open(tiles), parts,
                                   KN_OPTION_DEFAULT, level, 0, nullptr);
  }

  // The tile stage by itself.
  void run_core(const KN_Mbr& extent, const std::function<void(KN_TiledDissolve&)>& adjust) {
    const KN_OperationSlot slot(inside(), 1);
    knfeaturecache cache(*open(input), 1);
    KN_FeatureBoxIndex index;
    // Each area goes into the cache and the index alike, as the tile stage is given both.
    KN_Read_Class(cache.cls, nullptr, [&](const KN_Feature& area) {
      knfeaturecache_Add_Feature(cache, area);
      KN_FeatureBoxIndex_Add_Feature(index, area);
    });
    KN_TiledDissolve job{extent, cache, index, *open(output), kSingle, open(tiles)};
    adjust(job);
    KN_Areas_Dissolve_Tiled_Core(job);
  }
};

TEST(TiledDissolve, KeepsAreasApartThatTouchInAPointOnABorder) {
  for (const bool origin_at_data : {false, true}) {
    DissolveScene scene;
    if (origin_at_data) scene.host.params.x_origin = scene.host.params.y_origin = 0;
    // The triangles meet in (50, 20), on the border between the tiles of level 2. Each has 100 *
    // 20 / 2 = 1000, like the box, so a wrong join would show in both the number and the sizes.
    scene.put({{{0, 0}, {50, 20}, {100, 0}, {0, 0}},
               {{50, 20}, {0, 40}, {100, 40}, {50, 20}},
               box(0, 90, 100, 100)});
    for (const int32_t level : {1, 2, 3}) {
      ASSERT_EQ(scene.dissolve(kSingle, level), KN_OK);
      EXPECT_EQ(scene.output.features.size(), 3u);
      expect_alike(scene.rings(scene.output), {1000, 1000, 1000}, 0.1);
      // Each level has four times the tiles of the one above: 1, 4 and 16.
      EXPECT_EQ(std::ssize(scene.tiles.features), 1 << 2 * (level - 1));
      for (const auto& [id, feature] : scene.output.features) EXPECT_TRUE(feature.rows.empty());
    }
  }
}

// Neighbours are merged beforehand, unless a single run gets areas with heights.
TEST(TiledDissolve, AHeapHasTheParentageOfASingleRunAndReportsItsMerges) {
  std::vector<int32_t> expected;
  // The order matters: the round with heights sets the expected parentage, and the round without
  // has to match it.
  for (const bool has_z : {true, false}) {
    DissolveScene scene;
    scene.input.has_z = has_z;
    for (int i = 0; i < 30; ++i) {
      const double x = 10 + 2.3 * (i % 6) + 0.4 * (i / 6), y = 10 + 2.7 * (i / 6) + 0.3 * (i % 6);
      scene.input.add({Geometry::polygon, {box(x, y, x + 9, y + 9)}, has_z});
      scene.input.features.rbegin()->second.parentage = {2, 1, 2, -100, 3, 2, -100 - i % 2};
    }
    ASSERT_EQ(
        KN_Areas_Dissolve_Into_Feature(nullptr, scene.open(scene.input), scene.open(scene.output)),
        KN_OK);
    const std::vector<int32_t>& parentage = scene.output.features.begin()->second.parentage;
    if (has_z) expected = parentage;
    EXPECT_EQ(parentage, expected);
    EXPECT_GT(expected.at(0), 10);

    // The callback is a plain function pointer and cannot capture, so the list is static and has
    // to be emptied for each round.
    static std::vector<std::pair<int32_t, int32_t>> steps;
    steps.clear();
    KN_Engine_Register_CB_Process_Steps_Completed(scene.context,
                                                  [](void*, int32_t done, int32_t total) {
                                                    steps.push_back({done, total});
                                                    return KN_OK;
                                                  });
    ASSERT_EQ(scene.dissolve(kMulti, 1), KN_OK);
    EXPECT_EQ(scene.output.features.begin()->second.parentage, expected);
    EXPECT_EQ(steps.at(0), std::pair(30, 30));
  }
}

TEST(TiledDissolve, CopiesASingleAreaAndMakesNothingOfNone) {
  DissolveScene scene;
  EXPECT_EQ(scene.dissolve(kSingle, 2), KN_OK);
  EXPECT_TRUE(scene.output.features.empty());
  scene.input.last_id = 6;
  add(scene.input, "A", Geometry::polygon, {box(1, 1, 2, 2), box(3, 3, 4, 4)});
  EXPECT_EQ(scene.dissolve(kSingle, 2), KN_OK);
  // The output is another class, so id 7 shows that the copy keeps the input's id. It also keeps
  // the row and both parts, although single parts were asked for.
  EXPECT_EQ(draw(scene.output.features.at(7)), "A (1 1, 1 2, 2 2, 2 1) (3 3, 3 4, 4 4, 4 3)");
  EXPECT_EQ(scene.dissolve(KN_OPTION_UNION, 2).code, 99);
}

TEST(TiledDissolve, KeepsHeightsAndNarrowNecks) {
  DissolveScene scene;
  scene.input.has_z = scene.output.has_z = true;
  // The bar is 0.004 high and crosses the middle at x = 50, where level 2 cuts it. If the neck got
  // lost there, two areas would come out.
  scene.put({box(10, 10, 20, 20, 7), box(80, 10, 90, 20, 7), box(15, 12, 85, 12.004, 7)});
  ASSERT_EQ(scene.dissolve(kSingle, 2), KN_OK);
  ASSERT_EQ(scene.output.features.size(), 1u);
  const memory_host::Shape shape = stored_shape(scene.output.features.begin()->second);
  for (const auto& vertex : shape.parts.at(0)) EXPECT_EQ(vertex.z, 7);
}

// A tile clips both rings to a box on whose border they overlap.
TEST(TiledDissolve, AClippedHoleKeepsItsValues) {
  DissolveScene scene;
  for (Class* cls : {&scene.input, &scene.output}) cls->has_z = cls->has_m = true;
  const auto put_raised = [&](std::vector<Part> rings) {
    for (Part& ring : rings)
      for (memory_host::Vertex& at : ring) at.z = at.m = at.x + 100 * (&ring - rings.data());
    scene.input.add({Geometry::polygon, rings, true, true});
  };
  put_raised({box(10, 10, 190, 190), {{170, 60}, {170, 85}, {30, 85}, {30, 60}, {170, 60}}});
  put_raised({box(120, 50, 125, 95)});
  for (const int32_t level : {1, 2, 3}) {
    ASSERT_EQ(scene.dissolve(kSingle, level), KN_OK);
    ASSERT_EQ(scene.output.features.size(), 1u);
    int crossings = 0;
    for (const Part& ring : stored_shape(scene.output.features.begin()->second).parts) {
      // The first vertex is skipped because a ring repeats it at its end.
      for (const memory_host::Vertex& at : std::span(ring).subspan(1)) {
        if (std::abs(at.x - 122.5) > 3 || at.y < 55 || at.y > 90) continue;
        ++crossings;
        // The strip's sides cross the hole's edges at x = 120 and 125, y = 60 and 85. At x = 120
        // the hole has 220 and the strip 120, so z is 170 and m is 220.
        EXPECT_NEAR(at.z, at.x + 50, 0.01) << level;  // the mean of the hole's and the other area's
        EXPECT_NEAR(at.m, at.x + 100, 0.01) << level;  // the first area's
      }
    }
    EXPECT_EQ(crossings, 4);
  }
}

TEST(TiledDissolve, CutsWhatIsTooLargeForTheMemoryCache) {
  for (const int32_t level : {1, 2}) {  // found in the tile, or when the seams are joined
    DissolveScene scene;
    scene.put({dense_box(10, 10, 150, 150, 100), box(180, 180, 190, 190)});
    KN_Context& context = scene.inside();
    context.output.upper_segments = context.output.lower_segments = 150;
    scene.host.before_callback = [&](const std::string& callback) {
      if (callback == "Fid_Get_New" && !context.memory.cache)
        context.memory.cache = KN_MemoryCache_Create(1'000'000, 1000);  // the call deletes it
      return KN_OK;
    };
    ASSERT_EQ(scene.dissolve(kSingle, level), KN_OK);
    // The large box covers 140 * 140 = 19600 and comes back in quarters of 70 * 70 = 4900; the
    // small one stays whole.
    expect_alike(scene.rings(scene.output), {100, 4900, 4900, 4900, 4900}, 0.1);
  }
}

TEST(TiledDissolve, EqualsTheUntiled) {
  for (const uint32_t seed : dense::seeds(8)) {
    SCOPED_TRACE(seed);
    DissolveScene scene;
    RandomPlaces places(seed);
    scene.put({box(20.15, 20.15, 21, 21), box(179, 179, 179.85, 179.85)});  // tiles of 20 to 180
    for (int count = 2 + places.below(25); count > 0; --count) scene.put({places.ring()});
    // Seeds whose edges nearly meet are passed over, because there the result may depend on how a
    // tile rounds.
    if (dense::has_near_misses({&scene.input}, scene.kExtent, 4, 0.005)) continue;
    if (seed % 4 == 3) scene.put(std::vector(200, box(95, 55, 115, 65)));  // for the batches
    ASSERT_EQ(
        KN_Areas_Dissolve_Into_Feature(nullptr, scene.open(scene.input), scene.open(scene.output)),
        KN_OK);
    const std::vector<double> expected = scene.rings(scene.output);
    // Holes have negative sizes. Each outer ring becomes a feature for single parts, while
    // multiple parts give one feature in all.
    const auto outer_rings = std::ranges::count_if(expected, [](double size) { return size > 0; });

    for (const int32_t level : {1, 2, 3, 4}) {
      SCOPED_TRACE(level);
      // One of the four levels, picked by the seed, is run with multiple parts.
      const KN_OPTION parts = level == int32_t(seed % 4) + 1 ? kMulti : kSingle;
      ASSERT_EQ(scene.dissolve(parts, level), KN_OK);
      expect_alike(scene.rings(scene.output), expected, 0.5);
      ASSERT_EQ(std::ssize(scene.output.features), parts == kMulti ? 1 : outer_rings);
    }
    scene.output.features.clear();
    // A limit on the segments makes the tile stage split where it is crowded, which gives tiles of
    // unequal size.
    scene.run_core(scene.kExtent, [](KN_TiledDissolve& job) { job.most_tile_segments = 900; });
    expect_alike(scene.rings(scene.output), expected, 0.5);
  }
}

// A buffer's dissolve moves vertices much farther than the tolerance of its graph says. Where the
// coast crosses a border, it can leave a speck as wide as that.
TEST(TiledDissolve, TilesFitTogetherAtTheToleranceOfABuffer) {
  for (const uint32_t seed : dense::seeds(10)) {
    SCOPED_TRACE(seed);
    DissolveScene scene;
    RandomPlaces places(seed);
    Part coast;
    for (int i = 0; i < 600; ++i) {
      // The coast goes once around in 600 steps of about 0.6 each, not much longer than the
      // tolerance, and its radius wavers between 60 and 63.
      const double angle = -i * std::numbers::pi / 300, radius = 60 + places.below(300) / 100.0;
      coast.push_back({100 + radius * std::cos(angle), 100 + radius * std::sin(angle)});
    }
    coast.push_back(coast.front());
    scene.put({coast});
    constexpr double kTolerance = 0.4, kSpeck = 2 * kTolerance * kTolerance;
    const KN_LentValue tolerance(scene.inside().buffer.tolerance_override, kTolerance);
    std::vector<double> expected;
    for (const int32_t level : {1, 2, 3}) {
      scene.output.features.clear();
      scene.run_core(scene.kExtent, [&](KN_TiledDissolve& job) { job.start_level = level; });
      std::vector<double> found = scene.rings(scene.output);
      std::erase_if(found, [](double size) { return std::abs(size) < kSpeck; });
      // Level 1 has to run first, as its single tile sets what the others must match. Specks below
      // 2 * 0.4 * 0.4 = 0.32 are dropped before that.
      if (level == 1) expected = found;
      expect_alike(found, expected, 2);
    }
  }
}

// One half of the first area runs around its ground backwards, and the second area covers that.
TEST(TiledDissolve, AnAreaThatCrossesItselfTakesNothingOffOthers) {
  DissolveScene scene;
  // The ring crosses itself in (70, 70), and its right half runs backwards. The box lies over that
  // half for x from 100 to 120. If the two cancelled out there, 20 * 20 = 400 would be lost.
  scene.put({{{20, 20}, {20, 120}, {120, 20}, {120, 120}, {20, 20}}, box(100, 60, 140, 80)});
  scene.put({box(150, 150, 190, 190)});  // and little ground is covered twice
  ASSERT_EQ(
      KN_Areas_Dissolve_Into_Feature(nullptr, scene.open(scene.input), scene.open(scene.output)),
      KN_OK);
  const std::vector<double> expected = scene.rings(scene.output);
  for (const int32_t level : {1, 2, 3}) {
    ASSERT_EQ(scene.dissolve(kSingle, level), KN_OK);
    expect_alike(scene.rings(scene.output), expected, 0.1);
  }
}

TEST(TiledDissolve, JoinsAcrossTilesOfUnequalSize) {
  DissolveScene scene;
  scene.put({box(10, 10, 190, 12)});
  for (double x = 11; x < 45; ++x) scene.put({box(x, 11, x + 0.5, 20 + x)});
  scene.make_room_for(100);
  ASSERT_EQ(scene.dissolve(kSingle, 1), KN_OK);
  // The bar has 180 * 2 = 360. The 34 teeth rise 8 + x above it, with a mean x of 27.5, which adds
  // 0.5 * 34 * 35.5 = 603.5.
  expect_alike(scene.rings(scene.output), {360 + 0.5 * 34 * (8 + 27.5)}, 0.01);
  // The teeth crowd the west, so tiles there split further. Sizes differ by factors of 4, so more
  // than 10 means at least two levels apart.
  EXPECT_GT(scene.rings(scene.tiles).back(), 10 * scene.rings(scene.tiles).front());
}

TEST(TiledDissolve, KeepsWhatCrossesTheExtentAndCanQueueIt) {
  DissolveScene scene;
  scene.put({box(10, 10, 120, 20), box(15, 15, 20, 30), box(70, 70, 80, 80)});
  // Slot 2 keeps the queue apart from the cache that run_core() holds in slot 1.
  const KN_OperationSlot slot(scene.inside(), 2);
  knfeaturecache queue(*scene.open(scene.output), 2);
  scene.run_core({0, 0, 100, 100}, [&](KN_TiledDissolve& job) {
    job.queue = &queue;
    // Three boxes have 12 segments, more than the 8 allowed, so the extent is split into four
    // tiles.
    job.most_tile_segments = 8;
  });
  EXPECT_TRUE(scene.output.features.empty());
  EXPECT_EQ(scene.tiles.features.size(), 4u);
  knfeaturecache_Finish(queue);
  // The box at 70 lies within one tile and is queued first. The other two areas merge across tiles
  // and come second, cut off at the extent's 100 although the input reaches 120.
  EXPECT_EQ(KN_Shape_Get_Envelope(knfeaturecache_Get_Feature(queue, 1)->shape).xmin, 70);
  EXPECT_EQ(KN_Shape_Get_Envelope(knfeaturecache_Get_Feature(queue, 2)->shape).xmax, 100);
}

TEST(TiledDissolve, AnyFailureOfTheHostComesBack) {
  DissolveScene scene;
  // The first area crosses the middle at x = 50 and the second the one at y = 50, so failures can
  // also strike while seams are joined.
  scene.put({box(10, 10, 60, 20), box(50, 15, 90, 90), box(20, 70, 22, 72)});
  for (const KN_OPTION parts : {kSingle, kMulti}) {
    scene.fail_everywhere(
        [&](const std::vector<KN_Class*>& open) {
          return KN_Areas_Dissolve_Tiled(nullptr, open[0], open[1], open[4], parts,
                                         KN_OPTION_DEFAULT, 2, 2, nullptr);
        },
        3);
  }
}

}  // namespace
