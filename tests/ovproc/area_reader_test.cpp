#include "tests/ovproc/reader_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

constexpr OvRecordForm kImage = OvRecordForm::coordinates;
constexpr OvRecordForm kGrid = OvRecordForm::grid;
constexpr OvCoord kSeparator{static_cast<double>(OV_GRID_NULL), static_cast<double>(OV_GRID_NULL)};

// Clockwise from the lower left corner: the area lies on the right.
std::vector<OvCoord> square(double x, double y, double size = 10) {
  return {{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}, {x, y}};
}

std::vector<OvCoord> joined(std::vector<OvCoord> a, const std::vector<OvCoord>& b) {
  a.push_back(kSeparator);
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

class AreaReader : public ReaderTest {
 protected:
  AreaReader() { params.feature_one_layers = ~0u; }

  // Starts over with the parameters as they stand and reads the first layer.
  template <class Reader>
  std::vector<OvHalfSegment*> read(Reader reader) {
    start();
    reader(work, 0);
    return segments();
  }

  int32_t read_region(int32_t record) {
    start();
    return thrown_code([&] { ov_input_read_region(work, channel, record); });
  }

  static KN_SeamPieceRecord piece(int32_t first_record, int32_t rings = 1) {
    return {0, 0, 0, first_record, rings, 0, 0, 0, 0};
  }

  OvHalfSegment* segment_between(const OvPoint& from, const OvPoint& to) {
    for (OvHalfSegment* half : segments())
      if (half->at() == from && half->partner()->at() == to) return half;
    ADD_FAILURE() << "no segment from " << from.x << ", " << from.y;
    return nullptr;
  }

  const OvClassRecord& classes_between(const OvPoint& from, const OvPoint& to) {
    return *segment_between(from, to)->segment()->classes;
  }
};

TEST_F(AreaReader, NeighboursShareTheirSide) {
  params.code = OV_OP_OVERLAY;
  add_layer(kImage,
            {{.feature = 1, .vertices = square(0, 0)}, {.feature = 2, .vertices = square(10, 0)}});
  EXPECT_EQ(read(ov_input_read_areas).size(), 7u);
  const OvClassRecord& shared = classes_between({10, 0}, {10, 10});
  EXPECT_EQ(keys(&shared.left), Keys{1});
  EXPECT_EQ(keys(&shared.right), Keys{2});
  EXPECT_EQ(shared.left_mask, 2u);
  EXPECT_EQ(shared.right_mask, 2u);
  const OvClassRecord& top = classes_between({0, 10}, {10, 10});
  EXPECT_EQ(keys(&top.left), Keys{});
  EXPECT_EQ(keys(&top.right), Keys{1});
  EXPECT_EQ(top.left_mask, 0u);
  EXPECT_EQ(top.right_mask, 2u);
  EXPECT_EQ(params.layers[0].features, 2);
}

TEST_F(AreaReader, SideWalkedBothWays) {
  std::vector<OvCoord> ring = square(0, 0);
  ring.insert(ring.begin() + 3, {{20, 10}, {10, 10}});  // a spike
  add_layer(kImage, {{.feature = 1, .vertices = ring}});
  for (const int32_t code : {17, 4}) {
    params.code = OvOpCode{code};
    EXPECT_EQ(read(ov_input_read_areas).size(), 5u);
    const OvClassRecord& spike = classes_between({10, 10}, {20, 10});
    EXPECT_EQ(keys(&spike.left), code == 4 ? Keys{1} : Keys{});
    EXPECT_EQ(keys(&spike.right), code == 4 ? Keys{1} : Keys{});
    if (code == 17) {
      EXPECT_EQ(spike.left_mask | spike.right_mask, 0u);
    }
  }
}

// What depends on the working code, on one square with a hole in the second layer.
TEST_F(AreaReader, WorkingCodes) {
  struct Case {
    int32_t code;
    uint32_t outer_mask;
    int32_t listed;     // feature number on the area's side
    bool key_at_start;  // or at no vertex
    bool flags_turned;
    bool parentage;
    int32_t counted;  // one for each ring, and at least the number of its feature
  };
  const Case cases[] = {
      {0, 0, 7, false, false, false, 8}, {4, 0, 7, false, false, true, 8},
      {5, 4, 7, true, false, false, 8},  {9, 4, 7, false, false, true, 8},
      {14, 4, 8, true, false, false, 9}, {21, 4, 7, true, false, false, 8},
      {31, 0, 7, true, true, true, 8},
  };
  std::vector<OvCoord> hole = square(2, 2, 5);
  std::reverse(hole.begin(), hole.end());
  params.layer_count = 1;
  const int32_t layer = add_layer(
      kImage, {{.feature = 7, .vertices = square(0, 0)}, {.feature = 7, .vertices = hole}});
  params.outputs.arc_refs = true;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.code);
    params.code = OvOpCode{c.code};
    params.layers[layer].features = 0;
    start();
    ov_input_read_areas(work, layer);
    EXPECT_EQ(params.layers[layer].features, c.counted);
    const OvClassKey feature = key(2, 7), listed = key(2, c.listed);

    // Up the outer ring's left side, and down the hole's.
    const OvHalfSegment* up = segment_between({0, 0}, {0, 10});
    EXPECT_EQ(keys(&up->segment()->classes->right), Keys{listed});
    EXPECT_EQ(up->segment()->classes->left_mask, c.outer_mask);
    EXPECT_EQ(up->segment()->classes->right_mask, 4u);
    EXPECT_FALSE(up->segment()->sequence_flag);
    EXPECT_EQ(keys(up->segment()->classes->self), c.parentage ? Keys{feature} : Keys{});
    const OvHalfSegment* down = segment_between({2, 2}, {2, 7});
    EXPECT_EQ(keys(&down->segment()->classes->left), Keys{listed});
    EXPECT_EQ(down->segment()->classes->left_mask, 4u);
    EXPECT_EQ(down->segment()->classes->right_mask, c.outer_mask);
    EXPECT_EQ(down->segment()->sequence_flag, c.flags_turned);
    EXPECT_EQ(keys(down->segment()->classes->self), c.parentage ? Keys{-feature} : Keys{});

    EXPECT_EQ(keys(up->vertex->classes), c.key_at_start ? Keys{feature} : Keys{});
    EXPECT_EQ(keys(up->partner()->vertex->classes), Keys{});
  }
  params.code = OV_OP_SELECT;
  params.markers.per_feature = params.markers.depth_count = true;
  start();
  ov_input_read_areas(work, layer);
  EXPECT_EQ(keys(vertex_at({10, 10})->classes), Keys{key(2, 7)});
  EXPECT_EQ(classes_between({0, 0}, {0, 10}).right_mask, 1u);
  EXPECT_EQ(classes_between({0, 0}, {0, 10}).left_mask, 0u);
}

