#pragma once

// Cuts a list of features, instead of the plane, into batches of about equal segment counts.

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

struct KN_BatchEntry {
  int64_t id;  // in the operation's input cache
  int32_t segments;
};

struct KN_BatchList {
  std::vector<KN_BatchEntry> entries;
  int64_t segments = 0;  // of all entries
  bool shuffles = true;  // before it is cut, so that features of one heap meet in no batch
};

void KN_BatchList_Add(KN_BatchList& list, int64_t id, int32_t segments);

// Consecutive entries of the list; `last` is one of them.
struct KN_Batch {
  int32_t first, last;
  int32_t number = 0;  // from 1, in the order in which batches are taken

  bool is_divisible() const { return last > first; }
};

// The batches that nobody has taken yet. There is no lock: tracks use it under KN_ActionLock.
struct KN_BatchTable {
  std::map<int32_t, int32_t> untaken;  // the last entry by the first
  int32_t taken = 0;
};

// ---- Targets: how many segments close a batch. Never 0.

// For areas: a thirtieth of the list. A very long list gets a fixed target and is not shuffled.
int32_t KN_BatchList_Area_Target(KN_BatchList& list);

// For lines and points, whose every run carries all areas: up to `batches` runs, and the fewer the
// larger the areas are. Writes the figures to the engine log.
int32_t KN_BatchList_Print_Statistics(const KN_BatchList& list, int64_t area_segments,
                                      int32_t batches);

// ---- Batches

// A batch ends with the entry that takes it over the target. Entries without segments at the end of
// the list are in none. The shuffle is the same on every machine.
KN_BatchTable KN_BatchList_Cut_Batches(KN_BatchList& list, int32_t target);

// Takes the batch with the lowest first entry.
std::optional<KN_Batch> KN_BatchTable_Pop(KN_BatchTable& table);

// Puts a divisible batch back as two halves, of which the first is the larger.
void KN_BatchTable_Divide(KN_BatchTable& table, const KN_Batch& batch);

// Divides the first batch again and again until there are so many, or it has a single entry.
void KN_BatchTable_Divide_Up_To(KN_BatchTable& table, int32_t batches);
