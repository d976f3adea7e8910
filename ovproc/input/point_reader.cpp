// The point readers. A point enters the store as a short vertical segment that stands clear of all
// clustering, or as a segment without length.

#include <utility>

#include "ovproc/base/coords.h"
#include "ovproc/input/feature_record.h"
#include "ovproc/input/readers.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kMaxPoints = 268435455;

struct PointValues {
  uint32_t layer_mask;
  const OvClassList* self = nullptr;
  OvClassKey key = 0;  // 0: each point gets a feature number of its own
  bool flags_key = false;
  double weight = 1;
  int32_t rank = 2;
  bool no_length = false;
  bool own_serial = false;  // on the lower end; the upper end has one where there is no length
  const OvBox* window = nullptr;
};

bool inside(const OvBox* window, const OvPoint& at) {
  return !window || window->meets({at.x, at.x, at.y, at.y});
}

// Numbers of points run on over all layers and over points outside the window.
int32_t add_points(OvFeatureRecord& record, const PointValues& values) {
  OvWorkArea& work = record.work;
  const OvSides sides{.left_mask = values.layer_mask,
                      .right_mask = values.layer_mask,
                      .self = values.self,
                      .kind = values.no_length ? kPointSegment : kPlainSegment};
  const int64_t height = values.no_length ? 0 : ov_input_clear_distance(work);
  for (std::size_t i = 0; i < record.points.size(); ++i) {
    const OvPoint& at = record.points[i];
    if (work.input.points >= kMaxPoints) return OV_TOO_MANY_VERTICES;
    ++work.input.points;
    if (!inside(values.window, at)) continue;
    if (const int32_t status = ov_coord_check_range(work.frame, at)) return status;
    const OvPoint top{at.x, at.y + height};
    if (const int32_t status = ov_coord_check_range(work.frame, top)) return status;

    const int32_t serial = values.own_serial ? -ov_input_next_number(work) : 0;
    const int32_t top_serial = values.no_length ? -ov_input_next_number(work) : 0;
    OvEnd point{
        .at = at,
        .serial = serial,
        .weight = values.weight,
        .rank = values.rank,
        .key = values.key ? values.key : ov_make_key(work.pools, record.layer, work.input.points),
        .key_flag = values.flags_key,
        .attrs = std::exchange(record.attrs[i], nullptr)};
    OvEnd bare{.at = top, .serial = top_serial, .weight = 0, .rank = 0};
    ov_store_add_segment(work, point, bare, sides);
  }
  return 0;
}

PointValues layer_values(const OvFeatureRecord& record) {
  const OvParamBlock& params = *record.work.params;
  return {.layer_mask = ov_layer_bit(record.layer),
          .weight = ov_input_vertex_weight(record),
          .rank = ov_input_vertex_rank(record),
          .window = params.filtering ? &params.window : nullptr};
}

int32_t add_image_points(OvFeatureRecord& record, bool of_line_layer) {
  OvWorkArea& work = record.work;
  const OvMarkers& markers = work.params->markers;
  if (const int32_t status = ov_input_read_vertices(record)) return status;
  const OvKeyList feature(ov_input_feature_key(record));
  PointValues values = layer_values(record);
  values.no_length = work.params->keeps_all_kinds() || work.params->code_is(OV_OP_ELEMENTS) ||
                     markers.matches_point_errors;
  values.own_serial = values.no_length && !work.input.coverage_line;
  values.flags_key = of_line_layer;
  if (values.no_length || markers.point_operation || work.params->request.RelatePointMode == 1)
    values.key = feature.entry.key;
  if (work.params->overlays_points_with_areas() || work.params->overlays_points_with_lines())
    values.self = &feature.list;
  return add_points(record, values);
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
    PointValues values = layer_values(record);
    values.no_length = work.params->code_is(OV_OP_ARCS) || markers.matches_point_errors;
    if (markers.point_operation) values.key = feature.entry.key;
    if (markers.checks_elements) values.self = &feature.list;
    return add_points(record, values);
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
  PointValues values{.layer_mask = ov_layer_bit(1), .rank = record.rank};
  if (work.params->markers.point_operation) values.key = ov_input_feature_key(record);
  return add_points(record, values);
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
