/*
 * Checks areas, ring widths and counts of what lies inside a rectangle, all measured on shapes in
 * word form. Fixed cases cover holes, direction, flat rings and repeated points, while ring width
 * is also compared with a slow search over random rings.
 */
#include "host/shape_measures.h"

#include <cmath>
#include <random>

#include "host/ring_measures.h"
#include "tests/writers/writer_fixture.h"

namespace {

std::vector<int32_t> words(Geometry geometry, std::vector<Part> parts) {
  return memory_host::write_shape({geometry, std::move(parts)});
}

TEST(ShapeMeasures, AreasAndRingSizes) {
  const Part hole = {{1, 1}, {2, 1}, {2, 2}, {1, 2}, {1, 1}};
  const Part flat = {{0, 0}, {2, 1}, {6, 3}, {0, 0}};
  const Part repeating = {{0, 0}, {0, 0}, {0, 4}, {3, 0}, {3, 0}, {0, 0}};
  const struct {
    std::vector<Part> rings;
    // The size is the average over rings of their least width: 3 for the square and 1 for its hole
    // give 2. The triangle with sides 3, 4 and 5 is narrowest across its longest side, 2 * 6 / 5 =
    // 2.4. The flat ring has no width and gets 3, the shorter side of its box.
    double area, size;
  } cases[] = {{{box(0, 0, 10, 2)}, 20, 2},
               {{box(0, 0, 3, 3), hole}, 8, 2},
               {{{{0, 0}, {3, 0}, {3, 3}, {0, 3}, {0, 0}}}, 9, 3},
               {{flat}, 0, 3},
               {{repeating}, 6, 2.4},
               {{}, 0, 0}};
  for (const auto& expected : cases) {
    const auto shape = words(Geometry::polygon, expected.rings);
    double size = -1;
    EXPECT_EQ(KN_Shape_Average_Ring_Size(shape.data(), size), KN_OK);
    EXPECT_DOUBLE_EQ(size, expected.size);
    EXPECT_EQ(KN_Shape_Area(shape.data()), expected.area);
  }
  const auto line = words(Geometry::polyline, {box(0, 0, 3, 3)});
  double size = 0;
  EXPECT_EQ(KN_Shape_Average_Ring_Size(line.data(), size), (KN_Status{2, KN_STATUS_NOT_A_POLYGON}));
  EXPECT_EQ(KN_Shape_Area(line.data()), 0);
}

// On a small lattice rings cross themselves, repeat points and have parallel sides.
TEST(ShapeMeasures, RingWidthIsTheLeastOverAllDirections) {
  // A fixed seed gives the same rings on every run.
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    std::vector<KN_ShapeVertex> ring(random() % 10);
    for (KN_ShapeVertex& at : ring) at = {0.1 * (random() % 5), 1000 + 0.3 * (random() % 5)};
    double least = INFINITY;
    // The least width of a set of points is found at right angles to an edge of its convex hull.
    // Every such edge joins two of the points, so trying all pairs cannot miss it.
    for (const KN_ShapeVertex& a : ring)
      for (const KN_ShapeVertex& b : ring) {
        const double length = std::hypot(b.x - a.x, b.y - a.y);
        if (length == 0) continue;
        // Point a itself has offset 0, so both bounds may start there.
        double low = 0, high = 0;
        for (const KN_ShapeVertex& c : ring) {
          const double off = ((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)) / length;
          low = std::min(low, off);
          high = std::max(high, off);
        }
        least = std::min(least, high - low);
      }
    double width = -1;
    const KN_Status status = KN_Ring_Min_Width(reinterpret_cast<const int32_t*>(ring.data()),
                                               static_cast<int32_t>(ring.size()), width);
    // An empty ring, or one whose points all coincide, leaves least infinite and counts as width
    // 0, reported with code 326.
    ASSERT_NEAR(width, std::isinf(least) ? 0 : least, 1e-9) << round;
    ASSERT_EQ(status.code, width > 0 ? 0 : 326);
  }
}

TEST(ShapeMeasures, TheBorderOfARectangleIsNotInside) {
  const KN_Mbr rectangle{0, 0, 10, 10};
  // The first line has its vertices on corners or outside and follows the border; the second has
  // one vertex, (5, 5), strictly inside.
  const Part along = {{0, 0}, {0, 10}, {20, 10}}, through = {{-5, 5}, {5, 5}, {15, 5}, {20, 5}};
  EXPECT_FALSE(
      KN_Shape_Has_Vertex_In_Rectangle(words(Geometry::polyline, {along}).data(), rectangle));
  const auto lines = words(Geometry::polyline, {along, {{3, 3}}, through});
  const auto points = words(Geometry::multipoint, {through});
  EXPECT_TRUE(KN_Shape_Has_Vertex_In_Rectangle(points.data(), rectangle));

  int32_t inside = 0, total = 0;
  EXPECT_EQ(KN_Shape_Count_Segments_In_Rectangle(lines.data(), rectangle, inside, total), KN_OK);
  // The segments number 2 + 0 + 3 = 5, as a part with one point has none. Only the two that meet
  // at (5, 5) count as inside.
  EXPECT_EQ(std::pair(inside, total), std::pair(2, 5));
  EXPECT_EQ(KN_Shape_Count_Segments_In_Rectangle(points.data(), rectangle, inside, total).code,
            288);
}

}  // namespace
