/*
 * Finds edges of a polygon that run back along each other closely, and tells whether its boundary
 * crosses or touches itself. Both searches gather the edges of the rings in one list and put their
 * boxes in a tree, so that only edges with boxes close by are compared. The tree answers with
 * positions in that list, which therefore must not change once the tree is built.
 */
#include "buffer/slivers.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "buffer/rings.h"
#include "host/box_tree.h"
#include "host/mbr.h"
#include "host/shape_measures.h"
#include "ovproc/base/nearest.h"

namespace {

struct Edge {
  OvCoord a, b;

  OvCoord at(double share) const { return {a.x + share * (b.x - a.x), a.y + share * (b.y - a.y)}; }
  KN_Mbr box() const {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
  }
  // A negative dot product means directions more than a right angle apart: (4, 0) and (-3, 1) give
  // -12. Perpendicular edges do not count.
  bool runs_against(const Edge& other) const {
    return (b.x - a.x) * (other.b.x - other.a.x) + (b.y - a.y) * (other.b.y - other.a.y) < 0;
  }
  // 1 to the left of the edge's direction, -1 to the right, 0 on its line.
  int side_of(const OvCoord& at) const {
    const double cross = (b.x - a.x) * (at.y - a.y) - (b.y - a.y) * (at.x - a.x);
    return (cross > 0) - (cross < 0);
  }
  // Unless one only goes on where the other ends. Their boxes meet.
  bool crosses(const Edge& other) const {
    const bool goes_on = b == other.a || other.b == a;
    // A product of 0 counts, so touching is enough. Edges on one line give 0 throughout, and then
    // only the meeting of their boxes shows that they touch.
    return !goes_on && side_of(other.a) * side_of(other.b) <= 0 &&
           other.side_of(a) * other.side_of(b) <= 0;
  }
  bool passes(const OvCoord& place, double reach) const {
    return ov_squared_distance(place, ov_nearest_on_segment(place, a, b)) <= reach * reach;
  }
};

void add_edges(const int32_t* polygon, const KN_ShapeLayout& layout, int32_t ring,
               std::vector<Edge>& edges) {
  KN_Shape_Each_Segment(polygon, layout, ring, [&](KN_ShapeVertex a, KN_ShapeVertex b) {
    // Repeated vertices add no edge, which is how KN_Buffer_Slivers recognises a ring without
    // length.
    if (a.x != b.x || a.y != b.y) edges.push_back({{a.x, a.y}, {b.x, b.y}});
  });
}

std::vector<KN_Mbr> boxes_of(std::span<const Edge> edges) {
  std::vector<KN_Mbr> boxes(edges.size());
  std::ranges::transform(edges, boxes.begin(), &Edge::box);
  return boxes;
}

}  // namespace

// Two edges are nearest at an end of one of them, so only places near the ends are tried.
std::vector<int32_t> KN_Buffer_Slivers(const int32_t* polygon, double width, double length) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(polygon);
  std::vector<Edge> edges;
  std::vector<KN_Ring> narrow;
  for (int32_t ring = 0; ring < layout.parts; ++ring) {
    const std::size_t before = edges.size();
    add_edges(polygon, layout, ring, edges);
    if (edges.size() > before) continue;
    if (KN_Ring dots = KN_Ring_Of(polygon, layout, ring); !dots.empty()) narrow.push_back(dots);
  }
  const KN_BoxTree tree(boxes_of(edges));

  std::vector<bool> is_narrow(edges.size());
  std::vector<int32_t> found;
  const auto try_place = [&](std::size_t edge, double share) {
    const OvCoord at = edges[edge].at(share);
    // The widened box finds all candidates within the width; passes then measures the true
    // distance.
    tree.find(KN_Mbr_Widened({at.x, at.y, at.x, at.y}, width), found);
    for (const int32_t other : found)
      if (edges[edge].runs_against(edges[other]) && edges[other].passes(at, width))
        is_narrow[edge] = is_narrow[other] = true;
  };
  for (std::size_t i = 0; i < edges.size(); ++i) {
    // With a length of 2, an edge 10 long is tried at 0.2 and 0.8 of its way. One 3 long would get
    // 0.67, so it is tried once, in the middle.
    const double share = length / std::sqrt(ov_squared_distance(edges[i].a, edges[i].b));
    try_place(i, std::min(share, 0.5));
    if (share < 0.5) try_place(i, 1 - share);
  }
  // Marking first and collecting afterwards gives each edge one ring, however many others it runs
  // against.
  for (std::size_t i = 0; i < edges.size(); ++i)
    if (is_narrow[i]) narrow.push_back({edges[i].a, edges[i].b, edges[i].a});
  return narrow.empty() ? std::vector<int32_t>() : KN_Rings_Make_Shape(narrow);
}

bool KN_Buffer_Crosses_Itself(const int32_t* polygon) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(polygon, KN_PartStarts::marked);
  std::vector<Edge> edges;
  for (int32_t ring = 0; ring < layout.parts; ++ring) add_edges(polygon, layout, ring, edges);
  const KN_BoxTree tree(boxes_of(edges));
  std::vector<int32_t> found;
  return std::ranges::any_of(edges, [&](const Edge& edge) {
    tree.find(edge.box(), found);
    // The edges lie in one array, so comparing addresses compares positions: each pair is tested
    // once, and no edge against itself.
    return std::ranges::any_of(
        found, [&](int32_t other) { return &edges[other] > &edge && edge.crosses(edges[other]); });
  });
}
