// The smallest inputs on which features touch, turn back or collapse in a way that is easily got
// wrong.

#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"

namespace {

using dense::Shape;

Shape line(const Part& part) {
  return {Geometry::polyline, {part}};
}
Shape point(double x, double y) {
  return {Geometry::point, {{{x, y}}}};
}
// Closes the ring if its last vertex differs from its first, so that cases may leave the closing
// vertex out. The ring must not be empty.
Shape area(Part ring) {
  if (ring.front() != ring.back()) ring.push_back(ring.front());
  return {Geometry::polygon, {ring}};
}
Shape with_z(Shape shape) {
  shape.has_z = true;
  return shape;
}
// Sets the heights of the first part only and marks the shape as having heights. with_z() alone
// keeps the heights that the vertices were given.
Shape at_height(double z, Shape shape) {
  for (memory_host::Vertex& at : shape.parts[0]) at.z = z;
  return with_z(shape);
}

// A box with a hole, and a sliver that collapses into a way from the outline to the hole.
const Shape kFrame{Geometry::polygon,
                   {box(0, 0, 10, 10), {{4, 4}, {6, 4}, {6, 6}, {4, 6}, {4, 4}}}};
// It is 0.0005 high and runs from x = -1 to x = 5, across the outline at x = 0 and the hole's west
// side at x = 4. Once collapsed, it leaves one vertex on each of these sides, near y = 5.0003, and
// no feature of its own in the results.
const Shape kSliver = area(box(-1, 5, 5, 5.0005));
constexpr char kFrameWithVertices[] =
    "A1 (0 0, 0 5.0003, 0 10, 10 10, 10 0) (4 4, 6 4, 6 6, 4 6, 4 5.0003)";

// Without their identifiers.
Drawings drawings_of(const dense::Session& session, std::size_t layer) {
  Drawings drawn;
  for (const auto& [id, feature] : session.classes[layer]->features) drawn.push_back(draw(feature));
  return drawn;
}

TEST(NearMisses, Integration) {
  struct Case {
    const char* what;
    dense::Graph data;
    Drawings last_class;
    int32_t z_method = KN_ADJUST_DEFAULT;
  };
  // Both ends of upright are at (2, 0), so it has no length in the plane and only the heights 2
  // and 7 tell them apart. level runs at y = 5 and does not meet it.
  const Part upright{{2, 0, 2}, {2, 0, 7}}, level{{0, 5, 1}, {9, 5, 1}};
  // The line that turns back on itself passes between 0 and 2 three times: there, back and there
  // again. The result holds each direction once, so the third pass adds only the piece from 2 to
  // 9. An empty list of drawings means that nothing of the last class is left.
  const Case cases[] = {
      {"a vertex on a segment, too near its end to be fitted and too far to merge",
       {{{KN_CLASS_AREAS, {area({{7, 5}, {9, 12}, {9, 5}})}},
         {KN_CLASS_AREAS, {area({{7, 7}, {9, 7}, {9, 6}}), area({{8, 5}, {10, 6}, {7, 4}})}, 2}},
        1},
       {}},
      {"a line that turns back at the corner of another",
       {{{KN_CLASS_LINES, {line({{2, 1}, {2, 2}, {0, 2}})}},
         {KN_CLASS_ARCS, {line({{1, 2}, {2, 2}, {1, 2}})}}}},
       {"B1 (1 2, 2 2)", "B1 (2 2, 1 2)"}},
      {"a line that turns back on another",
       {{{KN_CLASS_LINES, {line({{0, 0}, {3, 0}})}},
         {KN_CLASS_ARCS, {line({{1, 0}, {2, 0}, {1, 0}})}}}},
       {"B1 (1 0, 2 0)", "B1 (2 0, 1 0)"}},
      {"a line that turns back on itself",
       {{{KN_CLASS_ARCS, {line({{0, 0}, {2, 0}, {0, 0}, {9, 0}})}}}},
       {"A1 (0 0, 2 0)", "A1 (2 0, 0 0)", "A1 (2 0, 9 0)"}},
      {"a collapsed area between outline and hole",
       {{{KN_CLASS_AREAS, {kFrame, kSliver}}}},
       {kFrameWithVertices}},
      {"a second run over points alone",
       {{{KN_CLASS_ARCS}, {KN_CLASS_NODES, {point(0, 0), point(100, 0)}}}},
       {"B1 (0 0)", "B2 (100 0)"}},
      {"an upright line that is to be cut",
       {{{KN_CLASS_ARCS, {with_z(line(upright)), with_z(line(level))}}}},
       {"A1 (2 0 2, 2 0 7)", "A2 (0 5 1, 9 5 1)"},
       KN_ADJUST_SPREAD},
      {"an upright part of such a line",
       {{{KN_CLASS_ARCS, {with_z({Geometry::polyline, {upright, level}})}}}},
       {"A1 (0 5 1, 9 5 1)", "A1 (2 0 2, 2 0 7)"},
       KN_ADJUST_SPREAD},
  };
  for (const Case& c : cases) {
    dense::Session session(c.data);
    ASSERT_EQ(KN_Context_Set_Z_AdjustmentMethod(session.context, c.z_method), KN_OK);
    EXPECT_EQ(KN_Graph_Integrate(nullptr, session.graph), KN_OK) << c.what;
    // Only the last layer is compared. Where a case has two, the first one just supplies what the
    // second meets.
    EXPECT_EQ(drawings_of(session, c.data.layers.size() - 1), c.last_class) << c.what;
  }
}

// Of the first class with the second, into a third.
KN_Status overlay(dense::Session& session, KN_OPTION type, KN_OPTION planarity) {
  KN_Class *input = session.open(0), *other = session.open(1), *output = session.open(2);
  // The expected drawings show heights where the first class has them, so the output has to take
  // over that property before the run.
  session.classes[2]->has_z = session.classes[0]->has_z;
  if (session.classes[0]->name.type == KN_CLASS_LINES)
    return KN_Lines_Overlay_With_Areas(nullptr, input, other, output, type, planarity,
                                       KN_OPTION_PARTS_SINGLE);
  return KN_Areas_Overlay_With_Areas(nullptr, input, other, output, type, planarity,
                                     KN_OPTION_DEFAULT, KN_OPTION_PARTS_SINGLE);
}

TEST(NearMisses, Overlays) {
  struct Case {
    const char* what;
    dense::Graph data;
    KN_OPTION type, planarity;
    Drawings results;
    int32_t z_method = KN_ADJUST_DEFAULT;
  };
  // In the merge, A2 leaves the triangle (3, 2), (4, 3), (3, 4) open beside A1. B1 covers it from
  // y = 3.5 up, where its slanted side is at x = 3.5, which leaves the hole (3 2, 4 3, 3.5 3.5, 3
  // 3.5). In the next case, the side y = 3(x - 1) of B1 meets the side y = 2 - x of A1 at (1.25,
  // 0.75). The height there must be the 10 of these two, not the 70 of A2.
  const Case cases[] = {
      {"a collapsed area between outline and hole",
       {{{KN_CLASS_AREAS, {kFrame}}, {KN_CLASS_AREAS, {kSliver}}, {KN_CLASS_AREAS}}},
       KN_OPTION_UNION,
       KN_OPTION_NON_PLANAR,
       {kFrameWithVertices}},
      {"a border that a merge leaves between outline and hole",
       {{{KN_CLASS_AREAS,
          {area(box(0, 0, 3, 4)), area({{3, 0}, {3, 2}, {4, 3}, {3, 4}, {6, 4}, {6, 0}})}},
         {KN_CLASS_AREAS, {area(box(2, 3.5, 5, 5))}},
         {KN_CLASS_AREAS}}},
       KN_OPTION_MERGE,
       KN_OPTION_PLANAR,
       {"A1+A2+B1 (0 0, 0 4, 2 4, 2 5, 5 5, 5 4, 6 4, 6 0, 3 0) (3 2, 4 3, 3.5 3.5, 3 3.5)"}},
      {"heights of an area that takes another way between the ends of a segment",
       {{{1,
          {at_height(10, area({{0, 2}, {4, 2}, {2, 0}})),
           at_height(70, area({{0, 2}, {2, 9}, {4, 2}, {2, 6}}))}},
         {KN_CLASS_AREAS, {at_height(10, area({{1, 0}, {2, 3}, {3, 0}}))}},
         {KN_CLASS_AREAS}}},
       KN_OPTION_INTERSECTION,
       KN_OPTION_PLANAR,
       {"A1+B1 (1.25 0.75 10, 1.6667 2 10, 2.3333 2 10, 2.75 0.75 10, 2 0 10)"}},
      {"a line that passes both ends of a segment at other heights too",
       {{{KN_CLASS_LINES,
          {with_z({Geometry::polyline,
                   {{{0, 3, 0}, {0, 0, 0}}, {{4, 0, 90}, {4, 3, 90}}, {{0, 0, 9}, {4, 0, 9}}}})}},
         {KN_CLASS_AREAS, {area(box(1, -1, 2, 1))}},
         {KN_CLASS_LINES}}},
       KN_OPTION_INTERSECTION,
       KN_OPTION_PLANAR,
       {"A1+1B1+2B1 (1 0 9, 2 0 9)"}},
      {"a ring that ends where another one starts, at another height",
       {{{KN_CLASS_AREAS,
          {with_z({Geometry::polygon,
                   {{{0, 0, 9}, {0, 2, 9}, {4, 4, 9}, {4, 2, 9}, {4, 0, 9}, {0, 0, 9}},
                    {{0, 0, 90}, {0, -2, 90}, {-2, -2, 90}, {0, 0, 90}}}})}},
         {KN_CLASS_AREAS, {area(box(1, -1, 2, 9))}},
         {KN_CLASS_AREAS}}},
       KN_OPTION_INTERSECTION,
       KN_OPTION_PLANAR,
       {"A1+B1 (1 0 9, 1 2.5 9, 2 3 9, 2 0 9)"}},
      {"a line that crosses a level edge within the tolerance",
       {{{KN_CLASS_LINES, {line({{2, 1.0001}, {7, 0.9999}})}},
         {KN_CLASS_AREAS, {area(box(1, 1, 9, 9))}},
         {KN_CLASS_LINES}}},
       KN_OPTION_IDENTITY,
       KN_OPTION_PLANAR,
       {"A1+1B1 (2 1.0001, 4.5 1, 7 1)"}},
      {"nothing but the stub of a line in the area",
       {{{KN_CLASS_LINES, {at_height(1, line({{0, 0}, {4.998, 0}, {5, 0}}))}},
         {KN_CLASS_AREAS, {area(box(5.002, -1, 9, 1))}},
         {KN_CLASS_LINES}}},
       KN_OPTION_INTERSECTION,
       KN_OPTION_NON_PLANAR,
       {},
       KN_ADJUST_SPREAD},
  };
  for (const Case& c : cases) {
    dense::Session session(c.data);
    ASSERT_EQ(KN_Context_Set_Z_AdjustmentMethod(session.context, c.z_method), KN_OK);
    EXPECT_EQ(overlay(session, c.type, c.planarity), KN_OK) << c.what;
    EXPECT_EQ(drawings_of(session, 2), c.results) << c.what;
  }
}

TEST(NearMisses, AnEndOnAnOutlineKeepsItsIdentifier) {
  // The start (2, 4) lies on the side from (6, 0) to (1, 5), as x + y = 6 holds on all of it, and
  // the rest of the road is outside. So nothing is to be cut, and the road must come back as one
  // feature with its identifiers 11 and 12.
  Shape road = line({{.x = 2, .y = 4, .id = 11}, {.x = 2, .y = 0, .id = 12}});
  road.has_ids = true;
  const dense::Graph data{{{KN_CLASS_LINES, {road}},
                           {KN_CLASS_AREAS, {area({{1, 5}, {9, 9}, {6, 0}})}},
                           {KN_CLASS_LINES}}};
  dense::Session session(data);
  ASSERT_EQ(overlay(session, KN_OPTION_IDENTITY, KN_OPTION_PLANAR), KN_OK);
  ASSERT_EQ(session.classes[2]->features.size(), 1u);
  EXPECT_EQ(memory_host::read_shape(session.classes[2]->features[1].shape.data()), road);
}

TEST(NearMisses, SplittingLinesEndWhereTheirSourcesChange) {
  const dense::Graph data{
      {{KN_CLASS_POLYGONS, {area(box(0, 0, 9, 5))}},
       {KN_CLASS_LINES, {line({{-1, 2}, {10, 2}}), line({{2, 2}, {4, 2}, {2, 2}})}},
       {KN_CLASS_LINES}}};
  dense::Session session(data);
  KN_Class *polygons = session.open(0), *lines = session.open(1), *output = session.open(2);
  ASSERT_EQ(KN_Polygons_Split_With_Lines(nullptr, polygons, lines, output, KN_OPTION_DEFAULT),
            KN_OK);
  // The long line is cut to the polygon, from x = 0 to x = 9. Between 2 and 4 the second line runs
  // there and back over it. That stretch appears once, as B2 in the direction of the way back, so
  // B1 ends at 2 and starts again at 4.
  EXPECT_EQ(drawings_of(session, 2), (Drawings{"B1 (0 2, 2 2)", "B2 (4 2, 2 2)", "B1 (4 2, 9 2)"}));
}

}  // namespace
