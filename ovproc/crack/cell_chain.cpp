#include "ovproc/crack/cell_chain.h"

#include <new>
#include <ranges>
#include <span>
#include <utility>

namespace {

constexpr int32_t kRoom = OvCrowdNode::kRoom;
constexpr int32_t kAlike = 3;  // trees that the next one of their kind takes in

template <class Record>
Record* make(KN_PoolSet& pools) {
  return new (KN_RecordPool_Alloc_Fresh(pools[OV_POOL_CELL_CHAIN], sizeof(Record))) Record{};
}

struct Arrival {
  Arrival(OvHalfSegment* first, int32_t arrival)
      : at{first->at().x, first->at().y, first->partner()->at().x, first->partner()->at().y},
        half(first),
        number(arrival) {}

  int64_t at[4];  // both ends
  OvHalfSegment* half;
  int32_t number;  // in the crowd
};
using Arrivals = std::span<Arrival>;

// Takes an item's bundle and counts from the node below it.
void summarise(OvCrowdNode& node, int32_t k) {
  const OvCrowdNode& child = *node.item[k].child;
  OvBundle parts[kRoom];
  std::size_t count = 0;
  node.segments[k] = node.newest[k] = 0;
  for (int32_t i = 0; i < kRoom; ++i) {
    if (child.segments[i] == 0) continue;
    parts[count++] = child.bundle[i];
    node.segments[k] += child.segments[i];
    node.newest[k] = std::max(node.newest[k], child.newest[i]);
  }
  if (count > 0) node.bundle[k] = ov_bundle_around({parts, count});
}

// Sorts by the coordinate in which the segments differ most, as far as to part the first `count`
// from the others.
void part(Arrivals all, std::size_t count) {
  Arrival low = all[0], high = all[0];
  for (const Arrival& arrival : all) {
    for (int32_t k = 0; k < 4; ++k) {
      low.at[k] = std::min(low.at[k], arrival.at[k]);
      high.at[k] = std::max(high.at[k], arrival.at[k]);
    }
  }
  int32_t widest = 0;
  for (int32_t k = 1; k < 4; ++k)
    if (high.at[k] - low.at[k] > high.at[widest] - low.at[widest]) widest = k;
  std::nth_element(
      all.begin(), all.begin() + static_cast<std::ptrdiff_t>(count), all.end(),
      [widest](const Arrival& a, const Arrival& b) { return a.at[widest] < b.at[widest]; });
}

class TreeBuilder {
 public:
  TreeBuilder(KN_PoolSet& pools, OvCrowd& crowd) : pools_(pools), crowd_(crowd) {}

  OvCrowdTree build(Arrivals all, int32_t merges) {
    int32_t levels = 1;
    while (room(levels) < std::ssize(all)) ++levels;
    return {new_node(all, levels), levels, static_cast<int32_t>(all.size()), merges};
  }

  // Gives up a tree for its segments.
  void dissolve(const OvCrowdTree& tree, std::vector<Arrival>& all) {
    dissolve(tree.root, tree.levels, all);
  }

 private:
  static int64_t room(int32_t levels) { return int64_t{1} << (4 * levels); }
  static_assert(kRoom == 1 << 4);

  void dissolve(OvCrowdNode* node, int32_t level, std::vector<Arrival>& all) {
    for (int32_t k = 0; k < kRoom; ++k) {
      if (level > 1) {
        if (node->item[k].child) dissolve(node->item[k].child, level - 1, all);
      } else if (node->segments[k] > 0) {
        all.push_back({node->item[k].half, node->newest[k]});
      }
    }
    node->item[0].child = std::exchange(crowd_.unused, node);
  }

  OvCrowdNode* new_node(Arrivals all, int32_t level) {
    OvCrowdNode* node = crowd_.unused;
    if (node) {
      crowd_.unused = node->item[0].child;
      *node = {};
    } else {
      node = make<OvCrowdNode>(pools_);
    }
    fill(*node, level, 0, all);
    return node;
  }

