/*
 * Numbers features in order of arrival and finds them again by key in one of two ways. While keys
 * come in strictly ascending order, a binary search over the entries is enough and there are no
 * slots. The first key out of order, or the first record without a host feature, builds a hash
 * table with linear probing, and from then on keys are looked up there. Removal only clears
 * has_key, so a number found by key counts only after that mark has been tested.
 */
#include "host/id_map.h"

#include <algorithm>
#include <tuple>

#include "runtime/out_of_memory.h"
#include "runtime/status.h"

namespace {

constexpr int32_t kAllocationSite = 1093;
// Must be a power of two: tables grow by doubling, and the probing masks with size - 1.
constexpr std::size_t kFirstSlots = 16;

auto key_of(const KN_IdEntry& entry) {
  return std::tie(entry.class_number, entry.id);
}

bool key_before(const KN_IdEntry& a, const KN_IdEntry& b) {
  return key_of(a) < key_of(b);
}

// Neighbouring identifiers, which hosts often give one after the other, share a line of slots.
constexpr int32_t kNeighbourBits = 4;

// The low four bits of the identifier become the low bits of the hash, and the rest is mixed with
// the class number. Identifiers 32 to 47 of one class thus differ only in those bits and start at
// 16 adjacent slots.
uint32_t key_hash(const KN_IdEntry& key) {
  uint64_t bits =
      static_cast<uint64_t>(key.id >> kNeighbourBits) + key.class_number * 0x9e3779b97f4a7c15;
  bits = (bits ^ (bits >> 32)) * 0xd6e8feb86659fd93;
  bits = (bits ^ (bits >> 32)) * 0xd6e8feb86659fd93;
  const uint64_t neighbour = key.id & ((1 << kNeighbourBits) - 1);
  return static_cast<uint32_t>(bits >> 32 << kNeighbourBits | neighbour);
}

// The slot of a key, or the free slot where it belongs.
std::size_t slot_of(const KN_IdMap& map, uint32_t hash, const KN_IdEntry& key) {
  // Needs a table that is not empty. At least half of its slots are free, which ends the probing
  // for an absent key.
  const std::size_t mask = map.slots.size() - 1;
  std::size_t at = hash & mask;
  for (; map.slots[at].number; at = (at + 1) & mask)
    if (map.slots[at].hash == hash && key_of(map.entries[map.slots[at].number - 1]) == key_of(key))
      break;
  return at;
}

void take_slot(KN_IdMap& map, KN_IdMap::Slot taken) {
  const std::size_t mask = map.slots.size() - 1;
  std::size_t at = taken.hash & mask;
  while (map.slots[at].number) at = (at + 1) & mask;
  map.slots[at] = taken;
  ++map.slots_taken;
}

// Makes sure that there is a free slot for one more key.
void grow_slots(KN_IdMap& map) {
  // 16 slots take 8 keys; for the ninth, 2 * 9 exceeds 16 and the table doubles.
  if (2 * (map.slots_taken + 1) <= map.slots.size()) return;
  const bool first = map.slots.empty();
  std::size_t size = std::max(kFirstSlots, 2 * map.slots.size());
  while (first && size < 4 * map.entries.size()) size *= 2;
  // Allocated before the map changes, so a failure here leaves the old slots in use.
  std::vector<KN_IdMap::Slot> old(size);
  old.swap(map.slots);
  map.slots_taken = 0;
  for (const KN_IdMap::Slot& slot : old)
    if (slot.number) take_slot(map, slot);
  // Only the first build reads the entries; keys removed before it get no slot.
  for (int32_t n = 1; first && n <= map.count(); ++n)
    if (map.entries[n - 1].has_key) take_slot(map, {key_hash(map.entries[n - 1]), n});
}

int32_t append(KN_IdMap& map, const KN_IdEntry& entry, bool has_key) {
  if (map.entries.size() >= INT32_MAX) throw SkipListError{};
  map.entries.push_back(entry);
  map.entries.back().has_key = has_key;
  return map.count();
}

// The number of the newest feature that has or had the key, or 0.
int32_t find_number(const KN_IdMap& map, const KN_IdEntry& key) {
  if (!map.slots.empty()) return map.slots[slot_of(map, key_hash(key), key)].number;
  // Removed entries keep their key, so the order that this search needs survives removals.
  const auto found = std::lower_bound(map.entries.begin(), map.entries.end(), key, key_before);
  const bool exact = found != map.entries.end() && key_of(*found) == key_of(key);
  return exact ? static_cast<int32_t>(found - map.entries.begin()) + 1 : 0;
}

int32_t add(KN_IdMap& map, const KN_IdEntry& entry) {
  if (map.slots.empty() && (map.entries.empty() || key_before(map.entries.back(), entry)))
    return append(map, entry, true);
  // Comes before the reference to the slot is taken, since growing replaces the slots; append
  // touches the entries alone.
  grow_slots(map);
  const uint32_t hash = key_hash(entry);
  KN_IdMap::Slot& slot = map.slots[slot_of(map, hash, entry)];
  if (slot.number && map.entries[slot.number - 1].has_key) return slot.number;
  const int32_t number = append(map, entry, true);
  // A removed key that returns takes over its old slot, which is counted already. The test needs
  // the number that the next line overwrites.
  map.slots_taken += !slot.number;
  slot = {hash, number};
  return number;
}

}  // namespace

int32_t KN_IdMap_Add(KN_IdMap& map, const KN_IdEntry& entry) {
  return KN_Insert_At_Site(kAllocationSite, [&] { return add(map, entry); });
}

int32_t KN_IdMap_Add_Record(KN_IdMap& map, int32_t class_number) {
  return KN_Insert_At_Site(kAllocationSite, [&] {
    grow_slots(map);
    return append(map, {.class_number = class_number}, false);
  });
}

void KN_IdMap_Remove(KN_IdMap& map, int32_t class_number, int64_t id) {
  const int32_t number = KN_IdMap_Find_Key(map, class_number, id);
  if (!number) throw KN_STATUS_NOT_IN_MAP;
  // The slot stays taken, so keys that were probed past it can still be found.
  map.entries[number - 1].has_key = false;
}

const KN_IdEntry* KN_IdMap_Find_Record(const KN_IdMap& map, int64_t number) {
  return number >= 1 && number <= map.count() ? &map.entries[number - 1] : nullptr;
}

int32_t KN_IdMap_Find_Key(const KN_IdMap& map, int32_t class_number, int64_t id) {
  const int32_t number = find_number(map, {.class_number = class_number, .id = id});
  return number && map.entries[number - 1].has_key ? number : 0;
}

bool KN_IdMap_Mark_Seen(KN_IdMap& map, int64_t id) {
  const int32_t before = map.count();
  KN_IdMap_Add(map, {.class_number = 1, .id = id});
  return map.count() == before;
}

std::vector<int32_t> KN_IdMap_In_Key_Order(const KN_IdMap& map) {
  std::vector<int32_t> numbers;
  for (int32_t number = 1; number <= map.count(); ++number)
    if (map.entries[number - 1].has_key) numbers.push_back(number);

  const auto before = [&](int32_t a, int32_t b) {
    return key_before(map.entries[a - 1], map.entries[b - 1]);
  };
  // Keys that arrived in ascending order need no sorting. Present keys are unique, so ties cannot
  // arise.
  if (!std::is_sorted(numbers.begin(), numbers.end(), before))
    std::sort(numbers.begin(), numbers.end(), before);
  return numbers;
}
