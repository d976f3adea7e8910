#include "host/ring_directions.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/shape_measures.h"

namespace {

constexpr int32_t kProbes = 8;  // of a ring

// The middle of a segment, which lies clear of other rings where these only touch in a vertex.
struct Probe {
  KN_ShapeVertex at;
  int32_t ring;
  int32_t turns = 0;  // of the other rings around it, clockwise
};

std::vector<Probe> make_probes(const int32_t* shape, const KN_ShapeLayout& layout) {
  std::vector<Probe> probes;
  for (int32_t ring = 0; ring < layout.parts; ++ring) {
    const int32_t begin = KN_Shape_Part_Begin(shape, layout, ring);
    const int32_t segments = KN_Shape_Part_End(shape, layout, ring) - begin - 1;
    const int32_t count = std::min(segments, kProbes);
    for (int64_t i = 0; i < count; ++i) {
      const auto from = static_cast<int32_t>(begin + i * segments / count);
      const KN_ShapeVertex a = KN_Shape_Vertex(shape, layout, from);
      const KN_ShapeVertex b = KN_Shape_Vertex(shape, layout, from + 1);
      probes.push_back({{a.x + (b.x - a.x) / 2, a.y + (b.y - a.y) / 2}, ring});
    }
  }
  return probes;
}

// Counts the segments to the right of each probe. A clockwise ring runs downwards there.
void count_turns(const int32_t* shape, const KN_ShapeLayout& layout, std::vector<Probe>& probes) {
  const auto height = [](const Probe& probe) { return probe.at.y; };
  std::ranges::sort(probes, {}, height);
  for (int32_t ring = 0; ring < layout.parts; ++ring)
    KN_Shape_Each_Segment(shape, layout, ring, [&](KN_ShapeVertex a, KN_ShapeVertex b) {
      auto probe = std::ranges::lower_bound(probes, std::min(a.y, b.y), {}, height);
      for (; probe != probes.end() && probe->at.y < std::max(a.y, b.y); ++probe) {
        const double x = a.x + (b.x - a.x) * (probe->at.y - a.y) / (b.y - a.y);
        if (probe->ring != ring && x > probe->at.x) probe->turns += b.y < a.y ? 1 : -1;
      }
    });
}

// How often the other rings run clockwise around each ring. Empty when the probes of a ring
// disagree, since rings cross or share an edge.
std::vector<int32_t> turns_around_rings(const int32_t* shape, const KN_ShapeLayout& layout) {
  std::vector<Probe> probes = make_probes(shape, layout);
  count_turns(shape, layout, probes);
  std::vector<int32_t> turns(layout.parts);
  for (const Probe& probe : probes) turns[probe.ring] = probe.turns;
  for (const Probe& probe : probes)
    if (turns[probe.ring] != probe.turns) return {};
  return turns;
}

}  // namespace

std::vector<bool> KN_Shape_Rings_To_Turn(const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  if (layout.kind != KN_SHAPE_POLYGON) return {};
  std::vector<double> areas;
  for (int32_t ring = 0; ring < layout.parts; ++ring)
    areas.push_back(KN_Shape_Ring_Area(shape, layout, ring));
  const double ground = std::accumulate(areas.begin(), areas.end(), 0.0);
  const bool runs_clockwise = std::ranges::none_of(areas, [](double area) { return area < 0; });
  if (runs_clockwise || !std::isfinite(ground)) return {};

  std::vector<bool> turned(areas.size(), ground < 0);
  if (areas.size() > 1) {
    const std::vector<int32_t> around = turns_around_rings(shape, layout);
    for (std::size_t ring = 0; ring < around.size(); ++ring)
      turned[ring] = around[ring] < 0 || (around[ring] == 0 && areas[ring] < 0);
  }
  return std::ranges::count(turned, true) ? turned : std::vector<bool>();
}

int32_t KN_Shape_Count_Outer_Rings(const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  const std::vector<bool> turned = KN_Shape_Rings_To_Turn(shape);
  int32_t outer = 0;
  for (int32_t ring = 0; ring < layout.parts; ++ring) {
    const double area = KN_Shape_Ring_Area(shape, layout, ring);
    outer += !turned.empty() && turned[ring] ? area < 0 : area > 0;
  }
  return outer;
}
