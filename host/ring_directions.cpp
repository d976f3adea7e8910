#include "host/ring_directions.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/shape_measures.h"
#include "ovproc/base/ring_index.h"

namespace {

constexpr int32_t kProbes = 8;  // of a ring

// The rings of a polygon, on a grid that is as fine as doubles are.
class RingSearch {
 public:
  RingSearch(const int32_t* shape, const KN_ShapeLayout& layout) : shape_(shape), layout_(layout) {
    for (int32_t i = 0; i < layout.points; ++i) {
      const auto [x, y] = KN_Shape_Vertex(shape, layout, i);
      largest_ = std::max({largest_, std::abs(x), std::abs(y)});
    }
    for (int32_t ring = 0; ring < layout.parts; ++ring) add(ring);
    rings_.sort();
    rings_.looks.allow(OvLooks::kAnyNumber);  // there is no other way to find out
  }

  // How often the others run clockwise around one, as seen from the middle of a segment: that lies
  // clear of rings that only touch this one in a vertex.
  int32_t turns_around(int32_t ring, int32_t segment) {
    const KN_ShapeVertex a = KN_Shape_Vertex(shape_, layout_, segment);
    const KN_ShapeVertex b = KN_Shape_Vertex(shape_, layout_, segment + 1);
    OvPoint middle = on_grid({a.x + (b.x - a.x) / 2, a.y + (b.y - a.y) / 2});
    ++middle.x;  // off all other segments that run north there
    int32_t turns = 0;
    rings_.each_near(OvWay{middle, middle}, [&](int32_t other) {
      if (other != ring) turns += rings_.turns_around(other, middle);
    });
    return turns;
  }

 private:
  OvPoint on_grid(const KN_ShapeVertex& at) const {
    const double scale = 0x1p52 / largest_;
    return {std::llround(at.x * scale), std::llround(at.y * scale)};
  }

  void add(int32_t ring) {
    std::vector<OvPoint> points;
    const int32_t end = KN_Shape_Part_End(shape_, layout_, ring);
    for (int32_t i = KN_Shape_Part_Begin(shape_, layout_, ring); i < end; ++i)
      points.push_back(on_grid(KN_Shape_Vertex(shape_, layout_, i)));
    if (points.empty()) points.push_back({0, 0});
    rings_.add(points);
  }

  const int32_t* const shape_;
  const KN_ShapeLayout& layout_;
  double largest_ = 0;  // of the coordinates, without its sign
  KN_PoolSet nobody_to_ask_;
  OvRingIndex rings_{nobody_to_ask_, 0};
};

// Empty when the segments of a ring disagree, since rings cross or share an edge.
std::vector<int32_t> turns_around_rings(const int32_t* shape, const KN_ShapeLayout& layout) {
  RingSearch search(shape, layout);
  std::vector<int32_t> turns(layout.parts);
  for (int32_t ring = 0; ring < layout.parts; ++ring) {
    const int32_t begin = KN_Shape_Part_Begin(shape, layout, ring);
    const int64_t segments = KN_Shape_Part_End(shape, layout, ring) - begin - 1;
    const int64_t probes = std::min<int64_t>(segments, kProbes);
    for (int64_t i = 0; i < probes; ++i) {
      const int32_t around =
          search.turns_around(ring, static_cast<int32_t>(begin + i * segments / probes));
      if (i == 0) turns[ring] = around;
      if (turns[ring] != around) return {};
    }
  }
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