TEST_F(AreaReader, VerticesAndPartClasses) {
  add_layer(kImage,
            {{.vertices = {{0, 0}, {0.1, 0}, {0, 10}, {10, 10}, {0, 0}},
              .flags = kZ | kM | kIds | 5u << 20,
              .weight = 3,
              .items = {{1, 1, 6, 71}, {1, 2, 7, 72}, {1, 3, 8, 73}, {-1, 4, 9, 74}, {1, -1e39}},
              .parts = {1, 3, 30, 4, 1, 40}},
             {.vertices = square(20, 0), .flags = kM, .items = {{1, 0, 5}}}},
            2, 1);
  ASSERT_EQ(read(ov_input_read_areas).size(), 7u);
  const OvVertex* first = vertex_at({0, 0});
  EXPECT_EQ(first->weight, 6);  // two segments end there
  EXPECT_EQ(first->rank, 10);
  EXPECT_EQ(first->attrs->first->z, 10);
  EXPECT_EQ(first->attrs->last->z, 20);  // the last vertex, which repeats it, adds nothing
  const OvVertexAttr* second = vertex_at({0, 10})->attrs->first;
  EXPECT_EQ(second->m, 80);
  EXPECT_EQ(second->next->point_id, 74u);
  EXPECT_EQ(vertex_at({10, 10})->attrs->first->z, OV_GRID_NULL);
  EXPECT_EQ(keys(segment_between({0, 0}, {0, 10})->segment()->own), Keys{30});
  EXPECT_EQ(keys(segment_between({0, 10}, {10, 10})->segment()->own), Keys{30});
  EXPECT_EQ(keys(segment_between({0, 0}, {10, 10})->segment()->own), Keys{40});

  EXPECT_EQ(vertex_at({20, 0})->weight, 4);  // the layer's
  EXPECT_EQ(vertex_at({20, 0})->rank, 2);
  EXPECT_EQ(vertex_at({20, 0})->attrs->first->m, 50);
  EXPECT_EQ(vertex_at({30, 0})->attrs, nullptr);  // vertices may go without
}

