/*
 * Runs area buffers through a host in memory and compares the area, the number of rings or the
 * greatest error of the boundary with values worked out by hand or by the dense checks. The
 * fixture's buffer clears the last result and records the number of zones, from which bound
 * derives how far the boundary may stray. use_tracks and the Transform_Feature callback choose the
 * road inside the engine, so that one input can be sent down several. The last tests call the
 * functions for zones and holes directly.
 */
#include "buffer/holes.h"
#include "buffer/stretches.h"
#include "buffer/zones.h"
#include "host/mbr.h"
#include "platform/machine.h"
#include "tests/buffer/buffer_fixture.h"
#include "tests/support/effort.h"
#include "tests/support/scratch_user.h"

namespace {

// The square's own 10000, four strips of 100 by 10, and the rounded corners, which together make
// one circle.
constexpr double kGrown = 14000 + kCircle;  // a square of side 100, by 10

int32_t zones_begun;  // by the last call, with the dissolve of the input

class AreaBufferTest : public BufferTest {
 protected:
  // The order is not that of KN_Buffer_Areas, which takes integrate before overlay. A list such as
  // {kNonPlanar, kAny, kErase} therefore sets the overlay.
  struct Options {
    KN_OPTION planarity = kAny, parts = kAny, overlay = kAny, integrate = kAny;
  };

  KN_Status buffer(double distance, double chord_height, const Options& options) {
    KN_Class* const input = opened(areas);
    // Each start of a sequence overwrites the number, so the last one stays. A call that fails
    // before any start leaves the number of the call before it.
    KN_Engine_Register_CB_Start_Sequence(context, [](void*, int32_t number, int32_t) {
      zones_begun = number;
      return KN_OK;
    });
    new_areas.features.clear();
    return KN_Buffer_Areas(nullptr, input, opened(new_areas), distance, chord_height,
                           options.planarity, options.parts, options.integrate, options.overlay);
  }
  KN_Status buffer(double distance, double chord_height = 1) {
    return buffer(distance, chord_height, {});
  }

  void use_tracks(bool on) {
    opened(areas);
    inside().settings.parallel_factor = on ? 100 : -1;
  }

  // Of the last result as the buffer of the only input.
  double error(double distance) {
    const Shape input = together(areas);
    const KN_Mbr box = memory_host::shape_box(areas.features.begin()->second.shape.data());
    // The callable is 0 on the wanted boundary and positive beyond it: a point 12 outside the
    // input gives 2 for a distance of 10, and one at depth 10 gives 0 for a distance of -10. The
    // box is that of the first feature, so a second input could lie outside what is compared.
    return buffer_error(together(new_areas), KN_Mbr_Widened(box, std::abs(distance)),
                        [&](const Vertex& at) { return -dense::depth(at, input) - distance; });
  }

  // What that may be: four tolerances for each zone.
  double bound(double distance, double chord_height) {
    int32_t circle_points = 0;
    // The chord height goes to a whole number of points and back, because the arcs have the height
    // that this number gives and not the one asked for. With 2 zones, a height of 0.03 and a
    // smaller tolerance the bound is 4 x 2 x 0.06 = 0.48.
    KN_Buffer_Get_NumCirclePoints(std::abs(distance), chord_height, &circle_points);
    const double height = KN_Buffer_Get_ChordHeight(std::abs(distance), circle_points);
    return 4 * zones_begun * std::max(2 * height, host.params.xy_tolerance);
  }

  // Makes a rough ring with a rough hole the only input, and answers a distance for it.
  double add_rough_area(uint32_t seed) {
    // Everything follows from the seed, so a seed printed by a failed test brings the same area
    // back; another draw in between would change all later ones. Seeds divisible by 4 may have up
    // to 907 vertices, others up to 207.
    std::mt19937 numbers(seed);
    std::uniform_real_distribution<double> share(0, 1);
    const int vertices = 8 + numbers() % (seed % 4 ? 200 : 900);
    // Falls with the number of vertices, so that short segments do not make spikes: with 300 of
    // them the radius varies by at most a tenth.
    const double roughness = share(numbers) * std::min(0.4, 30.0 / vertices);
    const auto ring = [&](int count, double radius) {
      return star({50, 50}, count, [&](int) { return radius * (1 + roughness * share(numbers)); });
    };
    areas.features.clear();
    add(areas, "a", Geometry::polygon, {ring(vertices, 30), reversed(ring(vertices / 2, 10))});
    // The hole has half as many vertices as the outer ring, hence 1.5. The distance then runs from
    // a tenth of the mean segment up to 300 segments, or up to 30 when the area shrinks, which it
    // does for seeds divisible by 3.
    const double segment = outline_length(together(areas)) / (1.5 * vertices);
    const bool shrinks = seed % 3 == 0;
    const double distance = segment * 0.1 * std::pow(shrinks ? 300 : 3000, share(numbers));
    return shrinks ? -distance : distance;
  }

  Part fine_square() {  // of side 100, with a vertex every 0.05
    Part ring;
    const Part corners = box(0, 0, 100, 100);
    // Each side leaves its end to the next one, so no corner comes twice. That gives 8000
    // vertices, and the first is repeated to close the ring.
    for (int side = 0; side < 4; ++side)
      for (int i = 0; i < 2000; ++i) {
        const Vertex &a = corners[side], &b = corners[side + 1];
        ring.push_back({a.x + (b.x - a.x) * i / 2000, a.y + (b.y - a.y) * i / 2000});
      }
    ring.push_back(ring.front());
    return ring;
  }

  std::string buffer_log() {
    std::ifstream file(folder.path / "BufferLogFile.txt");
    return {std::istreambuf_iterator<char>(file), {}};
  }

