// A relation is set algebra on the pairs that the passes find: "touches" is "has a vertex in
// common" less "covers the same side of an edge". Some relations hold when all parts of a feature
// take part, or only some; for these the links keep their parts until every run has been made.
// Where coordinates alone tell the relation of lines and areas (plain_pairs.h), no run reads them.
//
// Areas and points take one run, or one for each share of the areas (shares.h). Parts of lines that
// have no length are points, which further runs relate under the nearest relation that points have.
// Their links join those of the lines.
//
// A relation's way through the tables:
//
//   kPlans           here                                the runs that relate two kinds of features
//   kRelations       request/runs.cpp                    the code of a relation between them
//   kCodes           ovproc/output/relation_passes.cpp   the passes of a code
//   walk_of          there                               the pairs that a pass finds
//   form_of          relate/pairs.cpp                    how they are written, if not plainly
//   RunKind::judge   here                                which of them are related
//
// Codes and passes are listed in ovproc/base/relation_codes.h.

#include "relate/rules.h"

#include <algorithm>
#include <initializer_list>
#include <optional>
#include <span>

#include "host/progress.h"
#include "relate/drop_outs.h"
#include "relate/pairs.h"
#include "relate/plain_pairs.h"

namespace {

constexpr KN_OPTION kAdjoins = KN_OPTION_RELATE_ADJOINS;
constexpr KN_OPTION kInteriorsMeet = KN_OPTION_RELATE_INTERIORS_MEET;
constexpr KN_OPTION kTouchesAlong = KN_OPTION_RELATE_TOUCHES_ALONG;
constexpr KN_OPTION kTouchesAtPoints = KN_OPTION_RELATE_TOUCHES_AT_POINTS;
constexpr KN_OPTION kTouches = KN_OPTION_RELATE_TOUCHES;
constexpr KN_OPTION kWithin = KN_OPTION_RELATE_WITHIN;
constexpr KN_OPTION kCoveredBy = KN_OPTION_RELATE_COVERED_BY;
constexpr KN_OPTION kOverlaps = KN_OPTION_RELATE_OVERLAPS;
constexpr KN_OPTION kCrosses = KN_OPTION_RELATE_CROSSES;
constexpr KN_OPTION kRunsAlong = KN_OPTION_RELATE_RUNS_ALONG;
constexpr KN_OPTION kAtEnd = KN_OPTION_RELATE_AT_END;
constexpr KN_OPTION kInnerVertex = KN_OPTION_RELATE_INNER_VERTEX;
constexpr KN_OPTION kEndsMeet = KN_OPTION_RELATE_ENDS_MEET;
constexpr KN_OPTION kMeetsOutline = KN_OPTION_RELATE_MEETS_OUTLINE;
constexpr KN_OPTION kIntersects = KN_OPTION_RELATE_INTERSECTS;
constexpr KN_OPTION kDisjoint = KN_OPTION_RELATE_DISJOINT;
constexpr KN_OPTION kEquals = KN_OPTION_RELATE_EQUALS;

// ---- What the records of one run say

struct Findings {
  KN_Links certain = {};  // the features are related
  KN_Links parts = {};    // this part of a takes part
  KN_Links denied = {};   // the features are not, whatever a further run finds

