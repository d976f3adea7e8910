// Most rules are one of two questions. Presence: is there a feature of class 2 where one of class 1
// is? Pairs: do two features meet where they may not? A table says for each type and element which
// question is put, and about which features. The few other checks follow their own counts.

#include "validate/rule_checks.h"

#include <array>
#include <initializer_list>
#include <span>

#include "ovproc/base/triple_set.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/validate/validate.h"
#include "request/feature_assembly.h"
#include "validate/validation.h"

namespace {

using Member = KN_RuleMember;
using Members = std::span<const Member>;
using Rule = KN_RuleRecord;

// ---- Which features a check is about

using Filter = bool (*)(const Member&);

bool area(const Member& m) {
  return m.geometry == OvKind::area;
}
bool line(const Member& m) {
  return m.geometry == OvKind::line;
}
bool point(const Member& m) {
  return m.geometry == OvKind::point;
}
bool upright(const Member& m) {
  return line(m) && m.upright;
}
bool line_end(const Member& m) {
  return line(m) && (m.ends || m.upright);
}
bool line_inside(const Member& m) {
  return line(m) && !m.ends;
}

// ---- An element

struct Element {
  OvWorkArea& work;
  KN_RuleChecks& checks;
  int32_t error_kind;  // of what is found here
  const OvClassList* list_b;
  OvTripleSet* pairs;
  Members a{}, b{};

  void report(const KN_Tuple& error, const Member& carrier) const {
    int32_t number = KN_Validate_Add_Error(checks.image, error_kind, error);
    if (error_kind == KN_FTYPE_AREA_ERROR)
      number = KN_Validate_Add_Error_Area(checks.image, number);
    checks.errors.push_back(ov_make_key(work.pools, carrier.layer, number));
  }
  void report(const Rule& rule, const Member& m) const {
    report(KN_Validate_Error(rule.id, m.feature), m);
  }
  OvTriple* pair(int32_t kind, int32_t first, int32_t second) const {
    KN_RecordPool_Count(work.pools);  // most pairs are there, and take no record
    return ov_tripleset_find_or_insert(work, pairs, kind, first, second);
  }
  void count(int32_t kind, int32_t first, int32_t second) const {
    ++pair(kind, first, second)->count;
  }

  // Of a vertex in step 1: whether the same error runs along a segment here.
  bool ends_stretch_of(const KN_Tuple& error) const {
    int32_t number;
    if (!list_b || list_b->empty() ||
        !KN_TupleMap_Find(KN_Errors_Of(checks.image, KN_FTYPE_LINE_ERROR).numbers, error, number))
      return false;
    const OvClassEntry* entry = list_b->first;
    while (entry && ov_key_feature(entry->key) != number) entry = entry->next;
    return entry;
  }
};

KN_FTYPE kind_of(OvKind geometry) {
  return geometry == OvKind::area   ? KN_FTYPE_AREA
         : geometry == OvKind::line ? KN_FTYPE_LINE
                                    : KN_FTYPE_POINT;
}

// Step 3 reads upright lines as a layer of points.
Members decode(const Element& at, const OvClassList* list, std::vector<Member>& members) {
  const OvParamBlock& params = *at.work.params;
  members.clear();
  for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next) {
    const int32_t layer = ov_key_folded_layer(entry->key);
    if (layer > params.layer_count) throw OV_NO_SUCH_LAYER;
    OvKind geometry = params.layers[layer - 1].type;
    if (geometry == OvKind::point && params.checks_lines_in_areas()) geometry = OvKind::line;
    const int32_t number = ov_key_abs(entry->key) & kMaxFeature;
    const KN_IdEntry* feature =
        KN_IdMap_Find_Record(at.checks.image.kind(kind_of(geometry)).ids, number);
    if (!feature) throw OV_NO_SUCH_FEATURE;
    members.push_back({.feature = feature,
                       .geometry = geometry,
                       .layer = layer,
                       .number = number,
                       .count = ov_entry_count(*entry),
                       .ends = entry->key < 0,
                       .doubled = ov_key_layer(entry->key) != layer,
                       .upright = ov_entry_is_flagged(*entry)});
  }
  return members;
}

