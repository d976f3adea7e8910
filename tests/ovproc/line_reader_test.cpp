/*
 * Calls the readers for lines one at a time and checks the segments and vertices that they leave
 * in the store. add_layer writes the records and gives back the index of the layer, from 0, while
 * keys name layers from 1. A reader adds to what the store holds, so a test calls start between
 * two reads when it wants an empty store, and leaves it out when two readers work together. The
 * tests expect segments to list what was stored in the order of reading, and vertex_at to find a
 * vertex by its place on the grid.
 */
#include "ovproc/input/coverage_arc.h"
#include "ovproc/input/near_ways.h"
#include "tests/ovproc/reader_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

constexpr OvRecordForm kImage = OvRecordForm::coordinates;
constexpr OvRecordForm kGrid = OvRecordForm::grid;
constexpr OvCoord kSeparator{static_cast<double>(OV_GRID_NULL), static_cast<double>(OV_GRID_NULL)};

class LineReader : public ReaderTest {
 protected:
  LineReader() {
    params.request.SetRuleSwitchHook = [](void* context, int32_t value) {
      return static_cast<KN_Context*>(context)->feature_size_model = value;
    };
  }
  int32_t left_out() const { return context.feature_size_model; }
};

TEST_F(LineReader, SegmentsCarryTheirFeature) {
  params.outputs.lpr = true;
  params.markers.per_feature = true;
  // Vertex 10.2, 0.1 falls on 10, 0 and is dropped, which leaves three segments. It still counts
  // for the parts: class 77 holds from vertex 2 to 3, counted from 0, so the segments that end at
  // vertices 3 and 4 take it.
  const int32_t layer = add_layer(
      kImage, {{.feature = 5,
                .vertices = {{0, 0}, {10, 0}, {10.2, 0.1}, {10, 10}, {0, 9}},
                .parts = {2, 3, 77}},
               {.feature = 6, .vertices = {{20, 0}, {30, 0}, {30, 5}, {20, 0}}, .weight = 3}});
  ov_input_read_lines(work, layer);

  const auto found = segments();
  ASSERT_EQ(found.size(), 6u);
  for (int i = 0; i < 6; ++i) {
    const OvClassRecord& classes = *found[i]->segment()->classes;
    const OvClassKey feature = key(1, i < 3 ? 5 : 6);
    // These two, from 10, 10 to 0, 9 and from 30, 5 to 20, 0, run towards smaller x, so their key
    // turns negative.
    const bool turned = i == 2 || i == 5;  // runs against the store order
    EXPECT_EQ(keys(classes.self), Keys{turned ? -feature : feature}) << i;
    EXPECT_EQ(found[i]->segment()->sequence_flag, turned) << i;
    EXPECT_EQ(classes.left_mask, 2u);
    EXPECT_EQ(classes.right_mask, 2u);
    EXPECT_TRUE(classes.left.empty() && classes.right.empty());
    // A segment takes the part classes of the vertex before its end, dropped vertices included.
    EXPECT_EQ(keys(found[i]->segment()->own), i == 1 || i == 2 ? Keys{77} : Keys{}) << i;
  }

  // Vertices weigh the same all along a line, and open ends carry the opposite key.
  const std::pair<OvPoint, OvClassKey> vertices[] = {{{0, 0}, -key(1, 5)},
                                                     {{10, 0}, key(1, 5)},
                                                     {{0, 9}, -key(1, 5)},
                                                     {{20, 0}, key(1, 6)},
                                                     {{30, 5}, key(1, 6)}};
  // The ring of feature 6 closes at 20, 0, so that vertex is no open end and keeps the plain key.
  for (const auto& [at, owner] : vertices) {
    const OvVertex* vertex = vertex_at(at);
    EXPECT_EQ(vertex->weight, at.x < 20 ? 2 : 6) << at.x;
    EXPECT_EQ(vertex->rank, 2);
    EXPECT_EQ(vertex->serial, 0);
    EXPECT_EQ(keys(vertex->classes), Keys{owner}) << at.x;
  }
}

