/*
 * Keeps the tree in order as halves come and go. An insertion into a full node splits it and hangs
 * the new node into the parent, which may split in turn, up to a new root. A removal takes a node
 * away only when it has run empty; sparse nodes are not joined. A half knows its leaf exactly but
 * its slot only roughly: entries that shift within a leaf are not told, and ov_index_search_leaf
 * finds them from the old slot.
 */
#include "ovproc/base/store_index.h"

#include <algorithm>
#include <iterator>

namespace {

using Item = OvStoreNode::Item;

OvStoreNode* new_node(KN_PoolSet& pools, bool leaf) {
  OvStoreNode* node = ov_take<OvStoreNode>(pools, OV_POOL_BONES);
  node->parent = node->previous = node->next = nullptr;
  node->count = 0;
  node->leaf = leaf;
  node->newest = 0;
  std::fill(std::begin(node->keys), std::end(node->keys), kNoStoreKey);
  return node;
}

// The walk has no bound, so the child must hang in its parent.
int32_t slot_of(const OvStoreNode* child) {
  const Item* items = child->parent->items;
  int32_t slot = 0;
  while (items[slot].child != child) ++slot;
  return slot;
}

// The first child takes all that comes before the second: its key is the smallest of all.
void open_first_bound(OvStoreNode* node) {
  if (!node->leaf) node->keys[0] = 0;
}

void adopt(OvStoreNode* node, int32_t slot) {
  const Item& item = node->items[slot];
  if (node->leaf) {
    item.half->leaf = node;
    item.half->slot = static_cast<uint8_t>(slot);
  } else {
    item.child->parent = node;
  }
}

void insert(KN_PoolSet& pools, OvStore& store, OvStoreNode* node, int32_t slot, OvStoreKey key,
            Item item);

// Hangs a new node behind its left neighbour.
void insert_beside(KN_PoolSet& pools, OvStore& store, OvStoreNode* left, OvStoreKey key,
                   OvStoreNode* right) {
  if (!left->parent) {
    OvStoreNode* root = new_node(pools, false);
    root->items[0].child = left;
    root->count = 1;
    open_first_bound(root);
    left->parent = root;
    store.root = root;
    ++store.levels;
  }
  insert(pools, store, left->parent, slot_of(left) + 1, key, {.child = right});
}

// Moves what lies from `cut` on into a new node, whose lower bound is `key`.
OvStoreNode* split(KN_PoolSet& pools, OvStore& store, OvStoreNode* node, int32_t cut,
                   OvStoreKey key) {
  OvStoreNode* right = new_node(pools, node->leaf);
  std::copy(node->keys + cut, node->keys + node->count, right->keys);
  std::copy(node->items + cut, node->items + node->count, right->items);
  std::copy(node->tags + cut, node->tags + node->count, right->tags);
  std::fill(node->keys + cut, node->keys + node->count, kNoStoreKey);
  right->count = node->count - cut;
  node->count = cut;
  open_first_bound(right);
  // The halves that moved must learn their new leaf, as the search for a slot does not go beyond
  // the leaf.
  for (int32_t k = 0; k < right->count; ++k) adopt(right, k);
  if (node->leaf) {
    right->previous = node;
    right->next = node->next;
    node->next = right;
    if (right->next) right->next->previous = right;
    ++store.leaves;
  }
  insert_beside(pools, store, node, key, right);
  return right;
}

// Where to part a full node for a new entry. What comes in ascending order fills its nodes, also
// between others, as rings do that stand in a row.
int32_t cut_for(const OvStoreNode* node, int32_t slot) {
  // An entry behind the last one leaves the node full and gets a new node to itself. With newest 9
  // and slot 10 the cut is 10: the entry ends the left node, which has room for those that follow.
  // With newest 20 and slot 5 the cut is 16.
  if (slot == kStoreNodeRoom) return slot;
  const int32_t step = slot - node->newest;
  const bool ascends = step >= 0 && step <= 2;
  // The cap at 31 leaves the right node at least one entry and keeps keys[cut] within the array.
  return ascends ? std::min(slot + (step == 0), kStoreNodeRoom - 1) : kStoreNodeRoom / 2;
}

void insert(KN_PoolSet& pools, OvStore& store, OvStoreNode* node, int32_t slot, OvStoreKey key,
            Item item) {
  if (node->count == kStoreNodeRoom) {
    const bool appends = slot == kStoreNodeRoom;
    const int32_t cut = cut_for(node, slot);
    OvStoreNode* right = split(pools, store, node, cut, appends ? key : node->keys[cut]);
    // A slot equal to the cut still belongs at the end of the left node. An append moves over all
    // the same, since its right node is empty so far.
    if (appends || slot > cut) {
      node = right;
      slot -= cut;
    }
  }
  std::copy_backward(node->keys + slot, node->keys + node->count, node->keys + node->count + 1);
  std::copy_backward(node->items + slot, node->items + node->count, node->items + node->count + 1);
  std::copy_backward(node->tags + slot, node->tags + node->count, node->tags + node->count + 1);
  node->keys[slot] = key;
  node->items[slot] = item;
  node->newest = static_cast<uint8_t>(slot);
  ++node->count;
  open_first_bound(node);
  adopt(node, slot);
}

void remove(KN_PoolSet& pools, OvStore& store, OvStoreNode* node, int32_t slot) {
  std::copy(node->keys + slot + 1, node->keys + node->count, node->keys + slot);
  std::copy(node->items + slot + 1, node->items + node->count, node->items + slot);
  std::copy(node->tags + slot + 1, node->tags + node->count, node->tags + slot);
  node->keys[--node->count] = kNoStoreKey;
  // If the first child went, the next one inherits the bound 0.
  if (node->count > 0) return open_first_bound(node);
  if (node->leaf) {
    if (node->previous) node->previous->next = node->next;
    if (node->next) node->next->previous = node->previous;
    --store.leaves;
  }
  // This reads the node's parent, so the node goes back to its pool only afterwards. The root must
  // not run empty, as it has no parent to be removed from.
  remove(pools, store, node->parent, slot_of(node));
  ov_give_back(pools, OV_POOL_BONES, node);
}

}  // namespace

