// Once the store is planar and classified, every relation shows in its class lists: two features
// meet where their keys stand on one segment or on one vertex. So there are two walks, over
// segments and over vertices, and a pass is a walk with a rule that says which keys make a pair.

#include "ovproc/output/relation_passes.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "ovproc/base/triple_set.h"
#include "ovproc/output/class_records.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/output/writers.h"

namespace {

using Keys = std::vector<OvClassKey>;

template <class Visit>
void for_each_key(const OvClassList* list, Visit visit) {
  for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next)
    visit(entry->key);
}

bool in_first_layer(OvClassKey key) {
  return ov_key_layer(key) == 1;
}

// The keys of some lists without their signs, each once.
void gather_features(Keys& features, std::initializer_list<const OvClassList*> lists) {
  features.clear();
  for (const OvClassList* list : lists)
    for_each_key(list, [&](OvClassKey key) { features.push_back(ov_key_abs(key)); });
  std::ranges::sort(features);
  features.erase(std::unique(features.begin(), features.end()), features.end());
}

// The pairs of one pass. A pair comes again with every segment and vertex that its features share,
// and these lie close together in the walk: a table of recent pairs spares most searches.
class Pairs {
 public:
  explicit Pairs(OvWorkArea& work)
      : work_(work),
        set_(ov_tripleset_new(work)),
        recent_(std::bit_ceil(std::min<uint32_t>(work.store.halves, kMostRecent))) {}

  OvTriple& add(OvClassKey a, OvClassKey b) {
    const uint32_t hash = (uint32_t(a) * 0x9E3779B1u + uint32_t(b)) * 0x85EBCA6Bu;
    OvTriple*& pair = recent_[uint64_t{hash} * recent_.size() >> 32];
    if (!pair || pair->a != a || pair->b != b) {
      KN_RecordPool_Count(work_.pools);
      pair = ov_tripleset_find_or_insert(work_, set_, 0, a, b);
    }
    return *pair;
  }

  // The set is gone afterwards.
  void write(OvRelatePass pass) {
    for (OvTriple* pair = ov_tripleset_first(set_); pair; pair = ov_tripleset_next(pair)) {
      KN_RecordPool_Count(work_.pools);
      ov_output_write_binrel(work_, static_cast<int32_t>(pass), pair->a, pair->b, pair->count);
    }
    ov_tripleset_free(work_, set_);
  }

 private:
  static constexpr uint32_t kMostRecent = 1 << 18;

  OvWorkArea& work_;
  OvTripleSet* set_;
  std::vector<OvTriple*> recent_;
};

// Whom a feature of layer 1 is paired with.
enum class Partners { others, second_layer };

bool pairs_with(OvClassKey a, OvClassKey b, Partners partners) {
  if (!in_first_layer(a)) return false;
  return partners == Partners::others ? ov_key_abs(a) != ov_key_abs(b) : !in_first_layer(b);
}

// ---- Segments

struct SegmentRules {
  Pairs& pairs;
  Keys features{};
  Keys ending{}, going_on{};

  void combine(const OvClassList* firsts, const OvClassList* seconds, Partners partners) {
    for_each_key(firsts, [&](OvClassKey a) {
      for_each_key(seconds, [&](OvClassKey b) {
        if (pairs_with(a, b, partners)) pairs.add(ov_key_abs(a), ov_key_abs(b));
      });
    });
  }

  void add_pair(OvClassKey a, OvClassKey b) {
    if (pairs_with(a, b, Partners::others)) pairs.add(ov_key_abs(a), ov_key_abs(b));
  }

  void add_both(OvClassKey a, OvClassKey b) {
    add_pair(a, b);
    add_pair(b, a);
  }

  // Tells the areas that end at the segment from those that also lie on its other side.
  void split_side(const OvClassList& side, const OvClassList& other_side) {
    ending.clear();
    going_on.clear();
    const OvClassEntry* other = other_side.first;
    for_each_key(&side, [&](OvClassKey area) {
      while (other && other->key < area) other = other->next;
      (other && other->key == area ? going_on : ending).push_back(area);
    });
  }

  void count_together(const OvClassList* list) {
    gather_features(features, {list});
    for (const OvClassKey a : features)
      for (const OvClassKey b : features) ++counted(a, b).count;
  }

