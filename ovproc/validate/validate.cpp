/*
 * Runs one validation phase over the classified store: it offers faces, segments or vertices to
 * the request's rule check and turns the answers into features or pairs. ov_validate_run() picks
 * the mode and checks the request, then a Phase does the walks and is used once, since run() also
 * frees its triple set. The two lists of places say which rules are offered at segments and at
 * vertices. Each offer goes through answer_, which has to be handed on or emptied before the next
 * element. In the step for lines, segments are finished before vertices, because vertices are
 * judged with the errors found along their segments.
 */
#include "ovproc/validate/validate.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "glenvor/validate.h"
#include "ovproc/base/triple_set.h"
#include "ovproc/output/class_records.h"
#include "ovproc/output/results.h"
#include "ovproc/output/store_vertices.h"
#include "runtime/log.h"

namespace {

// ---- Which type of rules is offered where

using Types = std::span<const int32_t>;

constexpr int32_t kOfFaces[] = {KN_RULE_AREAS_APART,       KN_RULE_AREAS_WITHIN,
                                KN_RULE_AREAS_SAME_GROUND, KN_RULE_AREAS_SUBDIVIDE,
                                KN_RULE_AREA_WITHIN_ONE,   KN_RULE_AREAS_APART_FROM};
constexpr int32_t kOfSegments[] = {
    KN_RULE_AREAS_SEAMLESS,       KN_RULE_LINES_ON_OUTLINES,  KN_RULE_LINES_APART,
    KN_RULE_LINES_UNCROSSED,      KN_RULE_LINES_ON_LINES,     KN_RULE_LINES_APART_FROM,
    KN_RULE_OUTLINES_ON_LINES,    KN_RULE_LINE_RUNS_ONCE,     KN_RULE_LINE_WITHOUT_LOOPS,
    KN_RULE_OUTLINES_ON_OUTLINES, KN_RULE_LINES_MEET_AT_ENDS, KN_RULE_LINES_UNCROSSED_BY,
    KN_RULE_LINES_MEET_AT_ENDS_OF};
constexpr int32_t kOfLineVertices[] = {
    KN_RULE_LINES_ON_OUTLINES,  KN_RULE_LINES_APART,        KN_RULE_LINES_UNCROSSED,
    KN_RULE_ENDS_CONNECTED,     KN_RULE_ENDS_BRANCH,        KN_RULE_LINES_JOIN_ONCE,
    KN_RULE_LINES_ON_LINES,     KN_RULE_LINES_APART_FROM,   KN_RULE_LINE_RUNS_ONCE,
    KN_RULE_LINE_WITHOUT_LOOPS, KN_RULE_LINES_MEET_AT_ENDS, KN_RULE_LINE_IN_ONE_PIECE,
    KN_RULE_LINES_UNCROSSED_BY, KN_RULE_LINES_OPEN,         KN_RULE_LINES_MEET_AT_ENDS_OF};
constexpr int32_t kOfPoints[] = {
    KN_RULE_POINTS_ON_OUTLINES, KN_RULE_POINTS_INSIDE,  KN_RULE_AREA_HOLDS_ONE_POINT,
    KN_RULE_POINTS_ON_LINES,    KN_RULE_POINTS_ON_ENDS, KN_RULE_POINTS_APART,
    KN_RULE_POINTS_ON_POINTS,   KN_RULE_ENDS_ON_POINTS, KN_RULE_AREA_HOLDS_POINTS};
constexpr int32_t kOfLinesInAreas[] = {KN_RULE_LINE_WITHIN_ONE};

// An empty list means that nothing is offered at that kind of element. The place in kModes is the
// mode itself, so a new mode needs its row at the matching place.
struct Mode {
  Types at_segments, at_vertices;
};
// By OvValidationMode.
constexpr Mode kModes[] = {{kOfFaces, {}},
                           {kOfSegments, kOfLineVertices},
                           {{}, kOfPoints},
                           {kOfLinesInAreas, kOfLinesInAreas}};

bool is_known(int32_t type) {
  // Types 1 to 50 pass, and of the higher ones only 63, 103 and 115. A request with type 51 is
  // refused.
  constexpr int32_t kLastInARow = 50, kStray = 63;
  return (type >= 1 && type <= kLastInARow) || type == kStray || type == kRuleSubdivisionApart ||
         type == kRuleOnePointInside;
}

// The codes of the records that say which area holds an area, and a line.
constexpr int32_t kAreaInArea = 7, kLineInArea = 14;

class Phase {
 public:
  // Members are initialized in the order of their declaration, and listed() reads request_. That
  // member must therefore stay declared above the two lists that are built from it.
  Phase(OvWorkArea& work, int32_t mode)
      : work_(work),
        pools_(work.pools),
        request_(work.params->request),
        mode_(mode),
        at_segments_(listed(kModes[mode].at_segments)),
        at_vertices_(listed(kModes[mode].at_vertices)),
        counts_segments_(mode == OV_STEP_LINES &&
                         std::ranges::count(rule_types(), KN_RULE_LINE_WITHOUT_LOOPS)),
        pairs_(ov_tripleset_new(work)) {}

