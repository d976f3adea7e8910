/*
 * Collects features with their segment counts, chooses how many segments fill a batch and cuts the
 * list into stretches of consecutive entries. The list is filled first, then the target is chosen,
 * which may switch the shuffle off, and only then is the list cut. The table maps the first entry
 * of a batch to its last, so batches are popped in list order, and a popped batch can go back as
 * two halves.
 */
#include "tiling/batch_plan.h"

#include <algorithm>
#include <cinttypes>
#include <new>

#include "platform/random.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kTargetInPlaceOfNone = 2;
constexpr int32_t kAreaBatches = 30;
constexpr int64_t kMostShuffledSegments = 100'000'000;
constexpr int32_t kLongListTarget = 100'000;
constexpr int32_t kAreaSegmentWeight = 128;

// The result is also used as a divisor and so must not be 0: 2999 segments in 30 batches give 99,
// while 20 in 30 would give 0 and get 2 instead.
int32_t target_of(int64_t segments, int32_t batches) {
  const int64_t target = std::min<int64_t>(segments / batches, INT32_MAX);
  return target == 0 ? kTargetInPlaceOfNone : static_cast<int32_t>(target);
}

// Every entry leaves its place.
void shuffle(std::vector<KN_BatchEntry>& entries) {
  RandomGenerator random;
  for (int64_t i = std::ssize(entries) - 1; i > 0; --i)
    std::swap(entries[i], entries[random.small() % i]);
}

void add_batch(KN_BatchTable& table, int32_t first, int32_t last) try {
  table.untaken.emplace(first, last);
} catch (const std::bad_alloc&) {
  throw KN_STATUS_NO_BATCH_TABLE;
}

}  // namespace

void KN_BatchList_Add(KN_BatchList& list, int64_t id, int32_t segments) try {
  list.entries.push_back({id, segments});
  list.segments += segments;
} catch (const std::bad_alloc&) {
  throw KN_STATUS_NO_BATCH_LIST;
}

// ---- Targets

int32_t KN_BatchList_Area_Target(KN_BatchList& list) {
  if (list.segments <= kMostShuffledSegments) return target_of(list.segments, kAreaBatches);
  list.shuffles = false;
  return kLongListTarget;
}

int32_t KN_BatchList_Print_Statistics(const KN_BatchList& list, int64_t area_segments,
                                      int32_t batches) {
  // An area segment weighs as much as 128 of the list: 50,000 line and 100,000 area segments in
  // 1000 batches give a target of 12,850, and so about 3 batches.
  const int32_t target = target_of(list.segments + kAreaSegmentWeight * area_segments, batches);
  const int64_t features = std::ssize(list.entries);
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(),
                 "\n\nBatch Statistics\n"
                 "=====================================\n"
                 "  Total line segments: %" PRId64 "\n  Total area segments: %" PRId64
                 "\n  Average segments per features: %" PRId64
                 "\n  Number of line features: %" PRId64
                 "\n  Target segments in batch: %d\n  Initial number of batches: %" PRId64
                 "\n-------------------------------------\n",
                 list.segments, area_segments, features ? list.segments / features : 0, features,
                 target, list.segments / target);
  return target;
}

// ---- Batches

KN_BatchTable KN_BatchList_Cut_Batches(KN_BatchList& list, int32_t target) {
  if (list.shuffles) shuffle(list.entries);
  KN_BatchTable table;
  const auto count = static_cast<int32_t>(list.entries.size());
  int32_t first = 0;
  int64_t sum = 0;
  for (int32_t entry = 0; entry < count; ++entry) {
    sum += list.entries[entry].segments;
    // With a target of 10, entries of 4, 5, 3 and 6 segments add up to 4, 9 and 12, which closes a
    // batch of entries 0 to 2; the 6 becomes the last batch after the loop.
    if (sum <= target) continue;
    add_batch(table, first, entry);
    first = entry + 1;
    sum = 0;
  }
  if (sum != 0) add_batch(table, first, count - 1);
  return table;
}

std::optional<KN_Batch> KN_BatchTable_Pop(KN_BatchTable& table) {
  if (table.untaken.empty()) return std::nullopt;
  const auto taken = table.untaken.extract(table.untaken.begin());
  return KN_Batch{taken.key(), taken.mapped(), ++table.taken};
}

// The batch must have been popped before, as emplace does not replace a key that is still there.
// Entries 4 to 8 become 4 to 6 and 7 to 8.
void KN_BatchTable_Divide(KN_BatchTable& table, const KN_Batch& batch) {
  const int32_t middle = batch.first + (batch.last - batch.first) / 2;
  add_batch(table, batch.first, middle);
  add_batch(table, middle + 1, batch.last);
}

void KN_BatchTable_Divide_Up_To(KN_BatchTable& table, int32_t batches) {
  // The lower half is again the first batch: entries 0 to 15, divided up to 4, end as 0 to 1, 2 to
  // 3, 4 to 7 and 8 to 15.
  while (!table.untaken.empty() && std::ssize(table.untaken) < batches) {
    const KN_Batch batch = *KN_BatchTable_Pop(table);
    if (!batch.is_divisible()) return add_batch(table, batch.first, batch.last);
    KN_BatchTable_Divide(table, batch);
  }
}
