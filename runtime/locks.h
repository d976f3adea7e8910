#pragma once

// The process-wide locks. All but the engine's own are re-entrant. Hold them with a guard, and take
// them in the order action, input, host.

#include <mutex>

using KN_Lock = std::recursive_mutex;
using KN_LockGuard = std::lock_guard<KN_Lock>;

extern KN_Lock KN_ActionLock;       // what parallel tracks share: tile and batch actions
extern KN_Lock KN_InputLock;        // parallel tile input
extern KN_Lock KN_HostLock;         // host callbacks made from parallel tracks
extern KN_Lock KN_CounterLock;      // the descending temporary-identifier counter
extern KN_Lock KN_MemoryCacheLock;  // every allocation of every memory cache
