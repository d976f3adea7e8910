#include "request/shape_changed.h"

#include "tests/request/writer_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

using memory_host::Geometry;
using memory_host::Shape;

class ShapeChangedTest : public RecordWriterTest {
 protected:
  ShapeChangedTest() {
    cls.graph = &graph;
    cls.name.type = 3;  // lines
    open({KN_FTYPE_LINE});
  }

  int32_t load(const Shape& shape, std::vector<int32_t> tuples = {}) {
    TestFeature feature(shape, std::move(tuples));
    feature.id = ++last_id;
    return KN_ClassImage_Add_Feature(image, {1, KN_FTYPE_LINE, 1, 1}, feature);
  }
  void make(const Result& result, bool has_z = false) {
    KN_ResultWriter_Release_Feature(writer);
    KN_ResultWriter_Assemble_Feature(writer, next(result));
    KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYLINE, has_z, false, false);
    KN_ResultWriter_Copy_Segment_Parentage(writer);
  }
  bool changed(int32_t number, bool compares_parentage = true) {
    return KN_ResultWriter_Shape_Changed(writer, cls, number, image, compares_parentage);
  }

  KN_Class cls{};
  int64_t last_id = 0;
};

TEST_F(ShapeChangedTest, ComparesOnTheGridOfTheRun) {
  load({Geometry::polyline, {{{1, 1}, {2, 2}}}});
  const int32_t line =
      load({Geometry::polyline, {{{100.04, 100}, {101, 99.96}}, {{102, 100}, {103, 100}}}});
  make({{0, 10, kNone, 20, 30}});
  EXPECT_FALSE(changed(line));
  EXPECT_FALSE(changed(-line));  // a result that runs against its source
  EXPECT_TRUE(changed(line - 1));
  EXPECT_EQ(thrown_code([&] { changed(line + 1); }), KN_STATUS_NO_SUCH_FEATURE);
  make({{0, 11, kNone, 20, 30}});
  EXPECT_TRUE(changed(line));
}

TEST_F(ShapeChangedTest, ComparesZWithoutRepeatedVertices) {
  const int32_t line =
      load({Geometry::polyline, {{{100, 100, 4.9}, {100, 100, 6}, {101, 100, kMissing}}}, true});
  make({{0, 10}, Z, {{5, 5}, {5, kNone}}}, true);
  EXPECT_FALSE(changed(line));
  make({{0, 10}, Z, {{5, 6}, {5, kNone}}}, true);
  EXPECT_TRUE(changed(line));
  make({{0, 10}});
  EXPECT_TRUE(changed(line));
}

TEST_F(ShapeChangedTest, ComparesParentageOfFeaturesThatHadOne) {
  const Shape shape{Geometry::polyline, {{{100, 100}, {101, 100}, {102, 100}}}};
  const int32_t line = load(shape, {2, 1, 1, 7, 2, 1, 8});
  const int32_t plain = load(shape);
  const std::vector<int64_t> same{0, 10, 20};
  make({same, 0, {}, {{1, 1, 7}, {2, 1, 8}}});
  EXPECT_FALSE(changed(line));
  EXPECT_FALSE(changed(plain));
  for (const Tuples& other : {Tuples{}, Tuples{{1, 2, 7}}, Tuples{{1, 1, 7}, {2, 1, 9}}}) {
    make({same, 0, {}, other});
    EXPECT_TRUE(changed(line));
    EXPECT_FALSE(changed(line, false));
  }
}

}  // namespace
