#pragma once

// The run of one batch: its features are loaded from the operation's cache, overlaid with all areas
// and written. Failures are thrown.

#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "request/feature_cache.h"
#include "tiling/batch_loops.h"
#include "tiling/tracks.h"

constexpr int32_t kBatchSlot = 1;  // of the channel cache in which a run lies

// The finished image of a batch's features, in the context's current channel cache. Features
// without parts are passed over. The cache is finished.
KN_BlockPtr<KN_ClassImage> KN_Batch_Load(KN_Context& context, knfeaturecache& input,
                                         const KN_BatchList& list, const KN_Batch& batch);

// Where the runs of an operation leave their results. Tracks may share it.
class KN_BatchOutput {
 public:
  // `reached_host` is set before the host is offered a feature.
  KN_BatchOutput(KN_Class& cls, int32_t slot, bool& reached_host)
      : cache_(cls, slot), reached_host_(reached_host) {}

  KN_Class& cls() const { return cache_.cls; }

  // Both give the feature the running number. The first keeps it with all its rows.
  void stage(const KN_Batch& batch, KN_Feature& feature);
  void add_at_once(KN_Feature& feature);

  // Adds what was staged under new identifiers, by the batches' first entries and within a batch as
  // it was written. Throws `refusal`, unless that is 0, in place of a failure of the host.
  void drain(KN_STATUS refusal);

 private:
  void number(KN_Feature& feature) const;

  knfeaturecache cache_;
  std::map<int32_t, std::vector<int64_t>> staged_;  // identifiers by their batch's first entry
  bool& reached_host_;
};

enum class KN_BatchLoopKind { sequence, waves, tracks };

// What the runs of one operation share. Both caches are finished; tracks read them under
// KN_ActionLock.
struct KN_BatchedWork {
  KN_BatchLoopKind loop;
  KN_OPTION type;  // clip or intersection
  bool multi_part;
  knfeaturecache& input;
  knfeaturecache& areas;
  const KN_BatchList& list;
  KN_BatchOutput& output;
};

// Loads the areas once and runs one batch after the other against them; a batch leaves no channel
// behind. In sequence it works on the operation's context, else on one of its own.
class KN_BatchWorker {
 public:
  explicit KN_BatchWorker(const KN_BatchedWork& work);
  void run(KN_BatchJob& job);

 private:
  std::unique_lock<KN_Lock> turn_to_read() const;
  KN_BlockPtr<KN_ClassImage> load_areas() const;

  const KN_BatchedWork& work_;
  std::optional<KN_TrackContext> private_;
  std::optional<KN_OperationSlot> slot_;
  KN_Context* context_;
  KN_BlockPtr<KN_ClassImage> areas_;
};
