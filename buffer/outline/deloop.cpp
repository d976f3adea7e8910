#include "buffer/outline/deloop.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "buffer/outline/circle.h"
#include "buffer/outline/geodesic.h"
#include "buffer/outline/line_end.h"
#include "host/mbr.h"
#include "ovproc/base/nearest.h"
#include "ovproc/base/ring_tests.h"
#include "ovproc/crack/crossing.h"

namespace {

constexpr std::size_t kLookAhead = 80;  // segments
constexpr int32_t kMostProbes = 10;     // along one segment of a loop
constexpr double kIntoCorner = 8;       // from a crossing, in grid units

// Of a ring, for each vertex. Where there are more, they lie on a heap, and few of them may go.
constexpr int64_t kMostLoops = 2;
constexpr std::ptrdiff_t kFewVertices = 80;  // of which many may be loops

OvCrackSegment upwards(const OvPoint& a, const OvPoint& b) {
  OvCrackSegment segment{};
  segment.p1 = ov_point_before(a, b) ? a : b;
  segment.p2 = ov_point_before(a, b) ? b : a;
  return segment;
}

OvBox box_of(const OvPoint& a, const OvPoint& b) {
  return {std::min(a.x, b.x), std::max(a.x, b.x), std::min(a.y, b.y), std::max(a.y, b.y)};
}

// Whether the directions of all segments lie within less than half a turn.
bool runs_one_way(std::span<const OvCoord> points) {
  const auto cross = [](const OvCoord& a, const OvCoord& b) { return a.x * b.y - a.y * b.x; };
  OvCoord left{}, right{};  // the outermost so far
  for (std::size_t i = 1; i < points.size(); ++i) {
    const OvCoord way{points[i].x - points[i - 1].x, points[i].y - points[i - 1].y};
    if (i == 1) left = right = way;
    const double from_left = cross(left, way), from_right = cross(right, way);
    if (from_left > 0 && from_right > 0)
      left = way;
    else if (from_left < 0 && from_right < 0)
      right = way;
    else if (from_left > 0 || from_right < 0 ||
             std::max(way.x * left.x + way.y * left.y, way.x * right.x + way.y * right.y) < 0)
      return false;
  }
  return true;
}

// Whether a loop leaves room in the middle of a bay, which it runs around backwards. Where the room
// is bounded by chords alone, all of the loop passes for inside, since chords lie within their
// arcs. But it crosses itself in the room's corners.
bool leaves_room(std::span<const OvOutlineVertex> loop, const OvPoint& crossing) {
  std::vector<OvPoint> ring{crossing};
  for (const OvOutlineVertex& vertex : loop.subspan(1, loop.size() - 2)) ring.push_back(vertex.at);
  ring.push_back(crossing);
  const auto to_the_left = [&](std::size_t way) {
    const OvCoord along = ov_from_to(ring[way - 1], ring[way]);
    const double step = kIntoCorner / std::hypot(along.x, along.y);
    return OvCoord{-step * along.y, step * along.x};
  };
  for (std::size_t i = 1; i < ring.size(); ++i)
    for (std::size_t k = i + 2; k < ring.size(); ++k) {
      if (!box_of(ring[i - 1], ring[i]).meets(box_of(ring[k - 1], ring[k]))) continue;
      const auto corner = ov_buffer_segments_relate(ring[i - 1], ring[i], ring[k - 1], ring[k]);
      if (!corner) continue;
      const OvCoord a = to_the_left(i), b = to_the_left(k);
      const OvPoint at{corner->x + std::llround(a.x + b.x), corner->y + std::llround(a.y + b.y)};
      int32_t turns = 0;
      for (std::size_t m = 1; m < ring.size(); ++m) turns += ov_turns_of(at, ring[m - 1], ring[m]);
      if (turns < 0) return true;
    }
  return false;
}

// The vertices of a loop, with the one before it and the one behind it.
bool adds_nothing(std::span<const OvOutlineVertex> loop, const OvPoint& crossing,
                  const OvBufferLine& line, OvLoopMeasure& measure) {
  const bool on_one_side = std::ranges::is_sorted(loop, {}, &OvOutlineVertex::from) ||
                           std::ranges::is_sorted(loop, std::greater{}, &OvOutlineVertex::from);
  const auto [first, last] = std::minmax(loop.front().from, loop.back().from);
  if (!on_one_side ||
      !measure.covers_loop(line.points.subspan(first, last - first + 1), crossing) ||
      !measure.on_rim(crossing, first, last))
    return false;
  for (std::size_t k = 1; k + 2 < loop.size(); ++k)
    if (!measure.inside(loop[k].at, loop[k + 1].at, first, last)) return false;
  return !measure.closes_bays() || !leaves_room(loop, crossing);
}

// The points of the line whose loops may go.
struct Points {
  int32_t first, last;

