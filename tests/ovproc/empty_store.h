#pragma once

#include "ovproc/base/work_area.h"

// An empty store, still without its frame, for the run's parameters as they stand now.
inline void restart_store(OvWorkArea& work) {
  KN_PoolSet_Release(work.pools);
  ov_start_pools(work);
  work.store = {};
  ov_ugrid_clear(work.grid);
  ov_yskip_init_levels(work);
  ov_yskip_init_bones(work);
}
