/*
 * Picks a classifier by the run's result kind, working code and markers, then adds the passes that
 * tiles and part classes call for. Control goes from ov_classify_run through classify to the
 * branch for areas or that for lines and points. The steps share the work area, and later passes
 * build on what earlier ones left there, so their order counts.
 */
#include "ovproc/classify/classify.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "ovproc/classify/area_borders.h"
#include "ovproc/classify/classifiers.h"

namespace {

void set_selection(OvParamBlock& params, std::string_view text) {
  std::fill(std::begin(params.selection), std::end(params.selection), '\0');
  // copy adds no terminator: the zeros filled in before and the byte held back end the string, and
  // longer text is cut without notice.
  text.copy(params.selection, sizeof params.selection - 1);
}

// Drops what the tile frame does not select, after a classifier without sides.
void clip_to_tile(OvWorkArea& work, std::string_view selection) {
  // Overwrites the run's own expression, and nothing here puts it back, so whatever needs that one
  // must run before.
  set_selection(*work.params, selection);
  ov_classify_lines_tiled(work);
  ov_classify_tile_nodes(work);
}

void classify_lines_with_lines(OvWorkArea& work, void (*classify)(OvWorkArea&)) {
  classify(work);
  if (!work.params->tiled_run) return;
  if (work.params->code_is(OV_OP_LINES_LINES)) ov_classify_copy_node_marks(work);  // of both sides
  // Postfix for (1 or 2) and 3, the frame: layers 1 and 3 together pass, 1 and 2 alone do not.
  clip_to_tile(work, "{SEL 1; SEL 2; OR; SEL 3; AND}");
  ov_classify_tile_segments(work);
}

void classify_points_with_lines(OvWorkArea& work) {
  ov_classify_points_lines(work);
  if (work.params->tiled_run) clip_to_tile(work, "{SEL 3}");
}

void classify_areas(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  if (params.asked == OvAsked::borders)
    return params.checks_faces() ? ov_classify_areas_validated(work)
                                 : ov_classify_area_borders(work);
  if (params.markers.covered_once) return ov_classify_area_borders(work);
  if (!params.markers.feature_overlay)
    return params.integrates() ? ov_classify_areas_integrated(work) : ov_classify_areas(work);
  // Reached only by feature overlays that neither ask for borders nor have covered_once set, as
  // the tests above return first.
  if (params.markers.depth_count) return ov_classify_areas_depth(work);
  if (params.code_is(OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR, OV_OP_CLIP_AREAS_NONPLANAR))
    return ov_classify_areas_overlaid(work);
  ov_classify_areas_features(work);
}

void classify_lines_and_points(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  if (params.overlays_points_with_areas()) return ov_classify_points_areas(work);
  if (params.markers.feature_overlay)
    return params.code_is(OV_OP_LINES_LINES_NONPLANAR)
               ? classify_lines_with_lines(work, ov_classify_lines_lines_nonplanar)
               : ov_classify_lines_features(work);
  if (params.code_is(OV_OP_LINES_LINES))
    return classify_lines_with_lines(work, ov_classify_lines_lines);
  if (params.overlays_points_with_lines()) return classify_points_with_lines(work);
  if (params.overlays_points_with_points()) return ov_classify_points_points(work);
  ov_classify_lines(work);
}

void classify(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  // The kind alone does not decide: an area run with code OV_OP_ELEMENTS, say, still goes to lines
  // and points.
  const bool areas = (params.current == OvKind::area || params.current == OvKind::several) &&
                     !params.code_is(OV_OP_ELEMENTS) && !params.overlays_lines_with_lines() &&
                     !params.overlays_points_with_lines() &&
                     !params.overlays_points_with_points() && !params.checks_lines_in_areas();
  if (areas)
    classify_areas(work);
  else
    classify_lines_and_points(work);
}

// Marks where the lines of a tile must not be joined, and takes the tile frame off their sides.
void follow_in_tile(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  if (params.current == OvKind::line && params.code_is(OV_OP_OVERLAY, OV_OP_CLIP_LINES))
    ov_classify_mark_line_nodes(work);
  if (params.markers.clips_split_lines) ov_classify_mark_self_nodes(work);
  // False for OvKind::several too, so such runs lose the frame layer as lines do.
  const bool keeps_frame = params.current == OvKind::point || params.current == OvKind::area;
  if (!keeps_frame) ov_classify_strip_tile_layer(work);
}

}  // namespace

void ov_classify_run(OvWorkArea& work) {
  classify(work);
  if (work.params->tiled_run) follow_in_tile(work);
  if (work.params->has_part_classes) ov_classify_mark_part_nodes(work);
}
