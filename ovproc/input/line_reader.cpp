// The line readers of class images.

#include <algorithm>
#include <cstdlib>

#include "ovproc/input/line_segments.h"
#include "ovproc/input/readers.h"
#include "runtime/context.h"

namespace {

// Records of this form keep their vertices in their own units in coords, beside the grid points.
// choose_stretch compares those, and the stubs are measured from them.
constexpr OvRecordForm kForm = OvRecordForm::coordinates;

// Lines run through areas of their own layer in some runs: all of them then lie outside.
bool lies_outside(const OvWorkArea& work) {
  return work.params->markers.points_after_areas || work.params->code_is(OV_OP_AUTO_COMPLETE);
}

// The vertices of a record that make the line.
struct LineRange {
  // Indices into the record's points, both included, counted with any stubs already in place.
  int32_t first, last;
  OvLineStubs stubs;
};
using ChooseVertices = void (*)(OvFeatureRecord& record, LineRange& range);

LineRange whole_line(OvFeatureRecord& record) {
  OvLineStubs stubs;
  if (record.has_z && record.work.params->keeps_upright_lines)
    stubs = ov_input_extend_line_ends(record);
  // The size must be taken after the stubs are in: 3 vertices with a stub at each end give the
  // range 0 to 4.
  return {0, static_cast<int32_t>(record.points.size()) - 1, stubs};
}

void choose_all(OvFeatureRecord& record, LineRange& range) {
  range = whole_line(record);
}

// Ends of open lines weigh as much as inner vertices, which two segments bring.
void set_ends(const OvFeatureRecord& record, const LineRange& range, OvLineValues& values) {
  const OvParamBlock& params = *record.work.params;
  OvLineVertex end = values.inner;
  // A closed line has no ends, so its first and last vertex keep the inner values. For an open one
  // the minus sign on the key says that the line ends there, and an inner weight of 1 becomes 2. A
  // key of 0 stays 0.
  if (record.points[range.first] != record.points[range.last]) {
    end.key = -end.key;
    end.weight *= 2;
  }
  if (params.markers.extra_merge_repel && params.point_preference == OV_PREFER_NONE)
    end.rank = std::min(end.rank + 1, kMaxVertexRank);
  // A stub takes over the key of the end but adds no weight. The true end then lies next to it
  // inside the range and is stored with the inner values.
  const OvLineVertex stub{.key = end.key, .weight = 0, .rank = 1};
  values.start = range.stubs.start ? stub : end;
  values.end = range.stubs.end ? stub : end;
}

void read_layer(OvWorkArea& work, int32_t layer, OvNearWays* near_ways, ChooseVertices choose) {
  OvFeatureRecord record = ov_input_open_layer(work, layer, kForm);
  const OvParamBlock& params = *work.params;
  // One key serves all records. The sides hold a pointer to its list, so it has to live until the
  // last line is added.
  const OvKeyList outside(ov_make_key(work.pools, record.layer, 1));
  // With numbered ends, ov_input_add_line gives the two outer ends keys made from fresh numbers,
  // which replace the keys from set_ends.
  const bool numbers_ends =
      (params.splits_polygons() || params.builds_arcs()) && !params.unnumbered_line_ends;
  const bool numbers_segments =
      params.tiled_run && (params.code_is(OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR) ||
                           params.overlays_lines_with_lines());
  int32_t feature = 0, segments = 0;
  bool left_out = false;

  ov_input_each_record(record, [&] {
    if (ov_input_leaves_out(record)) {
      left_out = true;
      return;
    }
    ov_input_read_vertices(record);
    ov_input_read_part_classes(record);
    // An empty record would give whole_line the range 0 to -1, and set_ends would read points that
    // are not there.
    if (record.points.empty()) return;
    // Numbers run on through consecutive records of one feature: if the first record uses 1 to 3,
    // the second goes on with 4. Another feature starts at 1 again.
    if (feature != record.feature) segments = 0;
    feature = record.feature;

    LineRange range;
    // This may insert stubs and so shift the points, hence it comes before set_ends looks at the
    // ends of the range.
    choose(record, range);
    const OvKeyList self(ov_input_feature_key(record));
    OvLineValues values{.sides = ov_input_line_sides(record, self),
                        .inner = ov_input_line_vertex(record),
                        .numbered_ends = numbers_ends ? record.layer : 0,
                        .near_ways = near_ways,
                        .segment_number = numbers_segments ? &segments : nullptr};
    if (params.markers.feature_overlay) values.sides.left_mask = values.sides.right_mask = 0;
    if (lies_outside(work)) values.sides.left = values.sides.right = &outside.list;
    set_ends(record, range, values);
    ov_input_add_line(record, range.first, range.last, values);
  });
  // Reported even when nothing was left out, so that read_channel_lines, which asks right after
  // this in some of these runs, does not get the answer of an earlier layer.
  if (params.markers.checks_elements || params.markers.no_crack_cluster || params.names_sides() ||
      params.code_is(OV_OP_ARCS))
    ov_input_report_left_out(work, left_out);
}

// ---- Stretches

// The record's window says which vertices lie along the line to be buffered on one side, with the
// ways out at both ends. A closed stretch needs none. A record without a window is all stretch.
void choose_stretch(OvFeatureRecord& record, LineRange& range) {
  const int32_t start = record.window_start, end = record.window_end;
  if (start == 0 && end == 0) return choose_all(record, range);
  // The window counts vertices from 1 and includes both ends. It needs at least two of them, all
  // within the record.
  if (start < 1 || end <= start || end > record.vertex_count) throw OV_CHANNEL_RECORD;
  // A window of 1 to 6 covers indices 0 to 5. If the vertices at 1 and 4 are the same, the stretch
  // between the ways out is closed, and the range becomes 1 to 4; otherwise it is 0 to 5. The
  // least difference of 3 keeps the two compared vertices apart: 1 to 4 compares indices 1 and 2.
  // A set buffer distance rules out the closed case.
  const bool closed = end - start >= 3 && !record.work.params->request.BufferDistanceSet &&
                      record.coords[start] == record.coords[end - 2];
  range = closed ? LineRange{start, end - 2, {}} : LineRange{start - 1, end - 1, {}};
}

// ---- Lines against areas

// A host without the hook has classes of one type only.
int32_t class_type(const OvFeatureRecord& record) {
  const OverlayControlData& request = record.work.params->request;
  if (!request.RecordIdentityHook) return 0;
  int64_t id;
  int32_t class_number, type = 0;
  const KN_ClassName* class_name;
  ov_check(request.RecordIdentityHook(request.ProgressImage, record.feature, KN_FTYPE_LINE, &id,
                                      &class_number, &class_name, &type));
  return type;
}

void add_line_with_areas(OvFeatureRecord& record, const OvKeyList& outside, double weight) {
  // Read anew on each call, since ov_input_add_line takes the attributes out of the record and
  // would leave none for the second pass.
  ov_input_read_vertices(record);
  if (record.points.empty()) return;
  const OvKeyList self(ov_input_feature_key(record));
  OvLineValues values{.sides = ov_input_line_sides(record, self),
                      .inner = ov_input_line_vertex(record),
                      .numbered_ends = record.layer};
  // Scaled before the next line copies it to the ends. These differ from inner vertices only by
  // the numbered keys that numbered_ends brings, not by the doubled weight of set_ends.
  values.inner.weight *= weight;
  values.start = values.end = values.inner;
  if (lies_outside(record.work)) values.sides.left = values.sides.right = &outside.list;
  ov_input_add_line(record, 0, record.vertex_count - 1, values);
}

}  // namespace

