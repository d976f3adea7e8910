/*
 * Keeps sorted, singly linked lists of feature keys with counts, whose entries come from a pool
 * and go back to it. Changes that depend on the place of a key go through a cursor that moves
 * along the list, and those that combine two lists walk both in step, which works because both
 * ascend. Copies are built apart and put in place at the end, and the comparisons only follow the
 * links.
 */
#include "ovproc/base/class_list.h"

#include <utility>

#include "ovproc/base/pools.h"

// Every operation that changes a list is one pass with a cursor, which keeps the list's ends right.

namespace {

constexpr uint32_t kCountBits = 0x7FFFFFFF;

// Leaves the flag in bit 31 alone. A count of -1 is stored as 0x7FFFFFFF in the lower bits, and
// ov_entry_count shifts the flag out and the sign back in.
void set_count(OvClassEntry& entry, int32_t value) {
  entry.count_word = (entry.count_word & ~kCountBits) | (static_cast<uint32_t>(value) & kCountBits);
}

OvClassEntry* new_entry(KN_PoolSet& pools, OvClassKey key, uint32_t count_word) {
  OvClassEntry* entry = ov_take<OvClassEntry>(pools, OV_POOL_CLASS_ENTRY);
  *entry = {nullptr, key, count_word};
  return entry;
}

// Remembers the entry before the current one, so that linking in and out needs no search; null
// means the front of the list. That entry must stay in the list as long as the cursor is used.
class Cursor {
 public:
  Cursor(KN_PoolSet& pools, OvClassList& list) : pools_(pools), list_(list) {}

  OvClassEntry* at() const { return link(); }
  void step() { before_ = link(); }
  // Goes forward only, to the first key that is not smaller, or to the end, where at() is null.
  void seek(OvClassKey key) {
    if (list_.last && list_.last->key < key) before_ = list_.last;  // keys mostly come in order
    while (at() && at()->key < key) step();
  }

  // For keys in any order. Those that go on upwards or downwards take no search.
  void insert_once(OvClassKey key) {
    // An equal key must go back too: the cursor stands behind it, would not see it and would add
    // it twice.
    if (before_ && before_->key >= key) before_ = nullptr;
    seek(key);
    if (!at() || at()->key != key) insert(key, 1);
  }

  // In front of the entry it stands on, which stays the current one.
  void insert(OvClassKey key, uint32_t count_word) {
    OvClassEntry* entry = new_entry(pools_, key, count_word);
    entry->next = at();
    link() = entry;
    if (!entry->next) list_.last = entry;
    // Changes last, because link() goes by it.
    before_ = entry;
  }

  // The next entry becomes the current one.
  void remove() {
    OvClassEntry* entry = at();
    link() = entry->next;
    // Becomes null when the only entry goes, as an empty list needs.
    if (!entry->next) list_.last = before_;
    ov_give_back(pools_, OV_POOL_CLASS_ENTRY, entry);
  }

  // Leaves the cursor on the following entry either way, so a caller must not step as well.
  void take_one_off() {
    set_count(*at(), ov_entry_count(*at()) - 1);
    if (ov_entry_count(*at()) == 0) {
      remove();
    } else {
      step();
    }
  }

 private:
  OvClassEntry*& link() const { return before_ ? before_->next : list_.first; }

  KN_PoolSet& pools_;
  OvClassList& list_;
  OvClassEntry* before_ = nullptr;
};

// One pass over both lists: `on_common` is called where A's cursor stands on a key of B,
// `on_missing` where A lacks it.
template <class OnCommon, class OnMissing>
void combine(KN_PoolSet& pools, OvClassList& a, const OvClassList& b, OnCommon on_common,
             OnMissing on_missing) {
  // The cursor never turns back, so the pass is linear in both lists. B's entries are read while
  // A's change, so the two must be different lists.
  Cursor cursor(pools, a);
  for (const OvClassEntry* entry = b.first; entry; entry = entry->next) {
    cursor.seek(entry->key);
    if (cursor.at() && cursor.at()->key == entry->key) {
      on_common(cursor, *entry);
    } else {
      on_missing(cursor, *entry);
    }
  }
}

void remove_common(Cursor& a, const OvClassEntry&) {
  a.remove();
}
void copy_missing(Cursor& a, const OvClassEntry& entry) {
  a.insert(entry.key, entry.count_word);
}
void pass_missing(Cursor&, const OvClassEntry&) {}
void add_common(Cursor& a, const OvClassEntry& entry) {
  // Counts of 1 and -1 cancel and the entry goes, which keeps keys with count 0 out.
  set_count(*a.at(), ov_entry_count(*a.at()) + ov_entry_count(entry));
  if (ov_entry_count(*a.at()) == 0) a.remove();
}

// Replaces a list by one with each of the source's keys as `map` gives it, once and with count 1.
template <class Map>
void copy_mapped(KN_PoolSet& pools, const OvClassList& source, OvClassList& copy, Map map) {
  // Built apart, so the source may be the destination itself. Absolute values of sorted keys first
  // fall, then rise: -7, -3, 3, 5 come as 7, 3, 3, 5 and end up as 3, 5, 7.
  OvClassList result{};
  Cursor cursor(pools, result);
  for (const OvClassEntry* entry = source.first; entry; entry = entry->next)
    cursor.insert_once(map(entry->key));
  ov_classlist_clear(pools, copy);
  copy = result;
}

}  // namespace

