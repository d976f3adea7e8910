/*
 * Runs the batches of a table until none is left: one after another, in waves, or on tracks that
 * each fetch their next batch. A failure that smaller batches may cure gets its batch divided; any
 * other is thrown and ends the loop. Tracks touch the table under KN_ActionLock, while a wave
 * leaves it alone until all its runs are over.
 */
#include "tiling/batch_loops.h"

#include <algorithm>
#include <vector>

#include "host/progress.h"
#include "runtime/lent_value.h"
#include "runtime/log.h"
#include "tiling/tracks.h"

namespace {

constexpr int32_t kOverloads[] = {KN_RUN_DIVIDE, KN_STATUS_CHANNEL_TOO_LONG, OV_CRACK_OVERFLOW,
                                  OV_ALLOCATION_LIMIT_LISTS};

class StepCycle {
 public:
  explicit StepCycle(const KN_BatchLoop& loop)
      : context_(*loop.graph.context), quiet_runs_(context_.progress.suppressed, true) {
    KN_Progress_Set_Steps(context_, &loop.graph, static_cast<int32_t>(loop.table.untaken.size()));
  }
  // Also runs when a failure is thrown out of a loop, so the steps are ended either way.
  ~StepCycle() { KN_Progress_End_Steps(context_); }
  StepCycle(const StepCycle&) = delete;
  StepCycle& operator=(const StepCycle&) = delete;

  void step() const { KN_Progress_Steps_Completed(context_, 1); }

 private:
  // Declared before quiet_runs_, whose initializer reads it.
  KN_Context& context_;
  const KN_LentValue<bool> quiet_runs_;
};

KN_Status attempt(const KN_BatchLoop& loop, KN_BatchJob& job) {
  return KN_Run_Operation([&] {
    const KN_CountedOperation counted;
    loop.run(job);
  });
}

// Throws the failure unless smaller batches may help.
void divide_after(const KN_BatchLoop& loop, const KN_BatchJob& job, KN_Status failure) {
  const bool overloaded =
      failure.code == loop.further_overload || std::ranges::count(kOverloads, failure.code);
  // A batch is divided only if the failure is an overload, its job is not yet writing and it can
  // still be parted.
  if (!overloaded || job.writing || !job.batch.is_divisible()) throw failure;
  KN_BatchTable_Divide(loop.table, job.batch);
}

std::vector<KN_BatchJob> take_wave(KN_BatchTable& table) {
  std::vector<KN_BatchJob> wave;
  // Tracks count from 1 without gaps, so the job of track n is at n - 1, which the wave relies on.
  for (int32_t track = 1; track <= kBatchesInWave; ++track)
    if (const auto batch = KN_BatchTable_Pop(table)) wave.push_back({*batch, track});
  return wave;
}

std::optional<KN_BatchJob> take_on_track(KN_BatchTable& table, int32_t track) {
  // Held for the pop and its log line together, so the log shows batches in the order they were
  // taken.
  const KN_LockGuard action(KN_ActionLock);
  const auto batch = KN_BatchTable_Pop(table);
  if (!batch) return std::nullopt;
  const KN_BatchJob job{*batch, track};
  KN_BatchTrack_Log_Action(job, "Pop");
  return job;
}

}  // namespace

void KN_Batches_Run_In_Sequence(const KN_BatchLoop& loop) {
  // Made before the first pop, because it counts the untaken batches.
  const StepCycle cycle(loop);
  while (const auto batch = KN_BatchTable_Pop(loop.table)) {
    KN_BatchJob job{*batch, 0};
    const KN_Status status = attempt(loop, job);
    if (!status.ok()) divide_after(loop, job, status);
    cycle.step();
  }
}

void KN_Batches_Run_In_Waves(const KN_BatchLoop& loop) {
  const StepCycle cycle(loop);
  while (!loop.table.untaken.empty()) {
    std::vector<KN_BatchJob> wave = take_wave(loop.table);
    KN_Status statuses[kBatchesInWave];
    // Each track writes only its own status, so no lock is needed.
    KN_Tracks_Run(static_cast<int32_t>(wave.size()), KN_TrackReport::None,
                  [&](int32_t track) { statuses[track - 1] = attempt(loop, wave[track - 1]); });
    // Judged in track order once all have run; the first failure that cannot be divided hides
    // later ones.
    for (const KN_BatchJob& job : wave) {
      const KN_Status status = statuses[job.track - 1];
      if (!status.ok()) divide_after(loop, job, status);
      cycle.step();
    }
  }
}

void KN_Batches_Run_On_Tracks(const KN_BatchLoop& loop, int32_t tracks) {
  const StepCycle cycle(loop);
  KN_Tracks_Run(tracks, KN_TrackReport::Batches, [&](int32_t track) {
    // A track that finds the table empty stops for good. Parts made later still find a taker,
    // since the track that divided comes back here.
    while (auto job = take_on_track(loop.table, track)) {
      const KN_Status status = attempt(loop, *job);
      if (status.ok()) continue;
      const KN_LockGuard action(KN_ActionLock);
      divide_after(loop, *job, status);
      KN_BatchTrack_Log_Action(*job, "Divide");
    }
  });
}

void KN_BatchTrack_Log_Action(const KN_BatchJob& job, const char* action) {
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(job.track), "-- Batch Action Track %d %s Batch %d --\n", job.track,
                 action, job.batch.number);
}
