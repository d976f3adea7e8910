/*
 * Turns each point of a record into one segment. The lower end carries weight, rank, key and
 * attributes, and the upper end is bare. The running count in the work area numbers the points
 * across successive calls.
 */
#include "ovproc/input/point_segments.h"

#include <utility>

#include "ovproc/base/coords.h"

namespace {

constexpr int32_t kMaxPoints = 268435455;

// Near ways replace the window test altogether; with neither set, no point is left out.
bool leaves_out(const OvPointValues& values, const OvPoint& at) {
  if (values.near_ways) return !values.near_ways->hold({at, at});
  return values.window && !values.window->holds(at);
}

}  // namespace

void ov_input_add_points(OvFeatureRecord& record, const OvPointValues& values) {
  OvWorkArea& work = record.work;
  const OvSides sides{.left_mask = values.layer_mask,
                      .right_mask = values.layer_mask,
                      .left = values.sides,
                      .right = values.sides,
                      .self = values.self,
                      .kind = values.no_length ? kPointSegment : kPlainSegment};
  const int64_t height = values.no_length ? 0 : ov_input_clear_distance(work);
  for (std::size_t i = 0; i < record.points.size(); ++i) {
    const OvPoint& at = record.points[i];
    // Counting precedes the filter, so numbers do not depend on the window: if the second of three
    // points is left out, the third still counts as 3.
    if (work.input.points >= kMaxPoints) throw OV_TOO_MANY_VERTICES;
    ++work.input.points;
    if (leaves_out(values, at)) continue;
    ov_coord_check_range(work.frame, at);
    // A point just inside the range can still have its upper end outside it.
    const OvPoint top{at.x, at.y + height};
    ov_coord_check_range(work.frame, top);

    const int32_t serial = values.own_serial ? -ov_input_next_number(work) : 0;
    // The lower end draws first: where both ends want a serial, numbers 7 and 8 become -7 and -8.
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
}

OvPointValues ov_input_point_values(const OvFeatureRecord& record) {
  const OvParamBlock& params = *record.work.params;
  return {.layer_mask = ov_layer_bit(record.layer),
          .weight = ov_input_vertex_weight(record),
          .rank = ov_input_vertex_rank(record),
          .window = params.filtering ? &params.window : nullptr};
}
