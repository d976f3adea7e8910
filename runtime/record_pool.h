#pragma once

// The small records of a processor run. Each kind of record has a pool that hands them out from
// 512 KB blocks, counts the memory against the run's allocation limit, warns the host once when the
// limit is reached and asks it every few thousand records whether to go on.
//
// A record given back is the next one handed out. Nothing returns to the system before its pool is
// released; KN_PoolSet_Release, or the set's end, releases them all. What ends the run is thrown as
// KN_RunEnd. One run and one thread use a pool set at a time.

#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "runtime/status.h"

constexpr int32_t kPoolKinds = 19;
constexpr int32_t kPoolBlockBytes = 524288;   // as taken from the block cache
constexpr int32_t kPoolRecordBytes = 524280;  // of which hold records
constexpr int32_t kPoolPollEvery = 4500;      // records between two looks at the clock

// The memory of a run, in bytes. Other allocators of the run count themselves here too.
struct KN_RunMemory {
  double freed = 0;
  double allocated = 0;
  double in_use = 0;  // as of the last allocation
  double peak = 0;
  double virtual_bytes = 0;  // all records' room ever taken; never decreases
  double limit = 0;          // rises with what is in use beyond it
  bool out_of_memory = false;
  bool limit_warned = false;
  int32_t poll_countdown = kPoolPollEvery;
};

// How a run reaches its host. Any hook may be null.
struct KN_RunHooks {
  int32_t (*distress)(int32_t status, void* context) = nullptr;  // not 0: end the run with it
  int32_t (*interrupt)(void* context) = nullptr;                 // not 0: end the run with it
  void* context = nullptr;
  void (*store_baseline)(const double* baseline) = nullptr;
  void (*load_baseline)(double* baseline) = nullptr;
  bool halve_limit = false;  // runs on parallel tracks
  bool log_run = false;
  FILE* log = nullptr;
};

struct KN_PoolSet;

struct KN_RecordPool {
  std::byte* end = nullptr;               // of the newest block
  int64_t room = 0;                       // bytes before `end` that no record has taken yet
  void* free_list = nullptr;              // linked through the records' first 8 bytes
  int32_t record_size = 0;                // set before the first record; may change between them
  int32_t warning = OV_ALLOCATION_LIMIT;  // with which the host hears that the limit is reached
  int32_t block_count = 0;
  void* blocks = nullptr;  // newest first
  KN_PoolSet* set = nullptr;
};

struct KN_PoolSet {
  KN_RunMemory memory;
  KN_RunHooks hooks;
  KN_RecordPool pools[kPoolKinds];

  KN_PoolSet();
  ~KN_PoolSet();
  KN_PoolSet(const KN_PoolSet&) = delete;
  KN_PoolSet& operator=(const KN_PoolSet&) = delete;

  KN_RecordPool& operator[](int32_t kind) { return pools[kind - 1]; }  // from 1 on
};

// Starts the accounting of a run: takes the hooks, sets the allocation limit from the machine's
// memory, leaves the pools as they are.
void KN_PoolSet_Create(KN_PoolSet& set, const KN_RunHooks& hooks);

// Give all blocks of one pool or of all pools back. The accounting goes on, record sizes stay, and
// the next allocation starts the pool again.
void KN_RecordPool_Release(KN_RecordPool& pool);
void KN_PoolSet_Release(KN_PoolSet& set);

// Asks the distress hook whether the run may go on after `status`; returns only if it may.
void KN_RecordPool_Warn_Limit(KN_PoolSet& set, int32_t status);

// Counts memory that the run takes outside its pools, with the same warnings as for a new block;
// call it before taking the memory. What is given back is added to memory.freed.
void KN_RunMemory_Count(KN_PoolSet& set, double bytes, int32_t warning = OV_ALLOCATION_LIMIT);

[[noreturn]] void KN_Abnormal_Exit(int32_t status);

void KN_Memory_Print_Stats(const KN_PoolSet& set);

// The slow ways of the allocation below.
void KN_RecordPool_Poll(KN_PoolSet& set);
void* KN_RecordPool_Alloc_Block(KN_RecordPool& pool, int32_t size);

// Records are what a run counts to know when to ask its host whether to go on. A loop that takes
// none counts its rounds.
inline void KN_RecordPool_Count(KN_PoolSet& set) {
  if (--set.memory.poll_countdown == 0) [[unlikely]]
    KN_RecordPool_Poll(set);
}

// KN_RecordPool_Alloc hands out a record of the pool's size. KN_RecordPool_Alloc_Fresh passes the
// free list over, for records of another size than those that may lie there.
#if defined(__SANITIZE_ADDRESS__)
// Here each record comes from the heap, so that a stale pointer is caught; free lists stay empty.
void* KN_RecordPool_Alloc_Fresh(KN_RecordPool& pool, int32_t size);
void* KN_RecordPool_Alloc(KN_RecordPool& pool);
void KN_RecordPool_Free(KN_RecordPool& pool, void* record);
#else
inline void* KN_RecordPool_Alloc_Fresh(KN_RecordPool& pool, int32_t size) {
  KN_RecordPool_Count(*pool.set);
  if (pool.room < size) [[unlikely]]
    return KN_RecordPool_Alloc_Block(pool, size);
  void* record = pool.end - pool.room;
  pool.room -= size;
  return record;
}

inline void* KN_RecordPool_Alloc(KN_RecordPool& pool) {
  void* record = pool.free_list;
  if (!record) return KN_RecordPool_Alloc_Fresh(pool, pool.record_size);
  KN_RecordPool_Count(*pool.set);
  pool.free_list = *static_cast<void**>(record);
  return record;
}

inline void KN_RecordPool_Free(KN_RecordPool& pool, void* record) {
  *static_cast<void**>(record) = pool.free_list;
  pool.free_list = record;
}
#endif