// The loop ends only by finding the half, which must therefore be in its leaf. A half with old
// slot 7 that lost two neighbours before it is found at 5, in the third round.
OvStorePlace ov_index_search_leaf(const OvHalfSegment* half) {
  OvStoreNode* leaf = half->leaf;
  int32_t up = std::min<int32_t>(half->slot, leaf->count - 1), down = up;
  for (;; ++up, --down) {
    if (up < leaf->count && leaf->items[up].half == half) return {leaf, up};
    if (down >= 0 && leaf->items[down].half == half) return {leaf, down};
  }
}

OvHalfSegment* ov_index_neighbour(const OvHalfSegment* half) {
  const auto [leaf, slot] = ov_index_place(half);
  for (const int32_t beside : {slot - 1, slot + 1})
    if (beside >= 0 && beside < leaf->count && leaf->keys[beside] == leaf->keys[slot])
      return leaf->items[beside].half;
  return nullptr;
}

// All leaves lie equally deep, so climbing in step brings both to a common node, at the latest the
// root, and there the slots decide. A half is not before itself.
bool ov_index_before(const OvHalfSegment* a, const OvHalfSegment* b) {
  auto [node_a, slot_a] = ov_index_place(a);
  auto [node_b, slot_b] = ov_index_place(b);
  while (node_a != node_b) {
    slot_a = slot_of(node_a);
    slot_b = slot_of(node_b);
    node_a = node_a->parent;
    node_b = node_b->parent;
  }
  return slot_a < slot_b;
}

const OvHalfSegment* ov_index_first(const OvStoreNode* node) {
  while (!node->leaf) node = node->items[0].child;
  return node->items[0].half;
}

void ov_index_insert(KN_PoolSet& pools, OvStore& store, const OvStorePlace& place,
                     const OvPoint& point, OvHalfSegment* half) {
  OvStoreNode* leaf = place.leaf;
  // A place without a leaf means an empty store: its first half makes a root that is itself a
  // leaf, on level 1.
  if (!leaf) {
    leaf = store.root = new_node(pools, true);
    store.levels = store.leaves = 1;
  }
  insert(pools, store, leaf, place.slot, ov_store_key(point), {.half = half});
}

void ov_index_remove(KN_PoolSet& pools, OvStore& store, const OvHalfSegment* half) {
  const OvStorePlace place = ov_index_place(half);
  remove(pools, store, place.leaf, place.slot);
}
