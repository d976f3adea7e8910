#include "ovproc/crack/cell_chain.h"

#include <new>
#include <vector>

namespace {

constexpr int32_t kRoom = OvCrowdNode::kRoom;

template <class Record>
Record* make(KN_PoolSet& pools) {
  return new (KN_RecordPool_Alloc_Fresh(pools[OV_POOL_CELL_CHAIN], sizeof(Record))) Record{};
}

OvBox united(const OvBox& a, const OvBox& b) {
  return {std::min(a.xmin, b.xmin), std::max(a.xmax, b.xmax), std::min(a.ymin, b.ymin),
          std::max(a.ymax, b.ymax)};
}

bool contains(const OvBox& outer, const OvBox& inner) {
  return united(outer, inner) == outer;
}

void add_to_item(OvCrowdNode& node, int32_t k, const OvBox& box, int32_t segments) {
  node.box[k] = node.segments[k] == 0 ? box : united(node.box[k], box);
  node.segments[k] += segments;
}

// Takes an item's box and count from the node below it.
void summarise(OvCrowdNode& node, int32_t k) {
  const OvCrowdNode& child = *node.item[k].child;
  node.segments[k] = 0;
  for (int32_t i = 0; i < kRoom; ++i) {
    if (child.segments[i] > 0) add_to_item(node, k, child.box[i], child.segments[i]);
  }
}

int64_t capacity(int32_t levels) {
  return int64_t{1} << (4 * levels);
}
static_assert(kRoom == 1 << 4);

void append(KN_PoolSet& pools, OvCrowd& crowd, OvHalfSegment* half) {
  if (crowd.arrivals == capacity(crowd.levels)) {
    OvCrowdNode* root = make<OvCrowdNode>(pools);
    root->item[0].child = crowd.root;
    summarise(*root, 0);
    crowd.root = root;
    ++crowd.levels;
  }
  const OvBox box = ov_segment_box(*half);
  OvCrowdNode* node = crowd.root;
  for (int32_t level = crowd.levels; level > 1; --level) {
    const int32_t k = static_cast<int32_t>(crowd.arrivals / capacity(level - 1)) % kRoom;
    if (!node->item[k].child) node->item[k].child = make<OvCrowdNode>(pools);
    add_to_item(*node, k, box, 1);
    node = node->item[k].child;
  }
  const int32_t k = crowd.arrivals % kRoom;
  add_to_item(*node, k, box, 1);
  node->item[k].half = half;
  ++crowd.arrivals;
}

bool remove(OvCrowdNode& node, int32_t level, const OvHalfSegment* half, const OvBox& box) {
  for (int32_t k = kRoom - 1; k >= 0; --k) {
    if (node.segments[k] == 0 || !contains(node.box[k], box)) continue;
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
  for (auto half = halves.rbegin(); half != halves.rend(); ++half) {
    append(pools, static_cast<OvCrowd&>(*link), *half);
  }
}