OvClassKey ov_make_key(KN_PoolSet& pools, int32_t layer, int32_t feature) {
  if (feature > kMaxFeature) ov_end_at_limit(pools, OV_TOO_MANY_SEGMENTS);
  // Layers 1 to 32 fit below the sign bit. Layer 3 with feature 1 gives 2 * 67,108,864 + 1 =
  // 134,217,729.
  return ((layer - 1) << kFeatureBits) | feature;
}

OvClassList* ov_classlist_new(KN_PoolSet& pools) {
  OvClassList* list = ov_take<OvClassList>(pools, OV_POOL_LIST_HEADER);
  *list = {};
  return list;
}

void ov_classlist_clear(KN_PoolSet& pools, OvClassList& list) {
  for (OvClassEntry* entry = list.first; entry;) {
    // The next link is read before the entry goes back to the pool.
    ov_give_back(pools, OV_POOL_CLASS_ENTRY, std::exchange(entry, entry->next));
  }
  list = {};
}

void ov_classlist_free(KN_PoolSet& pools, OvClassList*& list) {
  if (!list) return;
  ov_classlist_clear(pools, *list);
  ov_give_back(pools, OV_POOL_LIST_HEADER, std::exchange(list, nullptr));
}

void ov_classlist_insert(KN_PoolSet& pools, OvClassList& list, OvClassKey key) {
  Cursor(pools, list).insert_once(key);
}

void ov_classlist_add(KN_PoolSet& pools, OvClassList& list, OvClassKey key, int32_t count) {
  OvClassEntry entry{nullptr, key, 0};
  set_count(entry, count);
  // Lends the merge a list of one entry on the stack; it is only read, and copied where the key is
  // new.
  ov_classlist_merge(pools, list, {&entry, &entry});
}

void ov_classlist_copy(KN_PoolSet& pools, const OvClassList& source, OvClassList& copy) {
  OvClassList result{};
  for (const OvClassEntry* entry = source.first; entry; entry = entry->next) {
    // The source is in order already, so each entry goes to the end without a search, flag
    // included.
    OvClassEntry* added = new_entry(pools, entry->key, entry->count_word);
    (result.last ? result.last->next : result.first) = added;
    result.last = added;
  }
  ov_classlist_clear(pools, copy);
  copy = result;
}

void ov_classlist_copy_abs(KN_PoolSet& pools, const OvClassList& source, OvClassList& copy) {
  copy_mapped(pools, source, copy, ov_key_abs);
}

void ov_classlist_copy_renumber(KN_PoolSet& pools, const OvClassList& source, OvClassList& copy) {
  copy_mapped(pools, source, copy, [](OvClassKey key) {
    const int32_t positive = ov_key_abs(key);
    // Layer 12 becomes layer 2. A key that then equals another is kept once.
    return ov_key_layer(key) > kFoldedLayers ? positive - (kFoldedLayers << kFeatureBits)
                                             : positive;
  });
}

OvClassList* ov_classlist_clone(KN_PoolSet& pools, const OvClassList* source) {
  if (!source) return nullptr;
  OvClassList* copy = ov_classlist_new(pools);
  ov_classlist_copy(pools, *source, *copy);
  return copy;
}

// Keys in both lists go whatever their counts; those only in B come with count and flag.
void ov_classlist_xor(KN_PoolSet& pools, OvClassList& a, const OvClassList& b) {
  combine(pools, a, b, remove_common, copy_missing);
}

void ov_classlist_cross(KN_PoolSet& pools, OvClassList& a, const OvClassList& in_front,
                        uint32_t area_layers) {
  const auto counts = [area_layers](const OvClassEntry& entry) {
    // Bit n stands for layer n, and bit 0 for layer 32.
    return area_layers >> (ov_key_layer(entry.key) & 31) & 1;
  };
  // With A's counts negated first, adding those in front gives the difference: 1 in A and 3 in
  // front leave 2, equal counts leave nothing, and a key only in A stays with its count negated.
  for (OvClassEntry* entry = a.first; entry; entry = entry->next) {
    if (counts(*entry)) set_count(*entry, -ov_entry_count(*entry));
  }
  combine(
      pools, a, in_front,
      [counts](Cursor& a, const OvClassEntry& entry) {
        counts(entry) ? add_common(a, entry) : a.remove();
      },
      copy_missing);
}

void ov_classlist_subtract(KN_PoolSet& pools, OvClassList& a, const OvClassList& b) {
  combine(pools, a, b, remove_common, pass_missing);
}

