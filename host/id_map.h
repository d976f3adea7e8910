#pragma once

// Which host feature stands behind a feature number. Features are numbered from 1 in the order in
// which they arrive; the processor reports these numbers, and the map turns them back into class
// and identifier.
//
// Removing a feature takes away its key alone: writers remove what they have written and see what
// is left, while the number still leads to the entry. Entries never move. Missing memory throws
// KN_STATUS_BOOKKEEPING_MEMORY.

#include <cstdint>
#include <deque>
#include <vector>

struct KN_IdEntry {
  int32_t class_number = 0;
  int64_t id = 0;
  int64_t second_id = 0;
  int32_t part = 0;          // the host's; in a tile a mark: whether other tiles load it too
  int32_t first_record = 0;  // of its geometry in the class image's table
  int32_t mode = 0;          // a KN_WRITE_BACK, if any; the rule of an error feature
  bool has_key = false;      // false once removed, and for records without a host feature
};

// As long as the keys arrive in ascending order the entries themselves are searched. After that
// slots lead from a key's hash to the newest feature that had the key.
struct KN_IdMap {
  struct Slot {
    uint32_t hash = 0;
    int32_t number = 0;  // 0 marks a free slot
  };

  std::deque<KN_IdEntry> entries;  // feature n at n - 1
  std::vector<Slot> slots;         // none, or a power of two of which at most half are taken
  std::size_t slots_taken = 0;

  int32_t count() const { return static_cast<int32_t>(entries.size()); }
};

// Numbers a feature. A key (class number, identifier) that is present keeps its number and entry.
int32_t KN_IdMap_Add(KN_IdMap& map, const KN_IdEntry& entry);

// Takes a number for a record that has no host feature.
int32_t KN_IdMap_Add_Record(KN_IdMap& map, int32_t class_number);

// Throws KN_STATUS_NOT_IN_MAP when the key is absent.
void KN_IdMap_Remove(KN_IdMap& map, int32_t class_number, int64_t id);

// The entry of a number, removed or not; null when no feature has it.
const KN_IdEntry* KN_IdMap_Find_Record(const KN_IdMap& map, int64_t number);

// The number of a key, or 0.
int32_t KN_IdMap_Find_Key(const KN_IdMap& map, int32_t class_number, int64_t id);

// For maps that serve as a set of identifiers: whether the identifier came before.
bool KN_IdMap_Mark_Seen(KN_IdMap& map, int64_t id);

// The numbers of all features that have their key, by class number, then identifier.
std::vector<int32_t> KN_IdMap_In_Key_Order(const KN_IdMap& map);
