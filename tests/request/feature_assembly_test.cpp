/*
 * Feeds short result records to a writer and compares the points, part starts and parentage tuples
 * gathered in writer.assembly. Each assembling call appends to what is there, so tests that need a
 * fresh feature reset it first; Make_Shape then turns the gathered points into a shape.
 * Coordinates come out as tenths counted from 100: a 20 in a record is read as 102. A parentage
 * tuple gives the first vertex, counted from 1 across parts, the number of segments and the
 * source.
 */
#include "request/feature_assembly.h"

#include "tests/request/writer_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

class FeatureAssemblyTest : public RecordWriterTest {
 protected:
  FeatureAssemblyTest() { writer.methods = {KN_ADJUST_SPREAD, KN_ADJUST_SOURCE, 0}; }

  Ints part_starts() const { return items(writer.assembly.part_starts); }
};

TEST_F(FeatureAssemblyTest, ReadsPartsInBothDirections) {
  // kNone takes a place in the numbering of the record: 20 is vertex 4 there but point 3 of the
  // assembly. Reading backwards turns points 3 and 4 into 1 and 2, so {4, 1, 8} ends up as {1, 1,
  // 8}.
  const Result result{{0, 10, kNone, 20, 30}, 0, {}, {{1, 1, 7}, {4, 1, 8}}};
  KN_ResultWriter_Assemble_Feature(writer, next(result), true);
  EXPECT_EQ(xs(), (Doubles{103, 102, 101, 100}));
  EXPECT_EQ(part_starts(), (Ints{0, 2}));
  EXPECT_EQ(parentage(), (Tuples{{1, 1, 8}, {3, 1, 7}}));

  KN_ResultWriter_Assemble_Feature(writer, next(result));
  EXPECT_EQ(xs(), (Doubles{103, 102, 101, 100, 100, 101, 102, 103}));
  EXPECT_EQ(part_starts(), (Ints{0, 2, 4, 6}));
  EXPECT_EQ(parentage(), (Tuples{{1, 1, 8}, {3, 1, 7}, {5, 1, 7}, {7, 1, 8}}));
}

TEST_F(FeatureAssemblyTest, GivesVerticesWithoutValuesMissingOnes) {
  KN_ResultWriter_Assemble_Feature(writer, next({{0, 10}}));
  KN_ResultWriter_Assemble_Feature(writer, next({{20}, Z | IDS, {{5, 7, 0, 9}}}));
  KN_ResultWriter_Assemble_Feature(writer, next({{30}}));
  KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYGON, true, true, true);
  const memory_host::Shape shape = memory_host::read_shape(writer.feature.shape);
  ASSERT_EQ(shape.parts.size(), 3u);
  EXPECT_EQ(shape.parts[0][1], (memory_host::Vertex{101, 100}));
  EXPECT_EQ(shape.parts[1][0], (memory_host::Vertex{102, 100, 7, kMissing, 9}));
  EXPECT_EQ(shape.parts[2][0], (memory_host::Vertex{103, 100}));
}

// Segments start at the last copy of a spread vertex and end at the first of the next.
TEST_F(FeatureAssemblyTest, CountsParentageInSpreadVertices) {
  const std::vector<int64_t> line{0, 10, 20, 30, 40};
  const std::vector<SourceValues> single{{5}, {5}, {5}, {5}, {5}};
  // Six entries for five vertices: the -6 belongs to the vertex at 20, as the 5 before it does, so
  // this vertex becomes points 3 and 4. A tuple from vertex 3 then starts at 4, and four segments
  // from vertex 1 become five.
  const std::vector<SourceValues> twice{{5}, {5}, {5}, {-6}, {5}, {5}};
  const struct {
    std::vector<SourceValues> values;
    Tuples read, written;
  } cases[] = {
      {single, {{1, 2, 11}, {3, 2, 12}}, {{1, 2, 11}, {3, 2, 12}}},
      {twice, {{1, 2, 11}, {3, 2, 12}}, {{1, 2, 11}, {4, 2, 12}}},
      {twice, {{1, 4, 11}, {1, 4, 12}}, {{1, 5, 11}, {1, 5, 12}}},
  };
  for (const auto& expected : cases) {
    KN_ResultWriter_Reset_Feature(writer);
    KN_ResultWriter_Assemble_Feature(writer, next({line, Z, expected.values, expected.read}));
    EXPECT_EQ(writer.assembly.points(), std::ssize(expected.values));
    EXPECT_EQ(parentage(), expected.written);
  }
  // Three segments from vertex 3 would end at vertex 6. The record has five; that spreading gives
  // six points does not help.
  const Result beyond{line, Z, twice, {{3, 3, 11}}};
  EXPECT_EQ(thrown_code([&] { KN_ResultWriter_Assemble_Feature(writer, next(beyond)); }),
            KN_STATUS_PARENTAGE_VERTEX);
}

