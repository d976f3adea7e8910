#pragma once

// The kinds of records that a processor run takes from its pools.

#include "runtime/record_pool.h"

enum OvPool : int32_t {
  OV_POOL_GRID_CELLS = 1,
  OV_POOL_GRID_DIRECTORY = 2,
  OV_POOL_CELL_CHAIN = 3,
  OV_POOL_SWEEP = 4,
  OV_POOL_COVER = 5,
  OV_POOL_FACE = 6,
  OV_POOL_CLASS_RECORD = 8,
  OV_POOL_HALF_SEGMENT = 9,  // a segment's two halves with its record
  OV_POOL_LIST_HEADER = 11,
  OV_POOL_CLASS_ENTRY = 12,
  OV_POOL_BONES = 13,  // nodes of the store's index
  OV_POOL_CLUSTER = 14,
  OV_POOL_ARC = 15,
  OV_POOL_TRIPLE = 16,
  OV_POOL_VERTEX = 18,
  OV_POOL_VERTEX_ATTR = 19,
};

// Gives the store's and the lists' pools their record sizes, and the lists a warning of their own.
// Call it once KN_PoolSet_Create has started the run's accounting, before any record is taken.
void ov_pools_set_sizes(KN_PoolSet& pools);

// Releases what crack and cluster passes have filled: cells, chains and clusters.
void ov_pools_release_work(KN_PoolSet& pools);

// A record of a kind, not cleared. The pool's records are as large as the largest type taken.
template <class T>
T* ov_take(KN_PoolSet& pools, OvPool kind) {
  return static_cast<T*>(KN_RecordPool_Alloc(pools[kind]));
}

inline void ov_give_back(KN_PoolSet& pools, OvPool kind, void* record) {
  KN_RecordPool_Free(pools[kind], record);
}

// Ends the run because a number of the processor's would grow too large (OV_TOO_MANY_...). The host
// hears of it first and may choose another status.
[[noreturn]] inline void ov_end_at_limit(KN_PoolSet& pools, int32_t status) {
  KN_RecordPool_Warn_Limit(pools, status);
  KN_Abnormal_Exit(status);
}
