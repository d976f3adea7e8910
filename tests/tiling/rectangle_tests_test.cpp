/*
 * Checks three questions about a shape and a rectangle: whether it meets the border, whether a
 * line stays inside for long enough at one stretch, and whether an area shares any point with it.
 * The first two work on the written shape alone. The third needs a session with an open graph, and
 * returns a status beside its answer because the host can end it midway.
 */
#include "tiling/rectangle_tests.h"

#include "runtime/lent_value.h"
#include "runtime/poll_interval.h"
#include "tests/writers/writer_fixture.h"

namespace {

constexpr KN_Mbr kRectangle{10, 10, 20, 20};

// The line past the corner keeps to x + y = 19.9 and misses 10, 10, though its envelope overlaps
// the rectangle. Separate parts or points are not joined across it, and a line wholly inside never
// meets the border.
TEST(RectangleTests, TouchingTheBorderCounts) {
  const struct {
    const char* what;
    Geometry geometry;
    std::vector<Part> parts;
    bool crosses;
  } cases[] = {
      {"a line right through", Geometry::polyline, {{{5, 15}, {25, 16}}}, true},
      {"a line along a side", Geometry::polyline, {{{12, 10}, {18, 10}}}, true},
      {"a line through a corner", Geometry::polyline, {{{5, 15}, {15, 5}}}, true},
      {"a line past a corner", Geometry::polyline, {{{5, 14.9}, {14.9, 5}}}, false},
      {"a line inside", Geometry::polyline, {{{12, 12}, {18, 18}}}, false},
      {"parts on both sides",
       Geometry::polyline,
       {{{0, 15}, {5, 15}}, {{25, 15}, {30, 15}}},
       false},
      {"points on both sides", Geometry::multipoint, {{{5, 15}, {25, 15}}}, false},
      {"a point on a side", Geometry::multipoint, {{{5, 15}, {20, 15}}}, true},
      {"a point on a corner", Geometry::point, {{{10, 10}}}, true},
  };
  for (const auto& expected : cases) {
    const auto shape = memory_host::write_shape({expected.geometry, expected.parts});
    EXPECT_EQ(KN_Shape_Crosses_Rectangle_Boundary(shape.data(), kRectangle), expected.crosses)
        << expected.what;
  }
}

// The limit is 6, measured along the line. Around the vertex it stays for 3 + 4 = 7. The line that
// enters twice stays for 4 and then for 6, neither of them more than the limit, and the two are
// not added up.
TEST(RectangleTests, OnlyAnUnbrokenStayCounts) {
  const struct {
    const char* what;
    Part line;
    bool stays;
  } cases[] = {
      {"right through", {{5, 15}, {25, 15}}, true},
      {"around a vertex inside", {{15, 25}, {15, 17}, {19, 17}}, true},
      {"only through a corner", {{8, 13}, {13, 8}}, false},
      {"twice, for a moment each",
       {{12, 5}, {12, 12}, {5, 12}, {5, 18}, {14, 18}, {14, 25}},
       false},
      {"beside it", {{5, 21}, {25, 21}}, false},
      {"up to its border", {{5, 15}, {10, 15}}, false},
  };
  for (const auto& expected : cases) {
    const auto shape = memory_host::write_shape({Geometry::polyline, {expected.line}});
    EXPECT_EQ(KN_Shape_Stays_In_Rectangle(shape.data(), kRectangle, 6), expected.stays)
        << expected.what;
  }
}

using AreaMeetsRectangle = HostSession;

// A shared corner is enough, as at 20, 20. The areas also include one that encloses the rectangle
// and a band that has no corner inside it.
TEST_F(AreaMeetsRectangle, WhereverTheyHaveAPointInCommon) {
  open_graph();
  const std::pair<Part, bool> cases[] = {{box(10, 10, 20, 20), true}, {box(15, 15, 30, 30), true},
                                         {box(5, 14, 25, 16), true},  {box(20, 20, 30, 30), true},
                                         {box(5, 5, 25, 25), true},   {box(21, 5, 30, 25), false}};
  for (const auto& [ring, expected] : cases) {
    const auto shape = memory_host::write_shape({Geometry::polygon, {ring}});
    // Preset to the wrong answer, so an answer that is never written shows up.
    bool meets = !expected;
    EXPECT_EQ(KN_Shape_Area_Meets_Rectangle(*graph, inside(), shape.data(), kRectangle, meets),
              KN_OK);
    EXPECT_EQ(meets, expected) << ring[0].x << ' ' << ring[0].y;
  }
}

TEST_F(AreaMeetsRectangle, UnlessTheHostEndsTheRun) {
  static constexpr KN_Status kRefusal{7, 77};
  open_graph();
  KN_Engine_Register_CB_Interrupt_Call(context, [](auto...) { return kRefusal; });
  // With this interval even a single small box gets as far as asking the host.
  const KN_LentValue<int64_t> always(KN_PollInterval, -1);
  const auto around = memory_host::write_shape({Geometry::polygon, {box(5, 5, 25, 25)}});
  bool meets = false;
  // The host's own status must come back unchanged, not KN_OK with an answer, although this area
  // does enclose the rectangle.
  EXPECT_EQ(KN_Shape_Area_Meets_Rectangle(*graph, inside(), around.data(), kRectangle, meets),
            kRefusal);
}

}  // namespace
