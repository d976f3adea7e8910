// A new segment that equals a stored one disappears into it: features that meet along a side end up
// on one segment.
//
// Where features are copies of each other they pile up there, one by one, and each may cost no more
// than the first. So a merge adds the few keys that come to the many that are there, mostly at an
// end of the list, and hardly looks at the others. Only lists in other use are copied first; so
// long lists are not shared with the neighbours, as short ones are.

#include <algorithm>
#include <limits>

#include "ovproc/base/store_parts.h"
#include "ovproc/base/work_area.h"

namespace {

constexpr int32_t kMostShared = 8;  // entries

int32_t upper_layer(OvClassKey key) {
  return ov_key_folded_layer(key) + kFoldedLayers;
}

// The same feature number, sign included, in another layer.
OvClassKey in_layer(OvClassKey key, int32_t layer) {
  const OvClassKey moved = ((layer - 1) << kFeatureBits) | (ov_key_abs(key) & kMaxFeature);
  return key < 0 ? -moved : moved;
}

// Adds features to those of an equal segment. One that both carry, when layers n and n + 10 count
// as one, stands in its upper layer.
void merge_paired(KN_PoolSet& pools, OvClassList& list, const OvClassList& added) {
  for (const OvClassEntry* entry = added.first; entry; entry = entry->next) {
    OvClassEntry lower{nullptr, in_layer(entry->key, ov_key_folded_layer(entry->key)), 1};
    const OvClassKey upper = in_layer(entry->key, upper_layer(entry->key));
    const bool paired = ov_classlist_holds(list, lower.key) || ov_classlist_holds(list, upper);
    if (paired) ov_classlist_subtract(pools, list, {&lower, &lower});
    ov_classlist_insert(pools, list, paired ? upper : entry->key);
  }
}

// Feature 1 stands for the outside of a layer, unless the layer counts it among its features.
// Layers ascend with the keys, so the walk ends where only the last layer is ahead, which is known.
uint32_t mask_of(const OvClassList& list, uint32_t feature_one_layers) {
  if (list.empty()) return 0;
  const auto bit_of = [feature_one_layers](const OvClassEntry& entry) {
    const uint32_t bit = ov_layer_bit(ov_key_layer(entry.key));
    return ov_key_feature(entry.key) != 1 || (feature_one_layers & bit) ? bit : 0;
  };
  uint32_t mask = bit_of(*list.last);
  const int32_t last_layer = ov_key_layer(list.last->key);
  for (const OvClassEntry* entry = list.first; entry != list.last; entry = entry->next) {
    mask |= bit_of(*entry);
    const int32_t layer = ov_key_layer(entry->key);
    if (entry->key > 0 && layer >= last_layer - 1 && mask & ov_layer_bit(layer)) break;
  }
  return mask;
}

// Coverage counts of both sides: the new segment's step up or down is added to the stored one's.
void add_depths(OvClassRecord& record, const OvClassRecord& stored) {
  const int32_t step = static_cast<int32_t>(record.right_mask - stored.left_mask);
  if (step >= 1) {
    record.right_mask = stored.right_mask + step;
  } else {
    record.left_mask -= step;
    record.right_mask = stored.right_mask;
  }
}

bool is_long(const OvClassList* list) {
  int32_t entries = 0;
  for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next)
    if (++entries > kMostShared) return true;
  return false;
}

// Keys on both sides cancel each other after a merge, except in long lists. These have been through
// it, so only the few that come can have a counterpart, in themselves or among the many: they
// cancel beforehand. Short lists may hold keys on both sides from the start, as those of lines do.
bool cancel_beforehand(KN_PoolSet& pools, OvClassRecord& many, OvClassRecord& few) {
  if (!is_long(&many.left) && !is_long(&many.right)) return false;
  ov_classlist_cancel_common(pools, few.left, few.right);
  ov_classlist_cancel_common(pools, few.left, many.right);
  ov_classlist_cancel_common(pools, many.left, few.right);
  return true;
}

