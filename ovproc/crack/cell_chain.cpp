/*
 * Keeps a chain of segments that can be searched without looking at each one. New segments go in
 * front as single links; gathering moves these into a crowd, the chain's last link, which has no
 * half and holds several trees. Leaves hold segments, and each branch has a bundle around what
 * lies below it and the newest arrival there. A search goes down one tree with a heap of open ways
 * and leaves out branches found to be clear of its segment. Removal looks through the links first,
 * then the trees, and renews the bundles on its way back.
 */
#include "ovproc/crack/cell_chain.h"

#include <new>
#include <ranges>
#include <span>
#include <utility>

namespace {

constexpr int32_t kRoom = OvCrowdLeaf::kRoom;
constexpr int32_t kAlike = 3;  // trees that the next one of their kind takes in

template <class Record>
Record* make(KN_PoolSet& pools) {
  return new (KN_RecordPool_Alloc_Fresh(pools[OV_POOL_CELL_CHAIN], sizeof(Record))) Record{};
}

using Segments = std::span<OvCrowdSegment>;

// Takes a branch's bundle and newest arrival from what lies below it.
void summarise(OvCrowdBranch& branch, int32_t level) {
  // Needs at least one part, as ov_bundle_around takes the longest of them. At level 1 the branch
  // leads to a leaf, above that to a fork.
  OvBundle parts[kRoom];
  std::size_t count = 0;
  branch.newest = 0;
  const auto add = [&](const OvBundle& bundle, int32_t newest) {
    parts[count++] = bundle;
    branch.newest = std::max(branch.newest, newest);
  };
  if (level > 1) {
    for (const OvCrowdBranch& below : branch.fork->all()) add(below.bundle, below.newest);
  } else {
    for (const OvCrowdSegment& segment : branch.leaf->all())
      add(ov_bundle_of(segment.lower(), segment.upper()), segment.arrival);
  }
  branch.bundle = ov_bundle_around({parts, count});
}

// Sorts by the coordinate in which the segments differ most, as far as to part the first `count`
// from the others.
void part(Segments all, std::size_t count) {
  OvCrowdSegment low = all[0], high = all[0];
  for (const OvCrowdSegment& segment : all) {
    for (int32_t k = 0; k < 4; ++k) {
      low.at[k] = std::min(low.at[k], segment.at[k]);
      high.at[k] = std::max(high.at[k], segment.at[k]);
    }
  }
  int32_t widest = 0;
  for (int32_t k = 1; k < 4; ++k)
    if (high.at[k] - low.at[k] > high.at[widest] - low.at[widest]) widest = k;
  std::nth_element(all.begin(), all.begin() + static_cast<std::ptrdiff_t>(count), all.end(),
                   [widest](const OvCrowdSegment& a, const OvCrowdSegment& b) {
                     return a.at[widest] < b.at[widest];
                   });
}

class TreeBuilder {
 public:
  TreeBuilder(KN_PoolSet& pools, OvCrowd& crowd) : pools_(pools), crowd_(crowd) {}

  OvCrowdTree build(Segments all, int32_t merges) {
    // A leaf takes 16 segments, one level 256 and two 4096, so 300 segments get two levels.
    int32_t levels = 1;
    while (room(levels) < std::ssize(all)) ++levels;
    return {new_fork(all, levels), levels, static_cast<int32_t>(all.size()), merges};
  }

  // Gives up a tree for its segments.
  void dissolve(const OvCrowdTree& tree, std::vector<OvCrowdSegment>& all) {
    dissolve(tree.root, tree.levels, all);
  }

 private:
  static int64_t room(int32_t levels) { return int64_t{kRoom} << (4 * levels); }
  static_assert(kRoom == 1 << 4);

  void dissolve(OvCrowdFork* fork, int32_t level, std::vector<OvCrowdSegment>& all) {
    for (const OvCrowdBranch& branch : fork->all()) {
      if (level > 1) {
        dissolve(branch.fork, level - 1, all);
      } else {
        std::ranges::copy(branch.leaf->all(), std::back_inserter(all));
        branch.leaf->next = std::exchange(crowd_.unused_leaves, branch.leaf);
      }
    }
    fork->next = std::exchange(crowd_.unused_forks, fork);
  }

