#include <algorithm>

#include "ovproc/crack/crack.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kMaxIterations = 10;

// Where hundreds of segments lie within the tolerance of each other, as around a point in which
// they meet, a vertex on one cuts its neighbours, whose new vertices cut others in turn. Nearly all
// of them merge in the end. So a crack pass gives way to clustering once it has so many merges in
// sight for each segment. On maps there are one or two.
constexpr int64_t kManyMerges = 16;
constexpr int64_t kFewSegments = 1000;  // never take long

struct PlanarRun {
  OvWorkArea& work;
  const OvPlanarOptions& options;
  bool limit_chains;
  int64_t most_merges;  // that a crack pass may have in sight
  int32_t iteration = 0;
  int32_t reported = 0;  // steps
  OvCrackStatus status = OvCrackStatus::unstable;
};

// Parallel tracks keep to their own logs.
bool on_track(const OvWorkArea& work) {
  return work.log != KN_Log_Stream();
}

void print(const OvWorkArea& work, const char* name, int32_t value) {
  if (!ov_logging(work)) return;
  if (on_track(work)) {
    KN_Log_Print(work.log, "%s%d\n", name, value);
  } else {
    KN_Log_Print_Both("%s%d\n", name, value);
  }
}

void print_title(const OvWorkArea& work) {
  if (!ov_logging(work)) return;
  KN_Log_Section(work.log, "CLUSTERING-CRACKING");
  if (on_track(work)) {
    KN_Log_Print(work.log, "\n");
  } else {
    KN_Log_Print_Both("\n");
  }
}

// Some callers take a crowded cell as a reason to divide the data. All others go on: the cells
// follow the extent, so that a town and one stray feature are enough to crowd one. So does a tile
// that was divided for that reason: lines that run through all of it crowd its quarters as well.
bool limits_first_pass(const OvWorkArea& work, const OvPlanarOptions& options) {
  const OverlayControlData& request = work.params->request;
  const bool is_last_tile = work.params->tiled_run && request.TileLock;
  return options.limits_chains && !work.params->grid_refined &&
         request.CrackRetryMode != OV_RETRY_WITH_TOLERANCE &&
         !(request.CrackRetryMode == OV_RETRY_ON_FINER_GRID && is_last_tile);
}

void report(PlanarRun& run, int32_t steps) {
  run.reported += steps;
  if (run.options.progress) run.options.progress(run.work, steps);
}

// Whether it merged anything.
bool cluster(OvWorkArea& work) {
  const bool merged = ov_cluster_run(work) > 0;
  work.counts.merged |= merged;
  return merged;
}

// A tile that needs no result from a dense spot, or is divided there, does not wait for it.
bool fails_when_crowded(const PlanarRun& run) {
  const OvParamBlock& params = *run.work.params;
  return run.limit_chains && params.tiled_run && params.request.CrackRetryMode == OV_RETRY_NEVER;
}

// Clusters whenever a crack pass gives up, until one has gone through the whole store. That soon
// happens, since each may find more than the last: every clustering moves things a little further.
OvCrackStatus whole_pass(PlanarRun& run) {
  OvWorkArea& work = run.work;
  for (;; run.most_merges *= 4) {
    const OvCrackStatus status =
        ov_crack_run(work, run.iteration, run.limit_chains, work.counts.split, run.most_merges);
    if (status != OvCrackStatus::crowded) return status;
    if (fails_when_crowded(run)) return OvCrackStatus::overflow;
    cluster(work);
  }
}

void crack(PlanarRun& run) {
  OvWorkArea& work = run.work;
  OvParamBlock& params = *work.params;
  run.status = whole_pass(run);
  run.limit_chains = false;
  if (run.status != OvCrackStatus::overflow) return;
  if (!run.options.refines_grid || params.request.CrackRetryMode != OV_RETRY_ON_FINER_GRID)
    throw OV_CRACK_OVERFLOW;
  params.grid_refined = true;
  ov_ugrid_size(work);
  crack(run);
}

void iterate(PlanarRun& run) {
  const OvPlanarOptions& options = run.options;
  while (run.status < OvCrackStatus::stable_splits || run.iteration < options.min_iterations) {
    ++run.iteration;
    if (run.iteration > options.patient_iterations) {
      if (run.status == OvCrackStatus::foot_splits) return;
      if (options.equalizes) ov_store_equalize_vertices(run.work);
    }
    if (run.iteration > kMaxIterations) return;
    print(run.work, "  Iteration: ", run.iteration);
    if (run.iteration > 1) cluster(run.work);
    crack(run);
    report(run, 1);
    if (options.logs_status) {
      print(run.work, "  CrackStatus: ", static_cast<int32_t>(run.status));
    }
  }
}

void repel(PlanarRun& run) {
  OvWorkArea& work = run.work;
  if (!run.options.repels || !work.params->markers.extra_merge_repel) return;
  ov_store_clear_vertex_weights(work);
  work.counts.merged |= ov_cluster_merge_repel_run(work) > 0;
  crack(run);
}

// A merge can still move a segment over another one, and no crack pass follows.
void finish(PlanarRun& run) {
  OvWorkArea& work = run.work;
  const bool settled = run.status == OvCrackStatus::stable ||
                       (run.status == OvCrackStatus::unstable && !run.options.merges_unstable);
  if (!settled && cluster(work)) work.counts.split |= ov_crack_crossings(work);
}

}  // namespace

void ov_crack_cluster(OvWorkArea& work, const OvPlanarOptions& options) {
  print_title(work);
  ov_ugrid_fit(work);
  PlanarRun run{.work = work,
                .options = options,
                .limit_chains = limits_first_pass(work, options),
                .most_merges = kManyMerges * (work.store.sequence + kFewSegments)};
  iterate(run);
  repel(run);
  finish(run);
  work.counts.iterations = run.iteration;
  work.counts.crack_status = static_cast<int32_t>(run.status);
  if (!on_track(work)) print(work, "NumIterations ", run.iteration);
  report(run, kMaxIterations - run.reported);
}

void ov_crack_cluster_boxes(OvWorkArea& work) {
  ov_crack_cluster(work, {.min_iterations = 1,
                          .patient_iterations = 7,
                          .equalizes = false,
                          .limits_chains = false,
                          .repels = false,
                          .merges_unstable = false});
}