  // The marker of a, or its pair with another.
  OvTriple& counted(OvClassKey a, OvClassKey b) {
    constexpr OvClassKey kLayerUp = 1 << kFeatureBits;
    return pairs.add(a + kLayerUp, a == b ? ov_key_feature(a) : b + kLayerUp);
  }

  void areas_across(const OvClassRecord& classes) {
    across(classes.left, classes.right);
    across(classes.right, classes.left);
  }

  void across(const OvClassList& side, const OvClassList& other_side) {
    split_side(side, other_side);
    for (const OvClassKey a : ending)
      for_each_key(&other_side, [&](OvClassKey b) { add_both(a, b); });
  }

  // The rim of what two areas have in common is outline of at least one of them. So it is enough to
  // look at the areas that end at a segment, however many others lie around it.
  void areas_same_side(const OvClassRecord& classes) {
    same_side(classes.left, classes.right);
    same_side(classes.right, classes.left);
  }

  void same_side(const OvClassList& side, const OvClassList& other_side) {
    split_side(side, other_side);
    for (const OvClassKey a : ending) {
      for (const OvClassKey b : ending) add_pair(a, b);
      for (const OvClassKey b : going_on) add_both(a, b);
    }
  }

  void areas_counted(const OvClassRecord& classes) {
    count_side(classes.left, classes.right);
    count_side(classes.right, classes.left);
  }

  // Counts the segments of an area's outline, and those of them whose inner side another covers
  // too. An area that ends in the midst of a covers the whole outline of a, perhaps, but never a.
  void count_side(const OvClassList& side, const OvClassList& other_side) {
    constexpr int32_t kNeverAll = INT32_MIN / 2;
    split_side(side, other_side);
    for (const OvClassKey a : ending) {
      ++counted(a, a).count;
      for (const OvClassKey b : ending)
        if (a != b) ++counted(a, b).count;
      for (const OvClassKey b : going_on) {
        ++counted(a, b).count;
        counted(b, a).count = kNeverAll;
      }
    }
  }

  void line_inside(const OvClassRecord& classes) {
    for_each_key(classes.self, [&](OvClassKey line) {
      if (!in_first_layer(line)) return;
      if (classes.left.empty() && classes.right.empty()) pairs.add(ov_key_abs(line), kNoArea);
      const OvClassEntry* right = classes.right.first;
      for_each_key(&classes.left, [&](OvClassKey area) {
        while (right && right->key < area) right = right->next;
        if (right && right->key == area) pairs.add(ov_key_abs(line), area);
      });
    });
  }

  void line_counted(const OvClassRecord& classes) {
    gather_features(features, {&classes.left, &classes.right});
    for_each_key(classes.self, [&](OvClassKey key) {
      if (!in_first_layer(key)) return;
      const OvClassKey line = ov_key_abs(key);
      ++pairs.add(line, line).count;
      for (const OvClassKey area : features) ++pairs.add(line, area).count;
    });
  }

  void line_along_outline(const OvClassRecord& classes) {
    combine(classes.self, classes.self, Partners::second_layer);
  }

  void lines_along(const OvClassRecord& classes) {
    combine(classes.self, classes.self, Partners::others);
  }

  void lines_counted(const OvClassRecord& classes) { count_together(classes.self); }
};

template <void (SegmentRules::*rule)(const OvClassRecord&)>
void over_segments(OvWorkArea& work, Pairs& pairs) {
  SegmentRules rules{pairs};
  ov_each_class_record(work, ov_walk_selected,
                       [&](const OvClassRecord& classes) { (rules.*rule)(classes); });
}

// Two areas that share ground. Mostly the outline of one bounds it within the other, and
// areas_across has found them there. So the first walk notes only those that end together, and the
// second one looks for an outline through their ground.
void over_common_ground(OvWorkArea& work, Pairs& pairs) {
  SegmentRules rules{pairs};
  std::unordered_map<OvClassKey, std::set<OvClassKey>> alike;
  const auto note = [&](const OvClassList& side, const OvClassList& other_side) {
    rules.split_side(side, other_side);
    for (std::size_t i = 1; i < rules.ending.size(); ++i)
      alike[rules.ending[i - 1]].insert(&rules.ending[i], &rules.ending.back() + 1);
  };
  ov_each_class_record(work, ov_walk_selected, [&](const OvClassRecord& classes) {
    note(classes.left, classes.right);
    note(classes.right, classes.left);
  });
  if (alike.empty()) return;
  ov_each_class_record(work, ov_walk_selected, [&](const OvClassRecord& classes) {
    rules.split_side(classes.left, classes.right);
    for (const OvClassKey a : rules.going_on) {
      const auto found = alike.find(a);
      if (found == alike.end()) continue;
      std::erase_if(found->second, [&](OvClassKey b) {
        const bool is_here = std::ranges::binary_search(rules.going_on, b);
        if (is_here) rules.add_both(a, b);
        return is_here;
      });
    }
  });
}

