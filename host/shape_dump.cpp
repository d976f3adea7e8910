/*
 * Prints shapes and parentage blocks as text to the engine's log stream. A shape comes out in the
 * order type, flags, box, then either parts with their vertices or plain points; which of the two
 * is decided by the layout. The small print functions take the open stream from the two public
 * ones, which return quietly if there is none and flush at the end.
 */
#include "host/shape_dump.h"

#include "host/shape_buffer.h"
#include "runtime/log.h"

namespace {

constexpr char kRule[] = "-----------------------\n";
constexpr char kPartRule[] = "--------------------------------------\n";
constexpr char kPointsRule[] = "-------------------------------------------------------\n";

// The default covers multipoints. print_shape has already turned away unknown types when it asks
// for a name.
const char* kind_name(KN_SHAPE_KIND kind) {
  switch (kind) {
    case KN_SHAPE_POLYLINE:
      return "polyline";
    case KN_SHAPE_POLYGON:
      return "polygon";
    case KN_SHAPE_POINT:
      return "point";
    default:
      return "multipoint";
  }
}

// `none` is the start value of a bound that nothing has widened. It is stored and not computed, so
// an exact comparison finds it. Printed with %f, DBL_MAX would fill the line with 309 digits.
void print_bound(FILE* log, const char* name, double value, double none, const char* none_name) {
  if (value == none)
    std::fprintf(log, "%s\n", none_name);
  else
    std::fprintf(log, "%s %f\n", name, value);
}

void print_box(FILE* log, const KN_Mbr& box) {
  std::fprintf(log, "\nMbr\n%s", kRule);
  print_bound(log, "XMin", box.xmin, DBL_MAX, "DBL_MAX");
  print_bound(log, "XMax", box.xmax, -DBL_MAX, "-DBL_MAX");
  print_bound(log, "YMin", box.ymin, DBL_MAX, "DBL_MAX");
  print_bound(log, "YMax", box.ymax, -DBL_MAX, "-DBL_MAX");
  std::fputs(kRule, log);
}

// The range of the Z or M values, `letter`.
void print_range(FILE* log, char letter, const KN_Range& range) {
  // Each bound is tested for itself, so one may be missing while the other is printed. The text
  // for a missing bound is spelled differently from the one in print_value, which matters when
  // searching a log.
  const auto print = [&](const char* bound, double value) {
    if (value < KN_SHAPE_NO_VALUE_BELOW)
      std::fprintf(log, "%c%s: Av_NaN\n", letter, bound);
    else
      std::fprintf(log, "%c%s: %f\n", letter, bound, value);
  };
  print("Min", range.minimum);
  print("Max", range.maximum);
  std::fputs(kRule, log);
}

void print_value(FILE* log, char letter, const int32_t* value) {
  if (load<double>(value) < KN_SHAPE_NO_VALUE_BELOW)
    std::fprintf(log, "%c: AV_NaN     ", letter);
  else
    std::fprintf(log, "%c: %10f ", letter, load<double>(value));
}

// The offsets of the layout count 32-bit words: Z and M take two for each vertex, an identifier
// one. The line is left open, so ending it is up to the caller.
void print_values(FILE* log, const int32_t* shape, const KN_ShapeLayout& layout, int64_t vertex) {
  if (layout.has_z) print_value(log, 'Z', shape + layout.z + 2 * vertex);
  if (layout.has_m) print_value(log, 'M', shape + layout.m + 2 * vertex);
  if (layout.has_ids) std::fprintf(log, "ID: %d ", shape[layout.ids + vertex]);
}

void print_parts(FILE* log, const int32_t* shape, const KN_ShapeLayout& layout) {
  std::fprintf(log, "\nParts and Points\n%sParts: %d\nPoints: %d\n%s", kRule, layout.parts,
               layout.points, kRule);
  if (layout.has_z) {
    std::fprintf(log, "\nZ Range\n%s", kRule);
    print_range(log, 'Z', KN_Shape_Z_Range(shape, layout));
  }
  if (layout.has_m) {
    std::fprintf(log, "\nM Range\n%s", kRule);
    print_range(log, 'M', KN_Shape_M_Range(shape, layout));
  }
  for (int32_t part = 0; part < layout.parts; ++part) {
    const int32_t begin = KN_Shape_Part_Begin(shape, layout, part);
    const int32_t end = KN_Shape_Part_End(shape, layout, part);
    std::fprintf(log, "\nPart: %d\nPoints in part: %d\n%s", part + 1, end - begin, kPartRule);
    for (int32_t vertex = begin; vertex < end; ++vertex) {
      const int32_t* xy = shape + layout.xy + int64_t{4} * vertex;
      // The two numbers count from 1, first in the shape and then in the part: vertex 5 of a part
      // that begins at 4 prints as 6 and 2.
      std::fprintf(log, "XY:%d %d %20.13f %20.13f\n", vertex + 1, vertex - begin + 1,
                   load<double>(xy), load<double>(xy + 2));
      print_values(log, shape, layout, vertex);
    }
    std::fputs(kPartRule, log);
  }
}

void print_points(FILE* log, const int32_t* shape, const KN_ShapeLayout& layout) {
  std::fprintf(log, "\nPoints\n%sPoints: %d\n%s", kRule, layout.points, kRule);
  if (layout.has_z) print_range(log, 'Z', KN_Shape_Z_Range(shape, layout));
  if (layout.has_m) {
    std::fprintf(log, "\nM Range\n%s", kRule);
    print_range(log, 'M', KN_Shape_M_Range(shape, layout));
  }
  std::fputs(kPointsRule, log);
  for (int32_t point = 0; point < layout.points; ++point) {
    const int32_t* xy = shape + layout.xy + int64_t{4} * point;
    std::fprintf(log, "XY: %10f %10f ", load<double>(xy), load<double>(xy + 2));
    print_values(log, shape, layout, point);
    std::fputs("\n", log);
  }
  std::fputs(kPointsRule, log);
}

void print_shape(FILE* log, const int32_t* shape) {
  std::fprintf(log,
               "\n=========================\nShape Dump\n=========================\n"
               "\nType Info\n%sShape type: %d\n",
               kRule, shape[0]);
  int32_t kind = 0;
  // The layout must not be read before the type is known, as its offsets depend on the type. The
  // raw number is already in the log by then.
  if (!KN_Shape_Get_Basic_Type(shape[0], kind).ok()) {
    std::fputs("Shape is of unknown type\n", log);
    return;
  }
  // Read with marked starts, as the buffer converter does, because its shapes reach this dump too
  // when their parentage is wrong.
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape, KN_PartStarts::marked);
  std::fprintf(log, "Shape is %s\n", kind_name(layout.kind));
  if (layout.has_z) std::fputs("Shape has Zs\n", log);
  if (layout.has_m) std::fputs("Shape has Ms\n", log);
  // Just the presence of curves is noted; the curves themselves are not printed.
  if (layout.curve_count) std::fputs("Shape has curve section\n", log);
  if (layout.has_ids) std::fputs("Shape has Point IDs\n", log);
  std::fputs(kRule, log);
  // An offset of 0 means that the shape has no box.
  if (layout.box) print_box(log, KN_Shape_Box(shape, layout));
  if (layout.has_parts())
    print_parts(log, shape, layout);
  else
    print_points(log, shape, layout);
}

}  // namespace

