#pragma once

// Areas that a dissolve may not do justice to.

#include <cstdint>
#include <vector>

// A dissolve draws together what is only a few tolerances wide. That is no loss of land, but the
// buffer of a spike or a sliver is as large as any other.
//
// The edges of an area that run back along each other no more than `width` apart, each as a ring
// that goes there and back, in a shape without values. Tips and necks that are so narrow for less
// than `length` may be passed over. A gap counts like land, and so does a ring without length.
// Empty when there are none.
std::vector<int32_t> KN_Buffer_Slivers(const int32_t* polygon, double width, double length);

// Whether the boundary of an area crosses or touches itself. Its halves may then run around their
// ground in opposite ways, and a dissolve of outlines, which counts how often those run around a
// place, would take one off the other.
bool KN_Buffer_Crosses_Itself(const int32_t* polygon);
