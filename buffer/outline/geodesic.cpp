#include "buffer/outline/geodesic.h"

#include <algorithm>

#include "buffer/outline/line_end.h"
#include "runtime/context.h"

namespace {

constexpr double kSector = 10;  // degrees of an arc that share one step

// Azimuths are not known more exactly. A line that turns straight back must not pass for one that
// turns to the left on both ways round: its tip would get no cap.
constexpr double kAzimuthNoise = 1e-6;

// Chords of far arcs lie outside the circle, by the chord height but never by more of the distance.
constexpr double kMostOvershoot = 0.01;

constexpr double kShortSide = 0.25;   // of the distance
constexpr double kSteadyCourse = 20;  // degrees to either side
constexpr double kRimTolerances = 3;  // within which a dissolve bends an edge to a vertex

// The nearer pole. The other must stay outside the outline.
double ov_geodesic_pole_check(const OvGeodesicLine& line, const OvBufferStyle& style) {
  const double to_north = ov_geodesic_distance(line.globe, {0, line.north}, {0, OV_POLE});
  const double to_south = ov_geodesic_distance(line.globe, {0, line.south}, {0, -OV_POLE});
  const double overshoot = std::min(style.chord_height, kMostOvershoot * style.distance);
  if (style.distance + overshoot > std::max(to_north, to_south)) throw OV_GEODESIC_POLES;
  return to_south > to_north ? OV_POLE : -OV_POLE;
}

}  // namespace

// Of the vertices at one place the first stays. At a pole both its segments then count their
// azimuths from the same meridian.
OvGeodesicLine::OvGeodesicLine(const OvGlobe& globe, std::span<const OvCoord> points,
                               const KN_Mbr& box, double least_gap)
    : globe(globe), south(box.ymin), north(box.ymax) {
  const auto reach = [&](double latitude) {
    south = std::min(south, latitude);
    north = std::max(north, latitude);
  };
  for (const OvCoord& point : points) {
    const OvCoord at = ov_geodesic_clamp_point(globe, point);
    if (!places.empty()) {
      if (ov_geodesic_same_place(globe, places.back(), at)) continue;
      if (least_gap > 0 && ov_geodesic_gap(globe, places.back(), at) < least_gap) continue;
      segments.push_back(ov_geodesic_inverse(globe, places.back(), at));
      if (const auto summit = ov_geodesic_summit(globe, segments.back())) reach(*summit);
    }
    places.push_back(at);
    reach(at.y);
  }
}

OvGeodesicPen::OvGeodesicPen(OvOutline& outline, const OvGeodesicLine& line,
                             const OvBufferStyle& style)
    : outline_(outline),
      line_(line),
      globe_(line.globe),
      style_(style),
      counts_(outline.work.buffer_counts),
      cutter_(globe_, style.chord_height, counts_),
      pole_(ov_geodesic_pole_check(line, style)),
      rim_(kRimTolerances * style.tolerance),
      far_(style.distance > kFarDistance * globe_.axis),
      way_back_(style.distance * (style.favours_left && !far_ ? kShortSide : 1)),
      distance_(style.distance) {}

// ---- Emitting

// The dissolve would bend the border of the span to a vertex close to it, and so open a long slit
// in the middle of the buffer. Raw outlines have no such tolerance and stay as they are.
OvCoord OvGeodesicPen::off_the_rim(const OvCoord& at) const {
  const auto moved = [&](double value, double low, double high) {
    return value < low + rim_ ? low : value > high - rim_ ? high : value;
  };
  const KN_Mbr& span = globe_.span;
  return {moved(at.x, span.xmin, span.xmax), moved(at.y, span.ymin, span.ymax)};
}

// Takes the place of a last vertex at the same point of the grid.
void OvGeodesicPen::emit(const OvCoord& at, int32_t from) {
  std::vector<OvOutlineVertex>& vertices = outline_.vertices;
  const OvCoord drawn = off_the_rim(at);
  bool on_line = on_line_;
  if (vertices.size() > 1 && vertices.back().at == outline_.to_grid(drawn)) {
    on_line |= vertices.back().on_line;
    vertices.pop_back();
  }
  outline_.emit_point(drawn, from, 0, on_line);
  last_ = at;
}

// A straight edge, the short way round.
void OvGeodesicPen::step_to(const OvCoord& at, int32_t from) {
  if (const auto crossing = ov_geodesic_wrap_crossing(globe_, last_, at)) {
    const OvCoord out = crossing->leaves, in = crossing->returns;
    for (const OvCoord& corner : {out, {out.x, pole_}, {in.x, pole_}, in}) emit(corner, from);
    crossed_edge_ = true;
  }
  emit(at, from);
}

// Along the geodesic from the last vertex, if there is one.
void OvGeodesicPen::draw_to(const OvCoord& at, int32_t from) {
  if (outline_.vertices.empty()) return emit(first_ = at, from);
  if (at == last_) return;
  for (const OvGeodesicCut& cut : cutter_.cut(last_, at)) step_to(cut.at, from);
  step_to(at, from);
}

