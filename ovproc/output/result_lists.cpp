/*
 * Keeps the word arrays in which one feature's vertices, values and source groups are collected.
 * Appending asks for more room when count reaches capacity, from the storage's hook or else from
 * the heap. Taking vertices back counts non-negative keys among the values, and extends or cuts
 * the source groups as whole sets, whose size last_set holds. Packing the values comes last,
 * because their entries can no longer be indexed afterwards.
 */
#include "ovproc/output/result_lists.h"

#include <cstdlib>
#include <limits>
#include <utility>

#include "ovproc/output/results.h"
#include "runtime/coord_conversion.h"

namespace {

constexpr int32_t kFirstCapacity = 500;
constexpr int32_t kDoubledBelow = 256000;
constexpr int32_t kLargeStep = 10000;

// Three lists make one record, whose length is a 32-bit number.
constexpr int64_t kMostWords =
    (std::numeric_limits<int32_t>::max() - int64_t{kFeatureHeaderWords}) / 3;

// Layer 32, feature 1: no source has this key.
constexpr OvResultValue kNoValue{0x7C000001, OV_GRID_NULL, OV_GRID_NULL, 0};

// A closed list gets 500 items; nine doublings lead to 256,000, and the step after that to
// 266,000.
int32_t next_capacity(int32_t capacity) {
  if (!capacity) return kFirstCapacity;
  return capacity < kDoubledBelow ? 2 * capacity : capacity + kLargeStep;
}

// Walks the last set and the sources side by side: keys must agree, each group must end right
// before the vertex, and both must run out together. Groups {1, 3, A} and {1, 3, B} are continued
// by vertex 4 with A, B, but not with B, A or A alone.
bool continues_last_set(const OvRefList& list, int32_t vertex, const OvClassList& sources) {
  const OvClassEntry* source = sources.first;
  for (int32_t i = list.count - list.last_set; i < list.count; ++i, source = source->next) {
    const OvReferenceGroup group = list[i];
    if (!source || group.source != source->key || group.first + group.count != vertex) return false;
  }
  return list.last_set && !source;
}

void add_to_last_set(OvRefList& list, int32_t vertices) {
  for (int32_t i = list.count - list.last_set; i < list.count; ++i) {
    OvReferenceGroup group = list[i];
    group.count += vertices;
    list.set(i, group);
  }
}

int32_t last_set_size(const OvRefList& list) {
  int32_t size = 0;
  while (size < list.count && list[list.count - 1 - size].first == list[list.count - 1].first)
    ++size;
  return size;
}

}  // namespace

// The list's fields change only at the very end, so a refused request leaves them as they were.
void ov_output_list_grow(OvListRoom& list, int32_t item_words) {
  const int32_t capacity = next_capacity(list.capacity);
  const int64_t words = int64_t{capacity} * item_words;
  if (words > kMostWords) throw OV_OUTPUT_SPLIT;
  void* room = nullptr;
  if (const OvListStorage& from = list.storage; from.hook) {
    const int32_t operation = list.words ? OV_STORAGE_RESIZE : OV_STORAGE_LEND;
    ov_check(from.hook(from.cache, operation, list.words, &room, static_cast<int32_t>(words)));
  } else {
    room = std::realloc(list.words, words * sizeof(int32_t));
  }
  if (!room) throw OV_OUTPUT_SPLIT;
  list.words = static_cast<int32_t*>(room);
  list.capacity = capacity;
}

void ov_output_list_free(OvListRoom& list) {
  // Cleared before the hook runs, so that a failing hook cannot lead to the same room being given
  // back twice.
  int32_t* words = std::exchange(list.words, nullptr);
  list.capacity = list.count = 0;
  if (!words) return;
  if (const OvListStorage& from = list.storage; from.hook) {
    void* none = nullptr;
    return ov_check(from.hook(from.cache, OV_STORAGE_TAKE_BACK, words, &none, 0));
  }
  std::free(words);
}

void ov_output_zmlist_append_chain(OvZMList& list, const OvAttrList* values, bool placeholder) {
  bool first = true;
  for (const OvVertexAttr* value = values ? values->first : nullptr; value; value = value->next) {
    if (value->z == -OV_GRID_NULL) continue;
    // Skipped entries do not use up the positive key: after a skipped first entry, the second one
    // gets it.
    const OvClassKey key = first ? value->key : -value->key;
    list.append({key, value->z, value->m, value->point_id});
    first = false;
    list.has_z |= value->z != OV_GRID_NULL;
    list.has_m |= value->m != OV_GRID_NULL;
    list.has_ids |= value->point_id != 0;
  }
  if (first && placeholder) ov_output_zmlist_end_part(list);
}

void ov_output_zmlist_end_part(OvZMList& list) {
  list.append(kNoValue);
}

void ov_output_zmlist_drop_two(OvZMList& list) {
  // Keys 7, 3, -3, 9 shrink to 7: 9 and 3 count as vertices, -3 goes along uncounted.
  for (int32_t vertices = 2; vertices && list.count;) vertices -= list[--list.count].key >= 0;
}

int32_t ov_output_zmlist_compact(OvZMList& list) {
  if (!list.has_z && !list.has_m && !list.has_ids) return 0;
  const int32_t item_words = 1 + 2 * list.has_z + 2 * list.has_m + list.has_ids;
  if (item_words == OvZMList::kItemWords) return item_words;
  int32_t* word = list.words;
  const auto put = [&](auto number) {
    store<decltype(number)>(word, number);
    word += sizeof number / sizeof *word;
  };
  // Packs in place. With Z alone an entry shrinks from six words to three, so writing cannot reach
  // entries that are still to be read.
  for (int32_t i = 0; i < list.count; ++i) {
    const OvResultValue value = list[i];
    put(value.key);
    if (list.has_z) put(value.z);
    if (list.has_m) put(value.m);
    if (list.has_ids) put(value.point_id);
  }
  return item_words;
}

void ov_output_reflist_append(OvRefList& list, int32_t vertex, const OvClassList& sources,
                              bool new_group) {
  if (!new_group && continues_last_set(list, vertex, sources)) {
    add_to_last_set(list, 1);
    return;
  }
  // The gap also ends the run, as the last groups then no longer reach the next vertex.
  if (sources.empty()) return;
  const int32_t before = list.count;
  for (const OvClassEntry* source = sources.first; source; source = source->next)
    list.append({vertex, 1, source->key});
  list.last_set = list.count - before;
}

void ov_output_reflist_trim(OvRefList& list, int32_t vertices) {
  // With 5 vertices, a set of 3 segments from vertex 3 may keep 2 and is cut by one. A set that
  // starts at 5 keeps none and goes as a whole, and the set before it is tested next.
  while (list.count) {
    const OvReferenceGroup last = list[list.count - 1];
    const int32_t kept = vertices - last.first;
    if (last.count <= kept) return;
    if (kept > 0) return add_to_last_set(list, kept - last.count);
    list.count -= list.last_set;
    list.last_set = last_set_size(list);
  }
}