  void operator+=(Findings other) {
    certain = std::move(certain) + std::move(other.certain);
    parts = std::move(parts) + std::move(other.parts);
    denied = std::move(denied) + std::move(other.denied);
  }
};

// A run is asked only for relations that its pairing has, and makes only the passes that these
// need. So whatever is left to a `default` below is the union of all that was found. Large sets are
// moved out of the records, not copied.
KN_Links everything(KN_RelateRecords& found) {
  KN_Links all = std::move(found.around);
  for (auto& [pass, links] : found.passes) all = std::move(all) + std::move(links);
  return all;
}

using enum OvRelatePass;

Findings area_area(KN_RelateRecords& found, KN_OPTION relation) {
  switch (relation) {
    case kTouchesAlong:
      return {found[areas_across] - found[areas_same_side]};
    case kTouchesAtPoints:
      return {found[areas_at_vertex] - found[areas_across] - found[areas_same_side]};
    case kTouches:
      return {found[areas_at_vertex] - found[areas_same_side]};
    case kWithin:
    case kCoveredBy:
      return {found.full};
    case kOverlaps:
      return {found[areas_counted_overlap] - found.full - found.full.reversed()};
    case kEquals:
      return {found.full & found.full.reversed()};
    default:
      return {everything(found)};
  }
}

Findings line_area(KN_RelateRecords& found, KN_OPTION relation) {
  const KN_Links& inside = found[line_inside];
  switch (relation) {
    case kTouchesAlong:
      return {.certain = found[line_along_outline], .denied = inside};
    case kTouchesAtPoints:
      return {.certain = found[line_meets_outline], .denied = inside + found[line_along_outline]};
    case kTouches:
      return {.certain = found[line_meets_outline], .denied = inside};
    case kWithin:
      return {.parts = inside & found.full};
    case kCoveredBy:
      return {.parts = found.full};
    case kCrosses:
      return {.certain = inside - found.full, .parts = inside & found.full};
    default:
      return {everything(found)};
  }
}

Findings point_area(KN_RelateRecords& found, KN_OPTION relation) {
  switch (relation) {
    case kTouchesAtPoints:
      return {.certain = found[point_on_outline], .denied = found.around};
    case kWithin:
    case kCrosses:
      return {.parts = found.around};
    case kCoveredBy:  // the segment that stands for a point can close a sharp tip around it
      return {.parts = found.around + found[point_on_outline]};
    default:
      return {everything(found)};
  }
}

// Unlike the points of a multipoint, each part of no length touches by itself.
Findings line_points_area(KN_RelateRecords& found, KN_OPTION relation) {
  if (relation == kTouchesAtPoints) return {found[point_on_outline] - found.around};
  return point_area(found, relation);
}

Findings line_line(KN_RelateRecords& found, KN_OPTION relation) {
  switch (relation) {
    case kTouchesAtPoints:
      return {KN_Links(found[lines_at_end]).of_features() -
              (found[lines_along] + found[lines_inside]).of_features()};
    case kWithin:
    case kCoveredBy:
      return {.parts = found.full};
    case kOverlaps: {
      const KN_Links nested = found.full + found.full.reversed();
      return {.certain = found[lines_counted_overlap] - nested, .parts = nested};
    }
    case kCrosses:
      return {found[lines_inside] - found[lines_along]};
    default:
      return {everything(found)};
  }
}

Findings point_line(KN_RelateRecords& found, KN_OPTION relation) {
  const KN_Links only_at_end = found[point_at_end] - found[point_inside_line];
  switch (relation) {
    case kTouchesAtPoints:
      return {only_at_end};
    case kWithin:
    case kCoveredBy:
      return {.parts = found[line_has_point] - only_at_end};
    default:
      return {everything(found)};
  }
}

Findings point_point(KN_RelateRecords& found, KN_OPTION) {
  return {.certain = std::move(found[features_coincide]),
          .parts = std::move(found[points_coincide])};
}

// ---- The runs of a pairing

// The tables that a run relates, and the rules for its records.
struct RunKind {
  KN_Setup setup;
  KN_Pairing pairing;
  KN_FTYPE tables[2];
  Findings (*judge)(KN_RelateRecords& found, KN_OPTION relation);
};

constexpr KN_FTYPE kAreas = KN_FTYPE_AREA, kLines = KN_FTYPE_LINE, kPoints = KN_FTYPE_POINT;

constexpr RunKind kAreasWithAreas{
    KN_Setup::Area_Relate_Area, KN_Pairing::area_area, {kAreas, kAreas}, area_area};
constexpr RunKind kLinesWithAreas{
    KN_Setup::Line_Relate_Area, KN_Pairing::line_area, {kLines, kAreas}, line_area};
constexpr RunKind kPointsWithAreas{
    KN_Setup::Point_Relate_Area, KN_Pairing::point_area, {kPoints, kAreas}, point_area};
constexpr RunKind kPointPartsWithAreas{
    KN_Setup::Line_Points_Relate_Area, KN_Pairing::point_area, {kPoints, kAreas}, line_points_area};
constexpr RunKind kLinesWithLines{
    KN_Setup::Line_Relate_Line, KN_Pairing::line_line, {kLines, kLines}, line_line};
constexpr RunKind kPointsWithLines{
    KN_Setup::Point_Relate_Line, KN_Pairing::point_line, {kPoints, kLines}, point_line};
constexpr RunKind kPointPartsWithLines{
    KN_Setup::Line_Points_Relate_Line, KN_Pairing::point_line, {kPoints, kLines}, point_line};
constexpr RunKind kPointsWithPoints{
    KN_Setup::Point_Relate_Point, KN_Pairing::point_point, {kPoints, kPoints}, point_point};
constexpr RunKind kPointPartsWithPoints{
    KN_Setup::Point_Parts_Relate, KN_Pairing::point_point, {kPoints, kPoints}, point_point};

// The relation that a run is given in place of the one asked for; without one it is not made.
struct Substitute {
  KN_OPTION asked;
  std::optional<KN_OPTION> given = {};
};

constexpr Substitute kForLinePointsInAreas[] = {{kTouchesAlong, kTouchesAtPoints},
                                                {kTouches, kTouchesAtPoints},
                                                {kCrosses, kWithin},
                                                {kRunsAlong, kMeetsOutline}};
constexpr Substitute kForLines[] = {{kEquals, kCoveredBy}};
constexpr Substitute kForLinePointsOnLines[] = {{kCrosses, kWithin},
                                                {kRunsAlong, kMeetsOutline},
                                                {kIntersects, kMeetsOutline},
                                                {kEquals, kCoveredBy},
                                                {kOverlaps},
                                                {kAtEnd},
                                                {kInnerVertex},
                                                {kEndsMeet}};
constexpr Substitute kForLinesOnLinePoints[] = {{kCrosses, kWithin},
                                                {kRunsAlong, kMeetsOutline},
                                                {kIntersects, kMeetsOutline},
                                                {kWithin},
                                                {kCoveredBy},
                                                {kEquals},
                                                {kOverlaps},
                                                {kAtEnd},
                                                {kInnerVertex},
                                                {kEndsMeet}};
constexpr Substitute kForLinePoints[] = {{kOverlaps, kWithin},
                                         {kRunsAlong, kInteriorsMeet},
                                         {kAtEnd, kOverlaps},
                                         {kIntersects, kInteriorsMeet},
                                         {kEquals, kCoveredBy},
                                         {kTouchesAtPoints},
                                         {kCrosses},
                                         {kInnerVertex},
                                         {kEndsMeet}};
constexpr Substitute kForPointsOnLines[] = {{kCrosses, kWithin}};
constexpr Substitute kForPointsOnLinePoints[] = {{kCoveredBy, kWithin},
                                                 {kCrosses, kWithin},
                                                 {kMeetsOutline, kInteriorsMeet},
                                                 {kTouchesAtPoints},
                                                 {kAtEnd}};

// Which of the two tables must have records for a run to be made.
enum class Needs { nothing, first, second, either, both };

using Side = KN_RelateInput KN_RelateInputs::*;
constexpr Side kFirst = &KN_RelateInputs::first, kSecond = &KN_RelateInputs::second;

struct Turn {
  const RunKind& kind;
  Needs needs = Needs::nothing;
  std::span<const Substitute> substitutes = {};
  Side sides[2] = {kFirst, kSecond};
  bool changes_sides = false;  // a is of layer 2
};

constexpr Turn kAreaAreaTurns[] = {{kAreasWithAreas}};
constexpr Turn kLineAreaTurns[] = {{kLinesWithAreas, Needs::first},
                                   {kPointPartsWithAreas, Needs::first, kForLinePointsInAreas}};
constexpr Turn kPointAreaTurns[] = {{kPointsWithAreas}};
constexpr Turn kLineLineTurns[] = {
    {kLinesWithLines, Needs::either, kForLines},
    {kPointPartsWithLines, Needs::both, kForLinePointsOnLines, {kFirst, kFirst}},
    {kPointPartsWithLines, Needs::both, kForLinePointsOnLines},
    {kPointPartsWithLines, Needs::both, kForLinesOnLinePoints, {kFirst, kFirst}, true},
    {kPointPartsWithLines, Needs::both, kForLinesOnLinePoints, {kSecond, kFirst}, true},
    {kPointPartsWithPoints, Needs::either, kForLinePoints}};
constexpr Turn kPointLineTurns[] = {{kPointsWithLines, Needs::second, kForPointsOnLines},
                                    {kPointPartsWithPoints, Needs::second, kForPointsOnLinePoints}};
constexpr Turn kPointPointTurns[] = {{kPointsWithPoints}};

struct Plan {
  std::span<const Turn> turns;
  std::initializer_list<KN_OPTION> relations;
  KN_STATUS refusal = KN_STATUS_RELATION_OPTION;
};

// By KN_Pairing.
constexpr Plan kPlans[] = {
    {kAreaAreaTurns,
     {kAdjoins, kInteriorsMeet, kTouchesAlong, kTouchesAtPoints, kTouches, kWithin, kCoveredBy,
      kOverlaps, kMeetsOutline, kIntersects, kDisjoint, kEquals}},
    {kLineAreaTurns,
     {kInteriorsMeet, kTouchesAlong, kTouchesAtPoints, kTouches, kWithin, kCoveredBy, kCrosses,
      kRunsAlong, kMeetsOutline, kIntersects, kDisjoint}},
    {kPointAreaTurns,
     {kInteriorsMeet, kTouchesAtPoints, kWithin, kCoveredBy, kCrosses, kMeetsOutline, kIntersects,
      kDisjoint}},
    {kLineLineTurns,
     {kInteriorsMeet, kTouchesAtPoints, kWithin, kCoveredBy, kOverlaps, kCrosses, kRunsAlong,
      kAtEnd, kInnerVertex, kEndsMeet, kIntersects, kDisjoint, kEquals},
     KN_STATUS_LINES_RELATION},
    {kPointLineTurns,
     {kInteriorsMeet, kTouchesAtPoints, kWithin, kCoveredBy, kCrosses, kAtEnd, kMeetsOutline,
      kDisjoint}},
    {kPointPointTurns, {kInteriorsMeet, kWithin, kCoveredBy, kOverlaps, kDisjoint, kEquals}},
};

const Plan& plan_of(const KN_RelateCall& call) {
  return kPlans[static_cast<int32_t>(call.pairing.kinds)];
}

bool is_due(const Turn& turn, const KN_ClassImage& first, const KN_ClassImage& second) {
  const bool has_first = first.kind(turn.kind.tables[0]).geometry.records > 1;
  const bool has_second = second.kind(turn.kind.tables[1]).geometry.records > 1;
  const bool holds[] = {true, has_first, has_second, has_first || has_second,
                        has_first && has_second};
  return holds[static_cast<int32_t>(turn.needs)];
}

// Only where there is something to relate does the relation matter.
void check_relation(const KN_RelateCall& call, const KN_RelateInputs& inputs) {
  const Plan& plan = plan_of(call);
  const bool is_known = std::ranges::count(plan.relations, call.relation);
  for (const Turn& turn : plan.turns)
    if (!is_known && is_due(turn, *(inputs.*turn.sides[0]).image, *(inputs.*turn.sides[1]).image))
      throw plan.refusal;
}

std::optional<KN_OPTION> relation_for(const Turn& turn, KN_OPTION asked) {
  const auto substitute = std::ranges::find(turn.substitutes, asked, &Substitute::asked);
  return substitute != turn.substitutes.end() ? substitute->given : asked;
}

Findings run(const KN_RelateCall& call, const Turn& turn, const KN_RelateLayers& layers,
             KN_OPTION relation, std::optional<KN_RelationSet>& survivors) {
  KN_ClassImage* first = layers.share.image_of(*layers.sides[0]);
  KN_ClassImage* second = layers.share.image_of(*layers.sides[1]);
  if (!is_due(turn, *first, *second)) return {};
  const auto request = KN_New_Request(call.context());
  KN_Request_Setup(*request, turn.kind.setup, {.images = {first, second}});
  if (first->tile_status && !call.pairing.has_lines())
    request->control.DistressHook = KN_Service_Chunk_Status;
  if (survivors) survivors->listen(*request, layers);
  KN_Check(KN_Request_Run_Relate(*request, turn.kind.pairing, relation));
  KN_RelateRecords records = KN_Relate_Read_Records(*request, layers);
  KN_Interrupt_Poll(call.context(), &call.graph());  // which a short run does not
  Findings found = turn.kind.judge(records, relation);
  if (turn.changes_sides) found = {found.certain.reversed(), found.parts.reversed()};
  return found;
}

Findings run_turns(const KN_RelateCall& call, const KN_RelateInputs& inputs,
                   std::span<const int32_t> places, std::optional<KN_RelationSet>& survivors) {
  const KN_RelateShare share(call, inputs, places);
  Findings all;
  for (const Turn& turn : plan_of(call).turns) {
    const std::optional<KN_OPTION> relation = relation_for(turn, call.relation);
    if (!relation) continue;
    const KN_RelateLayers layers{inputs,
                                 share,
                                 {&(inputs.*turn.sides[0]), &(inputs.*turn.sides[1])},
                                 {turn.kind.tables[0], turn.kind.tables[1]}};
    all += run(call, turn, layers, *relation, survivors);
  }
  return all;
}

// ---- From parts to features

bool parts_suffice(const KN_RelateCall& call, const KN_RelateInputs& inputs, const KN_Link& pair,
                   int32_t parts) {
  const bool all = parts == inputs.parts_of(pair.a);
  switch (call.relation) {
    case kWithin:
    case kCoveredBy:
      return all;
    case kEquals:
      return all && (call.pairing.has_lines() || parts == inputs.parts_of(pair.b));
    case kOverlaps:
    case kCrosses:
      return !all;
    default:
      return true;
  }
}

// A part that meets several parts of b counts once.
KN_Links count_parts(const KN_RelateCall& call, const KN_RelateInputs& inputs,
                     const KN_Links& links) {
  std::vector<KN_Link> related;
  related.reserve(links.size());
  for (auto link = links.begin(); link != links.end();) {
    const KN_Link pair{link->a, link->b, 0, 0};
    int32_t parts = 0;
    for (const auto first = link; link != links.end() && link->a == pair.a && link->b == pair.b;
         ++link)
      parts += link == first || link->part_a != link[-1].part_a;
    if (parts_suffice(call, inputs, pair, parts)) related.push_back(pair);
  }
  return KN_Links(std::move(related));
}

}  // namespace

