#pragma once

// Holes that a growing area need not bother with, and holes of its buffer that are not real. A hole
// is dropped by marking it: its part start is negated, and the loaders of the buffers
// (KN_AddOptions::zone) leave it out. Shapes are refused as by KN_Shape_Read_Layout.

#include <span>

#include "buffer/parameters.h"
#include "ovproc/base/coord_pair.h"

// Among so many rings there is always a hole that is nearly as wide as the distance closes.
constexpr int32_t kManyRings = 200;

// Marks the holes that are at most two chord heights wider than the distance closes, and counts
// them and all holes in the statistics. Throws KN_STATUS_FIRST_RING when the first of several rings
// is a hole or one has no points, and unless there are many rings KN_STATUS_HOLE_UNDECIDED for a
// square hole so near that width that a dissolve could go either way. The marks made until then
// stay.
void KN_Buffer_Count_Closing_Holes(int32_t* polygon, const KN_BufferValues& values,
                                   KN_BufferRunStats& stats);

// Takes all marks off again.
void KN_Buffer_Unmark_Holes(int32_t* polygon);

// Marks the holes of a buffer, of up to 40 points, of which every vertex lies nearer to a vertex of
// the source than the distance less two chord heights, on the globe if there is one. Answers how
// many those are.
int32_t KN_Buffer_Group_Scrub(int32_t* buffer, const int32_t* source, const KN_BufferValues& values,
                              const OvGlobe* globe = nullptr);

// KN_STATUS_BAND_TOO_NARROW when a vertex of the band around a line lies beside one of its
// segments, and nearer to that than the distance less ten chord heights.
KN_Status KN_Buffer_Zone_Geodesic_Check(const int32_t* band, std::span<const OvCoord> line,
                                        const KN_BufferValues& values, const OvGlobe& globe);
