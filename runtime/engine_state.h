#pragma once

// What the whole process shares: start count, open contexts, the log switch.

#include <atomic>
#include <cstdint>

#include "runtime/ptr_list.h"

struct KN_Context;

struct KN_EngineState {
  std::atomic<int32_t> starts{0};
  KN_PtrList<KN_Context>* contexts = nullptr;  // null until one is opened
  std::atomic<int32_t> active_operations{0};   // logging is off while two or more run
  std::atomic<bool> log_switch_read{false};
  std::atomic<bool> logging{false};
};

KN_EngineState& KN_EngineState_Get();

// Three doubles that the first measurement of the machine's memory leaves for later ones; the first
// is -1 until then.
void KN_EngineState_Store_Memory_Baseline(const double* baseline);
void KN_EngineState_Load_Memory_Baseline(double* baseline);