TEST_F(FeatureAssemblyTest, JoinsLines) {
  // The last two arguments ask for reading backwards and for joining. A joined record gives up its
  // first vertex as read, since it repeats the last point: 2 + 3 + 3 vertices make 6 points.
  KN_ResultWriter_Assemble_Line(writer, next({{0, 10}, 0, {}, {{1, 1, 7}}}), false, false);
  KN_ResultWriter_Assemble_Line(writer, next({{10, 20, 30}, 0, {}, {{1, 2, 8}}}), false, true);
  KN_ResultWriter_Assemble_Line(writer, next({{50, 40, 30}, 0, {}, {{1, 1, 9}, {2, 1, 4}}}), true,
                                true);
  EXPECT_EQ(xs(), (Doubles{100, 101, 102, 103, 104, 105}));
  EXPECT_EQ(part_starts(), (Ints{0}));
  EXPECT_EQ(parentage(), (Tuples{{1, 1, 7}, {2, 2, 8}, {4, 1, 4}, {5, 1, 9}}));
}

TEST_F(FeatureAssemblyTest, CutsAnEndOfABufferConnectorInHalf) {
  const struct {
    // The first end is meant in the order of assembly: reversed, the cut falls between 20 and 10
    // and gives 101.5.
    bool reversed, first_end;
    Doubles xs;
  } cases[] = {
      {false, true, {100.5, 101, 102}},  // half of 5 rounds away from zero
      {false, false, {100, 101, 101.5}},
      {true, true, {101.5, 101, 100}},
      {true, false, {102, 101, 100.5}},
  };
  for (const auto& expected : cases) {
    KN_ResultWriter_Reset_Feature(writer);
    KN_ResultWriter_Assemble_Buffer_Line(writer, next({{0, 10, 20}}), expected.reversed, false,
                                         expected.first_end);
    EXPECT_EQ(xs(), expected.xs);
  }
  KN_ResultWriter_Reset_Feature(writer);
  KN_ResultWriter_Assemble_Buffer_Line(writer, next({{7}}), false, false, true);
  EXPECT_EQ(xs(), (Doubles{100.7}));
}

// A line that stands still for a while: the vertices that repeat another differ in Z alone.
TEST_F(FeatureAssemblyTest, RestoresRepeatedVerticesOfFeatureClasses) {
  using memory_host::Shape;
  const Shape line{
      memory_host::Geometry::polyline,
      {{{1, 1, 1, 5}, {1, 1, 2, kMissing}, {2, 2, 3, 7}}, {{4, 4, 4, 8}, {5, 5, kMissing, 9}}},
      true,
      true};
  open({KN_FTYPE_LINE});
  // The tuple {1, 2, 6} covers vertices 1 to 3. The first two share a place, so it comes back from
  // vertex 2, the last copy, with one segment.
  KN_ClassImage_Add_Feature(image, {1, KN_FTYPE_LINE, 1, 1}, TestFeature(line, {1, 1, 2, 6}));

  const int32_t channel = image.kind(KN_FTYPE_LINE).geometry.channel;
  KN_ResultHeader header;
  // Read_Header answers false when there is no further record instead of throwing, and that ends
  // the walk.
  for (int32_t record = 2; KN_ResultWriter_Read_Header(writer, channel, record, header); ++record)
    KN_ResultWriter_Assemble_Cached_Feature(writer, *writer.context->channels.current, header);
  KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYLINE, true, true, false);
  EXPECT_EQ(memory_host::read_shape(writer.feature.shape), line);
  EXPECT_EQ(parentage(), (Tuples{{2, 1, 6}}));
}

TEST_F(FeatureAssemblyTest, RefusesUnreadableRecords) {
  KN_ResultHeader header = next({{0, 10}});
  header.vertices = 3;
  EXPECT_EQ(thrown_code([&] { KN_ResultWriter_Assemble_Feature(writer, header); }),
            KN_STATUS_RESULT_RECORD);
  EXPECT_FALSE(KN_ResultWriter_Read_Header(writer, KN_ResultWriter_Open_Channel(writer, ".poly"), 2,
                                           header));
}

}  // namespace
