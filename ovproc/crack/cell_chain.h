#pragma once

// The segments that a crack pass has met in one cell, newest first.
//
// Most cells hold a few segments, linked in a chain. Where many gather, what the chain holds moves
// from time to time to its crowd: a few trees, the newest last. In a tree like lies with like, and
// its nodes know the bundles of what lies below them, so that a search meets little but the
// segments that matter. Of four trees that have grown alike, one is made.
//
// Everything lies in the pool of the cell chains and vanishes with it at the end of the pass.

#include <algorithm>
#include <vector>

#include "ovproc/base/segment_store.h"
#include "ovproc/crack/bundle.h"

inline OvBox ov_segment_box(const OvHalfSegment& first) {
  const OvPoint &from = first.at(), &to = first.partner()->at();
  return {std::min(from.x, to.x), std::max(from.x, to.x), from.y, to.y};
}

// A crowd holds the ends of its segments, so that a search need not fetch the segments themselves.
struct OvCrowdSegment {
  int64_t at[4];  // X and Y of both ends, the lower one first
  OvHalfSegment* half;
  int32_t arrival;  // its number in the crowd

  OvPoint lower() const { return {at[0], at[1]}; }
  OvPoint upper() const { return {at[2], at[3]}; }
};

struct OvCrowdBranch;

// A leaf of a tree, on level 0, or a fork above it: up to 16 segments or branches, in no order.
template <class Item>
struct OvCrowdNode {
  static constexpr int32_t kRoom = 16;

  Item items[kRoom];
  int32_t count;
  OvCrowdNode* next;  // among unused ones

  std::span<Item> all() { return {items, static_cast<std::size_t>(count)}; }
};
using OvCrowdLeaf = OvCrowdNode<OvCrowdSegment>;
using OvCrowdFork = OvCrowdNode<OvCrowdBranch>;

struct OvCrowdBranch {
  OvBundle bundle;
  union {
    OvCrowdLeaf* leaf;  // of a fork on level 1
    OvCrowdFork* fork;  // of a higher one
  };
  int32_t newest;  // of the arrivals below it; no older than any
};

struct OvCrowdTree {
  OvCrowdFork* root;
  int32_t levels;
  int32_t segments;
  int32_t merges;  // that have led to it
};

struct OvChainLink {
  OvChainLink* next;
  OvHalfSegment* half;  // first half; null on the link that holds the crowd, which is the last
};

struct OvCrowd : OvChainLink {
  static constexpr int32_t kMostTrees = 45;  // for more arrivals than a run has segments

  OvCrowdTree tree[kMostTrees];
  int32_t trees;
  int32_t arrivals;
  OvCrowdLeaf* unused_leaves;  // of former trees
  OvCrowdFork* unused_forks;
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

// Finds the segments that may come within a distance of one segment.
class OvChainSearch {
 public:
  void start(const OvPoint& lower, const OvPoint& upper, int64_t within) {
    lower_ = lower;
    upper_ = upper;
    segment_ = ov_bundle_of(lower, upper);
    near_ = segment_.box().grown(within);
    within_ = within;
  }

  // Whether a segment is one of them. Most lie off, or share an end and lead away from it, which
  // shows at once.
  bool may_find(const OvPoint& lower, const OvPoint& upper) const {
    // In a crowd nobody can foresee on which side it lies: one branch is faster than four.
    const bool is_near = (lower.y <= near_.ymax) & (upper.y >= near_.ymin) &
                         ((lower.x >= near_.xmin) | (upper.x >= near_.xmin)) &
                         ((lower.x <= near_.xmax) | (upper.x <= near_.xmax));
    return is_near && !leads_away(lower, upper) &&
           !OvSegmentLine(lower_, upper_, within_).is_clear_of(lower, upper) &&
           !OvSegmentLine(lower, upper, within_).is_clear_of(lower_, upper_) &&
           !ov_bundle_is_clear_of(segment_, ov_bundle_of(lower, upper), within_);
  }

  // Those of a tree one by one, newest first; null after the last.
  void enter(const OvCrowdTree& tree);
  OvHalfSegment* next();

 private:
  struct Way {
    int32_t newest, level;  // on level -1 it has arrived at a segment
    void* to;
    bool operator<(const Way& other) const { return newest < other.newest; }
  };
  void look_into(OvCrowdLeaf& leaf);
  void look_into(OvCrowdFork& fork, int32_t level);
  void add(int32_t newest, int32_t level, void* to);

  // Whether a segment has an end in common with this one, and neither's other end lies near the
  // other one's box.
  bool leads_away(const OvPoint& lower, const OvPoint& upper) const {
    const bool above = lower == upper_, below = upper == lower_;
    if (!above && !below && lower != lower_ && upper != upper_) return false;
    const OvPoint& tip = above || lower == lower_ ? upper : lower;
    const OvPoint& own_tip = below || lower == lower_ ? upper_ : lower_;
    const OvBox box{std::min(lower.x, upper.x), std::max(lower.x, upper.x), lower.y, upper.y};
    return !near_.grown(kBundleRounding).holds(tip) &&
           !box.grown(within_ + kBundleRounding).holds(own_tip);
  }

  OvPoint lower_{}, upper_{};
  OvBundle segment_{};
  OvBox near_{};
  int64_t within_ = 0;
  std::vector<Way> ways_;  // a heap
};

// Visits the segments that the search finds, until `visit(half)` answers false; answers whether it
// never did. `passed` counts on over the segments visited, and in the end over the whole chain. A
// visit may remove the segment that it was called with.
template <class Visit>
bool ov_chain_visit(KN_PoolSet& pools, OvCellChain& chain, OvChainSearch& search, int32_t& passed,
                    Visit visit) {
  constexpr int32_t kLong = 24;
  const int32_t before = passed;
  OvChainLink* link = chain.newest;
  while (link && link->half) {
    OvHalfSegment* half = link->half;
    link = link->next;
    ++passed;
    if (search.may_find(half->at(), half->partner()->at()) && !visit(half)) return false;
  }
  const bool is_long = passed - before > kLong;
  if (link) {
    const OvCrowd& crowd = static_cast<const OvCrowd&>(*link);
    for (int32_t k = crowd.trees - 1; k >= 0; --k) {
      const int32_t end = passed + crowd.tree[k].segments;
      search.enter(crowd.tree[k]);
      while (OvHalfSegment* half = search.next()) {
        ++passed;
        if (!visit(half)) return false;
      }
      passed = end;
    }
  }
  if (is_long) ov_chain_gather(pools, chain);
  return true;
}
