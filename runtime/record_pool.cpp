/*
 * Holds the slow paths of the record pools: taking and releasing blocks, keeping the run's memory
 * figures and asking the host whether to go on. An allocation that finds no room counts the
 * request, which may warn the host, then takes a block and counts that too; later records are cut
 * from it inline. Whatever ends the run here goes through KN_Abnormal_Exit, which throws. Under
 * the address sanitizer each record is a heap allocation of its own, and blocks exist only as
 * figures.
 */
#include "runtime/record_pool.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "runtime/block_cache.h"
#include "runtime/log.h"
#include "runtime/memory_status.h"
#include "runtime/poll_interval.h"

namespace {

// Warns once in a run, when memory is asked for and the limit is reached already.
void check_limit(KN_PoolSet& set, int32_t warning) {
  // The request at hand is not in these figures yet. With a limit of 1000000, the third block of a
  // run warns: two blocks make 1048576 bytes in use.
  KN_RunMemory& memory = set.memory;
  memory.in_use = memory.allocated - memory.freed;
  if (memory.in_use < memory.limit || memory.limit_warned) return;
  // Set before the host is asked, because the hook's answer may throw.
  memory.limit_warned = true;
  KN_RecordPool_Warn_Limit(set, warning);
}

void count_taken(KN_RunMemory& memory, double bytes) {
  memory.allocated += bytes;
  memory.in_use = memory.allocated - memory.freed;
  memory.peak = std::max(memory.peak, memory.in_use);
  memory.limit = std::max(memory.limit, memory.in_use);
}

void print_shortage(FILE* stream, const char* title, const KN_RunMemory& memory) {
  KN_Log_Print(stream,
               "%s"
               "  Virtual:   %13.0f\n"
               "  Allocated: %13.0f\n"
               "  Freed:     %13.0f\n"
               "  Limit:     %13.0f\n"
               "------------------------------------------\n",
               title, memory.virtual_bytes, memory.allocated, memory.freed, memory.limit);
}

// The host may name the status with which the run ends, but cannot save it.
[[noreturn]] void end_out_of_memory(KN_PoolSet& set) {
  // The flag keeps a second shortage in the same run from being printed and put to the host again.
  if (!set.memory.out_of_memory) {
    set.memory.out_of_memory = true;
    if (KN_Log_Enabled()) {
      print_shortage(stdout, "-- Out of memory --\n", set.memory);
      print_shortage(KN_Log_Stream(), "-- Out of memory -- \n", set.memory);
    }
    KN_RecordPool_Warn_Limit(set, OV_OUT_OF_MEMORY);
  }
  KN_Abnormal_Exit(OV_OUT_OF_MEMORY);
}

// Runs before the block is taken: if the host ends the run here, there is no new block to give
// back.
void count_block_asked(KN_RecordPool& pool) {
  pool.set->memory.virtual_bytes += kPoolRecordBytes;
  check_limit(*pool.set, pool.warning);
}

void count_block_taken(KN_RecordPool& pool) {
  count_taken(pool.set->memory, kPoolBlockBytes);
  ++pool.block_count;
  // What was left of the previous block is given up; its size no longer counts as room.
  pool.room = kPoolRecordBytes;
}

}  // namespace

#if defined(__SANITIZE_ADDRESS__)

// The pool's chain of blocks is here the chain of its records in use. Blocks are only counted, as
// many as the other build takes: a record takes room from the current one and gives it back.

namespace {

// The alignment makes the header's size a multiple of 16, so the record behind it is aligned as
// well.
struct alignas(16) HeapRecord {
  HeapRecord* previous;
  HeapRecord* next;
  int32_t size;
};

void free_blocks(KN_RecordPool& pool) {
  for (HeapRecord* record = static_cast<HeapRecord*>(pool.blocks); record;) {
    std::free(std::exchange(record, record->next));
  }
}

}  // namespace

void* KN_RecordPool_Alloc_Fresh(KN_RecordPool& pool, int32_t size) {
  KN_RecordPool_Count(*pool.set);
  if (pool.room < size) {
    count_block_asked(pool);
    count_block_taken(pool);
  }
  pool.room -= size;
  HeapRecord* record = static_cast<HeapRecord*>(std::malloc(sizeof(HeapRecord) + size));
  // Checked before the chain is touched, so that releasing the pool still finds it whole.
  if (!record) end_out_of_memory(*pool.set);
  *record = {nullptr, static_cast<HeapRecord*>(pool.blocks), size};
  if (record->next) record->next->previous = record;
  pool.blocks = record;
  return record + 1;
}

