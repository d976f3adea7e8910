/*
 * Holds the state that the whole process shares, and the memory baseline, which has a lock of its
 * own.
 */
#include "runtime/engine_state.h"

#include <algorithm>
#include <mutex>

namespace {

std::mutex baseline_mutex;
double memory_baseline[3] = {-1, 0, 0};

}  // namespace

KN_EngineState& KN_EngineState_Get() {
  static KN_EngineState state;
  return state;
}

void KN_EngineState_Store_Memory_Baseline(const double* baseline) {
  const std::lock_guard lock(baseline_mutex);
  std::copy_n(baseline, 3, memory_baseline);
}

void KN_EngineState_Load_Memory_Baseline(double* baseline) {
  // Under the lock, a reader cannot get a mix of two baselines.
  const std::lock_guard lock(baseline_mutex);
  std::copy_n(memory_baseline, 3, baseline);
}
