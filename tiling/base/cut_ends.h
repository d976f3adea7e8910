#pragma once

// Each tile of an integration snaps only its own side of a segment that crosses a border. So two
// tiles may cut one line at different places: by a part of the tolerance where it crosses squarely,
// by much more where it nearly follows the border. This finds the ends that belong together.

#include <compare>
#include <span>
#include <utility>

#include "request/result_writer.h"
#include "request/segment_graph.h"

// Where a part or an arc of a line ends, on the grid.
struct KN_LineNode {
  int64_t x, y;

  // Spreads what lies on a border, whichever way that runs.
  int64_t diagonal() const { return x + y; }

  bool operator==(const KN_LineNode&) const = default;
  auto operator<=>(const KN_LineNode& other) const {
    return std::pair(diagonal(), x) <=> std::pair(other.diagonal(), other.x);
  }
};

// `ends` has the first and the last end of each piece of one line, `steps` the way from each into
// its piece, `nodes` those of all tiles, sorted. Nodes within the tolerance, which is in grid
// units, count as one. The ends that lie at none are paired, the nearest first; beyond a tile's
// reach only along a border. Afterwards two ends coincide exactly if they are a pair.
//
// Answers false when one stays free that is not within that reach of a node: a stretch of the line
// has come from no tile.
bool KN_Pair_Cut_Ends(std::span<KN_SegmentPoint> ends, std::span<const KN_CoordPair> steps,
                      std::span<const KN_LineNode> nodes, int64_t tolerance);

// After that, for a line that is not cut at its nodes, so that it keeps its number of parts. Where
// it passes through an end of its own, the ends that are too many for the parts are paired. A loop
// that has been closed on itself is put back into the line that it touches. `nodes` has each place
// once for every part that starts or ends there.
void KN_Pair_Passing_Ends(std::span<KN_SegmentPoint> ends, std::span<const KN_LineNode> nodes);
