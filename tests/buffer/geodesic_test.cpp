/*
 * Tests buffers whose distances are metres on an ellipsoid while the coordinates are degrees. It
 * begins with the measuring functions alone, goes on to figures known beforehand and to laws
 * checked on random courses, and ends with raw outlines, refusals and the log. Most tests set
 * fixture members such as side, end, overlay, meridian or chord_height, put shapes into a class
 * with holding, call buffer and then examine new_areas. Many scenes lie at a pole or at longitude
 * 180, where plain degrees mislead.
 */
#include <filesystem>
#include <fstream>

#include "buffer/holes.h"
#include "buffer/lines.h"
#include "buffer/passes/line_attempt.h"
#include "host/mbr.h"
#include "ovproc/base/weeding.h"
#include "tests/buffer/globe_fixture.h"
#include "tests/support/scratch_user.h"

namespace {

constexpr KN_Mbr kWorld = ov_geodesic_span(0);
// Distances and steps are in metres.
constexpr double kKm = 1000;

Shape point(double lon, double lat) {
  return {Geometry::point, {{{lon, lat}}}};
}
Shape line(Part vertices) {
  return {Geometry::polyline, {std::move(vertices)}};
}
Shape box(double west, double south, double east, double north) {
  return {Geometry::polygon,
          {{{west, south}, {west, north}, {east, north}, {east, south}, {west, south}}}};
}

// The ring is written out as a polygon first, because the box is read from the written form. Rings
// of an outline made of lines can be passed as well.
KN_Mbr box_of(const Part& ring) {
  return memory_host::shape_box(write_shape({Geometry::polygon, {ring}}).data());
}

// 1,001 vertices along the equator.
Part equator() {
  Part vertices;
  for (int k = 0; k <= 1000; ++k) vertices.push_back({k * 0.001, 0});
  return vertices;
}

// ---- Measures

TEST(GeodesicMeasures, ChordHeightsGoByTheDistance) {
  const double cases[][3] = {{60'000, 1, 100}, {5000, 5, 1}, {-300, 1, 0.6},
                             {2, 1, 0.01},     {0, 0, 0.01}, {20'000, 7, 7}};
  // A row holds the distance, the height asked for and the height that comes back. It can be more
  // or less than was asked: 60,000 with 1 gives 100, and 5000 with 5 gives 1. A negative distance
  // still gives a positive height.
  for (const auto& [distance, asked, height] : cases)
    EXPECT_DOUBLE_EQ(KN_Buffer_Geodesic_Chord_Height({distance, asked}), height);
}

TEST(GeodesicMeasures, TheToleranceIsTheLargestInTheExtentWithinBounds) {
  // At the equator a metre is about 9.04e-6 degrees of latitude and 8.98e-6 of longitude. An
  // extent that nearly reaches the pole gets ten times the latter and no more, though degrees of
  // longitude shrink far further there. A tolerance of 2000 gives -1.
  EXPECT_NEAR(ov_geodesic_tolerance_grid(kEarth, 1, {0, 0, 1, 1}, false), 9.04e-6, 1e-8);
  EXPECT_NEAR(ov_geodesic_tolerance_grid(kEarth, 1, {-90, 0, 90, 89.9}, false), 8.98e-5, 1e-7);
  EXPECT_NEAR(ov_geodesic_tolerance_grid(kEarth, 1, {-70, 89.99, -40, 89.995}, false), 8.98e-6,
              1e-8);
  EXPECT_EQ(ov_geodesic_tolerance_grid(kEarth, 2000, {0, 0, 1, 1}, false), -1);
}

TEST(GeodesicMeasures, WeedingKeepsWhatDepartsAndTheVertexBeforeIt) {
  // Weeding works in place on the copy. The vertices it keeps are unchanged, so the counts below
  // can look for exact coordinates.
  const auto weeded = [](const Part& vertices) {
    std::vector<OvCoord> kept;
    for (const Vertex& at : vertices) kept.push_back({at.x, at.y});
    OvWeeding weeding{kEarth, 1};
    ov_geodesic_weed_polyline(weeding, kept);
    return kept;
  };
  Part vertices = equator();
  EXPECT_EQ(weeded(vertices).size(), 105u);
  vertices[63].y = 0.01;
  for (const int k : {62, 63})
    EXPECT_EQ(std::ranges::count(weeded(vertices), OvCoord{vertices[k].x, vertices[k].y}), 1);
  // The strip from 0.005 to the end passes the tip at 0.9, and the vertex behind it as well.
  vertices.resize(6);
  vertices.insert(vertices.end(), {{0.9, 0}, {0.1, 0}, {0.1, 0.5}, {1, 0}});
  EXPECT_EQ(std::ranges::count(weeded(vertices), OvCoord{0.9, 0}), 1);
  // A line that turns back on itself keeps its far end. Of two equal vertices in a row one goes,
  // as the next case shows with 4 left out of 5, but a pair at the very start stays.
  EXPECT_EQ(weeded({{0, 0}, {2, 0}, {1, 0}}).size(), 3u);
  EXPECT_EQ(weeded({{0, 0}, {1, 0}, {0, 0}, {0, 0}, {0, 1}}).size(), 4u);
  EXPECT_EQ(weeded({{0, 0}, {0, 0}, {1, 0}}).size(), 3u);
}

TEST(GeodesicMeasures, ZonesAreFewButShortForLargeInput) {
  const struct {
    double ratio, distance;
    int64_t segments;
    int32_t zones;
    double first;
  } cases[] = {{0.04, 300, 1, 1, 300},
               {0.015, 3e5, 30'000, 3, 1e5},
               {0.001, 2e5, 20'000, 5, 4e4},
               {0.001, 2e5, 20'001, 7, 1e4},
               {0.001, 1.6e6, 20'001, 11, 1e4}};
  // One segment more than 20,000 shortens the first zone from 40,000 to 10,000 and raises the
  // count from 5 to 7. As 7 times 10,000 falls short of 200,000, later zones must be wider than
  // the first.
  for (const auto& c : cases) {
    const auto zones = KN_BufferZones_Init_Geodesic(c.ratio, false, c.distance, c.segments);
    EXPECT_EQ(zones.count, c.zones);
    EXPECT_NEAR(zones.waiting.front().ratio * c.distance, c.first, 1e-6);
    // Starts and ratios are shares of the whole distance, so the last zone has to end at 1.
    EXPECT_NEAR(zones.waiting.back().start + zones.waiting.back().ratio, 1, 1e-12);
  }
}

// At latitude 60 a kilometre is 0.009 degrees northwards, and twice that eastwards.
TEST(GeodesicMeasures, BandsAndHolesAreMeasuredOnTheGlobe) {
  const OvCoord meridian[] = {{0, 59}, {0, 61}};
  // The band reaches far enough to the west, so the eastern side decides. A kilometre is about
  // 0.0179 degrees there: 0.018 passes and 0.017 gives code 371.
  const auto check = [&](double east) {
    const auto band = write_shape(box(-1, 59.5, east, 60));
    return KN_Buffer_Zone_Geodesic_Check(band.data(), meridian, {kKm, 1}, kEarth).code;
  };
  EXPECT_EQ(check(0.018), 0);
  EXPECT_EQ(check(0.017), 371);

  // The hole starts at the corner of the source, and its farthest vertex decides. That vertex is
  // 0.95 km away in the first case and 1.06 km in the second, although the first is farther in
  // degrees. The result is 1 for the hole within the distance and 0 for the one that reaches
  // beyond it.
  const auto scrubbed = [&](const Vertex& farthest) {
    Shape buffer = box(-1, 59, 1, 61);
    buffer.parts.push_back({{0.001, 60}, farthest, {0, 60.001}, {0.001, 60}});
    const auto source = write_shape(box(-0.5, 59.5, 0, 60));
    return KN_Buffer_Group_Scrub(write_shape(buffer).data(), source.data(), {kKm, 1}, &kEarth);
  };
  EXPECT_EQ(scrubbed({0.017, 60.001}), 1);
  EXPECT_EQ(scrubbed({0.001, 60.0095}), 0);
}

// ---- Figures that are known

TEST_F(GlobeTest, ACircleIsCutAtTheEdgeOfItsSpan) {
  ASSERT_EQ(buffer(holding({point(0, 0)}), 100 * kKm), KN_OK);
  const Part circle = together(new_areas).parts.at(0);
  // 72 steps and the closing vertex.
  EXPECT_EQ(circle.size(), 73u);
  EXPECT_NEAR(box_of(circle).xmax, 0.8983153, 1e-7);
  EXPECT_NEAR(box_of(circle).ymin, -0.9043687, 2e-6);

  ASSERT_EQ(buffer(holding({point(180, 0)}), 100 * kKm), KN_OK);
  const Shape halves = together(new_areas);
  ASSERT_EQ(halves.parts.size(), 2u);
  // One half ends near 180 and the other near -180, so the smaller absolute value is the side away
  // from the edge: 180 - 0.8983153.
  for (const Part& half : halves.parts)
    EXPECT_NEAR(std::min(std::abs(box_of(half).xmin), std::abs(box_of(half).xmax)), 179.1016847,
                1e-7);
  // With the span centred on 180 the same point lies far from an edge, and its circle stays whole.
  meridian = 180;
  ASSERT_EQ(buffer(points, 100 * kKm), KN_OK);
  EXPECT_EQ(together(new_areas).parts.size(), 1u);
}

TEST_F(GlobeTest, OneSideCoversTheInsideOfATurnBetweenShortSegments) {
  side = KN_OPTION_SIDE_LEFT;
  end = KN_OPTION_END_FLAT;
  // The segments are some 220 metres long, much shorter than the distance. Going east and then
  // north, the left side is north of the first and west of the second, and both places checked lie
  // there, past the ends of the segment they face.
  const Shape corner{Geometry::polyline, {{{0, 0}, {0.002, 0}, {0.002, 0.002}}}};
  ASSERT_EQ(buffer(holding({corner}), 1000), KN_OK);
  EXPECT_TRUE(covers({0.001, 0.005}));
  EXPECT_TRUE(covers({-0.003, 0.001}));
}

TEST_F(GlobeTest, BuffersCoverWhatTheyShould) {
  // Covered and free places lie closely on either side of the expected rim. Around the pole 100 km
  // end near latitude 89.105, so 89.106 is covered and 89.104 is free. Edges follow shortest
  // paths, not parallels: the line from 0 to 6 degrees at latitude 50 bulges north and leaves (3,
  // 50) free. In the same way the southern edge of the box from latitude 40 to 50 leaves (20,
  // 40.5) outside.
  const struct {
    std::vector<Shape> input;
    double distance;
    Part covered, free;
  } cases[] = {
      {{point(0, 90)}, 100 * kKm, {{-179, 89.106}, {77, 89.106}}, {{-179, 89.104}, {77, 89.104}}},
      {{point(10, 0)}, 10'000 * kKm, {{10, 89.9}}, {{-170, 89.9}}},
      // The first circle passes the pole within a few tolerances, and must not slit the second.
      {{{Geometry::multipoint, {{{180, 89.9998895}, {-176, 89.9999727}}}}},
       12.4339,
       {{0, 89.9999999}, {120, 89.9999999}},
       {}},
      {{{Geometry::multipoint, {{{29, 89.998341}, {36, 89.9996139}}}}},
       192.4,
       {{0, 89.9999999}, {120, 89.9999999}},
       {}},
      {{line({{0, 50}, {6, 50}})}, kKm, {{3, 50.0388}}, {{3, 50}}},
      {{line({{0, 50}, {6, 50}}), line({{3, 49}, {3, 51}})}, kKm, {{1.5, 50.029}}, {{1.5, 50}}},
      {{line({{179, 10}, {-179, 11}})},
       5 * kKm,
       {{179.99, 10.5}, {-179.99, 10.5}},
       {{178, 10}, {0, 10.5}, {-178, 11}, {0, 80}}},
      // Parted at the edge, it is two specks at the ends of a very flat extent.
      {{line({{179.999999, 1}, {-179.999999, 1.000001}})}, 30, {{-179.9998, 1}}, {{179.9996, 1}}},
      {{line({{0, -20}, {0, 10}, {179, 10}})}, 500 * kKm, {{-90, 89.9}}, {{-90, -89.9}}},
      {{line({{-180, 5}, {180, 5}, {180, 6}})}, 5 * kKm, {{180 - 1e-3, 4.96}}, {{0, 5}}},
      {{line({{0, 89}, {0, 90}, {90, 90}, {90, 89}})},
       10 * kKm,
       {{-135, 89.92}, {90, 88.92}},
       {{-135, 89.9}, {45, 89.5}}},
      {{box(0, 40, 40, 50)}, 10 * kKm, {{20, 51.8}, {20, 51}, {20, 50.1}}, {{20, 40.5}}},
      {{box(-180, 80, 180, 90)}, 100 * kKm, {{0, 79.11}, {90, 89.99}}, {{0, 79.1}, {135, 79.1}}},
      {{box(170, 0, 180, 10)}, -50 * kKm, {{179.5, 5}}, {{179.6, 5}, {-179.9, 5}}}};
  for (const auto& c : cases)
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", planarity " << planarity);
      ASSERT_EQ(buffer(holding(c.input), c.distance, planarity), KN_OK);
      for (const Vertex& at : c.covered) EXPECT_TRUE(covers(at)) << at.x << ' ' << at.y;
      for (const Vertex& at : c.free) EXPECT_FALSE(covers(at)) << at.x << ' ' << at.y;
    }
}

TEST_F(GlobeTest, ThinnedChainsKeepTheirSpikesAndTheirOwnDistance) {
  Part vertices = equator();
  vertices[63].y = 0.01;
  lines.add(line(vertices), {{{"bufferdistance", 100}}});
  // The height is refused with code 219. It must be set again before the calls that are to
  // succeed.
  chord_height = NAN;
  EXPECT_EQ(buffer(lines, 7).code, 219);
  chord_height = 1;
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
    ASSERT_EQ(buffer(lines, 7, planarity), KN_OK);
    EXPECT_LT(together(new_areas).parts.at(0).size(), 500u);
    // The error is taken against 100, the value in the feature's field, which goes before the 7
    // passed to the call.
    EXPECT_LT(error({line(vertices)}, 100), 2);
    EXPECT_TRUE(covers({0.062, 0}));
  }
}

TEST_F(GlobeTest, ABandHasTheHeightsAndTheSourcesOfItsCutArea) {
  Shape area = box(0, 40, 40, 50);
  area.has_z = areas.has_z = new_areas.has_z = true;
  // Heights equal longitudes, so the new vertex at the top of the northern edge, halfway between 0
  // and 40, must have height 20.
  for (Vertex& at : area.parts[0]) at.z = at.x;
  areas.features[areas.add(area)].parentage = {1, 2, 1, 7};  // of its northern edge
  overlay = kErase;
  ASSERT_EQ(buffer(areas, 10 * kKm, kNonPlanar), KN_OK);
  const Shape band = shapes(new_areas).at(0);
  const Part& inner = band.parts.at(1);
  const Vertex top = std::ranges::max(inner, {}, &Vertex::y);
  EXPECT_NEAR(top.z, 20, 1e-3);

  // Vertex numbers in the parentage run on from the outer ring to the inner one, so the two are
  // joined before they are looked up.
  std::vector<Vertex> all = band.parts[0];
  all.insert(all.end(), inner.begin(), inner.end());
  const std::vector<int32_t>& parentage = new_areas.features.begin()->second.parentage;
  // After the first number come groups of three, beginning with a vertex counted from 1 and a
  // number of segments. The stretches that come from the northern edge must add up to its 40
  // degrees.
  double width = 0;
  for (std::size_t i = 1; i < parentage.size(); i += 3)
    width += std::abs(all.at(parentage[i] - 1).x - all.at(parentage[i] - 1 + parentage[i + 1]).x);
  EXPECT_NEAR(width, 40, 1e-6);
}

// ---- Laws

struct Scene {
  Vertex start;
  int vertices;
  double step, bend, distance, meridian = 0;
};

// Members are set up in the order they are declared, so scene and numbers have to stand before
// course, which is made from both. The meridian belongs to the base class and is set in the
// constructor body.
class GlobeLaws : public GlobeTest, public testing::WithParamInterface<Scene> {
 protected:
  GlobeLaws() { meridian = scene.meridian; }

  double bound() const { return 16 * KN_Buffer_Geodesic_Chord_Height({scene.distance, 100}); }

  const Scene scene = GetParam();
  std::mt19937 numbers{7};
  const Part course = wander(numbers, scene.start, scene.vertices, scene.step, scene.bend);
};

INSTANTIATE_TEST_SUITE_P(
    Everywhere, GlobeLaws,
    testing::Values(Scene{{8, 47}, 6, 30, 180, 10}, Scene{{179.99, -30}, 6, 2 * kKm, 180, kKm},
                    Scene{{12.5, 60}, 5, 900 * kKm, 120, 60 * kKm, -167.5},
                    Scene{{40, 89.5}, 5, 200 * kKm, 180, 80 * kKm},
                    Scene{{-100, -89.999}, 4, 300, 180, 200, 90},
                    Scene{{0, 10}, 3, 5000 * kKm, 90, 1500 * kKm},
                    Scene{{170, 70}, 3, 500 * kKm, 120, 14'000 * kKm},
                    Scene{{-60, 65}, 60, 400, 70, 900},         // with loops to remove
                    Scene{{179.9, 20}, 8, 300, 60, 8 * kKm}));  // in zones

TEST_P(GlobeLaws, PointsAndLinesAreBufferedByTheirDistance) {
  // The ends of the course serve as points, which tests circles at the same places as the line.
  const Shape stops{Geometry::multipoint, {{course.front(), course.back()}}};
  for (const Shape& shape : {stops, line(course)})
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
      ASSERT_EQ(buffer(holding({shape}), scene.distance, planarity), KN_OK);
      EXPECT_LT(error({shape}, scene.distance), bound());
    }
}

// In the second zone the inner offsets of the first one's arcs would all meet in one place. Beside
// a pole the vertices would multiply from zone to zone.
TEST_F(GlobeTest, LaterZonesStayLight) {
  std::mt19937 numbers(5);
  for (const Scene& scene :
       {Scene{{-95, -56}, 3, 228, 90, 5749 * kKm}, Scene{{113, -89.9922}, 55, 2.7, 180, 400}}) {
    const Shape shape = line(wander(numbers, scene.start, scene.vertices, scene.step, scene.bend));
    ASSERT_EQ(buffer(holding({shape}), scene.distance, kNonPlanar), KN_OK);
    EXPECT_LT(together(new_areas).parts.at(0).size(), 10'000u);
    // A hundredth of the distance is allowed: some 57 km in the first scene, and 4 metres in the
    // second.
    EXPECT_LT(error({shape}, scene.distance), scene.distance / 100);
  }
}

TEST_F(GlobeTest, ABendCloseToAPoleLeavesNoSlit) {
  lines.add({Geometry::polyline, {{{-42, 89}, {-57, 88.86}, {-59, 88.88}, {-70, 88.96}}}});
  chord_height = 60;
  ASSERT_EQ(buffer(lines, 30'000, kNonPlanar), KN_OK);
  // A slit would show as a further ring or part.
  EXPECT_EQ(together(new_areas).parts.size(), 1u);
}

TEST_F(GlobeTest, TheLastDissolveOpensNoSlitAlongTheEdge) {
  std::mt19937 numbers(2);
  for (int scene = 0; scene < 5; ++scene) {
    const auto crossing = [&] { return line(wander(numbers, {180, 1}, 60, 0.6, 180)); };
    ASSERT_EQ(buffer(holding({crossing(), crossing()}), 20), KN_OK);
    const std::vector<Shape> buffers = shapes(new_areas);
    // The samples reach 1.5e-4 degrees from the common start of both lines, about 17 metres and
    // thus within the distance of 20. They have to be covered whichever way the lines wander, on
    // both sides of longitude 180.
    for (int k = -100; k <= 100; ++k)
      for (const double lon : {-179.999999999, 179.999999999})
        ASSERT_TRUE(covers(buffers, {lon, 1 + k * 1.5e-6})) << scene << ' ' << k;
  }
}

TEST_F(GlobeTest, AreasGrowAndShrinkInZones) {
  const Vertex centre{179.7, 62};
  Shape area{Geometry::polygon, {{}}};
  // Headings go round in steps of 3 degrees, and k = 120 repeats k = 0 to close the ring. Each
  // tenth vertex is drawn in by 100 metres, which makes a dent.
  for (int k = 0; k <= 120; ++k)
    area.parts[0].push_back(travelled(centre, 3 * (k % 120), k % 10 ? 3000 : 2900));
  const auto depth = [&](const Vertex& at) {
    const double distance = earth_distance(at, area);
    return dense::depth(at, area) > 0 ? distance : -distance;
  };
  for (const double distance : {15 * kKm, -kKm})
    for (const KN_OPTION chosen : {kUnion, kErase}) {
      overlay = chosen;
      ASSERT_EQ(buffer(holding({area}), distance, kNonPlanar), KN_OK);
      // Negative inside the expected result. For a band, the larger of two values keeps a place
      // inside both limits. With a distance of -1000, a place 400 deep gives max(-400, -600) =
      // -400 and is in the band; one 1500 deep gives max(-1500, 500) = 500 and is not.
      const auto beyond = [&](const Vertex& at) {
        const double out = -depth(at), rim = out - distance;
        if (overlay == kUnion) return rim;
        return distance > 0 ? std::max(rim, -out) : std::max(out, -rim);
      };
      EXPECT_LT(error({area}, distance, beyond, 30), 16 * (distance > 0 ? 30 : 1));
    }
}

TEST_F(GlobeTest, LeftAndRightMakeTheWhole) {
  for (const double lon : {20.0, 178.0})
    for (const KN_OPTION ends : {KN_OPTION_END_ROUND, KN_OPTION_END_FLAT})
      for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
        end = ends;
        holding({line({{lon, 60}, {lon + 5, 61}, {lon + 9, 60}, {lon + 14, 60}})});
        const auto area_on = [&](KN_OPTION chosen) {
          side = chosen;
          EXPECT_EQ(buffer(lines, 20 * kKm, planarity), KN_OK);
          return area_of(new_areas);
        };
        // The left side has to come last, because the checks of single places below look at what
        // the latest call left in new_areas. The line runs east, so its left is the north.
        const double whole = area_on(kAny), right = area_on(KN_OPTION_SIDE_RIGHT);
        EXPECT_NEAR(area_on(KN_OPTION_SIDE_LEFT) + right, whole, whole / 500);
        EXPECT_TRUE(covers({lon + 12, 60.1}) && covers({lon + 0.5, 60.2}));
        EXPECT_FALSE(covers({lon + 12, 59.95}));
      }
}

TEST_F(GlobeTest, ValuesTransformsAndIntegrationChangeNoGround) {
  meridian = 0.123456789012;  // its edges lie between the points of the grid
  // The first two vertices share one place and differ in height, so with heights on, the line
  // begins with an upright segment.
  Shape shape = line({{179.9, 40, 1, 5}, {179.9, 40, 2, 5}, {180.3, 40.2, 3, 6}, {181, 40, 4, 7}});
  shape.has_m = lines.has_m = new_areas.has_m = lines.has_z = new_areas.has_z = true;
  integrate = KN_OPTION_INTEGRATE;
  const KN_CB_Transform_Feature nothing = [](void*, bool, KN_Feature*) { return KN_OK; };
  for (const bool has_z : {false, true})
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
      for (const bool transforms : {false, true}) {
        shape.has_z = has_z;
        // Opened before the callback is set. The buffer call then takes lines, the class that
        // holding has filled with the shape.
        opened(holding({shape}));
        inside().callbacks.Transform_Feature = transforms ? nothing : nullptr;
        ASSERT_EQ(buffer(lines, 20 * kKm, planarity), KN_OK);
        EXPECT_LT(error({shape}, 20 * kKm), 4 * 40);
      }
}

// Tiles and chunks divide that extent, and must stay small.
TEST_F(GlobeTest, TheGraphGrowsToHoldTheBuffersAndNoFurther) {
  host.params.extent = {10, 50, 11, 51};
  const std::vector<Shape> cases[] = {{point(10.5, 50.5)},
                                      {line({{-60, 50}, {60, 50}})},  // by way of latitude 67
                                      {line({{179, 60}, {-179, 60}}), line({{170, 61}, {171, 61}})},
                                      {box(0, 88, 40, 89.9999)}};
  // Grows over all cases and is not reset, just as the graph's extent has to hold earlier buffers
  // too. The extent must contain this ground and may exceed it by no more than 1e-5 degrees.
  KN_Mbr ground = host.params.extent;
  for (const std::vector<Shape>& input : cases)
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
      ASSERT_EQ(buffer(holding(input), kKm, planarity), KN_OK);
      for (const Part& ring : together(new_areas).parts)
        ground = KN_Mbr_Union(ground, box_of(ring));
      const KN_Mbr& extent = graph->params.extent;
      EXPECT_TRUE(KN_Mbr_Contains(extent, ground) &&
                  KN_Mbr_Contains(KN_Mbr_Widened(ground, 1e-5), extent))
          << &input - cases;
    }
}

TEST_F(GlobeTest, AnotherEllipsoidHasOtherDegrees) {
  axis = 1e6;
  flattening = 0.5;
  ASSERT_EQ(buffer(holding({point(0, 0)}), kKm), KN_OK);
  const KN_Mbr reached = box_of(together(new_areas).parts.at(0));
  // Eastwards the radius is the axis, so 1000 metres are 0.001 radians. Northwards the radius of
  // curvature at the equator is the square of the short axis over the long one, 250,000 metres,
  // which gives 0.004.
  EXPECT_NEAR(reached.xmax, ov_degrees(0.001), 1e-6);
  EXPECT_NEAR(reached.ymax, ov_degrees(0.004), 1e-4);
}

TEST_F(GlobeTest, AMirroredAttemptComesBackToTheSpan) {
  meridian = 10;
  // The span ends at longitude 190. At this latitude 5 km are about 0.046 degrees, so the buffer
  // of the vertex at 189.99 passes the edge.
  const Shape over_the_edge = line({{185, 10}, {189.99, 11}});
  const KN_Mbr span = ov_geodesic_span(meridian);
  const KN_BufferCall call{
      &span,        opened(holding({over_the_edge})), opened(new_areas),
      {5 * kKm, 1}, {.planarity = kNonPlanar},        KN_BufferEllipsoid{0, 0, meridian}};
  const auto only_mirrored = [](const KN_LineRun& run, KN_Context& context, KN_BufferLine& line,
                                const KN_BufferValues& values, const KN_LineTry& how) {
    // An unmirrored attempt fails as if its buffer were empty, which makes the run go on to a
    // mirrored one. Success then shows that a mirrored result was put back in place.
    if (!how.mirrored) throw KN_STATUS_EMPTY_BUFFER;
    return KN_Buffer_Lines_Attempt(run, context, line, values, how);
  };
  ASSERT_EQ(KN_Buffer_Lines_Run(call, only_mirrored), KN_OK);
  EXPECT_LT(error({over_the_edge}, 5 * kKm), 8);
}

using GlobeThreads = GlobeTest;

TEST_F(GlobeThreads, TracksChangeNothing) {
  std::mt19937 numbers(3);
  const std::vector<Shape> some{line(wander(numbers, {179.9, 50}, 9, 9 * kKm, 90)),
                                line(wander(numbers, {180, 50.1}, 9, 9 * kKm, 90))};
  Shape ring{Geometry::polygon, {star({20, 60}, 900, [](int k) { return k % 2 ? 1 : 1.002; })}};
  for (const std::vector<Shape>& input : {some, {line(ring.parts[0])}, {ring}}) {
    double sequential = 0;
    for (const int32_t factor : {0, 100}) {
      KN_Set_ParallelProcessingFactor(opened(lines)->graph->context, factor);
      ASSERT_EQ(buffer(holding(input), kKm, kNonPlanar), KN_OK);
      // Factor 0 has to come first, as its area is the measure for the other.
      if (!factor) sequential = area_of(new_areas);
    }
    EXPECT_NEAR(area_of(new_areas), sequential, sequential / 1000);
  }
}

// ---- Raw outlines

class RawGlobeTest : public GlobeTest {
 protected:
  KN_Status raw(const Part& vertices, double distance) {
    new_lines.features.clear();
    return KN_Raw_Buffer_Geodesic(&kWorld, opened(holding({line(vertices)})), opened(new_lines),
                                  distance, chord_height, axis, flattening, 0, side, end);
  }
};

TEST_F(RawGlobeTest, OutlinesKeepToFourChordHeights) {
  // A single vertex and a line of two equal vertices are included: both must still give a closed
  // outline at the full distance.
  const Part cases[] = {{{-40, -40}, {40, 40}}, {{0, 80}, {150, 85}}, {{5, 5}}, {{0, 88}, {0, 88}}};
  for (const Part& vertices : cases) {
    ASSERT_EQ(raw(vertices, 150 * kKm), KN_OK);
    const Shape outline = together(new_lines);
    EXPECT_EQ(outline.parts.at(0).front(), outline.parts[0].back());
    for (const Vertex& at : dense::samples(outline))
      ASSERT_NEAR(earth_distance(at, line(vertices)), 150 * kKm, 4 * chord_height);
  }
}

TEST_F(RawGlobeTest, DetoursCancelInTheDissolve) {
  const Part vertices{{180, 0}, {-179, 1}, {179, 3}, {-179, 1}};
  ASSERT_EQ(raw(vertices, 50 * kKm), KN_OK);
  // The line crosses longitude 180 back and forth, and its raw outline runs by way of the pole.
  // After the dissolve the error is small again, so nothing of those detours is left.
  EXPECT_EQ(box_of(together(new_lines).parts.at(0)).ymax, 90);
  ASSERT_EQ(KN_Buffer_Dissolve(&kWorld, opened(new_lines), opened(new_areas)), KN_OK);
  EXPECT_LT(error({line(vertices)}, 50 * kKm), 4 * chord_height);
}

TEST_F(RawGlobeTest, RefusesWhatItCannotDraw) {
  // Zero and NAN as a distance share one code, an infinite one has another. A chord height of
  // 0.006 is refused while 0.008 and even an infinite one are accepted.
  const struct {
    double distance, chord_height;
    int32_t code;
  } cases[] = {{0, 1, 261},   {NAN, 1, 261},   {HUGE_VAL, 1, 277}, {1, 0, 282},
               {1, NAN, 282}, {1, 0.006, 283}, {1, 0.008, 0},      {1, HUGE_VAL, 0}};
  for (const auto& c : cases) {
    chord_height = c.chord_height;
    EXPECT_EQ(raw({{0, 0}, {1, 1}}, c.distance).code, c.code) << &c - cases;
  }
  EXPECT_EQ(raw({{0, 0}, {1, 90.001}}, 1).code, 279);
}

// ---- Refusals

TEST_F(GlobeTest, BadInputIsRefusedAndLeavesAPlanarContext) {
  // The kind tells which side refused, and the same comparison covers kind and code.
  const auto engine = [](int32_t code) { return KN_Status{KN_KIND_ENGINE, code}; };
  const auto processor = [](int32_t code) { return KN_Status{KN_KIND_PROCESSOR, code}; };
  const struct {
    double axis, flattening, meridian, latitude, distance, chord_height;
    KN_Status status;
  } cases[] = {{0, 0, NAN, 0, 1, 1, engine(258)},
               {-1, -0.1, 0, 0, 1, 1, processor(280)},
               {1, 1, 0, 0, 1, 1, processor(280)},
               {-1, 0, 0, 0, 1, 1, processor(281)},
               {HUGE_VAL, 0, 0, 0, 1, 1, processor(281)},
               {1e12, 0, 0, 0, 1, 1, processor(283)},
               {0, 0, 0, -90.001, 1, 1, processor(279)},
               {0, 0, 0, 0, 10'010 * kKm, 1, processor(277)},
               {0, 0, 0, 0, NAN, 1, engine(218)},
               {0, 0, 0, 0, 1, NAN, engine(219)},
               {0, NAN, 0, 0, 1000, -1, KN_OK}};
  for (const auto& c : cases)
    for (const Shape& shape :
         {Shape{Geometry::multipoint, {{{10, c.latitude}, {10.001, 0}}}},
          line({{10, c.latitude}, {10.001, 0}}), box(10, c.latitude, 10.001, 0.001)}) {
      // Put back before the shape goes in, as the case with NAN has left its value from the shape
      // before.
      meridian = 0;
      Class& input = holding({shape});
      std::tie(axis, flattening, meridian, chord_height) =
          std::tie(c.axis, c.flattening, c.meridian, c.chord_height);
      EXPECT_EQ(buffer(input, c.distance), c.status) << &c - cases << ' ' << input.name.name;
    }
  EXPECT_EQ(buffer(lines, 0), engine(20));
  const KN_Mbr too_wide{-180.001, 0, 0, 1};
  // The span is required: a missing one is refused with the same code as one that begins beyond
  // -180.
  for (const KN_Mbr* area : {&too_wide, static_cast<const KN_Mbr*>(nullptr)})
    EXPECT_EQ(KN_Buffer_Points_Geodesic(area, opened(points), opened(new_areas), 1, 1, 0, 0, 0,
                                        kAny, kAny, kAny),
              engine(258));

  new_areas.features.clear();
  // A planar call on the same classes must work right after the refusals, with its distance in
  // plain units.
  ASSERT_EQ(KN_Buffer_Points(nullptr, opened(points), opened(new_areas), 10, 1, kAny, kAny, kAny),
            KN_OK);
  EXPECT_NEAR(area_of(new_areas), kCircle, 0.01);
}

// ---- The log

class LoggedGlobeTest : public GlobeTest {
 protected:
  // The body runs once all members exist, so the folder is there to write to. The stream is a
  // temporary, which closes the file at the end of the statement.
  LoggedGlobeTest() {
    const std::filesystem::path settings = folder.path / "dovrel/Fenwold/Glenvor";
    std::filesystem::create_directories(settings);
    std::ofstream(settings / "LogFile") << "1\n";
  }

  // Declared before the variables that take its path. They are destroyed first, so the environment
  // is restored while the folder still exists.
  ScratchFolder folder;
  ScopedVariable configuration{"XDG_CONFIG_HOME", folder.path};
  ScopedVariable temporary{"KALTMPDIR", folder.path};
};

TEST_F(LoggedGlobeTest, TellsOfThinningZonesAndStatistics) {
  // Output is caught during both calls and must not say that something was not found.
  testing::internal::CaptureStdout();
  EXPECT_EQ(buffer(holding({line(equator())}), 30 * kKm, kNonPlanar), KN_OK);
  EXPECT_EQ(buffer(holding({box(0, 0, 1, 1)}), kKm), KN_OK);
  EXPECT_EQ(testing::internal::GetCapturedStdout().find("not found"), std::string::npos);  // clocks
  std::ifstream file(folder.path / "OvprocLogFile");
  // Read after both calls, so one log holds the lines of either. The 105 points are those left of
  // the equator's 1,001, and 30 km in two zones give the second a start of 0.5 and a width of
  // 15,000.
  const std::string log(std::istreambuf_iterator<char>(file), {});
  for (const char* text :
       {"KN_Buffer_Lines_Geodesic\n", "Do input line thinning \n", "OutPoints: 105\n",
        "     2    0.500000   0.500000   15000.00   1.000000\n", "TolGrid -",
        "Zones Processed : 2\n", "Average points per loop: 0.000000 \n", "NumAngles Sampled: 4\n"})
    EXPECT_NE(log.find(text), log.npos) << text;
  EXPECT_EQ(log.find("nan"), log.npos);
}

}  // namespace
