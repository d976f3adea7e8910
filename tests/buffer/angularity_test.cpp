/*
 * Feeds small closed rings to the angle statistics and compares the number of corners and their
 * mean departure from a right angle.
 */
#include "buffer/angularity.h"

#include "tests/buffer/buffer_fixture.h"

namespace {

TEST(BufferAngles, AreMeasuredAtEachCornerOnce) {
  // Corners of 45, 45 and 90 degrees depart by 45, 45 and 0, a mean of 30. The straight vertex
  // adds 90 to four zeros, a mean of 18.
  const struct {
    Part ring;
    int64_t corners;
    double angularity;
  } cases[] = {
      {{{0, 0}, {0, 9}, {9, 9}, {9, 0}, {0, 0}}, 4, 0},
      {{{0, 0}, {0, 9}, {0, 9}, {9, 9}, {9, 0}, {0, 0}}, 4, 0},  // with a corner that comes twice
      {{{0, 0}, {0, 9}, {9, 0}, {0, 0}}, 3, 30},
      {{{0, 0}, {0, 4}, {0, 9}, {9, 9}, {9, 0}, {0, 0}}, 5, 18},  // a vertex on a straight side
      {{{0, 0}, {0, 9}, {0, 0}}, 0, KN_NO_ANGULARITY},
  };
  for (const auto& [ring, corners, angularity] : cases) {
    KN_BufferAngleStats angles;
    KN_Buffer_Sample_Angles(angles, write_shape({Geometry::polygon, {ring}}).data());
    EXPECT_EQ(angles.count, corners);
    EXPECT_NEAR(angles.angularity(), angularity, 1e-9);
  }
}

}  // namespace
