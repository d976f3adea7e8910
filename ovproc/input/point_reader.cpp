// The point readers of class images and result channels.

#include "ovproc/input/point_segments.h"
#include "ovproc/input/readers.h"
#include "runtime/log.h"

namespace {

int32_t add_image_points(OvFeatureRecord& record, bool of_line_layer) {
  OvWorkArea& work = record.work;
  const OvMarkers& markers = work.params->markers;
  if (const int32_t status = ov_input_read_vertices(record)) return status;
  const OvKeyList feature(ov_input_feature_key(record));
  OvPointValues values = ov_input_point_values(record);
  values.no_length = work.params->keeps_all_kinds() || work.params->code_is(OV_OP_ELEMENTS) ||
                     markers.matches_point_errors;
  values.own_serial = values.no_length && !work.input.coverage_line;
  values.flags_key = of_line_layer;
  if (values.no_length || markers.points_carry_feature ||
      work.params->request.RelatePointMode == OV_POINTS_BY_SOURCE)
    values.key = feature.entry.key;
  if (work.params->overlays_points_with_areas() || work.params->overlays_points_with_lines())
    values.self = &feature.list;
  return ov_input_add_points(record, values);
}

int32_t read_points_grid(OvWorkArea& work, int32_t layer, bool single_only) {
  constexpr OvRecordForm form = OvRecordForm::grid;
  int32_t channel;
  if (const int32_t status = ov_input_open_layer(work, layer, form, channel)) return status;
  OvFeatureRecord record(work, channel, layer + 1, form);
  const OvMarkers& markers = work.params->markers;
  return ov_input_each_record(record, [&]() -> int32_t {
    if (single_only && record.vertex_count != 1) return 0;
    bool taken = record.feature != 0;
    if (markers.checks_elements)
      if (const int32_t status = ov_input_check_group(record, taken)) return status;
    if (!taken) return 0;
    if (const int32_t status = ov_input_read_vertices(record)) return status;
    const OvKeyList feature(ov_input_feature_key(record));
    OvPointValues values = ov_input_point_values(record);
    values.no_length = work.params->code_is(OV_OP_ARCS) || markers.matches_point_errors;
    if (markers.points_carry_feature) values.key = feature.entry.key;
    // To the rules an upright line is a flagged vertex; nothing of it runs along its segment.
    values.flags_key = markers.checks_elements && work.params->layers[layer].type == OvKind::line;
    if (markers.checks_elements && !values.flags_key) values.self = &feature.list;
    return ov_input_add_points(record, values);
  });
}

}  // namespace

int32_t ov_input_read_points(OvWorkArea& work, int32_t layer) {
  constexpr OvRecordForm form = OvRecordForm::coordinates;
  int32_t channel;
  if (const int32_t status = ov_input_open_layer(work, layer, form, channel)) return status;
  OvFeatureRecord record(work, channel, layer + 1, form);
  return ov_input_each_record(record, [&] { return add_image_points(record, false); });
}

int32_t ov_input_read_line_points(OvWorkArea& work, int32_t layer) {
  constexpr OvRecordForm form = OvRecordForm::coordinates;
  int32_t channel;
  if (const int32_t status = ov_input_open_layer(work, layer, form, channel)) return status;
  OvFeatureRecord record(work, channel, layer + 1, form);
  double logged_weight = -1;
  int32_t logged_rank = 64;
  return ov_input_each_record(record, [&]() -> int32_t {
    if (record.vertex_count != 1) return 0;
    if (ov_logging(work)) {
      const double weight = ov_input_vertex_weight(record);
      const int32_t rank = ov_input_vertex_rank(record);
      if (weight != logged_weight) KN_Log_Print(stdout, "  Weight: %f\n", weight);
      if (rank != logged_rank) KN_Log_Print(stdout, "  XYRank: %d\n", rank);
      logged_weight = weight;
      logged_rank = rank;
    }
    return add_image_points(record, true);
  });
}

int32_t ov_input_read_points_grid(OvWorkArea& work, int32_t layer) {
  return read_points_grid(work, layer, false);
}

int32_t ov_input_read_single_points_grid(OvWorkArea& work, int32_t layer) {
  return read_points_grid(work, layer, true);
}

int32_t ov_input_read_point_record(OvWorkArea& work, int32_t channel, int32_t number) {
  OvFeatureRecord record(work, channel, 1, OvRecordForm::coordinates);
  if (!ov_input_seek_record(record, number)) return OV_NO_SUCH_RECORD;
  if (const int32_t status = ov_input_read_header(record)) return status;
  if (record.feature == 0) return 0;
  if (const int32_t status = ov_input_read_vertices(record)) return status;
  OvPointValues values{.layer_mask = ov_layer_bit(1), .rank = record.rank};
  if (work.params->markers.points_carry_feature) values.key = ov_input_feature_key(record);
  return ov_input_add_points(record, values);
}

int32_t ov_input_read_first_vertex(OvWorkArea& work, int32_t channel, int32_t number,
                                   OvFirstVertex& vertex) {
  OvFeatureRecord record(work, channel, 1, OvRecordForm::coordinates);
  if (!ov_input_seek_record(record, number)) return OV_NO_SUCH_RECORD;
  if (const int32_t status = ov_input_read_header(record)) return status;
  if (const int32_t status = ov_input_read_vertices(record)) return status;
  if (record.points.empty()) return OV_RECORD_SHORT;
  vertex = {record.points[0], OV_GRID_NULL, OV_GRID_NULL, 0};
  if (const OvAttrList* attrs = record.attrs[0])
    vertex = {vertex.at, attrs->first->z, attrs->first->m, attrs->first->point_id};
  return 0;
}
