// The area readers of result channels, whose records hold all rings of a polygon.

#include <algorithm>

#include "ovproc/input/readers.h"
#include "ovproc/input/ring_segments.h"
#include "ovproc/input/source_tally.h"

namespace {

// Reads polygons whose records hold all their rings in one run of points, and adds them to the
// store ring by ring. One entry point goes through a whole layer, numbers polygons where needed
// and takes the selected ones; the other fetches a single record by its number and takes it
// unconditionally. Both end in add_rings, which cuts the points at the separators.
constexpr OvRecordForm kForm = OvRecordForm::grid;

void add_rings(OvFeatureRecord& record, const OvRingValues& values) {
  const auto start = record.points.begin(), end = record.points.end();
  for (auto first = start;; ++first) {
    // For A B C A, a separator, then D E F D, the ranges are 0 to 4 and 5 to 9, with the end
    // exclusive. The loop's own increment steps over the separator.
    const auto last = std::find(first, end, OV_SEPARATOR);
    ov_input_add_ring(record, static_cast<int32_t>(first - start),
                      static_cast<int32_t>(last - start), values);
    if (last == end) return;
    first = last;
  }
}

void add_polygon(OvFeatureRecord& record) {
  const OvParamBlock& params = *record.work.params;
  const OvMarkers& markers = params.markers;
  ov_input_read_vertices(record);
  ov_input_read_part_classes(record);

  const bool wants_parentage =
      params.outputs.arc_refs && !params.checks_lines_in_areas() &&
      (params.splits_polygons() || params.code_is(OV_OP_RELATE) || markers.checks_elements);
  const bool key_at_start = params.code_is(OV_OP_INTEGRATE, OV_OP_COVERAGE) ||
                            (params.code_is(OV_OP_VALIDATE) && !markers.checks_elements);
  // The ring values only point at this list, so it must live until add_rings returns.
  const OvKeyList area(ov_input_feature_key(record));
  add_rings(record, {.sides = {.right_mask = ov_layer_bit(record.layer),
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
void number_polygon(OvFeatureRecord& record, int32_t number, int32_t& last_feature) {
  // Counts only the polygons numbered here, so the new numbers run from 1 without gaps, whatever
  // the record's position.
  record.feature = ++last_feature;
  record.group = 1;
  ov_output_tally_source_record(record.work, record.feature);
  // The channel has to stand at this record again, because add_polygon has yet to read its
  // vertices.
  if (!ov_input_seek_record(record, number)) throw OV_CHANNEL_RECORD;
}

bool is_selected(const OvFeatureRecord& record) {
  const OvParamBlock& params = *record.work.params;
  // A polygon that has just been numbered is in group 1, so it passes here only if the option asks
  // for 1.
  return (params.markers.checks_elements && ov_input_in_group(record)) ||
         (params.markers.matches_area_errors && record.feature != 0) ||
         static_cast<int32_t>(record.group) == params.request.ProcessorOption;
}

}  // namespace

void ov_input_read_areas_grid(OvWorkArea& work, int32_t layer) {
  OvParamBlock& params = *work.params;
  // Under either marker a feature of 0 keeps its meaning; when area errors are matched, that test
  // turns such polygons away.
  const bool numbers_polygons =
      !params.markers.checks_elements && !params.markers.matches_area_errors;
  OvFeatureRecord record = ov_input_open_layer(work, layer, kForm);
  int32_t number = 0, last_feature = 0;
  bool any_selected = false;

  ov_input_each_record(record, [&] {
    // Counts each record, selected or not, since number_polygon seeks by this position.
    ++number;
    ++params.layers[layer].features;
    // Must come before the selection, which looks at the group set here, and before add_polygon,
    // which makes its key from the feature.
    if (numbers_polygons && record.feature == 0) number_polygon(record, number, last_feature);
    if (!is_selected(record)) return;
    any_selected = true;
    add_polygon(record);
  });
  // A mode of 0 stays 0; another one gives way to kGroupEmpty only when no polygon was selected.
  if (params.dissolve_mode && !any_selected) params.dissolve_mode = kGroupEmpty;
}

void ov_input_read_region(OvWorkArea& work, int32_t channel, int32_t number) {
  OvFeatureRecord outline(work, channel, 1, kForm);
  if (!ov_input_seek_record(outline, number)) throw OV_NO_SUCH_RECORD;
  ov_input_read_header(outline);
  ov_input_read_vertices(outline);
  ov_input_read_part_classes(outline);
  // The key carries the record number, not the feature stored in the record.
  const OvKeyList area(ov_make_key(work.pools, outline.layer, number));
  add_rings(outline, {.sides = {.right_mask = ov_layer_bit(outline.layer),
                                .right = &area.list,
                                .sequence_fixed = true},
                      .rank = work.params->point_preference == OV_PREFER_VERTICES ? 3 : 2,
                      .marks_part_ends = outline.part_entries != 0});
}