TEST_F(LineReader, Numbering) {
  const std::vector<TestRecord> lines = {{.vertices = {{0, 0}, {10, 0}, {20, 0}}}};
  work.input.own_numbering = false;
  ov_input_read_lines(work, add_layer(kImage, lines));
  EXPECT_EQ(vertex_at({0, 0})->serial, 1);
  EXPECT_EQ(vertex_at({10, 0})->serial, -2);
  EXPECT_EQ(vertex_at({20, 0})->serial, 3);

  // Serials and the keys of numbered ends draw from the same numbers.
  params.code = OV_OP_SPLIT;
  start();
  ov_input_read_lines(work, 0);
  EXPECT_EQ(keys(vertex_at({0, 0})->classes), Keys{-key(1, 2)});
  EXPECT_EQ(keys(vertex_at({10, 0})->classes), Keys{});
  // The first end takes 1 and 2, the inner vertex 3, and the last end 4 and 5: an end uses one
  // number as its serial and one as the feature in its key.
  EXPECT_EQ(vertex_at({20, 0})->serial, 4);
  EXPECT_EQ(keys(vertex_at({20, 0})->classes), Keys{-key(1, 5)});
}

TEST_F(LineReader, WindowKeepsTheNumbersOfSegments) {
  params.code = OV_OP_OVERLAY;
  params.tiled_run = params.filtering = true;
  params.window = {20, 40, 10, 20};
  // The first line has six segments, of which 5 and 6 touch the window; those left out are counted
  // all the same. The second record goes on with 7 for the same feature, while feature 2 starts
  // again at 1.
  const int32_t layer = add_layer(
      kImage, {{.vertices = {{0, 10}, {5, 10}, {19, 10}, {19, 5}, {20, 5}, {20, 10}, {50, 50}},
                .flags = kM,
                .items = std::vector<TestItem>(7, {1, 0})},
               {.vertices = {{40, 20}, {60, 20}}},
               {.feature = 2, .vertices = {{21, 11}, {22, 11}}}});
  params.layers[layer].rank = 3;
  ov_input_read_lines(work, layer);
  std::vector<uint32_t> numbers;
  for (const OvHalfSegment* half : segments()) numbers.push_back(half->segment()->number);
  // On the border counts as inside. The box of the sixth one meets the window.
  EXPECT_EQ(numbers, (std::vector<uint32_t>{5, 6, 7, 1}));
  // The values stay with their vertices although the four vertices before this one were passed
  // over.
  EXPECT_NE(vertex_at({20, 5})->attrs, nullptr);
  EXPECT_EQ(vertex_at({20, 5})->rank, 6);
}

// A tile must see what cuts its lines elsewhere, but what is looked at for a moment need not.
TEST_F(LineReader, WindowTakesWhatCutsItsLinesWhereThatIsAskedFor) {
  params.filtering = true;
  params.window = {0, 20, 0, 20};
  // The first line enters the window. The second crosses it at x = 50, outside, and is taken when
  // cuts count. The third crosses the second alone, so it is left out both times.
  const int32_t layer = add_layer(kImage, {{.vertices = {{10, 10}, {90, 12}}},
                                           {.feature = 2, .vertices = {{50, 0}, {50, 90}}},
                                           {.feature = 3, .vertices = {{0, 80}, {90, 80}}}});
  params.layers[layer].type = OvKind::line;
  for (const auto& [clip, taken] : {std::pair(OV_CLIP_TO_TILE, 1u), {OV_CLIP_WITH_CUTTING, 2u}}) {
    params.request.ClipToTileLayer = clip;
    start();
    ov_input_read_lines(work, layer);
    EXPECT_EQ(segments().size(), taken) << clip;
  }
}