  bool gave(const OvOutlineVertex& vertex) const {
    return first <= vertex.from && vertex.from <= last;
  }
};

// Cuts off the first loop that starts with the first segment and may go. What stays of it, two
// vertices, is put in the place of its last ones: answers how many are then to be passed over.
std::size_t cut_loop(std::span<OvOutlineVertex> ahead, const OvBufferLine& line, Points points,
                     OvLoopMeasure& measure, KN_BufferCounts& counts) {
  if (ahead.size() < 2 || !points.gave(ahead[1])) return 0;
  const OvPoint a = ahead[0].at, b = ahead[1].at;
  const OvBox box = box_of(a, b);
  for (std::size_t j = 2; j <= kLookAhead && j + 1 < ahead.size() && points.gave(ahead[j]); ++j) {
    if (!box.meets(box_of(ahead[j].at, ahead[j + 1].at))) continue;
    const auto crossing = ov_buffer_segments_relate(a, b, ahead[j].at, ahead[j + 1].at);
    if (!crossing) continue;
    ++counts.loops;
    if (!adds_nothing(ahead.first(j + 2), *crossing, line, measure)) continue;
    ++counts.loops_removed;
    counts.loop_vertices_removed += static_cast<int32_t>(j - 1);
    ahead[j] = {*crossing, ahead[j].label, ahead[1].from, ahead[j + 1].values_from};
    ahead[j - 1] = ahead[0];
    return j - 1;
  }
  return 0;
}

// ---- In the plane

// Finds the nearest point of a line, or of a piece of it. A node of the tree is the box of a run of
// segments; its halves are the nodes 2n and 2n + 1.
class LineTree {
 public:
  struct Piece {
    int32_t first, last;  // points

    bool is_short() const { return last - first <= kLeafSegments; }
    Piece front() const { return {first, (first + last) / 2}; }
    Piece back() const { return {(first + last) / 2, last}; }
  };

  explicit LineTree(const OvBufferLine& line)
      : points_(line.points), whole_{0, line.last()}, boxes_(line.points.size() / 2 + 2) {
    build(1, whole_);
  }

  // Nothing when all of the piece is farther away than `reach`.
  std::optional<OvCoord> nearest(const OvCoord& to, double reach, Piece piece) const {
    Search search{to, piece, reach * reach};
    if (reach > 0) visit(search, 1, whole_);
    return search.found;
  }

  // Whether any of it is not.
  bool comes_near(const OvCoord& to, double reach, Piece piece) const {
    Search search{.to = to, .piece = piece, .squared_reach = reach * reach, .takes_any = true};
    if (reach > 0) visit(search, 1, whole_);
    return search.found.has_value();
  }

 private:
  static constexpr int32_t kLeafSegments = 8;

  struct Search {
    OvCoord to;
    Piece piece;
    double squared_reach;
    std::optional<OvCoord> found{};
    bool takes_any = false;
  };

  KN_Mbr build(std::size_t node, Piece run) {
    if (!run.is_short())
      return boxes_[node] =
                 KN_Mbr_Union(build(2 * node, run.front()), build(2 * node + 1, run.back()));
    KN_Mbr box = KN_EMPTY_MBR;
    for (const OvCoord& at : points_.subspan(run.first, run.last - run.first + 1))
      box = KN_Mbr_Union(box, {at.x, at.y, at.x, at.y});
    return boxes_[node] = box;
  }

