/*
 * Reads single feature records back from a channel and checks the attributes and part classes
 * given to their vertices, or the status with which bad records are refused. Each test runs for
 * both record forms, coordinates and grid, which differ in scale, in the mark for a missing value
 * and in how keys are given. The read helper writes a layer, goes through it in the order
 * vertices, then part classes, and lets the test look at the result.
 */
#include "ovproc/input/feature_record.h"

#include "tests/ovproc/reader_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

class FeatureRecord : public ReaderTest, public testing::WithParamInterface<OvRecordForm> {
 protected:
  const bool grid = GetParam() == OvRecordForm::grid;

  // The status of reading a layer of this one record whole.
  int32_t read(const TestRecord& source) {
    return read(source, [](const OvFeatureRecord&) {});
  }

  // The look runs inside the loop over records, after both reading steps, while the record still
  // holds this feature. If a step throws, the look is skipped and only the status tells; without a
  // throw that is 0.
  template <class Look>
  int32_t read(const TestRecord& source, Look&& look) {
    add_layer(GetParam(), {source});
    OvFeatureRecord record(work, channel, 2, GetParam());
    return thrown_code([&] {
      ov_input_each_record(record, [&] {
        ov_input_read_vertices(record);
        ov_input_read_part_classes(record);
        look(record);
      });
    });
  }
};

INSTANTIATE_TEST_SUITE_P(Forms, FeatureRecord,
                         testing::Values(OvRecordForm::coordinates, OvRecordForm::grid),
                         [](const auto& form) {
                           return form.param == OvRecordForm::grid ? "Grid" : "Coordinates";
                         });

TEST_P(FeatureRecord, Attributes) {
  const double missing = grid ? static_cast<double>(OV_GRID_NULL) : -9999;
  // The grid form takes z and m as they are to be stored, the other form in units of 10 grid
  // steps, so both must give 10 for the first z.
  const double scale = grid ? 10 : 1;
  // A negative source adds a further visit to the vertex before it: items 7 and -7 both go to the
  // first vertex, and the third item starts the second. No item is left for the third vertex.
  TestRecord source{.vertices = {{0, 0}, {5, 0}, {9, 0}},
                    .flags = kZ | kM | kIds,
                    .items = {{7, 1 * scale, 2 * scale, 11},
                              {-7, 3 * scale, 4 * scale, 12},
                              {7, missing, 5 * scale, 4000000000}}};
  if (!grid) {
    source.flags |= kBox;
    source.box = {0, 0, 9, 0};
  }
  EXPECT_EQ(read(source,
                 [&](const OvFeatureRecord& record) {
                   const OvVertexAttr* first = record.attrs[0]->first;
                   EXPECT_EQ(first->key, grid ? 7 : key(2, 7));
                   EXPECT_EQ(first->z, 10);
                   EXPECT_EQ(first->next->m, 40);
                   EXPECT_EQ(first->next->point_id, 12u);
                   EXPECT_EQ(first->next->next, nullptr);
                   EXPECT_EQ(first->next->sequence, first->sequence + 1);
                   EXPECT_EQ(record.attrs[1]->first->z, OV_GRID_NULL);
                   // This number is too large for a signed 32-bit integer, so the id must be
                   // carried as unsigned.
                   EXPECT_EQ(record.attrs[1]->first->point_id, 4000000000);
                   EXPECT_EQ(record.attrs[2], nullptr);  // vertices may go without
                   EXPECT_EQ(record.points[1], (OvPoint{5, 0}));
                 }),
            0);
  EXPECT_TRUE(params.has_z && params.has_vertex_attrs);
  EXPECT_FALSE(params.has_part_classes);
}

TEST_P(FeatureRecord, PartClassesOfVertices) {
  // Parts come in threes: first vertex counted from 1, number of vertices, class. So 2, 3, 30
  // gives class 30 to indices 1 to 3. The repeated triple must not add the class twice, and the
  // classes come out in ascending order.
  TestRecord source{.vertices = std::vector<OvCoord>(7),
                    .flags = kM,
                    .items = {{1, 0}, {1, 0}},
                    .parts = {2, 3, 30, 2, 3, 20, 2, 3, 30, 6, 1, 40}};
  EXPECT_EQ(read(source,
                 [](const OvFeatureRecord& record) {
                   const Keys both{20, 30}, none, last{40};
                   const Keys expected[] = {none, both, both, both, none, last, none};
                   for (int i = 0; i < 7; ++i) EXPECT_EQ(keys(record.parts[i]), expected[i]) << i;
                 }),
            0);
  EXPECT_TRUE(params.has_part_classes);
}

TEST_P(FeatureRecord, Refusals) {
  const TestRecord good{.vertices = {{1, 1}}, .flags = kZ, .items = {{1, 5}}};
  TestRecord continues = good, too_high = good, uneven = good;
  // A negative source on the very first item has no earlier vertex to continue.
  continues.items[0].source = -1;
  too_high.items[0].z = 1e17;
  uneven.parts = {1, 1, 5, 1, 2, 6};
  EXPECT_EQ(read(good), 0);
  EXPECT_EQ(read(continues), OV_ATTRIBUTE_ITEM);
  EXPECT_EQ(read(too_high), OV_Z_OUT_OF_RANGE);
  EXPECT_EQ(read(uneven), OV_PART_COUNT);

  // Cut off in the part classes, the vertices and the header.
  TestRecord with_parts = good;
  with_parts.parts = {1, 1, 5};
  std::vector<int32_t> words = words_of(GetParam(), with_parts);
  for (const auto& [length, status] :
       {std::pair{words.size() - 1, grid ? OV_RESULT_CHANNEL : OV_CHANNEL_RECORD},
        {std::size_t{13}, OV_CHANNEL_RECORD},
        {std::size_t{9}, OV_CHANNEL_RECORD}}) {
    // The lengths go downwards because the same words are cut shorter each time.
    words.resize(length);
    // The layer starts without records, and the shortened words are then written to the channel
    // directly, since the helper would write a whole record.
    add_layer(GetParam(), {});
    write(grid ? 1 : 2, words);
    OvFeatureRecord record(work, channel, 1, GetParam());
    EXPECT_EQ(thrown_code([&] {
                ov_input_each_record(record, [&] {
                  ov_input_read_vertices(record);
                  ov_input_read_part_classes(record);
                });
              }),
              status)
        << length;
  }
}

}  // namespace