enum class Likeness { identical, congruent };

void compare_lines(const OvClassList* lines, Likeness likeness) {
  if (!lines || lines->empty()) throw OV_LINES_NONE;
  const OvClassEntry& one = *lines->first;
  if (likeness == Likeness::identical && ov_entry_count(one) > 1) throw OV_LINES_REPEATED;
  if (!one.next) throw OV_LINES_APART;
  const OvClassEntry& other = *one.next;
  if (other.next || std::abs(ov_key_layer(one.key) - ov_key_layer(other.key)) != 1)
    throw OV_LINES_REPEATED;
  if (likeness == Likeness::identical && (one.key < 0) != (other.key < 0)) throw OV_LINES_OPPOSED;
}

template <Likeness likeness>
void over_both_lines(OvWorkArea& work, Pairs&) {
  ov_each_class_record(work, ov_walk_selected,
                       [](const OvClassRecord& classes) { compare_lines(classes.self, likeness); });
}

// ---- Vertices

// A line that overshoots another by less than the tolerance is cut there, and the stub collapses:
// its end then also carries the key of an inner vertex. It passes through a vertex only when more
// of its segments meet there than its ends account for.
bool passes_through(const OvVertex& vertex, OvHalves halves, OvClassKey line) {
  const OvClassEntry* ends = vertex.classes->first;
  while (ends->key < -line) ends = ends->next;
  if (ends->key != -line) return true;
  int32_t segments = 0;
  for (const OvHalfSegment* half : halves) {
    const OvClassList* lines = half->segment()->classes->self;
    for (const OvClassEntry* entry = lines ? lines->first : nullptr; entry; entry = entry->next)
      if (ov_key_abs(entry->key) == line) segments += ov_entry_count(*entry);
  }
  return segments > ov_entry_count(*ends);
}

// At how many of the two a line must end at the vertex, where its key is negative.
enum class Ends { any, none, some, both };

bool ends_fit(OvClassKey a, OvClassKey b, Ends ends) {
  const int32_t count = (a < 0) + (b < 0);
  return ends == Ends::any || (ends == Ends::some ? count > 0 : count == (ends == Ends::both) * 2);
}

enum class Order { plain, partner_first };

// Vertices that follow each other mostly have the same features, and so the same pairs.
template <Partners partners, Ends ends = Ends::any, Order order = Order::plain>
void over_vertices(OvWorkArea& work, Pairs& pairs) {
  Keys keys, last;
  const auto visit = [&](const OvVertex& vertex, OvHalves halves) {
    if (!vertex.classes || vertex.classes->first == vertex.classes->last) return;
    keys.clear();
    for_each_key(vertex.classes, [&](OvClassKey key) {
      if (ends != Ends::none || (key > 0 && passes_through(vertex, halves, key)))
        keys.push_back(key);
    });
    if (keys == last) return;
    last = keys;
    for (const OvClassKey a : keys) {
      if (!in_first_layer(a)) continue;
      for (const OvClassKey b : keys) {
        if (!pairs_with(a, b, partners) || !ends_fit(a, b, ends)) continue;
        if (order == Order::plain) pairs.add(ov_key_abs(a), ov_key_abs(b));
        if (order == Order::partner_first) pairs.add(ov_key_abs(b), ov_key_abs(a));
      }
    }
  };
  ov_output_each_vertex(work, ov_walk_selected, visit);
}

// ---- Passes and codes

using Walk = void (*)(OvWorkArea& work, Pairs& pairs);

