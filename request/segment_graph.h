#pragma once

// Joins loose pieces of lines into chains. The caller enters the two ends of every piece; where
// exactly two ends coincide the pieces are joined, rings are cut open, and the pieces come back
// chain by chain, each with the direction in which it is to be taken:
//
//   KN_SegmentGraph_Add_Piece      for every piece
//   KN_SegmentGraph_Build_Chains
//   KN_SegmentGraph_Next_Chain     until it answers false
//   KN_SegmentGraph_Clear          to use the graph and its memory again
//
// Ends are ordered by y, x, z, m, tag, flag and which end they are; equal ones stay in the order of
// their arrival. That order decides where chains start, so the answer depends on the input alone.

#include <cstdint>
#include <deque>
#include <vector>

#include "runtime/coord_conversion.h"

// Where a piece ends, on the grid. Two ends coincide when all up to the tag is equal.
struct KN_SegmentPoint {
  int64_t x = 0, y = 0;
  int64_t z = OV_GRID_NULL, m = OV_GRID_NULL;
  int32_t tag = 0;  // as a rule the vertex's point identifier

  int32_t flag = 0;       // puts ends that coincide in order
  bool no_merge = false;  // for KN_SegmentMerge::pairs
};

struct KN_SegmentEnd {
  KN_SegmentPoint at;
  uint32_t piece;  // the caller's number
  int32_t end;     // 0 at the piece's first vertex, 1 at its last

  KN_SegmentEnd* partner = nullptr;  // the other end of the piece
  KN_SegmentEnd* twin = nullptr;     // the end of another piece that this one is joined to
  bool visited = false;              // by the search for rings

  // Once the chains are built.
  bool starts_chain = false, ends_chain = false;
  bool reversed = false;          // the chain enters the piece here and runs against it
  KN_SegmentEnd* next = nullptr;  // where the chain enters its next piece
};

struct KN_SegmentGraph {
  std::deque<KN_SegmentEnd> ends;     // in the order of arrival; they never move
  std::vector<KN_SegmentEnd*> order;  // sorted when it is needed
  std::size_t scanned = 0;            // how far the chains have been handed out
  const KN_SegmentEnd* cursor = nullptr;
};

void KN_SegmentGraph_Add_Piece(KN_SegmentGraph& graph, uint32_t piece, const KN_SegmentPoint& first,
                               const KN_SegmentPoint& last);

void KN_SegmentGraph_Clear(KN_SegmentGraph& graph);

// Which of the ends that coincide are joined.
enum class KN_SegmentMerge {
  exactly_two,  // three or more make a node, through which no chain runs
  pairs,        // two by two in their order, unless the first of two is marked `no_merge`
};

// A chain starts at the first of its free ends that is the start of a piece, else at the first. A
// ring is cut at the first of its pieces' start ends.
void KN_SegmentGraph_Build_Chains(KN_SegmentGraph& graph, KN_SegmentMerge merge);

struct KN_ChainPiece {
  uint32_t piece;
  bool reversed;
  bool continues;  // the chain of the piece before; else it starts one
};

// False when no piece is left; the next call then starts over.
bool KN_SegmentGraph_Next_Chain(KN_SegmentGraph& graph, KN_ChainPiece& piece);