void ov_classlist_merge(KN_PoolSet& pools, OvClassList& a, const OvClassList& b) {
  // Where a ring closes, the feature that came last comes once more.
  if (a.last && b.first && a.last->key == b.first->key && b.first == b.last) {
    // A sum of 0 falls through to the full pass, since taking the entry out needs the one before
    // it.
    if (const int32_t sum = ov_entry_count(*a.last) + ov_entry_count(*b.first))
      return set_count(*a.last, sum);
  }
  combine(pools, a, b, add_common, copy_missing);
}

void ov_classlist_merge(KN_PoolSet& pools, OvClassList*& a, const OvClassList* b) {
  if (!b) return;
  // An absent A comes into being even for an empty B, and empty is not equal to absent.
  if (!a) a = ov_classlist_new(pools);
  ov_classlist_merge(pools, *a, *b);
}

void ov_classlist_reverse_negate(OvClassList& list) {
  // Negating turns the order round, so the links are turned as well: -5, 2, 7 becomes -7, -2, 5.
  // The old first entry is the new last.
  OvClassList reversed{nullptr, list.first};
  for (OvClassEntry* entry = list.first; entry;) {
    entry->key = -entry->key;
    OvClassEntry* next = std::exchange(entry->next, reversed.first);
    reversed.first = std::exchange(entry, next);
  }
  list = reversed;
}

void ov_classlist_cancel_common(KN_PoolSet& pools, OvClassList& a, OvClassList& b) {
  // Key ranges that do not overlap have nothing in common.
  if (a.empty() || b.empty() || a.last->key < b.first->key || b.last->key < a.first->key) return;
  Cursor at_a(pools, a), at_b(pools, b);
  while (at_a.at() && at_b.at()) {
    const OvClassKey key_a = at_a.at()->key, key_b = at_b.at()->key;
    if (key_a == key_b) {
      // Takes one from each side, not the whole smaller count: 3 and 2 become 2 and 1.
      at_a.take_one_off();
      at_b.take_one_off();
    } else {
      (key_a < key_b ? at_a : at_b).step();
    }
  }
}

std::vector<OvClassKey> ov_classlist_twins(const OvClassList& list) {
  std::vector<OvClassKey> opposed, twins;
  const OvClassEntry* entry = list.first;
  // Negative keys ascend, so their absolute values descend and the smallest lies at the back,
  // ready to meet the positive keys. For -9, -5, 5, 7 the values are 9, 5, and only 5 is a twin.
  for (; entry && entry->key < 0; entry = entry->next) opposed.push_back(-entry->key);
  for (; entry && !opposed.empty(); entry = entry->next) {
    while (!opposed.empty() && opposed.back() < entry->key) opposed.pop_back();
    if (!opposed.empty() && opposed.back() == entry->key) twins.push_back(entry->key);
  }
  return twins;
}

void ov_classlist_prune_opposed(KN_PoolSet& pools, OvClassList& list) {
  Cursor cursor(pools, list);
  for (const OvClassKey key : ov_classlist_twins(list)) {
    cursor.seek(key);
    // Only the positive key changes: counts of 1 and 2 go altogether, 3 becomes 2. The twins were
    // gathered beforehand and ascend, so each seek finds its key.
    if (ov_entry_count(*cursor.at()) < 3) {
      cursor.remove();
    } else {
      cursor.take_one_off();
    }
  }
}

void ov_classlist_remove_layers(KN_PoolSet& pools, OvClassList& list, uint32_t layers) {
  Cursor cursor(pools, list);
  while (cursor.at()) {
    if (layers >> (ov_key_layer(cursor.at()->key) & 31) & 1) {
      cursor.remove();
    } else {
      cursor.step();
    }
  }
}

bool ov_classlist_holds(const OvClassList& list, OvClassKey key) {
  // With the last key not smaller, the loop below stops before the end of the list.
  if (list.empty() || list.last->key < key) return false;
  const OvClassEntry* entry = list.first;
  while (entry->key < key) entry = entry->next;
  return entry->key == key;
}

bool ov_classlist_several_features(const OvClassList* list) {
  if (!list || list->empty()) return false;
  // Compares layer and feature without the sign, so -7 and 7 together are still one feature.
  const OvClassEntry* entry = list->first->next;
  while (entry && ov_key_abs(entry->key) == ov_key_abs(list->first->key)) entry = entry->next;
  return entry;
}

bool ov_classlist_same_keys(const OvClassList& a, const OvClassList& b) {
  const OvClassEntry *at_a = a.first, *at_b = b.first;
  while (at_a && at_b && at_a->key == at_b->key) {
    at_a = at_a->next;
    at_b = at_b->next;
  }
  // Both must have ended, or one list is merely the beginning of the other.
  return !at_a && !at_b;
}

bool ov_classlist_equal(const OvClassList* a, const OvClassList* b) {
  if (a == b) return true;
  if (!a || !b) return false;
  const OvClassEntry *at_a = a->first, *at_b = b->first;
  // The flag in bit 31 is not compared, as ov_entry_count drops it.
  while (at_a && at_b && at_a->key == at_b->key && ov_entry_count(*at_a) == ov_entry_count(*at_b)) {
    at_a = at_a->next;
    at_b = at_b->next;
  }
  return !at_a && !at_b;
}