// Both are in the order of the keys.
void mark_going_on(std::vector<Member>& members, const OvClassList* beyond) {
  const OvClassEntry* entry = beyond ? beyond->first : nullptr;
  for (Member& m : members) {
    const OvClassKey key = (m.layer - 1) << kFeatureBits | m.number;
    while (entry && entry->key < key) entry = entry->next;
    m.goes_on = entry && entry->key == key;
  }
}

// The rules of a type that name the class of a feature here, in their order.
KN_Rules concerned(const Element& at, int32_t type) {
  std::vector<const Rule*>& rules = at.checks.concerned;
  rules.clear();
  int32_t last_class = 0;
  for (const Members members : {at.a, at.b}) {
    for (const Member& m : members) {
      if (std::exchange(last_class, m.feature->class_number) == m.feature->class_number) continue;
      const KN_Rules more = at.checks.rules.of(last_class, type);
      rules.insert(rules.end(), more.begin(), more.end());
    }
  }
  std::ranges::sort(rules);
  rules.erase(std::unique(rules.begin(), rules.end()), rules.end());
  return rules;
}

bool has_first(Members members, const Rule& rule, Filter is) {
  return std::ranges::any_of(members,
                             [&](const Member& m) { return is(m) && rule.matches1(*m.feature); });
}
bool has_second(Members members, const Rule& rule, Filter is) {
  return std::ranges::any_of(members,
                             [&](const Member& m) { return is(m) && rule.matches2(*m.feature); });
}

bool holds(Members members, const Member& wanted) {
  return std::ranges::any_of(members, [&](const Member& m) { return m.feature == wanted.feature; });
}

// Calls visit(a, b) for every two features that pass the filter, in the order of the list. Two that
// both go on beyond a segment do not begin or end together there.
template <class Visit>
void each_pair(Members members, Filter is, Visit visit) {
  for (auto a = members.begin(); a != members.end(); ++a) {
    if (!is(*a)) continue;
    for (auto b = a + 1; b != members.end(); ++b)
      if (!(a->goes_on && b->goes_on) && is(*b)) visit(*a, *b);
  }
}

bool matches(const Rule& rule, const Member& first, const Member& second) {
  return rule.matches1(*first.feature) && rule.matches2(*second.feature);
}

// ---- Checks. Each is for all concerned rules of one type.

using Check = void (*)(const Element& at, KN_Rules rules);

template <void (*check)(const Element&, const Rule&)>
void for_each(const Element& at, KN_Rules rules) {
  for (const Rule* rule : rules) check(at, *rule);
}

template <Filter tested, Filter wanted>
void needs(const Element& at, const Rule& rule) {
  if (has_second(at.a, rule, wanted)) return;
  for (const Member& m : at.a)
    if (tested(m) && rule.matches1(*m.feature)) at.report(rule, m);
}

// Two features may meet in spite of the rule if this says so.
using Excuse = bool (*)(const Element& at, const Member& a, const Member& b, const KN_Tuple& error);

bool never(const Element&, const Member&, const Member&, const KN_Tuple&) {
  return false;
}
bool along_stretch(const Element& at, const Member&, const Member&, const KN_Tuple& error) {
  return at.ends_stretch_of(error);
}
bool end_to_end(const Element& at, const Member& a, const Member& b, const KN_Tuple& error) {
  const auto ends = [](const Member& m) { return line_end(m) || m.doubled; };
  return (ends(a) && ends(b)) || at.ends_stretch_of(error);
}
bool neither_upright(const Element&, const Member& a, const Member& b, const KN_Tuple&) {
  return !a.upright && !b.upright;
}

template <Filter paired, Excuse excused = never>
void apart(const Element& at, const Rule& rule) {
  each_pair(at.a, paired, [&](const Member& a, const Member& b) {
    const bool in_order = matches(rule, a, b);
    if (a.feature == b.feature || !(in_order || matches(rule, b, a))) return;
    const KN_Tuple error = in_order ? KN_Validate_Error(rule.id, a.feature, b.feature)
                                    : KN_Validate_Error(rule.id, b.feature, a.feature);
    if (!excused(at, a, b, error)) at.report(error, a);
  });
}