Walk walk_of(OvRelatePass pass) {
  using enum OvRelatePass;
  using enum Partners;
  using S = SegmentRules;
  switch (pass) {
    case areas_across:
      return over_segments<&S::areas_across>;
    case areas_around:
      return over_common_ground;
    case areas_same_side:
      return over_segments<&S::areas_same_side>;
    case areas_counted:
    case areas_counted_overlap:
      return over_segments<&S::areas_counted>;
    case line_inside:
      return over_segments<&S::line_inside>;
    case line_counted:
    case line_counted_covered:
      return over_segments<&S::line_counted>;
    case line_along_outline:
      return over_segments<&S::line_along_outline>;
    case lines_along:
      return over_segments<&S::lines_along>;
    case lines_counted:
    case lines_counted_overlap:
      return over_segments<&S::lines_counted>;
    case lines_identical:
      return over_both_lines<Likeness::identical>;
    case lines_congruent:
      return over_both_lines<Likeness::congruent>;

    case areas_at_vertex:
    case features_coincide:
    case points_coincide:
      return over_vertices<others>;
    case line_meets_outline:
    case point_on_outline:
    case feature_on_outline:
    case point_on_line:
      return over_vertices<second_layer>;
    case lines_at_end:
      return over_vertices<others, Ends::some>;
    case lines_inside:
      return over_vertices<others, Ends::none>;
    case lines_ends:
      return over_vertices<others, Ends::both>;
    case point_at_end:
      return over_vertices<second_layer, Ends::some>;
    case point_inside_line:
      return over_vertices<second_layer, Ends::none>;
    case line_has_point:
    case line_has_point_crossing:
      return over_vertices<second_layer, Ends::any, Order::partner_first>;
    case none:
      break;
  }
  return nullptr;
}

enum Trait {
  kOwnedVertices = 1,  // vertices carry the keys of lines and areas
  kWholePoints = 2,    // points carry the key of their feature, not one of their own
  kSurroundings = 4,   // the point output follows the passes; it leaves out a vertex's owners
};

struct CodeRow {
  OvRelateCode code;
  int32_t traits;
  OvRelatePass passes[3];
};

using C = OvRelateCode;
using P = OvRelatePass;

constexpr CodeRow kCodes[] = {
    {C::areas_adjoin, 0, {P::areas_across, P::areas_around}},
    {C::areas_interiors_meet, 0, {P::areas_same_side}},
    {C::areas_touch_along, 0, {P::areas_across, P::areas_same_side}},
    {C::areas_touch_at_points,
     kOwnedVertices,
     {P::areas_at_vertex, P::areas_across, P::areas_same_side}},
    {C::areas_outlines_meet, kOwnedVertices, {P::areas_at_vertex}},
    {C::areas_touch, kOwnedVertices, {P::areas_at_vertex, P::areas_same_side}},
    {C::areas_within, 0, {P::areas_counted}},
    {C::areas_overlap, 0, {P::areas_counted_overlap}},
    {C::areas_intersect, kOwnedVertices, {P::areas_at_vertex, P::areas_same_side}},
    {C::areas_disjoint, kOwnedVertices, {P::areas_at_vertex, P::areas_same_side}},

    {C::line_area_touch_along, 0, {P::line_along_outline, P::line_inside}},
    {C::line_area_meets_outline, kOwnedVertices, {P::line_meets_outline}},
    {C::line_area_interiors_meet, 0, {P::line_inside}},
    {C::line_area_within, 0, {P::line_inside, P::line_counted}},
    {C::line_area_covered, 0, {P::line_counted_covered}},
    {C::line_area_cross, 0, {P::line_inside, P::line_counted}},
    {C::line_area_runs_along, kOwnedVertices, {P::line_along_outline}},
    {C::line_area_touch_at_points,
     kOwnedVertices,
     {P::line_meets_outline, P::line_along_outline, P::line_inside}},
    {C::line_area_touch, kOwnedVertices, {P::line_meets_outline, P::line_inside}},
    {C::line_area_intersect, kOwnedVertices, {P::line_meets_outline, P::line_inside}},
    {C::line_area_disjoint, kOwnedVertices, {P::line_meets_outline, P::line_inside}},

    {C::lines_run_along, 0, {P::lines_along}},
    {C::lines_within, 0, {P::lines_counted}},
    {C::lines_overlap, 0, {P::lines_counted_overlap}},
    {C::lines_at_end, kOwnedVertices, {P::lines_at_end}},
    {C::lines_inner_vertex, kOwnedVertices, {P::lines_inside}},
    {C::lines_ends_meet, kOwnedVertices, {P::lines_ends}},
    {C::lines_touch, kOwnedVertices, {P::lines_at_end, P::lines_inside, P::lines_along}},
    {C::lines_cross, kOwnedVertices, {P::lines_inside, P::lines_along}},
    {C::lines_interiors_meet, kOwnedVertices, {P::lines_inside, P::lines_along}},
    {C::lines_intersect, kOwnedVertices, {P::lines_at_end, P::lines_inside, P::lines_along}},
    {C::lines_disjoint, kOwnedVertices, {P::lines_at_end, P::lines_inside, P::lines_along}},

    {C::point_area_interiors_meet, kOwnedVertices | kSurroundings, {}},
    {C::point_area_within, kOwnedVertices | kSurroundings, {}},
    {C::point_area_covered, kOwnedVertices | kSurroundings, {P::point_on_outline}},
    {C::point_area_cross, kOwnedVertices | kSurroundings, {}},
    {C::point_area_touch, kOwnedVertices | kSurroundings, {P::point_on_outline}},
    {C::point_area_on_outline, kOwnedVertices | kWholePoints, {P::feature_on_outline}},
    {C::point_area_intersect, kOwnedVertices | kSurroundings, {P::point_on_outline}},
    {C::point_area_disjoint, kOwnedVertices | kSurroundings, {P::point_on_outline}},

    {C::point_line_meet, kOwnedVertices, {P::point_on_line}},
    {C::point_line_at_end, kOwnedVertices, {P::point_at_end}},
    {C::point_line_interiors_meet, kOwnedVertices, {P::point_inside_line}},
    {C::point_line_within,
     kOwnedVertices,
     {P::line_has_point, P::point_at_end, P::point_inside_line}},
    {C::point_line_covered, kOwnedVertices, {P::line_has_point}},
    {C::point_line_touch, kOwnedVertices, {P::point_at_end, P::point_inside_line}},
    {C::point_line_cross,
     kOwnedVertices,
     {P::line_has_point_crossing, P::point_at_end, P::point_inside_line}},
    {C::point_line_disjoint, kOwnedVertices, {P::point_on_line}},

    {C::points_meet, kWholePoints, {P::features_coincide}},
    {C::points_within, 0, {P::points_coincide}},
    {C::points_overlap, 0, {P::points_coincide}},
    {C::points_disjoint, kWholePoints, {P::features_coincide}},

    {C::lines_identical, 0, {P::lines_identical}},
    {C::lines_congruent, 0, {P::lines_congruent}},
};