  double squared_gap(const OvCoord& to, std::size_t node) const {
    const KN_Mbr& box = boxes_[node];
    return ov_squared_distance(
        to, {std::clamp(to.x, box.xmin, box.xmax), std::clamp(to.y, box.ymin, box.ymax)});
  }

  void visit(Search& search, std::size_t node, Piece run) const {
    const Piece shared{std::max(run.first, search.piece.first),
                       std::min(run.last, search.piece.last)};
    if (shared.first > shared.last || (search.takes_any && search.found) ||
        squared_gap(search.to, node) > search.squared_reach)
      return;
    if (run.is_short()) return measure(search, shared);
    const bool back_first = squared_gap(search.to, 2 * node + 1) < squared_gap(search.to, 2 * node);
    for (const bool back : {back_first, !back_first})
      visit(search, 2 * node + back, back ? run.back() : run.front());
  }

  void measure(Search& search, Piece run) const {
    for (int32_t i = run.first; i == run.first || i < run.last; ++i) {
      const OvCoord at =
          ov_nearest_on_segment(search.to, points_[i], points_[std::min(i + 1, run.last)]);
      const double squared = ov_squared_distance(search.to, at);
      if (squared > search.squared_reach) continue;
      search.squared_reach = squared;
      search.found = at;
    }
  }

  std::span<const OvCoord> points_;
  Piece whole_;
  std::vector<KN_Mbr> boxes_;
};

class PlanarMeasure : public OvLoopMeasure {
 public:
  PlanarMeasure(const OvOutline& outline, const OvBufferLine& line, const OvBufferStyle& style)
      : outline_(outline),
        tree_(line),
        depth_(style.distance - outline.work.params->xy_used),
        sag_(ov_buffer_chord_height(
            style.distance, ov_buffer_num_circle_points(style.distance, style.chord_height))) {}

  // Strides along the segment, each time to where it leaves the circle around the nearest point.
  bool inside(const OvPoint& a, const OvPoint& b, int32_t first, int32_t last) override {
    const OvCoord end = outline_.from_grid(b);
    OvCoord at = outline_.from_grid(a);
    for (int32_t probe = 0; probe < kMostProbes; ++probe) {
      const std::optional<OvCoord> centre = tree_.nearest(at, depth_, {first, last});
      if (!centre) return false;
      if (at == end) return true;
      const double left = std::sqrt(ov_squared_distance(at, end));
      const double ux = (end.x - at.x) / left, uy = (end.y - at.y) / left;
      const double dx = centre->x - at.x, dy = centre->y - at.y;
      const double across = dx * uy - dy * ux, along = dx * ux + dy * uy;
      const double stride = std::sqrt(std::max(0.0, depth_ * depth_ - across * across)) + along;
      if (left < stride) return true;
      at = {at.x + stride * ux, at.y + stride * uy};
    }
    return false;
  }

  bool on_rim(const OvPoint& at, int32_t first, int32_t last) override {
    return !tree_.comes_near(outline_.from_grid(at), depth_ - sag_, {first, last});
  }

 protected:
  const OvOutline& outline_;

 private:
  const LineTree tree_;
  const double depth_;
  const double sag_;  // of the arcs' chords
};

// Where the circle around a crossing touches a ring on both sides of a bay, nothing in the bay
// matters to the buffer. The bay is on the left of the ring, whose inside is on its right.
class RingMeasure final : public PlanarMeasure {
 public:
  using PlanarMeasure::PlanarMeasure;

  bool covers_loop(std::span<const OvCoord> piece, const OvPoint& crossing) const override {
    const OvCoord mouth = outline_.from_grid(crossing);
    double twice_area = 0;
    for (std::size_t i = 1; i < piece.size(); ++i)
      twice_area += (piece[i - 1].x - mouth.x) * (piece[i].y - mouth.y) -
                    (piece[i].x - mouth.x) * (piece[i - 1].y - mouth.y);
    return twice_area > 0;
  }

