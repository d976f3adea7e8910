/*
 * Numbers finished features and hands them to the host, to a queue or to a point store, under
 * KN_HostLock. Areas and lines from the engine's writers gather in a KN_TrackOutput, which passes
 * them on in batches through KN_Track_Add_Feature; the exported calls reach the same functions one
 * feature at a time. Both draw numbers from one counter in the class's context.
 */
#include "tiling/base/parallel_features.h"

#include "host/run_status.h"
#include "request/feature_cache.h"
#include "runtime/locks.h"
#include "runtime/open_records.h"
#include "runtime/status.h"
#include "runtime/thread_role.h"
#include "tiling/base/feature_cache.h"

namespace {

// A track tries to reach the host whenever it has so many features more, and waits for it once they
// take so much room: about what a tile gives.
constexpr std::size_t kBatch = 256;
// Compared after a feature has been added, so the gathered bytes can exceed 4 MiB by the last
// feature.
constexpr std::size_t kMostBytes = 4 << 20;

// The frame of the exported functions, which any thread of the host may call.
template <class Body>
KN_Status under_host_lock(KN_Class* cls, Body&& body) noexcept {
  // The class is checked before the lock is taken, so the bodies can dereference it.
  return KN_Guarded([&] {
    KN_Required(cls);
    const KN_LockGuard host(KN_HostLock);
    body();
    return KN_OK;
  });
}

template <class Record>
Record& given(Record* record) {
  if (!record) throw KN_STATUS_NULL_ITEM;
  return *record;
}

}  // namespace

KN_ClassRunInfo KN_Class_Get_Run_Info(KN_Class& cls) {
  const KN_LockGuard host(KN_HostLock);  // the first description may rank the class in its graph
  const KN_FeatureClass described = KN_Class_Describe(cls);
  return {&cls, described.number, KN_FTYPE{described.kind}, described.weight, described.xy_rank};
}

int32_t KN_Track_Next_Number(const KN_Class& cls, int32_t features) {
  const auto turn = KN_Host_Turn();
  int32_t& counter = cls.graph->context->output.parallel_features;
  // Answers the last number of a block: from 10, a call for 5 features answers 15, and the block
  // is 11 to 15. Near the top the counter restarts, so INT32_MAX is followed by 1 and numbers can
  // come again.
  if (counter > INT32_MAX - features) counter = 0;
  return counter += features;
}

bool KN_Track_Queues_Feature(const KN_Class& cls, const KN_Feature& feature) {
  return cls.graph->context->output.queue_parallel_adds || feature.parentage;
}

// KN_HostLock must stay recursive, since hand_over and the exported functions hold it already when
// they call this. The queue may be null as long as the feature is not queued.
void KN_Track_Add_Feature(KN_Class& cls, KN_Feature& feature, knfeaturecache* queue) {
  const KN_LockGuard host(KN_HostLock);
  feature.id = KN_Track_Next_Number(cls);
  if (KN_Track_Queues_Feature(cls, feature))
    knfeaturecache_Add_Feature(given(queue), feature, KN_CACHE_ALL_ROWS);
  else
    KN_Check(KN_Class_Add_Feature(&cls, &feature));
}

KN_TrackOutput::KN_TrackOutput(KN_Class& cls, knfeaturecache* queue)
    : cls_(cls), queue_(queue), gathered_(kMostBytes) {}

void KN_TrackOutput::take(KN_ResultWriter& writer) {
  KN_Tile_Note_Output(*writer.images[0]);
  gathered_.add(writer.feature);
  KN_ResultWriter_Release_Feature(writer);

  // The lock is tried at 256, 512 and so on. If another thread holds it, the track goes on until
  // the bytes reach the limit, and then hand_over waits. What is left after the last take needs a
  // call of hand_over, for no destructor makes it.
  const bool is_full = gathered_.bytes() >= kMostBytes;
  if (!is_full && gathered_.features().size() % kBatch != 0) return;
  const std::unique_lock host(KN_HostLock, std::try_to_lock);
  if (host || is_full) hand_over();
}

void KN_TrackOutput::hand_over() {
  // Clears on a throw too, or features already added before the failure would be added again by
  // the next call.
  struct Clearing {
    KN_FeatureCopies& copies;
    ~Clearing() { copies.clear(); }
  } const at_end{gathered_};
  const KN_LockGuard host(KN_HostLock);
  for (KN_Feature& feature : gathered_.features()) KN_Track_Add_Feature(cls_, feature, queue_);
}

void KN_Track_Add_Point(KN_Feature& feature, KN_TileFeatureCache& store,
                        const KN_ClassRunInfo& output) {
  const KN_LockGuard host(KN_HostLock);
  feature.id = KN_Track_Next_Number(*output.cls);
  KN_TileFeatureCache_Add_Point_PRL(
      store, {output.number, output.kind, output.weight, output.xy_rank}, feature);
}

// ---- Exported

KN_Status KN_Fid_Get_New_PRL(KN_Class* cls, int64_t* fid) {
  return under_host_lock(cls,
                         [&] { KN_Check(KN_Fid_Get_New(cls->graph->context, cls, &given(fid))); });
}

KN_Status KN_Class_HasZM_PRL(void* track_context, KN_Class* cls, int32_t* has_z, int32_t* has_m) {
  return under_host_lock(cls, [&] {
    KN_ContextOutput& output = KN_Required_Context(track_context).output;
    KN_Check(KN_Class_HasZM(cls, &given(has_z), &given(has_m)));
    output.has_z = *has_z != 0;
    output.has_m = *has_m != 0;
  });
}

KN_Status KN_Class_Add_Area_Feature_PRL(KN_Class* cls, KN_Feature* feature, knfeaturecache* queue) {
  return under_host_lock(cls, [&] { KN_Track_Add_Feature(*cls, given(feature), queue); });
}

KN_Status KN_Class_Add_Line_Feature_PRL(KN_Class* cls, KN_Feature* feature, knfeaturecache* queue) {
  return KN_Class_Add_Area_Feature_PRL(cls, feature, queue);
}

KN_Status KN_Class_Add_Point_Feature_PRL(KN_Class* cls, KN_Feature* feature,
                                         KN_TileFeatureCache* store, const KN_ClassRunInfo* info) {
  return under_host_lock(cls, [&] {
    KN_ClassRunInfo output = given(info);
    // The caller's description is copied, and its class replaced by the one passed, so that number
    // and store entry concern the same class.
    output.cls = cls;
    KN_Track_Add_Point(given(feature), given(store), output);
  });
}

// Goes straight to the class, with neither the store nor the test for queueing.
KN_Status KN_Class_Add_Point_Feature_NoDelay_PRL(KN_Class* cls, KN_Feature* feature) {
  return under_host_lock(cls, [&] {
    given(feature).id = KN_Track_Next_Number(*cls);
    KN_Check(KN_Class_Add_Feature(cls, feature));
  });
}
