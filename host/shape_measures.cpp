/*
 * Measures shapes and changes them in place: area, length, boxes, value ranges, ring widths, and
 * mirroring and reversing. The functions find the arrays of a shape through its layout, whose
 * offsets count 32-bit words. Some report a shape they cannot handle as a status and others throw
 * or return 0, so callers must look at each one. KN_Shape_Box_X_Sum and KN_Shape_Mirror_X belong
 * together: the first yields the sum with which the second mirrors a shape within its own box.
 */
#include "host/shape_measures.h"

#include <algorithm>
#include <cmath>

#include "host/mbr.h"
#include "host/ring_measures.h"
#include "ovproc/base/geodesic.h"
#include "runtime/coord_conversion.h"

namespace {

bool is_polygon(const int32_t* shape) {
  int32_t kind = 0;
  return KN_Shape_Get_Basic_Type(shape[0], kind).ok() && kind == KN_SHAPE_POLYGON;
}

KN_ShapeLayout layout_without_curves(const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  if (KN_Shape_Has_Curves(shape, layout)) throw KN_STATUS_SHAPE_CURVES;
  return layout;
}

// Twice the area of a ring; positive when it runs clockwise.
double ring_sum(const int32_t* shape, const KN_ShapeLayout& layout, int32_t ring) {
  // Adds twice the signed area between each segment and the x axis. The unit square 0,0 0,1 1,1
  // 1,0 0,0 gives 0 + 2 + 0 + 0 = 2, hence area 1 and clockwise.
  double sum = 0;
  KN_Shape_Each_Segment(shape, layout, ring, [&](KN_ShapeVertex from, KN_ShapeVertex to) {
    sum += (to.x - from.x) * (from.y + to.y);
  });
  return sum;
}

// The values of some vertices, in the array that starts at a word of the shape, if there is one.
template <class Value>
void reverse_values(int32_t* shape, int64_t array, int64_t begin, int64_t end) {
  // Words are swapped instead of whole values, so a double in the shape need not lie on an
  // eight-byte boundary.
  constexpr int64_t kWords = sizeof(Value) / sizeof *shape;
  const auto at = [&](int64_t vertex) { return shape + array + kWords * vertex; };
  // An offset of 0 means the shape lacks the array. `end` is exclusive and is lowered before each
  // test: for 3 to 7 the pairs 3-6 and 4-5 are swapped, then 5 < 4 ends the loop. Empty ranges and
  // single vertices are left alone.
  for (; array && begin < --end; ++begin) std::swap_ranges(at(begin), at(begin + 1), at(end));
}

}  // namespace

double KN_Shape_Area(const int32_t* shape) {
  if (!is_polygon(shape)) return 0;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  double sum = 0;
  for (int32_t ring = 0; ring < layout.parts; ++ring) sum += ring_sum(shape, layout, ring);
  // Holes count against outer rings because they run the other way: an outer ring of 100 and a
  // hole of 20 sum to 200 - 40 = 160, which gives 80. The absolute value is taken after the sum,
  // so the direction of the shape as a whole does not matter.
  return std::abs(sum) * 0.5;
}

double KN_Shape_Ring_Area(const int32_t* shape, const KN_ShapeLayout& layout, int32_t ring) {
  return ring_sum(shape, layout, ring) * 0.5;
}

// Without a globe the length is planar, in the units of the coordinates. An unknown type gives 0
// and not an error.
double KN_Shape_Length(const int32_t* shape, const OvGlobe* globe) {
  int32_t kind = 0;
  if (!KN_Shape_Get_Basic_Type(shape[0], kind).ok()) return 0;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  double length = 0;
  for (int32_t part = 0; part < layout.parts; ++part)
    KN_Shape_Each_Segment(shape, layout, part, [&](KN_ShapeVertex from, KN_ShapeVertex to) {
      const double dx = to.x - from.x, dy = to.y - from.y;
      length += globe ? ov_geodesic_distance(*globe, {from.x, from.y}, {to.x, to.y})
                      : std::sqrt(dx * dx + dy * dy);
    });
  return length;
}

double KN_Shape_Box_X_Sum(const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape, KN_PartStarts::marked);
  if (!layout.has_parts()) throw KN_STATUS_SHAPE_WITHOUT_PARTS;
  const KN_Mbr box = KN_Shape_Box(shape, layout);
  // Twice the centre of the box in x. For a box from 2 to 6 the sum is 8, and 8 - x swaps 2 and 6.
  return box.xmin + box.xmax;
}

// Vertices, Z, M and identifiers must be turned together, or values would end up at the wrong
// vertex. The part keeps its place in the shape.
void KN_Shape_Reverse_Part(int32_t* shape, const KN_ShapeLayout& layout, int32_t part) {
  const int32_t begin = KN_Shape_Part_Begin(shape, layout, part);
  const int32_t end = KN_Shape_Part_End(shape, layout, part);
  reverse_values<KN_ShapeVertex>(shape, layout.xy, begin, end);
  reverse_values<double>(shape, layout.z, begin, end);
  reverse_values<double>(shape, layout.m, begin, end);
  reverse_values<int32_t>(shape, layout.ids, begin, end);
}