KN_RelateAnswer KN_Relate_Decide(const KN_RelateCall& call, const KN_RelateInputs& inputs) {
  check_relation(call, inputs);
  std::optional<KN_RelationSet> survivors;
  if (KN_Relate_Lists_Drop_Outs(call)) survivors.emplace(inputs);
  KN_PlainPairs plain = KN_Relate_Plain_Pairs(call, inputs);
  Findings found;
  for (const std::vector<int32_t>& places : plain.runs)
    found += run_turns(call, inputs, places, survivors);

  KN_RelateAnswer answer{&call.graph()};
  for (const KN_RelateInput* input : {&inputs.first, &inputs.second}) {
    for (const KN_IdEntry& entry : input->features().entries) {
      const auto place = static_cast<int32_t>(answer.features.size());
      answer.features.push_back({entry.class_number, entry.id, input == &inputs.first,
                                 survivors && survivors->has_dropped_out(place)});
    }
  }

  // Millions of pairs take their time.
  KN_Links related =
      std::move(found.certain).of_features() + count_parts(call, inputs, found.parts);
  KN_Interrupt_Poll(call.context(), &call.graph());
  related = std::move(related) - std::move(found.denied).of_features() +
            KN_Links(std::move(plain.related));
  KN_Interrupt_Poll(call.context(), &call.graph());
  answer.pairs.reserve(related.size());
  const int32_t first_partner = call.pairing.of_one_kind() ? 0 : inputs.queried();
  for (const KN_Link& link : related)
    if (link.a < inputs.queried() && link.b >= first_partner && link.a != link.b)
      answer.pairs.push_back({link.a, link.b});
  return answer;
}