  ScratchFolder folder;
  ScopedVariable temporary{"KALTMPDIR", folder.path};
};

using AreaBufferThreads = AreaBufferTest;

TEST_F(AreaBufferTest, GrowsShrinksAndBandsASquare) {
  add(areas, "a", Geometry::polygon, {box(0, 0, 100, 100)});
  // Shrinking by 49.25 leaves a square of side 1.5, thus 2.25, and by 10 one of side 80. The band
  // inside is what shrinking takes away, 10000 - 6400 = 3600, and the whole square when nothing is
  // left of it.
  const std::tuple<double, KN_OPTION, double> cases[] = {
      {-49.25, kUnion, 2.25},       {-10, kUnion, 6400}, {-50, kUnion, 0},
      {10, kErase, kGrown - 10000}, {-10, kErase, 3600}, {-50, kErase, 10000},
      {10, kUnion, kGrown}};
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
    for (const auto& [distance, overlay, area] : cases) {
      ASSERT_EQ(buffer(distance, 1, {planarity, kAny, overlay}), KN_OK);
      EXPECT_NEAR(area_of(new_areas), area, 0.02) << distance << ' ' << overlay;
      // A planar result does not carry the name of its input, so nothing is found under it.
      EXPECT_NEAR(area_named(new_areas, "a"), planarity == kPlanar ? 0 : area, 0.02);
    }
  // This is the last case, the square grown by 10. Each corner is a quarter of a circle of 36
  // chords, thus 10 points, and 4 x 10 with the closing point are 41.
  EXPECT_EQ(together(new_areas).parts.at(0).size(), 41u);
}

TEST_F(AreaBufferTest, EndsWhenTheMemoryHasRunOut) {
  // The 20 boxes overlap and reach from 0 to 4 x 19 + 24 = 100, so their union is the square that
  // kGrown is about.
  for (int i = 0; i < 20; ++i) add(areas, "a", Geometry::polygon, {box(4 * i, 0, 4 * i + 24, 100)});
  constexpr MachineMemory kNone{};
  machine_memory_replace(&kNone);
  const KN_Status status = buffer(10);
  // Put back before the assertion, which leaves the test when it fails and would let later tests
  // run without memory.
  machine_memory_replace(nullptr);
  ASSERT_EQ(status, KN_OK);
  EXPECT_NEAR(area_of(new_areas), kGrown, 0.02);
}

TEST_F(AreaBufferTest, ADistanceFarBelowTheToleranceLeavesTheAreaAsItIs) {
  add(areas, "a", Geometry::polygon, {box(0, 0, 100, 100), reversed(box(20, 20, 30, 30))});
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
    ASSERT_EQ(buffer(1e-9, 1, {planarity}), KN_OK);
    EXPECT_NEAR(area_of(new_areas), 9900, 0.01) << planarity;
  }
}

TEST_F(AreaBufferTest, RingsMayRunEitherWay) {
  const std::vector<Part> rings{star({50, 50}, 30, [](int k) { return 40 + k % 3; }),
                                reversed(star({50, 50}, 20, [](int) { return 20; })),
                                star({50, 50}, 10, [](int) { return 5; })};
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
    for (const double distance : {-1, 1}) {
      std::vector<Shape> expected;
      // The unturned rings come first, because their result is what the others are compared with.
      // 7 turns all three, 4 only the innermost, 3 the two around it.
      for (const int turned : {0, 7, 4, 3}) {  // a bit for each ring
        std::vector<Part> area = rings;
        for (int ring = 0; ring < 3; ++ring)
          if (turned >> ring & 1) area[ring] = reversed(area[ring]);
        areas.features.clear();
        add(areas, "a", Geometry::polygon, area);
        ASSERT_EQ(buffer(distance, 0.1, {planarity}), KN_OK) << turned;
        if (!turned) expected = shapes(new_areas);
        EXPECT_TRUE(shapes(new_areas) == expected) << turned << ' ' << distance;
      }
    }
}

// Runs draw both sides of a ring, the short cuts only its outside. Here one ring starts at a corner
// that points inwards, the other at one that points outwards.
TEST_F(AreaBufferTest, ArcsHaveTheSameNumbersHoweverTheyAreDrawn) {
  add(areas, "a", Geometry::polygon,
      {{{20, 20}, {20, 0}, {0, 0}, {0, 40}, {40, 40}, {40, 20}, {20, 20}}});
  add(areas, "b", Geometry::polygon, {box(60, 0, 90, 40)});
  opened(areas);
  const auto arcs = [&](KN_OPTION planarity, KN_CB_Transform_Feature transform) {
    inside().callbacks.Transform_Feature = transform;  // a host that has it gets all from runs
    // The numbers go on from call to call, so they are set back to make the two roads comparable.
    inside().buffer.circle_counter = 0;
    EXPECT_EQ(buffer(1, 0.01, {planarity}), KN_OK);
    std::set<int32_t> numbers;
    for (const auto& [id, feature] : new_areas.features)
      for (std::size_t i = 3; i < feature.parentage.size(); i += 3)
        numbers.insert(feature.parentage[i]);
    return numbers;
  };
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
    const std::set<int32_t> by_runs =
        arcs(planarity, [](void*, bool, KN_Feature*) { return KN_OK; });
    // The rings have 5 and 4 corners that point outwards; there must be more numbers than these 9.
    EXPECT_GT(by_runs.size(), 9u);
    EXPECT_EQ(arcs(planarity, nullptr), by_runs) << planarity;
  }
}

TEST_F(AreaBufferTest, AnInnerBandGrowsInEveryZone) {
  add(areas, "a", Geometry::polygon, {fine_square()});
  areas.features[0] = areas.features.extract(1).mapped();  // 0 is an identifier like any other
  ASSERT_EQ(buffer(-12, 0.001, {kNonPlanar, kAny, kErase}), KN_OK);
  EXPECT_EQ(zones_begun, 4);
  // The square of side 76 that remains is taken from the whole: 10000 - 5776 = 4224.
  EXPECT_NEAR(area_named(new_areas, "a"), 4224, 0.5);
}

TEST_F(AreaBufferTest, KeepsLoopsThatAreAllThatCoversTheirInside) {
  add(areas, "a", Geometry::polygon,
      {star({0, 0}, 140, [](int k) { return 100 + 20 * std::sin(k * k); })});
  ASSERT_EQ(buffer(-50, 0.05, {kNonPlanar}), KN_OK);
  EXPECT_LT(error(-50), 0.4);
  // Shows that loops did arise here; without them the check of the error would say nothing about
  // how they are treated.
  EXPECT_GT(inside().buffer.counts.loops_removed, 0);
}

