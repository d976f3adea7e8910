#include "host/ring_measures.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "runtime/unaligned.h"

namespace {

struct Point {
  double x, y;

  auto operator<=>(const Point&) const = default;
};

// Twice the area of a triangle; positive when c lies left of the line from a to b.
double turn(const Point& a, const Point& b, const Point& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// Counter-clockwise, without repeated points and straight angles. Built from the sorted points, so
// that rings which cross themselves get their true hull too.
std::vector<Point> convex_hull(std::vector<Point> points) {
  std::ranges::sort(points);
  std::vector<Point> hull;
  for (int32_t half = 0; half < 2 && !points.empty(); ++half) {
    const std::size_t settled = hull.size();
    for (const Point& point : points) {
      while (hull.size() >= settled + 2 && turn(hull.end()[-2], hull.back(), point) <= 0)
        hull.pop_back();
      hull.push_back(point);
    }
    hull.pop_back();  // the other half starts with it
    std::ranges::reverse(points);
  }
  return hull;
}

// One of the two lines runs along an edge. The point farthest from an edge moves round with it.
double hull_width(const std::vector<Point>& hull) {
  const auto at = [&](std::size_t i) { return hull[i % hull.size()]; };
  double width = DBL_MAX;
  std::size_t far = 0;
  for (std::size_t edge = 0; edge < hull.size(); ++edge) {
    const Point a = at(edge), b = at(edge + 1);
    const auto rises = [&](const Point& from, const Point& to) {
      return (b.x - a.x) * (to.y - from.y) >= (b.y - a.y) * (to.x - from.x);
    };
    far = std::max(far, edge + 2);
    while (far + 1 < edge + hull.size() && rises(at(far), at(far + 1))) ++far;
    width = std::min(width, turn(a, b, at(far)) / std::hypot(b.x - a.x, b.y - a.y));
  }
  return width;
}

}  // namespace

KN_Status KN_Ring_Min_Width(const int32_t* xy, int32_t points, double& width) {
  std::vector<Point> finite;
  finite.reserve(points);
  for (int64_t i = 0; i < points; ++i) {
    const auto point = load<Point>(xy + 4 * i);
    if (std::isfinite(point.x) && std::isfinite(point.y)) finite.push_back(point);
  }
  const std::vector<Point> hull = convex_hull(std::move(finite));
  width = hull.size() < 3 ? 0 : std::max(0.0, hull_width(hull));
  return width > 0 ? KN_OK : KN_Status{KN_KIND_ENGINE, KN_STATUS_RING_WITHOUT_WIDTH};
}