TEST_F(LineReader, AttributesGoToTheVertices) {
  // Heights are scaled by 10 here. The first two vertices fall on one point, which then holds both
  // 10 and 20, and the value -1e39 becomes OV_GRID_NULL.
  const int32_t layer = add_layer(kImage, {{.vertices = {{0, 0}, {0.1, 0}, {10, 0}, {10, 10}},
                                            .flags = kZ,
                                            .items = {{1, 1}, {1, 2}, {1, 3}, {1, -1e39}}}});
  ov_input_read_lines(work, layer);
  const OvAttrList* first = vertex_at({0, 0})->attrs;
  EXPECT_EQ(first->first->z, 10);
  EXPECT_EQ(first->last->z, 20);  // of the vertex that fell on the same point
  const OvAttrList* second = vertex_at({10, 0})->attrs;
  EXPECT_EQ(second->first->z, 30);
  EXPECT_EQ(second->first, second->last);
  EXPECT_EQ(vertex_at({10, 10})->attrs->first->z, OV_GRID_NULL);
}

// Points of a class that also has lines become lines of two stubs; line ends get one where another
// point fell on them or the next one is near.
TEST_F(LineReader, StubsAtEndsWithZ) {
  params.keeps_upright_lines = true;
  const std::vector<TestItem> items(2, {1, 5});
  // The point gets a stub of 12 units down and one up. The second line needs none. The third has a
  // second height at 500, 200, so that end goes on for 12 units. The fourth is 10 long, shorter
  // than a stub, so its ends are near each other and both get one.
  const int32_t layer = add_layer(
      kImage,
      {{.vertices = {{100, 100}}, .flags = kZ, .items = {{1, 5}}},
       {.vertices = {{200, 200}, {300, 200}}, .flags = kZ, .items = items},
       {.vertices = {{400, 200}, {500, 200}}, .flags = kZ, .items = {{1, 5}, {1, 5}, {-1, 6}}},
       {.vertices = {{5, 400}, {5, 410}}, .flags = kZ, .items = items}});
  ov_input_read_lines(work, layer);
  const std::pair<OvPoint, OvPoint> expected[] = {
      {{100, 88}, {100, 100}},  {{100, 100}, {100, 112}}, {{200, 200}, {300, 200}},
      {{400, 200}, {500, 200}}, {{500, 200}, {512, 200}}, {{5, 388}, {5, 400}},
      {{5, 400}, {5, 410}},     {{5, 410}, {5, 422}}};
  const auto found = segments();
  ASSERT_EQ(found.size(), std::size(expected));
  for (std::size_t i = 0; i < found.size(); ++i) {
    EXPECT_EQ(found[i]->at(), expected[i].first) << i;
    EXPECT_EQ(found[i]->partner()->at(), expected[i].second) << i;
  }
  const OvVertex* stub = vertex_at({512, 200});
  EXPECT_EQ(stub->weight, 0);
  EXPECT_EQ(stub->rank, 1);
  EXPECT_EQ(stub->attrs->first->z, -OV_GRID_NULL);
  // The half places the value of the stub after that of the line's end and before the next whole
  // number.
  EXPECT_EQ(stub->attrs->first->sequence, vertex_at({500, 200})->attrs->first->sequence + 0.5);
}

TEST_F(LineReader, LeavesPointsToThePointReader) {
  params.code = OV_OP_ARCS;
  const int32_t layer = add_layer(kImage, {{.feature = 1, .vertices = {{1, 1}}},
                                           {.feature = 2, .vertices = {{0, 0}, {9, 9}}},
                                           {.feature = 3, .vertices = {{7, 7}}},
                                           {.feature = 4, .vertices = {}}});
  ov_input_read_lines(work, layer);
  EXPECT_EQ(left_out(), 1);
  EXPECT_EQ(segments().size(), 1u);
  // Adds to the store that the first reader filled: one segment for each of the two points,
  // besides the one line. The record without vertices gives nothing.
  ov_input_read_line_points(work, layer);
  EXPECT_EQ(segments().size(), 3u);
  const OvClassEntry* owner = vertex_at({7, 7})->classes->first;
  EXPECT_EQ(owner->key, key(1, 2));  // the second point
  EXPECT_EQ(owner->count_word, 0x80000001u);
}