  bool closes_bays() const override { return true; }
};

// ---- On an ellipsoid

class GeodesicMeasure final : public OvLoopMeasure {
 public:
  GeodesicMeasure(const OvOutline& outline, const OvGeodesicLine& line, const OvBufferStyle& style)
      : outline_(outline),
        line_(line),
        globe_(line.globe),
        depth_(style.distance - style.chord_height),
        rim_(depth_ - style.chord_height) {}

  bool inside(const OvPoint& a, const OvPoint& b, int32_t first, int32_t last) override {
    return inside(outline_.from_grid(a), outline_.from_grid(b), {first, last}, kMostHalvings);
  }

  bool on_rim(const OvPoint& point, int32_t first, int32_t last) override {
    const OvCoord at = outline_.from_grid(point);
    for (int32_t i = first; i <= last; ++i) {
      const OvGeodesic sight = ov_geodesic_inverse(globe_, line_.places[i], at);
      if (sight.length < rim_ || (i < last && passes_nearer(line_.segments[i], sight)))
        return false;
    }
    return true;
  }

 private:
  static constexpr int32_t kMostHalvings = 3;  // of one segment of a loop

  // A place on the piece that is the nearest on a map of the neighbourhood. On the globe another
  // may be nearer, but that only makes a loop stay.
  OvCoord near_place(const OvCoord& to, LineTree::Piece piece) const {
    const double squeeze = std::cos(ov_radians(to.y));
    const auto mapped = [&](const OvCoord& at) {
      return OvCoord{(at.x - to.x) * squeeze, at.y - to.y};
    };
    const OvGeodesic* nearest = nullptr;
    double least = HUGE_VAL, squared_share = 0;
    for (int32_t i = piece.first; i < piece.last; ++i) {
      const OvCoord a = mapped(line_.places[i]), b = mapped(line_.places[i + 1]);
      const OvCoord foot = ov_nearest_on_segment({}, a, b);
      if (ov_squared_distance({}, foot) >= least) continue;
      least = ov_squared_distance({}, foot);
      nearest = &line_.segments[i];
      squared_share = foot == a ? 0 : ov_squared_distance(a, foot) / ov_squared_distance(a, b);
    }
    return nearest ? ov_geodesic_at(globe_, *nearest, std::sqrt(squared_share))
                   : line_.places[piece.first];
  }

  // A circle that holds both ends holds all between them.
  bool inside(const OvCoord& a, const OvCoord& b, LineTree::Piece piece, int32_t halvings) const {
    const OvCoord middle{(a.x + b.x) / 2, (a.y + b.y) / 2}, centre = near_place(middle, piece);
    const auto is_near = [&](const OvCoord& at) {
      return ov_geodesic_distance(globe_, centre, at) <= depth_;
    };
    if (is_near(a) && is_near(b)) return true;
    return halvings > 0 && is_near(middle) && inside(a, middle, piece, halvings - 1) &&
           inside(middle, b, piece, halvings - 1);
  }

  // The foot is found as on a sphere. A little off, it is hardly farther away than the true one.
  bool passes_nearer(const OvGeodesic& segment, const OvGeodesic& sight) const {
    const double arc = sight.length / globe_.axis;
    const double ahead = std::cos(ov_radians(sight.azimuth - segment.azimuth));
    const double along = globe_.axis * std::atan2(std::sin(arc) * ahead, std::cos(arc));
    if (along <= 0 || along >= segment.length) return false;
    const OvCoord foot = ov_geodesic_forward(globe_, segment.a, segment.azimuth, along);
    return ov_geodesic_distance(globe_, foot, sight.b) < rim_;
  }

  const OvOutline& outline_;
  const OvGeodesicLine& line_;
  const OvGlobe& globe_;
  const double depth_, rim_;
};

}  // namespace

bool OvLoopMeasure::covers_loop(std::span<const OvCoord> piece, const OvPoint&) const {
  return runs_one_way(piece);
}

std::optional<OvPoint> ov_buffer_segments_relate(const OvPoint& a, const OvPoint& b,
                                                 const OvPoint& c, const OvPoint& d) {
  const OvCrackSegment one = upwards(a, b), other = upwards(c, d);
  if (ov_crack_box_test(one, other, 0) != OvBoxes::overlapping ||
      ov_crack_endpoint_sides(one, other) != kSidesCross)
    return std::nullopt;
  return ov_crack_intersection_point(one, other);
}

