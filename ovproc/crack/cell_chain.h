#pragma once

// The segments that a crack pass has met in one cell, newest first.
//
// Most cells hold a few segments, linked in a chain. Where many gather, what the chain holds moves
// from time to time to its crowd: a tree in the order of arrival, whose nodes know the bundles of
// all that lies below them. As segments arrive from bottom to top, a search passes over most of it.
//
// Everything lies in the pool of the cell chains and vanishes with it at the end of the pass.

#include <algorithm>

#include "ovproc/base/segment_store.h"
#include "ovproc/crack/bundle.h"

inline OvBox ov_segment_box(const OvHalfSegment& first) {
  const OvPoint &from = first.at(), &to = first.partner->at();
  return {std::min(from.x, to.x), std::max(from.x, to.x), from.y, to.y};
}

struct OvCrowdNode {
  static constexpr int32_t kRoom = 16;

  OvBundle bundle[kRoom];
  union {
    OvCrowdNode* child;
    OvHalfSegment* half;  // on the lowest level
  } item[kRoom];
  int32_t segments[kRoom];  // below each item; 0 where it was removed
};

struct OvChainLink {
  OvChainLink* next;
  OvHalfSegment* half;  // first half; null on the link that holds the crowd, which is the last
};

struct OvCrowd : OvChainLink {
  OvCrowdNode* root;
  int32_t levels;
  int32_t arrivals;
};

struct OvCellChain {
  OvChainLink* newest;
  bool empty() const { return !newest; }
};

// Call it once at the start of a pass.
void ov_chain_start_pool(KN_PoolSet& pools);

void ov_chain_add(KN_PoolSet& pools, OvCellChain& chain, OvHalfSegment* half);
void ov_chain_remove(KN_PoolSet& pools, OvCellChain& chain, const OvHalfSegment* half);

// Moves the segments of a chain that has grown long to its crowd.
void ov_chain_gather(KN_PoolSet& pools, OvCellChain& chain);

// The segment for which others are sought.
struct OvChainSearch {
  OvChainSearch(const OvPoint& lower, const OvPoint& upper, int64_t within)
      : segment(ov_bundle_of(lower, upper)), near(segment.box().grown(within)), tolerance(within) {}

  OvBundle segment;
  OvBox near;
  int64_t tolerance;
};

template <class Visit>
bool ov_crowd_visit(const OvCrowdNode& node, int32_t level, const OvChainSearch& search,
                    int32_t& passed, Visit& visit) {
  for (int32_t k = OvCrowdNode::kRoom - 1; k >= 0; --k) {
    if (node.segments[k] == 0) continue;
    const OvBundle& bundle = node.bundle[k];
    if (!search.near.meets(bundle.box()) ||
        (level > 1 && ov_bundle_is_clear_of(search.segment, bundle, search.tolerance))) {
      passed += node.segments[k];
    } else if (level > 1) {
      if (!ov_crowd_visit(*node.item[k].child, level - 1, search, passed, visit)) return false;
    } else {
      ++passed;
      if (!visit(node.item[k].half)) return false;
    }
  }
  return true;
}

// Visits the segments that may come within the tolerance, until `visit(half)` answers false;
// answers whether it never did. `passed` counts on over all segments of the chain up to the one
// visited. A visit may remove the segment that it was called with.
template <class Visit>
bool ov_chain_visit(KN_PoolSet& pools, OvCellChain& chain, const OvChainSearch& search,
                    int32_t& passed, Visit visit) {
  constexpr int32_t kLong = 16;
  const int32_t before = passed;
  OvChainLink* link = chain.newest;
  while (link && link->half) {
    OvHalfSegment* half = link->half;
    link = link->next;
    ++passed;
    if (search.near.meets(ov_segment_box(*half)) && !visit(half)) return false;
  }
  const bool is_long = passed - before > kLong;
  if (link) {
    const OvCrowd& crowd = static_cast<const OvCrowd&>(*link);
    if (!ov_crowd_visit(*crowd.root, crowd.levels, search, passed, visit)) return false;
  }
  if (is_long) ov_chain_gather(pools, chain);
  return true;
}
