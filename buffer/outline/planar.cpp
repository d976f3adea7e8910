#include "buffer/outline/planar.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "buffer/outline/circle.h"
#include "buffer/outline/line_end.h"

namespace {

constexpr double kQuarterTurn = 90, kHalfTurn = 180, kFullTurn = 360;
constexpr double kDegreesPerRadian = kHalfTurn / std::numbers::pi;

// Directions are not known more exactly. A line that turns straight back must not pass for one that
// turns to the left on both ways round: its tip would get no cap.
constexpr double kAngleNoise = 1e-12;

double within_turn(double degrees) {
  return degrees < 0 ? degrees + kFullTurn : degrees >= kFullTurn ? degrees - kFullTurn : degrees;
}

OvCoord unit_vector(const OvCoord& from, const OvCoord& to) {
  if (from == to) throw OV_BUFFER_SEGMENT;
  const double dx = to.x - from.x, dy = to.y - from.y;
  const double length = std::sqrt(dx * dx + dy * dy);
  return {dx / length, dy / length};
}

}  // namespace

// Mirrored from the first quadrant, so that opposite directions differ by half a turn exactly.
double ov_buffer_direction(double dx, double dy) {
  double degrees = std::atan2(std::abs(dy), std::abs(dx)) * kDegreesPerRadian;
  if (dx < 0) degrees = kHalfTurn - degrees;
  return dy < 0 ? kFullTurn - degrees : degrees;
}

OvPlanarPen::OvPlanarPen(OvOutline& outline, const OvBufferLine& line, const OvBufferStyle& style)
    : outline_(outline),
      line_(line),
      style_(style),
      circle_points_(ov_buffer_num_circle_points(style.distance, style.chord_height)),
      circle_(ov_buffer_circle_table(circle_points_)) {}

// ---- Offsets and arcs

OvPlanarPen::Offset OvPlanarPen::offset_of(const OvCoord& a, const OvCoord& b, int32_t a_from,
                                           int32_t b_from) const {
  const OvCoord along = unit_vector(a, b);
  const double dx = -style_.distance * along.y, dy = style_.distance * along.x;
  return {{{a.x + dx, a.y + dy}, {b.x + dx, b.y + dy}, a_from, b_from},
          ov_buffer_direction(b.x - a.x, b.y - a.y)};
}

OvPlanarPen::Offset OvPlanarPen::offset_of(int32_t from, int32_t to) const {
  return offset_of(line_.points[from], line_.points[to], from, to);
}

OvCoord OvPlanarPen::right_of(int32_t at, const OvCoord& direction) const {
  const OvCoord& point = line_.points[at];
  return {point.x + style_.distance * direction.y, point.y - style_.distance * direction.x};
}

// A label is that of the arc which follows.
void OvPlanarPen::emit_held(bool labelled) {
  outline_.emit_vertex(held_.a, held_.a_from);
  outline_.emit_vertex(held_.b, held_.b_from, labelled ? outline_.next_shared_label() : 0);
}

// Emits the table's points strictly between two directions, from the higher to the lower.
void OvPlanarPen::sweep(int32_t centre, double from, double to, int32_t label) {
  const OvCoord& c = line_.points[centre];
  const double step = kFullTurn / circle_points_, r = style_.distance;
  for (int32_t k = std::min(static_cast<int32_t>(from / step) + 1, circle_points_); k > 0; --k) {
    const double direction = k == circle_points_ ? kFullTurn : k * step;
    if (direction <= to) return;
    if (direction < from)
      outline_.emit_vertex({c.x + r * circle_[k].x, c.y + r * circle_[k].y}, centre, label);
  }
}

// Clockwise from the end of the held offset to the start of the next, without these two.
void OvPlanarPen::arc(const Offset& next, bool labelled) {
  const int32_t label = labelled ? outline_.current_label() : 0;
  double from = within_turn(within_turn(held_.direction - kHalfTurn) - kQuarterTurn);
  double to = next.direction + kQuarterTurn;
  if (to > kFullTurn) to -= kFullTurn;
  if (from <= to) {
    sweep(next.a_from, from, 0, label);
    from = kFullTurn + kQuarterTurn;  // anywhere beyond the table's last point
  }
  sweep(next.a_from, from, to, label);
}

// Two offsets may cross although both run on beyond the centre of their turn. An offset that has
// lost more than a half at either end would then run backwards.
void OvPlanarPen::inner_join(const OvBufferJoin& join, Offset& next) {
  const double turn = within_turn(next.direction - held_.direction);
  const bool makes_detour = style_.makes_detour(turn);
  const auto loses_half = [&](const Offset& offset, const OvCoord& end, const OvCoord& crossing) {
    const std::span points = line_.points;
    return 4 * ov_squared_distance(end, crossing) >
           ov_squared_distance(points[offset.a_from], points[offset.b_from]);
  };
  std::optional<OvCoord> crossing = ov_buffer_offsets_cross(outline_, held_, next);
  if (crossing && makes_detour &&
      (loses_half(held_, held_.b, *crossing) || loses_half(next, next.a, *crossing)))
    crossing.reset();
  if (crossing) held_.b = next.a = *crossing;
  emit_held(false);
  if (crossing) return;
  if (makes_detour)
    outline_.emit_vertex(line_.points[join.at], join.at);
  else if (!style_.round())
    sweep_back(join.at, held_.direction + kQuarterTurn, turn);
}