void ov_input_read_lines(OvWorkArea& work, int32_t layer) {
  OvNearWays near_ways(work);
  read_layer(work, layer, &near_ways, choose_all);
}

void ov_input_read_line_stretches(OvWorkArea& work, int32_t layer) {
  read_layer(work, layer, nullptr, choose_stretch);
}

// Lines that stay whole are read twice: once to be joined with what they meet, and once with
// vertices of their own, each time with half their weight.
void ov_input_read_lines_with_areas(OvWorkArea& work, int32_t layer) {
  OvFeatureRecord record = ov_input_open_layer(work, layer, kForm);
  const OvKeyList outside(ov_make_key(work.pools, record.layer, 1));
  ov_input_each_record(record, [&] {
    if (class_type(record) != KN_CLASS_LINES) return add_line_with_areas(record, outside, 1);
    add_line_with_areas(record, outside, 0.5);
    const OvInputSwitches input = work.input;
    // Without own_numbering the second copy draws serials for its vertices, which makes them its
    // own. The switches are put back below, or the next record would be read with the changed
    // ones.
    work.input.own_numbering = work.input.area_result = false;
    add_line_with_areas(record, outside, 0.5);
    work.input = input;
  });
}

OvAttrList* ov_input_read_line_record(OvWorkArea& work, int32_t channel, int32_t number,
                                      int32_t start_mark, int32_t end_mark) {
  OvFeatureRecord record(work, channel, 1, kForm);
  if (!ov_input_seek_record(record, number)) throw OV_NO_SUCH_RECORD;
  ov_input_read_header(record);
  ov_input_read_vertices(record);
  ov_input_read_part_classes(record);
  if (record.points.empty()) return nullptr;

  const LineRange range = whole_line(record);
  // The number may be negative for the seek, but the key needs its absolute value. The layer in
  // the key is 1 whatever the channel.
  const OvKeyList self(ov_make_key(work.pools, 1, std::abs(number)));
  const OvLineVertex vertex{.weight = 1, .rank = record.rank};
  const OvLineVertex stub{.weight = 0, .rank = 1};
  OvLineValues values{.sides = ov_input_line_sides(record, self),
                      .start = range.stubs.start ? stub : vertex,
                      .inner = vertex,
                      .end = range.stubs.end ? stub : vertex};
  values.sides.left_mask = values.sides.right_mask = 0;
  // A negative mark makes its end an end piece. The absolute value is meant for the number of the
  // segment at that end.
  values.start.mark = start_mark;
  values.end.mark = end_mark;
  // Copied before the line is added, because storing a segment moves the lists out of the record.
  OvAttrList* const attrs =
      record.vertex_count == 1 ? ov_vattr_list_copy(work.pools, record.attrs[0]) : nullptr;
  ov_input_add_line(record, range.first, range.last, values);
  return attrs;
}