// A code without a row would find no pairs, and its relation hold for no feature.
constexpr bool has_all_codes() {
  int32_t code = 0;
  for (const CodeRow& row : kCodes)
    if (row.code != C{++code}) return false;
  return C{code} == C::last;
}
static_assert(has_all_codes());

CodeRow row_of(OvRelateCode code) {
  const CodeRow* row = std::ranges::find(kCodes, code, &CodeRow::code);
  return row != std::end(kCodes) ? *row : CodeRow{code, 0, {}};
}

void write_surroundings(OvWorkArea& work) {
  ov_output_open_points(work);
  ov_output_write_points(work);
  ov_output_close_points(work);
}

}  // namespace

void ov_relate_set_markers(OvParamBlock& params, OvRelateCode code) {
  const int32_t traits = row_of(code).traits;
  params.markers.per_feature = traits & kOwnedVertices;
  params.markers.points_carry_feature = traits & kWholePoints;
}

void ov_relate_report_pairs(OvWorkArea& work) {
  const OverlayControlData& request = work.params->request;
  if (!request.RelationSet || !request.RelatePairHook) return;
  const auto report = [&](OvClassKey key) {
    request.RelatePairHook(work.params, OV_HOOK_OPERATION, ov_key_layer(key), ov_key_feature(key));
  };
  const OvClassRecord* last = nullptr;
  ov_output_each_vertex(work, ov_walk_selected, [&](const OvVertex& vertex, OvHalves halves) {
    for_each_key(vertex.classes, report);
    for (const OvHalfSegment* half : halves) {
      const OvClassRecord* classes = half->segment()->classes;
      if (!half->is_first() || std::exchange(last, classes) == classes) continue;
      for_each_key(&classes->left, report);
      for_each_key(&classes->right, report);
      for_each_key(classes->self, report);
    }
  });
}

void ov_relate_run_passes(OvWorkArea& work, OvRelateCode code) {
  ov_output_open_binrel(work);
  if (work.params->no_features) return;
  const CodeRow row = row_of(code);
  for (const OvRelatePass pass : row.passes) {
    const Walk walk = walk_of(pass);
    if (!walk) break;
    Pairs pairs(work);
    walk(work, pairs);
    pairs.write(pass);
  }
  if (row.traits & kSurroundings) write_surroundings(work);
}
