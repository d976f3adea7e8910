/*
 * Feeds shapes, with or without parentage, to the converters that turn them into records of an
 * image's line and point tables, and reads the records back word by word. Each part of a line or
 * point of a multipoint becomes a record of its own. Record 1 of a table is a summary completed
 * when the tables are finished, so converted data starts at record 2. A random test at the end
 * checks that parentage stays within the vertices of its record.
 */
#include "host/shape_converters.h"

#include "host/part_index.h"
#include "platform/random.h"
#include "tests/host/image_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

using memory_host::Geometry;
using memory_host::Shape;
using memory_host::Vertex;

// The third word of a record holds the rank from bit 20 up, with flags in the lowest bits.
constexpr int32_t kRank2 = 2 << 20;

class ConverterTest : public ImageTest {
 protected:
  ConverterTest() {
    for (const int32_t kind : {KN_FTYPE_AREA, KN_FTYPE_LINE, KN_FTYPE_POINT})
      KN_ClassImage_Open_Tables(image, graph, kind);
  }

  // These references are bound before the constructor body opens the tables, and since they are no
  // copies they see the opened state.
  KN_ImageTable& lines = image.kind(KN_FTYPE_LINE).geometry;
  KN_ImageTable& points = image.kind(KN_FTYPE_POINT).geometry;

  void convert(const TestFeature& feature, const KN_RecordSource& source) {
    KN_ClassImage_Convert_Arcs(image, lines, feature.shape, feature.parentage, source);
  }
};

TEST_F(ConverterTest, WritesLinesWithZ) {
  const TestFeature line({Geometry::polyline, {{{0, 0, 5}, {0, 0, 6}, {3, 4, 7}}}, true});
  convert(line, {1, 1.5, 2, {}});
  // Three vertices become two, as the second repeats the first in X and Y. Its Z of 6 is kept all
  // the same, in an entry whose number is negative, -1, so there are three Z entries for two
  // vertices.
  EXPECT_EQ(record(lines, 2), Words() << 1 << 2 << (kRank2 | 1) << 0 << 1.5 << 0 << 3 << 0 << 0
                                      << 0. << 0. << 3. << 4.  //
                                      << 1 << 5. << -1 << 6. << 1 << 7.);
  KN_ClassImage_Finish_Tables(image);
  EXPECT_EQ(record(lines, 1),
            Words() << 0. << 0. << 100. << 100. << 5. << DBL_MAX << 7. << -DBL_MAX << -DBL_MAX);

  // The same as a plain line keeps its repeated vertex.
  image.plain_xy = true;
  // Rank 66 is 64 + 2, and only the 2 is left in the record. With plain_xy set the Z values are
  // left out too.
  convert(line, {2, 1.5, 66, {7, 8}});
  EXPECT_EQ(record(lines, 3), Words() << 2 << 3 << kRank2 << 0 << 1.5 << 0 << 0 << 7 << 8  //
                                      << 0. << 0. << 0. << 0. << 3. << 4.);
}

TEST_F(ConverterTest, WritesEveryValueOfMultipoints) {
  image.keeps_boxes = image.widens_extent = true;
  const TestFeature multipoint(
      {Geometry::multipoint, {{{1, 2, 3, 4, 5}, {6, 7, 8, 9, 10}}}, true, true, true});
  KN_ClassImage_Convert_Points(image, points, multipoint.shape, {3, 1, 1, {}});
  // The box, 1, 2, 6, 7, is that of the whole multipoint and is repeated in the record of its
  // single point. It accounts for 8 of the flags in 15, as the plain point in record 4 shows.
  EXPECT_EQ(record(points, 2), Words() << 3 << 1 << (1 << 20 | 15) << 0 << 1. << 0 << 1 << 0 << 0
                                       << 1. << 2. << 6. << 7.  //
                                       << 1. << 2. << 3 << 3. << 4. << 5);
  EXPECT_EQ(record(points, 3).back(), 10);
  const TestFeature point({Geometry::point, {{{50, 60}}}});
  KN_ClassImage_Convert_Points(image, points, point.shape, {4, 1, 0, {}});
  EXPECT_EQ(record(points, 4), Words() << 4 << 1 << 8 << 0 << 1. << 0 << 0 << 0 << 0  //
                                       << 50. << 60. << 50. << 60. << 50. << 60.);
  EXPECT_EQ(image.extent.xmin, 1);
  EXPECT_EQ(image.extent.ymax, 60);
  EXPECT_EQ(image.m.maximum, 9);
}

