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
  crowded = 5,   // gave up, with more merges in sight than allowed
};

// One crack pass. `limit_chains` arms the test for overfull cells; `split` is set when a segment
// was cut and left alone otherwise. Beyond `most_merges` a pass gives up and wants clustering
// first.
OvCrackStatus ov_crack_run(OvWorkArea& work, int32_t iteration, bool limit_chains, bool& split,
                           int64_t most_merges = INT64_MAX);

// One crack pass that only cuts where segments cross or touch: the repair after a last cluster
// pass.
bool ov_crack_crossings(OvWorkArea& work);

// One cluster pass; answers how many merges it made.
int32_t ov_cluster_run(OvWorkArea& work);

// A cluster pass on cleared weights that pushes apart what it may not merge; answers merges and
// repels together.
int32_t ov_cluster_merge_repel_run(OvWorkArea& work);

// How the loop differs between the kinds of runs. It ends once a crack pass finds the segments
// stable, or after ten iterations. The request's switches for retries apply to all.
struct OvPlanarOptions {
  int32_t min_iterations = 2;
  int32_t patient_iterations = 6;  // after these, passes that only fit ends are good enough ...
  bool equalizes = true;           // ... and vertices lose their ranks and weights
  bool limits_chains = true;       // a crowded cell ends the run, if the request asks for it
  bool refines_grid = false;       // may retry with a finer grid
  bool repels = true;              // pushes vertices apart, where the run's markers ask for it
  bool merges_unstable = true;     // clusters once more also after an unstable last crack pass
  bool logs_status = true;
  // Told one step after every iteration and at the end what is left of ten. May be null.
  void (*progress)(OvWorkArea& work, int32_t steps) = nullptr;
};

// The whole phase. Leaves the iterations and what they did in work.counts, and frees what only it
// needs. Throws OV_CRACK_OVERFLOW for a crowded cell, if that ends the run.
void ov_crack_cluster(OvWorkArea& work, const OvPlanarOptions& options);

// The phase of the small run over the layers' boxes.
void ov_crack_cluster_boxes(OvWorkArea& work);
