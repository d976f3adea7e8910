#pragma once

// How much memory a run may take, from what the machine has now and had at the first look.

#include <algorithm>

#include "runtime/record_pool.h"

struct KN_Context;

struct KN_MemoryStatus {
  double available;  // bytes the process can still get
  double available_physical;

  double usable() const { return std::min(available, available_physical); }
};

// Measures; the first measurement of a process is kept as its baseline through the hooks. Without
// baseline hooks the baseline counts as unmeasured.
KN_MemoryStatus KN_Memory_Query_Status(const KN_RunHooks& hooks);

// The same outside a run, with the engine's own baseline and log.
KN_MemoryStatus KN_Memory_Query_Status();

// Starts the accounting of a run anew and sets its limit.
void KN_Memory_Set_Allocation_Limit(KN_PoolSet& set);

// Whether the segments that the context's current input is estimated to have fit in memory. The
// limit is derived once for each context, by whichever of the two is asked first.
bool KN_Memory_Estimate_Fits(KN_Context& context);
bool KN_Memory_Estimate_Fits_PRL(KN_Context& context);  // on parallel tracks