  void run() {
    if (mode_ == OV_STEP_INTEGRATION)
      check_faces();
    else if (mode_ == OV_STEP_LINES_IN_AREAS)
      check_lines_in_areas();
    else
      check_elements();
    // Pairs are counted over the whole walk, so they can be judged only when the last element has
    // been offered.
    write_pairs();
    ov_tripleset_free(work_, pairs_);
  }

 private:
  Types rule_types() const { return Types(request_.RuleType, request_.RuleTypeCount); }

  // The places of such types in the request's list.
  std::vector<int32_t> listed(Types types) const {
    // Places are kept instead of types because the check is told the place. With the types 1 and
    // 40 in step 1, both are offered at segments, places 0 and 1, but only place 1 at vertices.
    std::vector<int32_t> places;
    for (int32_t i = 0; i < request_.RuleTypeCount; ++i)
      if (std::ranges::count(types, request_.RuleType[i])) places.push_back(i);
    return places;
  }

  // Here `rule` is a place in the request's list, not a type. answer_ is not emptied between
  // rules, so one element's errors from several rules come together in it.
  void offer(int32_t rule, OvRuleElement element, OvClassList* a, OvClassList* b = nullptr) {
    ov_check(request_.RuleCheckHook(&work_, rule, element, a, &answer_, b, pairs_));
  }

  void offer_all(std::span<const int32_t> rules, OvRuleElement element, OvClassList* a,
                 OvClassList* b = nullptr) {
    for (const int32_t rule : rules) offer(rule, element, a, b);
  }

  void replace_by_answer(OvClassList*& list) {
    // No errors means no features: the element's own list is given up, and the output finds
    // nothing to write there.
    if (answer_.empty()) return ov_classlist_free(pools_, list);
    if (!list) list = ov_classlist_new(pools_);
    // The swap hands over the entries of the answer. The old features land in answer_ and are
    // cleared from it, which leaves it empty for the next element.
    std::swap(*list, answer_);
    ov_classlist_clear(pools_, answer_);
  }

  // ---- Walks

  template <class Visit>
  void each_segment(Visit visit) {
    for (OvHalfSegment* half = ov_yskip_first_inside(work_); !half->end_mark;
         half = ov_yskip_next(work_, half)) {
      // The walk meets each segment at both of its ends. Taking the first half alone makes the
      // visit happen once.
      if (!half->is_first()) continue;
      visit(*half);
    }
  }

  // ---- The integration

  // Every face lies right of some segment. Where areas and errors are built from their borders, a
  // segment keeps on each side only what ends there.
  void check_faces() {
    const bool borders_alone = work_.params->asked == OvAsked::borders;
    // With borders alone the walk is needed even without rules, since the lists of both sides
    // still have to be reduced to what ends there.
    if (!borders_alone && at_segments_.empty()) return;
    ov_each_class_record(work_, ov_walk_selected, [&](OvClassRecord& classes) {
      OvClassList right = errors_of_face(classes.right, borders_alone ? &classes.left : nullptr);
      if (!borders_alone) {
        ov_classlist_merge(pools_, classes.right, right);
        return ov_classlist_clear(pools_, right);
      }
      // Both faces are checked before either answer is merged, so each check sees the features
      // beyond the segment without the new errors.
      OvClassList left = errors_of_face(classes.left, &classes.right);
      ov_classlist_merge(pools_, classes.right, right);
      ov_classlist_merge(pools_, classes.left, left);
      // The full left list is saved because the next line shortens it. From left {1, 2, 9} and
      // right {2, 3} come left {1, 9} and right {3}; subtracting the shortened left list would
      // leave 2 on the right.
      ov_classlist_copy(pools_, classes.left, left);
      ov_classlist_subtract(pools_, classes.left, classes.right);
      ov_classlist_subtract(pools_, classes.right, left);
      ov_classlist_clear(pools_, right);
      ov_classlist_clear(pools_, left);
    });
  }

  // Regions are built only if their layer counts as many features.
  OvClassList errors_of_face(OvClassList& areas, OvClassList* beyond) {
    offer_all(at_segments_, OV_AT_FACE, &areas, beyond);
    for (const OvClassEntry* error = answer_.first; error; error = error->next) {
      // Layers count from 1 in keys and from 0 in the array. An error 12 in layer 3 raises the
      // count of layers[2] to at least 12.
      int32_t& highest = work_.params->layers[ov_key_layer(error->key) - 1].features;
      highest = std::max(highest, ov_key_feature(error->key));
    }
    // The entries pass to the caller, who has to clear them, and answer_ is empty again for the
    // next face.
    return std::exchange(answer_, {});
  }

