#pragma once

// Joins the selected segments of the store end to end into lines. A line follows the direction of
// its source lines. It runs on through a vertex where one segment arrives and one leaves, unless
// the vertex is the end of a source line or the run keeps the two apart.

#include "ovproc/output/line_writer.h"

// Hands each line to the writer as soon as a sweep from bottom to top has met all of it. A ring
// starts and ends at its highest vertex.
void ov_output_assemble_lines(OvWorkArea& work, OvLineWriter& writer);

// Whether the run lets a line go on from one of two halves at a vertex to the other.
bool ov_output_lines_may_join(const OvWorkArea& work, const OvHalfSegment& a,
                              const OvHalfSegment& b);
