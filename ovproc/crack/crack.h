#pragma once

// Makes the segments of a run planar within the cluster tolerance. A crack pass cuts segments where
// others end or cross; a cluster pass merges vertices that lie close together; they alternate until
// nothing changes any more.

#include "ovproc/base/work_area.h"

enum class OvCrackStatus : int32_t {
  unstable = 0,
  foot_splits = 1,    // not stable, but only ends were fitted
  stable_splits = 2,  // stable, segments were cut at ends
  stable = 3,
  overflow = 4,  // too many segments in one cell
};

// One crack pass. `limit_chains` arms the test for overfull cells; `split` is set when a segment
// was cut and left alone otherwise.
OvCrackStatus ov_crack_run(OvWorkArea& work, int32_t iteration, bool limit_chains, bool& split);

// One crack pass that only cuts true crossings: the repair after a last cluster pass.
bool ov_crack_crossings(OvWorkArea& work);

// One cluster pass; answers how many merges it made.
int32_t ov_cluster_run(OvWorkArea& work);

// A cluster pass on cleared weights that pushes apart what it may not merge; answers merges and
// repels together.
int32_t ov_cluster_merge_repel_run(OvWorkArea& work);

// How the loop differs between the kinds of runs.
struct OvPlanarOptions {
  int32_t equalize_after = 6;  // iterations after which ranks no longer count
  int32_t max_iterations = 10;
  bool limit_chains = true;   // in the first pass
  bool refine_grid = false;   // on overflow, where the request allows it
  bool final_cluster = true;  // one more cluster pass unless the last crack pass was stable
  // Told after every iteration; not 0 ends the run with that status. May be null.
  int32_t (*progress)(OvWorkArea& work, int32_t steps) = nullptr;
};

// The whole phase. Leaves the iterations and what they did in work.counts. 0 or a status.
int32_t ov_crack_cluster(OvWorkArea& work, const OvPlanarOptions& options);