void KN_Shape_Dump(const int32_t* shape) {
  FILE* log = KN_Log_Stream();
  if (!log) return;
  print_shape(log, shape);
  // The converters dump a shape right before they throw, so the text is pushed out at once instead
  // of waiting in the buffer.
  std::fflush(log);
}

// The block starts with the number of tuples, followed by three words for each: first vertex,
// segments and source. The tuples are printed unchecked, since the dump is meant to show faulty
// ones as well.
void KN_Shape_Dump_Segment_Parentage(const int32_t* parentage) {
  FILE* log = KN_Log_Stream();
  if (!log || !parentage) return;
  std::fprintf(log, "\nSegment Parentage\n-------------------------\nNumTuples %d\n", parentage[0]);
  int64_t points = 0;
  const int32_t* tuple = parentage + 1;
  for (int32_t i = 0; i < parentage[0]; ++i, tuple += 3) {
    std::fprintf(log, "%d %d %d %d\n", i + 1, tuple[0], tuple[1], tuple[2]);
    // A run of n segments has n + 1 vertices: tuples of 3 and 2 segments add 4 + 3 = 7. The sum is
    // kept in 64 bits, so many or damaged counts cannot overflow it.
    points += int64_t{tuple[1]} + 1;
  }
  std::fprintf(log, "NumPoints %d\n", static_cast<int32_t>(points));
  std::fflush(log);
}
