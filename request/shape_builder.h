#pragma once

// Makes shapes of what the result writer has assembled (format: glenvor/shapes.h).

#include "request/result_writer.h"

// What a whole feature of areas, lines or points is made as.
constexpr KN_SHAPE_KIND KN_Shape_Kind_Of(int32_t kind) {
  return kind == KN_FTYPE_AREA   ? KN_SHAPE_POLYGON
         : kind == KN_FTYPE_LINE ? KN_SHAPE_POLYLINE
                                 : KN_SHAPE_MULTIPOINT;
}

// Gives the output feature its shape. Z, M and identifiers that the assembly lacks are written as
// missing. A point takes the first vertex; KN_STATUS_RESULT_RECORD without one.
void KN_ResultWriter_Make_Shape(KN_ResultWriter& writer, KN_SHAPE_KIND kind, bool has_z, bool has_m,
                                bool has_ids);

// The plain type of a kind, or the general type when it has Z, M or identifiers.
uint32_t KN_Shape_Type(KN_SHAPE_KIND kind, bool has_z, bool has_m, bool has_ids);

// Makes a shape of that type in the given room and answers where it begins.
int32_t* KN_Assembly_Make_Shape(const KN_Assembly& assembly, uint32_t type, KN_GeometryRoom& room,
                                KN_MemoryCache* cache);
