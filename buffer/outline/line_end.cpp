#include "buffer/outline/line_end.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "ovproc/base/nearest.h"

namespace {

constexpr double kTouch = 1e-9;      // of the distance: a line that comes no deeper is outside
constexpr double kMostStep = 10;     // degrees between two vertices of an arc
constexpr double kLeastStep = 1e-7;  // degrees between two rays
constexpr double kMostPiece = 0.02;  // of the axis: so much of a geodesic is projected straight

double dot(const OvCoord& a, const OvCoord& b) {
  return a.x * b.x + a.y * b.y;
}

OvCoord polar(double radians, double length = 1) {
  return {length * std::cos(radians), length * std::sin(radians)};
}

// The radius at which a circle that grows from the origin in a direction meets a segment, at its
// second point or between the two.
double touching_radius(const OvCoord& direction, const OvCoord& a, const OvCoord& b) {
  if (b == OvCoord{}) return 0;
  const double ahead = dot(b, direction);
  const double to_point = ahead > 0 ? dot(b, b) / (2 * ahead) : HUGE_VAL;
  const OvCoord way{b.x - a.x, b.y - a.y};
  const double across = std::copysign(1 / std::sqrt(dot(way, way)), way.x * a.y - way.y * a.x);
  const OvCoord normal{-across * way.y, across * way.x};  // towards the segment
  const double to_side = dot(normal, a) / (1 + dot(normal, direction));
  const double foot = to_side * dot(direction, way);
  return to_side >= 0 && dot(a, way) < foot && foot < dot(b, way) ? to_side : to_point;
}

// What of a convex ring lies on the left of the way from a to b.
std::vector<OvCoord> left_part(std::span<const OvCoord> ring, const OvCoord& a, const OvCoord& b) {
  const auto depth = [&](const OvCoord& at) {
    return (b.x - a.x) * (at.y - a.y) - (b.y - a.y) * (at.x - a.x);
  };
  std::vector<OvCoord> part;
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const OvCoord &from = ring[i ? i - 1 : ring.size() - 1], &to = ring[i];
    const double before = depth(from), behind = depth(to);
    if ((before > 0) != (behind > 0)) {
      const double share = before / (before - behind);
      part.push_back({from.x + share * (to.x - from.x), from.y + share * (to.y - from.y)});
    }
    if (behind > 0) part.push_back(to);
  }
  return part;
}

}  // namespace

OvLineEnd::OvLineEnd(const OvGlobe* globe, std::span<const OvCoord> line, double distance)
    : globe_(globe), end_(line.front()), distance_(distance) {
  for (std::size_t i = 1; i < line.size(); ++i) {
    if (line[i] == line[i - 1]) continue;
    if (globe && ov_geodesic_gap(*globe, line[i - 1], line[i]) > kMostPiece * globe->axis) {
      const OvGeodesic way = ov_geodesic_inverse(*globe, line[i - 1], line[i]);
      const double pieces = std::ceil(way.length / (kMostPiece * globe->axis));
      for (int32_t k = 1; k < pieces; ++k)
        line_.push_back(mapped(ov_geodesic_at(*globe, way, k / pieces)));
    }
    line_.push_back(mapped(line[i]));
  }
  onwards_ = std::atan2(-line_.front().y, -line_.front().x);
}

OvCoord OvLineEnd::mapped(const OvCoord& at) const {
  if (!globe_) return {at.x - end_.x, at.y - end_.y};
  const OvGeodesic sight = ov_geodesic_inverse(*globe_, end_, at);
  const double diameter = 2 * globe_->axis;
  return polar(ov_radians(OV_QUARTER_TURN - sight.azimuth),
               diameter * std::abs(std::tan(sight.length / diameter)));
}

OvCoord OvLineEnd::unmapped(const OvCoord& at) const {
  const double turn = ov_degrees(std::atan2(at.y, at.x) - onwards_);
  const double length = std::hypot(at.x, at.y);
  if (!globe_) return place(turn, length);
  const double diameter = 2 * globe_->axis;
  return place(turn, diameter * std::atan(length / diameter));
}

OvCoord OvLineEnd::place(double turn, double distance) const {
  const double angle = onwards_ + ov_radians(turn);
  if (globe_)
    return ov_geodesic_forward(*globe_, end_, OV_QUARTER_TURN - ov_degrees(angle), distance);
  const OvCoord way = polar(angle, distance);
  return {end_.x + way.x, end_.y + way.y};
}

double OvLineEnd::reach(double turn) const {
  const OvCoord direction = polar(onwards_ + ov_radians(turn));
  double radius = HUGE_VAL;
  for (std::size_t i = 1; i < line_.size(); ++i)
    radius = std::min(radius, touching_radius(direction, line_[i - 1], line_[i]));
  return std::min(distance_, globe_ ? globe_->axis * std::atan(radius / globe_->axis) : radius);
}

bool OvLineEnd::is_free(double turn) const {
  return reach(turn) >= (1 - kTouch) * distance_;
}

double OvLineEnd::arc_step(double height) const {
  return std::min(kMostStep, 2 * ov_degrees(std::acos(std::max(0.0, 1 - height / distance_))));
}

