#include "tiling/rectangle_tests.h"

#include <algorithm>
#include <cmath>

#include "host/mbr.h"
#include "host/shape_measures.h"
#include "operations/frame.h"
#include "operations/two_shapes.h"
#include "runtime/status.h"
#include "runtime/thread_role.h"

namespace {

// A segment misses a rectangle when their boxes are apart, or all four corners lie on one side of
// it. Its ends may be one point.
bool meets_border(KN_ShapeVertex a, KN_ShapeVertex b, const KN_Mbr& box) {
  if (!KN_Mbr_Meets(KN_Mbr_Union({a.x, a.y, a.x, a.y}, {b.x, b.y, b.x, b.y}), box)) return false;
  if (a.strictly_inside(box) && b.strictly_inside(box)) return false;
  const auto side = [&](double x, double y) {
    return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
  };
  const auto [least, most] = std::minmax({side(box.xmin, box.ymin), side(box.xmin, box.ymax),
                                          side(box.xmax, box.ymin), side(box.xmax, box.ymax)});
  return !(least > 0 || most < 0);
}

// For an area whose outline stays clear of the rectangle, which then lies wholly inside or outside.
// In doubt it lies inside.
bool surrounds(KN_Graph& graph, KN_Context& context, const int32_t* shape,
               const KN_Mbr& rectangle) {
  constexpr double kLeastTolerances = 6;  // a narrower rectangle may vanish in the run
  const double width = std::min(rectangle.xmax - rectangle.xmin, rectangle.ymax - rectangle.ymin);
  if (width < kLeastTolerances * graph.params.xy_tolerance) return true;
  bool meet = true;
  const KN_RefusalWatch watch;
  const KN_Status status =
      KN_Shapes_Relate_Binrel(graph, context, shape, KN_Search_In(rectangle).get(), meet);
  if (watch.host_refused()) KN_Check(status);
  return meet;
}

// Of a segment, from 0 to 1 along it; nothing is left once the last place is not behind the first.
struct Share {
  double first = 0, last = 1;

  // What lies between two values of a coordinate of which the segment's ends are given.
  void keep_between(double from, double to, double low, double high) {
    if (std::max(from, to) < low || std::min(from, to) > high) *this = {1, 0};
    if (from == to || first > last) return;
    const double a = (low - from) / (to - from), b = (high - from) / (to - from);
    first = std::max(first, std::min(a, b));
    last = std::min(last, std::max(a, b));
  }
};

}  // namespace

KN_Status KN_Shape_Area_Meets_Rectangle(KN_Graph& graph, KN_Context& context, const int32_t* shape,
                                        const KN_Mbr& rectangle, bool& meets) {
  return KN_Guarded([&] {
    const KN_Mbr envelope = KN_Shape_Box(shape);
    meets = KN_Mbr_Meets(envelope, rectangle) &&
            (KN_Mbr_Contains(rectangle, envelope) ||
             KN_Shape_Has_Vertex_In_Rectangle(shape, rectangle) ||
             KN_Shape_Crosses_Rectangle_Boundary(shape, rectangle) ||
             surrounds(graph, context, shape, rectangle));
    return KN_OK;
  });
}

bool KN_Shape_Crosses_Rectangle_Boundary(const int32_t* shape, const KN_Mbr& rectangle) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  const auto path_meets = [&](int32_t begin, int32_t end) {
    for (int32_t i = begin; i < end; ++i)
      if (meets_border(KN_Shape_Vertex(shape, layout, std::max(begin, i - 1)),
                       KN_Shape_Vertex(shape, layout, i), rectangle))
        return true;
    return false;
  };
  const int32_t paths = layout.has_parts() ? layout.parts : layout.points;
  for (int32_t k = 0; k < paths; ++k)
    if (layout.has_parts()
            ? path_meets(KN_Shape_Part_Begin(shape, layout, k), KN_Shape_Part_End(shape, layout, k))
            : path_meets(k, k + 1))
      return true;
  return false;
}

bool KN_Shape_Stays_In_Rectangle(const int32_t* shape, const KN_Mbr& rectangle, double length) {
  if (!KN_Mbr_Meets(KN_Shape_Box(shape), rectangle)) return false;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  for (int32_t part = 0; part < layout.parts; ++part) {
    double inside = 0;  // without a break, up to the vertex at hand
    const int32_t end = KN_Shape_Part_End(shape, layout, part);
    for (int32_t i = KN_Shape_Part_Begin(shape, layout, part) + 1; i < end; ++i) {
      const KN_ShapeVertex from = KN_Shape_Vertex(shape, layout, i - 1);
      const KN_ShapeVertex to = KN_Shape_Vertex(shape, layout, i);
      Share share;
      share.keep_between(from.x, to.x, rectangle.xmin, rectangle.xmax);
      share.keep_between(from.y, to.y, rectangle.ymin, rectangle.ymax);
      if (share.first > 0) inside = 0;
      if (share.first < share.last)
        inside += (share.last - share.first) * std::hypot(to.x - from.x, to.y - from.y);
      if (inside > length) return true;
      if (share.last < 1) inside = 0;
    }
  }
  return false;
}
