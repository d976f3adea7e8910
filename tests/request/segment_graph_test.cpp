/*
 * Adds pieces by their two end points, builds chains and walks them as text, so that order and
 * direction can be compared at a glance. Ends meet when their points agree in position, Z and tag
 * and neither forbids merging. Building comes after the last piece is added and before the walk;
 * clearing makes the graph ready for new pieces.
 */
#include "request/segment_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <string>

namespace {

using enum KN_SegmentMerge;
using Pieces = std::vector<std::pair<KN_SegmentPoint, KN_SegmentPoint>>;

// "Ab C": a word for each chain, a letter for each piece, small when it is reversed.
std::string chains(KN_SegmentGraph& graph) {
  std::string text;
  for (KN_ChainPiece next; KN_SegmentGraph_Next_Chain(graph, next);) {
    if (!next.continues && !text.empty()) text += ' ';
    text += static_cast<char>((next.reversed ? 'a' : 'A') + next.piece);
  }
  return text;
}

TEST(SegmentGraph, ChainsPiecesWhereTwoEndsMeet) {
  constexpr KN_SegmentPoint p{0, 0}, q{5, 1}, r{9, 2}, s{5, 9};
  constexpr KN_SegmentPoint higher{.x = 5, .y = 1, .z = 3}, tagged{.x = 5, .y = 1, .tag = 3};
  constexpr KN_SegmentPoint held{.x = 5, .y = 1, .no_merge = true};
  // Letters follow the order of adding. For {q, r}, {p, q} the second piece, B, ends where A
  // starts, which gives "BA". Where three ends meet, exactly_two joins none, while pairs joins the
  // first two and leaves the third alone.
  const struct {
    const char* what;
    Pieces pieces;
    KN_SegmentMerge merge;
    const char* chains;
  } cases[] = {
      {"end to start", {{q, r}, {p, q}}, exactly_two, "BA"},
      {"end to end", {{r, q}, {p, q}}, exactly_two, "Ba"},
      {"start to start", {{q, r}, {q, p}}, exactly_two, "bA"},
      {"end to start, downwards", {{q, p}, {r, q}}, exactly_two, "BA"},
      {"a ring", {{q, r}, {r, p}, {p, q}}, exactly_two, "CAB"},
      {"a ring with a turned piece", {{q, p}, {q, r}, {r, p}}, exactly_two, "Acb"},
      {"a piece that ends where it starts", {{p, p}}, exactly_two, "A"},
      {"ends that differ in Z and tag", {{p, q}, {higher, r}, {tagged, s}}, pairs, "A B C"},
      {"a node", {{p, q}, {r, q}, {s, q}}, exactly_two, "A B C"},
      {"a node, in pairs", {{p, q}, {r, q}, {s, q}}, pairs, "Ab C"},
      {"a node whose first end may not merge", {{p, held}, {r, q}, {s, held}}, pairs, "A Bc"},
  };
  KN_SegmentGraph graph;
  for (const auto& [what, pieces, merge, expected] : cases) {
    KN_SegmentGraph_Clear(graph);
    for (uint32_t n = 0; const auto& [first, last] : pieces)
      KN_SegmentGraph_Add_Piece(graph, n++, first, last);
    KN_SegmentGraph_Build_Chains(graph, merge);
    EXPECT_EQ(chains(graph), expected) << what;
    // The walk that reached the end has rewound the graph, so a second one must give the same
    // text.
    EXPECT_EQ(chains(graph), expected) << what;
  }
}

TEST(SegmentGraph, ALongLineThatRunsDownwardsIsOneChain) {
  std::vector<uint32_t> pieces(100'000);
  std::iota(pieces.begin(), pieces.end(), 0);
  std::ranges::shuffle(pieces, std::mt19937(1));
  // One piece in ten is added from bottom to top and has to come out reversed.
  const auto is_turned = [](uint32_t piece) { return piece % 10 == 5; };
  KN_SegmentGraph graph;
  for (const uint32_t piece : pieces) {
    // Piece n spans y from -n to -n - 1. It is widened before the minus sign, since negating an
    // unsigned value would wrap round.
    const KN_SegmentPoint top{0, -int64_t{piece}}, bottom{0, top.y - 1};
    KN_SegmentGraph_Add_Piece(graph, piece, is_turned(piece) ? bottom : top,
                              is_turned(piece) ? top : bottom);
  }
  KN_SegmentGraph_Build_Chains(graph, exactly_two);
  uint32_t count = 0;
  for (KN_ChainPiece next; KN_SegmentGraph_Next_Chain(graph, next); ++count)
    ASSERT_TRUE(next.piece == count && next.reversed == is_turned(count) &&
                next.continues == (count > 0));
  // Catches a walk that stops early, which the checks in the loop cannot notice.
  EXPECT_EQ(count, pieces.size());
}

}  // namespace
