/*
 * Turns pieces, entered as two linked ends each, into chains by sorting the ends by place and
 * linking neighbours in that order. Building has a fixed sequence: twins are linked, rings are cut
 * so that a chain has two free ends, then each chain is walked from one of them to set directions
 * and successors. Reading back follows the successors and keeps its position in the graph, so a
 * graph serves one reader at a time.
 */
#include "request/segment_graph.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace {

auto place_of(const KN_SegmentEnd& end) {
  // Flag and `no_merge` are left out, so ends that differ only in these still coincide.
  return std::tuple(end.at.y, end.at.x, end.at.z, end.at.m, end.at.tag);
}

const std::vector<KN_SegmentEnd*>& in_order(KN_SegmentGraph& graph) {
  std::vector<KN_SegmentEnd*>& order = graph.order;
  // Equal sizes are taken to mean that the order is current, so the points of ends must not change
  // once they are sorted. New ends go behind the sorted ones, and the stable sort thus keeps the
  // order of arrival among equals.
  if (order.size() == graph.ends.size()) return order;
  for (std::size_t i = order.size(); i < graph.ends.size(); ++i) order.push_back(&graph.ends[i]);
  std::ranges::stable_sort(order, {}, [](const KN_SegmentEnd* end) {
    return std::tuple(place_of(*end), end->at.flag, end->end);
  });
  return order;
}

// Whether the ends at i and i + 1 are joined.
bool joins(const std::vector<KN_SegmentEnd*>& order, std::size_t i, KN_SegmentMerge merge) {
  const KN_SegmentEnd& first = *order[i];
  const auto lies_here = [&](std::size_t k) {
    return k < order.size() && place_of(*order[k]) == place_of(first);
  };
  if (!lies_here(i + 1)) return false;
  // Of three ends at one place, `pairs` joins the first two and leaves the third free.
  // `exactly_two` joins none: from the first it sees the third, and from the second it sees the
  // first.
  if (merge == KN_SegmentMerge::pairs) return !first.at.no_merge;
  return !lies_here(i + 2) && (i == 0 || !lies_here(i - 1));
}

// A walk that meets a piece of an earlier walk is on an open chain, since a ring is walked whole.
void cut_ring(KN_SegmentEnd& start) {
  KN_SegmentEnd* entered = &start;
  while (entered && !entered->visited) {
    entered->visited = entered->partner->visited = true;
    entered = entered->partner->twin;
  }
  // Back at the start means a ring. The inner assignment runs first, while `start.twin` can still
  // be followed, and both sides of the link are cleared.
  if (entered == &start) start.twin = start.twin->twin = nullptr;
}

void orient_chain(KN_SegmentEnd& start) {
  start.starts_chain = true;
  // Ends only because rings have been cut before.
  for (KN_SegmentEnd* entered = &start; entered; entered = entered->next) {
    entered->reversed = entered->end == 1;
    entered->next = entered->partner->twin;
    // Marks the far end, so that the same chain is not started again from there.
    entered->partner->ends_chain = !entered->next;
  }
}

// Links the ends that are joined, and cuts the rings that come of it.
void KN_SegmentGraph_Pair_Shared(KN_SegmentGraph& graph, KN_SegmentMerge merge) {
  const std::vector<KN_SegmentEnd*>& order = in_order(graph);
  for (std::size_t i = 0; i + 1 < order.size(); ++i) {
    if (!joins(order, i, merge)) continue;
    order[i]->twin = order[i + 1];
    order[i + 1]->twin = order[i];
    // Passes over the end just linked, which would otherwise get a second twin.
    ++i;
  }
  for (KN_SegmentEnd* end : order)
    if (end->end == 0 && !end->visited) cut_ring(*end);
}

void KN_SegmentGraph_Orient_Chains(KN_SegmentGraph& graph) {
  for (const int32_t which : {0, 1})
    for (KN_SegmentEnd* end : in_order(graph))
      if (!end->twin && !end->ends_chain && end->end == which) orient_chain(*end);
}

}  // namespace

void KN_SegmentGraph_Add_Piece(KN_SegmentGraph& graph, uint32_t piece, const KN_SegmentPoint& first,
                               const KN_SegmentPoint& last) {
  // A deque that grows at its back keeps references valid, so `start` survives the second
  // insertion.
  KN_SegmentEnd& start =
      graph.ends.emplace_back(KN_SegmentEnd{.at = first, .piece = piece, .end = 0});
  KN_SegmentEnd& end = graph.ends.emplace_back(KN_SegmentEnd{.at = last, .piece = piece, .end = 1});
  start.partner = &end;
  end.partner = &start;
}

void KN_SegmentGraph_Clear(KN_SegmentGraph& graph) {
  graph.ends.clear();
  graph.order.clear();
  graph.scanned = 0;
  graph.cursor = nullptr;
}

void KN_SegmentGraph_Build_Chains(KN_SegmentGraph& graph, KN_SegmentMerge merge) {
  KN_SegmentGraph_Pair_Shared(graph, merge);
  KN_SegmentGraph_Orient_Chains(graph);
}

bool KN_SegmentGraph_Next_Chain(KN_SegmentGraph& graph, KN_ChainPiece& piece) {
  const std::vector<KN_SegmentEnd*>& order = in_order(graph);
  const KN_SegmentEnd* next = graph.cursor ? graph.cursor->next : nullptr;
  const bool continues = next != nullptr;
  // The increment also runs after a hit, so the next search begins behind the start just found.
  for (; !next && graph.scanned < order.size(); ++graph.scanned)
    if (order[graph.scanned]->starts_chain) next = order[graph.scanned];

  graph.cursor = next;
  if (next)
    piece = {next->piece, next->reversed, continues};
  else
    graph.scanned = 0;
  return next != nullptr;
}