// ---- Areas

void same_ground(const Element& at, const Rule& rule) {
  if (!has_first(at.a, rule, area))
    for (const Member& m : at.a)
      if (rule.matches2(*m.feature)) at.report(KN_Validate_Error(rule.id, nullptr, m.feature), m);
  needs<area, area>(at, rule);
}

// The lists are the two sides of a segment.
void seamless(const Element& at, const Rule& rule) {
  const bool left = has_first(at.a, rule, area), right = has_second(at.b, rule, area);
  if (left != right)
    at.report(KN_Tuple{rule.id, rule.class1, 0, 0, 0}, (left ? at.a : at.b).front());
}

// Counts the element for a pair if its area is among these. Both come in the order of the areas'
// numbers, so that the search goes on where the last one has ended.
bool count_if_there(OvTriple& pair, Members& areas) {
  const auto found = std::ranges::find_if(
      areas, [&](const Member& m) { return area(m) && ov_pair_key(m.number) >= pair.b; });
  areas = Members(found, areas.end());
  if (areas.empty() || ov_pair_key(areas.front().number) != pair.b) return false;
  ++pair.count;
  return true;
}

// Counts the element for each feature of class 1, and for each area of class 2 that has held it
// everywhere so far. In a heap these soon are few, however many areas lie over the feature.
template <Members Element::*held, Members Element::*holders>
void count_holders(const Element& at, const Rule& rule) {
  for (const Member& m : at.*held) {
    if (!rule.matches1(*m.feature)) continue;
    const int32_t key = ov_pair_key(m.number);
    KN_RuleHolders& known = at.checks.holders[int64_t{rule.id} << 32 | m.number];
    if (!known.all) {
      known.all = at.pair(rule.id, key, m.number);
      for (const Member& holder : at.*holders)
        if (&holder != &m && area(holder) && rule.matches2(*holder.feature))
          known.holding.push_back(at.pair(rule.id, key, ov_pair_key(holder.number)));
    }
    ++known.all->count;
    Members areas = at.*holders;
    std::erase_if(known.holding, [&](OvTriple* pair) { return !count_if_there(*pair, areas); });
  }
}

// ---- Lines

// The store doubles a line that runs along a segment again in the same direction. One that turns
// back stands there with both signs.
void runs_once(const Element& at, const Rule& rule) {
  for (const Member& m : at.a)
    if (line(m) && rule.matches1(*m.feature) && (m.doubled || holds({at.a.data(), &m}, m)))
      at.report(rule, m);
}

// Each upright part of a line counts once at its place.
void upright_once(const Element& at, const Rule& rule) {
  for (const Member& m : at.a)
    if (upright(m) && m.count > 1 && rule.matches1(*m.feature)) at.report(rule, m);
}

void no_loop(const Element& at, const Rule& rule) {
  constexpr int32_t kSegmentsOfALoop = 4;
  for (const Member& m : at.b)
    if (line(m) && m.count >= kSegmentsOfALoop && rule.matches1(*m.feature)) at.report(rule, m);
}

// The lines of class 1 that end at a vertex, unless one runs through it.
struct Ends {
  int32_t ends = 0, uprights = 0;
  bool passed = false;
  const Member *first = nullptr, *second = nullptr, *first_upright = nullptr;

  Ends(Members members, const Rule& rule) {
    for (const Member& m : members) {
      if (!line(m) || !rule.matches1(*m.feature)) continue;
      if (m.upright && ++uprights == 1) first_upright = &m;
      if (m.ends && ++ends <= 2) (ends == 1 ? first : second) = &m;
      passed |= !m.ends && !m.upright;
    }
  }
};

void ends_connected(const Element& at, const Rule& rule) {
  const Ends here(at.a, rule);
  const Member* alone = here.uprights ? here.first_upright : here.first;
  if (alone && !here.passed && here.ends < 2) at.report(rule, *alone);
}

