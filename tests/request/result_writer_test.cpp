/*
 * Feeds hand-made result records to the writer and checks what it builds for the current feature:
 * the shape buffer, the parentage and the attribute rows. Assembling gathers geometry, the make
 * and copy calls derive their buffers from it, and releasing gives the memory back. The last tests
 * cover what a writer takes from its context and how it lives on a memory cache of fixed size.
 */
#include "request/result_writer.h"

#include "glenvor/shapes.h"
#include "tests/request/writer_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

class ResultWriterTest : public RecordWriterTest {};

TEST_F(ResultWriterTest, MakesShapesWordForWord) {
  const Result ring{{0, 10, 20, 10, 0},
                    Z | IDS,
                    {{5, 5, 0, 1}, {5, kNone, 0, 2}, {5, 7, 0, 3}, {5, 5, 0, 4}, {5, 5, 0, 5}}};
  KN_ResultWriter_Assemble_Feature(writer, next(ring));
  KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYGON, true, false, false);
  Words expected;
  // Type word, box, one part, five points, start of the part. Grid x 20 becomes 102, as ten grid
  // steps are one unit and the origin is 100.
  expected << static_cast<int32_t>(0x80000033) << 100. << 100. << 102. << 100. << 1 << 5 << 0;
  for (const double x : {100, 101, 102, 101, 100}) expected << x << 100.;
  // The range 5 to 7 comes before the values and passes over the vertex that has no Z.
  expected << 5. << 7. << 5. << kMissing << 7. << 5. << 5. << 0;
  const auto words = [&] {
    const int32_t* shape = writer.feature.shape;
    return std::vector<int32_t>(shape, shape + memory_host::shape_words(shape));
  };
  EXPECT_EQ(words(), expected);

  KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYGON, true, false, true);
  expected[0] = static_cast<int32_t>(0x90000033);
  // The vertex ids take the place of the closing zero word.
  expected.pop_back();
  expected << 1 << 2 << 3 << 4 << 5;
  EXPECT_EQ(words(), expected);

  KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POINT, true, true, false);
  // A point takes the first vertex; its M was asked for but is not in the record, so it is written
  // as missing.
  EXPECT_EQ(words(), Words() << static_cast<int32_t>(0xc0000034) << 100. << 100. << 5. << kMissing);
}

TEST_F(ResultWriterTest, MakesShapesWithoutPoints) {
  KN_ResultWriter_Make_Shape(writer, KN_SHAPE_MULTIPOINT, false, true, false);
  // One type word, eight for the box, one for the count and four for the M range make 14. The box
  // is inverted, with its minimum above its maximum, because no point has widened it.
  const std::vector<int32_t> words(writer.feature.shape, writer.feature.shape + 14);
  EXPECT_EQ(words, Words() << 0x40000035 << DBL_MAX << DBL_MAX << -DBL_MAX << -DBL_MAX << 0
                           << kMissing << kMissing);
  EXPECT_EQ(
      thrown_code([&] { KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POINT, false, false, false); }),
      KN_STATUS_RESULT_RECORD);
}

TEST_F(ResultWriterTest, CopiesParentageForTheFeature) {
  KN_ResultWriter_Copy_Segment_Parentage(writer);
  EXPECT_EQ(writer.feature.parentage, nullptr);

  KN_ResultWriter_Assemble_Feature(writer, next({{0, 10, 20}, 0, {}, {{1, 1, 7}, {2, 1, 8}}}));
  KN_ResultWriter_Copy_Segment_Parentage(writer);
  // The number of entries, then three words for each: first segment, number of segments and
  // parent.
  const Ints expected{2, 1, 1, 7, 2, 1, 8};
  EXPECT_EQ(Ints(writer.feature.parentage, writer.feature.parentage + 7), expected);

  KN_ResultWriter_Release_Feature(writer);
  EXPECT_EQ(writer.feature.parentage, nullptr);
}

