/*
 * Checks which verdict the engine gives on a shape and what it leaves in the caller's variables.
 * Shapes are written as arrays of 32-bit words, altered where a fault is wanted, and handed both
 * to the plain validation and to the one that simplifies too. The main table holds the two calls
 * to their expected verdicts; the other tests first set the context or its extent, or pass
 * arguments that must fail. Context and parameters come from the fixture, so a setting has to be
 * made before the call that depends on it.
 */
#include <cmath>
#include <cstring>
#include <numbers>

#include "tests/support/effort.h"
#include "tests/validate/shape_fixture.h"

namespace {

using memory_host::Geometry;
using memory_host::write_shape;

class ShapeVerdict : public ShapeTest {
 protected:
  // Overwrites two words, as a double takes eight bytes, so word + 1 must exist too; at() checks
  // the first alone. The shape comes by value, which leaves the caller's copy whole.
  static Words with_double(Words shape, std::size_t word, double value) {
    std::memcpy(&shape.at(word), &value, sizeof value);
    return shape;
  }
};

TEST_F(ShapeVerdict, NamesTheFault) {
  const Path ring = square(0, 0, 10), stroke{{0, 0}, {10, 10}};
  const Path spiked{{0, 0}, {0, 10}, {-5, 15}, {0, 10}, {10, 10}, {10, 0}, {0, 0}};
  const auto areas = [](std::vector<Path> rings) { return write_shape(polygon(rings)); };
  const auto lines = [](std::vector<Path> parts) { return write_shape(line(parts)); };
  // The copy is made before word 0 of the first one changes, so both start from the same good
  // square.
  Words curved = areas({ring}), unknown = curved;
  curved[0] = 51;
  curved.push_back(1);
  unknown[0] = 31;
  // With its start moved from 0 to 1 the part loses its first vertex, and the last one no longer
  // meets the one it begins with.
  Words late = areas({ring});
  late[11] = 1;  // where its only part starts
  const Words measured =
      write_shape({Geometry::polyline, {{{0, 0, 0, 0}, {10, 10, 10, 10}}}, true, true});
  // Counted in words: the type, 8 for the box, two counts and one part start make 12. Two points
  // fill 12 to 19, so the last x is at 16. The Z range follows at 20 and its values at 24 and 26,
  // then the M range at 28 and its values at 32 and 34.
  constexpr std::size_t kLastX = 16, kLeastZ = 20, kLastZ = 26, kLastM = 34;
  const Words high = with_double(measured, kLastZ, 11);

  const struct {
    const char* name;
    Words shape;
    KN_STYPE kind;
    int32_t verdict;
    bool is_simplified = true;
    // Takes the row's own verdict unless the row names another, as for the stroke, which is good
    // as it stands but gives 2 when simplified.
    int32_t when_simplifying = verdict;
  } cases[] = {
      {"square", areas({ring}), kAreas, 0},
      {"with a hole", areas({ring, backwards(square(2, 2, 2))}), kAreas, 0},
      {"off the grid", areas({square(0.00004, 0.00004, 10.00002)}), kAreas, 0},
      {"no parts", areas({}), kAreas, 0, false},
      {"a stroke", lines({stroke}), kLines, 0, true, 2},
      {"level", lines({{{0, 0}, {10, 0}}}), kPlanarLines, 0},
      {"closed, planar", lines({ring}), kPlanarLines, 0},
      {"closed", lines({ring}), kLines, 3},
      {"bow", areas({{{0, 0}, {10, 10}, {10, 0}, {0, 10}, {0, 0}}}), kAreas, 3},
      {"pinched", areas({{{0, 0}, {0, 10}, {5, 0.0014}, {10, 10}, {10, 0}, {0, 0}}}), kAreas, 3},
      {"near vertices", lines({{{0, 0}, {5, 0}, {5, 0.0005}, {5, 5}}}), kPlanarLines, 3},
      {"point", write_shape({Geometry::point, {{{1, 2}}}}), kAreas, 4, false},
      {"curves", curved, kAreas, 5, false},
      {"spike", areas({spiked}), kAreas, 6},
      {"side by side", areas({ring, square(10, 0, 10)}), kAreas, 6},
      {"backwards", areas({backwards(ring)}), kAreas, 7},
      {"open", areas({{{0, 0}, {10, 0}, {10, 10}}}), kAreas, 8},
      {"open without its first vertex", late, kAreas, 8},
      {"there and back", lines({stroke, backwards(stroke)}), kPlanarLines, 9},
      {"fork", lines({{{0, 0}, {5, 0}, {9, 0}}, {{5, 0}, {5, 5}}}), kPlanarLines, 9, true, 0},
      {"a part without length", lines({stroke, {{3, 7}}}), kLines, 10, true, 2},
      {"beyond the box", with_double(measured, kLastX, 10 + 1e-9), kLines, 11, false},
      {"x is no number", with_double(measured, kLastX, NAN), kLines, 11, false},
      {"high Z", high, kLines, 12, false},
      {"missing Z", with_double(measured, kLastZ, -1e39), kPlanarLines, 0},
      {"Z is no number", with_double(measured, kLastZ, NAN), kPlanarLines, 0},
      {"no Z range", with_double(high, kLeastZ, -1e39), kPlanarLines, 0},
      {"low M", with_double(measured, kLastM, -1), kLines, 13, false},
      {"unknown type", unknown, kAreas, 14, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(verdict_of(c.shape, c.kind), c.verdict);

    KN_SVALID_STATUS verdict{};
    // Both pointers start at a real word, so a null afterwards shows that the call has cleared
    // them.
    int32_t word, *result = &word, *parentage = &word;
    EXPECT_EQ(KN_Shape_Validate_And_Simplify(context, c.shape.data(), nullptr, kTolerance, &verdict,
                                             c.kind, &result, &parentage),
              KN_OK);
    EXPECT_EQ(verdict, c.when_simplifying);
    EXPECT_EQ(parentage, nullptr);
    EXPECT_EQ(result != nullptr, c.is_simplified);
    if (!result) continue;
    EXPECT_EQ(take(result), simplified(c.shape, c.kind));
  }
}

TEST_F(ShapeVerdict, LinesMayBeUprightWhereZIsSpread) {
  // Seen from above, the second and third vertices are both (5, 0); only their heights, 0 and 3,
  // differ.
  const Shape step{Geometry::polyline, {{{0, 0, 0}, {5, 0, 0}, {5, 0, 3}, {5, 5, 3}}}, true};
  KN_Context_Set_Z_AdjustmentMethod(context, KN_ADJUST_SPREAD);
  EXPECT_EQ(text(simplified(step, kLines)), text(step));
  EXPECT_EQ(verdict_of(write_shape(step), kLines), KN_SVALID_OK);
  // The table above expects 3 for the closed square as the same kind, without the Z method set
  // here.
  EXPECT_EQ(verdict_of(write_shape(line({square(0, 0, 10)})), kLines), KN_SVALID_OK);
  EXPECT_EQ(verdict_of(write_shape(line({{{0, 0}, {9, 9}}, {{0, 9}, {9, 0}}})), kLines),
            KN_SVALID_CUT_OR_MERGED);
}

TEST_F(ShapeVerdict, AnOutlineThatStaysAwayFromItselfNeedsNoRun) {
  const auto effort_of = [this](std::vector<Path> rings) {
    const Words shape = write_shape(polygon(std::move(rings)));
    KN_SVALID_STATUS verdict{};
    return fine_effort(context, [&] {
      return KN_Shape_Validate(context, shape.data(), kAreas, kTolerance, &verdict);
    });
  };
  const Path ring = square(0, 0, 10);
  EXPECT_EQ(effort_of({ring}), 0);
  EXPECT_GT(effort_of({ring, backwards(square(2, 2, 2))}), 0);

  // Yet the host can stop what takes long.
  constexpr int kMany = 20'000;
  Path circle;
  // Counting down makes the circle run clockwise. Neighbouring vertices are about 2 * pi * 50 /
  // 20000 = 0.0157 apart.
  for (int i = kMany; i > 0; --i) {
    const double turn = 2 * std::numbers::pi * i / kMany;
    circle.push_back({50 * std::cos(turn), 50 * std::sin(turn)});
  }
  // Copied rather than computed, since a sine worked out for the full turn is not exactly 0 and
  // both ends must be equal.
  circle.push_back(circle.front());
  EXPECT_GT(effort_of({circle}), 0);
}

TEST_F(ShapeVerdict, TheExtentOfTheContextMustFitOnTheGrid) {
  const Words shape = write_shape(polygon({square(0, 0, 10)}));
  const struct {
    KN_Mbr extent;
    int32_t code;
  } cases[] = {{{0, 0, 20, 20}, 0}, {{0, 0, 1e300, 20}, 243}, {{0, 0, 20, 1e300}, 244}};
  for (const auto& [extent, code] : cases) {
    params.extent = extent;
    KN_Context_Set_Params(context, &params);
    KN_SVALID_STATUS verdict{};
    EXPECT_EQ(KN_Shape_Validate(context, shape.data(), kAreas, kTolerance, &verdict).code, code);
    EXPECT_EQ(verdict, code ? KN_SVALID_UNDECIDED : KN_SVALID_OK);
  }
}

TEST_F(ShapeVerdict, IsUndecidedAfterAFailure) {
  const Words shape = write_shape(polygon({square(0, 0, 10)}));
  const struct {
    void* context;
    const int32_t* shape;
    KN_STYPE kind;
    double tolerance;
    int32_t code;
  } cases[] = {{nullptr, shape.data(), kAreas, 1, 43},
               {context, nullptr, kAreas, 1, 257},
               {context, shape.data(), KN_STYPE{3}, 1, 53},
               {context, shape.data(), kAreas, 3, 198}};
  for (const auto& c : cases) {
    KN_SVALID_STATUS plain{}, simplifying{};
    int32_t word, *result = &word;
    EXPECT_EQ(KN_Shape_Validate(c.context, c.shape, c.kind, c.tolerance, &plain).code, c.code);
    EXPECT_EQ(KN_Shape_Validate_And_Simplify(c.context, c.shape, nullptr, c.tolerance, &simplifying,
                                             c.kind, &result, nullptr)
                  .code,
              c.code);
    EXPECT_TRUE(plain == KN_SVALID_UNDECIDED && simplifying == plain && !result);
  }
  EXPECT_EQ(KN_Shape_Validate(context, shape.data(), kAreas, 1, nullptr).code, 3);
}

}  // namespace
