#include "runtime/memory_status.h"

#include "platform/machine.h"
#include "runtime/context.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"

namespace {

constexpr double kMillion = 1e6;
constexpr double kLimitShare = 0.6;  // of the usable memory

// What an overlay takes, in millions of bytes.
constexpr double kMillionsPerSegment = 0.00025463;
constexpr double kMillionsAtLeast = 5.0468977;
constexpr double kMillionsAtMost = 8000;

// The least limits of a context and of a run. Below them no tile would fit, into however many it is
// split.
constexpr double kLeastMillions = 20, kLeastRunBytes = 5e6;

// As the engine state keeps it: three doubles.
struct Baseline {
  double unusable_page_file = -1;  // until measured
  double available_virtual = 0;
  double fifth_of_available = 0;
};

Baseline load_baseline(const KN_RunHooks& hooks) {
  double values[3] = {-1, 0, 0};
  if (hooks.load_baseline) hooks.load_baseline(values);
  return {values[0], values[1], values[2]};
}

void store_baseline(const KN_RunHooks& hooks, const Baseline& baseline) {
  const double values[3] = {baseline.unusable_page_file, baseline.available_virtual,
                            baseline.fifth_of_available};
  if (hooks.store_baseline) hooks.store_baseline(values);
}

void print_status(FILE* log, const MachineMemory& machine, const Baseline& baseline,
                  double available) {
  KN_Log_Print(log,
               "\n__INITIAL MEMORY STATUS X64_______________\n\n"
               "  TotalPhys:     %6.2f\n"
               "  AvailPhys:     %6.2f\n"
               "  TotalPageFile: %6.2f\n"
               "  AvailPageFile: %6.2f\n"
               "  TotalVirtual:  %6.2f\n"
               "  AvailVirtual:  %6.2f\n"
               "  AvailCRTMem    %6.2f\n"
               "  UnusablePageFile %6.2f\n"
               "  Avail:         %6.2f\n"
               "  ---------------------------\n",
               machine.total_physical / kMillion, machine.available_physical / kMillion,
               machine.total_page_file / kMillion, machine.available_page_file / kMillion,
               machine.total_virtual / kMillion, machine.available_virtual / kMillion, -1.0,
               baseline.unusable_page_file / kMillion, available / kMillion);
}

double allocation_limit(const KN_MemoryStatus& status, bool halved) {
  const double limit = kLimitShare * status.usable();
  return halved ? limit / 2 : limit;
}

void print_limit(FILE* log, double limit) {
  KN_Log_Print(log, "  AllocationLimit: %6.2f\n\n", limit / kMillion);
}

bool estimate_fits(KN_Context& context, bool halved) {
  double& limit = context.memory.allocation_limit;
  if (limit == 0) {
    const double bytes = allocation_limit(KN_Memory_Query_Status(), halved);
    if (KN_Log_Enabled()) print_limit(KN_Log_Stream(), bytes);
    limit = std::max(bytes / kMillion, kLeastMillions);
  }
  const double need = context.counts.segment_estimate * kMillionsPerSegment + kMillionsAtLeast;
  return need <= limit && need <= kMillionsAtMost;
}

}  // namespace

KN_MemoryStatus KN_Memory_Query_Status(const KN_RunHooks& hooks) {
  const MachineMemory machine = machine_memory();
  const double page_file = machine.available_page_file;
  const double addresses = machine.available_virtual;

  Baseline baseline = load_baseline(hooks);
  if (baseline.unusable_page_file < 0) {
    baseline = {std::max(0.0, page_file - addresses), addresses,
                std::min(addresses, page_file) / 5};
    store_baseline(hooks, baseline);
  }
  double available = page_file - baseline.unusable_page_file;
  if (addresses > available) available = std::min(addresses, page_file);

  if (hooks.log_run && KN_Log_Enabled()) print_status(hooks.log, machine, baseline, available);
  return {available, machine.available_physical};
}

KN_MemoryStatus KN_Memory_Query_Status() {
  KN_RunHooks hooks;
  hooks.store_baseline = KN_EngineState_Store_Memory_Baseline;
  hooks.load_baseline = KN_EngineState_Load_Memory_Baseline;
  hooks.log_run = true;
  hooks.log = KN_Log_Stream();
  return KN_Memory_Query_Status(hooks);
}

void KN_Memory_Set_Allocation_Limit(KN_PoolSet& set) {
  set.memory = {};
  // Blocks that the pools still hold are counted as freed when they go.
  for (const KN_RecordPool& pool : set.pools) {
    set.memory.allocated += static_cast<double>(pool.block_count) * kPoolBlockBytes;
  }
  set.memory.limit = std::max(
      kLeastRunBytes, allocation_limit(KN_Memory_Query_Status(set.hooks), set.hooks.halve_limit));
  if (set.hooks.log_run && KN_Log_Enabled()) print_limit(set.hooks.log, set.memory.limit);
}

bool KN_Memory_Estimate_Fits(KN_Context& context) {
  return estimate_fits(context, false);
}

bool KN_Memory_Estimate_Fits_PRL(KN_Context& context) {
  return estimate_fits(context, context.memory.parallel_tiling);
}
