// The line reader of result channels, whose records hold several lines each.

#include "ovproc/input/line_segments.h"
#include "ovproc/input/readers.h"

namespace {

// The end normally gets the inner key with a minus sign. When elements are checked, a closed line
// gets a positive key instead, made from the feature and a layer raised by kFoldedLayers. Layers
// above kFoldedLayers are refused, as the raised numbers start right after it.
OvClassKey end_key(const OvFeatureRecord& record, int32_t first, int32_t last,
                   OvClassKey inner_key) {
  const bool closed = last > first && record.points[first] == record.points[last];
  if (inner_key == 0 || !closed || !record.work.params->markers.checks_elements) return -inner_key;
  if (record.layer > kFoldedLayers) throw OV_VALIDATION_LAYER;
  return ov_make_key(record.work.pools, record.layer + kFoldedLayers, ov_key_abs(record.feature));
}

OvLineValues line_values(const OvFeatureRecord& record, const OvKeyList& self) {
  const OvLineVertex vertex = ov_input_line_vertex(record);
  OvLineValues values{.sides = ov_input_line_sides(record, self),
                      .start = vertex,
                      .inner = vertex,
                      .end = vertex,
                      .numbered_ends = record.work.params->code_is(OV_OP_ARCS) ? 1 : 0};
  values.start.key = -vertex.key;
  return values;
}

void add_lines(OvFeatureRecord& record) {
  const OvKeyList self(ov_input_feature_key(record));
  OvLineValues values = line_values(record, self);
  const int32_t count = static_cast<int32_t>(record.points.size());
  // Separators stand between lines, and the step of 2 jumps over them: for A B, separator, C D the
  // passes take indices 0 to 1 and 3 to 4.
  for (int32_t first = 0, last; first < count; first = last + 2) {
    last = first;
    while (last + 1 < count && record.points[last + 1] != OV_SEPARATOR) ++last;
    // Only the last line of a record gets an outer end. The others end in a vertex with a negated
    // serial, as inner ones have, but still with the end key set here.
    values.line_follows = last + 1 < count;
    values.end.key = end_key(record, first, last, values.inner.key);
    ov_input_add_line(record, first, last, values);
  }
}

// A point between the stubs that made it a line: it alone carries the feature.
void add_single_point(OvFeatureRecord& record, const OvLineStubs& stubs) {
  const OvKeyList self(ov_input_feature_key(record));
  OvLineValues values = line_values(record, self);
  // Numbered ends would overwrite the keys chosen below.
  values.numbered_ends = 0;
  values.end.key = values.start.key;
  // With a stub at the start, the point is the far end of the first segment, so flags_key puts the
  // flag there. Without one the point is itself the start and keeps its negative key.
  if (stubs.start) values.start.key = 0;
  if (stubs.end) values.end.key = 0;
  values.flags_key = stubs.start;
  ov_input_add_line(record, 0, static_cast<int32_t>(record.points.size()) - 1, values);
}

}  // namespace

void ov_input_read_lines_grid(OvWorkArea& work, int32_t layer) {
  const OvParamBlock& params = *work.params;
  const OvMarkers& markers = params.markers;
  OvFeatureRecord record = ov_input_open_layer(work, layer, OvRecordForm::grid);
  bool left_out = false;

  ov_input_each_record(record, [&] {
    if (ov_input_leaves_out(record)) {
      left_out = true;
      return;
    }
    if (markers.checks_elements && !ov_input_in_group(record)) return;
    const bool single = record.vertex_count == 1;
    // A vertex with z counts as left out although it got past the test above; this must come
    // before the return for checked elements.
    left_out |= single && record.has_z;
    if (single && markers.checks_elements) return;
    ov_input_read_vertices(record);
    ov_input_read_part_classes(record);
    OvLineStubs stubs;
    // Stubs are inserted into the attributes and part classes as well as the points, so all of
    // these have to be read by now.
    if (record.has_z && params.keeps_upright_lines && !markers.checks_elements)
      stubs = ov_input_extend_line_ends(record);
    if (single)
      add_single_point(record, stubs);
    else
      add_lines(record);
  });
  if (markers.checks_elements || markers.no_crack_cluster) ov_input_report_left_out(work, left_out);
}
