/*
 * Starts a run's record accounting with the hooks of its request, and allows log lines only when
 * both the run and the engine want them.
 */
#include "ovproc/base/work_area.h"

#include "ovproc/base/pools.h"
#include "runtime/log.h"

bool ov_logging(const OvWorkArea& work) {
  return work.params->log_run && KN_Log_Enabled();
}

void ov_start_pools(OvWorkArea& work) {
  const OverlayControlData& request = work.params->request;
  // Passes work.log as it stands now, so params and log must be set before.
  KN_PoolSet_Create(work.pools, {.distress = request.DistressHook,
                                 .interrupt = request.InterruptHook,
                                 .context = request.ProgressImage,
                                 .store_baseline = request.StoreBaselineHook,
                                 .load_baseline = request.LoadBaselineHook,
                                 .halve_limit = work.params->halves_limit,
                                 .log_run = work.params->log_run,
                                 .log = work.log});
  ov_pools_set_sizes(work.pools);
}
