/*
 * Chooses between a driver that runs on parallel tracks and one that runs in sequence, runs it,
 * and passes queued results on to the host. A call enters through KN_Tiled_Dispatch, which turns
 * whatever happens below it into one status. The choice starts from the settings, and properties
 * of the operation, its options or its input can then only take the tracks away. What the overlap
 * test finds goes along to the parallel driver. The drains number the features, or get identifiers
 * for them, and stop at the first refusal.
 */
#include "tiling/dispatch.h"

#include <algorithm>

#include "glenvor/host_data.h"
#include "platform/settings.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/input_statistics.h"
#include "tiling/tracks.h"

namespace {

constexpr int32_t kLeastTrackLogs = 4;  // the seams of areas take so many tracks

void print(const char* text) {
  if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "%s", text);
}

void print_header(const KN_Dispatch& dispatch, const KN_OverlayOptions& options, bool parallel) {
  if (!KN_Log_Enabled()) return;
  constexpr char kRule[] = "===============================================";
  KN_Log_Print(KN_Log_Stream(), "\n\n%s\n== %s\n%s\n", kRule, dispatch.name, kRule);
  print(parallel ? "\nUsing parallel...\n" : "Using sequential...\n");
  if (dispatch.prints_options)
    KN_Print_Overlay_Options(options.type, options.planarity, options.parts);
}

// Whether the call goes to the tracks, and what the overlap test has found.
bool goes_parallel(const KN_Dispatch& dispatch, const KN_TiledCall& call,
                   KN_OverlapStatus& overlap) {
  const KN_OverlayOptions& options = call.options;
  const int32_t factor = call.input->graph->context->settings.parallel_factor;
  // Either the setting or a factor of KN_ALL_PROCESSORS is enough, but suits_tracks can still
  // veto; an operation without that function has no objection.
  bool parallel = (KN_Registry_Get_Parallel() || factor == KN_ALL_PROCESSORS) &&
                  (!dispatch.suits_tracks || dispatch.suits_tracks(call));
  // This prints the first choice, so a log can say parallel here and then switch to sequential
  // below.
  print_header(dispatch, options, parallel);
  if (!parallel) return false;

  const auto switch_off = [&](const char* reason) {
    print(reason);
    print("switching to sequential...\n");
    parallel = false;
  };
  if (dispatch.single_parts_in_sequence && options.parts == KN_OPTION_PARTS_SINGLE)
    switch_off("\nSingle part option not implemented");
  if (dispatch.filled_gaps_in_sequence && options.gaps == KN_OPTION_GAPS_FILL)
    switch_off("\nNo gaps option not implemented");
  // Without this test, as for a clip, the overlap stays KN_OVERLAP_NONE as the caller set it.
  if (dispatch.heaps_in_sequence && options.type != KN_OPTION_CLIP)
    overlap = KN_Input_Stats_Heavy_Overlap_Test(*call.input, *call.overlay, call.extent);
  if (overlap == KN_OVERLAP_HEAVY) switch_off("\nHeavy overlap, ");
  return parallel;
}

KN_Status run_parallel(const KN_Dispatch& dispatch, const KN_TiledCall& call,
                       KN_OverlapStatus overlap) {
  const int32_t tracks = KN_Tracks_Get_Count();
  // With logging on, 2 tracks open 4 logs and 10 tracks open 10; with it off, the count is 0 and
  // none are opened or closed.
  const int32_t logs = KN_Log_Enabled() ? std::max(tracks, kLeastTrackLogs) : 0;
  if (logs) KN_Check(KN_LogFile_Open_Tracks(logs));
  const KN_Status status = dispatch.parallel(tracks, call, overlap);
  if (logs) KN_LogFile_Close_Tracks(logs);
  return status;
}

KN_Status choose_and_run(const KN_Dispatch& dispatch, const KN_TiledCall& call) {
  const KN_ProfileScope clock("function");
  // Must come before decide, which goes through the input and the output without looking.
  for (KN_Class* cls : {call.input, call.overlay, call.output}) KN_Required(cls);
  const auto decide = [&](KN_OverlapStatus& overlap) {
    const KN_BusyContext busy(*call.input->graph->context);  // a failed driver must find it idle
    if (dispatch.checks_tolerance) KN_Tiling_Check_Tolerance_Ratio(*call.output);
    return goes_parallel(dispatch, call, overlap);
  };
  KN_OverlapStatus overlap = KN_OVERLAP_NONE;
  return decide(overlap) ? run_parallel(dispatch, call, overlap) : dispatch.sequential(call);
}

}  // namespace

const KN_Mbr& KN_Required_Extent(const KN_Mbr* extent) {
  if (!extent) throw KN_STATUS_NO_EXTENT;
  return *extent;
}

bool KN_Registry_Get_Parallel() {
  // A missing setting counts as 0, which means off.
  return engine_setting("Parallel").value_or(0) > 0;
}

// A status that the driver returns does not cut the profile report short, whereas a throw does and
// arrives in `own`, which takes precedence.
KN_Status KN_Tiled_Dispatch(const KN_Dispatch& dispatch, const KN_TiledCall& call) noexcept {
  KN_Status of_driver = KN_OK;
  const KN_Status own = KN_Run_Operation([&] {
    of_driver = choose_and_run(dispatch, call);
    KN_ProfileClock_End_Report();
  });
  return own.ok() ? of_driver : own;
}

// The queue has to be finished before its feature count is read as the total.
void KN_Tracks_Drain(knfeaturecache& queue, bool asks_identifiers, KN_STATUS refusal) {
  knfeaturecache_Finish(queue);
  KN_Tracks_Drain(queue.cls, queue.features, asks_identifiers, refusal,
                  [&] { return knfeaturecache_Next_Feature_For_Class(queue, false); });
  knfeaturecache_Release_Feature(queue);
}

void KN_Tracks_Drain(KN_Class& output, int32_t total, bool asks_identifiers, KN_STATUS refusal,
                     const std::function<KN_Feature*()>& next) {
  constexpr int32_t kLogEvery = 5000;
  constexpr char kTitle[] = "\n== Output =======================\n\n";
  if (KN_Log_Enabled() && !asks_identifiers) KN_Log_Print(stdout, kTitle);
  print(kTitle);
  int64_t added = 0;
  while (KN_Feature* feature = next()) {
    // Numbers run from 1 in queue order, so a total of 12,000 logs at 5,000, 10,000 and 12,000.
    if (!asks_identifiers) feature->id = ++added;
    const bool is_last = added == total;
    if ((feature->id % kLogEvery == 0 || is_last) && KN_Log_Enabled())
      KN_Log_Print(KN_Log_Stream(), "%lld/%d\n", static_cast<long long>(feature->id), total);
    if (asks_identifiers && !KN_Fid_Get_New(output.graph->context, &output, &feature->id).ok())
      throw refusal;
    feature->second_id = 0;
    // Features added before a refusal are not taken back here.
    if (!KN_Class_Add_Feature(&output, feature).ok()) throw refusal;
  }
}
