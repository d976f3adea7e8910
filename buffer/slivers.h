#pragma once

// Areas that a dissolve may not do justice to.

#include <cstdint>

// A dissolve draws together what is only a few tolerances wide. That is no loss of land, but the
// buffer of a spike or a sliver is as large as any other.
//
// Whether the boundary of an area runs back along itself, or along another of its rings, no more
// than `width` away. Tips and necks that are so narrow for less than `length` may be passed over.
// A gap counts like land, and so does a ring without length.
bool KN_Buffer_Has_Sliver(const int32_t* polygon, double width, double length);

// Dissolves of outlines count how often those run around a place, so two halves of an area that run
// around their ground in opposite ways would not add up.
//
// Whether the boundary of an area crosses or touches itself.
bool KN_Buffer_Crosses_Itself(const int32_t* polygon);
