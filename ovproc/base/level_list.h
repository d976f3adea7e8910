#pragma once

// Skip lists of pool records: the base of sweep lists and triple sets. They vanish with the run's
// pools, so nothing need be released when a run ends early.
//
// A node is a record followed by its links, two for each of its levels; the record names the number
// of levels in a member `level`, behind its first 8 bytes. A list is held by its head, a node with
// links on all levels whose `level` is the highest in use. At each level the list is a ring through
// the head. A node given back is reused with the level that it had.

#include <cstdint>

#include "ovproc/base/pools.h"
#include "ovproc/base/segment_store.h"

constexpr int32_t kListLevels = 12;

// The level of a new node: one in eight climbs to level 2, of those one in four to each further
// level. The seed starts anew with each run, so that runs repeat.
inline int32_t ov_draw_level(OvStore& store) {
  store.seed *= 663608941u;
  const uint32_t rest = -store.seed;
  int32_t level = 1;
  for (uint32_t bound = 1u << 29; level < kListLevels && rest <= bound; bound >>= 2) ++level;
  return level;
}

template <class Node>
class OvLevelList {
  static_assert(sizeof(Node) % sizeof(void*) == 0);

 public:
  OvLevelList(OvStore& store, KN_RecordPool& pool, Node* head)
      : store_(store), pool_(pool), head_(head) {}

  static Node* next(const Node* node) { return links(node)[0].next; }
  static Node* previous(const Node* node) { return links(node)[0].previous; }

  static Node* new_head(KN_RecordPool& pool) {
    Node* head = new_node(pool, kListLevels);
    for (int32_t k = 0; k < kListLevels; ++k) links(head)[k] = {head, head};
    head->level = 1;
    return head;
  }

  static void free(KN_RecordPool& pool, Node* head) {
    for (Node* node = next(head); node != head;) {
      Node* following = next(node);
      KN_RecordPool_Free(pool, node);
      node = following;
    }
    head->level = kListLevels;
    KN_RecordPool_Free(pool, head);
  }

  // Looks for the place behind all nodes for which `lies_before` answers true, and answers the node
  // behind that place: the head at the end. A node is asked at most once.
  template <class LiesBefore>
  Node* search(LiesBefore lies_before) {
    Node* at = head_;
    Node* stop = head_;
    for (int32_t k = head_->level - 1; k >= 0; --k) {
      Node* following = links(at)[k].next;
      while (following != stop && lies_before(*following)) {
        at = following;
        following = links(at)[k].next;
      }
      path_[k] = at;
      stop = following;
    }
    return stop;
  }

  // A new node at the place found last; its record is not filled.
  Node* insert() {
    Node* node = take_node();
    link(node);
    return node;
  }

  // The same behind a node, without a search.
  Node* insert_behind(Node* left) {
    Node* node = take_node();
    for (int32_t k = 0; k < node->level; ++k) {
      while (left != head_ && left->level <= k) left = links(left)[k - 1].previous;
      path_[k] = left;
    }
    link(node);
    return node;
  }

  static void remove(KN_RecordPool& pool, Node* node) {
    for (int32_t k = 0; k < node->level; ++k) {
      const Link& link = links(node)[k];
      links(link.previous)[k].next = link.next;
      links(link.next)[k].previous = link.previous;
    }
    KN_RecordPool_Free(pool, node);
  }

 private:
  struct Link {
    Node* previous;
    Node* next;
  };

  void link(Node* node) {
    for (; head_->level < node->level; ++head_->level) path_[head_->level] = head_;
    for (int32_t k = 0; k < node->level; ++k) {
      Node* before = path_[k];
      Node* behind = links(before)[k].next;
      links(node)[k] = {before, behind};
      links(before)[k].next = node;
      links(behind)[k].previous = node;
    }
  }

  static Link* links(const Node* node) {
    return reinterpret_cast<Link*>(const_cast<Node*>(node) + 1);
  }

  static Node* new_node(KN_RecordPool& pool, int32_t level) {
    const int32_t size = static_cast<int32_t>(sizeof(Node) + level * sizeof(Link));
    return static_cast<Node*>(KN_RecordPool_Alloc_Fresh(pool, size));
  }

  Node* take_node() {
    if (pool_.free_list) return static_cast<Node*>(KN_RecordPool_Alloc(pool_));
    const int32_t level = ov_draw_level(store_);
    Node* node = new_node(pool_, level);
    node->level = static_cast<uint8_t>(level);
    return node;
  }

  OvStore& store_;
  KN_RecordPool& pool_;
  Node* head_;
  Node* path_[kListLevels];
};
