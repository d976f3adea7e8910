/*
 * Generates lines and points inside the extent of an input layer and checks their number, size and
 * place. The extent comes from the layer added first, prepare sets up the request, and the result
 * is read back through features and records. Repeating a request must give the same lines.
 */
#include "ovproc/run/test_data.h"

#include "tests/ovproc/overlay_fixture.h"

namespace {

class TestData : public OverlayTest {
 protected:
  static bool lies_inside(const OvPoint& at) {
    // The borders count as inside and match square(100, 200, 1000).
    return at.x >= 100 && at.x <= 1100 && at.y >= 200 && at.y <= 1200;
  }
};

TEST_F(TestData, FillsTheExtentAlikeEachTime) {
  add_layer(OvKind::area, {{square(100, 200, 1000)}});
  prepare(58, "");
  ASSERT_EQ(Ovproc_Generate_Lines(request, 50, 100), KN_OK);
  const auto lines = features(".rte");
  ASSERT_EQ(lines.size(), 50u);
  std::size_t longest = 0;
  for (const Feature& line : lines) {
    ASSERT_EQ(line.size(), 1u);
    // An argument of 100 gives odd sizes from 11 to 101 points; with 0, the next test still gets
    // 11.
    EXPECT_GE(line[0].size(), 11u);
    EXPECT_LE(line[0].size(), 101u);
    EXPECT_EQ(line[0].size() % 2, 1u);
    EXPECT_TRUE(std::ranges::all_of(line[0], lies_inside));
    longest = std::max(longest, line[0].size());
  }
  EXPECT_GT(longest, 80u);
  EXPECT_EQ(records(".arf").back(), (Words{50, 1, 50}));
  prepare(58, "");
  ASSERT_EQ(Ovproc_Generate_Lines(request, 50, 100), KN_OK);
  EXPECT_EQ(features(".rte"), lines);

  prepare(61, "");
  ASSERT_EQ(Ovproc_Generate_Points(request, 200), KN_OK);
  const auto points = features(".pnt");
  ASSERT_EQ(points.size(), 200u);
  for (const Feature& point : points) EXPECT_TRUE(lies_inside(point.at(0).at(0)));
  EXPECT_EQ(records(".nrf").back(), (Words{200, 1, 200}));
}

TEST_F(TestData, TakesAnyExtentAndCount) {
  // A square of side 0 has a single point as its extent, so the 11 points of the line all fall on
  // {300, 300}.
  add_layer(OvKind::area, {{square(300, 300, 0)}});
  prepare(58, "");
  ASSERT_EQ(Ovproc_Generate_Lines(request, 1, 0), KN_OK);
  EXPECT_EQ(features(".rte"), std::vector<Feature>{{Ring(11, {300, 300})}});
  prepare(58, "");
  EXPECT_EQ(Ovproc_Generate_Lines(request, 0, 100), KN_OK);
  EXPECT_TRUE(features(".rte").empty());
  std::strcpy(request.InputFile[0], "missing.reg");
  EXPECT_EQ(Ovproc_Generate_Points(request, 1), (KN_Status{3, OV_CHANNEL_RECORD}));
}

}  // namespace