TEST_F(AreaBufferTest, PartsThatMeetInALaterZoneGiveOnePolygon) {
  struct {
    std::vector<Part> rings;
    KN_OPTION overlay;
    // The gap of 14 closes once each box has grown by 7, which leaves one polygon. In the second
    // case the hole of side 1 fills up, and with the input taken out it stays as a polygon of its
    // own inside the band around the box.
    std::size_t polygons;
  } const cases[] = {{{box(0, 0, 5, 5), box(19, 0, 24, 5)}, kUnion, 1},
                     {{box(0, 0, 5, 5), reversed(box(1, 1, 2, 2))}, kErase, 2}};
  for (const auto& [rings, overlay, polygons] : cases) {
    areas.features.clear();
    add(areas, "a", Geometry::polygon, rings);
    ASSERT_EQ(buffer(10, 0.05, {kNonPlanar, kSingle, overlay}), KN_OK);
    EXPECT_EQ(zones_begun, 2);
    EXPECT_EQ(new_areas.features.size(), polygons);
  }
}

// What the first zone leaves of the hole is outlined in the second.
TEST_F(AreaBufferTest, LaterZonesOpenNoGapsBesideAHole) {
  add(areas, "a", Geometry::polygon,
      {star({50, 50}, 900, [](int) { return 30; }),
       reversed(star({50, 50}, 450, [](int k) { return 10 + k % 2 * 0.1; }))});
  opened(areas);
  inside().callbacks.Transform_Feature = [](void*, bool, KN_Feature*) { return KN_OK; };
  ASSERT_EQ(buffer(19, 0.5, {kNonPlanar}), KN_OK);
  EXPECT_EQ(zones_begun, 2);
  // The hole has a radius of about 10 and the distance is 19, so it has to be gone; a second part
  // would be a gap between the zones.
  EXPECT_EQ(together(new_areas).parts.size(), 1u);
}

TEST_F(AreaBufferTest, HalvesTheZoneForASquareHoleThatAllButCloses) {
  add(areas, "a", Geometry::polygon,
      {star({50, 50}, 8, [](int) { return 50; }), reversed(box(40, 40, 60, 60))});
  ASSERT_EQ(buffer(9.8), KN_OK);
  EXPECT_EQ(zones_begun, 3);
  // The hole of side 20 keeps 20 - 2 x 9.8 = 0.4, an area of 0.16, negative because a hole runs
  // the other way. With 9.95 a side of 0.1 would be left, and the hole is expected to close.
  EXPECT_NEAR(ring_area(together(new_areas).parts.at(1)), -0.16, 0.001);
  ASSERT_EQ(buffer(9.95), KN_OK);
  EXPECT_EQ(together(new_areas).parts.size(), 1u);

  // Own distances outlast the halving.
  areas.features.at(1).rows = {{{"bufferdistance", 9.8}}};
  areas.add({Geometry::polygon, {box(200, 0, 300, 100)}}, {{{"bufferdistance", 10.0}}});
  // The new square reaches to 300, so the extent has to as well. Grown by its own 10 it is the one
  // result with the area kGrown.
  graph->params.extent.xmax = 300;
  ASSERT_EQ(buffer(10, 1, {kPlanar, kSingle}), KN_OK);
  EXPECT_EQ(zones_begun, 3);
  EXPECT_EQ(
      std::ranges::count_if(shapes(new_areas),
                            [](const Shape& s) { return std::abs(shape_area(s) - kGrown) < 2; }),
      1);
}

TEST_F(AreaBufferTest, ADistanceThatNoAreaNeedsDoesNotChangeTheChords) {
  for (const double own : {10.0, 5.0})
    areas.add({Geometry::polygon, {box(40, 40, 50, 50)}}, {{{"bufferdistance", own}}});
  // Both areas bring their own distance, so the argument is used for none of them. Even NAN passes
  // here, though Refusals expects an error for it where an area has to rely on the argument.
  for (const double argument : {static_cast<double>(NAN), 0.01, 1000.0}) {
    ASSERT_EQ(buffer(argument, 0.01, {kNonPlanar}), KN_OK);
    // The first area grows by 10. A circle of 72 chords has a height of 10 x (1 - cos 2.5°) =
    // 0.0095, just below the 0.01 asked for. Each corner then has 19 points, and 4 x 19 with the
    // closing one are 77.
    EXPECT_EQ(together(new_areas).parts.at(0).size(), 77u) << argument;
  }
}

TEST_F(AreaBufferThreads, EveryRoadKeepsTheDistance) {
  for (const uint32_t seed : dense::seeds(6)) {
    const double distance = add_rough_area(seed), chord_height = std::abs(distance) / 400;
    const Options options{seed % 2 ? kPlanar : kNonPlanar, seed % 5 ? kMulti : kSingle};
    // Road 0 sets neither tracks nor callback, road 1 has tracks, and road 2 a callback that
    // changes nothing but the way taken. Negative distances go down road 0 only. Each round sets
    // both switches, so none is left over from the round before.
    for (int road = 0; road < (distance > 0 ? 3 : 1); ++road) {
      use_tracks(road == 1);
      const KN_CB_Transform_Feature nothing = [](void*, bool, KN_Feature*) { return KN_OK; };
      inside().callbacks.Transform_Feature = road == 2 ? nothing : nullptr;  // no red pass then
      ASSERT_EQ(buffer(distance, chord_height, options), KN_OK) << seed << ' ' << road;
      EXPECT_LT(error(distance), bound(distance, chord_height)) << seed << ' ' << road;
    }
  }
}

// The outer sides of rings are enough for that, unless an area crosses itself.
TEST_F(AreaBufferThreads, BaysAndIslandsKeepTheDistance) {
  const Part comb = comb_of_teeth();
  const Part bow{{60, 0}, {60, 30}, {90, 10}, {90, 20}, {60, 0}};  // one half runs backwards
  const std::vector<Part> cases[] = {{comb}, {comb, box(50, 20, 55, 25)}, {bow}};
  for (const std::vector<Part>& rings : cases)
    for (const double distance : {0.4, 3.0, 12.0, 50.0}) {
      areas.features.clear();
      add(areas, "a", Geometry::polygon, rings);
      use_tracks(distance > 10);
      ASSERT_EQ(buffer(distance, distance / 400, {kNonPlanar}), KN_OK);
      EXPECT_LT(error(distance), bound(distance, distance / 400)) << distance;
    }
}