  template <class Node>
  Node* take(Node*& unused) {
    // A node used before still has its old items; with the count at 0 they are overwritten as the
    // node fills.
    if (!unused) return make<Node>(pools_);
    Node* node = std::exchange(unused, unused->next);
    node->count = 0;
    return node;
  }

  OvCrowdLeaf* new_leaf(Segments all) {
    OvCrowdLeaf* leaf = take(crowd_.unused_leaves);
    std::ranges::copy(all, leaf->items);
    leaf->count = static_cast<int32_t>(all.size());
    return leaf;
  }
  OvCrowdFork* new_fork(Segments all, int32_t level) {
    OvCrowdFork* fork = take(crowd_.unused_forks);
    fill(*fork, level, all);
    return fork;
  }

  // Spreads segments over branches, like beside like.
  void fill(OvCrowdFork& fork, int32_t level, Segments all) {
    // Each cut falls on a multiple of what a branch holds, so that no more branches arise than
    // needed. At level 1, 40 segments need 3 branches: the cut at 16 leaves 24, which are cut into
    // 16 and 8.
    const int64_t below = room(level - 1), branches = (std::ssize(all) + below - 1) / below;
    if (branches > 1) {
      const auto half = static_cast<std::size_t>(branches / 2 * below);
      part(all, half);
      fill(fork, level, all.first(half));
      fill(fork, level, all.subspan(half));
      return;
    }
    OvCrowdBranch& branch = fork.items[fork.count++];
    if (level > 1) {
      branch.fork = new_fork(all, level - 1);
    } else {
      branch.leaf = new_leaf(all);
    }
    summarise(branch, level);
  }

  KN_PoolSet& pools_;
  OvCrowd& crowd_;
};

// Whether the segment may be one of a bundle.
bool may_hold(const OvBundle& bundle, const OvBundle& segment) {
  // Both ends may lie in the same box, and a segment from elsewhere can pass too, so a removal may
  // have to try several branches.
  return std::ranges::all_of(segment.ends, [&](const OvBox& end) {
    return bundle.ends[0].meets(end) || bundle.ends[1].meets(end);
  });
}

bool remove(OvCrowdLeaf& leaf, const OvHalfSegment* half) {
  for (OvCrowdSegment& segment : leaf.all()) {
    if (segment.half != half) continue;
    segment = leaf.items[--leaf.count];
    return true;
  }
  return false;
}

bool remove(OvCrowdFork& fork, int32_t level, const OvHalfSegment* half, const OvBundle& segment) {
  for (OvCrowdBranch& branch : fork.all()) {
    if (!may_hold(branch.bundle, segment)) continue;
    const bool found =
        level > 1 ? remove(*branch.fork, level - 1, half, segment) : remove(*branch.leaf, half);
    if (!found) continue;
    // A branch left empty has to go, since summarise cannot do without parts. Otherwise the bundle
    // is made anew, and so are those above as the calls return.
    if ((level > 1 ? branch.fork->count : branch.leaf->count) > 0) {
      summarise(branch, level);
    } else {
      branch = fork.items[--fork.count];
    }
    return true;
  }
  return false;
}

void remove(OvCrowd& crowd, const OvHalfSegment* half) {
  // The ends must still be those the segment was gathered with, or the bundles may lead past it. A
  // tree that becomes empty keeps its place.
  const OvBundle segment = ov_bundle_of(half->at(), half->partner()->at());
  for (OvCrowdTree& tree : std::span(crowd.tree, static_cast<std::size_t>(crowd.trees))) {
    if (!remove(*tree.root, tree.levels, half, segment)) continue;
    --tree.segments;
    return;
  }
}

// Whether a bundle is so wide at both ends that hardly a segment in its box passes beside it.
bool is_wide(const OvBundle& bundle, const OvBox& box) {
  constexpr int64_t kMostSlender = 6;  // times as long as wide
  const auto span = [](const OvBox& b) { return b.xmax - b.xmin + b.ymax - b.ymin; };
  // A box of 60 by 60 spans 120, so both ends must span more than 20. Such a bundle is searched
  // without the closer test, which can cost time but loses no segment.
  return std::min(span(bundle.ends[0]), span(bundle.ends[1])) > span(box) / kMostSlender;
}

}  // namespace

void OvChainSearch::enter(const OvCrowdTree& tree) {
  ways_.assign(1, {0, tree.levels, tree.root});
}

