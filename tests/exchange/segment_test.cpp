/*
 * Checks how segments and points of a file enter the input: which side and direction their classes
 * get, and how far a point's segment reaches.
 */
#include "exchange/segment.h"

#include "tests/ovproc/reader_fixture.h"

namespace {

using FileSegments = ReaderTest;

TEST_F(FileSegments, DownwardWalksTurnWithTheirPositions) {
  start();
  // Both segments start at the origin. The one that ends at y = -10 is turned, so its left class
  // moves to the right, its own key becomes -7 and positions 0, 3 become 3, 0.
  for (const int64_t y : {10, -10})
    KN_Input_Add_Segment(work, {.from = {.at = {0, 0}},
                                .to = {.at = {5, y}},
                                .left = {.key = 2, .mask = 4},
                                .self = 7,
                                .positions = std::array{0, 3},
                                .marks_downward = true});
  const OvSegmentRecord &up = *segments().at(0)->segment(), &down = *segments().at(1)->segment();
  EXPECT_EQ(keys(up.classes->self), (Keys{7, 0, 3}));
  EXPECT_EQ(keys(down.classes->self), (Keys{-7, 3, 0}));
  EXPECT_EQ(keys(&up.classes->left), Keys{2});
  EXPECT_EQ(keys(&down.classes->right), Keys{2});
  EXPECT_EQ(down.classes->right_mask, 4u);
  EXPECT_TRUE(down.sequence_flag && !up.sequence_flag);
}

TEST_F(FileSegments, PointsStandClearOfTheClustering) {
  start();
  params.cluster_tolerance = 2.687;
  OvFeatureRecord record = KN_Input_File_Record(work, 0);
  record.coords = {{3, 4}};
  ov_input_convert_vertices(record);
  KN_Input_Add_Points(record, nullptr);
  const OvHalfSegment& point = *segments().at(0);
  // With a tolerance of 2.687 the partner is expected 12 above the point.
  EXPECT_EQ(point.partner()->at(), (OvPoint{point.at().x, point.at().y + 12}));
}

}  // namespace