// Between two of its points, without these. The land is convex, so a chord that is near in its
// middle is so everywhere.
void OvLineEnd::add_border(const Ray& from, const Ray& to, double height,
                           std::vector<Ray>& way) const {
  if (std::abs(to.turn - from.turn) < kLeastStep) return;
  const double turn = (from.turn + to.turn) / 2;
  const Ray middle{turn, reach(turn)};
  const auto at = [](const Ray& ray) { return polar(ov_radians(ray.turn), ray.length); };
  const OvCoord on_chord = ov_nearest_on_segment(at(middle), at(from), at(to));
  const bool is_near = ov_squared_distance(on_chord, at(middle)) <= height * height;
  if (is_near && std::abs(to.turn - from.turn) <= kMostStep) return;
  add_border(from, middle, height, way);
  way.push_back(middle);
  add_border(middle, to, height, way);
}

// From the corner on one side along the cap's arc as far as that is not the end's, but not beyond a
// limit, and back along the border of the end's land. Answers where it has left the arc.
double OvLineEnd::add_lobe(double side, double limit, double height, std::vector<Ray>& way) const {
  if (side == limit || is_free(side)) return side;
  const double step = arc_step(height);
  double taken = side, free = side;
  while (taken != limit) {
    free = std::clamp(limit, taken - step, taken + step);
    if (is_free(free)) break;
    way.push_back({taken = free, distance_});
  }
  while (std::abs(free - taken) > kLeastStep) {
    const double middle = (free + taken) / 2;
    (is_free(middle) ? free : taken) = middle;
  }
  const Ray tip{free, reach(free)}, foot{side, reach(side)};
  way.push_back(tip);
  add_border(tip, foot, height, way);
  way.push_back(foot);
  return free;
}

// The part of the end's land that the other's cap covers, as a ring that runs counter-clockwise.
std::vector<OvCoord> OvLineEnd::shared_land(const OvLineEnd& other, double height) const {
  const Ray right{-OV_QUARTER_TURN, reach(-OV_QUARTER_TURN)};
  const Ray left{OV_QUARTER_TURN, reach(OV_QUARTER_TURN)};
  std::vector<Ray> border{right};
  add_border(right, left, height, border);
  border.push_back(left);
  std::vector<OvCoord> land;
  for (const Ray& ray : border) land.push_back(mapped(place(ray.turn, ray.length)));

  const auto on_cap = [&](double turn) { return mapped(other.place(turn, distance_)); };
  const OvCoord start = on_cap(-OV_QUARTER_TURN);
  OvCoord from = start;
  for (double turn = -OV_QUARTER_TURN; turn < OV_QUARTER_TURN;) {
    turn = std::min(turn + arc_step(height), OV_QUARTER_TURN);
    const OvCoord to = on_cap(turn);
    land = left_part(land, from, to);
    from = to;
  }
  land = left_part(land, from, start);
  for (OvCoord& at : land) at = unmapped(at);
  return land;
}

// Where the line's ends face each other, each cap covers the other's land as well, so that is taken
// out once more, by a loop that runs backwards.
std::vector<OvCoord> OvLineEnd::flat_way(const OvLineEnd* other, double chord_height) const {
  std::vector<Ray> left, right;
  const double parting = add_lobe(OV_QUARTER_TURN, -OV_QUARTER_TURN, chord_height, left);
  add_lobe(-OV_QUARTER_TURN, parting, chord_height, right);
  std::vector<OvCoord> way;
  for (const Ray& ray : left) way.push_back(place(ray.turn, ray.length));
  if (other) {
    const std::vector<OvCoord> twice = shared_land(*other, chord_height);
    if (!twice.empty()) {
      way.push_back(end_);
      way.insert(way.end(), twice.begin(), twice.end());
      way.push_back(twice.front());
      way.push_back(end_);
    }
  }
  for (const Ray& ray : std::views::reverse(right)) way.push_back(place(ray.turn, ray.length));
  return way;
}

int32_t ov_buffer_points_near_end(const OvGlobe* globe, std::span<const OvCoord> line,
                                  bool at_start, double distance) {
  const OvCoord& end = at_start ? line.front() : line.back();
  const auto points = static_cast<int32_t>(line.size());
  for (int32_t count = 2; count < points; ++count) {
    const OvCoord& at = line[at_start ? count - 1 : points - count];
    const double gap =
        globe ? ov_geodesic_gap(*globe, end, at) : std::sqrt(ov_squared_distance(end, at));
    if (gap > 2 * distance) return count;
  }
  return points;
}

// What has been out of reach and comes back covers its land by itself.
std::vector<OvCoord> ov_buffer_flat_way(const OvGlobe* globe, std::span<const OvCoord> line,
                                        bool at_start, bool both_flat, double distance,
                                        double chord_height) {
  const std::vector<OvCoord> reversed(line.rbegin(), line.rend());
  const std::span<const OvCoord> inwards = at_start ? line : reversed;
  const std::span<const OvCoord> from_other = at_start ? reversed : line;
  const auto near_points = [&](std::span<const OvCoord> from_end) {
    return from_end.first(ov_buffer_points_near_end(globe, from_end, true, distance));
  };
  const std::span<const OvCoord> near = near_points(inwards);
  const bool all_is_near = std::max(near.size(), near_points(from_other).size()) == line.size();
  if (!both_flat || !all_is_near)
    return OvLineEnd(globe, near, distance).flat_way(nullptr, chord_height);
  const OvLineEnd other(globe, from_other, distance);
  return OvLineEnd(globe, inwards, distance).flat_way(&other, chord_height);
}
