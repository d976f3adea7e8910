// Whether two shapes describe the same geometry, so that writers can skip updates that change
// nothing. Most comparisons end at the header, where type, box and counts stand. Parts are matched
// by their boxes, since the two shapes may list them in another order.

#include <algorithm>
#include <cstring>
#include <set>
#include <tuple>

#include "glenvor/shapes.h"
#include "host/shape_buffer.h"
#include "runtime/status.h"

namespace {

// Two shapes with equal headers, and so with one layout.
struct ShapePair {
  const int32_t* a;
  const int32_t* b;
  KN_ShapeLayout layout;

  bool same_words(int64_t position, int64_t count) const {
    return std::memcmp(a + position, b + position, count * sizeof(int32_t)) == 0;
  }
  // Values i and on of the one against values j and on of the other; no number equals nothing.
  bool same_doubles(int64_t position, int64_t i, int64_t j, int64_t count) const {
    const int32_t* p = a + position + 2 * i;
    const int32_t* q = b + position + 2 * j;
    for (int64_t k = 0; k < 2 * count; k += 2)
      if (!(load<double>(p + k) == load<double>(q + k))) return false;
    return true;
  }
  bool same_point(int64_t i, int64_t j) const { return same_doubles(layout.xy, 2 * i, 2 * j, 2); }
  bool same_points(int64_t i, int64_t j, int64_t count) const {
    return same_doubles(layout.xy, 2 * i, 2 * j, 2 * count) &&
           (!layout.has_z || same_doubles(layout.z, i, j, count)) &&
           (!layout.has_m || same_doubles(layout.m, i, j, count)) &&
           (!layout.has_ids ||
            std::equal(a + layout.ids + i, a + layout.ids + i + count, b + layout.ids + j));
  }
};

struct Part {
  KN_Mbr box;
  int32_t begin, end;

  int32_t points() const { return end - begin; }
  auto key() const { return std::tie(box.ymin, box.xmin, box.ymax, box.xmax); }
};

Part part_of(const int32_t* shape, const KN_ShapeLayout& layout, int32_t number) {
  Part part{KN_EMPTY_MBR, KN_Shape_Part_Begin(shape, layout, number),
            KN_Shape_Part_End(shape, layout, number)};
  KN_Mbr& box = part.box;
  for (int64_t i = part.begin; i < part.end; ++i) {
    const double x = load<double>(shape + layout.xy + 4 * i);
    const double y = load<double>(shape + layout.xy + 4 * i + 2);
    if (x < box.xmin) box.xmin = x;
    if (x > box.xmax) box.xmax = x;
    if (y < box.ymin) box.ymin = y;
    if (y > box.ymax) box.ymax = y;
  }
  return part;
}

// The ring of b may start at another vertex: it is turned to where its first edge is that of a. The
// closing vertex repeats the first.
bool same_ring(const ShapePair& shapes, const Part& a, const Part& b) {
  const int32_t edges = b.points() - 1;
  for (int32_t turn = 0; turn < edges; ++turn) {
    const int32_t start = b.begin + turn;
    if (shapes.same_point(a.begin, start) && shapes.same_point(a.begin + 1, start + 1))
      return shapes.same_points(a.begin, start, edges - turn) &&
             shapes.same_points(a.begin + edges - turn, b.begin, turn);
  }
  return false;
}

bool same_part(const ShapePair& shapes, const Part& a, const Part& b) {
  if (a.points() != b.points()) return false;
  return shapes.layout.kind == KN_SHAPE_POLYGON ? same_ring(shapes, a, b)
                                                : shapes.same_points(a.begin, b.begin, a.points());
}

bool same_parts(const ShapePair& shapes) {
  const KN_ShapeLayout& layout = shapes.layout;
  if (layout.parts == 1)
    return same_part(shapes, part_of(shapes.a, layout, 0), part_of(shapes.b, layout, 0));

  const auto before = [](const Part& p, const Part& q) { return p.key() < q.key(); };
  std::multiset<Part, decltype(before)> unmatched;
  for (int32_t i = 0; i < layout.parts; ++i) unmatched.insert(part_of(shapes.a, layout, i));
  for (int32_t i = 0; i < layout.parts; ++i) {
    const Part part = part_of(shapes.b, layout, i);
    const auto [first, end] = unmatched.equal_range(part);
    const auto found =
        std::find_if(first, end, [&](const Part& other) { return same_part(shapes, other, part); });
    if (found == end) return false;
    unmatched.erase(found);
  }
  return true;
}

bool same_geometry(const ShapePair& shapes) {
  const KN_ShapeLayout& layout = shapes.layout;
  if (!layout.has_parts()) return shapes.same_points(0, 0, layout.points);
  return (!layout.has_z || shapes.same_words(layout.z_range, 4)) &&
         (!layout.has_m || shapes.same_words(layout.m_range, 4)) && same_parts(shapes);
}

}  // namespace

KN_Status KN_Shape_Geometry_Compare(const int32_t* a, const int32_t* b, bool* differ) {
  return KN_Guarded([&] {
    const ShapePair shapes{a, b, KN_Shape_Read_Layout(a)};
    const int64_t header = shapes.layout.has_parts() ? shapes.layout.starts : shapes.layout.xy;
    *differ = true;
    if (!b || a[0] != b[0] || !shapes.same_words(0, header)) return KN_OK;
    KN_Shape_Read_Layout(b);  // its part starts are its own
    *differ = !same_geometry(shapes);
    return KN_OK;
  });
}
