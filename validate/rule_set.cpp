/*
 * Looks up what each type of rule needs in one table and turns the host's list of rules into an
 * indexed set. Registering checks the class numbers, copies the rules together with those they
 * imply, then sorts the records and files pointers to them by class. The lists by class keep the
 * sorted order, on which the binary searches of the set rest. The flags and the role of a class
 * are worked out from these lists and the table.
 */
#include "validate/rule_set.h"

#include <initializer_list>
#include <set>
#include <tuple>

#include "ovproc/validate/validate.h"

namespace {

constexpr uint32_t kAreas = KN_NEEDS_AREA_ERRORS, kLines = KN_NEEDS_LINE_ERRORS,
                   kPoints = KN_NEEDS_POINT_ERRORS, kWhole = KN_NEEDS_WHOLE_AREAS;
constexpr uint32_t kStep1 = KN_NEEDS_STEP_1, kStep2 = KN_NEEDS_STEP_2, kStep3 = KN_NEEDS_STEP_3;

// The types, by what they need and by how many classes they name. Those without a name check
// nothing.
struct TypeRow {
  uint32_t needs;
  std::initializer_list<int32_t> of_one_class, of_two_classes;
};

// row_of takes the first row that names a type. Standing in of_one_class also makes check_sides
// demand the same class and subtype on both sides.
const TypeRow kTypes[] = {
    {kAreas,
     {KN_RULE_AREAS_APART, kRuleSubdivisionApart, 2},
     {KN_RULE_AREAS_WITHIN, KN_RULE_AREAS_SAME_GROUND, KN_RULE_AREAS_SUBDIVIDE,
      KN_RULE_AREAS_APART_FROM}},
    {kAreas | kWhole, {}, {KN_RULE_AREA_WITHIN_ONE}},

    {kStep1 | kLines,
     {KN_RULE_AREAS_SEAMLESS, KN_RULE_LINES_JOIN_ONCE, KN_RULE_LINES_OPEN, 23, 24, 49},
     {KN_RULE_OUTLINES_ON_LINES, KN_RULE_OUTLINES_ON_OUTLINES, 27}},
    {kStep1 | kLines | kPoints,
     {KN_RULE_LINES_APART, KN_RULE_LINES_UNCROSSED, KN_RULE_LINE_RUNS_ONCE,
      KN_RULE_LINE_WITHOUT_LOOPS, KN_RULE_LINES_MEET_AT_ENDS, KN_RULE_LINE_IN_ONE_PIECE},
     {KN_RULE_LINES_ON_OUTLINES, KN_RULE_LINES_ON_LINES, KN_RULE_LINES_APART_FROM,
      KN_RULE_LINES_UNCROSSED_BY, KN_RULE_LINES_MEET_AT_ENDS_OF, 12}},
    {kStep1 | kPoints, {KN_RULE_ENDS_CONNECTED, KN_RULE_ENDS_BRANCH}, {}},
    {kStep1 | kAreas | kLines, {}, {63}},
    {kStep1 | kAreas | kLines | kPoints, {}, {9}},

    {kStep2 | kPoints,
     {KN_RULE_POINTS_APART},
     {KN_RULE_POINTS_ON_OUTLINES, KN_RULE_POINTS_INSIDE, KN_RULE_POINTS_ON_LINES,
      KN_RULE_POINTS_ON_ENDS, KN_RULE_POINTS_ON_POINTS, KN_RULE_ENDS_ON_POINTS, kRuleOnePointInside,
      14, 30, 32, 33, 36, 47, 50}},
    {kStep2 | kAreas | kPoints, {}, {17, 18}},
    {kStep2 | kAreas | kWhole, {}, {KN_RULE_AREA_HOLDS_POINTS}},
    {kStep2 | kAreas | kWhole | kPoints, {}, {KN_RULE_AREA_HOLDS_ONE_POINT}},

    {kStep3, {}, {KN_RULE_LINE_WITHIN_ONE}},
};

const TypeRow& row_of(int32_t type) {
  for (const TypeRow& row : kTypes)
    if (std::ranges::count(row.of_one_class, type) || std::ranges::count(row.of_two_classes, type))
      return row;
  throw KN_STATUS_RULE_TYPE;
}

// ---- Registering

struct Side {
  int32_t class_number, subtype, uses_subtype;
};

// The implied rule shares the identifier of the host's rule. Its needs are not added to the set's,
// since the row of the implying type already covers them.
void add_implied(KN_RuleSet& set, int32_t type, int32_t id, Side a, Side b) {
  set.rules.push_back({{type, id, a.class_number, b.class_number, a.subtype, b.subtype,
                        a.uses_subtype, b.uses_subtype},
                       true});
}

void add_rule(KN_RuleSet& set, const KN_RuleInstance& rule) {
  // These two types stand in the table, so the lookup below would accept them from a host; only
  // add_implied may enter them.
  if (rule.type == kRuleSubdivisionApart || rule.type == kRuleOnePointInside)
    throw KN_STATUS_RULE_TYPE;
  const uint32_t needs = KN_Rule_Needs(rule.type);
  set.needs |= needs;
  if (needs & kWhole) set.of_whole_areas.push_back(rule.id);
  set.rules.push_back({rule});

  const Side first{rule.class1, rule.subtype1, rule.uses_subtype1};
  const Side second{rule.class2, rule.subtype2, rule.uses_subtype2};
  // Each side gets a rule against itself: rule 7 of classes 3 and 5 implies one for 3 and 3 and
  // one for 5 and 5, both numbered 7.
  if (rule.type == KN_RULE_AREAS_SUBDIVIDE)
    for (const Side& side : {first, second})
      add_implied(set, kRuleSubdivisionApart, rule.id, side, side);
  if (rule.type == KN_RULE_AREA_HOLDS_ONE_POINT)
    add_implied(set, kRuleOnePointInside, rule.id, second, first);
}

void check_sides(const KN_RuleRecord& rule) {
  if (!std::ranges::count(row_of(rule.type).of_one_class, rule.type)) return;
  if (rule.class1 != rule.class2) throw KN_STATUS_RULE_TWO_CLASSES;
  if (rule.subtype1 != rule.subtype2) throw KN_STATUS_RULE_TWO_SUBTYPES;
}

// Step 1 reads the class for every rule but those of step 2, from the first rule on that is checked
// in a step at all.
int32_t flags_of_class(KN_Rules rules) {
  int32_t flags = 0;
  for (const KN_RuleRecord* rule : rules) {
    const uint32_t needs = KN_Rule_Needs(rule->type);
    if (!flags && !(needs & (kStep1 | kStep2 | kStep3))) continue;
    // A rule of step 3 sets bits 1 and 3, thus 2 + 8 = 10. After a rule of step 2, one of no step
    // still adds bit 1: 4 + 2 = 6.
    flags |= needs & kStep2 ? 1 << 2 : 1 << 1;
    if (needs & kStep3) flags |= 1 << 3;
  }
  return flags;
}

void index_rules(KN_RuleSet& set, int32_t classes) {
  // Reversed first, so that the stable sort leaves the later of two equal rules in front.
  std::ranges::reverse(set.rules);
  std::ranges::stable_sort(set.rules, {}, [](const KN_RuleRecord& rule) {
    return std::tie(rule.type, rule.class1, rule.class2);
  });
  std::ranges::sort(set.of_whole_areas);
  set.by_class.resize(classes);
  for (const KN_RuleRecord& rule : set.rules) {
    check_sides(rule);
    if (set.types.empty() || set.types.back() != rule.type) set.types.push_back(rule.type);
    // The records must not move from here on, or these pointers dangle. A rule with the same class
    // on both sides is entered once.
    set.by_class[rule.class1 - 1].push_back(&rule);
    if (rule.class2 != rule.class1) set.by_class[rule.class2 - 1].push_back(&rule);
  }
  for (const auto& rules : set.by_class) set.class_flags.push_back(flags_of_class(rules));
}

}  // namespace

