/*
 * Feeds hand-written records to the point readers and checks the segments, vertices and class keys
 * that they leave in the store. Each test sets parameters, adds a layer, runs a reader and looks
 * through the store with the helpers of the fixture. A reader adds to what is there, so start()
 * comes before another read and after a change of parameters that the store depends on.
 */
#include "tests/ovproc/reader_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

// In this form values are stored as real coordinates and pass through the scale of the frame; in
// the other they are whole grid units.
constexpr OvRecordForm kImage = OvRecordForm::coordinates;
constexpr OvRecordForm kGrid = OvRecordForm::grid;

using PointReader = ReaderTest;

// At a scale of 10,000 the point (1, 2) lands on (10000, 20000), and its segment goes 45 units
// straight up. The two points kept lie exactly on the edge of the window, so the edge belongs to
// it, and (5, 5) becomes (50000, 50000) and is dropped.
TEST_F(PointReader, PointsBecomeShortSegments) {
  // A tolerance of 0.001 at a scale of 10,000, and its square root of two for clustering.
  params.cluster_tolerance = 14.142;
  work.frame.mapping.xy.scale = 10000;
  params.point_preference = 2;
  const int32_t layer = add_layer(kImage, {{.feature = 9,
                                            .vertices = {{1, 2}, {5, 5}, {3, 2}},
                                            .flags = kZ | 4u << 20,
                                            .weight = 2.5,
                                            .items = {{9, 7}, {9, 8}, {9, 9}}}});
  params.filtering = true;
  params.window = {10000, 30000, 20000, 20000};
  ov_input_read_points(work, layer);
  const auto found = segments();
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0]->at(), (OvPoint{10000, 20000}));
  EXPECT_EQ(found[0]->partner()->at(), (OvPoint{10000, 20045}));
  EXPECT_EQ(found[0]->segment()->kind, kPlainSegment);
  EXPECT_EQ(found[0]->segment()->classes->right_mask, 2u);

  // The lower end carries everything known about the point, with the height 7 stored as 70 at ten
  // units to one. The upper end only gives the segment its length, so it has no weight, rank,
  // classes or heights.
  const OvVertex &point = *found[0]->vertex, &top = *found[0]->partner()->vertex;
  EXPECT_EQ(point.weight, 2.5);
  EXPECT_EQ(point.rank, 9);
  EXPECT_EQ(point.attrs->first->z, 70);
  EXPECT_EQ(keys(point.classes), Keys{key(1, 1)});
  EXPECT_EQ(top.weight, 0);
  EXPECT_EQ(top.rank, 0);
  EXPECT_TRUE(!top.classes && !top.attrs);
  EXPECT_EQ(keys(found[1]->vertex->classes), Keys{key(1, 3)});  // the one outside counts
}

TEST_F(PointReader, PointsWithoutLength) {
  // Set before start(), which builds the store for the parameters of that moment. The two points
  // are 1 apart, within the tolerance of 2.69, and still give two segments, as reading does not
  // cluster.
  params.code = OV_OP_VALIDATE;
  start();
  const int32_t layer = add_layer(kImage, {{.feature = 9, .vertices = {{100, 200}, {101, 200}}}});
  ov_input_read_points(work, layer);
  for (const OvHalfSegment* half : segments()) {
    EXPECT_EQ(half->segment()->kind, kPointSegment);
    EXPECT_EQ(half->at(), half->partner()->at());
    EXPECT_LT(half->vertex->serial, 0);
    // Both ends share one place, so the serials tell them apart: they are negative, and that of
    // the partner is one lower.
    EXPECT_EQ(half->partner()->vertex->serial, half->vertex->serial - 1);
    EXPECT_EQ(keys(half->vertex->classes), Keys{key(1, 9)});
  }
  work.input.coverage_line = true;
  start();
  ov_input_read_points(work, layer);
  // With this setting the last point has serial 0, and only its partner keeps a negative one.
  EXPECT_EQ(segments()[1]->vertex->serial, 0);
  EXPECT_LT(segments()[1]->partner()->vertex->serial, 0);
}

TEST_F(PointReader, WhichResultRecordsAreRead) {
  const std::vector<TestRecord> records = {{.feature = 0, .vertices = {{10, 10}}, .flags = 4 << 4},
                                           {.feature = 2, .vertices = {{20, 10}}, .flags = 2 << 4},
                                           {.feature = 3, .vertices = {{30, 10}, {40, 10}}}};
  const int32_t layer = add_layer(kGrid, records, 5);
  // Each call empties the store first, so the list holds just what this reader took under the
  // present parameters.
  const auto read = [&](auto reader) {
    start();
    reader(work, layer);
    std::vector<int64_t> xs;
    for (const OvHalfSegment* half : segments()) xs.push_back(half->at().x);
    return xs;
  };
  using Xs = std::vector<int64_t>;
  EXPECT_EQ(read(ov_input_read_points_grid), (Xs{20, 30, 40}));
  // Looks at the store of the read just above, so it has to come before the next one. The record
  // has a weight of zero, and the vertex gets the 5 of its layer.
  EXPECT_EQ(vertex_at({40, 10})->weight, 5);
  EXPECT_EQ(read(ov_input_read_single_points_grid), Xs{20});
  params.markers.checks_elements = true;
  params.request.ValidationMode = 2;
  EXPECT_EQ(read(ov_input_read_points_grid), Xs{10});
  params.request.ValidationMode = 0;
  // A mode of 0 is refused with an error while elements are being checked, instead of giving an
  // empty result.
  EXPECT_EQ(thrown_code([&] { ov_input_read_points_grid(work, layer); }), OV_VALIDATION_MODE);
}

TEST_F(PointReader, SingleRecords) {
  add_layer(kImage, {{.feature = 4,
                      .vertices = {{10, 20}, {30, 20}},
                      .flags = kM | kIds | 3u << 20,
                      .items = {{4, 0, 6, 77}, {4, 0, 8, 78}}},
                     {.feature = 0, .vertices = {{50, 50}}},
                     {.feature = 5}});
  params.markers.points_carry_feature = true;
  // Record 1 is the one that add_layer puts in front, so the features are records 2 to 4. Record 3
  // belongs to feature 0 and adds nothing, which leaves the two points of record 2.
  ov_input_read_point_record(work, channel, 2);
  ov_input_read_point_record(work, channel, 3);
  ASSERT_EQ(segments().size(), 2u);
  EXPECT_EQ(vertex_at({30, 20})->rank, 3);
  EXPECT_EQ(keys(vertex_at({30, 20})->classes), Keys{4});

  const OvFirstVertex vertex = ov_input_read_first_vertex(work, channel, 2);
  EXPECT_EQ(vertex.at, (OvPoint{10, 20}));
  // The flags lack the bit for Z, so no height was written and the null value comes back. M was
  // stored as 6 and becomes 60.
  EXPECT_EQ(vertex.z, OV_GRID_NULL);
  EXPECT_EQ(vertex.m, 60);
  EXPECT_EQ(vertex.point_id, 77u);
  // Record 4 exists but has no vertices, while record 5 does not exist, and the two give different
  // errors.
  EXPECT_EQ(thrown_code([&] { ov_input_read_first_vertex(work, channel, 4); }), OV_RECORD_SHORT);
  EXPECT_EQ(thrown_code([&] { ov_input_read_first_vertex(work, channel, 5); }), OV_NO_SUCH_RECORD);
  EXPECT_EQ(thrown_code([&] { ov_input_read_point_record(work, channel, 5); }), OV_NO_SUCH_RECORD);
}

}  // namespace
