#pragma once

// Reading and writing shape buffers, whose format glenvor/shapes.h describes. A layout says where
// in a shape's words everything lies. Whoever reads a shape takes its layout first: counts and part
// starts of the host's shapes are checked there, once. The length of a host's buffer is not known,
// so a count that exceeds it cannot be noticed.

#include <cfloat>
#include <cstdint>

#include "glenvor/records.h"
#include "runtime/unaligned.h"

enum KN_SHAPE_KIND : int32_t {
  KN_SHAPE_POINT = 1,
  KN_SHAPE_POLYLINE = 3,
  KN_SHAPE_POLYGON = 5,
  KN_SHAPE_MULTIPOINT = 8,
};

// Flags of the general types.
constexpr uint32_t KN_SHAPE_HAS_Z = 0x80000000;
constexpr uint32_t KN_SHAPE_HAS_M = 0x40000000;
constexpr uint32_t KN_SHAPE_HAS_CURVES = 0x20000000;
constexpr uint32_t KN_SHAPE_HAS_IDS = 0x10000000;

// A smallest and a largest value; empty while the largest lies below the smallest.
struct KN_Range {
  double minimum = DBL_MAX, maximum = -DBL_MAX;

  bool empty() const { return maximum < minimum; }
};

// Positions are words from the shape's start; 0 stands for what the shape does not have.
struct KN_ShapeLayout {
  KN_SHAPE_KIND kind;
  bool has_z, has_m, has_ids;
  int32_t parts;   // 0 for points and multipoints
  int32_t points;  // 1 for a point
  int64_t box;
  int64_t starts;
  int64_t xy;
  int64_t z_range, z;  // the range of a point is its value
  int64_t m_range, m;
  int64_t curve_count;
  int64_t ids;
  int64_t words;  // in all, without curves

  bool has_parts() const { return kind == KN_SHAPE_POLYLINE || kind == KN_SHAPE_POLYGON; }
};

// Whether part starts may be negative. The buffers mark the parts that they want left out so; the
// part then starts at the absolute value.
enum class KN_PartStarts { plain, marked };

// The basic kind of a type word; KN_STATUS_SHAPE_TYPE for a word that is no shape type.
KN_Status KN_Shape_Get_Basic_Type(uint32_t type, int32_t& kind);

// The layout of a shape to be written, of a known type. Throws KN_STATUS_MALFORMED_INPUT for a
// negative count and for more than 2 GB of starts or coordinates.
KN_ShapeLayout KN_Shape_Layout(uint32_t type, int32_t parts, int32_t points);

// The layout of a shape that the host made. Throws KN_STATUS_NO_SHAPE for a null shape,
// KN_STATUS_SHAPE_TYPE for an unknown type, and KN_STATUS_MALFORMED_INPUT also for parts that do
// not follow each other within the shape's points.
KN_ShapeLayout KN_Shape_Read_Layout(const int32_t* shape,
                                    KN_PartStarts starts = KN_PartStarts::plain);

// The vertices of a part, counted from 0.
inline int32_t KN_Shape_Part_Begin(const int32_t* shape, const KN_ShapeLayout& layout,
                                   int32_t part) {
  const int32_t start = shape[layout.starts + part];
  return start < 0 ? -start : start;
}
inline int32_t KN_Shape_Part_End(const int32_t* shape, const KN_ShapeLayout& layout, int32_t part) {
  return part + 1 < layout.parts ? KN_Shape_Part_Begin(shape, layout, part + 1) : layout.points;
}

// The ranges and the box as the shape states them; the box of a point is the point.
KN_Range KN_Shape_Z_Range(const int32_t* shape, const KN_ShapeLayout& layout);
KN_Range KN_Shape_M_Range(const int32_t* shape, const KN_ShapeLayout& layout);
KN_Mbr KN_Shape_Box(const int32_t* shape, const KN_ShapeLayout& layout);
inline KN_Mbr KN_Shape_Box(const int32_t* shape) {
  return KN_Shape_Box(shape, KN_Shape_Read_Layout(shape));
}

// 1 for a point, the number of points of a multipoint, else points less parts.
int32_t KN_Shape_Segments(const KN_ShapeLayout& layout);

bool KN_Shape_Has_Curves(const int32_t* shape, const KN_ShapeLayout& layout);

// The same for a shape that is looked at only once. An unknown type is KN_STATUS_SHAPE_TYPE:
// answered by the first, which also tells standard output, and thrown by the second. The envelope
// of a point is empty.
KN_Status KN_Shape_Count_Segments(const int32_t* shape, int32_t& segments);
KN_Mbr KN_Shape_Get_Envelope(const int32_t* shape);

// Whether a shape reaches over the border of a rectangle or lies beyond it.
bool KN_Shape_Outside_Mbr(const int32_t* shape, const KN_Mbr& rectangle);

// Missing values lie below this.
constexpr double KN_SHAPE_NO_VALUE_BELOW = -1e38;
