#include "ovproc/structure/structure.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "ovproc/base/sweep_list.h"
#include "ovproc/structure/faces.h"
#include "runtime/log.h"

namespace {

// Shapefiles have no place for a boundary with one polygon on both sides.
bool removes_singularities(const OvParamBlock& params) {
  return params.outputs.line_shapefile || params.outputs.area_shapefile ||
         params.code_is(OV_OP_SPLIT, OV_OP_AREAS_FROM_LINES) || params.reports_nesting() ||
         params.splits_one_side();
}

template <class Visit>
void for_each_segment(OvWorkArea& work, Visit visit) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    if (half->is_first()) visit(*half->segment());
  }
}

bool is_singular(const OvSegmentRecord& segment) {
  const OvArc* arc = segment.arc;
  return segment.selected() && arc && arc->left_polygon && arc->left_polygon == arc->right_polygon;
}

bool remove_singularities(OvWorkArea& work) {
  bool removed = false;
  for_each_segment(work, [&](OvSegmentRecord& segment) {
    if (!is_singular(segment)) return;
    segment.selected_left = segment.selected_right = false;
    removed = true;
  });
  return removed;
}

// An overlay that merges areas dissolves stretches of an outline, and what is left of it may lead
// nowhere. A line that completes areas may only lead to an island in one.
bool leaves_singularities(const OvWorkArea& work) {
  return work.params->code_is(OV_OP_AUTO_COMPLETE) ||
         (work.params->code_is(OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR) &&
          std::ranges::any_of(work.program, &OvStatement::xdl_mask));
}

// A polygon takes its sources from its boundary and the pieces that hang on it. Singular segments
// go there with their own pieces.
void hang_singularities(OvWorkArea& work) {
  std::unordered_map<int32_t, OvSegmentRecord*> boundaries;  // left of each polygon
  for_each_segment(work, [&](OvSegmentRecord& segment) {
    if (segment.selected_right && segment.arc && !is_singular(segment))
      boundaries.try_emplace(segment.arc->right_polygon, &segment);
  });
  for_each_segment(work, [&](OvSegmentRecord& segment) {
    if (!is_singular(segment)) return;
    const auto boundary = boundaries.find(segment.arc->right_polygon);
    if (boundary == boundaries.end()) return;
    OvSegmentRecord* last = &segment;
    while (last->pieces) last = last->pieces;
    last->pieces = std::exchange(boundary->second->pieces, &segment);
  });
}

}  // namespace

void ov_structure_run(OvWorkArea& work, OvNodeSink node) {
  if (ov_logging(work)) {
    KN_Log_Print(work.log, "\n");
    KN_Log_Section(work.log, "STRUCTURING");
    KN_Log_Print(work.log, "\n");
  }
  work.numbers.nodes = 0;
  ov_structure_build_polygons(work, node);
  if (ov_logging(work))
    KN_Log_Print(work.log, "  Polygons: %d\n",
                 work.polygons.count + ov_outside_is_polygon(*work.params));

  const bool leaves_some = leaves_singularities(work);
  if (leaves_some) hang_singularities(work);
  if (!(leaves_some || removes_singularities(*work.params)) || !remove_singularities(work)) return;
  if (ov_logging(work)) KN_Log_Print(work.log, "  Singularities removed\n");
  // The same polygons get the same numbers, but their rings have changed.
  ov_structure_build_polygons(work, node);
}

void ov_structure_label_unselected(OvWorkArea& work) {
  OvSweepNode* const sweep = ov_sweep_new_list(work);
  OvHalfSegment* const frame = ov_yskip_first(work);
  ov_sweep_insert(work, sweep, frame);
  ov_sweep_insert(work, sweep, ov_yskip_next(work, frame));
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    OvSegmentRecord& segment = *half->segment();
    if (segment.sweep) {
      ov_sweep_remove(work, segment.sweep);
      segment.sweep = nullptr;
    } else if (half->is_first()) {
      OvSweepNode* node = ov_sweep_insert(work, sweep, half);
      if (ov_bounds_faces(*half)) {
        segment.sweep = node;
        continue;
      }
      // Segments that begin at the same vertex further right are not in the sweep yet.
      const int32_t polygon = ov_sweep_left(node)->half->segment()->arc->right_polygon;
      if (!segment.arc) segment.arc = ov_take<OvArc>(work.pools, OV_POOL_ARC);
      *segment.arc = {};
      segment.arc->left_polygon = segment.arc->right_polygon = polygon;
      ov_sweep_remove(work, node);
    }
  }
  ov_sweep_free_list(work, sweep);
}

void ov_structure_report_polygon_pairs(OvWorkArea& work) {
  const OverlayControlData& request = work.params->request;
  if (!request.NestingMap || !request.NestingLevelHook) return;
  int32_t unused = 0;
  for_each_segment(work, [&](const OvSegmentRecord& segment) {
    if (!segment.selected() || !segment.arc) return;
    request.NestingLevelHook(work.params, OV_NESTING_NOTE_PAIR,
                             segment.selected_left ? segment.arc->left_polygon : 0,
                             segment.selected_right ? segment.arc->right_polygon : 0, &unused);
  });
  request.NestingLevelHook(work.params, OV_NESTING_PROPAGATE, 0, 0, &unused);
}
