/*
 * Turns the vertices of a record into segments of the store, on behalf of the line readers.
 * ov_input_add_line walks a range of vertices, joins neighbours that share a grid point, drops
 * segments the caller's near ways or window exclude, and gives the outer vertices the values of
 * line ends. A reader may first call ov_input_extend_line_ends, which adds a stub behind an end
 * that does not stand clear. Both change the record: stubs shift its indices and storing empties
 * its attribute lists, so a range must be read again before it is added again.
 */
#include "ovproc/input/line_segments.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <utility>

#include "ovproc/base/coords.h"

namespace {

// An added vertex stays this much farther off than what counts as clear.
constexpr double kStubMargin = 1.00001;

int32_t next_serial(OvWorkArea& work) {
  return work.input.own_numbering ? 0 : ov_input_next_number(work);
}

// An inner vertex has its serial negated, and outer_end turns it back. When no number is drawn,
// both have 0.
OvEnd inner_end(OvWorkArea& work, const OvPoint& at, const OvLineVertex& values) {
  return {.at = at,
          .serial = -next_serial(work),
          .weight = values.weight,
          .rank = values.rank,
          .key = values.key};
}

// The serial is drawn before the key's number.
OvEnd outer_end(OvWorkArea& work, const OvPoint& at, const OvLineVertex& values,
                int32_t numbered_ends) {
  OvEnd end = inner_end(work, at, values);
  end.serial = -end.serial;
  end.end_piece = values.mark < 0;
  if (numbered_ends) end.key = -ov_make_key(work.pools, numbered_ends, ov_input_next_number(work));
  return end;
}

bool leaves_out(const OvLineValues& values, const OvWay& way) {
  // Near ways take precedence: when they are given, the window is not asked.
  if (values.near_ways) return !values.near_ways->hold(way);
  return values.window && !values.window->meets(way.box());
}

// What counts as clear of a neighbour, in the record's own units.
double clear_distance(const OvFeatureRecord& record) {
  const OvWorkArea& work = record.work;
  // A cluster tolerance of 4 gives 15 grid units.
  if (record.form == OvRecordForm::grid) return 3 * (work.params->cluster_tolerance + 1);
  const OvCoordConversion& c = work.frame.mapping;
  // Converted with an origin of 0, since this is a distance and not a position.
  return ov_coord_from_grid(static_cast<double>(ov_input_clear_distance(work)), 0, c.xy.scale,
                            c.xy.inverse_scale, c.rounding);
}

OvCoord coord_of(const OvFeatureRecord& record, std::size_t vertex) {
  if (record.form == OvRecordForm::coordinates) return record.coords[vertex];
  const OvPoint& at = record.points[vertex];
  return {static_cast<double>(at.x), static_cast<double>(at.y)};
}

OvPoint point_of(const OvFeatureRecord& record, const OvCoord& at) {
  if (record.form == OvRecordForm::grid) return {ov_round(at.x), ov_round(at.y)};
  const OvCoordConversion& c = record.work.frame.mapping;
  return {ov_coord_x_to_grid(c, at.x), ov_coord_y_to_grid(c, at.y)};
}

// Where a line goes on behind its end vertex, seen from the neighbour of that; upwards or downwards
// from a line of no length. Nothing when the end stands clear.
std::optional<OvPoint> stub_behind(const OvFeatureRecord& record, std::size_t end,
                                   std::size_t neighbour, double upwards) {
  const OvAttrList* attrs = record.attrs[end];
  if (!attrs || !attrs->first) return {};
  const OvCoord from = coord_of(record, neighbour), to = coord_of(record, end);
  const double dx = to.x - from.x, dy = to.y - from.y;
  const double length = std::sqrt(dx * dx + dy * dy);
  const double clear = clear_distance(record);
  // Several attribute entries at the end call for a stub however long the last segment is. With a
  // single entry only a neighbour within the clear distance does.
  if (length > clear && attrs->first == attrs->last) return {};
  const double reach = clear * kStubMargin;
  // In grid form with a clear distance of 15, a line from (0, 0) to (3, 4) has length 5 and goes
  // on by about (9, 12), to (12, 16).
  const OvPoint stub =
      point_of(record, length > 0 ? OvCoord{to.x + dx * reach / length, to.y + dy * reach / length}
                                  : OvCoord{to.x, to.y + upwards * reach});
  // A stub outside the range of the grid is given up, and the line keeps its own end.
  return ov_coord_in_range(record.work.frame, stub) ? std::optional(stub) : std::nullopt;
}

// Its attributes are those of the end, half a step farther along the line.
void insert_stub(OvFeatureRecord& record, const OvPoint& stub, std::size_t place,
                 const OvVertexAttr& end, double step) {
  KN_PoolSet& pools = record.work.pools;
  ++record.work.store.attr_sequence;
  OvVertexAttr* entry = ov_take<OvVertexAttr>(pools, OV_POOL_VERTEX_ATTR);
  *entry = end;
  entry->next = nullptr;
  entry->z = -OV_GRID_NULL;
  // Half steps fall between whole sequence numbers: beside an end with 8, a stub behind it gets
  // 8.5 and one before it 7.5.
  entry->sequence += step;
  OvAttrList* list = ov_take<OvAttrList>(pools, OV_POOL_LIST_HEADER);
  *list = {entry, entry};
  const auto at = static_cast<std::ptrdiff_t>(place);
  // Points, attributes and parts grow together to keep their indices in step. The record's coords
  // and vertex_count stay as they were read.
  record.points.insert(record.points.begin() + at, stub);
  record.attrs.insert(record.attrs.begin() + at, list);
  record.parts.insert(record.parts.begin() + at, nullptr);
}

}  // namespace