// Three corners bound a room with a part of one chord each, so that no vertex of an arc lies at its
// edge. At the corner that is all but straight an outline goes to the boundary and back.
TEST_F(AreaBufferTest, RoomsStayAndWedgesGo) {
  const Part room{{60, 40},     {72.2, 63.7}, {50, 70},   {63, 83},
                  {70.4, 82.2}, {65, 91},     {81, 79.5}, {120, 80}};
  const Part land{{120, 80.1}, {140, 80.1}, {130, 110}, {85, 125},   {40, 110},  {20, 65},
                  {40, 20},    {85, 5},     {130, 20},  {140, 79.9}, {120, 79.9}};
  Part bay = land;
  // The room's last vertex is left out. In its place land has (120, 80.1) and (120, 79.9), the
  // mouth of a channel 0.2 wide that joins the room to the outside.
  bay.insert(bay.end(), room.begin(), room.end() - 1);
  const Part straight{{40, 50},     {57.45, 51.32}, {58.143, 39.962}, {60.16, 6.78},
                      {49.3, 28.3}, {30, 27},       {20, 40}};
  // Shrunk by 9.36 the room falls into 2 rings. Grown by as much, the land around it closes the
  // channel and keeps the same two as holes, which with its outer ring makes 3.
  const std::tuple<Part, double, double, std::size_t> cases[] = {
      {room, -9.36, 0.01, 2}, {bay, 9.36, 0.01, 3}, {straight, -11.06, 0.1, 1}};
  for (auto [ring, distance, chord_height, rings] : cases) {
    areas.features.clear();
    ring.push_back(ring.front());
    add(areas, "a", Geometry::polygon, {ring});
    ASSERT_EQ(buffer(distance, chord_height, {kNonPlanar}), KN_OK);
    EXPECT_EQ(together(new_areas).parts.size(), rings) << distance;
    EXPECT_LT(error(distance), bound(distance, chord_height)) << distance;
  }
}

// Features of a few tolerances that touch and overlap, by distances of that size.
TEST_F(AreaBufferThreads, AFineCoastTakesOneZoneWhicheverWayItRuns) {
  // Neighbouring vertices are about 0.09 apart while every fourth stands out by 1, and the
  // distance is hundreds of times the length of such a step.
  const Part coast = star({50, 50}, 2000, [](int i) { return i % 4 ? 30 : 31; });
  for (const Part& ring : {coast, reversed(coast)}) {
    areas.features.clear();
    add(areas, "a", Geometry::polygon, {ring});
    ASSERT_EQ(buffer(60, 0.6), KN_OK);
    EXPECT_EQ(zones_begun, 2);  // with the dissolve of the input
    EXPECT_LE(error(60), 0.7);
  }
}

TEST_F(AreaBufferTest, SmallAreasTakeOneZoneHoweverFarTheyGrow) {
  for (const bool has_heights : {false, true}) {  // else distances of their own
    areas.has_z = new_areas.has_z = has_heights;
    areas.features.clear();
    const double distances[] = {has_heights ? 60.0 : 40.0, 60};
    for (const int i : {0, 1}) {
      const Part ring = star({20.0 + 60 * i, 50}, 12, [](int) { return 0.5; });
      areas.add({Geometry::polygon, {ring}, has_heights}, {{{"bufferdistance", distances[i]}}});
    }
    ASSERT_EQ(buffer(60, 0.6), KN_OK);
    EXPECT_EQ(zones_begun, has_heights ? 2 : 1);  // with the dissolve of the input
    const std::vector<Shape> sites = shapes(areas);
    // A point is covered as soon as one area reaches it, so the smaller excess counts. The
    // fixture's error would not do, as it knows one distance and the box of one feature.
    const auto beyond = [&](const Vertex& at) {
      return std::min(-dense::depth(at, sites[0]) - distances[0],
                      -dense::depth(at, sites[1]) - distances[1]);
    };
    EXPECT_LT(buffer_error(together(new_areas), {-50, -20, 150, 120}, beyond), bound(60, 0.6));
  }
}

TEST(DenseBuffers, EndWellAndCoverWhatIsClearlyInside) {
  const SmallMachine machine;
  for (const uint32_t seed : dense::seeds(100)) {
    dense::Random random(seed);
    dense::Graph data = random.graph({1});
    data.layers.push_back({1});
    const double tolerance = data.tolerance;
    // From 3 tolerances up to 40, or 3000 where the graph is roomy; seeds divisible by 3 shrink.
    const double distance =
        tolerance * random.between(3, data.roomy ? 3000 : 40) * (seed % 3 ? 1 : -1);
    const KN_OPTION planarity = random.between(0, 1) ? kPlanar : kNonPlanar;
    const KN_OPTION parts = random.between(0, 1) ? kMulti : kSingle;
    dense::Session session(data);
    ASSERT_EQ(KN_Buffer_Areas(nullptr, session.open(0), session.open(1), distance, 1e9, planarity,
                              parts, kAny, kAny),
              KN_OK)
        << seed << ' ' << distance;

    // A chord height of 1e9 asks for no precision at all, so the circles are taken to have their
    // smallest number of chords, 36. Points nearer than this to the true boundary may fall on
    // either side and are passed over.
    const double slack =
        8 * std::max(2 * KN_Buffer_Get_ChordHeight(std::abs(distance), 36), tolerance);
    std::vector<Shape> results;
    for (const auto& [id, feature] : session.classes[1]->features)
      results.push_back(stored_shape(feature));
    const auto deepest = [](const Vertex& at, const std::vector<Shape>& shapes) {
      double depth = -INFINITY;
      for (const Shape& shape : shapes) depth = std::max(depth, dense::depth(at, shape));
      return depth;
    };
    for (const Shape& input : data.layers[0].shapes)
      for (Vertex at : dense::samples(input)) {
        // Moves each sample by up to one and a half distances along both axes, so that points come
        // to lie on both sides of the new boundary.
        at.x += distance * random.between(-15, 15) / 10;
        at.y += distance * random.between(-15, 15) / 10;
        // The deepest input decides: at depth -12 and a distance of 15 the truth is 3, and the
        // point must be covered; with a distance of 10 it is -2, and it must not.
        const double truth = deepest(at, data.layers[0].shapes) + distance;
        if (std::abs(truth) < slack) continue;
        ASSERT_EQ(deepest(at, results) > -tolerance, truth > 0) << seed << ' ' << truth;
      }
  }
}