  // Spreads segments over a node's items from the k-th on, like beside like.
  void fill(OvCrowdNode& node, int32_t level, int32_t k, Arrivals all) {
    const int64_t in_item = room(level - 1), items = (std::ssize(all) + in_item - 1) / in_item;
    if (items > 1) {
      const auto half = static_cast<std::size_t>(items / 2 * in_item);
      part(all, half);
      fill(node, level, k, all.first(half));
      fill(node, level, k + static_cast<int32_t>(items / 2), all.subspan(half));
    } else if (level > 1) {
      node.item[k].child = new_node(all, level - 1);
      summarise(node, k);
    } else {
      node.item[k].half = all[0].half;
      const auto& [x1, y1, x2, y2] = all[0].at;
      node.bundle[k] = ov_bundle_of({x1, y1}, {x2, y2});
      node.segments[k] = 1;
      node.newest[k] = all[0].number;
    }
  }

  KN_PoolSet& pools_;
  OvCrowd& crowd_;
};

// Whether the segment may be one of a bundle.
bool may_hold(const OvBundle& bundle, const OvBundle& segment) {
  return std::ranges::all_of(segment.ends, [&](const OvBox& end) {
    return bundle.ends[0].meets(end) || bundle.ends[1].meets(end);
  });
}

bool remove(OvCrowdNode& node, int32_t level, const OvHalfSegment* half, const OvBundle& segment) {
  for (int32_t k = 0; k < kRoom; ++k) {
    if (node.segments[k] == 0 || !may_hold(node.bundle[k], segment)) continue;
    if (level > 1) {
      if (!remove(*node.item[k].child, level - 1, half, segment)) continue;
      summarise(node, k);
      return true;
    }
    if (node.item[k].half != half) continue;
    node.segments[k] = 0;
    return true;
  }
  return false;
}

void remove(OvCrowd& crowd, const OvHalfSegment* half) {
  const OvBundle segment = ov_bundle_of(half->at(), half->partner()->at());
  for (OvCrowdTree& tree : std::span(crowd.tree, static_cast<std::size_t>(crowd.trees))) {
    if (!remove(*tree.root, tree.levels, half, segment)) continue;
    --tree.segments;
    return;
  }
}

}  // namespace

void OvChainSearch::enter(const OvCrowdTree& tree) {
  ways_.assign(1, {0, tree.levels, tree.root, nullptr});
}

OvHalfSegment* OvChainSearch::next() {
  while (!ways_.empty()) {
    std::pop_heap(ways_.begin(), ways_.end());
    const Way way = ways_.back();
    ways_.pop_back();
    if (way.level == 0) return way.half;
    const OvCrowdNode& node = *way.node;
    for (int32_t k = 0; k < kRoom; ++k) {
      if (node.segments[k] == 0 || !may_find(node.bundle[k])) continue;
      if (way.level > 1) {
        ways_.push_back({node.newest[k], way.level - 1, node.item[k].child, nullptr});
      } else {
        ways_.push_back({node.newest[k], 0, nullptr, node.item[k].half});
      }
      std::push_heap(ways_.begin(), ways_.end());
    }
  }
  return nullptr;
}

void ov_chain_start_pool(KN_PoolSet& pools) {
  pools[OV_POOL_CELL_CHAIN].record_size = sizeof(OvChainLink);
}

void ov_chain_add(KN_PoolSet& pools, OvCellChain& chain, OvHalfSegment* half) {
  chain.newest =
      new (ov_take<OvChainLink>(pools, OV_POOL_CELL_CHAIN)) OvChainLink{chain.newest, half};
}

void ov_chain_remove(KN_PoolSet& pools, OvCellChain& chain, const OvHalfSegment* half) {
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
  std::vector<Arrival> all;
  OvChainLink* link = chain.newest;
  while (link && link->half) {
    all.push_back({link->half, 0});
    OvChainLink* next = link->next;
    ov_give_back(pools, OV_POOL_CELL_CHAIN, link);
    link = next;
  }
  if (all.empty()) return;
  if (!link) link = make<OvCrowd>(pools);
  chain.newest = link;
  OvCrowd& crowd = static_cast<OvCrowd&>(*link);
  for (Arrival& arrival : all | std::views::reverse) arrival.number = ++crowd.arrivals;

  TreeBuilder builder(pools, crowd);
  int32_t merges = 0;
  for (; crowd.trees >= kAlike && crowd.tree[crowd.trees - kAlike].merges == merges; ++merges) {
    for (int32_t k = 0; k < kAlike; ++k) builder.dissolve(crowd.tree[--crowd.trees], all);
  }
  crowd.tree[crowd.trees++] = builder.build(all, merges);
}
