#pragma once

// Paths of points and lines in three dimensions: where lines pass one place at several heights,
// their values there become a line record of one vertex.

#include "ovproc/output/results.h"

// Writes a path for each stretch of a line that passes a point at least twice, with references to
// the line and the point.
void ov_output_3d_paths(OvWorkArea& work);

// Writes one path as the next chain; both tags become the given one.
void ov_output_write_path(OvWorkArea& work, const OvPoint& at, const OvAttrList& values,
                          int32_t tag);
