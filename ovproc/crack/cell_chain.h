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

struct OvCrowdNode {
  static constexpr int32_t kRoom = 16;

  OvBundle bundle[kRoom];
  union {
    OvCrowdNode* child;
    OvHalfSegment* half;  // on level 1
  } item[kRoom];
  int32_t segments[kRoom];  // below each item; 0 where it was removed
  int32_t newest[kRoom];    // of their arrivals in the crowd; no older than any
};

struct OvCrowdTree {
  OvCrowdNode* root;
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
  OvCrowdNode* unused;  // nodes of former trees, linked by their first item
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
  bool may_find(const OvBundle& bundle) const {
    return near_.meets(bundle.box()) && !ov_bundle_is_clear_of(segment_, bundle, within_);
  }

  // The same for one segment. Most lie off, or share an end and lead away from it, which shows at
  // once.
  bool may_find(const OvHalfSegment& first) const {
    const OvPoint &lower = first.at(), &upper = first.partner()->at();
    if (lower.y > near_.ymax || upper.y < near_.ymin) return false;
    const auto [left, right] = std::minmax(lower.x, upper.x);
    if (left > near_.xmax || right < near_.xmin) return false;
    return !leads_away(lower, upper, {left, right, lower.y, upper.y}) &&
           !ov_bundle_is_clear_of(segment_, ov_bundle_of(lower, upper), within_);
  }

  // Those of a tree one by one, newest first; null after the last.
  void enter(const OvCrowdTree& tree);
  OvHalfSegment* next();

 private:
  struct Way {
    int32_t newest, level;  // on level 0 it has arrived at a segment
    const OvCrowdNode* node;
    OvHalfSegment* half;
    bool operator<(const Way& other) const { return newest < other.newest; }
  };

  // Whether a segment has an end in common with this one, and neither's other end lies near the
  // other one's box.
  bool leads_away(const OvPoint& lower, const OvPoint& upper, const OvBox& box) const {
    const bool above = lower == upper_, below = upper == lower_;
    if (!above && !below && lower != lower_ && upper != upper_) return false;
    const OvPoint& tip = above || lower == lower_ ? upper : lower;
    const OvPoint& own_tip = below || lower == lower_ ? upper_ : lower_;
    const int64_t gap = within_ + kBundleRounding;
    return !segment_.box().grown(gap).holds(tip) && !box.grown(gap).holds(own_tip);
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
    if (search.may_find(*half) && !visit(half)) return false;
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
