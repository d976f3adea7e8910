#include "ovproc/base/store_order.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Whether B's direction at C comes before A's, seen from the vertex that the halves share. Two
// directions on one line are told apart by where A lies.
bool angle_before(const OvPoint& a, const OvPoint& b, const OvPoint& c) {
  const bool a_first = a.x != c.x ? a.x < c.x : a.y < c.y;
  return a_first ? ov_orientation(a, c, b) > 0 : ov_orientation(a, b, c) <= 0;
}

// Whether a stored half precedes another one. The halves at one point come in the order of their
// serials, those that end there before those that begin there, then by angle. Segments between the
// same two points come in the order of making.
bool precedes(const OvHalfSegment& half, const OvHalfOrder& other) {
  const OvVertex& near = *half.vertex;
  if (near.at != other.near.at) return ov_point_before(near.at, other.near.at);
  if (near.serial != other.near.serial) {
    return std::abs(near.serial) < std::abs(other.near.serial);
  }
  if (half.half != other.half) return !half.is_first();
  const OvVertex& far = *half.partner()->vertex;
  if (far.at != other.far.at) {
    return half.is_first() ? angle_before(other.far.at, near.at, far.at)
                           : angle_before(other.far.at, far.at, near.at);
  }
  if (far.serial != other.far.serial) return std::abs(far.serial) < std::abs(other.far.serial);
  return half.segment()->sequence < other.sequence;
}

// How many of a node's keys lie below a key: first in steps, then within one. No comparison waits
// for another, so that the node's cache lines arrive together.
int32_t count_below(const OvStoreNode& node, OvStoreKey key) {
  constexpr int32_t kStep = 8;
  int32_t steps = 0, below = 0;
  for (int32_t k = kStep; k < kStoreNodeRoom; k += kStep) steps += node.keys[k] < key;
  const OvStoreKey* step = node.keys + steps * kStep;
  for (int32_t k = 0; k < kStep; ++k) below += step[k] < key;
  return steps * kStep + below;
}

// How many of a node's entries precede the half, given the run of those at its own point.
int32_t count_preceding(const OvStoreNode& node, int32_t low, int32_t high,
                        const OvHalfOrder& half) {
  while (low < high) {
    const int32_t middle = (low + high) / 2;
    const OvHalfSegment* stored =
        node.leaf ? node.items[middle].half : ov_index_first(node.items[middle].child);
    if (precedes(*stored, half)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

int32_t count_preceding(const OvStoreNode& node, OvStoreKey key, const OvHalfOrder& half) {
  const int32_t low = count_below(node, key);
  int32_t high = low;
  while (high < node.count && node.keys[high] == key) {
    __builtin_prefetch(node.items[high].half);
    ++high;
  }
  return count_preceding(node, low, high, half);
}

// No child before this one holds a half at the point.
OvStoreNode* child_towards(const OvStoreNode& node, OvStoreKey point) {
  return node.items[std::max(count_below(node, point) - 1, 0)].child;
}

// The first leaf that may hold halves at a point.
OvStoreNode* leaf_of(const OvStore& store, OvStoreKey point) {
  OvStoreNode* node = store.root;
  for (int32_t level = store.levels; level > 1; --level) {
    node = child_towards(*node, point);
    ov_fetch(node, sizeof(OvStoreNode));
  }
  return node;
}

// Whether more halves at the point of some in a leaf, from `low` to `high`, lie in another leaf.
bool others_lie_beside(const OvStoreNode& leaf, int32_t low, int32_t high, OvStoreKey point) {
  const OvStoreNode *previous = leaf.previous, *next = leaf.next;
  return (low == 0 && previous && previous->keys[previous->count - 1] == point) ||
         (high == leaf.count && next && next->keys[0] == point);
}

// Where the halves at one point fill several leaves.
OvStorePlace search_from_root(const OvStore& store, OvStoreKey key, const OvHalfOrder& half) {
  OvStoreNode* node = store.root;
  while (!node->leaf) {
    const int32_t preceding = count_preceding(*node, key, half);
    node = node->items[preceding > 0 ? preceding - 1 : 0].child;
  }
  return {node, count_preceding(*node, key, half)};
}

bool stays_at(const OvVertex& stored, const OvHalfOrder::End& end) {
  return !stored.cluster || stored.cluster == end.vertex;
}

}  // namespace

bool ov_yskip_precedes(const OvHalfSegment* a, const OvHalfSegment* b) {
  return precedes(*a, {ov_half_end(*b->vertex), ov_half_end(*b->partner()->vertex), b->half,
                       b->segment()->sequence});
}

OvStorePlace ov_store_find_place(const OvStore& store, const OvHalfOrder& half) {
  if (!store.root) return {nullptr, 0};
  const OvStoreKey key = ov_store_key(half.near.at);
  OvStorePlace place;
  const OvHalfSegment* recent = store.recent.at(half.near.at);
  if (recent && recent->at() == half.near.at) {
    place = ov_index_place(recent);
    while (place.slot > 0 && place.leaf->keys[place.slot - 1] == key) --place.slot;
  } else {
    place.leaf = leaf_of(store, key);
    place.slot = count_below(*place.leaf, key);
  }
  const OvStoreNode& leaf = *place.leaf;
  int32_t end = place.slot;
  while (end < leaf.count && leaf.keys[end] == key) ++end;
  if (others_lie_beside(leaf, place.slot, end, key)) return search_from_root(store, key, half);
  return {place.leaf, count_preceding(leaf, place.slot, end, half)};
}

bool ov_store_keeps_place(const OvStorePlace& place, const OvHalfOrder& half) {
  const OvStoreKey key = place.key();
  OvStorePlace before = place, behind{place.leaf, place.slot + 1};
  return (!ov_index_back(before) || before.key() != key || precedes(*before.half(), half)) &&
         (!ov_index_stand(behind) || behind.key() != key || !precedes(*behind.half(), half));
}

OvStorePlace ov_store_first_from(const OvStore& store, OvStoreKey point) {
  OvStoreNode* leaf = leaf_of(store, point);
  OvStorePlace place{leaf, count_below(*leaf, point)};
  ov_index_stand(place);
  return place;
}

OvHalfSegment* ov_store_find_equal(OvStorePlace place, const OvHalfOrder& half) {
  if (half.near.serial != 0 || half.far.serial != 0) return nullptr;
  const OvStoreKey key = ov_store_key(half.near.at);
  while (ov_index_back(place) && place.key() == key) {
    OvHalfSegment* stored = place.half();
    const OvVertex &near = *stored->vertex, &far = *stored->partner()->vertex;
    if (near.serial != 0 || stored->half != half.half || far.at != half.far.at || far.serial != 0) {
      return nullptr;
    }
    if (stays_at(near, half.near) && stays_at(far, half.far)) return stored;
  }
  return nullptr;
}

OvVertex* ov_store_find_vertex(OvStorePlace place, const OvHalfOrder::End& end) {
  const OvStoreKey key = ov_store_key(end.at);
  const auto shared = [&](const OvStorePlace& at) {
    return at.key() == key && at.half()->vertex->serial == end.serial ? at.half()->vertex : nullptr;
  };
  OvStorePlace before = place;
  if (ov_index_back(before)) {
    if (OvVertex* vertex = shared(before)) return vertex;
  }
  return ov_index_stand(place) ? shared(place) : nullptr;
}