void ends_branch(const Element& at, const Rule& rule) {
  const Ends here(at.a, rule);
  if (here.passed || here.ends != (here.uprights ? 1 : 2)) return;
  const Member& other = here.uprights ? *here.first_upright : *here.second;
  at.report(KN_Validate_Error(rule.id, here.first->feature, other.feature), other);
}

bool any_matches(KN_Rules rules, const Member& first, const Member& second) {
  return std::ranges::any_of(rules,
                             [&](const Rule* rule) { return matches(*rule, first, second); });
}

// A common end counts once, however many rules ask.
void count_common_ends(const Element& at, KN_Rules rules) {
  each_pair(at.a, line, [&](const Member& a, const Member& b) {
    if (a.ends && b.ends && (any_matches(rules, a, b) || any_matches(rules, b, a)))
      at.count(OV_PAIR_COMMON_ENDS, std::min(a.number, b.number), std::max(a.number, b.number));
  });
}

void count_closed_lines(const Element& at, KN_Rules rules) {
  for (const Member& m : at.a)
    if (line(m) && m.doubled && any_matches(rules, m, m))
      at.count(OV_PAIR_CLOSED_LINE, m.number, m.number);
}

// The parts of a line are consecutive records of its image.
void upright_in_one_piece(const Element& at, const Rule& rule) {
  const KN_ImageTable& table = at.checks.image.kind(KN_FTYPE_LINE).geometry;
  for (const Member& m : at.a) {
    KN_ResultHeader next;
    if (upright(m) && rule.matches1(*m.feature) &&
        KN_ResultWriter_Read_Header(*table.cache, table.channel, m.feature->first_record + 1,
                                    next) &&
        next.label == m.number)
      at.report(rule, m);
  }
}

// ---- Points. List b has the areas around the vertex; those in list a too have their outline here.

void inside(const Element& at, const Rule& rule) {
  const auto on_outline = [&](const Member& m) {
    return rule.matches2(*m.feature) && holds(at.a, m);
  };
  for (const Member& m : at.a) {
    if (!point(m) || !rule.matches1(*m.feature)) continue;
    if (const auto outline = std::ranges::find_if(at.b, on_outline); outline != at.b.end())
      at.report(KN_Validate_Error(rule.id, m.feature, outline->feature), m);
    else if (!has_second(at.b, rule, area))
      at.report(rule, m);
  }
}

void count_points(const Element& at, const Rule& rule) {
  for (const Member& m : at.a) {
    if (!point(m) || !rule.matches2(*m.feature)) continue;
    for (const Member& holder : at.b)
      if (rule.matches1(*holder.feature) && !holds(at.a, holder))
        at.count(OV_PAIR_POINT_IN_AREA, ov_pair_key(holder.number), ov_pair_key(m.number));
  }
}

// ---- What each type checks where

enum Reads {
  kListA,
  kBothLists,  // list b holds features too
  kUprights,   // list a, in which the check looks for upright lines
  kRim,        // list a, of which list b tells what goes on
};

struct Row {
  std::initializer_list<int32_t> types;
  OvRuleElement element;
  Check check;
  Reads reads = kListA;
  int32_t implied_type = 0;  // whose rules are checked in place of the type's own
};

constexpr auto kA = &Element::a, kB = &Element::b;