TEST_F(AreaBufferTest, BandAndAreaAddUp) {
  for (const uint32_t seed : dense::seeds(4)) {
    const double distance = add_rough_area(seed), chord_height = std::abs(distance) / 400;
    const KN_OPTION planarity = seed % 2 ? kPlanar : kNonPlanar;
    ASSERT_EQ(buffer(distance, chord_height, {planarity}), KN_OK) << seed;
    const double difference = std::abs(area_of(new_areas) - area_of(areas));
    ASSERT_EQ(buffer(distance, chord_height, {planarity, kAny, kErase}), KN_OK) << seed;
    // Growing or shrinking changes the area by just the band that kErase gives. A boundary that is
    // off by some width errs by its length times that width; the division takes the factor 4 of
    // bound away, which leaves one tolerance for each zone.
    EXPECT_NEAR(area_of(new_areas), difference,
                outline_length(together(new_areas)) * bound(distance, chord_height) / 4)
        << seed;
  }
}

TEST_F(AreaBufferThreads, TracksGiveTheSameShapesAndArcsEveryTime) {
  add(areas, "a", Geometry::polygon,
      {star({50, 50}, 3000, [](int k) { return 40 + std::sin(k * k) / 20; })});
  use_tracks(true);
  ASSERT_EQ(buffer(1, 1, {kNonPlanar, kSingle}), KN_OK);
  const std::vector<Shape> first = shapes(new_areas);
  const std::vector<int32_t> arcs = new_areas.features.begin()->second.parentage;
  EXPECT_EQ(news(), "?+");
  EXPECT_GT(arcs.size(), 1000u);
  for (const int32_t last : {0, INT32_MIN}) {  // the numbers begin anew after the last
    // The arcs are compared number by number, so each run needs a known start; otherwise its
    // numbers would go on from the run before.
    inside().buffer.circle_counter = last;
    ASSERT_EQ(buffer(1, 1, {kNonPlanar, kSingle}), KN_OK);
    EXPECT_EQ(shapes(new_areas), first);
    EXPECT_EQ(new_areas.features.begin()->second.parentage, arcs) << last;
  }
}

TEST_F(AreaBufferTest, PlanarIsTheUnionOfEachByItself) {
  std::vector<std::pair<Shape, double>> inputs;
  for (int i = 0; i < 12; ++i) {
    const Vertex centre{15.0 + i % 4 * 22, 15.0 + i / 4 * 27};
    inputs.push_back(
        {{Geometry::polygon, {star(centre, 9, [&](int k) { return 9 + k * i % 4; })}}, 3});
    areas.add(inputs.back().first);
  }
  const auto beyond = [&](const Vertex& at) {
    double least = INFINITY;
    for (const auto& [shape, distance] : inputs)
      least = std::min(least, -dense::depth(at, shape) - distance);
    return least;
  };
  for (const double own : {0.0, 6.0, -2.0}) {  // one distance, unequal ones, both signs
    // Identifiers count from 1, so feature 6 is inputs[5]. An own distance of 0 counts as none,
    // and the area keeps the 3 of the call. The field is in capitals here and in small letters in
    // other tests; it has to be found either way.
    areas.features.at(6).rows = {{{"BUFFERDISTANCE", own}}};
    if (own) inputs[5].second = own;
    for (const KN_OPTION parts : {kMulti, kSingle}) {
      ASSERT_EQ(buffer(3, 0.01, {kPlanar, parts}), KN_OK);
      EXPECT_LT(buffer_error(together(new_areas), {0, 0, 100, 100}, beyond), 0.08) << own;
      // In one multipart feature the union comes out whole; as single parts it may be any number
      // of features.
      EXPECT_TRUE(parts == kSingle || new_areas.features.size() == 1);
    }
  }
}

// Some close, some stay, and some fall in two. There is land in one of them, and a ring beside the
// area runs backwards without being a hole.
TEST_F(AreaBufferTest, HolesByTheHundredKeepTheDistance) {
  for (const int vertices : {40, 900}) {
    std::vector<Part> rings{star({50, 50}, vertices, [](int k) { return 45 + std::sin(k); })};
    for (int i = 0; i < 18 * 18; ++i) {
      const Vertex centre{22.8 + i % 18 * 3.2, 22.8 + i / 18 * 3.2};
      // One hole in three is narrow with two opposite points, radius 0.6 against 1.5. The others
      // take radii from 0.5 to 1.5 in steps of 0.1, in an order that depends on the hole.
      const auto radius = [&](int k) {
        return i % 3 ? 0.5 + (i * k) % 11 / 10. : k % 4 ? 0.6 : 1.5;
      };
      rings.push_back(reversed(star(centre, 8, radius)));
    }
    if (vertices > 100)
      rings.push_back(reversed(star({50, 13}, 500, [](int k) { return 6 + std::sin(k) / 20; })));
    rings.push_back(reversed(box(99, 50, 99.5, 50.5)));
    areas.features.clear();
    add(areas, "with holes", Geometry::polygon, rings);
    add(areas, "in a hole", Geometry::polygon, {box(50, 12.5, 51, 13.5)});
    const Shape input = together(areas);
    const auto beyond = [&](const Vertex& at) { return -dense::depth(at, input) - 0.4; };
    use_tracks(vertices > 100);
    ASSERT_EQ(buffer(0.4, 0.001), KN_OK);
    const Shape result = together(new_areas);
    EXPECT_LT(buffer_error(result, {0, 0, 102, 100}, beyond, 1000), 0.01);
    // The star ends at x = 96, so the ring at 99 stands alone and must count as land. The point is
    // 0.2 from its side, and 0.6 from the boundary after growing by 0.4.
    EXPECT_GT(dense::depth({99.2, 50.2}, result), 0.4);
  }
}

