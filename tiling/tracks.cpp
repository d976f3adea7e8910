/*
 * Decides how many tracks a machine gets, and runs a body on that many at once. Each track leaves
 * its status in a slot of its own, so a failure waits until all tracks have ended; then the
 * calling thread logs the slots and throws one. A body that needs a context builds a
 * KN_TrackContext, which copies the operation's settings and counts and takes slot 1 on the copy.
 */
#include "tiling/tracks.h"

#include <algorithm>
#include <span>

#include "host/callbacks.h"
#include "platform/machine.h"
#include "platform/parallel.h"

namespace {

constexpr KN_Status kNoSuchCount{-1, -1};
constexpr int32_t kTrackSlot = 1;

// A null title suppresses the report. Only Seams replaces the other two texts.
struct ReportTexts {
  const char* title;
  const char* track = "Track";
  const char* rule = "============================";
};

ReportTexts texts_of(KN_TrackReport report) {
  switch (report) {
    case KN_TrackReport::Tiles:
      return {"Tile"};
    case KN_TrackReport::Seams:
      return {"Dissolve", "File", "=================================="};
    case KN_TrackReport::Batches:
      return {"Batch"};
    case KN_TrackReport::Stretches:
      return {"Stretch"};
    case KN_TrackReport::None:
      break;
  }
  return {nullptr};
}

void print_report(const ReportTexts& texts, std::span<const KN_Status> statuses) {
  if (!texts.title || !KN_Log_Enabled()) return;
  FILE* log = KN_Log_Stream();
  KN_Log_Print(log, "\n==== %s Track States ======\n", texts.title);
  for (int32_t track = 0; const KN_Status& status : statuses)
    KN_Log_Print(log, "     %s %d, %d/%d\n", texts.track, ++track, status.kind, status.code);
  KN_Log_Print(log, "%s\n", texts.rule);
}

template <class... Callbacks>
void copy_callbacks(KN_HostCallbacks& to, const KN_HostCallbacks& from, Callbacks... callbacks) {
  ((to.*callbacks.plain = from.*callbacks.plain), ...);
  ((to.*callbacks.extended = from.*callbacks.extended), ...);
}

// Other tracks count features meanwhile, under the host lock; all else stays as it is while they
// run.
void KN_Track_Copy_Run_Settings(KN_Context& track, const KN_Context& operation) {
  using namespace KN_Callback;
  track.user = operation.user;
  copy_callbacks(track.callbacks, operation.callbacks, Fid_Get_New, Class_Add_Feature, Class_HasZM,
                 Interrupt_Call, Progress_Call);
  track.settings = operation.settings;
  track.output.upper_segments = operation.output.upper_segments;
  track.output.lower_segments = operation.output.lower_segments;
  track.progress.suppressed = operation.progress.suppressed;
  track.model = operation.model;
  track.buffer.globe = operation.buffer.globe;
  track.buffer.data_extent = operation.buffer.data_extent;

  // Held to the end of the function, so the four counts belong to one moment. Counts not named
  // here get their defaults.
  const auto turn = KN_Host_Turn();
  const KN_ContextCounts& counts = operation.counts;
  track.counts = {.features_loaded = counts.features_loaded,
                  .features_updated = counts.features_updated,
                  .features_added = counts.features_added,
                  .features_deleted = counts.features_deleted};
}

// The try covers the copying as well as the allocation; failures other than bad_alloc pass
// unchanged.
std::unique_ptr<KN_Context> new_track_context(const KN_Context& operation) try {
  auto context = std::make_unique<KN_Context>();
  KN_Track_Copy_Run_Settings(*context, operation);
  return context;
} catch (const std::bad_alloc&) {
  throw KN_STATUS_NO_TRACK_MEMORY;
}

}  // namespace

int32_t KN_Tracks_For_Cores(int32_t cores) {
  return cores < 4 ? 1 : cores < 8 ? 4 : cores < kMostTracks ? 8 : kMostTracks;
}

// Two tracks for each core, from four cores on. The log shows the count before it is doubled.
int32_t KN_Tracks_Get_Count(int32_t processors, bool hyper_threading) {
  // 12 processors with hyper-threading are 6 cores, which give 4 and, doubled, 8 tracks. With 16,
  // the 8 cores would give 16, which is cut to 10.
  const int32_t cores = hyper_threading ? processors / 2 : processors;
  const int32_t count = KN_Tracks_For_Cores(cores);
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(),
                 "\n-- NumLogicalCPUs %d\n-- NumPhysicalCPUs %d\n-- NumTracks %d\n", processors,
                 cores, count);
  return count == 1 ? 1 : std::min(2 * count, kMostTracks);
}

int32_t KN_Tracks_Get_Count() {
  return KN_Tracks_Get_Count(machine_processors(), machine_hyper_threading());
}

void KN_Tracks_Require_Count(int32_t count) {
  if (count != 1 && count != 4 && count != 8 && count != kMostTracks) throw kNoSuchCount;
}

void KN_Tracks_Run(int32_t count, KN_TrackReport report,
                   const std::function<void(int32_t track)>& body) {
  // Must come first, since the count bounds the indexes into both fixed arrays.
  if (count < 1 || count > kMostTracks) throw kNoSuchCount;
  KN_Status slots[kMostTracks];
  bool refused[kMostTracks] = {};
  // Each task writes only its own elements, so the arrays need no lock; they are read after the
  // wait. Tasks count from 0, tracks from 1.
  parallel_invoke(count, [&](int32_t task) {
    const KN_RoleChange<bool> track(KN_ThisThread.on_track, true);
    const KN_RefusalWatch watch;
    const auto run = [&] { body(task + 1); };
    const auto answer = [&] { return run(), KN_OK; };
    slots[task] = report == KN_TrackReport::Tiles ? KN_Guarded(answer) : KN_Run_Operation(run);
    refused[task] = watch.host_refused();
  });
  // KN_ThisThread belongs to one thread, so refusals seen on other threads are carried over here,
  // at most one for each track.
  KN_ThisThread.refusals += std::ranges::count(refused, true);

  const std::span statuses(slots, count);
  // Slots are in track order: if tracks 2 and 5 fail, track 2's status is thrown, whichever failed
  // first.
  const auto failure = std::ranges::find_if_not(statuses, &KN_Status::ok);
  const bool failed = failure != statuses.end();
  if (failed || report != KN_TrackReport::Stretches) print_report(texts_of(report), statuses);
  if (failed) throw *failure;
}

// The slot refers to the context, so context_ must stay declared before slot_: it is built first
// and destroyed last.
KN_TrackContext::KN_TrackContext(const KN_Context& operation)
    : context_(new_track_context(operation)), slot_(*context_, kTrackSlot) {}