TEST_F(ConverterTest, GivesEachPartItsParentage) {
  const Shape two_parts{Geometry::polyline, {{{0, 0}, {1, 1}, {2, 2}}, {{5, 5}, {6, 6}}}};
  // After the count come tuples of first vertex, number of segments and a parent. First vertices
  // count from 1 through the whole shape, so 4 is the first vertex of the second part and becomes
  // 1 in that part's record.
  const std::vector<int32_t> tuples{2, 1, 2, 70, 4, 1, 80};
  const TestFeature feature(two_parts, tuples);
  convert(feature, {});
  const std::vector<int32_t> first = record(lines, 2), second = record(lines, 3);
  // Ten words of header, 3 vertices of 4 words and one tuple of 3 make 25; the second part has a
  // vertex less, hence 21.
  EXPECT_EQ(first.size(), 25u);
  EXPECT_EQ(std::vector<int32_t>(first.end() - 3, first.end()), (std::vector<int32_t>{1, 2, 70}));
  EXPECT_EQ(second.size(), 21u);
  EXPECT_EQ(std::vector<int32_t>(second.end() - 3, second.end()), (std::vector<int32_t>{1, 1, 80}));
  EXPECT_EQ(feature.blocks, tuples);

  // The second part has a single segment, so 2 would run past its end, and a negative number is
  // refused as well.
  for (const int32_t segments : {2, -1}) {
    const TestFeature crossing(two_parts, {2, 1, 2, 70, 4, segments, 80});
    EXPECT_EQ(thrown_code([&] { convert(crossing, {}); }), KN_STATUS_PARENTAGE);
  }
}

// Parentage counts vertices of the record, from which repeated ones are missing.
TEST_F(ConverterTest, RenumbersParentageOverRepeatedVertices) {
  const TestFeature feature(
      {Geometry::polyline, {{{0, 0, 1}, {0, 0, 1}, {1, 0, 1}, {1, 0, 1}, {2, 0, 1}}}, true},
      {3, 1, 2, 70, 3, 1, 71, 4, 1, 72});
  convert(feature, {});
  const std::vector<int32_t> words = record(lines, 2);
  EXPECT_EQ(words[1], 3);
  EXPECT_EQ(words[6], 2);
  // Vertices 1 and 2 become 1, 3 and 4 become 2, and 5 becomes 3. Parent 70 shrinks from two
  // segments to one, 71 covered only a segment of no length and vanishes, and 72 now starts at 2.
  EXPECT_EQ(std::vector<int32_t>(words.end() - 6, words.end()),
            (std::vector<int32_t>{1, 1, 70, 2, 1, 72}));
}

TEST_F(ConverterTest, BufferZonesLeaveMarkedPartsOut) {
  TestFeature feature({Geometry::polyline, {{{0, 0}, {1, 1}}, {{5, 5}, {6, 6}}, {{8, 8}, {9, 9}}}},
                      {3, 1, 1, 70, 3, 1, 80, 5, 1, 90});
  // Word 12 is the start of the second part; -2 in place of 2 marks it to be left out. Two parts
  // and the summary make three records, and parent 80 appears in none. The ordinary converter
  // refuses the same start.
  feature.shape[12] = -2;
  KN_ClassImage_Convert_Arcs_Buffer_Zone(image, lines, feature.shape, feature.parentage,
                                         {1, 1, 2, {}}, 0xffff);
  EXPECT_EQ(lines.records, 3);
  // The last argument, 0xffff, fills bits 4 to 19, between the flags and the rank.
  EXPECT_EQ(record(lines, 2)[2], kRank2 | 0xffff0);
  EXPECT_EQ(record(lines, 3).back(), 90);
  EXPECT_EQ(thrown_code([&] { convert(feature, {}); }), KN_STATUS_BOOKKEEPING_MEMORY);
}

