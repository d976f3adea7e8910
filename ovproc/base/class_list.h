#pragma once

// Which features own a segment side, a segment or a vertex: sorted lists of keys with counts.

#include <cstdint>
#include <vector>

#include "runtime/record_pool.h"

// A feature inside the processor. The absolute value holds the layer number minus one in bits 26 to
// 30 and a feature number of 26 bits below; the sign marks the opposite side or orientation.
// Feature 1 of a layer stands for the outside of its features where the layer has one.
using OvClassKey = int32_t;

constexpr int32_t kFeatureBits = 26;
constexpr int32_t kMaxFeature = (1 << kFeatureBits) - 1;

constexpr int32_t ov_key_abs(OvClassKey key) {
  return key < 0 ? -key : key;
}
constexpr int32_t ov_key_layer(OvClassKey key) {
  return (ov_key_abs(key) >> kFeatureBits) + 1;
}
constexpr int32_t ov_key_feature(OvClassKey key) {  // signed
  const int32_t feature = ov_key_abs(key) & kMaxFeature;
  return key < 0 ? -feature : feature;
}

// Validation runs tell the ends of closed lines by keys of a layer this many layers up. Wherever
// the feature itself is meant, such a layer is folded back onto the line's own.
constexpr int32_t kFoldedLayers = 10;

constexpr int32_t ov_fold_layer(int32_t layer) {
  return layer > kFoldedLayers ? layer - kFoldedLayers : layer;
}
constexpr int32_t ov_key_folded_layer(OvClassKey key) {
  return ov_fold_layer(ov_key_layer(key));
}

// In tiled runs the tile's area is this layer, and its frame that layer's feature 1.
constexpr int32_t kTileLayer = 3;
constexpr OvClassKey kTileFrameKey = (kTileLayer - 1) << kFeatureBits | 1;

// Forms a key. A feature number above 67,108,863 would name another layer: the host is told, and
// the run ends with OV_TOO_MANY_SEGMENTS.
OvClassKey ov_make_key(KN_PoolSet& pools, int32_t layer, int32_t feature);

struct OvClassEntry {
  OvClassEntry* next;
  OvClassKey key;
  uint32_t count_word;  // a signed 31-bit count, and a flag in bit 31 that travels with the entry
};

inline int32_t ov_entry_count(const OvClassEntry& entry) {
  return static_cast<int32_t>(entry.count_word << 1) >> 1;
}

// In ascending order of the signed key, each key once. Where a list may be absent it is held by a
// pointer; an absent list equals only an absent one.
struct OvClassList {
  OvClassEntry* first;
  OvClassEntry* last;
  bool empty() const { return !first; }
};

OvClassList* ov_classlist_new(KN_PoolSet& pools);
void ov_classlist_clear(KN_PoolSet& pools, OvClassList& list);  // releases the entries
void ov_classlist_free(KN_PoolSet& pools, OvClassList*& list);  // releases all; absent afterwards

// A key that is present stays as it was; a new one has count 1.
void ov_classlist_insert(KN_PoolSet& pools, OvClassList& list, OvClassKey key);

// Adds to a key's count. A key whose count is 0 is not there.
void ov_classlist_add(KN_PoolSet& pools, OvClassList& list, OvClassKey key, int32_t count);

// The copies replace what the destination held.
void ov_classlist_copy(KN_PoolSet& pools, const OvClassList& source, OvClassList& copy);
void ov_classlist_copy_abs(KN_PoolSet& pools, const OvClassList& source, OvClassList& copy);
void ov_classlist_copy_renumber(KN_PoolSet& pools, const OvClassList& source, OvClassList& copy);
OvClassList* ov_classlist_clone(KN_PoolSet& pools, const OvClassList* source);  // absent: absent

void ov_classlist_xor(KN_PoolSet& pools, OvClassList& a, const OvClassList& b);

// Leads across a boundary: from the areas that end there, which A holds, to those that go on, given
// the areas in front of it. Counts tell how often an area covers a place. Where its outline crosses
// itself they can be negative, and it covers the place all the same. In layers not named by the
// mask keys do not count: those in both lists go, the others stay.
void ov_classlist_cross(KN_PoolSet& pools, OvClassList& a, const OvClassList& in_front,
                        uint32_t area_layers);

void ov_classlist_subtract(KN_PoolSet& pools, OvClassList& a, const OvClassList& b);
void ov_classlist_merge(KN_PoolSet& pools, OvClassList& a, const OvClassList& b);  // counts add up
void ov_classlist_merge(KN_PoolSet& pools, OvClassList*& a, const OvClassList* b);
void ov_classlist_reverse_negate(OvClassList& list);
void ov_classlist_cancel_common(KN_PoolSet& pools, OvClassList& a, OvClassList& b);
void ov_classlist_prune_opposed(KN_PoolSet& pools, OvClassList& list);
void ov_classlist_remove_layers(KN_PoolSet& pools, OvClassList& list, uint32_t layers);

// The positive keys whose negatives are there too, in ascending order.
std::vector<OvClassKey> ov_classlist_twins(const OvClassList& list);

bool ov_classlist_holds(const OvClassList& list, OvClassKey key);
bool ov_classlist_several_features(const OvClassList* list);
bool ov_classlist_same_keys(const OvClassList& a, const OvClassList& b);
bool ov_classlist_equal(const OvClassList* a, const OvClassList* b);  // keys and counts
