/*
 * Starts the processor on the control data of a request and passes its status back. A relate run
 * first turns relation and pairing into one processor code by a table lookup; the other runs go
 * straight to the processor. They differ in what becomes of a thrown status: the track runs turn
 * it into a return value, while the validation step and the relate run let it through.
 */
#include "request/runs.h"

#include "ovproc/run/relate_run.h"
#include "ovproc/run/run.h"
#include "runtime/log.h"

namespace {

using enum OvRelateCode;
// The zero value of the enumeration. Rows that list fewer than six codes are filled up with it, so
// a pairing left out at the end of a row counts as refused.
constexpr OvRelateCode kRefused{};

struct RelationRow {
  KN_OPTION relation;
  OvRelateCode codes[6];  // by KN_Pairing
};

// A gap in the middle of a row needs an explicit kRefused, since codes are found by position.
// KN_OPTION_RELATE_RUNS_ALONG with line_line takes column 3, lines_run_along; with point_line it
// takes column 4, which the row does not list, and is refused. Some relations share a code, such
// as areas_within for within, covered by and equals, so the code does not tell the processor which
// of them was asked for.
constexpr RelationRow kRelations[] = {
    {KN_OPTION_RELATE_ADJOINS, {areas_adjoin}},
    {KN_OPTION_RELATE_INTERIORS_MEET,
     {areas_interiors_meet, line_area_interiors_meet, point_area_interiors_meet,
      lines_interiors_meet, point_line_interiors_meet, points_meet}},
    {KN_OPTION_RELATE_TOUCHES_ALONG, {areas_touch_along, line_area_touch_along}},
    {KN_OPTION_RELATE_TOUCHES_AT_POINTS,
     {areas_touch_at_points, line_area_touch_at_points, point_area_touch, lines_touch,
      point_line_touch}},
    {KN_OPTION_RELATE_TOUCHES, {areas_touch, line_area_touch}},
    {KN_OPTION_RELATE_WITHIN,
     {areas_within, line_area_within, point_area_within, lines_within, point_line_within,
      points_within}},
    {KN_OPTION_RELATE_COVERED_BY,
     {areas_within, line_area_covered, point_area_covered, lines_within, point_line_covered,
      points_within}},
    {KN_OPTION_RELATE_OVERLAPS,
     {areas_overlap, kRefused, kRefused, lines_overlap, kRefused, points_overlap}},
    {KN_OPTION_RELATE_CROSSES,
     {kRefused, line_area_cross, point_area_cross, lines_cross, point_line_cross}},
    {KN_OPTION_RELATE_RUNS_ALONG, {kRefused, line_area_runs_along, kRefused, lines_run_along}},
    {KN_OPTION_RELATE_AT_END, {kRefused, kRefused, kRefused, lines_at_end, point_line_at_end}},
    {KN_OPTION_RELATE_INNER_VERTEX, {kRefused, kRefused, kRefused, lines_inner_vertex}},
    {KN_OPTION_RELATE_ENDS_MEET, {kRefused, kRefused, kRefused, lines_ends_meet}},
    {KN_OPTION_RELATE_MEETS_OUTLINE,
     {areas_outlines_meet, line_area_meets_outline, point_area_on_outline, kRefused,
      point_line_meet}},
    {KN_OPTION_RELATE_INTERSECTS,
     {areas_intersect, line_area_intersect, point_area_intersect, lines_intersect}},
    {KN_OPTION_RELATE_DISJOINT,
     {areas_disjoint, line_area_disjoint, point_area_disjoint, lines_disjoint, point_line_disjoint,
      points_disjoint}},
    {KN_OPTION_LINES_IDENTICAL, {kRefused, kRefused, kRefused, lines_identical}},
    {KN_OPTION_LINES_CONGRUENT, {kRefused, kRefused, kRefused, lines_congruent}},
    {KN_OPTION_RELATE_EQUALS,
     {areas_within, kRefused, kRefused, kRefused, kRefused, points_within}},
};

OvRelateCode code_of(KN_Pairing pairing, KN_OPTION relation) {
  for (const RelationRow& row : kRelations)
    if (row.relation == relation) return row.codes[static_cast<int32_t>(pairing)];
  // A relation without a row looks the same as an empty column, so the caller has one value to
  // test.
  return kRefused;
}

}  // namespace

KN_Status KN_Request_Run(const KN_OverlayRequest& request) {
  return KN_Request_Run_Track(request, 0);
}

KN_Status KN_Request_Run_Track(const KN_OverlayRequest& request, int32_t track) {
  try {
    return Ovproc_Run_Track(request.control, track);
  } catch (const KN_Status& thrown) {
    return thrown;
  }
}

KN_Status KN_Request_Run_Validate_Step(const KN_OverlayRequest& request, const char* name) {
  constexpr char kRule[] =
      "-----------------------------------------------------------------------";
  if (KN_Log_Enabled()) KN_Log_Print_Both("\n%s\n%s\n%s\n\n", kRule, name, kRule);
  return Ovproc_Run(request.control);
}

KN_Status KN_Request_Run_Relate(const KN_OverlayRequest& request, KN_Pairing pairing,
                                KN_OPTION relation) {
  const OvRelateCode code = code_of(pairing, relation);
  if (code == kRefused) throw KN_STATUS_RELATION_OPTION;
  return Ovproc_Run_Relate(request.control, code);
}
