// How error features follow the data, what a validation refuses, and how it stops.

#include <chrono>
#include <cmath>
#include <numbers>
#include <thread>

#include "runtime/context.h"
#include "tests/support/effort.h"
#include "tests/support/scratch_user.h"
#include "tests/validate/scene.h"

namespace {

using namespace validation;

// Sets the kind along with the code, so a comparison also tells the engine's own refusals from a
// status that a callback returned, such as {7, 77}. In the table of refusals, code 0 stands for a
// run that succeeds.
constexpr KN_Status engine(int32_t code) {
  return {KN_KIND_ENGINE, code};
}

// Gives the ids in the order of the container. The comparisons with lists such as Ids{1, 2} need
// that order to be ascending.
std::vector<int64_t> ids(const memory_host::Class& cls) {
  std::vector<int64_t> all;
  for (const auto& [id, feature] : cls.features) all.push_back(id);
  return all;
}

using Ids = std::vector<int64_t>;

// The shape keeps its box, so that the host still finds it.
void take_parts_away(memory_host::Feature& feature) {
  constexpr std::size_t kPartsAndPoints = 9;
  // Words 0 to 8, the type and the box, are kept. The cut takes away the two counts and all that
  // follows, and two zeros then take the place of the counts, so 11 words are left.
  feature.shape.resize(kPartsAndPoints);
  feature.shape.insert(feature.shape.end(), {0, 0});
}

// ---- Errors and their features

TEST(Validate, AnErrorFollowsItsFeaturesAndGoesWhenMended) {
  Scene scene;
  for (const double x : {0, 5, 40, 45}) scene.add(A, box(x, 0, x + 10, 10));
  // Puts both areas of the first pair in place before each run, as integration can write features
  // back with more vertices than they had. The overlap is 10 - x wide and 10 high: 50 for x = 5,
  // 20 for x = 8, and none for x = 10, where the areas only touch.
  const auto moved_to = [&](double x) {
    scene.move(A, 1, box(0, 0, 10, 10));
    scene.move(A, 2, box(x, 0, x + 10, 10));
    EXPECT_EQ(scene.validate({rule(3, A)}), KN_OK);
    return scene.errors();
  };
  EXPECT_EQ(moved_to(5), (Texts{"3 A1 A2: area 50", "3 A3 A4: area 50"}));
  EXPECT_EQ(moved_to(8), (Texts{"3 A1 A2: area 20", "3 A3 A4: area 50"}));
  // The smaller overlap has kept id 1, so the error was updated in place rather than deleted and
  // added anew.
  EXPECT_EQ(ids(scene[kAreaErrors]), (Ids{1, 2}));
  EXPECT_EQ(moved_to(10), Texts{"3 A3 A4: area 50"});
  EXPECT_EQ(ids(scene[kAreaErrors]), Ids{2});
}

// Each pair of areas is an error, and in the middle all errors lie over each other.
TEST(Validate, NestedAreasTakeTimeForTheirErrorsAlone) {
  const auto nest = [](int count) {
    Scene scene;
    for (int i = 0; i < count; ++i) {
      // Stays below 40, so each box holds the square from 40 to 60 and any two of them overlap
      // there.
      const double at = 40. * i / count;
      scene.add(A, box(at, at, 100 - at, 100 - at));
    }
    const int64_t taken = fine_effort(scene.context, [&] { return scene.validate({rule(3, A)}); });
    EXPECT_EQ(std::ssize(scene[kAreaErrors].features), count * (count - 1) / 2);
    return taken;
  };
  // Four times the areas make 12720 errors instead of 780, about 16 times as many. The factor 23
  // leaves some room above that, while effort that grew with the cube of the count would be 64
  // times as much and fail.
  EXPECT_LT(nest(160), 23 * nest(40));
}

// One of a heap of so many, which all cut each other.
Shape disc(int i, int count, double moved = 0) {
  constexpr int kCorners = 12;
  std::vector<Vertex> ring;
  // The last corner takes its angle from k % kCorners = 0, so it equals the first to the last bit
  // and the ring is closed. The minus sign makes it run clockwise.
  for (int k = 0; k <= kCorners; ++k) {
    const double angle = -2 * std::numbers::pi * (k % kCorners) / kCorners;
    // Multiplying by 7 and 11 scatters the centres: for i = 1 of 20 the offsets are 4.2 and 6.6.
    // They stay below 12, so centres are less than 17 apart and discs of radius 20 always overlap.
    // Both factors must have no divisor in common with the count, or centres would repeat.
    ring.push_back({40 + moved + i * 7 % count * 12. / count + 20 * std::cos(angle),
                    40 + i * 11 % count * 12. / count + 20 * std::sin(angle)});
  }
  return {Geometry::polygon, {ring}};
}

// Hardly any area of a heap has another one over all of it.
TEST(Validate, WhatHoldsAnAreaIsSoonToldInAHeap) {
  const auto pile = [](int count) {
    Scene scene;
    for (int i = 0; i < count; ++i) {
      scene.add(A, disc(i, count));
      // Discs of the same size and 0.4 aside cannot cover each other, so each disc of A remains an
      // error.
      scene.add(B, disc(i, count, 0.4));
    }
    // Centres lie between 40 and 52 both ways, so this small box is inside every disc of B. It is
    // the one area of A without an error, which is why count errors are expected from count + 1
    // areas.
    scene.add(A, box(44, 44, 46, 46));
    const int64_t taken =
        fine_effort(scene.context, [&] { return scene.validate({rule(7, A, B)}); });
    EXPECT_EQ(std::ssize(scene[kAreaErrors].features), count);
    return taken;
  };
  // For twice the discs the bound is just above the factor 8 of cubic growth.
  EXPECT_LT(pile(50), 9 * pile(25));
}

// All outlines cut each other, and each error has a vertex at every cut along its own.
TEST(Validate, DiscsOverEachOtherTakeTimeForTheOutlinesOfTheirErrors) {
  struct Effort {
    double at_first, all_moved;  // for a word of the errors
  };
  const auto validate = [&](int count) {
    Scene scene;
    // Validates, then divides the effort by the size of all error shapes together. Only so can 20
    // and 50 discs be compared, as both the number of errors and their outlines grow with the
    // count.
    const auto for_a_word = [&] {
      const int64_t taken =
          fine_effort(scene.context, [&] { return scene.validate({rule(3, A)}); });
      std::size_t words = 0;
      for (const auto& [id, error] : scene[kAreaErrors].features) words += error.shape.size();
      return static_cast<double>(taken) / static_cast<double>(words);
    };
    for (int i = 0; i < count; ++i) scene.add(A, disc(i, count));
    const double at_first = for_a_word();
    // Shifts by 1, 1.1 or 1.2 in turn. A shift common to all would leave the overlaps their form;
    // this one changes how the discs lie to each other as well.
    for (int i = 0; i < count; ++i) scene.move(A, i + 1, disc(i, count, 1 + i % 3 * .1));
    // Takes what the first run wrote out of the record, so that the next call tells of the second
    // run alone.
    scene.writes();
    const Effort taken{at_first, for_a_word()};
    // One star for each of the count * (count - 1) / 2 errors and one for each of the count discs:
    // 190 + 20 = 210 for 20 discs.
    EXPECT_EQ(scene.writes(), std::string(count * (count + 1) / 2, '*'));
    return taken;
  };
  const Effort few = validate(20), many = validate(50);
  EXPECT_LT(many.at_first, 1.4 * few.at_first);
  EXPECT_LT(many.all_moved, 1.4 * few.all_moved);
}

// As when a new neighbour has drawn the features a few units of the grid aside.
TEST(Validate, AnErrorIsNotHeldBackByItsFormerSelf) {
  const std::vector rules{rule(4, A, B), rule(26, L, M), rule(35, P, Q)};
  const auto validate_at = [&](Scene& scene, double x) {
    // Setting the last id back gives the new features id 1 again, so the errors have the same
    // parentage as before and meet their former selves.
    for (const int32_t cls : {A, L, P}) scene[cls].features.clear(), scene[cls].last_id = 0;
    scene.add(A, box(x, 0, 10, 10));
    scene.add(L, line({{x, 20}, {10, 20}}));
    scene.add(P, point(x, 30));
    EXPECT_EQ(scene.validate(rules), KN_OK);
  };
  // One scene goes through 0 and then 0.0006, the other sees 0.0006 alone. Their errors must be
  // the same, or the old error has drawn the new one towards itself.
  Scene moved, fresh;
  validate_at(moved, 0);
  validate_at(moved, 0.0006);
  validate_at(fresh, 0.0006);
  for (const int32_t cls : {kAreaErrors, kLineErrors, kPointErrors}) {
    ASSERT_EQ(ids(moved[cls]), Ids{1});
    EXPECT_EQ(stored_shape(moved[cls].features[1]), stored_shape(fresh[cls].features[1]));
  }
}

TEST(Validate, WhatLiesOutsideTheAreaStays) {
  Scene scene;
  for (const double x : {0, 5}) scene.add(A, box(x, 0, x + 10, 10));
  ASSERT_EQ(scene.validate({rule(3, A)}), KN_OK);
  scene[A].features.erase(2);
  // The error spans x from 5 to 10, and the area of interest ends at 7. With A2 gone the part up
  // to 7 is deleted, and 3 * 10 = 30 stays under the old id.
  EXPECT_EQ(scene.validate({rule(3, A)}, {-10, -10, 7, 20}), KN_OK);
  EXPECT_EQ(scene.errors(), Texts{"3 A1 A2: area 30"});
  EXPECT_EQ(ids(scene[kAreaErrors]), Ids{1});
}

TEST(Validate, WhatLiesOnlyInTheBoxOfTheAreaStays) {
  Scene scene;
  for (const double at : {1, 9}) scene.add(P, point(at, at));
  // The list of rules is an array of pointers that ends with a null.
  KN_RuleInstance unmatched = rule(35, P, Q), *rules[] = {&unmatched, nullptr};
  ASSERT_EQ(scene.validate({unmatched}), KN_OK);
  scene[P].features.clear();
  // The slanted side runs where x + y = 10. So (1, 1) is inside the triangle, while (9, 9) is only
  // inside its box and keeps its error, although its point has gone too.
  const auto area = write_shape(Shape{Geometry::polygon, {{{0, 0}, {0, 10}, {10, 0}, {0, 0}}}});
  EXPECT_EQ(KN_Graph_Validate(area.data(), scene.graph(), rules, -1, nullptr), KN_OK);
  EXPECT_EQ(scene.errors(), Texts{"35 P2 -: (9 9)"});
}

// Beside its former self, or beside the area of interest, an error has not collapsed.
TEST(Validate, AnAreaErrorThatBordersOnAnotherOutlineIsNoLine) {
  for (const auto& [from, to] : {std::pair{0, 10}, {10, 0}}) {
    Scene scene;
    scene.add(A, box(from, 0, from + 10, 10));
    scene.add(A, box(-10, -10, 30, 30));
    ASSERT_EQ(scene.validate({rule(3, A)}), KN_OK);
    scene.move(A, 1, box(to, 0, to + 10, 10));
    // After the run over everything, the second one covers just the place that A1 has left. The
    // two share only the line x = 10, and the error of 100 must come through both unchanged.
    for (const KN_Mbr& area : {kEverywhere, KN_Mbr{double(from), 0, from + 10.0, 10}}) {
      EXPECT_EQ(scene.validate({rule(3, A)}, area), KN_OK);
      EXPECT_EQ(scene.errors(), Texts{"3 A1 A2: area 100"});
    }
  }
}

TEST(Validate, EachChainIsAFeature) {
  Scene scene;
  // Leaving out the middle one of nine boxes gives two separate chains: the outer boundary of 4 *
  // 30 = 120 and the hole's of 4 * 10 = 40. Each is a feature of its own, while the text adds up
  // both under one parentage, 160.
  for (int i = 0; i < 9; ++i)
    if (i != 4) scene.add(A, box(i % 3 * 10, i / 3 * 10, i % 3 * 10 + 10, i / 3 * 10 + 10));
  ASSERT_EQ(scene.validate({rule(1, A)}), KN_OK);
  std::multiset<double> lengths;
  for (const auto& [id, feature] : scene[kLineErrors].features)
    lengths.insert(outline_length(stored_shape(feature)));
  EXPECT_EQ(lengths, (std::multiset<double>{40, 120}));
  EXPECT_EQ(scene.errors(), Texts{"1 A0 -: length 160"});
}

// A host may keep an error in several parts, with heights, or without any part.
TEST(Validate, TakesTheHostsErrorsAsTheyAre) {
  Scene scene;
  scene.add(L, line({{0, 0}, {10, 0}}));
  scene.add(L, line({{0, 5}, {10, 5}}));
  const auto add_error = [&](int32_t cls, const Shape& shape, ErrorInfo info) {
    // The shape is added first, since the id it gets is the key for its parentage.
    scene[cls].errors[scene[cls].add(shape)] = info;
  };
  add_error(kLineErrors, line({{0, 0}, {1, 0}}), {26, L, 1});
  take_parts_away(scene[kLineErrors].features[1]);
  add_error(kLineErrors,
            {Geometry::polyline, {{{0, 0, 1}, {2, 0, 2}}, {{4, 0, 1}, {6, 0, 1}}}, true},
            {26, L, 1});
  add_error(kLineErrors, line({{0, 5}, {10, 5}}), {26, L, 2});
  add_error(kPointErrors, {Geometry::multipoint, {{{0, 0}, {10, 0}}}}, {21, L, 1});
  add_error(kPointErrors, point(0, 5), {21, L, 2});
  EXPECT_EQ(scene.validate({rule(26, L, M), rule(21, L)}), KN_OK);
  EXPECT_EQ(scene.errors(), (Texts{"21 L1 -: (0 0) (10 0)", "21 L2 -: (0 5) (10 5)",
                                   "26 L1 -: length 10", "26 L2 -: length 10"}));
  // Error 1, which has no parts, is gone. Error 2 had two pieces with heights, from 0 to 2 and
  // from 4 to 6, and its id now stands for the whole line.
  EXPECT_EQ(ids(scene[kLineErrors]), (Ids{2, 3}));
  // Two features stood for three ends, as the first was a multipoint. Now there are four ids for
  // the four ends of both lines.
  EXPECT_EQ(ids(scene[kPointErrors]), (Ids{1, 2, 3, 4}));
}

TEST(Validate, WithTheHostsFlagOnlyTheGroundCounts) {
  Scene scene;
  scene[kAreaErrors].compares_by_ground = scene[kLineErrors].compares_by_ground = true;
  const auto with_hole = [](double size) {
    Shape area = box(20, 20, 40, 40);
    // The hole is turned round when it is added, as it must run against the outline that holds it.
    const auto hole = box(25, 25, 25 + size, 25 + size).parts[0];
    area.parts.emplace_back(hole.rbegin(), hole.rend());
    return area;
  };
  scene.add(A, box(0, 0, 10, 10));
  scene.add(A, with_hole(5));
  scene.add(L, line({{0, 50}, {10, 50}}));
  const std::vector rules{rule(4, A, B), rule(26, L, M)};
  ASSERT_EQ(scene.validate(rules), KN_OK);
  scene.writes();
  // Extra vertices at (0, 5) and (5, 50) lie on straight edges and leave the ground as it was, so
  // nothing is to be written. The larger hole and the longer line below do change it: 400 - 100 =
  // 300 and 12.
  scene.move(A, 1, {Geometry::polygon, {{{0, 0}, {0, 5}, {0, 10}, {10, 10}, {10, 0}, {0, 0}}}});
  scene.move(L, 1, line({{0, 50}, {5, 50}, {10, 50}}));
  EXPECT_EQ(scene.validate(rules), KN_OK);
  EXPECT_EQ(scene.writes(), "");
  scene.move(A, 2, with_hole(10));
  scene.move(L, 1, line({{0, 50}, {12, 50}}));
  EXPECT_EQ(scene.validate(rules), KN_OK);
  EXPECT_EQ(scene.errors(), (Texts{"4 A1 -: area 100", "4 A2 -: area 300", "26 L1 -: length 12"}));
}

// With so small a tolerance the integration works on a finer grid than the host's.
TEST(Validate, ComparingTheGroundLeavesTheGridAlone) {
  Scene scene;
  scene.host.params.xy_tolerance = 0.0002;
  // Only area errors compare by ground here, so one run has both ways of comparing. The line error
  // does not change and must still come out at exactly 10 after the areas have been dealt with.
  scene[kAreaErrors].compares_by_ground = true;
  scene.add(A, box(0, 0, 10, 10));
  scene.add(L, line({{0, 50}, {10, 50}}));
  const std::vector rules{rule(4, A, B), rule(26, L, M)};
  ASSERT_EQ(scene.validate(rules), KN_OK);
  scene.move(A, 1, box(0, 0, 20, 10));
  scene.add(A, box(30, 30, 35, 35));
  EXPECT_EQ(scene.validate(rules), KN_OK);
  EXPECT_EQ(scene.errors(), (Texts{"4 A1 -: area 200", "4 A2 -: area 25", "26 L1 -: length 10"}));
}

TEST(Validate, WithoutRulesIntegratesAndDeletesErrors) {
  Scene scene;
  scene.add(L, line({{0, 0}, {10, 0}}));
  scene.add(A, box(0, 20, 10, 30));
  ASSERT_EQ(scene.validate({rule(21, L), rule(1, A), rule(4, A, B)}), KN_OK);
  scene[A].features.clear();
  scene.add(M, line({{5, -5}, {5, 5}}));
  // The area of interest ends at x = 5. The stale error of 100 is therefore cut to 50, and the
  // point error at (0, 0) goes although its line is still there, for no rule asks for it again.
  // The one at (10, 0) lies outside and stays.
  const auto area = write_shape(box(-10, -10, 5, 40));
  EXPECT_EQ(KN_Graph_Validate(area.data(), scene.graph(), nullptr, -1, nullptr), KN_OK);
  EXPECT_EQ(scene.errors(), (Texts{"4 A1 -: area 50", "21 L1 -: (10 0)"}));
  ASSERT_EQ(ids(scene[M]), Ids{1});
  // Even without rules the lines are integrated: M gets a vertex where it crosses L.
  EXPECT_EQ(stored_shape(scene[M].features[1]), line({{5, -5}, {5, 0}, {5, 5}}));
}

TEST(Validate, ErrorsGoWithTheLastFeature) {
  Scene scene;
  scene.add(L, line({{0, 0}, {10, 0}}));
  scene.add(A, box(0, 20, 10, 30));
  const std::vector rules{rule(21, L), rule(1, A), rule(4, A, B), rule(16, A, P), rule(11, L, A)};
  ASSERT_EQ(scene.validate(rules), KN_OK);
  scene[A].features.clear();
  scene[L].features.clear();
  // No feature is left in any class, so the errors have to be found and deleted by themselves.
  EXPECT_EQ(scene.validate(rules, {-1e6, -1e6, 1e6, 1e6}), KN_OK);
  EXPECT_EQ(scene.errors(), Texts{});
}

// ---- Features

TEST(Validate, WritesFeaturesBack) {
  Scene scene;
  scene.add(A, box(0, 0, 10, 10));
  scene.add(A, box(0, 0, 10, 10));
  take_parts_away(scene[A].features[2]);
  scene.add(A, box(20, 0, 30, 10));
  // Only 0.0001 long, so the line collapses and its feature is deleted, just like the area without
  // parts.
  scene.add(M, line({{50, 50}, {50.0001, 50}}));
  scene.add(P, {Geometry::multipoint, {{{0.0004, 0}, {60, 60}}}});
  scene.add(P, point(20.0004, 0));
  ASSERT_EQ(scene.validate({}), KN_OK);
  EXPECT_EQ(ids(scene[A]), (Ids{1, 3}));
  EXPECT_EQ(ids(scene[M]), Ids{});
  EXPECT_EQ(stored_shape(scene[P].features[1]).parts[0].size(), 2u);
  EXPECT_EQ(stored_shape(scene[P].features[2]).geometry, Geometry::point);

  scene.writes();
  // Nothing has changed since the last run, so the two writes expected below come from this
  // setting alone.
  KN_Context_Set_ForceValidateRegionUpdate(scene.context, true);
  EXPECT_EQ(scene.validate({}), KN_OK);
  EXPECT_EQ(scene.writes(), "**");
}

TEST(Validate, LeavesUprightLinesAsTheyAre) {
  Scene scene(kEveryType, true);
  KN_Context_Set_Z_AdjustmentMethod(scene.context, KN_ADJUST_SPREAD);
  // Upright from end to end: from above it has no length at all. The next line has one upright
  // step, at (4, 0).
  scene.add(L, {Geometry::polyline, {{{5, 5, 1}, {5, 5, 2}}}, true});
  scene.add(L, {Geometry::polyline, {{{0, 0, 1}, {4, 0, 1}, {4, 0, 3}, {9, 0, 3}}}, true});
  ASSERT_EQ(scene.validate({}), KN_OK);
  scene.writes();
  EXPECT_EQ(scene.validate({}), KN_OK);
  EXPECT_EQ(scene.writes(), "");
}

TEST(Validate, SubtypesCountWhereTheyAreAskedFor) {
  const auto errors = [](int32_t subtype, int32_t asked) {
    Scene scene;
    scene.add(A, box(0, 0, 10, 10));
    scene.add(P, point(2, 2), 1);
    scene.add(P, point(4, 4), 2);
    // The fields are type, id, both classes, both subtypes and, for each class, whether its
    // subtype counts. An area with a single point passes; two points or none are an error. Not
    // asked for, the subtype lets both points count; subtype 1 leaves one of them, and subtype 0
    // leaves none.
    EXPECT_EQ(scene.validate({{16, 16, A, P, 0, subtype, 0, asked}}), KN_OK);
    return scene.errors();
  };
  EXPECT_EQ(errors(1, 0), Texts{"16 A1 -: area 100"});
  EXPECT_EQ(errors(1, 1), Texts{});
  EXPECT_EQ(errors(0, 1), Texts{"16 A1 -: area 100"});
}

TEST(Validate, UsesTheLastErrorClassOfAKind) {
  Scene scene({KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS, KN_CLASS_AREA_ERRORS});
  for (const double x : {0, 5}) scene.add(1, box(x, 0, x + 10, 10));
  // Classes 2 and 3 are of the same kind. This error lies in the validated extent, yet it stays,
  // as class 3 is the one in use.
  scene[2].errors[scene[2].add(box(0, 0, 1, 1))] = {77, A, 1};
  EXPECT_EQ(scene.validate({rule(3, 1)}), KN_OK);
  EXPECT_EQ(scene.errors(), (Texts{"3 A1 A2: area 50", "77 A1 -: area 1"}));
}

// ---- Refusals

TEST(Validate, RefusesWhatItCannotCheck) {
  // Rules name classes by their place in the list, counted from 1, so the class 3 of rule(4, 1, 3)
  // does not exist among two. The rows with code 0 show that a rule may also name an error class
  // as its features.
  const struct {
    ClassTypes classes;
    std::vector<KN_RuleInstance> rules;
    int32_t code;
  } cases[] = {
      {{}, {}, KN_STATUS_NO_CLASSES},
      {{KN_CLASS_AREAS}, {rule(3, 1)}, KN_STATUS_NO_AREA_ERRORS},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS}, {rule(9, 1)}, KN_STATUS_NO_LINE_ERRORS},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS, KN_CLASS_LINE_ERRORS},
       {rule(9, 1)},
       KN_STATUS_NO_POINT_ERRORS},
      {{KN_CLASS_AREAS, KN_CLASS_LINES}, {rule(11, 2, 1)}, KN_STATUS_NO_LINE_ERRORS},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS}, {rule(4, 1, 3)}, KN_STATUS_RULE_CLASS},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS}, {rule(51, 1)}, KN_STATUS_RULE_TYPE},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS}, {rule(103, 1)}, KN_STATUS_RULE_TYPE},
      {{KN_CLASS_AREAS, KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS},
       {rule(3, 1, 2)},
       KN_STATUS_RULE_TWO_CLASSES},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS},
       {{3, 1, 1, 1, 1, 2, 0, 0}},
       KN_STATUS_RULE_TWO_SUBTYPES},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS}, {rule(3, 1), rule(3, 1)}, KN_STATUS_RULE_ID},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS}, {{3, 0, 1, 1, 0, 0, 0, 0}}, KN_STATUS_RULE_ID},
      {{KN_CLASS_AREAS, KN_CLASS_AREA_ERRORS}, {{3, -1, 1, 1, 0, 0, 0, 0}}, KN_STATUS_RULE_ID},
      {{KN_CLASS_POINTS, KN_CLASS_LINE_ERRORS, KN_CLASS_POINT_ERRORS},
       {rule(19, 1)},
       KN_STATUS_POINT_CLASS_RULE},
      {{KN_CLASS_AREA_ERRORS}, {rule(3, 1)}, 0},
      {{KN_CLASS_AREA_ERRORS, KN_CLASS_LINE_ERRORS, KN_CLASS_POINT_ERRORS},
       {rule(1, 2), rule(16, 1, 3), rule(11, 1, 2)},
       0},
  };
  for (const auto& c : cases) EXPECT_EQ(Scene(c.classes).validate(c.rules), engine(c.code));

  Scene scene;
  EXPECT_EQ(KN_Graph_Validate(nullptr, scene.graph(), nullptr, -1, nullptr),
            engine(KN_STATUS_NO_SHAPE));
  scene.add(P, point(1, 1));
  // The next id is above 2^32. The first run can still write an error under it, but the second has
  // to read it back and refuses. A wrong rule is reported even then, so rules are looked at before
  // the ids.
  scene[kPointErrors].last_id = int64_t{1} << 32;
  ASSERT_EQ(scene.validate({rule(35, P, Q)}), KN_OK);
  EXPECT_EQ(scene.validate({rule(35, P, Q)}), engine(KN_STATUS_ID_TOO_LARGE));
  EXPECT_EQ(scene.validate({rule(34, P)}), engine(KN_STATUS_NO_SUCH_RULE));
}