  // ---- Steps 1 and 2

  // The output takes every key that is left for the number of an error, so no list is left out.
  void check_elements() {
    const auto prepare = [&](OvHalfSegment& half) {
      OvSegmentRecord& segment = *half.segment();
      segment.selected_left = true;  // the classification may have judged by areas alone
      if (!segment.classes->self) return;
      direct(segment);
      if (counts_segments_)
        ov_classlist_copy_renumber(pools_, *segment.classes->self, renumbered_[&segment]);
    };
    // This is a walk of its own before any check. check_segment() replaces the features of a
    // segment by errors, while the direction and the renumbered lists need the features.
    each_segment(prepare);
    ov_each_class_record(work_, ov_walk_all,
                         [&](OvClassRecord& classes) { check_segment(classes); });
    // By now the lists of the segments hold errors, and check_line_vertex() collects those as its
    // list b.
    ov_output_each_vertex(work_, ov_walk_all, [&](OvVertex& vertex, OvHalves halves) {
      if (!vertex.classes) return;
      if (mode_ == OV_STEP_LINES)
        check_line_vertex(vertex, halves);
      else
        check_point(vertex, halves);
      replace_by_answer(vertex.classes);
    });
  }

  // An error runs as the lowest feature along it does, if that is a line. Left to the order in
  // which the segments arrived, it could turn round in the next validation.
  void direct(OvSegmentRecord& segment) const {
    // Compares by layer first, then by feature without sign or flags. Feature 5 of layer 1 comes
    // before feature 3 of layer 2.
    const auto number = [](OvClassKey key) {
      return std::pair(ov_key_folded_layer(key), ov_key_abs(key) & kMaxFeature);
    };
    OvClassKey lowest = 0;
    for (const OvClassEntry* entry = segment.classes->self->first; entry; entry = entry->next)
      if (!lowest || number(entry->key) <= number(lowest)) lowest = entry->key;
    // The flag is set when the lowest feature is a line with a negative key. With an empty list
    // `lowest` stays 0, and the test for a negative key keeps the array from being asked for layer
    // 0.
    segment.sequence_flag =
        lowest < 0 && work_.params->layers[number(lowest).first - 1].type == OvKind::line;
  }

  void check_segment(OvClassRecord& classes) {
    // A segment along which nothing runs has no list of its own, and the check then gets null as
    // list a. An error found there still has a place, as replace_by_answer() makes a list.
    for (const int32_t rule : at_segments_) {
      if (request_.RuleType[rule] == KN_RULE_AREAS_SEAMLESS)
        offer(rule, OV_AT_SEGMENT, &classes.left, &classes.right);
      else
        offer(rule, OV_AT_SEGMENT, classes.self);
    }
    replace_by_answer(classes.self);
  }

  void check_line_vertex(OvVertex& vertex, OvHalves halves) {
    // The caller then finds no answer and drops the owners of the vertex. No renumbered list is
    // left behind, because the type that asks for them is also among kOfLineVertices.
    if (at_vertices_.empty()) return;
    OvClassList errors{}, segments{};
    for (const OvHalfSegment* half : halves) {
      OvSegmentRecord& segment = *half->segment();
      if (segment.classes->self) ov_classlist_merge(pools_, errors, *segment.classes->self);
      const auto renumbered = renumbered_.find(&segment);
      if (renumbered == renumbered_.end()) continue;
      ov_classlist_merge(pools_, segments, renumbered->second);
      // The first half leaves the list for the other end of the segment. At the second half both
      // ends have used it, so it is cleared and its entry removed.
      if (!half->is_first()) {
        ov_classlist_clear(pools_, renumbered->second);
        renumbered_.erase(renumbered);
      }
    }
    for (const int32_t rule : at_vertices_) {
      // There is no else: this type is offered twice at a vertex, first with the counted segments
      // and then with the errors like the others.
      if (request_.RuleType[rule] == KN_RULE_LINE_WITHOUT_LOOPS)
        offer(rule, OV_AT_COUNTED_VERTEX, vertex.classes, &segments);
      offer(rule, OV_AT_VERTEX, vertex.classes, &errors);
    }
    ov_classlist_clear(pools_, errors);
    ov_classlist_clear(pools_, segments);
  }

