// A cover is a tree over the bits of its areas' keys. Its nodes never change: a cover that differs
// in one area has new nodes on the way there and shares all others.

#include "ovproc/base/cover.h"

#include <bit>
#include <utility>

#include "ovproc/base/param_block.h"
#include "ovproc/base/pools.h"

namespace {

using Node = OvCoverNode;

Node* hold(Node* node) {
  if (node) ++node->users;
  return node;
}

void release(KN_PoolSet& pools, Node* node) {
  if (!node || --node->users > 0) return;
  for (Node* half : node->halves) release(pools, half);
  ov_give_back(pools, OV_POOL_COVER, node);
}

Node* new_node(KN_PoolSet& pools, const Node& node) {
  return new (ov_take<Node>(pools, OV_POOL_COVER)) Node(node);
}

bool spans(const Node& node, OvClassKey area) {
  return static_cast<uint32_t>(node.area ^ area) < node.span;
}

Node* half_of(const Node& group, OvClassKey area) {
  return group.halves[(area & group.span >> 1) != 0];
}

// Takes over both nodes.
Node* join(KN_PoolSet& pools, Node* a, Node* b) {
  if (!a || !b) return a ? a : b;
  if (a->area > b->area) std::swap(a, b);
  return new_node(pools, {.area = a->area,
                          .span = 2 * std::bit_floor(static_cast<uint32_t>(a->area ^ b->area)),
                          .layers = a->layers | b->layers,
                          .times = 0,
                          .users = 1,
                          .halves = {a, b}});
}

// A tree in which an area counts that much more; the old one stays as it is.
Node* with(KN_PoolSet& pools, Node* node, OvClassKey area, int32_t times) {
  if (node && !spans(*node, area))
    return join(pools, hold(node), with(pools, nullptr, area, times));
  if (node && node->span > 1) {
    Node* half = half_of(*node, area);
    Node* other = node->halves[half == node->halves[0]];
    return join(pools, with(pools, half, area, times), hold(other));
  }
  if (node) times += node->times;
  if (times == 0) return nullptr;
  const uint32_t layer = ov_layer_bit(ov_key_layer(area));
  return new_node(pools, {area, 1, layer, times, 1, {}});
}

// Passes over what both covers share.
struct Search {
  uint32_t layers, other_layers;
  std::vector<OvClassKey>& areas;

  void find_lone(const Node* node, const Node* other) {
    if (!(node->layers & layers)) return;
    while (other && other->span > node->span)
      other = spans(*other, node->area) ? half_of(*other, node->area) : nullptr;
    if (other && !spans(*node, other->area)) other = nullptr;
    if (node == other && !(node->layers & layers & ~other_layers)) return;
    if (node->span > 1) {
      for (const Node* half : node->halves) find_lone(half, other);
    } else if (!other || !(other->layers & other_layers)) {
      areas.push_back(node->area);
    }
  }
};

}  // namespace

OvCover::OvCover(const OvCover& other) : pools_(other.pools_), root_(hold(other.root_)) {}

OvCover& OvCover::operator=(const OvCover& other) {
  hold(other.root_);
  release(*pools_, std::exchange(root_, other.root_));
  return *this;
}

OvCover::~OvCover() {
  release(*pools_, root_);
}

void OvCover::add(OvClassKey area, int32_t times) {
  release(*pools_, std::exchange(root_, with(*pools_, root_, area, times)));
}

void OvCover::find_lone(uint32_t layers, const OvCover& other, uint32_t other_layers,
                        std::vector<OvClassKey>& areas) const {
  areas.clear();
  if (root_) Search{layers, other_layers, areas}.find_lone(root_, other.root_);
}
