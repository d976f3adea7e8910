// The class records of the segment store, shared by neighbouring segments with equal lists.

#include "ovproc/base/store_parts.h"
#include "ovproc/base/work_area.h"

namespace {

// Neighbours lie anywhere in memory, and mostly carry other features. Their tags in the index tell
// so without a look at them. The ends of a list stand for all of it, which may be thousands of
// lines that share a route.
uint16_t tag_of(const OvSides& sides) {
  constexpr uint32_t kMix = 0x9E3779B1;
  uint32_t tag = sides.left_mask * kMix ^ sides.right_mask;
  for (const OvClassList* list : {sides.left, sides.right, sides.self}) {
    // Every list moves the tag on, even a null or empty one, so a list on the left does not count
    // like the same list on the right. Null and empty come out alike, as lists_equal treats them.
    tag = (tag + 1) * kMix;
    if (!list || list->empty()) continue;
    for (const OvClassEntry* end : {list->first, list->last})
      tag = (tag ^ static_cast<uint32_t>(end->key)) * kMix;
  }
  return static_cast<uint16_t>(tag >> 16);
}

bool lists_equal(const OvClassList& a, const OvClassList* b) {
  return b ? ov_classlist_equal(&a, b) : a.empty();
}

bool carries(const OvClassRecord& record, const OvSides& sides) {
  return record.left_mask == sides.left_mask && record.right_mask == sides.right_mask &&
         lists_equal(record.left, sides.left) && lists_equal(record.right, sides.right) &&
         ov_classlist_equal(record.self, sides.self);
}

void release(KN_PoolSet& pools, OvClassRecord* record) {
  ov_classlist_clear(pools, record->left);
  ov_classlist_clear(pools, record->right);
  ov_classlist_free(pools, record->self);
  ov_give_back(pools, OV_POOL_CLASS_RECORD, record);
}

// Unlike tags settle it without loading the segment. Equal tags prove nothing, since 16 bits
// collide and the middle of a list is left out, so the record itself is compared then.
OvClassRecord* record_at(const OvStorePlace& place, const OvSides& sides, uint16_t tag) {
  if (place.tag() != tag) return nullptr;
  OvClassRecord* record = place.half()->segment()->classes;
  return carries(*record, sides) ? record : nullptr;
}

// The record of the half before the segment's first, else of the one behind its second, if equal.
OvClassRecord* equal_beside(OvStorePlace first, OvStorePlace second, const OvSides& sides,
                            uint16_t tag) {
  const OvHalfSegment* partner = second.half();
  // Where the partner stands directly before the first half, the record found would be the
  // segment's own. Past this test the half behind the second cannot be the first either, since
  // that is the same arrangement.
  if (!ov_index_back(first) || first.half() == partner) return nullptr;
  if (OvClassRecord* record = record_at(first, sides, tag)) return record;
  ++second.slot;
  return ov_index_stand(second) ? record_at(second, sides, tag) : nullptr;
}

}  // namespace

OvSides ov_class_record_sides(const OvClassRecord& record) {
  return {.left_mask = record.left_mask,
          .right_mask = record.right_mask,
          .left = &record.left,
          .right = &record.right,
          .self = record.self};
}

// Copies the lists, so the caller keeps those in the sides. The use is not counted here: whoever
// hangs the record on a segment does that.
OvClassRecord* ov_class_record_new(KN_PoolSet& pools, const OvSides& sides) {
  OvClassRecord* record = ov_take<OvClassRecord>(pools, OV_POOL_CLASS_RECORD);
  *record = {};
  record->left_mask = sides.left_mask;
  record->right_mask = sides.right_mask;
  if (sides.left) ov_classlist_copy(pools, *sides.left, record->left);
  if (sides.right) ov_classlist_copy(pools, *sides.right, record->right);
  record->self = ov_classlist_clone(pools, sides.self);
  return record;
}

// Both halves must stand in the index already, since their places are looked up. A record passed
// as own comes uncounted and is hung on the segment, or released if a neighbour has an equal one.
// The sides may point into it, so they must not be read after that.
void ov_class_record_attach(KN_PoolSet& pools, OvHalfSegment* first, const OvSides& sides,
                            OvClassRecord* own) {
  const uint16_t tag = tag_of(sides);
  const OvStorePlace first_place = ov_index_place(first);
  const OvStorePlace second_place = ov_index_place(first->partner());
  OvClassRecord* record = equal_beside(first_place, second_place, sides, tag);
  if (!record) {
    record = own ? own : ov_class_record_new(pools, sides);
  } else if (own) {
    release(pools, own);
  }
  ++record->uses;
  first->segment()->classes = record;
  first_place.tag() = second_place.tag() = tag;
}

void ov_class_record_drop(KN_PoolSet& pools, OvClassRecord* record) {
  if (record->uses <= 0) KN_Abnormal_Exit(OV_STORE_CLASS_USE);
  if (--record->uses == 0) release(pools, record);
}

// With 3 uses the others keep the record and this segment gets a copy; with 1 the count falls to 0
// and the record itself stays, free to be changed. Then ov_store_share_class_record counts the use
// again.
void ov_store_unshare_class_record(OvWorkArea& work, OvHalfSegment* half) {
  OvClassRecord*& record = half->segment()->classes;
  if (record->uses <= 0) KN_Abnormal_Exit(OV_STORE_CLASS_USE);
  if (--record->uses > 0) record = ov_class_record_new(work.pools, ov_class_record_sides(*record));
}

void ov_store_share_class_record(OvWorkArea& work, OvHalfSegment* half) {
  OvClassRecord* own = half->segment()->classes;
  ov_class_record_attach(work.pools, half->is_first() ? half : half->partner(),
                         ov_class_record_sides(*own), own);
}

void ov_store_join_class_record(OvWorkArea& work, OvHalfSegment* half, const OvHalfSegment* other) {
  OvClassRecord* shared = other->segment()->classes;
  ++shared->uses;
  // The count went up first, so the shared record outlives the drop even if this segment already
  // used it.
  ov_class_record_drop(work.pools, std::exchange(half->segment()->classes, shared));
  ov_index_place(half).tag() = ov_index_place(half->partner()).tag() = ov_index_place(other).tag();
}
