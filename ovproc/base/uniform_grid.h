#pragma once

// The regular grid by which crack and cluster passes find neighbours: about eight cells for each
// segment, none narrower than twice the cluster tolerance. It holds numbers only; what lies in the
// cells belongs to a pass.

#include <cstdint>
#include <vector>

#include "ovproc/base/geometry.h"

struct OvWorkArea;

// Columns and rows count from 1 to at most 32768.
struct OvCell {
  uint16_t column, row;
  constexpr bool operator==(const OvCell&) const = default;
};

struct OvUniformGrid {
  OvBox extent;         // of all segment ends added so far
  double sum_x, sum_y;  // of the segments' extents
  int32_t segments;

  int32_t columns, rows;         // 0 until sized
  int64_t x_spacing, y_spacing;  // kept where given before; cells then begin at multiples
  int64_t x_offset, y_offset;    // added to a coordinate before dividing by the spacing
};

void ov_ugrid_clear(OvUniformGrid& grid);  // no segment yet; the cells stay as they are
void ov_ugrid_add_segment(OvUniformGrid& grid, const OvPoint& a, const OvPoint& b);

// Chooses the cells from the segments' mean extents. Runs that continue an earlier one keep that
// run's cells, and runs that do not crack need none.
void ov_ugrid_size(OvWorkArea& work);

// To be called before the passes of a run: chooses the cells anew if they are too narrow for its
// tolerance.
void ov_ugrid_fit(OvWorkArea& work);

// What lies outside the grid belongs to the cells at its border.
OvCell ov_ugrid_cell(const OvUniformGrid& grid, const OvPoint& p);

// Replaces `cells` by those of the corridor that reaches `tolerance` to both sides of a segment,
// each once, in the order from a to b. Segments that cross or pass each other as closely as
// that have a cell in common.
void ov_ugrid_corridor(const OvUniformGrid& grid, const OvPoint& a, const OvPoint& b,
                       double tolerance, std::vector<OvCell>& cells);