TEST_F(LineReader, SingleRecordsMarkTheirEnds) {
  add_layer(kImage, {{.vertices = {{0, 0}, {10, 0}, {20, 0}}},
                     {.vertices = {{0, 50}, {10, 50}}},
                     {.vertices = {{7, 7}}, .flags = kZ, .items = {{3, 8}}}});
  // Record 1 is the header, so 2 is the first line. The two numbers go to its first and last
  // segment; the minus marks the start of the line as an end piece and does not show in the
  // number.
  EXPECT_EQ(ov_input_read_line_record(work, channel, 2, -7, 9), nullptr);
  EXPECT_EQ(ov_input_read_line_record(work, channel, 3, 4, 0), nullptr);
  const auto found = segments();
  ASSERT_EQ(found.size(), 3u);
  EXPECT_EQ(found[0]->segment()->number, 7u);
  EXPECT_TRUE(found[0]->end_piece);
  EXPECT_FALSE(found[0]->partner()->end_piece);
  EXPECT_EQ(found[1]->segment()->number, 9u);
  EXPECT_FALSE(found[1]->end_piece || found[1]->partner()->end_piece);
  EXPECT_EQ(found[2]->segment()->number, 4u);
  EXPECT_EQ(found[0]->segment()->classes->left_mask, 0u);

  // A record of one vertex hands its heights back as a list, where the lines gave null. The caller
  // has to free it.
  OvAttrList* attrs = ov_input_read_line_record(work, channel, 4, 0, 0);
  EXPECT_EQ(attrs->first->z, 80);
  ov_vattr_list_free(work.pools, attrs);
  EXPECT_EQ(thrown_code([&] { ov_input_read_line_record(work, channel, 5, 0, 0); }),
            OV_NO_SUCH_RECORD);
}

// Each edge lies in the store twice: joined with what it meets, and with vertices of its own.
TEST_F(LineReader, ReadsLinesAmongAreasTwice) {
  params.code = OV_OP_COVERAGE;
  start();
  // Knows features 1 and 2 and gives them types 3 and 4. Type 3 is stored twice at half the
  // weight, 3 + 3 = 6; type 4 is stored once with the full 6.
  params.request.RecordIdentityHook = [](void*, int32_t record, int32_t kind, int64_t*, int32_t*,
                                         const KN_ClassName**, int32_t* type) {
    *type = record == 1 ? 3 : 4;
    return kind == 8 && record < 3 ? 0 : OV_NO_SUCH_FEATURE;
  };
  const int32_t layer =
      add_layer(kImage, {{.feature = 1, .vertices = {{0, 0}, {10, 0}}, .weight = 6},
                         {.feature = 2, .vertices = {{0, 5}, {10, 5}}, .weight = 6}});
  ov_input_read_lines_with_areas(work, layer);
  const auto found = segments();
  ASSERT_EQ(found.size(), 3u);
  EXPECT_EQ(found[0]->vertex->serial, 0);
  EXPECT_NE(found[1]->vertex->serial, 0);
  EXPECT_EQ(found[0]->vertex->weight, 3);
  EXPECT_EQ(found[1]->vertex->weight, 3);
  EXPECT_EQ(found[2]->vertex->weight, 6);
  EXPECT_EQ(found[2]->vertex->serial, 0);
  EXPECT_EQ(thrown_code(
                [&] { ov_input_read_lines_with_areas(work, add_layer(kImage, {{.feature = 3}})); }),
            OV_NO_SUCH_FEATURE);
}