// The holes fill a square but for narrow gaps, so the land keeps its distance from that square.
TEST_F(AreaBufferTest, AHeapOfHolesCostsWhatItIs) {
  constexpr double kDistance = 20, kHeap = 30;
  const auto shrink = [&](int side) {
    const double step = kHeap / side, hole = 0.9 * step, heap = kHeap - 0.1 * step;
    std::vector<Part> rings{box(0, 0, 200, 200)};
    for (int i = 0; i < side * side; ++i) {
      const double x = 85 + i % side * step, y = 85 + i / side * step;
      rings.push_back(reversed(box(x, y, x + hole, y + hole)));
    }
    areas.features.clear();
    add(areas, "land", Geometry::polygon, rings);
    opened(areas);
    const int64_t cost = effort(context, [&] {
      return buffer(-kDistance, 0.01, {kNonPlanar, kAny, kUnion});
    });
    // The heap widened by the distance: its square, four strips and a full circle of radius 20.
    // With 10 holes a side the step is 3, a hole 2.7 and the heap 29.7, which gives 882 + 2376 +
    // 1257 = 4515 to take from the 160 by 160 that the outer ring leaves.
    const double around = heap * heap + 4 * heap * kDistance + std::numbers::pi * 400;
    EXPECT_NEAR(area_of(new_areas), 160 * 160 - around, 2) << side;
    return cost;
  };
  const int64_t of_100 = shrink(10), of_400 = shrink(20);
  // Four times the holes may cost less than five times the effort; work that compares each hole
  // with each other one would grow sixteenfold.
  EXPECT_LT(of_400, 5 * of_100);
}

// A bow tie, whose halves run around their ground in opposite ways; the same with a vertex where
// they cross; and a hole whose tip pokes out.
TEST_F(AreaBufferThreads, AnAreaThatCrossesItselfGrowsAsAWhole) {
  // The two triangles of the bow tie cover 5000. At distance 1 their outline of 482.8 adds as much
  // again, and the arcs at the four tips 4.7; the strips overlap by 1 in each of the two notches
  // at the crossing, which leaves 5485.5.
  const std::pair<std::vector<Part>, double> cases[] = {
      {{{{0, 0}, {0, 100}, {100, 0}, {100, 100}, {0, 0}}}, 5485.5},
      {{{{0, 0}, {0, 100}, {50, 50}, {100, 0}, {100, 100}, {50, 50}, {0, 0}}}, 5485.5},
      {{box(0, 0, 100, 100), {{50, -5}, {80, 10}, {20, 10}, {50, -5}}}, 10171.2}};
  for (const auto& [rings, ground] : cases) {
    areas.features.clear();
    add(areas, "a", Geometry::polygon, rings);
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
      for (const bool on_tracks : {false, true}) {
        use_tracks(on_tracks);
        ASSERT_EQ(buffer(1, 0.01, {planarity}), KN_OK);
        EXPECT_NEAR(area_of(new_areas), ground, 0.5) << planarity << on_tracks;
      }
  }
}

TEST_F(AreaBufferTest, SliversKeepTheirPlanarBuffers) {
  for (const double x : {0.0, 50.0})
    add(areas, "a", Geometry::polygon,
        {{{x, 0}, {x, 0.001}, {x + 0.009, 0.001}, {x + 0.009, 0}, {x, 0}}});
  ASSERT_EQ(buffer(10), KN_OK);
  // Against a distance of 10 the slivers are mere points, and 50 apart, so each gives a circle of
  // its own.
  EXPECT_NEAR(area_of(new_areas), 2 * kCircle, 5);

  areas.features.clear();
  const Part with_spike{{0, 0},       {0, 20},  {20, 20}, {20, 10.002},
                        {60, 10.001}, {20, 10}, {20, 0},  {0, 0}};
  add(areas, "spiked", Geometry::polygon, {with_spike});
  add(areas, "b", Geometry::polygon, {box(0, 60, 20, 80)});
  ASSERT_EQ(buffer(10), KN_OK);
  // The spike is 0.002 wide at its root and ends at x = 60, so the buffer has to reach 70. Had the
  // spike been dropped, the right edge would lie at 30.
  EXPECT_NEAR(memory_host::shape_box(write_shape(together(new_areas)).data()).xmax, 70, 0.1);
}

TEST_F(AreaBufferTest, ASliverWhoseBufferWouldBeOneCostsNoOther) {
  host.params.xy_tolerance = 1;
  add(areas, "a", Geometry::polygon, {box(0, 0, 50, 50)});
  add(areas, "sliver", Geometry::polygon, {box(70, 0, 90, 0.2)});
  ASSERT_EQ(buffer(1), KN_OK);
  // The square alone has 2500, so more than that shows that it was still grown although the sliver
  // is far narrower than the tolerance of 1.
  EXPECT_GT(area_of(new_areas), 2500);
}

TEST_F(AreaBufferTest, LogsInputsWithoutABuffer) {
  add(areas, "wide", Geometry::polygon, {box(0, 0, 50, 50)});
  add(areas, "narrow", Geometry::polygon, {box(60, 0, 70, 50)});
  areas.add({Geometry::polygon, {}});
  host.params.extent = KN_EMPTY_MBR;  // the whole table is read
  ASSERT_EQ(buffer(-10, 1, {kNonPlanar}), KN_OK);
  // Shrinking by 10 from both sides leaves 30 of the 50 across the wide square and nothing of the
  // narrow one, which is 10 across. The third feature has no rings to begin with.
  EXPECT_EQ(drawings(new_areas).size(), 1u);
  EXPECT_TRUE(buffer_log().ends_with(
      "Features without buffer output:\n\nFEATURE: 2 RowID: 1000002 AuxFid: 0\n"
      "ATTRIBUTES: name: narrow \n\nFEATURE: 3 RowID: 0 AuxFid: 0\nATTRIBUTES: "))
      << buffer_log();
}

