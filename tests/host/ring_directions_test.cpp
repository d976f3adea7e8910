/*
 * Checks which rings of a polygon run the wrong way for their place, how many are outer rings, and
 * that turning a ring takes its point values and parentage along. A ring's place follows from how
 * many others enclose it: outer rings run as box() draws them, holes the other way, and an island
 * in a hole is an outer ring again.
 */
#include "host/ring_directions.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "request/kept_shape.h"
#include "tests/writers/writer_fixture.h"

namespace {

const Part land = box(0, 0, 90, 90), lake = box(10, 10, 40, 40), island = box(20, 20, 30, 30);
// An L along the left and lower edges. The lake and the island lie within its bounding box but
// outside the ring itself, so comparing boxes would wrongly make them holes.
const Part bay{{0, 0}, {0, 90}, {10, 90}, {10, 10}, {90, 10}, {90, 0}, {0, 0}};

TEST(RingDirections, TellWhichRingsRunTheWrongWay) {
  const struct {
    const char* what;
    std::vector<Part> rings;
    std::string turned;
    int32_t outer;
  } cases[] = {{"a hole", {land, reversed(lake)}, "", 1},
               {"the hole first", {reversed(lake), land}, "", 1},
               {"all", {reversed(land), lake}, "11", 1},
               {"an island in a hole", {land, reversed(lake), reversed(island)}, "001", 2},
               {"an island in a bay", {bay, reversed(island)}, "01", 2},
               {"with a lake on it", {bay, reversed(lake), island}, "011", 2},
               {"no hole", {land, lake}, "", 2},
               {"no hole, and all", {reversed(land), reversed(lake)}, "11", 2},
               {"rings that cross", {land, reversed(box(80, 10, 99, 20))}, "", 1},
               {"no number", {reversed(land), {{0, 0}, {NAN, 1}, {2, 2}, {0, 0}}}, "", 0},
               {"a line", {{{0, 0}, {9, 9}, {0, 0}}}, "", 0}};
  // The string has one digit per ring and is empty when no ring needs turning. A NaN coordinate
  // leaves even the reversed land alone and counts no outer ring, and neither does a ring without
  // area.
  for (const auto& c : cases) {
    const auto shape = memory_host::write_shape({Geometry::polygon, c.rings});
    std::string turned;
    for (const bool ring : KN_Shape_Rings_To_Turn(shape.data())) turned += ring ? '1' : '0';
    EXPECT_EQ(turned, c.turned) << c.what;
    EXPECT_EQ(KN_Shape_Count_Outer_Rings(shape.data()), c.outer) << c.what;
  }
}

// Side by side, each lies at the height of all others.
TEST(RingDirections, AreFoundAmongVeryMany) {
  constexpr int kRings = 50'000;
  std::vector<Part> rings;
  for (int i = 0; i < kRings; ++i) rings.push_back(box(10 * i, 0, 10 * i + 9, 9));
  // This hole lies in ring 0 and already runs the right way, so ring 1 is the only one to be
  // turned.
  rings.push_back(reversed(box(2, 2, 7, 7)));
  rings[1] = reversed(rings[1]);
  const auto shape = memory_host::write_shape({Geometry::polygon, rings});
  const std::vector<bool> turned = KN_Shape_Rings_To_Turn(shape.data());
  ASSERT_EQ(turned.size(), rings.size());
  EXPECT_EQ(std::ranges::count(turned, true), 1);
  EXPECT_TRUE(turned[1]);
}

TEST(RingDirections, ValuesAndParentageTurnAlong) {
  auto shape = memory_host::write_shape(
      {Geometry::polygon,
       {bay, {{20, 20, 1}, {30, 20, 2}, {30, 30, 3}, {20, 30, 4}, {20, 20, 1}}},
       true});
  std::vector<int32_t> parentage{3, 1, 6, 7, 8, 1, 8, 9, 3, 9};
  KN_Feature area;
  area.shape = shape.data();
  area.parentage = parentage.data();
  // Declared out here so that it lives as long as area is read below.
  std::optional<KN_KeptShape> room;
  area = KN_Turn_Rings(area, room);
  // The closing point stays in place and the points between are reversed, each with its own value:
  // 1, 2, 3, 4, 1 becomes 1, 4, 3, 2, 1.
  const Part turned{{20, 20, 1}, {20, 30, 4}, {30, 30, 3}, {30, 20, 2}, {20, 20, 1}};
  EXPECT_TRUE(memory_host::read_shape(area.shape).parts.at(1) == turned);
  EXPECT_EQ(std::vector(area.parentage, area.parentage + 10),
            (std::vector{3, 1, 6, 7, 8, 3, 9, 11, 1, 8}));
}

}  // namespace