void* KN_RecordPool_Alloc(KN_RecordPool& pool) {
  return KN_RecordPool_Alloc_Fresh(pool, pool.record_size);
}

void KN_RecordPool_Free(KN_RecordPool& pool, void* address) {
  HeapRecord* record = static_cast<HeapRecord*>(address) - 1;
  if (record->next) record->next->previous = record->previous;
  if (record->previous) {
    record->previous->next = record->next;
  } else {
    pool.blocks = record->next;
  }
  // The size comes from the header, since the pool's record size may have changed in the meantime.
  pool.room += record->size;
  std::free(record);
}

#else

namespace {

// Each block holds the one before it behind its records.
void*& block_link(void* block) {
  return *reinterpret_cast<void**>(static_cast<std::byte*>(block) + kPoolRecordBytes);
}

void free_blocks(KN_RecordPool& pool) {
  for (void* block = pool.blocks; block;) {
    // The link lies inside the block, so it is read before the block goes.
    void* next = block_link(block);
    KN_Block_Free(block);
    block = next;
  }
}

}  // namespace

void* KN_RecordPool_Alloc_Block(KN_RecordPool& pool, int32_t size) {
  count_block_asked(pool);
  void* block = KN_Block_Alloc(kPoolBlockBytes);
  if (!block) end_out_of_memory(*pool.set);
  count_block_taken(pool);
  block_link(block) = pool.blocks;
  pool.blocks = block;
  pool.end = static_cast<std::byte*>(block) + kPoolRecordBytes;
  // The new record is the start of the block. For 40 bytes, 524240 remain, and the next record
  // lies at end - room, 40 bytes in.
  pool.room -= size;
  return block;
}

#endif

KN_PoolSet::KN_PoolSet() {
  for (KN_RecordPool& pool : pools) pool.set = this;
}

KN_PoolSet::~KN_PoolSet() {
  KN_PoolSet_Release(*this);
}

void KN_PoolSet_Create(KN_PoolSet& set, const KN_RunHooks& hooks) {
  set.hooks = hooks;
  KN_Memory_Set_Allocation_Limit(set);
}

// Safe to repeat: the block count is 0 afterwards, so a second call adds nothing to `freed`.
// Without room or a free list, the next allocation has to take a new block.
void KN_RecordPool_Release(KN_RecordPool& pool) {
  free_blocks(pool);
  pool.set->memory.freed += static_cast<double>(pool.block_count) * kPoolBlockBytes;
  pool.end = nullptr;
  pool.room = 0;
  pool.free_list = nullptr;
  pool.block_count = 0;
  pool.blocks = nullptr;
}

void KN_PoolSet_Release(KN_PoolSet& set) {
  for (KN_RecordPool& pool : set.pools) KN_RecordPool_Release(pool);
}

void KN_RecordPool_Warn_Limit(KN_PoolSet& set, int32_t status) {
  if (!set.hooks.distress) return;
  if (int32_t answer = set.hooks.distress(status, set.hooks.context)) KN_Abnormal_Exit(answer);
}

void KN_RunMemory_Count(KN_PoolSet& set, double bytes, int32_t warning) {
  set.memory.virtual_bytes += bytes;
  check_limit(set, warning);
  // Counted after the check, so a single large request below the limit passes without a warning
  // and raises the limit if it goes beyond it.
  count_taken(set.memory, bytes);
}

void KN_Abnormal_Exit(int32_t status) {
  throw KN_RunEnd{status};
}

void KN_RecordPool_Poll(KN_PoolSet& set) {
  // Reset before anything can return or throw: the count is tested for exactly 0 and would
  // otherwise run on below it.
  set.memory.poll_countdown = KN_PollRecords;
  if (!set.hooks.interrupt || !KN_Poll_Is_Due()) return;
  if (int32_t answer = set.hooks.interrupt(set.hooks.context)) KN_Abnormal_Exit(answer);
}

void KN_Memory_Print_Stats(const KN_PoolSet& set) {
  if (!KN_Log_Enabled()) return;
  const KN_RunMemory& memory = set.memory;
  // Megabytes are decimal here: one block of 524288 bytes prints as 0.524288.
  KN_Log_Print(set.hooks.log,
               "  Total Bytes Virtual: %f mb\n"
               "  Total Bytes Allocated: %f mb\n"
               "  Total Bytes Freed: %f mb\n"
               "  Allocation Limit: %f mb\n"
               "  Allocation Peak: %f mb\n"
               "\n",
               memory.virtual_bytes / 1e6, memory.allocated / 1e6, memory.freed / 1e6,
               memory.limit / 1e6, memory.peak / 1e6);
}
