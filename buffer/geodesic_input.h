#pragma once

// The input of geodesic buffers. Outlines follow the geodesics between its vertices, but the runs
// that take the input itself join them by straight edges. Long segments are therefore cut until
// both mean the same. Lines with very many vertices, on the other hand, lose those that add
// nothing.

#include "buffer/frame.h"

// Throws OV_GEODESIC_OUTSIDE for a shape with a vertex outside the span.
void KN_Buffer_Check_Span(const OvGlobe& globe, const int32_t* shape);

// Gives the operation its loaded lines or areas in flat pieces, with Z and M interpolated and all
// vertices inside the span. Lines are parted where they cross its edge, and lose their parentage.
// Throws OV_GEODESIC_TOO_FINE for a globe too large for the chord height.
void KN_Buffer_Cut_Input(KN_BufferOperation& op);

// Makes the weeded lines of the zone's input the new input, and takes their segment ratio into the
// profile. They keep identifiers, rows and values. Starts a progress sequence. Answers how many
// segments they have.
int64_t KN_Buffer_Lines_Thin_Geodesic(KN_BufferOperation& op);
