#include "ovproc/crack/cell_chain.h"

#include <new>
#include <utility>
#include <vector>

namespace {

constexpr int32_t kRoom = OvCrowdNode::kRoom;

template <class Record>
Record* make(KN_PoolSet& pools) {
  return new (KN_RecordPool_Alloc_Fresh(pools[OV_POOL_CELL_CHAIN], sizeof(Record))) Record{};
}

bool contains(const OvBox& outer, const OvBox& inner) {
  return outer.united(inner) == outer;
}

// Takes an item's bundle and count from the node below it.
void summarise(OvCrowdNode& node, int32_t k) {
  const OvCrowdNode& child = *node.item[k].child;
  OvBundle parts[kRoom];
  std::size_t count = 0;
  node.segments[k] = 0;
  for (int32_t i = 0; i < kRoom; ++i) {
    if (child.segments[i] > 0) parts[count++] = child.bundle[i];
    node.segments[k] += child.segments[i];
  }
  if (count > 0) node.bundle[k] = ov_bundle_around({parts, count});
}

int64_t capacity(int32_t levels) {
  return int64_t{1} << (4 * levels);
}
static_assert(kRoom == 1 << 4);

// Fills the room below a node from its `place` on, with halves from the end of the list.
void fill(KN_PoolSet& pools, OvCrowdNode& node, int32_t level, int64_t place,
          std::vector<OvHalfSegment*>& halves) {
  const int64_t in_item = capacity(level - 1);
  for (auto k = static_cast<int32_t>(place / in_item); k < kRoom && !halves.empty(); ++k) {
    if (level > 1) {
      if (!node.item[k].child) node.item[k].child = make<OvCrowdNode>(pools);
      fill(pools, *node.item[k].child, level - 1, std::exchange(place, 0) % in_item, halves);
      summarise(node, k);
    } else {
      OvHalfSegment* half = node.item[k].half = halves.back();
      halves.pop_back();
      node.bundle[k] = ov_bundle_of(half->at(), half->partner->at());
      node.segments[k] = 1;
    }
  }
}

// The halves come newest first.
void append(KN_PoolSet& pools, OvCrowd& crowd, std::vector<OvHalfSegment*>& halves) {
  const int32_t place = crowd.arrivals;
  crowd.arrivals += static_cast<int32_t>(halves.size());
  while (crowd.arrivals > capacity(crowd.levels)) {
    OvCrowdNode* root = make<OvCrowdNode>(pools);
    root->item[0].child = crowd.root;
    summarise(*root, 0);
    crowd.root = root;
    ++crowd.levels;
  }
  fill(pools, *crowd.root, crowd.levels, place, halves);
}

bool remove(OvCrowdNode& node, int32_t level, const OvHalfSegment* half, const OvBox& box) {
  for (int32_t k = kRoom - 1; k >= 0; --k) {
    if (node.segments[k] == 0 || !contains(node.bundle[k].box(), box)) continue;
    if (level > 1) {
      if (!remove(*node.item[k].child, level - 1, half, box)) continue;
      summarise(node, k);
      return true;
    }
    if (node.item[k].half != half) continue;
    node.segments[k] = 0;
    return true;
  }
  return false;
}

}  // namespace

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
    OvCrowd& crowd = static_cast<OvCrowd&>(*link);
    remove(*crowd.root, crowd.levels, half, ov_segment_box(*half));
  }
}

void ov_chain_gather(KN_PoolSet& pools, OvCellChain& chain) {
  std::vector<OvHalfSegment*> halves;
  OvChainLink* link = chain.newest;
  while (link && link->half) {
    halves.push_back(link->half);
    OvChainLink* next = link->next;
    ov_give_back(pools, OV_POOL_CELL_CHAIN, link);
    link = next;
  }
  if (!link) {
    OvCrowd* crowd = make<OvCrowd>(pools);
    crowd->root = make<OvCrowdNode>(pools);
    crowd->levels = 1;
    link = crowd;
  }
  chain.newest = link;
  append(pools, static_cast<OvCrowd&>(*link), halves);
}
