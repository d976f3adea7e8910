#pragma once

// Measures of one ring, read in place: `xy` holds x and y of its points as doubles on any word.

#include <cstdint>

#include "glenvor/status.h"

// The least distance between two parallel lines that have the ring between them.
// KN_STATUS_RING_WITHOUT_WIDTH and a width of 0 when all its points lie on one line. Points that
// are not finite are passed over.
KN_Status KN_Ring_Min_Width(const int32_t* xy, int32_t points, double& width);