// ---- Stops

TEST(Validate, StopsAtTheLimitAndReports) {
  Scene scene;
  for (const double x : {0, 5, 20, 25, 40, 45}) scene.add(A, box(x, 0, x + 10, 10));
  std::ostringstream report;
  // Three pairs overlap, one more than the limit. Nothing may be written then, and the report
  // names all three.
  EXPECT_EQ(scene.validate({rule(3, A)}, kEverywhere, 2, &report), (KN_Status{3, OV_ERROR_LIMIT}));
  EXPECT_EQ(scene.writes(), "");
  EXPECT_EQ(report.str(), R"(======================================================
The validate process has been terminated because there
are more than 2 (multi-part) errors. The following
report summarizes the parentage for these errors by )"
                          R"(
rule, and lists the first 100 (or less) for each rule.
======================================================

======================
Error Parentage Report
======================

Rule : 3
Class 1: A
Class 2: A
Total (multi-part) errors: 3

-----------------------------------------
Areas
-----------------------------------------
   No.        Feature 1       Feature 2
---------   -------------   -------------
        1   1   2
        2   3   4
        3   5   6
-----------------------------------------
)");

  // The stream is used again, so the first report has to go before the end of the next is looked
  // at.
  report.str("");
  EXPECT_EQ(scene.validate({rule(7, A, B)}, kEverywhere, 0, &report),
            engine(KN_STATUS_ERROR_LIMIT));
  EXPECT_TRUE(report.str().ends_with("No new errors were generated\n"));
  EXPECT_EQ(scene.validate({rule(3, A)}, kEverywhere, 2), (KN_Status{3, OV_ERROR_LIMIT}));
  EXPECT_EQ(scene.validate({rule(38, A, B)}, kEverywhere, 2), (KN_Status{3, OV_ERROR_LIMIT}));
  // Three errors are not more than three, so this run writes them. After that even a limit of 0
  // holds, because only new errors count.
  EXPECT_EQ(scene.validate({rule(3, A)}, kEverywhere, 3), KN_OK);
  EXPECT_EQ(scene.validate({rule(3, A)}, kEverywhere, 0), KN_OK);  // they are not new
}

