#pragma once

// Where a line bends back, its one-sided outline reaches over the line itself. The split cuts the
// buffer along the line and keeps the piece on the buffer's side.
//
// To part the two sides the cut must go on from both ends until it has left the buffer. Such a way
// out takes no land from another stretch of the line as long as its own end is the nearest point of
// the line all along it (line_end.h). It runs straight on where it can, else towards the other
// side, and without a cap to the buffer's own side too.

#include "buffer/passes/line_steps.h"

// What of the dissolved outline lies beside the line on the buffer's side. KN_STATUS_SIDE_PIECES
// when an end has no way out, and unless what is left is one polygon that runs along the whole
// line.
KN_KeptShapes KN_Buffer_OneSided_Split_Run(const KN_BufferOperation& op, KN_Context& context,
                                           KN_LineOutline outline, KN_KeptShapes& polygons,
                                           double tolerance);