constexpr Row kChecks[] = {
    {{KN_RULE_AREAS_APART, KN_RULE_AREAS_APART_FROM}, OV_AT_FACE, for_each<apart<area>>, kRim},
    {{KN_RULE_AREAS_WITHIN}, OV_AT_FACE, for_each<needs<area, area>>},
    {{KN_RULE_AREAS_SAME_GROUND, KN_RULE_AREAS_SUBDIVIDE}, OV_AT_FACE, for_each<same_ground>},
    {{KN_RULE_AREA_WITHIN_ONE, KN_RULE_AREAS_SUBDIVIDE},
     OV_AT_FACE,
     for_each<count_holders<kA, kA>>},
    {{KN_RULE_AREAS_SUBDIVIDE}, OV_AT_FACE, for_each<apart<area>>, kRim, kRuleSubdivisionApart},
    {{KN_RULE_LINE_WITHIN_ONE}, OV_AT_FACE, for_each<count_holders<kB, kA>>, kBothLists},
    {{KN_RULE_LINE_WITHIN_ONE}, OV_AT_VERTEX, for_each<count_holders<kA, kB>>, kBothLists},

    {{KN_RULE_AREAS_SEAMLESS}, OV_AT_SEGMENT, for_each<seamless>, kBothLists},
    {{KN_RULE_OUTLINES_ON_OUTLINES}, OV_AT_SEGMENT, for_each<needs<area, area>>},
    {{KN_RULE_OUTLINES_ON_LINES}, OV_AT_SEGMENT, for_each<needs<area, line>>},
    {{KN_RULE_LINES_ON_OUTLINES}, OV_AT_SEGMENT, for_each<needs<line, area>>},
    {{KN_RULE_LINES_ON_LINES}, OV_AT_SEGMENT, for_each<needs<line, line>>},
    {{KN_RULE_LINES_APART, KN_RULE_LINES_APART_FROM, KN_RULE_LINES_UNCROSSED,
      KN_RULE_LINES_UNCROSSED_BY, KN_RULE_LINES_MEET_AT_ENDS, KN_RULE_LINES_MEET_AT_ENDS_OF},
     OV_AT_SEGMENT,
     for_each<apart<line>>},
    {{KN_RULE_LINE_RUNS_ONCE, KN_RULE_LINE_WITHOUT_LOOPS}, OV_AT_SEGMENT, for_each<runs_once>},

    {{KN_RULE_LINES_UNCROSSED, KN_RULE_LINES_UNCROSSED_BY},
     OV_AT_VERTEX,
     for_each<apart<line_inside, along_stretch>>},
    {{KN_RULE_LINES_MEET_AT_ENDS, KN_RULE_LINES_MEET_AT_ENDS_OF},
     OV_AT_VERTEX,
     for_each<apart<line, end_to_end>>},
    {{KN_RULE_ENDS_CONNECTED}, OV_AT_VERTEX, for_each<ends_connected>},
    {{KN_RULE_ENDS_BRANCH}, OV_AT_VERTEX, for_each<ends_branch>},
    {{KN_RULE_LINES_JOIN_ONCE}, OV_AT_VERTEX, count_common_ends},
    {{KN_RULE_LINES_OPEN}, OV_AT_VERTEX, count_closed_lines},
    {{KN_RULE_LINE_WITHOUT_LOOPS}, OV_AT_COUNTED_VERTEX, for_each<no_loop>, kBothLists},

    {{KN_RULE_LINES_ON_OUTLINES}, OV_AT_VERTEX, for_each<needs<upright, area>>, kUprights},
    {{KN_RULE_LINES_ON_LINES}, OV_AT_VERTEX, for_each<needs<upright, line>>, kUprights},
    {{KN_RULE_LINES_APART}, OV_AT_VERTEX, for_each<apart<upright, along_stretch>>, kUprights},
    {{KN_RULE_LINES_UNCROSSED, KN_RULE_LINES_UNCROSSED_BY},
     OV_AT_VERTEX,
     for_each<apart<upright>>,
     kUprights},
    {{KN_RULE_LINES_APART_FROM}, OV_AT_VERTEX, for_each<apart<line, neither_upright>>, kUprights},
    {{KN_RULE_LINE_RUNS_ONCE, KN_RULE_LINE_WITHOUT_LOOPS},
     OV_AT_VERTEX,
     for_each<upright_once>,
     kUprights},
    {{KN_RULE_LINE_IN_ONE_PIECE}, OV_AT_VERTEX, for_each<upright_in_one_piece>, kUprights},

    {{KN_RULE_POINTS_ON_OUTLINES}, OV_AT_VERTEX, for_each<needs<point, area>>},
    {{KN_RULE_POINTS_ON_LINES}, OV_AT_VERTEX, for_each<needs<point, line>>},
    {{KN_RULE_POINTS_ON_ENDS}, OV_AT_VERTEX, for_each<needs<point, line_end>>},
    {{KN_RULE_POINTS_ON_POINTS}, OV_AT_VERTEX, for_each<needs<point, point>>},
    {{KN_RULE_ENDS_ON_POINTS}, OV_AT_VERTEX, for_each<needs<line_end, point>>},
    {{KN_RULE_POINTS_APART}, OV_AT_VERTEX, for_each<apart<point>>},
    {{KN_RULE_POINTS_INSIDE}, OV_AT_VERTEX, for_each<inside>, kBothLists},
    {{KN_RULE_AREA_HOLDS_POINTS, KN_RULE_AREA_HOLDS_ONE_POINT},
     OV_AT_VERTEX,
     for_each<count_points>,
     kBothLists},
    {{KN_RULE_AREA_HOLDS_ONE_POINT},
     OV_AT_VERTEX,
     for_each<inside>,
     kBothLists,
     kRuleOnePointInside},
};

