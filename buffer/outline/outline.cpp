/*
 * Collects the vertices of an outline on the integer grid and writes them out as one record.
 * Points come in through emit_vertex, which merges repeats, or emit_point, which keeps them; close
 * then ends the ring on its first vertex, and write empties the outline for the next one. The
 * first and last points are also kept unrounded, since repeats are measured in coordinates.
 */
#include "buffer/outline/outline.h"

#include <algorithm>
#include <cmath>

#include "ovproc/base/coords.h"
#include "ovproc/output/results.h"

namespace {

constexpr double kTrustedDigits = 13;
constexpr double kRepeatFactor = 10;  // of the precision

// A range far from the origin spends digits on getting there.
double precision_of_axis(double low, double high) {
  const double width = high - low;
  if (!(width > 0)) return 0;
  const double magnitude = std::max(std::abs(low), std::abs(high));
  // From 500000 to 500100 the magnitude has exponent 5 and the width 2, so 3 digits are spent and
  // the result is 100 / 10^10 = 1e-8.
  const double spent = std::trunc(std::log10(magnitude)) - std::trunc(std::log10(width));
  return width / std::pow(10.0, kTrustedDigits - std::max(spent, 0.0));
}

}  // namespace

double ov_buffer_precision_tolerance(const KN_Mbr& extent) {
  return std::max(precision_of_axis(extent.xmin, extent.xmax),
                  precision_of_axis(extent.ymin, extent.ymax));
}

OvPoint OvOutline::to_grid(const OvCoord& at) const {
  const OvCoordConversion& mapping = work.frame.mapping;
  const OvPoint point{ov_coord_x_to_grid(mapping, at.x), ov_coord_y_to_grid(mapping, at.y)};
  ov_coord_check_range(work.frame, point);
  return point;
}

OvCoord OvOutline::from_grid(const OvPoint& at) const {
  return ov_coord_xy_from_grid<OvCoord>(work.frame.mapping, at);
}

bool OvOutline::repeats_last(const OvCoord& at) const {
  const double dx = at.x - last_.x, dy = at.y - last_.y, reach = kRepeatFactor * precision;
  // A precision of 0 still catches exact duplicates.
  return !vertices.empty() && dx * dx + dy * dy <= reach * reach;
}

void OvOutline::emit_vertex(const OvCoord& at, int32_t from, int32_t label) {
  // The vertex keeps its place and its `from`, but takes the newer label, even a 0. As last_ stays
  // too, a run of tiny steps cannot creep away unnoticed.
  if (repeats_last(at))
    vertices.back().label = label;
  else
    emit_point(at, from, label);
}

void OvOutline::emit_point(const OvCoord& at, int32_t from, int32_t label, bool on_line) {
  KN_RecordPool_Count(work.pools);
  if (vertices.empty()) first_ = at;
  vertices.push_back({.at = to_grid(at), .label = label, .from = from, .on_line = on_line});
  last_ = at;
}

// A last vertex that all but repeats the first could still round to another point of the grid.
void OvOutline::close() {
  // A lone vertex would repeat itself, so it gets a closing point instead. There must be one at
  // least.
  if (vertices.size() > 1 && repeats_last(first_))
    vertices.back().at = vertices.front().at;
  else
    vertices.push_back({.at = vertices.front().at, .label = 0, .from = vertices.front().from});
}

int32_t OvOutline::next_shared_label() {
  const OverlayControlData& request = work.params->request;
  void* const counter = request.CounterData ? request.CounterData : request.HookContext;
  return label_ = request.DecrementCounterHook(counter);
}

void OvOutline::write(const OvBufferLine& line, bool labels_are_sources) {
  for (int32_t number = 0; const OvOutlineVertex& vertex : vertices) {
    ++number;
    OvKeyList source(vertex.label), other(double_arc.other);
    // The vertex where two arcs coincide names both as sources.
    if (vertex.label == double_arc.label) source.entry.next = source.list.last = &other.entry;
    const OvOutputVertex output{
        .at = vertex.at,
        .values = line.values.empty() ? nullptr : line.values[vertex.values_from],
        .sources = labels_are_sources && vertex.label ? &source.list : nullptr};
    // Numbers start at 1, as 0 marks a vertex off the line.
    ov_output_line_add_vertex(work, output, vertex.on_line ? number : 0);
  }
  vertices.clear();
  double_arc = {};
  ov_output_write_record(work, OvSlot::line);
}