using ValidateLog = ScratchUser;

TEST_F(ValidateLog, NamesTheRunsAndEndsWithTheReport) {
  set("LogFile", "1");
  testing::internal::CaptureStdout();
  {
    // The scene ends with this block, before the log is read.
    Scene scene;
    scene.add(A, box(0, 0, 10, 10));
    EXPECT_EQ(scene.validate({{43, 1, A, P, 0, 0, 1, 0}}, kEverywhere, 5), KN_OK);
  }
  testing::internal::GetCapturedStdout();
  const std::string log = read("OvprocLogFile");
  std::size_t at = 0;
  // Each search starts where the last text was found, so the texts must come in this order.
  for (const char* text :
       {"KN_Graph_Validate\n", "-\n$Overlay1 - Integrate\n-", "VALIDATION",
        "$Overlay3 - Second Phase Step 2", "$Overlay4 - Area Container", "$Overlay5",
        "Rule : 43\nClass 1: A\nSubtype: 0\nClass 2: P\nTotal (multi-part) errors: 1\n",
        "        1   1   0\n"})
    ASSERT_NE(at = log.find(text, at), std::string::npos) << text;
}

// Errors of all kinds are to be added, updated and deleted, and features updated.
struct Changed : Scene {
  // The first run leaves errors that the changes then outdate: the overlap of A1 and A2 shrinks
  // from 50 to 20, that of A3 and A4 vanishes, and the line's end moves to x = 12. The callbacks
  // are registered after that run and look up before_callback when called, so a test can set it
  // later.
  Changed() {
    for (const double x : {0, 5, 20, 25}) add(A, box(x, 0, x + 10, 10));
    add(L, line({{0, 20}, {10, 20}}));
    EXPECT_EQ(validate(rules), KN_OK);
    move(A, 2, box(8, 0, 18, 10));
    move(A, 4, box(50, 0, 60, 10));
    move(L, 1, line({{0, 20}, {12, 20}}));
    add(P, point(1, 1));
    KN_Engine_Register_CB_Process_Steps_Completed_Ex(context, [](void* h, void*, int32_t, int32_t) {
      return static_cast<memory_host::MemoryHost*>(h)->before_callback("Steps");
    });
    KN_Engine_Register_CB_Interrupt_Call_Ex(context, [](void* h, void*) {
      return static_cast<memory_host::MemoryHost*>(h)->before_callback("Interrupt");
    });
  }
  // Looks into the engine's own context to see whether a run has left classes open.
  bool has_open_classes() const { return static_cast<KN_Context*>(context)->classes.size() != 0; }

