/*
 * Decides for each face whether the outlines wind around it, by counting the segments to the right
 * of one point inside. That point is the deepest of a few candidates taken at fixed heights of the
 * face's box. The probes are sorted by height, so that a segment visits only those within its own
 * range, and each keeps the index of its face to bring the answer back in the caller's order.
 */
#include "buffer/winding.h"

#include <algorithm>
#include <cmath>

#include "host/shape_measures.h"

namespace {

// The heights in a face's box at which a point inside it is looked for.
constexpr double kLevels[] = {0.49, 0.26, 0.73, 0.11, 0.88};

struct Probe {
  KN_ShapeVertex at;
  std::size_t face;
  int32_t windings = 0;
};

template <class Visit>
void each_segment(const int32_t* shape, Visit visit) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  for (int32_t part = 0; part < layout.parts; ++part)
    KN_Shape_Each_Segment(shape, layout, part, visit);
}

// The ends must differ in height. Both callers see to that by passing only segments with one end
// above y and the other not.
double x_at(double y, const KN_ShapeVertex& a, const KN_ShapeVertex& b) {
  return a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y);
}

double squared_distance(const KN_ShapeVertex& at, KN_ShapeVertex a, KN_ShapeVertex b) {
  const double dx = b.x - a.x, dy = b.y - a.y, whole = dx * dx + dy * dy;
  // A segment without length is treated as its first point.
  const double along = whole > 0 ? ((at.x - a.x) * dx + (at.y - a.y) * dy) / whole : 0;
  const double share = std::clamp(along, 0.0, 1.0);
  return std::pow(a.x + share * dx - at.x, 2) + std::pow(a.y + share * dy - at.y, 2);
}

// The middle of the face's widest span at a height.
KN_ShapeVertex middle_at(const int32_t* face, double y) {
  std::vector<double> xs;
  each_segment(face, [&](KN_ShapeVertex a, KN_ShapeVertex b) {
    // An end exactly at the height counts as below, so a closed ring always gives an even number
    // of crossings.
    if ((a.y <= y) != (b.y <= y)) xs.push_back(x_at(y, a, b));
  });
  std::ranges::sort(xs);
  std::size_t widest = 0;
  // Sorted crossings pair up into spans inside the face, and the gaps between are skipped: 0, 4,
  // 6, 12 has spans of 4 and 6, and the middle is 9.
  for (std::size_t i = 2; i + 1 < xs.size(); i += 2)
    if (xs[i + 1] - xs[i] > xs[widest + 1] - xs[widest]) widest = i;
  return {xs.size() > 1 ? (xs[widest] + xs[widest + 1]) / 2 : HUGE_VAL, y};
}

// The run has moved the face's boundary off the outlines, so the deeper the better.
KN_ShapeVertex point_inside(const int32_t* face) {
  const KN_Mbr box = KN_Shape_Get_Envelope(face);
  // Stays if no level gives a point off the boundary. Nothing lies to the right of HUGE_VAL, so
  // such a face counts as not wound.
  KN_ShapeVertex best{HUGE_VAL, box.ymin};
  double deepest = 0;
  for (const double level : kLevels) {
    const KN_ShapeVertex at = middle_at(face, box.ymin + level * (box.ymax - box.ymin));
    if (at.x == HUGE_VAL) continue;
    double depth = HUGE_VAL;
    each_segment(face, [&](KN_ShapeVertex a, KN_ShapeVertex b) {
      depth = std::min(depth, squared_distance(at, a, b));
    });
    if (depth <= deepest) continue;
    deepest = depth;
    best = at;
  }
  return best;
}

}  // namespace

// Counts the segments to the right of each probe. A clockwise outline runs downwards there.
std::vector<bool> KN_Buffer_Wound_Faces(std::span<const int32_t* const> faces,
                                        std::span<const int32_t* const> outlines) {
  std::vector<Probe> probes;
  for (const int32_t* face : faces) probes.push_back({point_inside(face), probes.size()});
  const auto height = [](const Probe& probe) { return probe.at.y; };
  std::ranges::sort(probes, {}, height);
  for (const int32_t* outline : outlines)
    each_segment(outline, [&](KN_ShapeVertex a, KN_ShapeVertex b) {
      // The lower end is included and the upper is not, so a vertex shared by two rising segments
      // counts once. A level segment has an empty range and never reaches the division in x_at.
      auto probe = std::ranges::lower_bound(probes, std::min(a.y, b.y), {}, height);
      for (; probe != probes.end() && probe->at.y < std::max(a.y, b.y); ++probe)
        if (x_at(probe->at.y, a, b) > probe->at.x) probe->windings += b.y < a.y ? 1 : -1;
    });
  std::vector<bool> wound(faces.size());
  for (const Probe& probe : probes) wound[probe.face] = probe.windings > 0;
  return wound;
}