void merge_classes(KN_PoolSet& pools, const OvStoreRules& rules, OvClassRecord& record,
                   OvClassRecord& stored) {
  bool cancels = rules.cancel_common;
  // Where lists join in either order, the few are added to the many: thousands of lines that share
  // a route would take quadratic time else. Lists in other use have to be copied.
  if (stored.uses == 1 && !rules.depth_count) {
    std::swap(record.left, stored.left);
    std::swap(record.right, stored.right);
    std::swap(record.self, stored.self);
    cancels = cancels && !cancel_beforehand(pools, record, stored);
  }
  if (rules.xor_left) {
    record.left_mask ^= stored.left_mask;
    record.right_mask ^= stored.right_mask;
    ov_classlist_xor(pools, record.left, stored.left);
    ov_classlist_xor(pools, record.right, stored.right);
  } else if (rules.depth_count) {
    add_depths(record, stored);
  } else {
    ov_classlist_merge(pools, record.left, stored.left);
    ov_classlist_merge(pools, record.right, stored.right);
  }
  if (stored.self && rules.pair_features) {
    if (!record.self) record.self = ov_classlist_new(pools);
    merge_paired(pools, *record.self, *stored.self);
  } else {
    ov_classlist_merge(pools, record.self, stored.self);
  }
  if (cancels) ov_classlist_cancel_common(pools, record.left, record.right);
  if (!rules.xor_left && !rules.keep_masks && !rules.depth_count) {
    record.left_mask = mask_of(record.left, rules.feature_one_layers);
    record.right_mask = mask_of(record.right, rules.feature_one_layers);
  }
}

// In ascending order it is the last negative key or the first positive one.
OvClassKey lowest_feature(const OvClassList& list) {
  if (list.last->key < 0) return -list.last->key;
  OvClassKey opposed = std::numeric_limits<OvClassKey>::max();
  const OvClassEntry* entry = list.first;
  for (; entry->key < 0; entry = entry->next) opposed = -entry->key;
  return std::min(opposed, entry->key);
}

// The direction of a merged line is that of its feature with the lowest number. It must not depend
// on the order of merging, or the segments of one arc would run against each other.
bool keeps_sequence_flag(const OvClassList* stored, const OvClassList& added) {
  return stored &&
         (stored->empty() || added.empty() || lowest_feature(*stored) <= lowest_feature(added));
}

// The neighbours share short lists. Long ones stay the segment's own, with a tag that no neighbour
// looks for.
void settle_classes(OvWorkArea& work, OvHalfSegment* half) {
  OvClassRecord& own = *half->segment()->classes;
  if (!is_long(own.self) && !is_long(&own.left) && !is_long(&own.right))
    return ov_store_share_class_record(work, half);
  own.uses = 1;
  ov_index_place(half).tag() = ov_index_place(half->partner()).tag() = 0;
}

void merge_end(KN_PoolSet& pools, OvVertex& stored, OvEnd& end) {
  if (end.vertex) {
    --end.vertex->uses;
  } else {
    ov_vertex_join(pools, stored, end);
  }
}

}  // namespace

void ov_store_merge(OvWorkArea& work, OvHalfSegment* stored, OvNewSegment& segment) {
  KN_PoolSet& pools = work.pools;
  const OvStoreRules& rules = work.store.rules;
  const OvSides& sides = segment.sides;
  OvSegmentRecord& record = *stored->segment();

  if (record.number == 0) record.number = sides.number;
  stored->end_piece |= segment.first.end_piece;
  stored->partner()->end_piece |= segment.second.end_piece;
  if (rules.filter && sides.self && !keeps_sequence_flag(record.classes->self, *sides.self)) {
    record.sequence_flag = sides.sequence_flag;
  }

  OvClassRecord* merged = ov_class_record_new(pools, sides);
  merge_classes(pools, rules, *merged, *record.classes);
  ov_class_record_drop(pools, std::exchange(record.classes, merged));
  settle_classes(work, stored);
  ov_classlist_merge(pools, record.own, sides.own);

  merge_end(pools, *stored->vertex, segment.first);
  merge_end(pools, *stored->partner()->vertex, segment.second);
}