// Emits the table's points within a turn to the left that starts in a direction.
void OvPlanarPen::sweep_back(int32_t centre, double from, double turn) {
  const OvCoord& c = line_.points[centre];
  const double step = kFullTurn / circle_points_, r = style_.distance;
  for (int32_t k = static_cast<int32_t>(from / step) + 1; k * step < from + turn; ++k) {
    const OvCoord& way = circle_[k % circle_points_];
    outline_.emit_vertex({c.x + r * way.x, c.y + r * way.y}, centre);
  }
}

void OvPlanarPen::flat_end(const OvBufferJoin& join) {
  const double r = style_.distance, height = ov_buffer_chord_height(r, circle_points_);
  for (const OvCoord& at :
       ov_buffer_flat_way(nullptr, line_.points, join.first, style_.flat(), r, height))
    outline_.emit_vertex(at, join.at);
}

// ---- The pen

// Clockwise from due west.
void OvPlanarPen::circle(int32_t point) {
  const OvCoord& c = line_.points[point];
  const double r = style_.distance;
  const int32_t label = outline_.next_own_label();
  for (int32_t k = circle_points_; k >= 0; --k)
    outline_.emit_point({c.x - r * circle_[k].x, c.y - r * circle_[k].y}, point, label);
}

void OvPlanarPen::begin(int32_t from, int32_t to) {
  held_ = offset_of(from, to);
}

void OvPlanarPen::begin_cap(bool labelled) {
  begin(1, 0);
  outline_.emit_vertex(held_.b, 0, labelled ? outline_.next_shared_label() : 0);
}

void OvPlanarPen::join(const OvBufferJoin& join) {
  Offset next = offset_of(join.at, join.after);
  const double turn = within_turn(within_turn(held_.direction - kHalfTurn) - next.direction);
  const bool to_the_left = kAngleNoise < turn && turn <= kAngleNoise + kHalfTurn;
  if (to_the_left && !join.first && !join.last) {
    inner_join(join, next);
  } else {
    if (!join.first) emit_held(join.labelled);
    const bool flat = (join.first && !style_.caps.start) || (join.last && !style_.caps.end);
    flat ? flat_end(join) : arc(next, join.labelled);
  }
  held_ = next;
}

void OvPlanarPen::end() {
  emit_held(false);
}

void OvPlanarPen::outer_side_of_ring() {
  const int32_t start = line_.last() - 1;
  const auto labelled = [&](int32_t vertex) {
    return style_.labels_joins && ov_buffer_join_needs_id(line_, vertex);
  };
  const int32_t first_label = labelled(start) ? outline_.next_shared_label() : 0;
  int32_t inner_arcs = 0;
  begin(0, 1);
  for (int32_t i = 1; i <= start; ++i) {
    const int32_t label = outline_.current_label();
    const double direction = held_.direction;
    join({.before = i - 1, .at = i, .after = i + 1, .labelled = labelled(i)});
    if (!labelled(i)) continue;
    const bool turns =
        std::abs(std::remainder(held_.direction - direction, kFullTurn)) > kAngleNoise;
    if (outline_.current_label() == label)
      inner_arcs += turns || i == start;
    else if (i == start)
      outline_.double_arc = {outline_.current_label(), first_label};
  }
  end();
  while (inner_arcs-- > 0) outline_.next_shared_label();
}

// The first pass has ended beside one end of the line. A cap there is the turn into a segment that
// leaves the line at a right angle, whose offset starts on the line's extension; the cap at the
// other end is the turn out of such a segment.
void OvPlanarPen::close_along_line() {
  const bool left = style_.side == OvBufferSide::left;
  const int32_t step = left ? -1 : 1;
  const int32_t near = left ? line_.last() : 0, far = line_.last() - near;
  const std::span<const OvCoord> points = line_.points;

  // The cap at the line's end takes a label that all runs share, the other one of this run's.
  const auto label_cap = [&](int32_t at) {
    if (!ov_buffer_join_needs_id(line_, at)) return false;
    outline_.next_own_label();
    if (at == line_.last()) outline_.vertices.back().label = outline_.next_shared_label();
    return true;
  };

  if (left ? style_.caps.end : style_.caps.start) {
    const OvCoord aside = right_of(near, unit_vector(points[near + step], points[near]));
    const Offset away = offset_of(points[near], aside, near, near);
    arc(away, label_cap(near));
    outline_.emit_point(away.a, near, 0, true);
  }
  for (int32_t i = near; i != far; i += step)
    outline_.emit_point(points[i], i, line_.key(std::min(i, i + step)), true);
  outline_.emit_point(points[far], far, 0, true);
  if (left ? style_.caps.start : style_.caps.end) {
    const OvCoord aside = right_of(far, unit_vector(points[far], points[far - step]));
    held_ = offset_of(aside, points[far], far, far);
    outline_.emit_point(held_.b, far, 0, true);
    arc(offset_of(far, far - step), label_cap(far));
  }
  outline_.close();
}