void OvGeodesicPen::emit_held() {
  draw_to(held_.a, held_.a_from);
  draw_to(held_.b, held_.b_from);
}

// ---- Offsets

OvCoord OvGeodesicPen::beside(const OvCoord& centre, double azimuth) const {
  return ov_geodesic_forward(globe_, centre, azimuth, distance_);
}

void OvGeodesicPen::find_offsets(int32_t from, int32_t to) {
  const OvGeodesic way = line_.segment(from, to);
  offsets_.clear();
  divide(way, {beside(way.a, way.azimuth - OV_QUARTER_TURN),
               beside(way.b, way.back_azimuth + OV_QUARTER_TURN), from, to});
}

// The parallel of a geodesic curves by at most its distance over the square of the globe's radius,
// so short pieces need no measuring.
void OvGeodesicPen::divide(const OvGeodesic& piece, const Offset& offset) {
  const double radius = globe_.least_radius(), height = style_.chord_height;
  const double curvature = std::min(distance_ / radius, 1.0) / radius;
  double deviation = 0;
  if (curvature * piece.length * piece.length / 8 > height) {
    const OvCoord middle = ov_geodesic_at(globe_, piece, 0.5);
    const OvGeodesic chord = ov_geodesic_inverse(globe_, offset.a, offset.b);
    deviation =
        distance_ - ov_geodesic_distance(globe_, middle, ov_geodesic_at(globe_, chord, 0.5));
    if (std::abs(deviation) > height) {
      ++counts_.subdivisions;
      const OvGeodesic front = ov_geodesic_inverse(globe_, piece.a, middle);
      const OvGeodesic back{middle, piece.b, piece.length - front.length,
                            front.back_azimuth + OV_HALF_TURN, piece.back_azimuth};
      const OvCoord joint = beside(middle, front.back_azimuth + OV_QUARTER_TURN);
      divide(front, {offset.a, joint, offset.a_from, offset.a_from});
      return divide(back, {joint, offset.b, offset.b_from, offset.b_from});
    }
  }
  ++counts_.squared_deviations;
  counts_.squared_deviation_sum += deviation * deviation;
  offsets_.push_back(offset);
}

// Emits all but the last, which is held.
void OvGeodesicPen::take_up_offsets() {
  for (const Offset& offset : offsets_) {
    held_ = offset;
    if (&offset != &offsets_.back()) emit_held();
  }
}

// Ends the held offset and starts the next where they cross, if both are drawn as they lie.
bool OvGeodesicPen::trim(Offset& next) {
  const auto is_narrow = [](const Offset& offset) {
    return std::abs(offset.b.x - offset.a.x) < OV_QUARTER_TURN;
  };
  if (!is_narrow(held_) || !is_narrow(next)) return false;
  const std::optional<OvCoord> crossing = ov_buffer_offsets_cross(outline_, held_, next);
  if (!crossing || !cutter_.cut(held_.a, held_.b).empty() || !cutter_.cut(next.a, next.b).empty())
    return false;
  held_.b = next.a = *crossing;
  return true;
}

// The turn to the left at a place between two others, in degrees.
double OvGeodesicPen::left_turn(int32_t at, int32_t step) const {
  return OV_HALF_TURN - ov_within_turn(line_.segment(at, at + step).azimuth -
                                       line_.segment(at - step, at).back_azimuth);
}

// Whether the line covers the wedge at an inner join on its way from there towards one end. It has
// done so once its normal has swept past all of the wedge, if it has kept its course until then.
bool OvGeodesicPen::covers_wedge(const OvBufferJoin& join, int32_t towards) const {
  const int32_t travel = join.after - join.at, last = static_cast<int32_t>(line_.segments.size());
  const double depth = globe_.axis * std::tan(distance_ / globe_.axis);
  double turned = 0, length = 0;
  for (int32_t at = join.at; at > 0 && at < last; at += towards) {
    turned += left_turn(at, travel);
    length += line_.segment(at, at + towards).length;
    if (std::abs(turned) > kSteadyCourse) return at == join.at && length >= 2 * depth;
    if (length * std::cos(ov_radians(2 * kSteadyCourse)) >= depth * ov_radians(turned)) return true;
  }
  return false;
}

// A detour is cut into many pieces here, so none is made for a wedge that is covered twice.
void OvGeodesicPen::inner_join(const OvBufferJoin& join) {
  const double turn = left_turn(join.at, join.after - join.at);
  find_offsets(join.at, join.after);
  const bool trimmed = trim(offsets_.front());
  emit_held();
  const auto loses_wedge = [&] {
    return ov_geodesic_gap(globe_, held_.b, offsets_.front().a) > style_.chord_height &&
           style_.makes_detour(turn) && !(covers_wedge(join, 1) && covers_wedge(join, -1));
  };
  if (!trimmed && (style_.favours_left || loses_wedge()))
    draw_to(line_.places[join.at], join.at);
  else if (!trimmed && style_.full() && !style_.round())
    arc(join.at, line_.segment(join.before, join.at).back_azimuth + OV_QUARTER_TURN, -turn);
  take_up_offsets();
}

