// A cover is a tree over the bits of its areas' keys. Its nodes never change: a cover that differs
// in one area has new nodes on the way there and shares all others.

#include "ovproc/base/cover.h"

#include <algorithm>
#include <array>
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

// The halves of a group that spans a node, as far as they lie in the node. Half the group's keys
// have that bit.
using Halves = std::array<Node*, 2>;
Halves halves_of(Node* node, uint32_t bit) {
  if (!node) return {};
  if (node->span > bit) return {node->halves[0], node->halves[1]};
  return node->area & bit ? Halves{nullptr, node} : Halves{node, nullptr};
}

// The highest bit in which keys differ, of those of a node and of two areas; 0 for a single key.
uint32_t highest_difference(const Node* node, OvClassKey first, OvClassKey last) {
  uint32_t differing = first ^ last;
  if (node) differing |= (node->area ^ first) | node->span / 2;
  return std::bit_floor(differing);
}

// A tree in which areas count so much more; the old one stays as it is.
Node* with(KN_PoolSet& pools, Node* node, std::span<const OvCoverChange> changes) {
  if (changes.empty()) return hold(node);
  const OvClassKey area = changes.front().area;
  if (const uint32_t bit = highest_difference(node, area, changes.back().area)) {
    const auto middle = std::ranges::partition_point(
        changes, [bit](const OvCoverChange& change) { return !(change.area & bit); });
    const auto [low, high] = halves_of(node, bit);
    return join(pools, with(pools, low, {changes.begin(), middle}),
                with(pools, high, {middle, changes.end()}));
  }
  int32_t times = node ? node->times : 0;
  for (const OvCoverChange& change : changes) times += change.times;
  if (times == 0) return nullptr;
  return new_node(pools, {area, 1, ov_layer_bit(ov_key_layer(area)), times, 1, {}});
}

// What a tree has in these layers. They lie apart near its root.
Node* within(KN_PoolSet& pools, Node* node, uint32_t layers) {
  if (!node || !(node->layers & layers)) return nullptr;
  if (!(node->layers & ~layers)) return hold(node);
  return join(pools, within(pools, node->halves[0], layers),
              within(pools, node->halves[1], layers));
}

// A tree with the areas of both: one of the two where that has them all.
Node* unite(KN_PoolSet& pools, Node* a, Node* b) {
  if (a == b || !a || !b) return hold(a ? a : b);
  const uint32_t bit = highest_difference(a, b->area, b->area ^ b->span / 2);
  if (!bit) return hold(a);
  const Halves of_a = halves_of(a, bit), of_b = halves_of(b, bit);
  const Halves united{unite(pools, of_a[0], of_b[0]), unite(pools, of_a[1], of_b[1])};
  if (united != of_a && united != of_b) return join(pools, united[0], united[1]);
  for (Node* half : united) release(pools, half);
  return hold(united == of_a ? a : b);
}

// In ascending order, in which lists grow at their end.
void name(KN_PoolSet& pools, const Node& node, OvClassList& list) {
  if (node.span > 1) {
    for (const Node* half : node.halves) name(pools, *half, list);
    return;
  }
  ov_classlist_add(pools, list, node.area, node.times);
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

void OvCover::add(std::span<const OvCoverChange> changes) {
  release(*pools_, std::exchange(root_, with(*pools_, root_, changes)));
}

void OvCover::unite(const OvCover& other, uint32_t layers) {
  Node* const added = within(*pools_, other.root_, layers);
  release(*pools_, std::exchange(root_, ::unite(*pools_, root_, added)));
  release(*pools_, added);
}

void OvCover::find_lone(uint32_t layers, const OvCover& other, uint32_t other_layers,
                        std::vector<OvClassKey>& areas) const {
  areas.clear();
  if (root_) Search{layers, other_layers, areas}.find_lone(root_, other.root_);
}

void OvCover::name(OvClassList& list) const {
  ov_classlist_clear(*pools_, list);
  if (root_) ::name(*pools_, *root_, list);
}