TEST_F(AreaBufferTest, GivesAClassOfLinesTheRings) {
  add(areas, "a", Geometry::polygon, {box(0, 0, 100, 100)});
  // A band comes out as two rings, its outer and its inner edge; a plain buffer of the square has
  // one.
  for (const auto& [distance, planarity, overlay, rings] : {std::tuple{10, kPlanar, kUnion, 1u},
                                                            {-10, kPlanar, kUnion, 1},
                                                            {10, kPlanar, kErase, 2},
                                                            {-10, kNonPlanar, kErase, 2}}) {
    new_lines.features.clear();
    ASSERT_EQ(KN_Buffer_Areas(nullptr, opened(areas), opened(new_lines), distance, 1, planarity,
                              kAny, kAny, overlay),
              KN_OK);
    ASSERT_EQ(new_lines.features.size(), 1u);
    EXPECT_EQ(shapes(new_lines)[0].geometry, Geometry::polyline);
    EXPECT_EQ(shapes(new_lines)[0].parts.size(), rings);
  }
}

TEST_F(AreaBufferTest, TheHostMayBufferInAnotherPlace) {
  add(areas, "a", Geometry::polygon, {box(0, 0, 100, 100)});
  opened(areas);
  KN_Engine_Register_CB_Transform_Feature_Ex(context, [](void*, void*, bool input, KN_Feature* f) {
    Shape shape = memory_host::read_shape(f->shape);
    for (Part& ring : shape.parts)
      for (Vertex& at : ring) at.x = input ? at.x * 2 - 5000 : (at.x + 5000) / 2;
    std::ranges::copy(write_shape(shape), f->shape);
    return KN_OK;
  });
  ASSERT_EQ(buffer(10, 1, {kNonPlanar}), KN_OK);
  // On the way in, x is doubled and moved, so the engine grows a rectangle of 200 by 100 to 20000
  // + 6000 and the corners. The way out halves x and with it the area, and the left edge goes from
  // -10 to -5.
  EXPECT_NEAR(area_of(new_areas), (26000 + kCircle) / 2, 0.02);
  EXPECT_NEAR(memory_host::shape_box(new_areas.features.begin()->second.shape.data()).xmin, -5,
              1e-3);
}

TEST_F(AreaBufferTest, IntegratesBuffersThatOverlap) {
  add(areas, "a", Geometry::polygon, {box(0, 0, 10, 10)});
  add(areas, "b", Geometry::polygon, {box(13, 3, 23, 13)});
  ASSERT_EQ(buffer(2, 1, {kNonPlanar, kAny, kAny, KN_OPTION_INTEGRATE}), KN_OK);
  ASSERT_EQ(new_areas.features.size(), 2u);
  // A plain buffer has 41 points. Here a side of each square meets the other's arc at a point that
  // is drawn anyway, such as (12, 1.27), so each ring gains just one where its side is crossed.
  for (const Shape& shape : shapes(new_areas)) EXPECT_EQ(shape.parts.at(0).size(), 42u);
}

TEST_F(AreaBufferThreads, HeightsGoOutWithTheBoundary) {
  areas.has_z = new_areas.has_z = true;
  add(areas, "a", Geometry::polygon, {box(0, 0, 100, 100, 7), reversed(box(20, 20, 80, 70, 7))});
  for (const auto& [distance, on_tracks] : {std::pair{5, false}, {5, true}, {-5, false}}) {
    use_tracks(on_tracks);
    ASSERT_EQ(buffer(distance, 1, {kNonPlanar}), KN_OK);
    ASSERT_EQ(together(new_areas).parts.size(), 2u);
    for (const Part& ring : together(new_areas).parts)
      for (const Vertex& at : ring) ASSERT_NEAR(at.z, 7, 1e-6) << distance;
  }
  // The ring holds (0, 9) twice in a row, with the heights 1 and 2, and the call is refused for
  // it.
  add(areas, "b", Geometry::polygon, {{{0, 0, 1}, {0, 9, 1}, {0, 9, 2}, {9, 0, 1}, {0, 0, 1}}});
  EXPECT_EQ(buffer(5, 1, {kNonPlanar}), (KN_Status{3, 263}));
}

TEST_F(AreaBufferTest, Refusals) {
  // A class without features is no error, and its call does not widen the extent by the distance.
  EXPECT_EQ(buffer(10), KN_OK);
  EXPECT_EQ(graph->params.extent.xmin, 0);
  add(areas, "a", Geometry::polygon, {box(0, 0, 100, 100)});
  EXPECT_EQ(
      KN_Buffer_Areas(nullptr, opened(lines), opened(points), 1, 1, kMulti, kAny, kAny, kAny).code,
      46);
  EXPECT_EQ(
      KN_Buffer_Areas(nullptr, opened(areas), opened(points), 1, 1, kMulti, kAny, kAny, kAny).code,
      209);
  // Where two options are wrong, the code tells which is checked first: planarity (97) before
  // parts (99), parts before overlay (96), and integrate (211) before overlay.
  EXPECT_EQ(buffer(1, 1, {kMulti, kPlanar}).code, 97);
  EXPECT_EQ(buffer(1, 1, {kAny, kPlanar, kPlanar}).code, 99);
  EXPECT_EQ(buffer(1, 1, {kAny, kAny, kPlanar, kPlanar}).code, 211);
  EXPECT_EQ(buffer(1, 1, {kAny, kAny, kPlanar}).code, 96);
  EXPECT_EQ(buffer(0).code, 212);
  EXPECT_EQ(buffer(NAN).code, 218);
  EXPECT_EQ(buffer(-INFINITY).code, 218);
  EXPECT_EQ(buffer(1, NAN).code, 219);
  EXPECT_NE(buffer_log().find("KN_Component: 2 Error Code: 219\n\nFEATURE: 1 "), std::string::npos);
  add(areas, "b", Geometry::polygon, {reversed(box(1, 1, 2, 2)), box(0, 0, 5, 5)});
  add(areas, "c", Geometry::polygon, {star({50, 50}, 40, [](int) { return 5; })});
  EXPECT_EQ(buffer(1, 1, {kNonPlanar}).code, 370);
  EXPECT_EQ(news().find_first_of("+x"), std::string::npos);
}

// It would else have every later call refused too.
TEST_F(AreaBufferTest, ADistanceThatReachesOffTheGridLeavesTheGraphAsItWas) {
  add(areas, "a", Geometry::polygon, {box(0, 0, 10, 10)});
  opened(areas);
  const KN_GraphParams before = graph->params;
  EXPECT_EQ(buffer(1e15), (KN_Status{KN_KIND_PROCESSOR, OV_X_OUT_OF_RANGE}));
  EXPECT_EQ(std::memcmp(&graph->params, &before, sizeof before), 0);
  EXPECT_EQ(buffer(5), KN_OK);
}