constexpr int32_t kLastType = 50;

// By type: its rows, which end with null.
constexpr auto kRowsOfType = [] {
  constexpr std::size_t kMostRows = 3;
  std::array<std::array<const Row*, kMostRows + 1>, kLastType + 1> rows{};
  std::array<std::size_t, kLastType + 1> counts{};
  for (const Row& row : kChecks)
    for (const int32_t type : row.types) rows[type][counts[type]++] = &row;
  return rows;
}();

void check_type(Element& at, int32_t type, int32_t element, const OvClassList* a) {
  KN_RuleChecks& checks = at.checks;
  const bool has_uprights = checks.image.context->validation.rule_switch;
  for (const Row* const* next = kRowsOfType[type].data(); *next; ++next) {
    const Row& row = **next;
    if (row.element != element || (row.reads == kUprights && !has_uprights)) continue;
    if (at.a.empty()) at.a = decode(at, a, checks.a);
    if (row.reads == kRim) mark_going_on(checks.a, at.list_b);
    at.b = row.reads == kBothLists ? decode(at, at.list_b, checks.b) : Members{};
    row.check(at, concerned(at, row.implied_type ? row.implied_type : type));
  }
}

// Many errors can lie on one element, and in a sorted list each would have to be searched.
void hand_over(KN_PoolSet& pools, std::vector<OvClassKey>& errors, OvClassList& out) {
  std::ranges::sort(errors);
  errors.erase(std::unique(errors.begin(), errors.end()), errors.end());
  OvClassList found{};
  for (const OvClassKey error : errors) ov_classlist_insert(pools, found, error);
  ov_classlist_subtract(pools, found, out);
  ov_classlist_merge(pools, out, found);
  ov_classlist_clear(pools, found);
  errors.clear();
}

}  // namespace

int32_t KN_Rule_Check_Dispatch(OvWorkArea* work, int32_t rule, int32_t element, OvClassList* a,
                               OvClassList* out, OvClassList* b, OvTripleSet* pairs) {
  const OverlayControlData& request = work->params->request;
  const int32_t type = request.RuleType[rule];
  if (type < 1 || type > kLastType) return OV_NO_SUCH_RULE;
  const int32_t error_kind = element == OV_AT_FACE      ? KN_FTYPE_AREA_ERROR
                             : element == OV_AT_SEGMENT ? KN_FTYPE_LINE_ERROR
                                                        : KN_FTYPE_POINT_ERROR;
  KN_RuleChecks& checks = *static_cast<KN_RuleChecks*>(request.ValidationObject);
  Element at{*work, checks, error_kind, b, pairs};
  try {
    check_type(at, type, element, a);
    if (!checks.errors.empty()) hand_over(work->pools, checks.errors, *out);
    return 0;
  } catch (const OvprocStatEnum status) {
    return status;
  } catch (const KN_STATUS status) {
    if (status != KN_STATUS_ERROR_LIMIT) throw;
    return OV_ERROR_LIMIT;
  }
}
