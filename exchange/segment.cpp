#include "exchange/segment.h"

#include <utility>

#include "ovproc/input/point_segments.h"

// The store would turn a downward segment too, but it would take the positions for keys.
void KN_Input_Add_Segment(OvWorkArea& work, OvFileSegment segment) {
  std::array<int32_t, 2> positions = segment.positions.value_or(std::array{0, 0});
  const bool downward = ov_point_before(segment.to.at, segment.from.at);
  if (downward) {
    std::swap(segment.from, segment.to);
    std::swap(segment.left, segment.right);
    std::swap(positions[0], positions[1]);
    segment.self = -segment.self;
  }

  const OvKeyList left(segment.left.key.value_or(0)), right(segment.right.key.value_or(0));
  OvKeyList self(segment.self);
  OvClassEntry upper{nullptr, positions[1], 1}, lower{&upper, positions[0], 1};
  if (segment.positions) {
    self.entry.next = &lower;
    self.list.last = &upper;
  }
  ov_store_add_segment(work, segment.from, segment.to,
                       {.left_mask = segment.left.mask,
                        .right_mask = segment.right.mask,
                        .left = segment.left.key ? &left.list : nullptr,
                        .right = segment.right.key ? &right.list : nullptr,
                        .self = segment.self ? &self.list : nullptr,
                        .sequence_flag = downward && segment.marks_downward});
}

OvFeatureRecord KN_Input_File_Record(OvWorkArea& work, int32_t layer) {
  constexpr int32_t kNoChannel = 0;
  return {work, kNoChannel, layer + 1, OvRecordForm::coordinates};
}

OvEnd KN_Input_Vertex(const OvFeatureRecord& record, const OvPoint& at) {
  return {.at = at, .weight = ov_input_vertex_weight(record), .rank = ov_input_vertex_rank(record)};
}

bool KN_Input_Wants_Line_Parentage(const OvParamBlock& params) {
  return params.outputs.arc_refs || params.outputs.lpr;
}

// A run that finds its lines by their features needs them with or without parentage.
bool KN_Input_Names_Lines(const OvParamBlock& params) {
  return KN_Input_Wants_Line_Parentage(params) || params.selects_by_features() ||
         params.builds_arcs();
}

// In such a run the outline of an area must not pass for a line, unless it is to be an arc.
bool KN_Input_Names_Outlines(const OvParamBlock& params) {
  return params.builds_arcs() || params.overlays_points_with_areas() ||
         (KN_Input_Wants_Line_Parentage(params) && !params.overlays_line_features());
}

void KN_Input_Add_Points(OvFeatureRecord& record, const OvClassList* sides) {
  const OvParamBlock& params = *record.work.params;
  OvPointValues values = ov_input_point_values(record);
  values.sides = sides;
  values.no_length = values.own_serial = params.code_is(OV_OP_INTEGRATE);
  const OvKeyList feature(ov_input_feature_key(record));
  if (params.markers.point_overlay) values.key = feature.entry.key;
  if (params.overlays_points_with_areas() || params.overlays_points_with_lines())
    values.self = &feature.list;
  ov_input_add_points(record, values);
}
