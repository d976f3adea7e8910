#pragma once

// Tells the faces of an area from its holes.

#include "request/result_writer.h"

// The group of the faces that belong to the area: the ProcessorOption of
// KN_Setup::Shape_Inner_Faces.
constexpr int32_t KN_FACES_INSIDE = 1;

// Groups the polygons that the writer's run has made between the lines of an area. A face is inside
// when the way to it from outside crosses an odd number of edges.
//
// That is the way with the fewest edges. But where a hole touches the outline with a tip,
// clustering lays the two along each other for a few tolerances, and that is no way in. So of two
// ways, the one with fewer narrow passages counts, whatever the number of its edges. Narrow is less
// than 20 tolerances, which are given in coordinate units.
void KN_Shape_Group_Faces(const KN_ResultWriter& writer, double tolerance);