// Both ways of keeping attributes; the second identifier of the source comes with them.
TEST_F(ResultWriterTest, LoadsAttributesFromRowsAndTables) {
  open({KN_FTYPE_AREA});
  KN_ClassImage_Open_Attribute_Channel(image, true);
  char name[] = "n";
  KN_Attribute values[2] = {{name, KN_ATTRIBUTE_INT32, 4, {.int32 = 11}},
                            {name, KN_ATTRIBUTE_INT32, 4, {.int32 = 12}}};
  KN_Attribute* entries[2][2] = {{&values[0], nullptr}, {&values[1], nullptr}};
  KN_AttributeRow rows[2] = {{1, entries[0]}, {1, entries[1]}};
  KN_AttributeRow* list[] = {&rows[0], &rows[1], nullptr};
  TestFeature feature({memory_host::Geometry::polygon, {{{0, 0}, {0, 1}, {1, 1}, {0, 0}}}});
  feature.rows = list;
  feature.second_id = 42;
  KN_ClassImage_Write_Packed_Attributes(image, feature, KN_FTYPE_AREA, 1);
  KN_ClassImage_Add_Attribute_Rows(image, feature, 2);

  const auto loaded = [&] {
    Ints found;
    for (KN_AttributeRow** row = writer.feature.rows; *row; ++row)
      found.push_back((*row)->attributes[0]->value.int32);
    KN_ResultWriter_Release_Feature(writer);
    return found;
  };
  KN_ResultWriter_Load_Attribute_Rows(writer, KN_FTYPE_AREA, 1, KN_KeptAttributes::first_row);
  // Has to be checked before loaded(), which releases the feature.
  EXPECT_EQ(writer.feature.second_id, 42);
  EXPECT_EQ(loaded(), (Ints{11}));
  KN_ResultWriter_Load_Attribute_Rows(writer, KN_FTYPE_AREA, 2, KN_KeptAttributes::all_rows);
  EXPECT_EQ(loaded(), (Ints{11, 12}));
  KN_ResultWriter_Load_Attribute_Rows(writer, KN_FTYPE_AREA, 3, KN_KeptAttributes::all_rows);
  // The loop in loaded() follows the list up to its null, so a record without rows must still
  // yield a list, not a null pointer.
  EXPECT_EQ(loaded(), Ints{});
}

TEST_F(ResultWriterTest, TakesModelAndLimitsFromTheContext) {
  EXPECT_EQ(writer.upper_segments, 3'000'000);
  context.output.lower_segments = 500;
  // With no usable model in the context the writer derives one from the graph and stores it back.
  // Origin -400 and scale 1000 turn grid 1000 into -400 + 1 = -399.
  context.model = {};
  context.model.xy.scale = -1;
  open({KN_FTYPE_AREA});
  graph.params.x_origin = -400;
  const KN_ResultWriter first(&image, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(first.upper_segments, 3'000'000);
  EXPECT_EQ(first.lower_segments, 500);
  EXPECT_EQ(ov_coord_x_from_grid(first.model, 1000), -399);
  EXPECT_EQ(context.model.xy.scale, 1000);
}

// Large geometry comes from the cache and leaves it empty after every feature.
TEST_F(ResultWriterTest, KeepsLargeFeaturesInAMemoryCache) {
  constexpr int32_t all = 10'000'000;  // words
  KN_MemoryCache* cache = KN_MemoryCache_Create(4 * all, all);
  {
    // The inner block destroys this writer before the cache it allocates from is deleted.
    KN_ResultWriter pooled(&image, nullptr, nullptr, nullptr, &request);
    pooled.memory_cache = cache;
    const Result large{std::vector<int64_t>(50'000, 7), 0, {}, {{1, 49'999, 3}}};
    for (int32_t i = 0; i < 3; ++i) KN_ResultWriter_Assemble_Feature(pooled, next(large));
    KN_ResultWriter_Make_Shape(pooled, KN_SHAPE_POLYLINE, false, false, false);
    KN_ResultWriter_Copy_Segment_Parentage(pooled);
    // Word 10 follows the type, the box and the number of parts. The three records of 50,000
    // vertices were joined into one feature, not replaced by each other.
    EXPECT_EQ(pooled.feature.shape[10], 150'000);
    // Asking for the whole cache works as a probe: it fails while the feature holds a piece and
    // succeeds after the release.
    EXPECT_EQ(KN_MemoryCache_Alloc(*cache, all, 0), nullptr);

    KN_ResultWriter_Release_Feature(pooled);
    int32_t* whole = KN_MemoryCache_Alloc(*cache, all, 0);
    ASSERT_NE(whole, nullptr);
    EXPECT_EQ(thrown_code([&] { KN_ResultWriter_Assemble_Feature(pooled, next(large)); }),
              KN_STATUS_POOL_ALLOC);
    KN_MemoryCache_Free(*cache, whole);

    const int32_t third = KN_MemoryCache_Third(*cache) / 16;  // vertices that fill it
    // At 16 bytes for x and y, this many vertices leave no room for the words before them. Five
    // fewer free 80 bytes, which is enough until Z adds eight bytes a vertex. A count below the
    // fourth argument is not held against the pool, nor is a writer that has no cache.
    EXPECT_TRUE(KN_ResultWriter_Shape_Exceeds_Pool(pooled, third, 1, 1000, false, false));
    EXPECT_FALSE(KN_ResultWriter_Shape_Exceeds_Pool(pooled, third - 5, 1, 1000, false, false));
    EXPECT_TRUE(KN_ResultWriter_Shape_Exceeds_Pool(pooled, third - 5, 1, 1000, true, false));
    EXPECT_FALSE(KN_ResultWriter_Shape_Exceeds_Pool(pooled, third, 1, third + 1, true, true));
    EXPECT_FALSE(KN_ResultWriter_Shape_Exceeds_Pool(writer, third, 1, 1000, true, true));
  }
  KN_MemoryCache_Delete(cache);
}

}  // namespace
