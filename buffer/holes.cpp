/*
 * Judges holes and bands by widths and distances. Holes of an area to be buffered are tested by
 * their width alone, those of a buffer by how near their vertices lie to the source. Both results
 * are left in the shape itself as marks, so the caller's array changes in place, and Polygon can
 * read shapes that already carry some. The band check changes nothing and answers a status.
 */
#include "buffer/holes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <vector>

#include "host/box_tree.h"
#include "host/mbr.h"
#include "host/ring_measures.h"
#include "host/shape_measures.h"
#include "ovproc/base/geodesic.h"
#include "runtime/profile_clock.h"

namespace {

constexpr double kClosingMargin = 2, kDoubtMargin = 10;  // chord heights
constexpr double kNarrowMargin = 10;                     // likewise
constexpr double kFootSlack = 1.0 / 1500;                // of a segment, beyond its ends
constexpr int32_t kMostScrubbedPoints = 40;

struct Polygon {
  const int32_t* shape;
  KN_ShapeLayout layout = KN_Shape_Read_Layout(shape, KN_PartStarts::marked);

  int32_t rings() const { return layout.kind == KN_SHAPE_POLYGON ? layout.parts : 0; }
  int32_t begin(int32_t ring) const { return KN_Shape_Part_Begin(shape, layout, ring); }
  int32_t end(int32_t ring) const { return KN_Shape_Part_End(shape, layout, ring); }
  int32_t points(int32_t ring) const { return end(ring) - begin(ring); }
  bool is_hole(int32_t ring) const { return KN_Shape_Ring_Area(shape, layout, ring) < 0; }

  auto vertices(int32_t begin, int32_t end) const {
    return std::views::iota(begin, end) |
           std::views::transform([this](int32_t i) { return KN_Shape_Vertex(shape, layout, i); });
  }
  auto vertices(int32_t ring) const { return vertices(begin(ring), end(ring)); }
};

// Negating 0 changes nothing, so a ring that starts at 0 cannot carry a mark; neither caller marks
// the first ring. Marking a ring twice leaves it marked, since begin gives the start without its
// sign.
void mark(int32_t* shape, const Polygon& polygon, int32_t ring) {
  shape[polygon.layout.starts + ring] = -polygon.begin(ring);
}

KN_Mbr box_at(const KN_ShapeVertex& at) {
  return {at.x, at.y, at.x, at.y};
}

// The counter of the test by which a hole closes, or null when it stays.
int32_t* closing_test(const Polygon& polygon, int32_t ring, const KN_BufferValues& values,
                      KN_BufferRunStats& stats) {
  const double distance = values.distance, chord_height = values.chord_height;
  // The buffer grows in from both sides, hence half the width. With a distance of 100 and a chord
  // height of 1, a width of 203 closes and one of 204 does not.
  const auto closes = [=](double width) {
    return distance > width / 2 - kClosingMargin * chord_height;
  };
  KN_Mbr box = KN_EMPTY_MBR;
  for (const KN_ShapeVertex at : polygon.vertices(ring)) box = KN_Mbr_Union(box, box_at(at));
  const double across = box.xmax - box.xmin, up = box.ymax - box.ymin;
  if (closes(std::min(across, up))) return &stats.scrubbed_by_rectangle;

  const int32_t* xy = polygon.shape + polygon.layout.xy + int64_t{4} * polygon.begin(ring);
  double width = 0;
  // Catches slanting holes, which are narrow though their box is wide. A width that cannot be
  // measured or is 0 closes nothing here.
  if (KN_Ring_Min_Width(xy, polygon.points(ring), width).ok() && width > 0 && closes(width))
    return &stats.scrubbed_by_width;

  const auto alike = [=](double a, double b) {
    return std::abs(a - b) < kDoubtMargin * chord_height;
  };
  // With a distance of 100 and a chord height of 1, an upright square hole of 206 fails both tests
  // above, but 103 is within 10 of 100, so it throws. Among more than kManyRings rings it simply
  // stays.
  if (polygon.rings() <= kManyRings && alike(across, up) &&
      (alike(distance, across / 2) || alike(distance, up / 2)))
    throw KN_Status{KN_KIND_ENGINE, KN_STATUS_HOLE_UNDECIDED};
  return nullptr;
}

bool is_nearer(const OvGlobe& globe, const OvCoord& a, const OvCoord& b, double limit) {
  return ov_geodesic_gap(globe, a, b) < limit && ov_geodesic_distance(globe, a, b) < limit;
}

// Holds all places within a distance of one, but for those beyond the edge of the span.
KN_Mbr box_around(const OvGlobe& globe, const KN_ShapeVertex& at, double distance) {
  const double up = ov_degrees(distance / globe.least_radius());
  // Degrees of longitude shrink towards the poles, so the width is taken at the highest latitude
  // of the box: at 59 degrees with up = 1, the cosine of 60 is 0.5 and across is 2. A box that
  // reaches a pole gets a full turn to either side.
  const double highest = std::abs(at.y) + up;
  const double across = highest < OV_POLE ? up / std::cos(ov_radians(highest)) : OV_FULL_TURN;
  return {at.x - across, at.y - up, at.x + across, at.y + up};
}

// Whether a place lies beside a segment, as the map has it, and near its foot or the middle.
bool is_near_segment(const OvGlobe& globe, const OvCoord& at, const OvCoord& a, const OvCoord& b,
                     double limit) {
  const double dx = b.x - a.x, dy = b.y - a.y, whole = dx * dx + dy * dy;
  const double along = (at.x - a.x) * dx + (at.y - a.y) * dy;
  // A segment without length is ruled out before the division by whole. From (0, 0) to (3, 0)
  // whole is 9 and the upper limit 9.006: a place at x = 3.001 gives 9.003 and counts, one at
  // 3.003 gives 9.009 and does not.
  if (whole == 0 || along < -kFootSlack * whole || along > (1 + kFootSlack) * whole) return false;
  return std::ranges::any_of(std::array{along / whole, 0.5}, [&](double share) {
    return is_nearer(globe, at, {a.x + share * dx, a.y + share * dy}, limit);
  });
}

// Copies the vertices of all rings as boxes without size, so the polygon is needed only during
// construction. The tree finds candidates by box, and the measured distance then decides, since
// the corners of a box lie beyond the limit.
class VertexSearch {
 public:
  explicit VertexSearch(const Polygon& polygon) : boxes_(boxes_of(polygon)), tree_(boxes_) {}

