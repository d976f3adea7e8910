// The area readers of result channels, whose records hold all rings of a polygon.

#include <algorithm>
#include <utility>

#include "ovproc/input/readers.h"
#include "ovproc/input/ring_segments.h"
#include "ovproc/input/source_tally.h"

namespace {

constexpr OvRecordForm kForm = OvRecordForm::grid;

int32_t add_rings(OvFeatureRecord& record, const OvRingValues& values) {
  const auto start = record.points.begin(), end = record.points.end();
  for (auto first = start;; ++first) {
    const auto last = std::find(first, end, OV_SEPARATOR);
    if (const int32_t status = ov_input_add_ring(record, static_cast<int32_t>(first - start),
                                                 static_cast<int32_t>(last - start), values))
      return status;
    if (last == end) return 0;
    first = last;
  }
}

int32_t add_polygon(OvFeatureRecord& record) {
  const OvParamBlock& params = *record.work.params;
  const OvMarkers& markers = params.markers;
  if (const int32_t status = ov_input_read_vertices(record)) return status;
  if (const int32_t status = ov_input_read_part_classes(record)) return status;

  const bool wants_parentage =
      params.outputs.arc_refs && !params.checks_lines_in_areas() &&
      (params.splits_polygons() || params.code_is(OV_OP_RELATE) || markers.checks_elements);
  const bool key_at_start = params.code_is(OV_OP_INTEGRATE, OV_OP_COVERAGE) ||
                            (params.code_is(OV_OP_VALIDATE) && !markers.checks_elements);
  const OvKeyList area(ov_input_feature_key(record));
  return add_rings(record, {.sides = {.right_mask = ov_layer_bit(record.layer),
                                      .right = &area.list,
                                      .self = wants_parentage ? &area.list : nullptr,
                                      .sequence_fixed = true},
                            .key = key_at_start || markers.per_feature ? area.entry.key : 0,
                            .key_at_start = key_at_start,
                            .weight = ov_input_vertex_weight(record),
                            .rank = ov_input_vertex_rank(record)});
}

// Gives a polygon without a number the next one, here and in its channel, and puts it into the
// first group.
int32_t number_polygon(OvFeatureRecord& record, int32_t number, int32_t& last_feature) {
  record.feature = ++last_feature;
  record.group = 1;
  if (const int32_t status = ov_output_tally_source_record(record.work, record.feature))
    return status;
  return ov_input_seek_record(record, number) ? 0 : OV_CHANNEL_RECORD;
}

int32_t is_selected(const OvFeatureRecord& record, bool& selected) {
  const OvParamBlock& params = *record.work.params;
  selected = false;
  if (params.markers.checks_elements)
    if (const int32_t status = ov_input_check_group(record, selected)) return status;
  selected |= params.markers.matches_area_errors ||
              static_cast<int32_t>(record.group) == params.request.ProcessorOption;
  return 0;
}

// Appends the rings of a record to those of a region, with their attributes and part classes.
void move_rings(OvFeatureRecord& record, OvFeatureRecord& region) {
  if (!region.points.empty()) {
    region.points.push_back(OV_SEPARATOR);
    region.attrs.push_back(nullptr);
    region.parts.push_back(nullptr);
  }
  for (std::size_t i = 0; i < record.points.size(); ++i) {
    region.points.push_back(record.points[i]);
    region.attrs.push_back(std::exchange(record.attrs[i], nullptr));
    region.parts.push_back(record.parts[i]);
  }
  for (OvClassList*& list : record.part_lists)
    region.part_lists.push_back(std::exchange(list, nullptr));
  region.part_entries += record.part_entries;
}

}  // namespace

int32_t ov_input_read_areas_grid(OvWorkArea& work, int32_t layer) {
  OvParamBlock& params = *work.params;
  const bool numbers_polygons =
      !params.markers.checks_elements && !params.markers.matches_area_errors;
  int32_t channel;
  if (const int32_t status = ov_input_open_layer(work, layer, kForm, channel)) return status;
  OvFeatureRecord record(work, channel, layer + 1, kForm);
  int32_t number = 0, last_feature = 0;
  bool any_selected = false;

  const int32_t status = ov_input_each_record(record, [&]() -> int32_t {
    ++number;
    ++params.layers[layer].features;
    if (numbers_polygons && record.feature == 0)
      if (const int32_t status = number_polygon(record, number, last_feature)) return status;
    bool selected;
    if (const int32_t status = is_selected(record, selected)) return status;
    if (!selected) return 0;
    any_selected = true;
    return add_polygon(record);
  });
  if (!status && params.dissolve_mode && !any_selected) params.dissolve_mode = kGroupEmpty;
  return status;
}

int32_t ov_input_read_region(OvWorkArea& work, int32_t channel, std::span<const int32_t> records) {
  OvFeatureRecord record(work, channel, 1, kForm), region(work, channel, 1, kForm);
  for (const int32_t number : records) {
    if (!ov_input_seek_record(record, number)) return OV_NO_SUCH_RECORD;
    if (const int32_t status = ov_input_read_header(record)) return status;
    if (const int32_t status = ov_input_read_vertices(record)) return status;
    if (const int32_t status = ov_input_read_part_classes(record)) return status;
    move_rings(record, region);
  }
  const OvInnerSegments inner(region.points);
  const OvKeyList area(ov_make_key(work.pools, region.layer, records.front()));
  return add_rings(region, {.sides = {.right_mask = ov_layer_bit(region.layer),
                                      .right = &area.list,
                                      .sequence_fixed = true},
                            .rank = work.params->point_preference == OV_PREFER_VERTICES ? 3 : 2,
                            .marks_part_ends = region.part_entries != 0,
                            .left_out = &inner});
}