KN_Status KN_Shape_Mirror_X(int32_t* shape, double sum) {
  int32_t kind = 0;
  if (const KN_Status typed = KN_Shape_Get_Basic_Type(shape[0], kind); !typed.ok()) return typed;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape, KN_PartStarts::marked);
  if (!layout.has_parts()) return {KN_KIND_ENGINE, KN_STATUS_SHAPE_WITHOUT_PARTS};
  // Leaves before the box is rewritten, so a shape without parts stays unchanged.
  if (layout.parts == 0) return KN_OK;

  const KN_Mbr box = KN_Shape_Box(shape, layout);
  // The sides change places because mirroring turns the largest x into the smallest: with sum 8, a
  // box from 3 to 6 becomes 2 to 5.
  store<KN_Mbr>(shape + layout.box, {sum - box.xmax, box.ymin, sum - box.xmin, box.ymax});
  for (int32_t vertex = 0; vertex < layout.points; ++vertex)
    store<double>(shape + layout.xy + int64_t{4} * vertex,
                  sum - KN_Shape_Vertex(shape, layout, vertex).x);
  // Mirroring turns clockwise rings into counterclockwise ones. Reversing each part restores the
  // direction, on which the sign of a ring's area rests.
  for (int32_t part = 0; part < layout.parts; ++part) KN_Shape_Reverse_Part(shape, layout, part);
  return KN_OK;
}

// Without points the result is KN_EMPTY_MBR, which must not be taken for a real extent.
KN_Mbr KN_Box_Of_Points(const int32_t* xy, int32_t count) {
  KN_Mbr box = KN_EMPTY_MBR;
  for (int64_t i = 0; i < count; ++i) {
    const auto x = load<double>(xy + 4 * i), y = load<double>(xy + 4 * i + 2);
    box = KN_Mbr_Union(box, {x, y, x, y});
  }
  return box;
}

KN_Range KN_Range_Of_Values(const int32_t* values, int32_t count) {
  KN_Range range;
  for (int64_t i = 0; i < count; ++i) {
    const auto value = load<double>(values + 2 * i);
    // Written as a negation so that NaN is skipped along with the missing values. If nothing is
    // left, both bounds are returned as OV_NO_VALUE.
    if (!(value >= KN_SHAPE_NO_VALUE_BELOW)) continue;
    range.minimum = std::min(range.minimum, value);
    range.maximum = std::max(range.maximum, value);
  }
  return range.empty() ? KN_Range{OV_NO_VALUE, OV_NO_VALUE} : range;
}

void KN_Mbr_Expand_By_Shape(KN_Mbr& rectangle, const KN_Feature& feature) {
  rectangle = KN_Mbr_Union(rectangle, KN_Shape_Box(feature.shape));
}

KN_Status KN_Shape_Average_Ring_Size(const int32_t* shape, double& size) {
  size = 0;
  int32_t kind = 0;
  if (const KN_Status status = KN_Shape_Get_Basic_Type(shape[0], kind); !status.ok()) return status;
  if (kind != KN_SHAPE_POLYGON) return {KN_KIND_ENGINE, KN_STATUS_NOT_A_POLYGON};

  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  const KN_Mbr box = KN_Shape_Box(shape, layout);
  for (int32_t ring = 0; ring < layout.parts; ++ring) {
    const int32_t begin = KN_Shape_Part_Begin(shape, layout, ring);
    const int32_t points = KN_Shape_Part_End(shape, layout, ring) - begin;
    double width = 0;
    // If the width of a ring cannot be found, the shorter side of the whole shape's box stands in
    // for it. A ring of width 4 and a failing one in a box of 10 by 6 average (4 + 6) / 2 = 5.
    if (!KN_Ring_Min_Width(shape + layout.xy + int64_t{4} * begin, points, width).ok())
      width = std::min(box.ymax - box.ymin, box.xmax - box.xmin);
    size += width;
  }
  // A polygon without rings keeps size 0 instead of dividing by zero.
  if (layout.parts) size /= layout.parts;
  return KN_OK;
}

// Looks at vertices alone: a segment that crosses the rectangle with both ends outside is not
// noticed, and a vertex on the border does not count.
bool KN_Shape_Has_Vertex_In_Rectangle(const int32_t* shape, const KN_Mbr& rectangle) {
  const KN_ShapeLayout layout = layout_without_curves(shape);
  for (int32_t i = 0; i < layout.points; ++i)
    if (KN_Shape_Vertex(shape, layout, i).strictly_inside(rectangle)) return true;
  return false;
}

KN_Status KN_Shape_Count_Segments_In_Rectangle(const int32_t* shape, const KN_Mbr& rectangle,
                                               int32_t& inside, int32_t& total) {
  // Set before the checks, so both counts are 0 when a status other than success is returned.
  inside = total = 0;
  int32_t kind = 0;
  if (const KN_Status status = KN_Shape_Get_Basic_Type(shape[0], kind); !status.ok()) return status;
  if (kind == KN_SHAPE_POINT) return {KN_KIND_ENGINE, KN_STATUS_SEGMENTS_OF_POINT};
  if (kind == KN_SHAPE_MULTIPOINT) return {KN_KIND_ENGINE, KN_STATUS_SEGMENTS_OF_MULTIPOINT};

  // Curves leave by a throw here, while the refusals above come back as a status; a caller has to
  // expect both.
  const KN_ShapeLayout layout = layout_without_curves(shape);
  for (int32_t part = 0; part < layout.parts; ++part)
    KN_Shape_Each_Segment(shape, layout, part, [&](KN_ShapeVertex from, KN_ShapeVertex to) {
      ++total;
      // Adds 1 at most, also when both ends lie inside.
      inside += from.strictly_inside(rectangle) || to.strictly_inside(rectangle);
    });
  return KN_OK;
}
