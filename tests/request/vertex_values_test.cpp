// Which of its sources gives a vertex its Z, M and identifier.

#include "request/vertex_values.h"

#include "tests/request/writer_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

class VertexValuesTest : public RecordWriterTest {
 protected:
  // Two layers of areas. In the first, feature 5 ranks 2 and is flat at 12.5; in the second,
  // features 7 and 8 rank 5.
  VertexValuesTest() {
    classes[0].rank = 2;
    classes[1].rank = 5;
    graph.classes = list;
    open({KN_FTYPE_AREA});
    for (int32_t number = 1; number <= 8; ++number) {
      KN_IdMap_Add_Record(image.kind(KN_FTYPE_AREA).ids, 1);
      KN_IdMap_Add_Record(second.kind(KN_FTYPE_AREA).ids, 2);
    }
    KN_IdPointMap_Add_X(image.values, 5, 12.5);
    OverlayControlData& control = request.control;
    control.LayerCount = 2;
    control.LayerType[0] = control.LayerType[1] = 3;
    control.LayerImage[0] = &image;
    control.LayerImage[1] = &second;
  }

  KN_ClassName classes[2] = {};
  KN_ClassName* list[3] = {&classes[0], &classes[1], nullptr};

  static constexpr int32_t a = key_of(1, 5), b = key_of(2, 7), c = key_of(2, 8);

  // At the first vertex meet all three, at the second is only the feature's own source, at the
  // third only another.
  const Result mixed{
      {0, 10, 20},
      Z | M | IDS,
      {{a, 10, 1, 3}, {-b, 20, 4, 9}, {-c, 60, kNone, 0}, {a, kNone, 7, 0}, {b, 30, kNone, 4}}};
};

TEST_F(VertexValuesTest, FollowTheMethods) {
  constexpr double no = kMissing;
  const struct {
    int32_t method;
    Doubles z, m;
    Ints ids;
  } cases[] = {
      {0, {40, no, 30}, {4, 7, no}, {9, 0, 4}},
      {KN_ADJUST_RANKED_MEAN, {40, no, 30}, {4, 7, no}, {9, 0, 4}},
      {KN_ADJUST_MINIMUM, {10, no, 30}, {1, 7, no}, {3, 0, 4}},
      {KN_ADJUST_MAXIMUM, {60, no, 30}, {4, 7, no}, {9, 0, 4}},
      {KN_ADJUST_MEAN, {30, no, 30}, {4, 7, no}, {9, 0, 4}},
      {KN_ADJUST_SOURCE, {10, 12.5, 12.5}, {1, 7, no}, {3, 0, 0}},
      {KN_ADJUST_NONE, {30, no, 30}, {no, no, no}, {0, 0, 0}},
      {KN_ADJUST_OTHERS, {60, no, 30}, {4, 7, no}, {9, 0, 4}},
      {KN_ADJUST_DEFAULT, {30, no, 30}, {4, 7, no}, {9, 0, 4}},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.method);
    writer.methods = {expected.method, expected.method, expected.method};
    KN_ResultWriter_Reset_Feature(writer);
    KN_ResultWriter_Assemble_Feature(writer, next(mixed), false, {1, 5});
    EXPECT_EQ(items(writer.assembly.z), expected.z);
    EXPECT_EQ(items(writer.assembly.m), expected.m);
    EXPECT_EQ(items(writer.assembly.ids), expected.ids);
  }
}

TEST_F(VertexValuesTest, SpreadWithZOnly) {
  constexpr double no = kMissing;
  const struct {
    KN_VertexMethods methods;
    Doubles xs, z, m;
    Ints ids;
  } cases[] = {
      // Every entry keeps what it has.
      {{8, 8, 8},
       {100, 100, 100, 101, 102},
       {10, 20, 60, no, 30},
       {1, 4, no, 7, no},
       {3, 9, 0, 0, 4}},
      // What is chosen for a vertex counts for all its copies.
      {{8, 5, 3},
       {100, 100, 100, 101, 102},
       {10, 20, 60, no, 30},
       {1, 1, 1, 7, no},
       {9, 9, 9, 0, 4}},
      // Without spread vertices the source's own values count.
      {{9, 8, 8}, {100, 101, 102}, {30, no, 30}, {1, 7, no}, {3, 0, 0}},
  };
  for (const auto& expected : cases) {
    writer.methods = expected.methods;
    KN_ResultWriter_Reset_Feature(writer);
    KN_ResultWriter_Assemble_Feature(writer, next(mixed), false, {1, 5});
    EXPECT_EQ(xs(), expected.xs);
    EXPECT_EQ(items(writer.assembly.z), expected.z);
    EXPECT_EQ(items(writer.assembly.m), expected.m);
    EXPECT_EQ(items(writer.assembly.ids), expected.ids);
  }
}

TEST_F(VertexValuesTest, PreferTheirSourceInAnyLayer) {
  const Result met{{0, 10}, Z | IDS, {{a, 1, 0, 3}, {-a, 2, 0, 4}, {key_of(2, 5), 9, 0, 6}}};
  writer.methods = {5, 5, 5};
  KN_ResultWriter_Assemble_Feature(writer, next(met), false, {0, 5});
  EXPECT_EQ(items(writer.assembly.z), (Doubles{1, 9}));
  EXPECT_EQ(items(writer.assembly.ids), (Ints{4, 6}));  // of identifiers the last one counts
}

TEST_F(VertexValuesTest, RefuseRecordsThatDoNotFitTheRun) {
  const auto refused = [&](const Result& result) {
    return thrown_code([&] { KN_ResultWriter_Assemble_Feature(writer, next(result)); });
  };
  EXPECT_EQ(refused({{0}, Z, {{-a, 1}}}), KN_STATUS_FIRST_SOURCE);
  EXPECT_EQ(refused({{0}, Z, {{a, 1}, {a, 1}}}), KN_STATUS_VERTEX_Z);
  EXPECT_EQ(refused({{0, 10}, M, {{a, 0, 1}}}), KN_STATUS_VERTEX_M);
  EXPECT_EQ(refused({{0, 10}, IDS, {{a, 0, 0, 1}}}), KN_STATUS_VERTEX_IDS);

  const auto rank = [&](KN_SourceFeature source) {
    return thrown_code([&] { KN_ResultWriter_Get_Source_Rank(writer, source); });
  };
  EXPECT_EQ(rank({32, 1}), 0);  // outside all features
  EXPECT_EQ(rank({3, 1}), KN_STATUS_SOURCE_LAYER);
  EXPECT_EQ(rank({1, 9}), KN_STATUS_UNRANKED_SOURCE);
  classes[0].rank = 64;
  EXPECT_EQ(rank({1, 5}), KN_STATUS_STORED_RANK);
  request.control.LayerType[0] = 4;
  EXPECT_EQ(rank({1, 5}), KN_STATUS_SOURCE_LAYER_TYPE);
}

}  // namespace