  // Initialised before the constructor's body, which already validates with it.
  const std::vector<KN_RuleInstance> rules{rule(3, A), rule(1, A), rule(21, L), rule(43, A, P)};
};

TEST(Validate, EveryCallbackCanStopIt) {
  // A first run records the name of each callback in order. The loop then repeats the run on a
  // fresh scene for the chosen places in that list and stops it there.
  std::vector<std::string> calls;
  Changed undisturbed;
  undisturbed.host.before_callback = [&](const std::string& callback) {
    calls.push_back(callback);
    return KN_OK;
  };
  ASSERT_EQ(undisturbed.validate(undisturbed.rules), KN_OK);

  // A refused Feature_Free keeps its feature, and steps are many.
  for (std::size_t stop = 0; stop < calls.size(); ++stop) {
    // The remainder is taken of the place among all callbacks, not among the steps alone.
    if (calls[stop] == "Feature_Free" || (calls[stop] == "Steps" && stop % 8)) continue;
    Changed scene;
    std::size_t call = 0;
    scene.host.before_callback = [&](const std::string&) {
      // The counter runs on past the stop, so the same function lets the second validation below
      // go through. That run must reach the errors of the undisturbed one.
      return call++ == stop ? KN_Status{7, 77} : KN_OK;
    };
    EXPECT_EQ(scene.validate(scene.rules).code, calls[stop] == "ErrorInfo_Get" ? 128 : 77)
        << calls[stop];
    EXPECT_FALSE(scene.has_open_classes()) << calls[stop];
    EXPECT_EQ(scene.validate(scene.rules), KN_OK) << calls[stop];
    EXPECT_EQ(scene.errors(), undisturbed.errors()) << calls[stop];
  }
}