TEST_F(ConverterTest, NumbersPartsForRelations) {
  KN_PartIndex index;
  index.numbers_parts = true;
  // The second part is shorter than twice the tolerance of 0.5 times the root of 2.
  const TestFeature line(
      {Geometry::polyline, {{{0, 0, 1}, {9, 0, 1}}, {{5, 5, 1}, {5, 6, 2}, {6, 6, 3}}}, true},
      {1, 3, 2, 70});
  const std::vector<int32_t> words = line.words;
  KN_ClassImage_Convert_Line_Parts(image, line.shape, line.parentage, {4, 1, 0, {}}, index);
  EXPECT_EQ(line.words, words);
  EXPECT_EQ(record(lines, 2)[0], 1);
  // The short part becomes a point at (5.5, 5.5), halfway between its ends, and keeps all three Z
  // values. The record carries part number 2, while its Z entries carry 4, the number from the
  // source.
  EXPECT_EQ(record(points, 2), Words() << 2 << 1 << 1 << 0 << 1. << 0 << 3 << 0 << 0 << 5.5 << 5.5
                                       << 4 << 1. << -4 << 2. << -4 << 3.);
  EXPECT_EQ(index.point_sources, std::vector<int32_t>{2});

  const TestFeature multipoint({Geometry::multipoint, {{{1, 2}, {3, 4}}}});
  KN_ClassImage_Convert_Point_Parts(image, multipoint.shape, {5, 1, 0, {}}, index);
  // Part numbers run on across features: the line took 1 and 2, so the multipoint's points get 3
  // and 4.
  EXPECT_EQ(record(points, 4)[0], 4);
  EXPECT_EQ(index.part_owners, (std::vector<int32_t>{4, 4, 5, 5}));
  EXPECT_EQ(index.part_counts, (std::vector<int32_t>{2, 2}));
}

TEST_F(ConverterTest, RefusesWhatItCannotConvert) {
  TestFeature curved(
      {Geometry::polyline, {{{0, 0, 0, 0, 1}, {1, 1, 0, 0, 2}}}, false, false, true});
  curved.shape[0] |= KN_SHAPE_HAS_CURVES;  // the first identifier now counts the curves
  EXPECT_EQ(thrown_code([&] { convert(curved, {}); }), KN_STATUS_SHAPE_CURVES);
  const TestFeature point({Geometry::point, {{{0, 0}}}});
  EXPECT_EQ(thrown_code([&] { convert(point, {}); }), KN_STATUS_SHAPE_TYPE);
  const TestFeature empty({Geometry::polygon, {}});
  convert(empty, {});
  // An empty polygon is no error; it adds nothing to the summary record.
  EXPECT_EQ(lines.records, 1);
}

// Whatever part starts and parentage say, a shape is refused or becomes sound records.
TEST_F(ConverterTest, ChecksRandomPartsAndParentage) {
  RandomGenerator random;
  const auto below = [&](int32_t limit) { return static_cast<int32_t>(random.next() % limit); };
  int converted = 0;
  for (int round = 0; round < 3000; ++round) {
    std::vector<Vertex> vertices(6);
    // With X only 0 or 1 and Y fixed, many neighbours coincide, so vertices are often dropped and
    // parentage has to be renumbered.
    for (Vertex& vertex : vertices) vertex = {double(below(2)), 0, 1};
    TestFeature feature({Geometry::polyline, {vertices, {}, {}}, round % 2 == 0},
                        {below(5) - 1, 1 + below(2), below(4), 1, 2 + below(3), below(4), 2,
                         below(8) - 1, below(5) - 1, 3});
    // Overwrites the starts of the second and third part with -1 to 7, for 6 vertices, so some are
    // negative, descending or too large.
    for (int part = 1; part < 3; ++part) feature.shape[11 + part] = below(9) - 1;
    feature.blocks[0] = std::min(feature.blocks[0], 3);
    // Read anew each round, so records left by earlier rounds do not matter.
    const int32_t before = lines.records;
    if (thrown_code([&] { convert(feature, {}); })) continue;
    ++converted;
    ASSERT_EQ(lines.records, before + 3);
    for (int32_t number = before + 1; number <= lines.records; ++number) {
      const std::vector<int32_t> words = record(lines, number);
      // Tuples are the last words of a record and word 6 is their number, so they are found by
      // counting back from the end.
      const int32_t* tuple = words.data() + words.size() - 3 * words[6];
      for (int32_t i = 0; i < words[6]; ++i, tuple += 3)
        ASSERT_TRUE(tuple[0] >= 1 && tuple[1] >= 0 && tuple[0] + tuple[1] <= words[1]);
    }
  }
  // Guards against a converter that refuses everything, with which the checks above would never
  // run.
  EXPECT_GT(converted, 100);
}

}  // namespace