uint32_t KN_Rule_Needs(int32_t type) {
  const uint32_t needs = row_of(type).needs;
  // A type with 16 + 4 gets 128 on top, thus 148; one of step 2 with points stays at 32 + 4 = 36.
  return needs & kStep1 && needs & kPoints ? needs | KN_NEEDS_STEP_1_POINTS : needs;
}

void KN_Validate_Register_Rules(KN_RuleSet& set, KN_RuleInstance* const* rules, int32_t classes) {
  std::vector<KN_RuleInstance> given;
  for (; rules && *rules; ++rules) given.push_back(**rules);
  // Comes before all else because index_rules uses the numbers, less 1, as indexes without a
  // check.
  for (const KN_RuleInstance& rule : given)
    for (const int32_t number : {rule.class1, rule.class2})
      if (number < 1 || number > classes) throw KN_STATUS_RULE_CLASS;

  std::set<int32_t> ids;
  for (const KN_RuleInstance& rule : given) {
    add_rule(set, rule);
    if (rule.id <= 0 || !ids.insert(rule.id).second) throw KN_STATUS_RULE_ID;
  }
  index_rules(set, classes);
}

KN_ClassRole KN_RuleSet_Class_Role(const KN_RuleSet& set, int32_t class_number) {
  KN_ClassRole role = KN_ClassRole::other;
  // Container wins whatever the order of the rules, so it returns at once, while contained has to
  // wait for the end of the list.
  for (const KN_RuleRecord* rule : set.by_class[class_number - 1]) {
    const uint32_t needs = KN_Rule_Needs(rule->type);
    if (!(needs & kWhole)) continue;
    if (rule->class1 == class_number) return KN_ClassRole::container;
    if (needs & kStep2) role = KN_ClassRole::contained;
  }
  return role;
}