TEST(Validate, CanBeInterruptedButNotEnteredTwice) {
  Changed scene;
  const auto area = write_shape(box(0, 0, 1, 1));
  bool waited = false;
  scene.host.before_callback = [&](const std::string& callback) {
    // The exchange lets this happen only at the first feature read. At that point the outer run
    // has its classes open, and the inner call must be refused without closing them.
    if (callback == "Get_Next_Feature" && !std::exchange(waited, true)) {
      EXPECT_EQ(KN_Graph_Validate(area.data(), scene.graph(), nullptr, -1, nullptr), engine(31));
      EXPECT_TRUE(scene.has_open_classes());
      // The run has to ask for an interrupt after this pause, as no other callback returns the 77
      // expected below.
      std::this_thread::sleep_for(std::chrono::milliseconds(260));
    }
    return callback == "Interrupt" ? KN_Status{7, 77} : KN_OK;
  };
  EXPECT_EQ(scene.validate(scene.rules), (KN_Status{7, 77}));
  EXPECT_FALSE(scene.has_open_classes());
}

// Also where many errors have changed, for which it makes further runs.
TEST(Validate, AnnouncesItsSteps) {
  // Static, because the callback is a plain function pointer and its lambda can capture nothing.
  // It must be cleared before each run.
  static std::vector<std::pair<int32_t, int32_t>> steps;  // done, of all
  Scene scene;
  for (int i = 0; i < 40; ++i) scene.add(A, box(i * 2, 0, i * 2 + 3, 10));
  KN_Engine_Register_CB_Process_Steps_Completed(scene.context,
                                                [](void*, int32_t done, int32_t total) {
                                                  steps.emplace_back(done, total);
                                                  return KN_OK;
                                                });
  // At width 3 neighbours overlap by 1, at width 4 by 2, so the second round changes every
  // overlap.
  for (const double width : {3, 4}) {
    steps.clear();
    for (int i = 0; i < 40; ++i) scene.move(A, i + 1, box(i * 2, 0, i * 2 + width, 10));
    EXPECT_EQ(scene.validate({rule(3, A), rule(1, A), rule(16, A, P)}), KN_OK);
    EXPECT_EQ(steps.back(), std::pair(152, 152));
    // Pairs compare by the steps done first, so sorted means that progress never goes back.
    EXPECT_TRUE(std::ranges::is_sorted(steps));
  }
}

}  // namespace
