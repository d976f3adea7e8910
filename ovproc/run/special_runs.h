#pragma once

// What runs over single features share.

#include "ovproc/base/work_area.h"

// Moves together the vertices that differ from the one before them, and answers how many there are.
int32_t ov_drop_repeated_vertices(double* xy, int32_t count);

// Whether more than two segments meet at a vertex: a single line then touches itself.
bool ov_store_scan_vertex_uses(OvWorkArea& work);
