/*
 * Integrates whole graphs of small classes and compares the features the memory host then holds,
 * and the callbacks on the way, with what is expected. A test adds classes and features first,
 * then calls start(), which opens the graph and begins to record callbacks as characters, and then
 * integrates. drawings() shows the geometry that came out. news() returns the record and empties
 * it, so a second run is judged by its own events alone.
 */
#include "tests/operations/operation_fixture.h"

namespace {

class IntegrateTest : public OperationTest {
 protected:
  KN_Status integrate() { return KN_Graph_Integrate(nullptr, graph); }
};

TEST_F(IntegrateTest, MovesNearEdgesTogether) {
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  // The sides at x = 2 and x = 2.0004 are 0.0004 apart and meet halfway, at 2.0002, so both
  // parcels change. C lies far off and keeps its corners.
  add(parcels, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(parcels, "B", Geometry::polygon, {box(2.0004, 0, 4, 2)});
  add(parcels, "C", Geometry::polygon, {box(10, 10, 12, 12)});
  start();
  EXPECT_EQ(integrate(), KN_OK);
  EXPECT_EQ(drawings(parcels),
            (Drawings{"1 A (0 0, 0 2, 2.0002 2, 2.0002 0)", "2 B (2.0002 0, 2.0002 2, 4 2, 4 0)",
                      "3 C (10 10, 10 12, 12 12, 12 10)"}));
  // Two updates, for A and B, stand between two closings of the class; C did not move and is not
  // written. The second run closes the class twice again but has nothing to update.
  EXPECT_EQ(news(), "x**x");
  EXPECT_EQ(integrate(), KN_OK);
  EXPECT_EQ(news(), "xx");
}

// Roads of type 3 stay whole, rails of type 4 are cut where they meet anything.
// Classes of errors are passed over.
TEST_F(IntegrateTest, GivesCommonVerticesToWhatMeets) {
  host.add_class("errors", KN_CLASS_AREA_ERRORS);
  Class& parcels = host.add_class("parcels", KN_CLASS_POLYGONS);
  Class& roads = host.add_class("roads", KN_CLASS_LINES);
  Class& rails = host.add_class("rails", KN_CLASS_ARCS);
  Class& towns = host.add_class("towns", KN_CLASS_POINTS);
  add(parcels, "A", Geometry::polygon, {box(0, 0, 4, 2)});
  add(roads, "R", Geometry::polyline, {{{-1, 1}, {5, 1}}});
  add(rails, "T", Geometry::polyline, {{{2, -1}, {2, 3}}});
  add(towns, "P", Geometry::point, {{{2, 1}}});
  start();
  EXPECT_EQ(integrate(), KN_OK);
  // The road at y = 1 gives the outline its vertices (0, 1) and (4, 1), the rail at x = 2 gives
  // (2, 2) and (2, 0). The point at (2, 1) lies inside and adds nothing to it.
  EXPECT_EQ(drawings(parcels), Drawings{"1 A (0 0, 0 1, 0 2, 2 2, 4 2, 4 1, 4 0, 2 0)"});
  EXPECT_EQ(drawings(roads), Drawings{"1 R (-1 1, 0 1, 2 1, 4 1, 5 1)"});
  EXPECT_EQ(drawings(rails),
            (Drawings{"1 T (2 -1, 2 0)", "2 T (2 0, 2 1)", "3 T (2 1, 2 2)", "4 T (2 2, 2 3)"}));
  EXPECT_EQ(drawings(towns), Drawings{"1 P (2 1)"});
}

// Neighbouring parcels whose corners nearly meet, with lines and points all over them.
TEST_F(IntegrateTest, ChangesNothingTheSecondTime) {
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  Class& roads = host.add_class("roads", KN_CLASS_LINES);
  Class& rails = host.add_class("rails", KN_CLASS_ARCS);
  Class& towns = host.add_class("towns", KN_CLASS_NODES);
  uint32_t seed = 1;
  // The product wraps at 2^32, as unsigned arithmetic does, and the division brings it into the
  // range from 0 to below most. With the fixed seed, each run of the test gets the same data.
  const auto random = [&seed](double most) {
    return most * ((seed = seed * 1664525 + 1013904223) / 4294967296.0);
  };
  const auto near = [&](double value) { return value + random(0.0006); };
  for (int i = 0; i < 100; ++i) {
    const double x = i % 10 * 9, y = i / 10 * 9;
    // One by one, since compilers take arguments in any order.
    const double top = near(y + 9), right = near(x + 9), bottom = near(y), left = near(x);
    add(parcels, "A", Geometry::polygon, {box(left, bottom, right, top)});
    for (Class* lines : {&roads, &rails})
      add(*lines, "L", Geometry::polyline, {{{random(90), random(90)}, {random(90), random(90)}}});
    add(towns, "P", Geometry::point, {{{random(90), random(90)}}});
  }
  start();
  EXPECT_EQ(integrate(), KN_OK);
  const std::string first = news();
  // Without these lower bounds, an integration that does nothing at all would pass the check of
  // the second run.
  EXPECT_GE(std::count(first.begin(), first.end(), '*'), 300);
  EXPECT_GT(std::count(first.begin(), first.end(), '+'), 1000);
  EXPECT_EQ(integrate(), KN_OK);
  EXPECT_EQ(news().find_first_not_of('x'), std::string::npos);
}

// Strips in both directions cut the parcel into some hundred polygons.
TEST_F(IntegrateTest, PutsAnAreaUnderManyOthersTogether) {
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  add(parcels, "A", Geometry::polygon, {box(0, 0, 100, 100), reversed(box(43, 43, 57, 57))});
  for (int i = 0; i < 10; ++i) {
    const double low = 10 * i + 2, high = low + 4;
    add(parcels, "S", Geometry::polygon, {box(low, -5, high, 105)});
    add(parcels, "S", Geometry::polygon, {box(-5, low, 105, high)});
  }
  start();
  EXPECT_EQ(integrate(), KN_OK);
  const memory_host::Shape parcel = memory_host::read_shape(parcels.features.at(1).shape.data());
  ASSERT_EQ(parcel.parts.size(), 2u);
  // Each outer side meets both edges of ten strips: 20 vertices a side, with four corners and the
  // closing vertex 85 in all. On a side of the hole, from 43 to 57, only the edges at 46, 52 and
  // 56 fall, so its ring has 17.
  EXPECT_EQ(parcel.parts[0].size(), 4 + 4 * 20 + 1u);
  EXPECT_EQ(parcel.parts[1].size(), 4 + 4 * 3 + 1u);
}

// With polygons to give, the run knows all areas over each place; without, only where each ends.
TEST_F(IntegrateTest, GivesTheSameAreasWithAndWithoutPolygons) {
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  Class& polygons = host.add_class("polygons", KN_CLASS_AREAS);
  add(parcels, "A", Geometry::polygon, {box(0, 0, 60, 60), reversed(box(20, 20, 40, 40))});
  add(parcels, "fills", Geometry::polygon, {box(20, 20, 40, 40)});
  add(parcels, "equal", Geometry::polygon, {box(20, 20, 40, 40)});
  add(parcels, "beside", Geometry::polygon, {box(60, 0, 90, 60)});
  add(parcels, "parts meet", Geometry::polygon, {box(50, 50, 70, 70), box(60, 60, 80, 80)});
  add(parcels, "crosses itself", Geometry::polygon,
      {{{10, 10}, {50, 30}, {50, 10}, {10, 30}, {10, 10}}});
  add(parcels, "runs twice", Geometry::polygon,
      {{{5, 5}, {5, 35}, {35, 35}, {35, 5}, {5, 5}, {5, 45}, {45, 45}, {45, 5}, {5, 5}}});
  add(parcels, "collapses", Geometry::polygon, {box(30, 30, 80, 30.0004)});
  start();
  // Integration changes the features in place, so this copy is needed to give the second run the
  // same input as the first.
  const auto before = parcels.features;
  EXPECT_EQ(integrate(), KN_OK);
  const Drawings alone = drawings(parcels);
  // Eight areas go in. The one that is only 0.0004 high collapses and is gone.
  EXPECT_EQ(alone.size(), 7u);
  parcels.features = before;
  KN_Class* output = nullptr;
  ASSERT_EQ(KN_Class_Open(graph, polygons.name, &output), KN_OK);
  EXPECT_EQ(KN_Graph_Integrate_And_Get_Polygons(nullptr, graph, output), KN_OK);
  EXPECT_EQ(drawings(parcels), alone);
}

TEST_F(IntegrateTest, NeedsAGraphWithClasses) {
  start();
  EXPECT_EQ(integrate(), (KN_Status{2, KN_STATUS_NO_CLASSES}));
  EXPECT_EQ(KN_Graph_Integrate(nullptr, nullptr), (KN_Status{2, KN_STATUS_NULL_ITEM}));
  EXPECT_EQ(inside().channels.slots[0], nullptr);
}

}  // namespace