TEST_F(AreaBufferTest, LeavesTheContextAsItWas) {
  add(areas, "a", Geometry::polygon, {box(0, 0, 10, 10)});
  add(areas, "b", Geometry::polygon, {box(80, 80, 90, 90)});
  const KN_Mbr corner{0, 0, 20, 20};
  KN_Class* const input = opened(areas);
  const KN_CB_Process_Steps_Completed steps = [](void*, int32_t, int32_t) { return KN_OK; };
  KN_Engine_Register_CB_Process_Steps_Completed(context, steps);
  KN_ContextParams hosts_grid{};
  hosts_grid.xy_scale = 8;
  KN_Context_Set_Params(context, &hosts_grid);
  // Looks at the context from inside the callbacks: the host must find its own grid there,
  // whatever the engine uses during the call.
  host.before_callback = [&](const std::string&) {  // which may work on single shapes
    KN_ContextParams params;
    KN_Context_Get_Params(context, &params);
    EXPECT_EQ(std::memcmp(&params, &hosts_grid, sizeof params), 0);
    return KN_OK;
  };
  for (const double distance : {20.00003, -2.0})
    ASSERT_EQ(
        KN_Buffer_Areas(&corner, input, opened(new_areas), distance, 1, kAny, kAny, kAny, kAny),
        KN_OK);
  EXPECT_TRUE(KN_Mbr_Contains(graph->params.extent, {-20, -20, 100, 100}));
  // The origin moves down to make room for the buffer, and by whole steps of the grid, as stored
  // coordinates would otherwise fall between its points. A distance such as 20.00003 brings out a
  // move that is not rounded.
  const double moved = (host.params.x_origin - graph->params.x_origin) * host.params.xy_scale;
  EXPECT_GT(moved, 0);
  EXPECT_NEAR(moved, std::round(moved), 1e-6);  // the grid has stayed
  EXPECT_EQ(inside().callbacks.Process_Steps_Completed, steps);
  EXPECT_EQ(inside().buffer.tolerance_override, -1);
  EXPECT_EQ(inside().output.upper_segments, 0);
  EXPECT_FALSE(inside().progress.suppressed);
}

TEST_F(AreaBufferThreads, EveryCallbackCanStopEveryRoad) {
  constexpr KN_Status kRefusal{7, 77};
  add(areas, "a", Geometry::polygon, {box(0, 0, 30, 30), reversed(box(5, 5, 25, 25))});
  add(areas, "b", Geometry::polygon, {box(32, 0, 50, 30)});
  add(points, "p", Geometry::point, {{{5, 5}}});
  const std::function<KN_Status()> roads[] = {
      [&] { return buffer(2); },
      [&] {
        return buffer(-2, 1, {kNonPlanar, kSingle, kErase});
      },
      [&] {
        return buffer(2, 1, {kPlanar, kAny, kErase});
      },
      [&] {
        return KN_Buffer_Points(nullptr, opened(points), opened(new_areas), 2, 1, kAny, kAny, kAny);
      },
      [&] { return use_tracks(true), buffer(2, 1, {kNonPlanar}); }};
  // The road with tracks stands last, because the setting stays on once it is made. Each road has
  // to succeed first, since a failure of its own would hide whether the refusal was passed on.
  for (const auto& road : roads) {
    ASSERT_EQ(road(), KN_OK);
    refuse_each_callback(kRefusal, road);
  }
}

TEST(BufferZones, AreMoreTheShorterTheSegments) {
  // The count rises as the ratio falls, from 1 at 0.013 to 3 at 0.005 and 80 at 1e-6, but a ratio
  // of 0 gives 1. With an angularity of 2 in place of -1 a ratio of 0.5 already takes two zones.
  const std::tuple<double, double, int32_t> cases[] = {
      {0, -1, 1}, {0.013, -1, 1}, {0.005, -1, 3}, {1e-6, -1, 80}, {0.5, 2, 2}, {0.9, 2, 1}};
  for (const auto& [ratio, angularity, count] : cases)
    EXPECT_EQ(KN_BufferZones_Init(ratio, false, 1, angularity).count, count) << ratio;
}

TEST(BufferHoles, ASlantingSlitClosesByItsWidth) {
  const Part slit{{10, 10}, {20, 10}, {60, 50}, {50, 50}, {10, 10}};  // 7.07 wide
  // Both sides move in, so the slit closes when twice the distance exceeds its width: 6.8 leaves
  // it open and 7.2 does not. A closed hole is marked by a negative start of its part.
  for (const auto& [distance, closed] : {std::pair{3.4, 0}, {3.6, 1}}) {
    std::vector<int32_t> area = write_shape({Geometry::polygon, {box(0, 0, 70, 70), slit}});
    KN_BufferRunStats stats;
    KN_Buffer_Count_Closing_Holes(area.data(), {distance, 0.01}, stats);
    EXPECT_EQ(stats.scrubbed_by_width, closed);
    EXPECT_EQ(area[KN_Shape_Read_Layout(area.data(), KN_PartStarts::marked).starts + 1] < 0,
              closed);
  }
}

TEST(BufferHoles, TheScrubAsksEveryVertex) {
  const std::vector<int32_t> source = write_shape({Geometry::polygon, {box(0, 0, 10, 10)}});
  std::vector<int32_t> buffer = write_shape(
      {Geometry::polygon,
       {box(-20, -20, 30, 30), reversed(box(11, 11, 20, 20)), reversed(box(-2, -2, -1, -1))}});
  // The first hole has a corner only 1.4 from the source, but its far one is 14.1 away, so it
  // stays. The second lies within 2.9 of the source at all corners, less than the distance of 5,
  // and goes: its start 10 becomes -10.
  EXPECT_EQ(KN_Buffer_Group_Scrub(buffer.data(), source.data(), {5, 0.1}), 1);
  const int64_t starts = KN_Shape_Read_Layout(buffer.data(), KN_PartStarts::marked).starts;
  EXPECT_EQ(std::pair(buffer[starts + 1], buffer[starts + 2]), std::pair(5, -10));
}

}  // namespace
