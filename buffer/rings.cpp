/*
 * Converts between the parts of a polygon shape and plain lists of vertices.
 */
#include "buffer/rings.h"

#include "host/mbr.h"
#include "host/shape_measures.h"

KN_Ring KN_Ring_Of(const int32_t* polygon, const KN_ShapeLayout& layout, int32_t part) {
  KN_Ring ring;
  const int32_t end = KN_Shape_Part_End(polygon, layout, part);
  for (int32_t i = KN_Shape_Part_Begin(polygon, layout, part); i < end; ++i) {
    const auto [x, y] = KN_Shape_Vertex(polygon, layout, i);
    ring.push_back({x, y});
  }
  return ring;
}

std::vector<int32_t> KN_Rings_Make_Shape(const std::vector<KN_Ring>& rings) {
  // The totals come first because the layout, and with it the size of the buffer, depends on them.
  int32_t points = 0;
  for (const KN_Ring& ring : rings) points += static_cast<int32_t>(ring.size());
  const auto parts = static_cast<int32_t>(rings.size());
  const KN_ShapeLayout layout = KN_Shape_Layout(KN_SHAPE_POLYGON, parts, points);
  std::vector<int32_t> shape(layout.words);
  shape[0] = KN_SHAPE_POLYGON;
  shape[9] = parts;
  shape[10] = points;
  KN_Mbr box = KN_EMPTY_MBR;
  int32_t *start = shape.data() + layout.starts, *xy = shape.data() + layout.xy;
  // Counts again, now as the index of each ring's first vertex: rings of 4 and 5 vertices start at
  // 0 and 4.
  points = 0;
  for (const KN_Ring& ring : rings) {
    *start++ = points;
    points += static_cast<int32_t>(ring.size());
    for (const OvCoord& at : ring) {
      store<OvCoord>(xy, at);
      // The two doubles of a vertex fill four 32-bit words.
      xy += 4;
      box = KN_Mbr_Union(box, {at.x, at.y, at.x, at.y});
    }
  }
  // Without any ring this is still KN_EMPTY_MBR.
  store<KN_Mbr>(shape.data() + layout.box, box);
  return shape;
}
