/*
 * Checks how a shape stored as a flat run of 32-bit words is understood: where each block of
 * values lies for a given type and counts, which type words are accepted, which damaged headers
 * are refused and what is measured from a sound shape. The refusal cases change one word of a
 * valid shape at a time and look at the code thrown.
 */
#include "host/shape_buffer.h"

#include "tests/host/image_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

using memory_host::Geometry;
using memory_host::Shape;

// Offsets count words from the start, and 0 means no such block, since word 0 is the type. Type 13
// with 2 parts and 5 points takes 1 type word, 8 for the box, 2 counts, 2 starts and 20 for X and
// Y, 33 in all. A range of 4 words puts z at 37, 10 words of Z and another range put m at 51, and
// the end is 61.
struct LayoutCase {
  uint32_t type;
  int32_t parts, points;
  int64_t z, m, curve_count, ids, words;
};

// Worked out by hand from the word tables of glenvor/shapes.h.
constexpr LayoutCase kLayouts[] = {
    {1, 0, 1, 0, 0, 0, 0, 5},
    {11, 0, 1, 5, 7, 0, 0, 9},
    {21, 0, 1, 0, 5, 0, 0, 7},
    {0x90000034, 0, 1, 5, 0, 0, 7, 8},
    {8, 0, 3, 0, 0, 0, 0, 22},
    {18, 0, 3, 26, 36, 0, 0, 42},
    {5, 1, 5, 0, 0, 0, 0, 32},
    {13, 2, 5, 37, 51, 0, 0, 61},
    {50, 1, 2, 0, 0, 20, 0, 21},         // no flag at all: a curve count
    {0x04000032, 1, 2, 0, 0, 0, 0, 20},  // another modifier: none
    {0x80000033, 1, 5, 36, 0, 46, 0, 47},
    {0x90000033, 1, 5, 36, 0, 0, 46, 51},
    {0xd0000033, 1, 5, 36, 50, 0, 60, 65},
    {0xb0000033, 1, 5, 36, 0, 46, 47, 52},
};

TEST(ShapeBuffer, LaysOutEveryKind) {
  for (const LayoutCase& expected : kLayouts) {
    SCOPED_TRACE(expected.type);
    const KN_ShapeLayout layout = KN_Shape_Layout(expected.type, expected.parts, expected.points);
    EXPECT_EQ(layout.z, expected.z);
    EXPECT_EQ(layout.m, expected.m);
    EXPECT_EQ(layout.curve_count, expected.curve_count);
    EXPECT_EQ(layout.ids, expected.ids);
    EXPECT_EQ(layout.words, expected.words);
  }
}

TEST(ShapeBuffer, KnowsTypesByWordOrLowByte) {
  int32_t kind = 0;
  // 0x80000003 is refused although a plain 3 passes, so high bits are not simply ignored for every
  // low byte.
  for (const uint32_t type : {0u, 2u, 4u, 12u, 29u, 31u, 49u, 54u, 0x80000003u, 0xffffffffu})
    EXPECT_EQ(KN_Shape_Get_Basic_Type(type, kind).code, KN_STATUS_SHAPE_TYPE) << type;
  EXPECT_TRUE(KN_Shape_Get_Basic_Type(0xf0ab0035, kind).ok());
  EXPECT_EQ(kind, KN_SHAPE_MULTIPOINT);
}

TEST(ShapeBuffer, RefusesMalformedShapes) {
  const Shape two_parts{Geometry::polyline, {{{0, 0}, {1, 1}}, {{2, 2}, {3, 3}}}};
  // Damages a fresh copy on each call, so cases do not add up; 0 means nothing was thrown. Words 9
  // and 10 count parts and points, here 2 and 4, and words 11 and 12 are the part starts, here 0
  // and 2.
  const auto read = [&](int word, int32_t value, KN_PartStarts starts = KN_PartStarts::plain) {
    std::vector<int32_t> words = memory_host::write_shape(two_parts);
    words[word] = value;
    return thrown_code([&] { KN_Shape_Read_Layout(words.data(), starts); });
  };
  EXPECT_EQ(read(0, 3), 0);
  EXPECT_EQ(read(0, 4), KN_STATUS_SHAPE_TYPE);
  EXPECT_EQ(read(9, -1), KN_STATUS_BOOKKEEPING_MEMORY);  // parts
  EXPECT_EQ(read(9, 1 << 30), KN_STATUS_BOOKKEEPING_MEMORY);
  EXPECT_EQ(read(10, -4), KN_STATUS_BOOKKEEPING_MEMORY);  // points
  EXPECT_EQ(read(10, 1 << 28), KN_STATUS_BOOKKEEPING_MEMORY);
  EXPECT_EQ(read(10, 1), KN_STATUS_BOOKKEEPING_MEMORY);  // the second part starts at 2
  EXPECT_EQ(read(11, 3), KN_STATUS_BOOKKEEPING_MEMORY);  // starts descend
  EXPECT_EQ(read(12, 5), KN_STATUS_BOOKKEEPING_MEMORY);
  EXPECT_EQ(read(12, -2), KN_STATUS_BOOKKEEPING_MEMORY);
  EXPECT_EQ(read(12, -2, KN_PartStarts::marked), 0);
  // A mark shows as a negative start, but INT32_MIN has no positive counterpart in 32 bits, so it
  // is refused even here.
  EXPECT_EQ(read(12, INT32_MIN, KN_PartStarts::marked), KN_STATUS_BOOKKEEPING_MEMORY);
  EXPECT_EQ(thrown_code([] { KN_Shape_Read_Layout(nullptr); }), KN_STATUS_NO_SHAPE);
}

TEST(ShapeBuffer, MeasuresShapes) {
  const std::vector<int32_t> point = memory_host::write_shape({Geometry::point, {{{3, 4}}}});
  const std::vector<int32_t> line = memory_host::write_shape(
      {Geometry::polyline, {{{0, 0}, {1, 1}, {2, 5}}, {{2, 2}, {3, 3}, {4, 4}}}});
  int32_t segments = 0;
  EXPECT_TRUE(KN_Shape_Count_Segments(line.data(), segments).ok());
  // Two parts of 3 points have 6 - 2 = 4 segments; a lone point counts as 1.
  EXPECT_EQ(segments, 4);
  EXPECT_TRUE(KN_Shape_Count_Segments(point.data(), segments).ok());
  EXPECT_EQ(segments, 1);
  EXPECT_EQ(KN_Shape_Segments(KN_Shape_Read_Layout(line.data())), 4);
  EXPECT_EQ(KN_Shape_Get_Envelope(point.data()).xmin, DBL_MAX);

  EXPECT_FALSE(KN_Shape_Outside_Mbr(line.data(), {0, 0, 4, 5}));
  // Outside means sticking out anywhere, not lying apart: the line reaches y = 5, so a top of 4.9
  // is enough, while touching the border is not.
  EXPECT_TRUE(KN_Shape_Outside_Mbr(line.data(), {0, 0, 4, 4.9}));
  EXPECT_FALSE(KN_Shape_Outside_Mbr(point.data(), {3, 0, 9, 4}));
  EXPECT_TRUE(KN_Shape_Outside_Mbr(point.data(), {3.1, 0, 9, 4}));
}

}  // namespace
