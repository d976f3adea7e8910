#pragma once

// The regular grid by which crack and cluster passes find neighbours. Its numbers live as long as
// the run; its cells only as long as a pass.

#include <cstdint>

#include "ovproc/base/geometry.h"

struct OvWorkArea;
struct OvHalfSegment;

// Column in the low 16 bits, row in the high ones, both from 1.
using OvCellCode = uint32_t;

struct OvUniformGrid {
  OvBox extent;         // of all segment ends added so far
  double sum_x, sum_y;  // of the segments' extents
  int32_t segments;

  int32_t columns, rows;  // 0 until sized
  int64_t x_spacing, y_spacing;
  int64_t x_offset, y_offset;
  int64_t walk_step;
  double tolerance;  // the cluster tolerance at sizing time
};

void ov_ugrid_clear(OvUniformGrid& grid);  // no segment yet
void ov_ugrid_add_segment(OvUniformGrid& grid, const OvPoint& a, const OvPoint& b);

// Chooses the cells from the segments' mean extents; 0, or 40 when no size fits.
int32_t ov_ugrid_size(OvWorkArea& work);