// The result may point to the caller's key list, which therefore has to outlive the adding of the
// line.
OvSides ov_input_line_sides(const OvFeatureRecord& record, const OvKeyList& feature) {
  const uint32_t mask = ov_layer_bit(record.layer);
  return {.left_mask = mask,
          .right_mask = mask,
          .self = record.work.params->names_lines() ? &feature.list : nullptr,
          .sequence_fixed = record.work.input.area_result};
}

OvLineVertex ov_input_line_vertex(const OvFeatureRecord& record) {
  const bool has_key = record.work.params->markers.per_feature;
  return {.key = has_key ? ov_input_feature_key(record) : 0,
          .weight = ov_input_vertex_weight(record),
          .rank = ov_input_vertex_rank(record)};
}

bool ov_input_leaves_out(const OvFeatureRecord& record) {
  return record.vertex_count == 1 && !record.work.params->keeps_upright_lines;
}

void ov_input_report_left_out(const OvWorkArea& work, bool left_out) {
  const OverlayControlData& request = work.params->request;
  if (request.SetRuleSwitchHook) request.SetRuleSwitchHook(request.HookContext, left_out);
}

// Both ends of the range are included. A range of one vertex stores nothing, though its position
// is still checked.
void ov_input_add_line(OvFeatureRecord& record, int32_t first, int32_t last,
                       const OvLineValues& values) {
  OvWorkArea& work = record.work;
  OvEnd from = outer_end(work, record.points[first], values.start, values.numbered_ends);
  ov_coord_check_range(work.frame, from.at);
  // Of a repeated end only the first copy is stored; its key must still say that the line ends.
  int32_t arrival = last;
  while (arrival > first && record.points[arrival - 1] == record.points[last]) --arrival;
  for (int32_t i = first + 1; i <= last; ++i) {
    const bool at_start = i == first + 1, at_end = i == last;
    const OvPoint& at = record.points[i];
    OvEnd to = !at_end               ? inner_end(work, at, values.inner)
               : values.line_follows ? inner_end(work, at, values.end)
                                     : outer_end(work, at, values.end, values.numbered_ends);
    // For points A B B the last index is 2 and arrival is 1. The B at 1 gets the end key, and its
    // copy at 2 makes no segment.
    if (i == arrival && !values.numbered_ends) to.key = values.end.key;
    to.key_flag = at_start && values.flags_key;
    ov_coord_check_range(work.frame, at);

    // A copy makes no segment, and from stays the first one. The next segment takes its attributes
    // from index i, so those of the vertex before are merged in.
    if (to.at == from.at) {
      ov_vattr_list_merge(work.pools, record.attrs[i], record.attrs[i - 1]);
    } else {
      // A line of one segment is start and end at once; the end's mark wins unless it is 0.
      const int32_t mark = at_end && values.end.mark ? values.end.mark
                           : at_start                ? values.start.mark
                                                     : 0;
      OvSides sides = values.sides;
      sides.own = record.parts[i - 1];
      // Counted before the test below, so segments left out use up their numbers: if the second of
      // three is dropped, 1 and 3 are stored.
      sides.number = values.segment_number ? ++*values.segment_number : std::abs(mark);
      if (!leaves_out(values, {from.at, to.at})) {
        // The first stored segment at a vertex takes its list, and the next one finds null there.
        // A dropped segment leaves the lists in place for its neighbour.
        from.attrs = std::exchange(record.attrs[i - 1], nullptr);
        to.attrs = std::exchange(record.attrs[i], nullptr);
        ov_store_add_segment(work, from, to, sides);
      }
      from = to;
    }
    // What is special about the first segment must not carry over: without the reset, the key flag
    // of its far end would show again at the start of the next.
    from.weight = values.inner.weight;
    from.rank = values.inner.rank;
    from.key_flag = from.end_piece = false;
  }
}

OvLineStubs ov_input_extend_line_ends(OvFeatureRecord& record) {
  const std::size_t count = record.points.size();
  if (count == 0) return {};
  const std::size_t last = count - 1;
  // A single vertex is its own neighbour and can get one stub below and one above, which makes it
  // an upright line.
  const auto start = stub_behind(record, 0, std::min<std::size_t>(1, last), -1);
  const auto end = stub_behind(record, last, last ? last - 1 : 0, 1);
  // Both places were worked out before either insertion, and the end goes first, because a stub at
  // the start would shift last and count by one.
  if (end) insert_stub(record, *end, count, *record.attrs[last]->first, 0.5);
  if (start) insert_stub(record, *start, 0, *record.attrs[0]->first, -0.5);
  return {start.has_value(), end.has_value()};
}
