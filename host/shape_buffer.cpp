#include "host/shape_buffer.h"

#include <cstdio>
#include <iterator>

#include "runtime/status.h"

namespace {

constexpr uint32_t kModifierBits = 0x3f000000;
constexpr int64_t kMostBytes = INT32_MAX;

// What a type word says about a shape.
struct TypeTraits {
  int32_t kind = 0;  // 0 for an unknown type
  bool z = false, m = false, ids = false, curve_count = false;
};

// The plain types by number: their kinds, and which of them have Z and M values.
constexpr uint8_t kPlainKinds[] = {0, 1, 0, 3, 0, 5, 0, 0, 8, 1, 3, 1, 0, 3, 0,
                                   5, 0, 0, 8, 5, 8, 1, 0, 3, 0, 5, 0, 0, 8};
constexpr uint32_t kPlainZ = 0x1cae00;
constexpr uint32_t kPlainM = 0x12a4a800;

// General types are told by their low byte alone, plain types by the whole word.
TypeTraits type_traits(uint32_t type) {
  if (type < std::size(kPlainKinds))
    return {kPlainKinds[type], (kPlainZ >> type & 1) != 0, (kPlainM >> type & 1) != 0};
  const uint32_t general = (type & 0xff) - 50;
  if (general > 3) return {};
  constexpr KN_SHAPE_KIND kinds[] = {KN_SHAPE_POLYLINE, KN_SHAPE_POLYGON, KN_SHAPE_POINT,
                                     KN_SHAPE_MULTIPOINT};
  const bool curve_count = general < 2 && ((type & KN_SHAPE_HAS_CURVES) || !(type & kModifierBits));
  return {kinds[general], (type & KN_SHAPE_HAS_Z) != 0, (type & KN_SHAPE_HAS_M) != 0,
          (type & KN_SHAPE_HAS_IDS) != 0, curve_count};
}

constexpr KN_Status kUnknownType{KN_KIND_ENGINE, KN_STATUS_SHAPE_TYPE};

// Takes the room of a block and answers where it begins.
int64_t take(int64_t& end, int64_t words) {
  const int64_t begin = end;
  end += words;
  return begin;
}

KN_Range read_range(const int32_t* shape, const KN_ShapeLayout& layout, int64_t position) {
  const int64_t maximum = layout.kind == KN_SHAPE_POINT ? position : position + 2;
  return {load<double>(shape + position), load<double>(shape + maximum)};
}

void check_part_starts(const int32_t* shape, const KN_ShapeLayout& layout, KN_PartStarts starts) {
  int64_t previous = 0;
  for (int32_t part = 0; part < layout.parts; ++part) {
    int64_t start = shape[layout.starts + part];
    if (start < 0 && starts == KN_PartStarts::marked) start = -start;
    if (start < previous || start > layout.points) throw KN_STATUS_MALFORMED_INPUT;
    previous = start;
  }
}

}  // namespace

KN_Status KN_Shape_Get_Basic_Type(uint32_t type, int32_t& kind) {
  const TypeTraits traits = type_traits(type);
  if (!traits.kind) return kUnknownType;
  kind = traits.kind;
  return KN_OK;
}

