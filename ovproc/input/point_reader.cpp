// The point readers of class images and result channels.

#include "ovproc/input/point_segments.h"
#include "ovproc/input/readers.h"
#include "runtime/log.h"

namespace {

// Serves both class image readers, which differ in whether the key is flagged and in whether
// near_ways may leave points out.
void add_image_points(OvFeatureRecord& record, bool of_line_layer,
                      OvNearWays* near_ways = nullptr) {
  OvWorkArea& work = record.work;
  const OvMarkers& markers = work.params->markers;
  ov_input_read_vertices(record);
  const OvKeyList feature(ov_input_feature_key(record));
  OvPointValues values = ov_input_point_values(record);
  values.no_length = work.params->keeps_all_kinds() || work.params->code_is(OV_OP_ELEMENTS) ||
                     markers.matches_point_errors;
  values.own_serial = values.no_length && !work.input.coverage_line;
  values.flags_key = of_line_layer;
  values.near_ways = near_ways;
  // The feature becomes the key where one of these cases holds; otherwise the key stays as
  // ov_input_point_values left it.
  if (values.no_length || markers.points_carry_feature ||
      work.params->request.RelatePointMode == OV_POINTS_BY_SOURCE)
    values.key = feature.entry.key;
  // The pointer leads into a local, so feature must live until the points are added.
  if (work.params->overlays_points_with_areas() || work.params->overlays_points_with_lines())
    values.self = &feature.list;
  ov_input_add_points(record, values);
}

// Both grid readers run through here. With single_only, a record of more than one vertex is passed
// over before its vertices are read.
void read_points_grid(OvWorkArea& work, int32_t layer, bool single_only) {
  OvFeatureRecord record = ov_input_open_layer(work, layer, OvRecordForm::grid);
  const OvMarkers& markers = work.params->markers;
  ov_input_each_record(record, [&] {
    if (single_only && record.vertex_count != 1) return;
    // When elements are checked the group decides and the feature is not tested here; otherwise a
    // record with feature 0 is skipped.
    if (markers.checks_elements ? !ov_input_in_group(record) : !record.feature) return;
    ov_input_read_vertices(record);
    const OvKeyList feature(ov_input_feature_key(record));
    OvPointValues values = ov_input_point_values(record);
    values.no_length = work.params->code_is(OV_OP_ARCS) || markers.matches_point_errors;
    if (markers.points_carry_feature) values.key = feature.entry.key;
    // To the rules an upright line is a flagged vertex; nothing of it runs along its segment.
    values.flags_key = markers.checks_elements && work.params->layers[layer].type == OvKind::line;
    // Must follow the assignment of flags_key: a line layer has it set by now and so gets no self
    // list.
    if (markers.checks_elements && !values.flags_key) values.self = &feature.list;
    ov_input_add_points(record, values);
  });
}

}  // namespace

void ov_input_read_points(OvWorkArea& work, int32_t layer) {
  // Made once for the whole layer, since with cutting it reads every line layer through. The
  // records share it, and with it the looks that are left.
  OvNearWays near_ways(work);
  OvFeatureRecord record = ov_input_open_layer(work, layer, OvRecordForm::coordinates);
  ov_input_each_record(record, [&] { add_image_points(record, false, &near_ways); });
}

void ov_input_read_line_points(OvWorkArea& work, int32_t layer) {
  OvFeatureRecord record = ov_input_open_layer(work, layer, OvRecordForm::coordinates);
  double logged_weight = -1;
  // Only a change is printed: weights 1, 1, 2 give two lines.
  int32_t logged_rank = 64;
  ov_input_each_record(record, [&] {
    if (record.vertex_count != 1) return;
    if (ov_logging(work)) {
      const double weight = ov_input_vertex_weight(record);
      const int32_t rank = ov_input_vertex_rank(record);
      if (weight != logged_weight) KN_Log_Print(stdout, "  Weight: %f\n", weight);
      if (rank != logged_rank) KN_Log_Print(stdout, "  XYRank: %d\n", rank);
      logged_weight = weight;
      logged_rank = rank;
    }
    add_image_points(record, true);
  });
}

void ov_input_read_points_grid(OvWorkArea& work, int32_t layer) {
  read_points_grid(work, layer, false);
}

void ov_input_read_single_points_grid(OvWorkArea& work, int32_t layer) {
  read_points_grid(work, layer, true);
}

void ov_input_read_point_record(OvWorkArea& work, int32_t channel, int32_t number) {
  OvFeatureRecord record(work, channel, 1, OvRecordForm::coordinates);
  if (!ov_input_seek_record(record, number)) throw OV_NO_SUCH_RECORD;
  ov_input_read_header(record);
  // The feature is known only once the header is read. 0 adds nothing and is no failure, while a
  // number that is not found throws.
  if (record.feature == 0) return;
  ov_input_read_vertices(record);
  OvPointValues values{.layer_mask = ov_layer_bit(1), .rank = record.rank};
  if (work.params->markers.points_carry_feature) values.key = ov_input_feature_key(record);
  ov_input_add_points(record, values);
}

// Adds no points and, unlike ov_input_read_point_record, answers for a record with feature 0 too.
OvFirstVertex ov_input_read_first_vertex(OvWorkArea& work, int32_t channel, int32_t number) {
  OvFeatureRecord record(work, channel, 1, OvRecordForm::coordinates);
  if (!ov_input_seek_record(record, number)) throw OV_NO_SUCH_RECORD;
  ov_input_read_header(record);
  ov_input_read_vertices(record);
  // Keeps the accesses to the first point and its attributes below within bounds.
  if (record.points.empty()) throw OV_RECORD_SHORT;
  const OvPoint& at = record.points[0];
  // A vertex without attributes gives OV_GRID_NULL for Z and M and 0 as its point_id; otherwise
  // the first entry of its list counts.
  if (const OvAttrList* attrs = record.attrs[0])
    return {at, attrs->first->z, attrs->first->m, attrs->first->point_id};
  return {at, OV_GRID_NULL, OV_GRID_NULL, 0};
}