// At a far distance the shortest way across may lead around the back of the globe.
void OvGeodesicPen::flat_end(const OvBufferJoin& join) {
  if (far_) return draw_to(line_.places[join.at], join.at);
  for (const OvCoord& at : ov_buffer_flat_way(&globe_, line_.places, join.first, style_.flat(),
                                              distance_, style_.chord_height))
    draw_to(at, join.at);
}

// ---- Arcs

// The sweep, halved until the chords follow the circle. They depart less than they would in the
// plane, and the less the more of the globe the circle takes; only in between is there to measure.
double OvGeodesicPen::arc_step(const OvCoord& centre, double from, double sweep) {
  const double r = distance_, height = style_.chord_height;
  const double flattened = 1 - std::pow(r / globe_.least_radius(), 2);
  for (double step = sweep;; step /= 2, ++counts_.subdivisions) {
    double deviation = r * (1 - std::cos(ov_radians(step / 2)));
    if (deviation * flattened > height) continue;
    if (deviation > height) {
      const OvGeodesic chord =
          ov_geodesic_inverse(globe_, beside(centre, from), beside(centre, from + step));
      deviation = ov_geodesic_distance(globe_, centre, ov_geodesic_at(globe_, chord, 0.5)) - r;
      if (std::abs(deviation) > height) continue;
    }
    ++counts_.squared_deviations;
    counts_.squared_deviation_sum += deviation * deviation;
    return step;
  }
}

// Without its two ends. Clockwise for a sweep above 0, in sectors that end at multiples of theirs.
void OvGeodesicPen::arc(int32_t centre, double from, double sweep) {
  const OvCoord& c = line_.places[centre];
  const double sense = std::copysign(1.0, sweep), end = sense * (from + sweep);
  for (double start = sense * from; start < end - kAzimuthNoise;) {
    double stop = kSector * (std::floor((start + kAzimuthNoise) / kSector) + 1);
    const bool is_last = stop > end - kAzimuthNoise;
    if (is_last) stop = end;
    const double step = sense * arc_step(c, sense * start, sense * (stop - start));
    const auto steps = std::lround((stop - start) / step);
    for (long k = 1; k <= steps - is_last; ++k) {
      draw_to(beside(c, sense * (start + k * step)), centre);
      ++counts_.deviations;
    }
    start = stop;
  }
}

// ---- The pen

// Clockwise from one step east of north.
void OvGeodesicPen::circle(int32_t point) {
  arc(point, 0, OV_FULL_TURN);
  draw_to(beside(line_.places[point], 0), point);
  draw_to(first_, point);
  outline_.close();
}

void OvGeodesicPen::begin(int32_t from, int32_t to) {
  find_offsets(from, to);
  take_up_offsets();
}

void OvGeodesicPen::begin_cap(bool) {
  distance_ = way_back_;
  draw_to(beside(line_.places[0], line_.segments[0].azimuth + OV_QUARTER_TURN), 0);
}

void OvGeodesicPen::join(const OvBufferJoin& join) {
  const double back = line_.segment(join.before, join.at).back_azimuth;
  double turn = ov_within_turn(line_.segment(join.at, join.after).azimuth - back);
  if (turn <= kAzimuthNoise) turn += OV_FULL_TURN;
  ++counts_.deviations;
  if (turn <= OV_HALF_TURN && !far_) return inner_join(join);

  if (join.first)
    distance_ = style_.distance;
  else
    emit_held();
  const bool flat = (join.first && !style_.caps.start) || (join.last && !style_.caps.end);
  flat ? flat_end(join) : arc(join.at, back + OV_QUARTER_TURN, turn - OV_HALF_TURN);
  if (join.last) distance_ = way_back_;
  begin(join.at, join.after);
}

void OvGeodesicPen::end() {
  emit_held();
}

// The first pass has ended beside one end of the line. A cap leads on to the line's extension,
// which counts as part of the line.
void OvGeodesicPen::close_along_line() {
  const bool left = style_.side == OvBufferSide::left;
  const auto last = static_cast<int32_t>(line_.segments.size());
  const int32_t step = left ? -1 : 1, near = left ? last : 0, far = last - near;
  const auto outwards = [&](int32_t end, int32_t inner) {
    return line_.segment(end, inner).azimuth + OV_HALF_TURN;
  };

  if (left ? style_.caps.end : style_.caps.start) {
    const double tip = outwards(near, near + step);
    arc(near, tip - OV_QUARTER_TURN, OV_QUARTER_TURN);
    draw_to(beside(line_.places[near], tip), near);
  } else {
    draw_to(line_.places[near], near);
  }
  outline_.vertices.back().on_line = on_line_ = true;
  for (int32_t i = near; i != far + step; i += step) draw_to(line_.places[i], i);

  const bool has_cap = left ? style_.caps.start : style_.caps.end;
  const double tip = outwards(far, far - step);
  if (has_cap) draw_to(beside(line_.places[far], tip), far);
  on_line_ = false;
  if (has_cap) arc(far, tip, OV_QUARTER_TURN);
  draw_to(first_, far);
  outline_.close();
}
