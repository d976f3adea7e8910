// Every named type of rules: data that keep it, and what is found when more is added.

#include "tests/validate/scene.h"

namespace {

using namespace validation;

using Features = std::vector<std::pair<int32_t, Shape>>;

// Features of breaking join those of keeping in one scene, and a class numbers its features from 1
// in the order they are added. With two A in keeping, the first A in breaking is A3, the name the
// errors then give it.
struct Case {
  KN_RuleInstance rule;
  Features keeping, breaking;
  Texts errors;
};

// Validates the same graph twice: after keeping there must be no error, after breaking exactly the
// listed ones. The second run covers the kept features too, so an error can name one of them, as
// in "3 A1 A3".
void check(const Case& c, bool upright) {
  SCOPED_TRACE("type " + std::to_string(c.rule.type));
  Scene scene(kEveryType, upright);
  // This has to come before the first validate, which opens the graph. Spreading preserves the
  // different heights of an upright line, whose vertices share one x and y.
  if (upright) KN_Context_Set_Z_AdjustmentMethod(scene.context, KN_ADJUST_SPREAD);
  for (const auto& [cls, shape] : c.keeping) scene.add(cls, shape);
  EXPECT_EQ(scene.validate({c.rule}), KN_OK);
  EXPECT_EQ(scene.errors(), Texts{});
  for (const auto& [cls, shape] : c.breaking) scene.add(cls, shape);
  EXPECT_EQ(scene.validate({c.rule}), KN_OK);
  EXPECT_EQ(scene.errors(), c.errors);
}

// Chosen for whole results: kSquare and kNext share the edge x = 10, and kAcross covers 5 x 10 =
// 50 of each of them.
const Shape kSquare = box(0, 0, 10, 10), kNext = box(10, 0, 20, 10), kAcross = box(5, 0, 15, 10);
const Shape kFar = box(30, 0, 40, 10), kBoth = box(0, 0, 20, 10);
const Shape kEast = line({{0, 0}, {10, 0}}), kOn = line({{10, 0}, {20, 0}});
const Shape kOver = line({{6, 0}, {14, 0}}), kCross = line({{5, -5}, {5, 5}});
// kTee ends inside kEast at (8, 0) without crossing it; kBack turns at x = 10 and covers its own
// last 5 again.
const Shape kTee = line({{8, 0}, {8, 5}}), kBack = line({{0, 20}, {10, 20}, {5, 20}});
const Shape kRing{Geometry::polyline, kSquare.parts};
// kLoop crosses itself at (25, 0), while kHook merely ends on its own first segment at (45, 0).
// Rule 40 reports the first and accepts the second.
const Shape kLoop = line({{20, 0}, {30, 0}, {30, 5}, {25, 5}, {25, -5}});
const Shape kHook = line({{40, 0}, {50, 0}, {50, 5}, {45, 5}, {45, 0}});

// A point on an outline does not count as inside: under rule 43 A2 is reported although (20 5)
// lies on its edge, and under rule 16 the point (10 5) is itself an error that names A1.
TEST(ValidateRules, OfAreas) {
  // Rule 1 sees one outline around two squares, 2 x (20 + 10) = 60, without the shared edge. For
  // kAcross, rule 4 reports just the uncovered 5 x 10 = 50, but rule 7 the whole 100, as no single
  // B holds it. Rule 6 likewise counts the full 4 x 10 = 40 of A3, and its overlap of 2 x 10 = 20
  // with A2 separately.
  const Case cases[] = {
      {rule(1, A), {}, {{A, kSquare}, {A, kNext}}, {"1 A0 -: length 60"}},
      {rule(3, A), {{A, kSquare}, {A, kFar}}, {{A, kAcross}}, {"3 A1 A3: area 50"}},
      {rule(8, B, A), {{A, kSquare}, {B, kNext}}, {{B, kAcross}}, {"8 B2 A1: area 50"}},
      {rule(4, A, B), {{A, kSquare}, {B, kSquare}}, {{A, kAcross}}, {"4 A2 -: area 50"}},
      {rule(5, A, B),
       {{A, kBoth}, {B, kSquare}, {B, kNext}},
       {{A, kFar}, {B, box(0, 5, 4, 15)}},
       {"5 - B3: area 20", "5 A2 -: area 100"}},
      {rule(7, A, B),
       {{A, kSquare}, {B, kSquare}, {B, kNext}},
       {{A, kAcross}},
       {"7 A2 -: area 100"}},
      {rule(6, A, B),
       {{A, kSquare}, {A, kNext}, {B, kBoth}},
       {{A, box(18, 0, 22, 10)}, {B, kFar}},
       {"6 - B2: area 100", "6 A2 A3: area 20", "6 A3 -: area 40"}},
      {rule(38, A, B), {{A, kSquare}, {B, kSquare}}, {{A, kNext}}, {"38 A2 -: length 30"}},
      {rule(37, A, L), {{A, kSquare}, {L, kRing}}, {{A, kNext}}, {"37 A2 -: length 30"}},
      {rule(43, A, P),
       {{A, kSquare}, {P, point(2, 2)}, {P, point(3, 3)}},
       {{A, kNext}, {P, point(20, 5)}},
       {"43 A2 -: area 100"}},
      {rule(16, A, P),
       {{A, kSquare}, {P, point(2, 2)}},
       {{P, point(3, 3)}, {P, point(10, 5)}, {P, point(50, 5)}, {A, kFar}},
       {"16 A1 -: area 100", "16 A2 -: area 100", "16 P3 A1: (10 5)", "16 P4 -: (50 5)"}},
  };
  for (const Case& c : cases) check(c, false);
}

TEST(ValidateRules, OfLines) {
  // kOver runs from x = 6 to 14, so it shares 4 with kEast and has 4 beyond it. Rule 10 reports
  // the 4 outside the area, rule 11 the whole 8, because neither square holds the line alone. Rule
  // 20 lets kTee end on kEast, which rule 41 reports at (8 0). Under rule 25 the added line closes
  // a ring with L1, and both appear in full, 10 and 5 + 10 + 5 = 20, but not L2.
  const Case cases[] = {
      {rule(10, L, A), {{L, kEast}, {A, kSquare}}, {{L, kOver}}, {"10 L2 -: length 4"}},
      {rule(11, L, A),
       {{L, kEast}, {L, kTee}, {A, kSquare}, {A, kNext}},
       {{L, kOver}},
       {"11 L3 -: length 8"}},
      {rule(26, L, M), {{L, kEast}, {M, kEast}}, {{L, kOver}}, {"26 L2 -: length 4"}},
      {rule(19, L), {{L, kEast}, {L, kCross}}, {{L, kOver}}, {"19 L1 L3: length 4"}},
      {rule(28, M, L),
       {{L, kEast}, {L, kEast}},
       {{M, kOver}},
       {"28 M1 L1: length 4", "28 M1 L2: length 4"}},
      {rule(20, L),
       {{L, kEast}, {L, kTee}},
       {{L, kCross}, {L, line({{1, 5}, {1, 0}, {2, 0}, {2, 5}})}},
       {"20 L1 L3: (5 0)", "20 L1 L4: length 1"}},
      {rule(45, L, M), {{L, kEast}, {M, kTee}}, {{M, kCross}}, {"45 L1 M2: (5 0)"}},
      {rule(41, L),
       {{L, kEast}, {L, kOn}},
       {{L, kCross}, {L, kTee}},
       {"41 L1 L3: (5 0)", "41 L1 L4: (8 0)"}},
      {rule(46, L, M), {{L, kEast}, {M, kOn}}, {{M, kTee}}, {"46 L1 M2: (8 0)"}},
      {rule(21, L), {{L, kRing}}, {{L, kOn}, {L, kHook}}, {"21 L2 -: (20 0)", "21 L3 -: (40 0)"}},
      {rule(22, L), {{L, kEast}, {L, kCross}, {L, kTee}}, {{L, kOn}}, {"22 L1 L4: (10 0)"}},
      {rule(25, L),
       {{L, kEast}, {L, kOn}},
       {{L, line({{0, 0}, {0, 5}, {10, 5}, {10, 0}})}},
       {"25 L1 -: length 10", "25 L3 -: length 20"}},
      {rule(48, L), {{L, kHook}}, {{L, kRing}}, {"48 L2 -: length 40"}},
      {rule(39, L), {{L, kLoop}}, {{L, kBack}}, {"39 L2 -: length 5"}},
      {rule(40, L),
       {{L, kHook}, {L, kRing}},
       {{L, kLoop}, {L, kBack}},
       {"40 L3 -: (25 0)", "40 L4 -: length 5"}},
      {rule(44, M),
       {{M, kEast}, {M, kCross}},
       {{M, {Geometry::polyline, {kOn.parts[0], kTee.parts[0]}}}},
       {"44 M3 -: length 15"}},
      {rule(42, L, P), {{L, kRing}, {P, point(0, 0)}}, {{L, kEast}}, {"42 L2 -: (10 0)"}},
  };
  for (const Case& c : cases) check(c, false);
}

TEST(ValidateRules, OfPoints) {
  // Rule 29 still takes a point 0.0005 off the line as on it, but not one at a distance of 1. Rule
  // 34 compares points of one class, so Q1 at the place of P1 is no error.
  const Case cases[] = {
      {rule(13, P, A), {{A, kSquare}, {P, point(10, 5)}}, {{P, point(5, 5)}}, {"13 P2 -: (5 5)"}},
      {rule(15, P, A),
       {{A, kSquare}, {P, point(5, 5)}},
       {{P, point(10, 5)}, {P, point(15, 5)}},
       {"15 P2 A1: (10 5)", "15 P3 -: (15 5)"}},
      {rule(15, P, A),
       {{A, {Geometry::polygon, {{{3, 0}, {2.8333, 1}, {3, 1}, {3, 0}}}}}},
       {{P, point(3, 0)}},  // a sharp tip
       {"15 P1 A1: (3 0)"}},
      {rule(29, P, L), {{L, kEast}, {P, point(5, 0.0005)}}, {{P, point(5, 1)}}, {"29 P2 -: (5 1)"}},
      {rule(31, P, L), {{L, kEast}, {P, point(0, 0)}}, {{P, point(5, 0)}}, {"31 P2 -: (5 0)"}},
      {rule(34, P), {{P, point(1, 1)}, {Q, point(1, 1)}}, {{P, point(1, 1)}}, {"34 P1 P2: (1 1)"}},
      {rule(35, P, Q),
       {{P, point(1, 1)}, {Q, point(1, 1)}},
       {{P, point(2, 1)}},
       {"35 P2 -: (2 1)"}},
  };
  for (const Case& c : cases) check(c, false);
}

Shape upright(double x, double y) {
  // Both vertices share x and y and differ in height alone, so in the plane the line has no
  // length. Errors on it therefore come out as points.
  return {Geometry::polyline, {{{x, y, 1}, {x, y, 5}}}, true};
}

// Where an upright line lies on another that runs north, it must not pass for a stretch of it.
TEST(ValidateRules, OfUprightLines) {
  // Puts the upright part first and the given part second, so that a single feature holds both.
  const auto with_upright = [](std::vector<Vertex> part) {
    return Shape{Geometry::polyline, {upright(3, 3).parts[0], std::move(part)}, true};
  };
  const Shape two_parts = with_upright({{0, 0, 0}, {2, 0, 0}});
  // Rule 40 reports two uprights at (3 3) even though their heights, 1 to 5 and 7 to 9, do not
  // meet. Rule 19 accepts an upright on kCross and reports the second upright at the same place,
  // while rule 28 reports one that stands on a line of the other class. Rule 44 yields both kinds
  // of error for one feature: length 2 for the flat part and a point for the upright.
  const Case cases[] = {
      {rule(39, L),
       {{L, upright(3, 3)}, {L, with_upright({{3, 3, 5}, {3, 9, 5}})}},
       {{L, with_upright(upright(3, 3).parts[0])}},
       {"39 L3 -: (3 3)"}},
      {rule(40, L),
       {{L, {Geometry::polyline, {{{5, 5, 1}, {5, 5, 2}, {5, 5, 3}}}, true}}, {L, two_parts}},
       {{L, with_upright({{3, 3, 7}, {3, 3, 9}})}},
       {"40 L3 -: (3 3)"}},
      {rule(10, L, A),
       {{A, kSquare}, {L, upright(0, 5)}},
       {{L, upright(5, 5)}},
       {"10 L2 -: (5 5)"}},
      {rule(11, L, A),
       {{A, kSquare}, {L, upright(5, 5)}},
       {{L, upright(15, 5)}},
       {"11 L2 -: (15 5)"}},
      {rule(26, L, M), {{M, kEast}, {L, upright(5, 0)}}, {{L, upright(5, 5)}}, {"26 L2 -: (5 5)"}},
      {rule(19, L), {{L, kCross}, {L, upright(5, 1)}}, {{L, upright(5, 1)}}, {"19 L2 L3: (5 1)"}},
      {rule(28, L, M),
       {{M, kCross}, {L, upright(4, 1)}},
       {{L, upright(5, 1)}},
       {"28 L2 M1: (5 1)"}},
      {rule(21, L), {{L, kRing}, {L, upright(0, 5)}}, {{L, upright(5, 5)}}, {"21 L3 -: (5 5)"}},
      {rule(44, L), {{L, upright(5, 5)}}, {{L, two_parts}}, {"44 L2 -: length 2 (3 3)"}},
      {rule(42, L, P),
       {{L, upright(5, 5)}, {P, point(5, 5)}},
       {{L, upright(6, 6)}},
       {"42 L2 -: (6 6)"}},
      {rule(29, P, L),
       {{L, upright(5, 5)}, {P, point(5, 5)}},
       {{P, point(6, 6)}},
       {"29 P2 -: (6 6)"}},
  };
  for (const Case& c : cases) check(c, true);
}

// Alone, or beside a type that works in another way, they must leave no feature to be taken for an
// error.
TEST(ValidateRules, WithoutANameCheckNothing) {
  Scene scene;
  scene.add(A, kSquare);
  scene.add(L, kEast);
  scene.add(L, kCross);
  scene.add(P, point(1, 1));
  // The last two are types that do check something elsewhere, given here a class of the wrong
  // geometry: 3 with lines and 19 with areas. They too must succeed and find nothing.
  for (const KN_RuleInstance& idle :
       {rule(2, A), rule(9, A, B), rule(12, L, L), rule(14, P, A), rule(17, A, P), rule(18, A, P),
        rule(23, L), rule(24, L), rule(27, L, M), rule(30, P, L), rule(32, P, L), rule(33, P, L),
        rule(36, P, Q), rule(47, P, Q), rule(49, L), rule(50, P, Q), rule(63, A, L), rule(3, L),
        rule(19, A)}) {
    EXPECT_EQ(scene.validate({idle}), KN_OK) << idle.type;
    EXPECT_EQ(scene.errors(), Texts{}) << idle.type;
  }
  // The idle rule must not disturb its neighbour: rule 1 still finds the outline of the one
  // square, 4 x 10 = 40.
  EXPECT_EQ(scene.validate({rule(9, A, B), rule(1, A)}), KN_OK);
  EXPECT_EQ(scene.errors(), Texts{"1 A0 -: length 40"});
}

}  // namespace
