/*
 * Checks the verdicts on how heavily the features of one class, or of two, overlap. Each test
 * fills host classes with varied boxes and copies of one square, opens the graph only after that,
 * and compares the verdicts with expected numbers.
 */
#include "tiling/input_statistics.h"

#include "tests/writers/writer_fixture.h"

namespace {

class InputStatisticsTest : public HostSession {
 protected:
  // Small boxes that differ widely in size, width and shape, then copies of one square.
  Class& fill(int varied, int copies, int varied_after = 0) {
    Class& cls = host.add_class(std::to_string(++classes), 1);
    const auto add_varied = [&](int count) {
      // Boxes stand 2 apart, forty to a row, so those of one call do not overlap. Even 1200 of
      // them end below y 60, clear of the copies at 90.
      for (int i = 0; i < count; ++i) {
        const double x = i % 40 * 2, y = i / 40 * 2;
        add(cls, "", Geometry::polygon, {box(x, y, x + (i % 2 ? 1 : 0.01), y + (i % 3 ? 1 : 0.1))});
      }
    };
    add_varied(varied);
    for (int i = 0; i < copies; ++i) add(cls, "", Geometry::polygon, {box(90, 90, 91, 91)});
    add_varied(varied_after);
    return cls;
  }

  int classes = 0;
};

TEST_F(InputStatisticsTest, VerdictsOnOneClass) {
  // The cases stand on both sides of a limit: 499, 500 and 501 copies, or 100 and 101 that another
  // box follows. The two tests may differ on the same class.
  const struct {
    const char* what;
    Class& cls;
    int sampled, whole;
  } cases[] = {{"none", fill(0, 0), 4, 4},
               {"499 equal", fill(0, 499), 1, 1},
               {"500 equal", fill(0, 500), 3, 1},
               {"501 equal", fill(0, 501), 3, 3},
               {"600 varied", fill(600, 0), 1, 1},
               {"400 varied, 101 equal", fill(400, 101), 1, 1},
               {"101 equal between varied", fill(400, 101, 1), 1, 5},
               {"100 equal between varied", fill(400, 100, 1), 1, 1}};
  open_graph();
  for (const auto& expected : cases) {
    KN_Class& cls = *open_class(expected.cls);
    EXPECT_EQ(KN_Input_Stats_Overlap_Test_PRL(cls, nullptr), expected.sampled) << expected.what;
    EXPECT_EQ(KN_Input_Stats_Overlap_Test_SEQ(cls, nullptr), expected.whole) << expected.what;
  }
}

TEST_F(InputStatisticsTest, VerdictsOnBothClasses) {
  Class &many = fill(0, 1500), &few = fill(0, 300), &one = fill(0, 1), &varied = fill(1200, 0),
        &none = fill(0, 0), &flat = fill(0, 0), &one_flat = fill(0, 300);
  // A box without height. It is all that flat holds, while one_flat has 300 squares before it.
  for (Class* cls : {&flat, &one_flat}) add(*cls, "", Geometry::polygon, {box(1, 1, 5, 1)});
  const std::tuple<Class&, Class&, int> cases[] = {
      {many, none, 3},  {few, many, 3},   {few, varied, 2}, {varied, few, 2},
      {one, varied, 1}, {few, none, 325}, {flat, one, 325}, {one_flat, varied, 2}};
  open_graph();
  for (const auto& [input, overlay, expected] : cases) {
    int verdict = 0;
    // A throw leaves the verdict at 0, so the sum is then the status code, and one number can
    // state either outcome.
    const KN_Status status = thrown([&] {
      verdict =
          KN_Input_Stats_Heavy_Overlap_Test(*open_class(input), *open_class(overlay), nullptr);
    });
    EXPECT_EQ(verdict + status.code, expected);
  }
  // The squares lie at 90, outside this box.
  const KN_Mbr elsewhere{0, 0, 50, 50};
  EXPECT_EQ(KN_Input_Stats_Overlap_Test_PRL(*open_class(many), &elsewhere), KN_OVERLAP_NO_INPUT);
}

}  // namespace
