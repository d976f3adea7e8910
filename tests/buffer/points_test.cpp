/*
 * Runs KN_Buffer_Points on a few points and checks the circles it writes, as areas or as lines. A
 * test fills points, calls the helper buffer, which empties new_areas before it starts, and then
 * compares counts, areas or status codes. Where circles overlap, planarity and parts decide how
 * many features come out.
 */
#include "tests/buffer/buffer_fixture.h"

namespace {

class PointBufferTest : public BufferTest {
 protected:
  KN_Status buffer(double distance, KN_OPTION planarity = kAny, KN_OPTION parts = kAny,
                   double chord_height = 1) {
    new_areas.features.clear();
    return KN_Buffer_Points(nullptr, opened(points), opened(new_areas), distance, chord_height,
                            planarity, parts, kAny);
  }
};

TEST_F(PointBufferTest, ACircleAsAreaAndAsLine) {
  add(points, "p", Geometry::point, {{{0, 0}}});
  ASSERT_EQ(buffer(10), KN_OK);
  // 36 chords need 37 vertices, since the last one repeats the first.
  EXPECT_EQ(together(new_areas).parts.at(0).size(), 37u);
  EXPECT_NEAR(area_of(new_areas), kCircle, 0.01);
  EXPECT_TRUE(new_areas.features.begin()->second.rows.empty());

  ASSERT_EQ(KN_Buffer_Points(nullptr, opened(points), opened(new_lines), 10, 1, kAny, kAny, kAny),
            KN_OK);
  const Feature& line = new_lines.features.at(1);
  const Part circle = stored_shape(line).parts.at(0);
  EXPECT_NEAR(circle.front().x, -10, 1e-9);
  EXPECT_EQ(circle.front(), circle.back());
  EXPECT_EQ(value_in<std::string>(line.rows.at(0), "name"), "p");
  EXPECT_EQ(line.parentage, (std::vector{1, 1, 36, -100}));
}

TEST_F(PointBufferTest, PlanarityAndPartsDecideWhatIsOneFeature) {
  add(points, "a", Geometry::multipoint, {{{20, 20}, {25, 20}, {80, 80}}});
  add(points, "b", Geometry::multipoint, {{{35, 20}}});
  const Shape all{Geometry::multipoint, {{{20, 20}, {25, 20}, {80, 80}, {35, 20}}}};
  // Discs of radius 10 at x = 20, 25 and 35 overlap, and the one at (80, 80) stands alone. Planar
  // output dissolves a and b together: one feature, or two pieces. Non-planar output keeps the
  // sources apart: two features, or three when a falls into its two pieces.
  for (const auto& [planarity, parts, count] : {std::tuple{kPlanar, kMulti, 1u},
                                                {kPlanar, kSingle, 2},
                                                {kNonPlanar, kMulti, 2},
                                                {kNonPlanar, kSingle, 3}}) {
    ASSERT_EQ(buffer(10, planarity, parts), KN_OK);
    EXPECT_EQ(new_areas.features.size(), count);
    const auto beyond = [&](const Vertex& at) { return dense::distance(at, all) - 10; };
    if (planarity == kPlanar)
      EXPECT_LT(buffer_error(together(new_areas), {0, 0, 100, 100}, beyond), 0.3);
    else
      EXPECT_NEAR(area_named(new_areas, "b"), kCircle, 0.01);
  }
}

TEST_F(PointBufferTest, OwnDistancesStandBesideTheOperations) {
  points.add({Geometry::point, {{{50, 50}}}}, {{{"name", "small"}, {"BufferDistance", 1}}});
  // An int16_t attribute is not taken as a distance, so this point gets the operation's 100. The
  // case of the name does not decide it: a lower-case name with a double counts in the tolerance
  // test below.
  points.add({Geometry::point, {{{0, 0}}}}, {{{"name", "large"}, {"bufferdistance", int16_t{1}}}});
  ASSERT_EQ(buffer(100, kNonPlanar), KN_OK);
  EXPECT_NEAR(area_named(new_areas, "small"), kCircle / 100, 0.01);
  EXPECT_NEAR(area_named(new_areas, "large"), kCircle * 100, 0.1);
  EXPECT_EQ(graph->params.extent.xmin, -100);
}

TEST_F(PointBufferTest, WhatGivesNoCircle) {
  EXPECT_EQ(buffer(10), KN_OK);
  points.add({Geometry::point, {{{50, 50}}}});
  EXPECT_EQ(buffer(-10).code, 221);
  // A negative distance is an error with the default for parts, yet passes with kSingle.
  EXPECT_EQ(buffer(-10, kAny, kSingle), KN_OK);
  EXPECT_EQ(buffer(0).code, 212);
  EXPECT_EQ(buffer(NAN).code, 218);
  EXPECT_EQ(buffer(INFINITY).code, 218);
  EXPECT_EQ(buffer(10, kAny, kAny, NAN).code, 219);
  EXPECT_EQ(KN_Buffer_Points(nullptr, opened(lines), opened(points), 1, 1, kAny, kAny, kAny).code,
            59);
  EXPECT_EQ(news(), "");
}

TEST_F(PointBufferTest, LittleOrNothingIsLeftOfACircleWithinAFewTolerances) {
  const double tolerance = host.params.xy_tolerance;
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
    for (const KN_OPTION parts : {kMulti, kSingle}) {
      points.features.clear();
      points.add({Geometry::point, {{{50, 50}}}});
      for (const auto& [distance, count] : {std::pair{0.5, 0u}, {1, 0}, {2, 1}, {3, 1}}) {
        ASSERT_EQ(buffer(distance * tolerance, planarity, parts, tolerance / 100), KN_OK);
        EXPECT_EQ(new_areas.features.size(), count) << distance;
      }
      // Only this point's own distance of 10 leaves a circle; the one at half a tolerance vanishes
      // without failing the call.
      points.add({Geometry::point, {{{20, 20}}}}, {{{"bufferdistance", 10.0}}});
      ASSERT_EQ(buffer(0.5 * tolerance, planarity, parts), KN_OK);
      EXPECT_EQ(new_areas.features.size(), 1u);
      EXPECT_NEAR(area_of(new_areas), kCircle, 0.01);
    }
}

// The cells follow the extent, so that one stray point crowds a whole town into one of them.
TEST_F(PointBufferTest, ATownBesideAStrayPointIsBuffered) {
  host.params.extent = {0, 0, 1e6, 1e6};
  Part town{{9e5, 9e5}};
  for (int i = 0; i < 400; ++i) town.push_back({10 + i % 20 * 0.5, 10 + i / 20 * 0.5});
  add(points, "town", Geometry::multipoint, {town});
  ASSERT_EQ(buffer(1, kNonPlanar), KN_OK);
  // The grid of 20 by 20 points, half a unit apart, spans 9.5 by 9.5. Radius 1 adds four strips of
  // length 9.5 and four quarter circles, and the stray point a whole circle. The slack of 1 takes
  // up the notches between neighbouring circles.
  EXPECT_NEAR(area_of(new_areas), 9.5 * 9.5 + 4 * 9.5 + 2 * kCircle / 100, 1);
}

}  // namespace