void ov_buffer_deloop(OvOutline& outline, const OvBufferLine& line, const OvBufferStyle& style,
                      const OvGlobe* globe, OvLoopMeasure& measure, int64_t most_loops) {
  const auto near_flat_end = [&](bool has_cap, bool at_start) {
    if (has_cap) return 0;
    if (style.full()) return 1;  // only the way around the end, which is not covered twice
    return ov_buffer_points_near_end(globe, line.points, at_start, style.distance) - 1;
  };
  const Points points{near_flat_end(style.caps.start, true),
                      line.last() - near_flat_end(style.caps.end, false)};
  std::vector<OvOutlineVertex>& vertices = outline.vertices;
  KN_BufferCounts& counts = outline.work.buffer_counts;
  const int32_t loops_before = counts.loops;
  std::size_t kept = 0;
  for (std::span<OvOutlineVertex> ahead = vertices; !ahead.empty();) {
    const std::size_t cut = counts.loops - loops_before < most_loops
                                ? cut_loop(ahead, line, points, measure, counts)
                                : 0;
    if (!cut) vertices[kept++] = ahead.front();
    ahead = ahead.subspan(std::max<std::size_t>(cut, 1));
  }
  vertices.resize(kept);
}

void ov_buffer_deloop_line(OvOutline& outline, const OvBufferLine& line,
                           const OvBufferStyle& style) {
  PlanarMeasure measure(outline, line, style);
  ov_buffer_deloop(outline, line, style, nullptr, measure);
}

// No loop that may go passes a vertex on the buffer's rim, so the outline is searched from one. It
// then goes beyond the end of the ring, which therefore comes twice.
bool ov_buffer_deloop_ring(OvOutline& outline, std::span<const OvCoord> ring,
                           const OvBufferStyle& style) {
  std::vector<OvCoord> twice(ring.begin(), ring.end());
  twice.insert(twice.end(), ring.begin() + 1, ring.end());
  const OvBufferLine line{twice};
  RingMeasure measure(outline, line, style);
  std::vector<OvOutlineVertex>& vertices = outline.vertices;
  const auto once = static_cast<int32_t>(ring.size()) - 1;
  const auto start = std::ranges::find_if(
      vertices, [&](const OvOutlineVertex& vertex) { return measure.on_rim(vertex.at, 0, once); });
  if (start == vertices.end()) return false;
  std::for_each(vertices.begin(), start, [&](OvOutlineVertex& vertex) { vertex.from += once; });
  std::ranges::rotate(vertices, start);
  vertices.push_back(vertices.front());
  vertices.back().from += once;
  const int64_t most_loops = style.full() ? INT64_MAX : kMostLoops * std::ssize(vertices);
  ov_buffer_deloop(outline, line, style, nullptr, measure, most_loops);
  vertices.pop_back();
  if (style.full()) return true;

  // Each loop that stays may cross all others.
  const auto inside = std::ranges::count_if(
      vertices, [&](const OvOutlineVertex& vertex) { return !measure.on_rim(vertex.at, 0, once); });
  return 4 * inside <= std::ssize(vertices) + kFewVertices;
}

bool ov_buffer_keep_away(std::span<const OvCoord> places, std::span<const OvCoord> line,
                         double distance) {
  const LineTree tree({line});
  const LineTree::Piece whole{0, static_cast<int32_t>(line.size()) - 1};
  return std::ranges::none_of(
      places, [&](const OvCoord& at) { return tree.comes_near(at, distance, whole); });
}

void ov_geodesic_deloop_line(OvOutline& outline, const OvGeodesicLine& line,
                             const OvBufferStyle& style) {
  if (std::ssize(line.places) < kFewestGeodesicDelooped) return;
  if (style.favours_left || style.distance > kFarDistance * line.globe.axis) return;
  GeodesicMeasure measure(outline, line, style);
  ov_buffer_deloop(outline, {line.places}, style, &line.globe, measure);
}
