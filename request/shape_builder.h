#pragma once

// Makes shapes of what the result writer has assembled (format: glenvor/shapes.h).

#include "request/result_writer.h"

// Gives the output feature its shape: of the plain type, or of the general type when it has Z, M or
// identifiers. A point takes the first vertex and throws KN_STATUS 20 without one.
void KN_ResultWriter_Make_Shape(KN_ResultWriter& writer, KN_SHAPE_KIND kind, bool has_z, bool has_m,
                                bool has_ids);

// Writes the shape that a layout of that type describes, for the assembled parts and points.
void KN_ResultWriter_Write_Shape(const KN_ResultWriter& writer, uint32_t type,
                                 const KN_ShapeLayout& layout, int32_t* shape);