TEST_F(AreaReader, NumbersSegmentsOfTheTileLayer) {
  params.request.TileBoundaryRefs = params.request.TileLayer = 1;
  params.outputs.arc_refs = params.filtering = true;
  params.window = {0, 100, 0, 100};
  const std::vector<double> far{200, 200, 300, 300};
  const int32_t layer =
      add_layer(kImage, {{.feature = 1, .vertices = square(0, 0)},
                         {.feature = 1, .vertices = square(200, 200), .flags = kBox, .box = far},
                         {.feature = 1, .vertices = {{50, 0}, {50, 0}, {60, 9}, {50, 0}}},
                         {.feature = 2, .vertices = square(300, 300)}});
  std::vector<uint32_t> numbers;
  for (const OvHalfSegment* half : read(ov_input_read_areas))
    numbers.push_back(half->segment()->number);
  // There and back is one segment. Only records with a box can lie outside the window.
  EXPECT_EQ(numbers, (std::vector<uint32_t>{1, 2, 3, 4, 5, 1, 2, 3, 4}));
  EXPECT_EQ(params.layers[layer].features, 4);
  EXPECT_NE(segments()[0]->segment()->classes->self, nullptr);
  params.request.TileLayer = 2;
  EXPECT_EQ(read(ov_input_read_areas)[0]->segment()->number, 0u);
}

TEST_F(AreaReader, SeamOfGeographicBuffers) {
  add_layer(kImage, {{.vertices = square(0, 0)}, {.vertices = square(360, 0)}});
  params.markers.depth_count = true;
  params.request.BufferDistance = 190;
  const auto ranks = [&](int32_t geodesic) {
    params.request.BufferDistanceSet = geodesic;
    read(ov_input_read_areas);
    std::vector<int32_t> found;
    for (const int64_t x : {0, 10, 360, 370}) found.push_back(vertex_at({x, 0})->rank);
    return found;
  };
  EXPECT_EQ(ranks(0), (std::vector<int32_t>{2, 2, 2, 2}));
  EXPECT_EQ(ranks(1), (std::vector<int32_t>{2, 3, 2, 3}));
  EXPECT_EQ(ranks(2), (std::vector<int32_t>{3, 2, 2, 2}));  // at the header's 0
  params.markers.depth_count = false;
  EXPECT_EQ(ranks(1), (std::vector<int32_t>{2, 2, 2, 2}));
}

TEST_F(AreaReader, RankRisesWithinTheWindow) {
  TestRecord record{.window_start = 3, .window_end = 7};
  for (double x = 0; x < 10; ++x) record.vertices.push_back({x, x});
  add_layer(kImage, {record});
  const auto ranks = [&](auto reader) {
    read(reader);
    std::vector<int32_t> found;
    for (int64_t x = 0; x < 10; ++x) found.push_back(vertex_at({x, x})->rank);
    return found;
  };
  // A vertex between two segments has the higher of their ranks.
  EXPECT_EQ(ranks(ov_input_read_areas_ranked),
            (std::vector<int32_t>{2, 2, 2, 3, 4, 5, 5, 5, 5, 5}));
  EXPECT_EQ(ranks(ov_input_read_areas), std::vector<int32_t>(10, 2));
}

