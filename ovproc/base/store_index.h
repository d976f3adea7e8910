#pragma once

// The order of the segment store: a B+ tree. Its leaves hold the half-segments in store order, each
// beside its point, so that a search reads a few neighbouring cache lines on each level and looks
// at a half-segment itself only where several meet at one point. The tree knows nothing of the
// order beyond the points; whoever inserts names the place.

#include <cstddef>
#include <cstdint>

#include "ovproc/base/segment_store.h"

// Compares like the points: by Y, then by X.
__extension__ using OvStoreKey = unsigned __int128;

constexpr OvStoreKey ov_store_key(const OvPoint& p) {
  constexpr uint64_t kSign = uint64_t{1} << 63;
  return static_cast<OvStoreKey>(static_cast<uint64_t>(p.y) ^ kSign) << 64 |
         (static_cast<uint64_t>(p.x) ^ kSign);
}

constexpr int32_t kStoreNodeRoom = 32;

// The key of a slot without an entry, above all others.
constexpr OvStoreKey kNoStoreKey = ~OvStoreKey{0};

// The keys are the halves' points in a leaf, and elsewhere lower bounds of what the children hold;
// the first of those is 0, since whatever comes before the second child belongs to the first. No
// node is empty.
struct OvStoreNode {
  OvStoreNode* parent;
  OvStoreNode *previous, *next;  // among leaves
  int32_t count;
  bool leaf;
  uint8_t newest;  // the slot of the last entry that came in, more or less
  OvStoreKey keys[kStoreNodeRoom];
  union Item {
    OvHalfSegment* half;
    OvStoreNode* child;
  } items[kStoreNodeRoom];
  uint16_t tags[kStoreNodeRoom];  // of the halves' class records: unlike tags mean unlike records
};

struct OvStorePlace {
  OvStoreNode* leaf;
  int32_t slot;  // the leaf's count stands for the next leaf's first half

  const OvStoreKey& key() const { return leaf->keys[slot]; }
  OvHalfSegment* half() const { return leaf->items[slot].half; }
  uint16_t& tag() const { return leaf->tags[slot]; }
};

// Starts to load memory that is about to be read. g++ drops the call of a function that does no
// more than that, so such functions must be inlined.
[[gnu::always_inline]] inline void ov_fetch(const void* start, std::size_t bytes) {
  constexpr std::size_t kLineBytes = 64;
  for (std::size_t k = 0; k < bytes; k += kLineBytes) {
    __builtin_prefetch(static_cast<const std::byte*>(start) + k);
  }
}

// Where neighbours have come or gone since, the half stands a few slots from where it was.
OvStorePlace ov_index_search_leaf(const OvHalfSegment* half);

inline OvStorePlace ov_index_place(const OvHalfSegment* half) {
  OvStoreNode* leaf = half->leaf;
  const int32_t slot = half->slot;
  const bool stands = slot < leaf->count && leaf->items[slot].half == half;
  return stands ? OvStorePlace{leaf, slot} : ov_index_search_leaf(half);
}

// Another half at the same point, as far as its leaf can tell; or null.
OvHalfSegment* ov_index_neighbour(const OvHalfSegment* half);

// Whether one half lies before another one.
bool ov_index_before(const OvHalfSegment* a, const OvHalfSegment* b);

// Move a place to the half before it, or onto the half that it stands for; false when there is
// none.
inline bool ov_index_back(OvStorePlace& place) {
  if (place.slot == 0) {
    if (!place.leaf || !place.leaf->previous) return false;
    place = {place.leaf->previous, place.leaf->previous->count};
  }
  --place.slot;
  return true;
}
inline bool ov_index_stand(OvStorePlace& place) {
  if (!place.leaf) return false;
  if (place.slot == place.leaf->count) {
    if (!place.leaf->next) return false;
    place = {place.leaf->next, 0};
  }
  return true;
}

// The first half below a node.
const OvHalfSegment* ov_index_first(const OvStoreNode* node);

void ov_index_insert(KN_PoolSet& pools, OvStore& store, const OvStorePlace& place,
                     const OvPoint& point, OvHalfSegment* half);

// Not for the frame's halves: they keep the root from running empty.
void ov_index_remove(KN_PoolSet& pools, OvStore& store, const OvHalfSegment* half);
