/*
 * Lays out what an assembly holds as one shape in a caller's room. The kind and the flags for Z, M
 * and identifiers give a type number, the layout computed from that type says at which word each
 * section begins, and write_shape then fills the sections in. The shape stays in the room, so the
 * next one made in the same room takes its place.
 */
#include "request/shape_builder.h"

#include <algorithm>

#include "host/shape_measures.h"

namespace {

// What the array lacks at its end is missing.
template <class Value>
void write_values(const KN_GeometryArray<Value>& values, int32_t count, Value missing,
                  int32_t* to) {
  // With 3 values for a count of 5, three are copied and two written as missing; an array longer
  // than the count is cut.
  const int32_t present = std::min(count, values.count);
  constexpr int64_t words = KN_GeometryArray<Value>::kItemWords;
  if (present) std::memcpy(to, values.words(), sizeof(Value) * present);
  for (int64_t i = present; i < count; ++i) store<Value>(to + words * i, missing);
}

void write_coordinates(const KN_GeometryArray<double>& values, const KN_ShapeLayout& layout,
                       int64_t range, int64_t position, int32_t* shape) {
  // Equal offsets mean that the layout has no place for a range. The range is taken from the
  // values present, so that padding does not enter it.
  if (range != position)
    store<KN_Range>(shape + range,
                    KN_Range_Of_Values(values.words(), std::min(layout.points, values.count)));
  write_values(values, layout.points, OV_NO_VALUE, shape + position);
}

void write_shape(const KN_Assembly& assembly, const KN_ShapeLayout& layout, int32_t* shape) {
  if (layout.box) {
    store<KN_Mbr>(shape + layout.box, KN_Box_Of_Points(assembly.xy.words(), assembly.xy.count));
    // The box fills 8 words and the counts follow it. Without parts, the point count moves up into
    // the first place.
    int32_t* counts = shape + layout.box + 8;
    if (layout.has_parts()) *counts++ = layout.parts;
    *counts = layout.points;
  }
  if (layout.parts) write_values(assembly.part_starts, layout.parts, 0, shape + layout.starts);
  if (layout.points)
    std::memcpy(shape + layout.xy, assembly.xy.words(), sizeof(KN_CoordPair) * layout.points);
  if (layout.has_z) write_coordinates(assembly.z, layout, layout.z_range, layout.z, shape);
  if (layout.has_m) write_coordinates(assembly.m, layout, layout.m_range, layout.m, shape);
  // Nothing else here sets this word, so without the line the curve count would be whatever the
  // room held.
  if (layout.curve_count) shape[layout.curve_count] = 0;
  if (layout.has_ids) write_values(assembly.ids, layout.points, 0, shape + layout.ids);
}

}  // namespace

void KN_ResultWriter_Make_Shape(KN_ResultWriter& writer, KN_SHAPE_KIND kind, bool has_z, bool has_m,
                                bool has_ids) {
  // Cleared first, so that a throw below leaves no pointer to a shape whose room may have been
  // reused.
  writer.feature.shape = nullptr;
  writer.feature.shape =
      KN_Assembly_Make_Shape(writer.assembly, KN_Shape_Type(kind, has_z, has_m, has_ids),
                             writer.shape_room, writer.memory_cache);
}

uint32_t KN_Shape_Type(KN_SHAPE_KIND kind, bool has_z, bool has_m, bool has_ids) {
  if (!has_z && !has_m && !has_ids) return kind;
  // A polygon with Z becomes 51 with the Z flag set; without flags the kind itself is the type.
  const uint32_t general = kind == KN_SHAPE_POLYLINE  ? 50
                           : kind == KN_SHAPE_POLYGON ? 51
                           : kind == KN_SHAPE_POINT   ? 52
                                                      : 53;
  return general | (has_z ? KN_SHAPE_HAS_Z : 0) | (has_m ? KN_SHAPE_HAS_M : 0) |
         (has_ids ? KN_SHAPE_HAS_IDS : 0);
}

int32_t* KN_Assembly_Make_Shape(const KN_Assembly& assembly, uint32_t type, KN_GeometryRoom& room,
                                KN_MemoryCache* cache) {
  int32_t kind = 0;
  KN_Check(KN_Shape_Get_Basic_Type(type, kind));
  const bool has_parts = kind == KN_SHAPE_POLYLINE || kind == KN_SHAPE_POLYGON;
  const bool is_point = kind == KN_SHAPE_POINT;
  // Only a point is refused for want of vertices; the other kinds take the assembly's count, even
  // 0.
  if (is_point && !assembly.points()) throw KN_STATUS_RESULT_RECORD;

  const KN_ShapeLayout layout =
      KN_Shape_Layout(type, has_parts ? assembly.parts() : 0, is_point ? 1 : assembly.points());
  room.reserve(layout.words, cache);
  int32_t* const shape = room.words();
  shape[0] = static_cast<int32_t>(type);
  write_shape(assembly, layout, shape);
  return shape;
}