TEST_F(LineReader, Stretches) {
  struct Case {
    int32_t window_start, window_end;
    std::vector<int64_t> xs;  // of the line's vertices; empty: refused
  };
  // Vertices count from 1 and both ends belong to the stretch, so 2 to 5 gives 110 to 140, and 0
  // to 0 means the whole line. Refused are a start of 0 with an end given, a stretch of one
  // vertex, and an end past the sixth vertex.
  const Case cases[] = {{0, 0, {100, 110, 120, 130, 140, 150}},
                        {2, 5, {110, 120, 130, 140}},
                        {0, 4, {}},
                        {4, 4, {}},
                        {2, 7, {}}};
  TestRecord record;
  for (double x = 100; x <= 150; x += 10) record.vertices.push_back({x, 10});
  for (const Case& c : cases) {
    record.window_start = c.window_start;
    record.window_end = c.window_end;
    params.layer_count = 0;
    start();
    SCOPED_TRACE(testing::Message() << c.window_start << " to " << c.window_end);
    const int32_t layer = add_layer(kImage, {record});
    EXPECT_EQ(thrown_code([&] { ov_input_read_line_stretches(work, layer); }),
              c.xs.empty() ? OV_CHANNEL_RECORD : 0);
    // The start of the first segment and the end of each one give back the vertices. A refused
    // stretch must leave the store empty, so the list stays empty too.
    std::vector<int64_t> xs;
    for (const OvHalfSegment* half : segments()) {
      if (xs.empty()) xs.push_back(half->at().x);
      xs.push_back(half->partner()->at().x);
    }
    EXPECT_EQ(xs, c.xs);
  }
}

// Between its neighbours a closed stretch needs no ends.
TEST_F(LineReader, ClosedStretch) {
  // Vertices 2 to 5 close a triangle, and vertex 6 repeats vertex 3. Of the five segments the
  // first and the last are therefore left out.
  const int32_t layer =
      add_layer(kImage, {{.vertices = {{0, 9}, {10, 10}, {20, 10}, {20, 20}, {10, 10}, {20, 10}},
                          .window_start = 1,
                          .window_end = 6}});
  ov_input_read_line_stretches(work, layer);
  EXPECT_EQ(segments().size(), 3u);
}

TEST_F(LineReader, GridRecordsHoldSeveralLines) {
  work.input.own_numbering = false;
  params.markers.per_feature = true;
  // The separator parts two lines within one record: it takes no serial, and no segment leads from
  // 10, 0 to 50, 0.
  const int32_t layer = add_layer(
      kGrid, {{.feature = 5, .vertices = {{0, 0}, {10, 0}, kSeparator, {50, 0}, {60, 0}}}}, 3);
  ov_input_read_lines_grid(work, layer);
  const std::pair<OvPoint, int32_t> serials[] = {
      {{0, 0}, 1}, {{10, 0}, -2}, {{50, 0}, 3}, {{60, 0}, 4}};
  for (const auto& [at, serial] : serials) {
    EXPECT_EQ(vertex_at(at)->serial, serial);
    EXPECT_EQ(keys(vertex_at(at)->classes), Keys{-key(1, 5)});
    EXPECT_EQ(vertex_at(at)->weight, 3);
  }
  EXPECT_EQ(segments().size(), 2u);
}

// A point made a line by stubs keeps its key to itself.
TEST_F(LineReader, GridPointsBetweenStubs) {
  params.markers.per_feature = params.markers.no_crack_cluster = true;
  params.keeps_upright_lines = true;
  const int32_t layer =
      add_layer(kGrid, {{.feature = 5, .vertices = {{50, 50}}, .flags = kZ, .items = {{5, 1}}}});
  ov_input_read_lines_grid(work, layer);
  EXPECT_EQ(left_out(), 1);
  ASSERT_EQ(segments().size(), 2u);
  EXPECT_EQ(vertex_at({50, 39})->classes, nullptr);  // 3 * 3.69 away
  EXPECT_EQ(vertex_at({50, 61})->classes, nullptr);
  EXPECT_EQ(vertex_at({50, 50})->classes->first->key, key(1, 5));
  EXPECT_TRUE(vertex_at({50, 50})->classes->first->count_word >> 31);
}