KN_ShapeLayout KN_Shape_Layout(uint32_t type, int32_t parts, int32_t points) {
  const TypeTraits traits = type_traits(type);
  if (!traits.kind) throw kUnknownType;
  if (parts < 0 || points < 0 || parts * int64_t{4} > kMostBytes ||
      points * int64_t{16} > kMostBytes)
    throw KN_STATUS_MALFORMED_INPUT;

  KN_ShapeLayout layout{};
  layout.kind = static_cast<KN_SHAPE_KIND>(traits.kind);
  layout.has_z = traits.z;
  layout.has_m = traits.m;
  layout.has_ids = traits.ids;
  layout.parts = parts;
  layout.points = points;

  int64_t end = 1;
  const int64_t range_words = layout.kind == KN_SHAPE_POINT ? 0 : 4;
  if (layout.kind != KN_SHAPE_POINT) layout.box = take(end, 8);
  if (layout.kind == KN_SHAPE_MULTIPOINT) take(end, 1);
  if (layout.has_parts()) {
    take(end, 2);
    layout.starts = take(end, parts);
  }
  layout.xy = take(end, int64_t{4} * points);
  if (traits.z) {
    layout.z_range = end;
    layout.z = take(end, range_words + int64_t{2} * points) + range_words;
  }
  if (traits.m) {
    layout.m_range = end;
    layout.m = take(end, range_words + int64_t{2} * points) + range_words;
  }
  if (traits.curve_count) layout.curve_count = take(end, 1);
  if (traits.ids) layout.ids = take(end, points);
  layout.words = end;
  return layout;
}

KN_ShapeLayout KN_Shape_Read_Layout(const int32_t* shape, KN_PartStarts starts) {
  if (!shape) throw KN_STATUS_NO_SHAPE;
  int32_t kind = 0;
  KN_Check(KN_Shape_Get_Basic_Type(shape[0], kind));
  if (kind == KN_SHAPE_POINT) return KN_Shape_Layout(shape[0], 0, 1);
  if (kind == KN_SHAPE_MULTIPOINT) return KN_Shape_Layout(shape[0], 0, shape[9]);
  const KN_ShapeLayout layout = KN_Shape_Layout(shape[0], shape[9], shape[10]);
  check_part_starts(shape, layout, starts);
  return layout;
}

KN_Range KN_Shape_Z_Range(const int32_t* shape, const KN_ShapeLayout& layout) {
  return read_range(shape, layout, layout.z_range);
}

KN_Range KN_Shape_M_Range(const int32_t* shape, const KN_ShapeLayout& layout) {
  return read_range(shape, layout, layout.m_range);
}

KN_Mbr KN_Shape_Box(const int32_t* shape, const KN_ShapeLayout& layout) {
  if (layout.box) return load<KN_Mbr>(shape + layout.box);
  const double x = load<double>(shape + layout.xy);
  const double y = load<double>(shape + layout.xy + 2);
  return {x, y, x, y};
}

int32_t KN_Shape_Segments(const KN_ShapeLayout& layout) {
  return layout.points - layout.parts;
}

bool KN_Shape_Has_Curves(const int32_t* shape, const KN_ShapeLayout& layout) {
  return layout.curve_count && shape[layout.curve_count] != 0;
}

KN_Status KN_Shape_Count_Segments(const int32_t* shape, int32_t& segments) {
  int32_t kind = 0;
  const KN_Status status = KN_Shape_Get_Basic_Type(shape[0], kind);
  if (!status.ok()) {
    std::printf("Shape is of unknown type\n");
    return status;
  }
  segments = kind == KN_SHAPE_POINT        ? 1
             : kind == KN_SHAPE_MULTIPOINT ? shape[9]
                                           : shape[10] - shape[9];
  return KN_OK;
}

KN_Mbr KN_Shape_Get_Envelope(const int32_t* shape) {
  int32_t kind = 0;
  KN_Check(KN_Shape_Get_Basic_Type(shape[0], kind));
  return kind == KN_SHAPE_POINT ? KN_EMPTY_MBR : load<KN_Mbr>(shape + 1);
}

bool KN_Shape_Outside_Mbr(const int32_t* shape, const KN_Mbr& rectangle) {
  KN_Mbr box = KN_Shape_Get_Envelope(shape);
  if (box.xmin == DBL_MAX || box.xmax == -DBL_MAX || box.ymin == DBL_MAX || box.ymax == -DBL_MAX) {
    const double x = load<double>(shape + 1);
    const double y = load<double>(shape + 3);
    box = {x, y, x, y};
  }
  return rectangle.xmin > box.xmin || rectangle.ymin > box.ymin || box.xmax > rectangle.xmax ||
         box.ymax > rectangle.ymax;
}
