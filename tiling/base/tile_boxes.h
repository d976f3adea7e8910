#pragma once

// The rectangles around a tile's border. A margin is so many tolerances, and at most a quarter of
// the tile's width, in both directions. The dissolves of a buffer may have a larger tolerance than
// their graph, and draw things together from farther away.

#include <cmath>

#include "host/mbr.h"
#include "host/run_status.h"
#include "request/result_writer.h"
#include "tiling/base/reach.h"

inline double KN_Tile_Tolerance(const KN_Graph& graph) {
  return std::max(graph.params.xy_tolerance, graph.context->buffer.tolerance_override);
}

// All that the host's grid has room for, less a few units in the last place for rounding. No frame
// can lie beyond it.
inline KN_Mbr KN_Grid_Ground(const KN_GraphParams& grid) {
  const double size = static_cast<double>(OV_GRID_LIMIT) / grid.xy_scale;
  const auto end = [&](double origin) {
    return origin + size - 0x1p-50 * std::max(std::abs(origin), std::abs(origin + size));
  };
  return {grid.x_origin, grid.y_origin, end(grid.x_origin), end(grid.y_origin)};
}

inline double KN_Tile_Margin(const KN_TileStatus& tile, const KN_Graph& graph, double tolerances) {
  return std::min(0.25 * (tile.extent.xmax - tile.extent.xmin),
                  tolerances * KN_Tile_Tolerance(graph));
}

// What lies inside this box is of no concern to any other tile.
inline KN_Mbr KN_Tile_Inner_Box(const KN_TileStatus& tile, const KN_Graph& graph) {
  return KN_Mbr_Widened(tile.extent, -KN_Tile_Margin(tile, graph, kInnerMargin));
}

// What lies beyond this margin is of no concern to the tile.
inline double KN_Tile_Outer_Margin(const KN_TileStatus& tile) {  // in tolerances
  return tile.grid_overload ? kCrowdedMargin : kOuterMargin;
}
inline KN_ClipWindow KN_Tile_Outer_Box(const KN_TileStatus& tile, const KN_Graph& graph) {
  return {tile.extent, KN_Tile_Margin(tile, graph, KN_Tile_Outer_Margin(tile))};
}