TEST_F(AreaReader, Refusals) {
  const auto status_of = [&](const TestRecord& record) {
    return thrown_code([&] { ov_input_read_areas(work, add_layer(kImage, {record})); });
  };
  EXPECT_EQ(status_of({}), OV_RECORD_SHORT);
  EXPECT_EQ(status_of({.vertices = {{0, 0}, {-5, 0}}}), OV_X_OUT_OF_RANGE);
  ov_input_read_areas(work, add_layer(kImage, {}));
  try {
    status_of({.feature = kMaxFeature + 1, .vertices = square(0, 0)});
    ADD_FAILURE() << "a feature number beyond the limit names another layer";
  } catch (const KN_RunEnd& end) {
    EXPECT_EQ(end.status, OV_TOO_MANY_SEGMENTS);
  }
  context.channels.current = nullptr;
  EXPECT_EQ(thrown_code([&] { ov_input_read_areas(work, 0); }), OV_CHANNEL_RECORD);
  EXPECT_EQ(thrown_code([&] { ov_input_read_areas_grid(work, 0); }), OV_RESULT_CHANNEL);
  KN_ChannelCache_Select(context, 1);
}

TEST_F(AreaReader, WhichResultRecordsAreRead) {
  const auto in_group = [](int32_t feature, uint32_t group) {
    return TestRecord{
        .feature = feature, .vertices = square(20. * feature, 0), .flags = group << 4};
  };
  add_layer(kGrid, {in_group(1, 5), in_group(2, 4), in_group(3, 2)});
  const auto found = [&] {
    std::vector<int32_t> features;
    for (const OvHalfSegment* half : read(ov_input_read_areas_grid)) {
      const OvClassList& right = half->segment()->classes->right;
      if (!right.empty() && half->at().x == half->partner()->at().x)
        features.push_back(right.first->key);
    }
    return features;
  };
  using Features = std::vector<int32_t>;
  params.dissolve_mode = 1;
  params.request.ProcessorOption = 5;
  EXPECT_EQ(found(), Features{1});
  EXPECT_EQ(params.dissolve_mode, 1);
  params.request.ProcessorOption = 6;
  EXPECT_EQ(found(), Features{});
  EXPECT_EQ(params.dissolve_mode, 3);

  params.dissolve_mode = 0;
  params.request.ProcessorOption = -1;
  params.markers.checks_elements = true;
  params.request.ValidationMode = 2;
  EXPECT_EQ(found(), (Features{1, 2}));
  params.request.ValidationMode = 4;
  EXPECT_EQ(thrown_code([&] { ov_input_read_areas_grid(work, 0); }), OV_VALIDATION_MODE);
  params.markers.checks_elements = false;
  params.markers.matches_area_errors = true;
  EXPECT_EQ(found(), (Features{1, 2, 3}));
}

TEST_F(AreaReader, NumbersResultRecords) {
  params.dissolve_mode = 1;
  params.request.ProcessorOption = 1;
  const TestRecord record{.feature = 0, .vertices = joined(square(0, 0), square(50, 0))};
  TestRecord second = record;
  for (OvCoord& vertex : second.vertices)
    if (vertex != kSeparator) vertex.y += 100;
  add_layer(kGrid, {record, second});
  EXPECT_EQ(read(ov_input_read_areas_grid).size(), 16u);
  EXPECT_EQ(keys(&classes_between({50, 100}, {50, 110}).right), Keys{2});
  for (int32_t number = 1; number <= 2; ++number) {
    int32_t words, header[3];
    KN_Channel_Seek_Record(context, channel, number, words);
    KN_Channel_Read(context, 1, 3, header);
    EXPECT_EQ(header[0], number);
    EXPECT_EQ(header[2], 1 << 4);
  }
}

TEST_F(AreaReader, KeysOfResultRecords) {
  params.request.ProcessorOption = 0;
  params.outputs.arc_refs = true;
  add_layer(kGrid, {{.feature = 7, .vertices = joined(square(0, 0), square(50, 0))}}, 4, 3);
  params.code = OV_OP_SPLIT;
  read(ov_input_read_areas_grid);
  EXPECT_EQ(keys(classes_between({10, 0}, {10, 10}).self), Keys{-7});
  EXPECT_EQ(vertex_at({0, 0})->weight, 8);
  EXPECT_EQ(vertex_at({0, 0})->rank, 6);
  params.code = OV_OP_VALIDATE;  // each ring has the key at its start
  read(ov_input_read_areas_grid);
  EXPECT_EQ(keys(vertex_at({50, 0})->classes), Keys{7});
  EXPECT_EQ(keys(vertex_at({60, 0})->classes), Keys{});
  EXPECT_EQ(classes_between({0, 0}, {0, 10}).self, nullptr);
  params.markers.checks_elements = true;
  params.request.ValidationMode = 1;
  read(ov_input_read_areas_grid);
  EXPECT_EQ(keys(vertex_at({50, 0})->classes), Keys{});
  EXPECT_EQ(keys(classes_between({0, 0}, {0, 10}).self), Keys{7});
}

