#include "tests/operations/operation_fixture.h"

namespace {

class GenerateTest : public OperationTest {
 protected:
  Class& fields = host.add_class("fields", KN_CLASS_AREAS);
  Class& lines = host.add_class("lines", KN_CLASS_LINES);
  Class& points = host.add_class("points", KN_CLASS_POINTS, true);
};

TEST_F(GenerateTest, FillsTheGraphsExtentTheSameWayEveryTime) {
  add(fields, "A", Geometry::polygon, {box(0, 0, 1, 1)});
  start();
  static std::vector<int32_t> steps;
  steps.clear();
  KN_Engine_Register_CB_Process_Steps_Completed(context, [](void*, int32_t done, int32_t total) {
    steps.insert(steps.end(), {done, total});
    return KN_OK;
  });
  const KN_Mbr corner{0, 0, 2, 2};
  constexpr int32_t kCount = 30;
  for (const KN_Mbr* area : {&corner, static_cast<const KN_Mbr*>(nullptr)}) {
    ASSERT_EQ(KN_Generate_Lines(area, kCount, 40, open_class(fields), open_class(lines)), KN_OK);
    ASSERT_EQ(KN_Generate_Points(area, kCount, open_class(fields), open_class(points)), KN_OK);
    EXPECT_EQ(std::exchange(steps, {}), (std::vector{1, 16, 2, 16, 1, 16, 2, 16}));
  }

  for (const Class* cls : {&lines, &points}) {
    ASSERT_EQ(std::ssize(cls->features), 2 * kCount);
    double farthest = 0;
    for (int64_t id = 1; id <= kCount; ++id) {
      const Feature& feature = cls->features.at(id);
      EXPECT_EQ(feature.shape, cls->features.at(id + kCount).shape);
      EXPECT_TRUE(feature.rows.empty());
      const memory_host::Shape shape = memory_host::read_shape(feature.shape.data());
      EXPECT_EQ(shape.has_z, cls->has_z);
      EXPECT_GE(shape.parts[0].size(), cls == &lines ? 11u : 1u);
      for (const auto& at : shape.parts[0]) farthest = std::max({farthest, at.x, at.y});
    }
    EXPECT_TRUE(farthest > 80 && farthest <= 100) << farthest;
  }
}

TEST_F(GenerateTest, NeedsNoAreasButClassesOfTheRightKinds) {
  start();
  EXPECT_EQ(KN_Generate_Lines(nullptr, -1, 40, open_class(fields), open_class(lines)), KN_OK);
  EXPECT_EQ(KN_Generate_Points(nullptr, 2, open_class(fields), open_class(points)), KN_OK);
  EXPECT_EQ(news(), "?+?+");
  EXPECT_EQ(KN_Generate_Lines(nullptr, 1, 40, open_class(fields), open_class(points)).code, 61);
  EXPECT_EQ(KN_Generate_Points(nullptr, 1, open_class(fields), open_class(lines)).code, 59);
  EXPECT_EQ(KN_Generate_Points(nullptr, 1, open_class(lines), open_class(points)).code, 46);
  EXPECT_EQ(news(), "xxx");
}

}  // namespace