  bool has_near(const KN_ShapeVertex& at, double limit) {
    tree_.find(KN_Mbr_Widened(box_at(at), limit), found_);
    return std::ranges::any_of(found_, [&](int32_t i) {
      return std::hypot(boxes_[i].xmin - at.x, boxes_[i].ymin - at.y) < limit;
    });
  }

  bool has_near(const OvGlobe& globe, const KN_ShapeVertex& at, double limit) {
    tree_.find(box_around(globe, at, limit), found_);
    return std::ranges::any_of(found_, [&](int32_t i) {
      return is_nearer(globe, {at.x, at.y}, {boxes_[i].xmin, boxes_[i].ymin}, limit);
    });
  }

 private:
  static std::vector<KN_Mbr> boxes_of(const Polygon& polygon) {
    const auto boxes = polygon.vertices(0, polygon.layout.points) | std::views::transform(box_at);
    return {boxes.begin(), boxes.end()};
  }

  const std::vector<KN_Mbr> boxes_;
  const KN_BoxTree tree_;
  std::vector<int32_t> found_;
};

}  // namespace

void KN_Buffer_Count_Closing_Holes(int32_t* shape, const KN_BufferValues& values,
                                   KN_BufferRunStats& stats) {
  const Polygon polygon{shape};
  if (polygon.rings() < 2) return;
  for (int32_t ring = 0; ring < polygon.rings(); ++ring) {
    const bool hole = polygon.is_hole(ring);
    if (polygon.points(ring) == 0 || (hole && ring == 0))
      throw KN_Status{KN_KIND_ENGINE, KN_STATUS_FIRST_RING};
    if (!hole) continue;
    // Counted ahead of the test, so the holes that close are included.
    ++stats.input_holes;
    if (int32_t* const scrubbed = closing_test(polygon, ring, values, stats)) {
      ++*scrubbed;
      mark(shape, polygon, ring);
    }
  }
}

void KN_Buffer_Unmark_Holes(int32_t* polygon) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(polygon, KN_PartStarts::marked);
  for (int32_t ring = 0; ring < layout.parts; ++ring)
    polygon[layout.starts + ring] = KN_Shape_Part_Begin(polygon, layout, ring);
}

int32_t KN_Buffer_Group_Scrub(int32_t* buffer, const int32_t* source, const KN_BufferValues& values,
                              const OvGlobe* globe) {
  const KN_ProfileScope clock("kn_groupscrub");
  const Polygon polygon{buffer};
  // With a distance of 100 and a chord height of 1 the limit is 98: a single vertex 99 away from
  // all source vertices keeps its hole. Edges of the source are not measured, so a hole that is
  // near only to the middle of a long edge stays too.
  const double limit = values.distance - kClosingMargin * values.chord_height;
  std::optional<VertexSearch> search;  // most buffers have no hole to look at
  const auto is_near = [&](const KN_ShapeVertex& at) {
    return globe ? search->has_near(*globe, at, limit) : search->has_near(at, limit);
  };
  int32_t scrubbed = 0;
  for (int32_t ring = 1; ring < polygon.rings(); ++ring) {
    if (polygon.points(ring) > kMostScrubbedPoints || !polygon.is_hole(ring)) continue;
    // Has to come before is_near, which reads the search; later holes use the same one.
    if (!search) search.emplace(Polygon{source});
    if (!std::ranges::all_of(polygon.vertices(ring), is_near)) continue;
    mark(buffer, polygon, ring);
    ++scrubbed;
  }
  return scrubbed;
}

// Holds each vertex of the band against each segment until one is too near, so the time grows with
// the product of both counts. A line of fewer than two places has no segment and passes.
KN_Status KN_Buffer_Zone_Geodesic_Check(const int32_t* band, std::span<const OvCoord> line,
                                        const KN_BufferValues& values, const OvGlobe& globe) {
  const Polygon polygon{band};
  const double limit = values.distance - kNarrowMargin * values.chord_height;
  for (const auto [x, y] : polygon.vertices(0, polygon.layout.points))
    for (std::size_t i = 1; i < line.size(); ++i)
      if (is_near_segment(globe, {x, y}, line[i - 1], line[i], limit))
        return {KN_KIND_ENGINE, KN_STATUS_BAND_TOO_NARROW};
  return KN_OK;
}
