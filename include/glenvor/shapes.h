#pragma once

// Shape buffers: how geometry travels between host and engine.
//
// A shape is one block of 32-bit words. Doubles take two words and may start on any word: copy them
// with memcpy, never through a cast. Word 0 is the type:
//
//   kind        plain   Z   ZM    M   general
//   point          1    9   11   21   52
//   multipoint     8   20   18   28   53
//   polyline       3   10   13   23   50
//   polygon        5   19   15   25   51
//
// The general types say with bit 31 that the points have Z values, with bit 30 M values, with bit
// 29 that there are curves (which the engine refuses) and with bit 28 point identifiers.
//
//   point       x, y, [z], [m], [identifier]
//   multipoint  box, point count n, n x (x, y), [Z block], [M block], [n identifiers]
//   polyline,   box, part count, point count n, the first point of each part counted from 0,
//   polygon     n x (x, y), [Z block], [M block], [curve count], [n identifiers]
//
// A box is xmin, ymin, xmax, ymax. A Z or M block is the smallest and the largest value, then n
// values; anything below -1e38 is a missing value. The curve count, always 0, stands in general
// polylines and polygons that have bit 29 set or none of the bits 24 to 29. Rings are closed and
// outer rings run clockwise.

#include "glenvor/records.h"

// Makes the polygon of a rectangle, which is not checked. Release it with free(). {2, 2} and a null
// shape when there is no memory.
KN_API KN_Status KN_Shape_Generate_Rectangle(const KN_Mbr& rectangle, int32_t** shape);

// Whether two shapes differ in type, box, parts, points or their Z, M and identifier values. Rings
// may start at another point and parts may stand in another order. Values that are no numbers
// always differ. {2, 71} when the first shape has no known type; {2, 2} when a part starts outside
// its shape.
KN_API KN_Status KN_Shape_Geometry_Compare(const int32_t* a, const int32_t* b, bool* differ);

// Frees a shape and a parentage block that the engine made in this context, and sets the pointers
// to null. Either may be left out. Anything that the engine did not make is not freed.
KN_API KN_Status KN_Shape_Free(void* context, int32_t** shape, int32_t** parentage);