TEST_F(AreaReader, RegionsMarkTheEndsOfTheirParts) {
  params.point_preference = 2;
  const TestRecord plain{.feature = 9, .vertices = joined(square(0, 0), square(50, 0))};
  TestRecord with_parts = plain;
  with_parts.parts = {1, 2, 30, 3, 3, 40, 7, 5, 40};
  add_layer(kGrid, {plain, with_parts});
  const auto ends = [&] {
    std::vector<OvPoint> found;
    for (OvHalfSegment* half : segments())
      for (const OvHalfSegment* end : {half, half->partner()})
        if (end->part_end) found.push_back(end->at());
    return found;
  };
  ASSERT_EQ(read_region(1), 0);
  EXPECT_EQ(segments().size(), 8u);
  EXPECT_EQ(ends(), std::vector<OvPoint>{});
  EXPECT_EQ(keys(&classes_between({0, 0}, {0, 10}).right), Keys{1});
  EXPECT_EQ(vertex_at({60, 0})->rank, 3);

  ASSERT_EQ(read_region(2), 0);
  EXPECT_EQ(ends(), (std::vector<OvPoint>{{0, 0}, {10, 10}, {10, 10}, {0, 0}, {50, 0}, {50, 0}}));
  EXPECT_EQ(read_region(3), OV_NO_SUCH_RECORD);
}

TEST_F(AreaReader, PiecesOfAnArea) {
  add_layer(kImage, {{.feature = 7, .vertices = square(0, 0), .flags = 3u << 20, .weight = 5},
                     {.feature = 8}});
  for (const int32_t code : {17, 31}) {
    params.code = OvOpCode{code};
    start();
    ov_input_read_area_records(work, channel, std::vector{piece(2, 2)});
    EXPECT_EQ(segments().size(), 4u);
    const OvHalfSegment* down = segment_between({10, 0}, {10, 10});
    EXPECT_EQ(keys(&down->segment()->classes->left), Keys{2});
    EXPECT_EQ(down->segment()->sequence_flag, code == 31);
    EXPECT_EQ(down->vertex->rank, 3);
    EXPECT_EQ(down->vertex->weight, 2);
  }
  EXPECT_EQ(thrown_code([&] { ov_input_read_area_records(work, channel, std::vector{piece(4)}); }),
            OV_NO_SUCH_RECORD);
}

// The border between two pieces, at x = 100, has a vertex at every 10. Only those stay that lie
// beyond the common stretch, from 0 to 200, or close to its ends.
TEST_F(AreaReader, PiecesLeaveOutVerticesOnTheirCommonBorder) {
  std::vector<OvCoord> west{{0, 0}, {0, 300}}, east{{200, 200}, {200, 0}};
  for (int y = 300; y >= 0; y -= 10) west.push_back({100, 1. * y});
  for (int y = 0; y <= 200; y += 10) east.push_back({100, 1. * y});
  west.push_back(west[0]);
  east.push_back(east[0]);
  add_layer(kImage, {{.feature = 1, .vertices = west}, {.feature = 2, .vertices = east}});
  start();
  ov_input_read_area_records(work, channel, std::vector{piece(2), piece(3)});
  std::vector<int64_t> heights;  // at which its segments start
  for (const OvHalfSegment* half : segments())
    if (half->at().x == 100 && half->partner()->at().x == 100) heights.push_back(half->at().y);
  EXPECT_EQ(heights, (std::vector<int64_t>{290, 280, 270, 260, 250, 240, 230, 220, 210, 200, 190,
                                           180, 20, 10, 0}));
}

}  // namespace