OvHalfSegment* OvChainSearch::next() {
  while (!ways_.empty()) {
    std::pop_heap(ways_.begin(), ways_.end());
    // A copy, as the calls below can make the vector move its items. Level -1 stands for a
    // segment, 0 for a leaf and more for a fork.
    const Way way = ways_.back();
    ways_.pop_back();
    if (way.level < 0) return static_cast<OvHalfSegment*>(way.to);
    if (way.level > 0) {
      look_into(*static_cast<OvCrowdFork*>(way.to), way.level);
    } else {
      look_into(*static_cast<OvCrowdLeaf*>(way.to));
    }
  }
  return nullptr;
}

void OvChainSearch::add(int32_t newest, int32_t level, void* to) {
  ways_.push_back({newest, level, to});
  std::push_heap(ways_.begin(), ways_.end());
}

void OvChainSearch::look_into(OvCrowdLeaf& leaf) {
  for (const OvCrowdSegment& segment : leaf.all())
    if (may_find(segment.lower(), segment.upper())) add(segment.arrival, -1, segment.half);
}

void OvChainSearch::look_into(OvCrowdFork& fork, int32_t level) {
  for (const OvCrowdBranch& branch : fork.all()) {
    const OvBox box = branch.bundle.box();
    if (!near_.meets(box)) continue;
    if (is_wide(branch.bundle, box) || !ov_bundle_is_clear_of(segment_, branch.bundle, within_))
      add(branch.newest, level - 1, level > 1 ? static_cast<void*>(branch.fork) : branch.leaf);
  }
}

void ov_chain_start_pool(KN_PoolSet& pools) {
  pools[OV_POOL_CELL_CHAIN].record_size = sizeof(OvChainLink);
}

void ov_chain_add(KN_PoolSet& pools, OvCellChain& chain, OvHalfSegment* half) {
  chain.newest =
      new (ov_take<OvChainLink>(pools, OV_POOL_CELL_CHAIN)) OvChainLink{chain.newest, half};
}

void ov_chain_remove(KN_PoolSet& pools, OvCellChain& chain, const OvHalfSegment* half) {
  // Stops at the segment, at the crowd or at the end. Pointing at the link that is to change
  // spares a case for the first one.
  OvChainLink** at = &chain.newest;
  while (*at && (*at)->half && (*at)->half != half) at = &(*at)->next;
  OvChainLink* link = *at;
  if (!link) return;
  if (link->half) {
    *at = link->next;
    ov_give_back(pools, OV_POOL_CELL_CHAIN, link);
  } else {
    remove(static_cast<OvCrowd&>(*link), half);
  }
}

void ov_chain_gather(KN_PoolSet& pools, OvCellChain& chain) {
  std::vector<OvCrowdSegment> all;
  OvChainLink* link = chain.newest;
  while (link && link->half) {
    const OvPoint &lower = link->half->at(), &upper = link->half->partner()->at();
    all.push_back({{lower.x, lower.y, upper.x, upper.y}, link->half, 0});
    OvChainLink* next = link->next;
    ov_give_back(pools, OV_POOL_CELL_CHAIN, link);
    link = next;
  }
  if (all.empty()) return;
  if (!link) link = make<OvCrowd>(pools);
  chain.newest = link;
  OvCrowd& crowd = static_cast<OvCrowd&>(*link);
  // Links run from newest to oldest, so they are numbered backwards: after 7 arrivals, links C, B,
  // A with A the oldest get 10, 9, 8. This has to precede the merging below, which adds segments
  // that keep their old numbers.
  for (OvCrowdSegment& segment : all | std::views::reverse) segment.arrival = ++crowd.arrivals;

  TreeBuilder builder(pools, crowd);
  int32_t merges = 0;
  // Trees stand with falling merges, so the third from the end tells about all three. The first
  // three gathers leave three trees with 0 merges; the fourth takes them in and leaves a single
  // tree with 1.
  for (; crowd.trees >= kAlike && crowd.tree[crowd.trees - kAlike].merges == merges; ++merges) {
    for (int32_t k = 0; k < kAlike; ++k) builder.dissolve(crowd.tree[--crowd.trees], all);
  }
  crowd.tree[crowd.trees++] = builder.build(all, merges);
}