TEST_F(LineReader, ValidationTakesItsGroups) {
  params.markers.per_feature = params.markers.checks_elements = true;
  params.request.ValidationMode = 1;
  const std::vector<OvCoord> ring{{0, 0}, {10, 0}, {10, 10}, {0, 0}};
  // Feature 3 carries 2 and feature 4 carries 4 above the low four bits of the flags. Mode 1 takes
  // the first, which gives the three segments of the ring, and leaves the second.
  const int32_t layer =
      add_layer(kGrid, {{.feature = 3, .vertices = ring, .flags = 2 << 4},
                        {.feature = 4, .vertices = {{50, 0}, {60, 0}}, .flags = 4 << 4}});
  ov_input_read_lines_grid(work, layer);
  EXPECT_EQ(segments().size(), 3u);
  EXPECT_EQ(keys(vertex_at({0, 0})->classes), (Keys{-key(1, 3), key(11, 3)}));

  params.request.ValidationMode = 4;
  EXPECT_EQ(thrown_code([&] { ov_input_read_lines_grid(work, layer); }), OV_VALIDATION_MODE);
  params.request.ValidationMode = 1;
  // The layer added next becomes number 11. The second key lies ten layers above the first, as
  // key(11, 3) did for layer 1, and from layer 11 the reader refuses to go that far.
  params.layer_count = 10;
  EXPECT_EQ(thrown_code([&] {
              ov_input_read_lines_grid(
                  work, add_layer(kGrid, {{.feature = 3, .vertices = ring, .flags = 2 << 4}}));
            }),
            OV_VALIDATION_LAYER);
}

TEST_F(LineReader, Refusals) {
  EXPECT_EQ(thrown_code([&] {
              ov_input_read_lines(work, add_layer(kImage, {{.vertices = {{0, 0}, {-5, 0}}}}));
            }),
            OV_X_OUT_OF_RANGE);
  EXPECT_EQ(thrown_code([&] {
              ov_input_read_lines(work, add_layer(kImage, {{.vertices = {{0, 0}, {5, 1e300}}}}));
            }),
            OV_Y_OUT_OF_RANGE);
  const int32_t layer =
      add_layer(kImage, {{.feature = kMaxFeature + 1, .vertices = {{0, 0}, {5, 0}}}});
  try {
    ov_input_read_lines(work, layer);
    ADD_FAILURE() << "a feature number beyond the limit names another layer";
  } catch (const KN_RunEnd& end) {
    EXPECT_EQ(end.status, OV_TOO_MANY_SEGMENTS);
  }
  context.channels.current = nullptr;
  EXPECT_EQ(thrown_code([&] { ov_input_read_lines(work, layer); }), OV_CHANNEL_RECORD);
  EXPECT_EQ(thrown_code([&] { ov_input_read_lines_grid(work, layer); }), OV_RESULT_CHANNEL);
  // Only the pointer was cleared; cache 1 still exists and becomes the current one again.
  KN_ChannelCache_Select(context, 1);
}

TEST_F(LineReader, CoverageArcs) {
  work.frame.mapping.xy.scale = 10;
  // At a scale of 10 the second vertex lands on 0, 0 and the fourth on 30, 40, so both fall on the
  // vertex before them and are dropped.
  const OvCoord arc[] = {{0, 0}, {0.01, 0}, {3, 4}, {3, 4.04}, {3, 6}};
  std::vector<OvPoint> vertices;
  ov_input_convert_arc(work, arc, vertices);
  EXPECT_EQ(vertices, (std::vector<OvPoint>{{0, 0}, {30, 40}, {30, 60}}));
  // The distance is taken on the grid and given in source units: 30 and 40 make 50, and 50 / 10 is
  // 5.
  EXPECT_EQ(ov_input_grid_distance(work, vertices[0], vertices[1]), 5);
  EXPECT_EQ(ov_input_arc_length({arc, 1}), 0);
  // Takes the last three vertices unrounded: 0.04 + 1.96 = 2, compared with room for rounding in
  // the sum.
  EXPECT_DOUBLE_EQ(ov_input_arc_length({arc + 2, 3}), 2);
}

}  // namespace