  // Only points ask what lies around them.
  void check_point(OvVertex& vertex, OvHalves halves) {
    const OvClassEntry* point = vertex.classes->first;
    while (point && !ov_key_is(work_, point->key, OvKind::point)) point = point->next;
    OvClassList around{};
    if (point) {
      ov_output_merge_sides(pools_, halves, around);
      // The segment that stands for a point can draw the two edges of a sharp tip together, and
      // then no side tells of that area.
      for (const OvClassEntry* entry = vertex.classes->first; entry; entry = entry->next)
        if (ov_key_is(work_, entry->key, OvKind::area))
          ov_classlist_insert(pools_, around, ov_key_abs(entry->key));
    }
    // Vertices without a point are offered too, with an empty list of areas.
    offer_all(at_vertices_, OV_AT_VERTEX, vertex.classes, &around);
    ov_classlist_clear(pools_, around);
  }

  // ---- Step 3

  // Here each line has segments of its own, between vertices with serials. Upright lines are
  // points.
  void check_lines_in_areas() {
    const auto at_vertex = [&](OvVertex& vertex, OvHalves halves) {
      if (vertex.classes) check_point(vertex, halves);
    };
    ov_output_each_vertex(work_, ov_walk_all, at_vertex);
    each_segment([&](OvHalfSegment& half) {
      // Vertices of outlines have serial 0, so this passes over segments that belong to no line.
      if (half.vertex->serial == 0) return;
      OvHalfSegment* const only[] = {&half};
      OvClassList beside{};
      ov_output_merge_sides(pools_, only, beside);
      // The areas on both sides are list a and the line itself is list b. The answer is not used
      // here; what counts is what the check adds to the pairs.
      offer_all(at_segments_, OV_AT_FACE, &beside, half.segment()->classes->self);
      ov_classlist_clear(pools_, beside);
    });
  }

  // ---- Pairs

  void write_pairs() {
    // Leaves before the output is opened, so a run without pairs opens none.
    if (ov_tripleset_size(pairs_) == 0) return;
    ov_output_open_binrel(work_);
    int32_t elements = 0;  // of the feature at hand
    for (OvTriple* pair = ov_tripleset_first(pairs_); pair; pair = ov_tripleset_next(pair)) {
      const auto write = [&](int32_t code, int32_t partner) {
        ov_output_write_binrel(work_, code, pair->a, partner, pair->count);
      };
      if (mode_ == OV_STEP_LINES || mode_ == OV_STEP_POINTS) {
        // Two lines that share one end have a count of 1 and are not written; with 2 they are. The
        // other kinds are written at any count.
        if (pair->kind != OV_PAIR_COMMON_ENDS || pair->count >= 2) write(pair->kind, pair->b);
      } else if (pair->b <= kMaxFeature) {
        // The entry with the bare feature number has to come before the partners of that feature,
        // as it sets the count they are measured by. If a feature has 3 elements, a partner
        // counted 3 times is written and one counted twice is not.
        elements = pair->count;
        if (mode_ == OV_STEP_INTEGRATION) write(kAreaInArea, pair->a);  // an area holds itself
      } else if (pair->count == elements) {
        write(mode_ == OV_STEP_INTEGRATION ? kAreaInArea : kLineInArea, pair->b);
      }
    }
  }

  OvWorkArea& work_;
  KN_PoolSet& pools_;
  const OverlayControlData& request_;
  const int32_t mode_;
  const std::vector<int32_t> at_segments_, at_vertices_;
  const bool counts_segments_;
  OvTripleSet* const pairs_;
  std::unordered_map<const OvSegmentRecord*, OvClassList> renumbered_;  // the lists of lines
  OvClassList answer_{};
};

void log_banner(const OvWorkArea& work) {
  if (!ov_logging(work)) return;
  KN_Log_Print_Both("\n\n");
  KN_Log_Section(work.log, "VALIDATION");
  KN_Log_Print_Both("\n");
}

}  // namespace

void ov_validate_run(OvWorkArea& work) {
  const OverlayControlData& request = work.params->request;
  if (request.RuleTypeCount == 0) return;
  log_banner(work);
  const bool is_step = work.params->markers.checks_elements;
  const int32_t mode = is_step ? request.ValidationMode : OV_STEP_INTEGRATION;
  // Checked before Phase uses the mode as a place in kModes. Step 3 is then free to carry any
  // type, while other modes need known ones throughout.
  if (is_step && (mode < OV_STEP_LINES || mode > OV_STEP_LINES_IN_AREAS)) throw OV_VALIDATION_MODE;
  const bool known =
      mode == OV_STEP_LINES_IN_AREAS ||
      std::all_of(request.RuleType, request.RuleType + request.RuleTypeCount, is_known);
  if (!known || !request.RuleCheckHook) throw OV_RULE_NOT_CHECKED;
  Phase(work, mode).run();
}
