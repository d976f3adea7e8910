#pragma once

// Rings of areas on their own, without Z and M. The last vertex repeats the first.

#include <vector>

#include "host/shape_buffer.h"
#include "ovproc/base/coord_pair.h"

using KN_Ring = std::vector<OvCoord>;

// A part of a polygon.
KN_Ring KN_Ring_Of(const int32_t* polygon, const KN_ShapeLayout& layout, int32_t part);

// A polygon with a part for each ring.
std::vector<int32_t> KN_Rings_Make_Shape(const std::vector<KN_Ring>& rings);
