/*
 * Checks pools that cut records from large blocks, and the accounts that the set of pools keeps of
 * those blocks. Allocation can call the host in two ways: a distress hook when memory reaches its
 * limit or runs out, and an interrupt hook that is asked now and then. An answer other than 0 ends
 * the run by throwing KN_RunEnd, which run_end turns into a status. The tests play the host and
 * choose its answers.
 */
#include "runtime/record_pool.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <vector>

#include "runtime/block_cache.h"
#include "runtime/poll_interval.h"

namespace {

// A host that notes what it is told and answers what the test sets.
struct Host {
  // Both hooks return the same answer; 0 lets the run go on.
  std::vector<int32_t> warnings;
  int32_t polls = 0;
  int32_t answer = 0;
};

KN_RunHooks hooks_of(Host& host) {
  KN_RunHooks hooks;
  // The hooks keep this address, so the host must outlive the pools that use them.
  hooks.context = &host;
  hooks.distress = [](int32_t status, void* context) {
    static_cast<Host*>(context)->warnings.push_back(status);
    return static_cast<Host*>(context)->answer;
  };
  hooks.interrupt = [](void* context) {
    ++static_cast<Host*>(context)->polls;
    return static_cast<Host*>(context)->answer;
  };
  return hooks;
}

// The status with which the body ends its run, 0 when it does not.
template <class Body>
int32_t run_end(Body body) {
  try {
    body();
  } catch (const KN_RunEnd& end) {
    return end.status;
  }
  return 0;
}

// The record sizes are set on construction, before KN_PoolSet_Create is called.
struct Pools : KN_PoolSet {
  explicit Pools(int32_t record_size = 48) {
    for (KN_RecordPool& pool : pools) pool.record_size = record_size;
  }
};

// Keeps its records, so the pool has to open new blocks.
void take_blocks(KN_RecordPool& pool, int32_t count) {
  const int32_t enough = pool.block_count + count;
  while (pool.block_count < enough) KN_RecordPool_Alloc(pool);
}

TEST(RecordPool, FillsBlocksAndCountsThem) {
  Pools set(9216);
  KN_PoolSet_Create(set, {});
  std::vector<char*> records;
  for (int k = 0; k < 57; ++k) {
    // Checked before each allocation. A block holds 56 records of 9216 bytes, so the 57th opens
    // the second one.
    EXPECT_EQ(set.memory.allocated, k == 0 ? 0 : 524288);
    records.push_back(static_cast<char*>(KN_RecordPool_Alloc(set[1])));
    std::memset(records.back(), k, 9216);
  }
  EXPECT_EQ(set.memory.allocated, 2 * 524288);
  EXPECT_EQ(set.memory.virtual_bytes, 2 * 524280);
  for (int k = 0; k < 57; ++k) {
    EXPECT_EQ(std::count(records[k], records[k] + 9216, k), 9216) << "record " << k;
  }

  KN_PoolSet_Release(set);
  // A second release finds nothing more to free and leaves the count alone.
  KN_PoolSet_Release(set);
  EXPECT_EQ(set.memory.freed, 2 * 524288);
  // A released pool can be used again, and its new block adds to the running totals.
  KN_RecordPool_Alloc(set[1]);
  EXPECT_EQ(set.memory.allocated, 3 * 524288);
  KN_RecordPool_Release(set[1]);
  EXPECT_EQ(set.memory.freed, 3 * 524288);
}

TEST(RecordPool, ReusesWhatIsGivenBack) {
  Pools set;
  KN_PoolSet_Create(set, {});
  KN_RecordPool& pool = set[9];
  void* first = KN_RecordPool_Alloc(pool);
  for (int k = 0; k < 100000; ++k) {
    void* record = KN_RecordPool_Alloc(pool);
    std::memset(record, 0, pool.record_size);
    KN_RecordPool_Free(pool, record);
  }
  EXPECT_EQ(pool.block_count, 1);

  KN_RecordPool_Free(pool, first);
  // A fresh record does not come from those given back, which have room for only 48 bytes.
  void* head = KN_RecordPool_Alloc_Fresh(pool, 200);
  std::memset(head, 0, 200);
  EXPECT_NE(head, first);
#if !defined(__SANITIZE_ADDRESS__)
  EXPECT_EQ(KN_RecordPool_Alloc(pool), first);
#endif
}

TEST(RecordPool, WarnsOnceWhenTheLimitIsReached) {
  for (const int32_t warning : {OV_ALLOCATION_LIMIT, OV_ALLOCATION_LIMIT_LISTS}) {
    Host host;
    Pools set;
    KN_PoolSet_Create(set, hooks_of(host));
    set.memory.limit = 1e6;
    set[9].warning = warning;
    take_blocks(set[9], 2);
    EXPECT_TRUE(host.warnings.empty());
    take_blocks(set[9], 3);
    // The limit is tested before a block is added. The third block finds 1,048,576 bytes and
    // warns; the limit then stands at 2,621,440, so the fourth and fifth pass silently.
    EXPECT_EQ(host.warnings, std::vector{warning});
    EXPECT_EQ(set.memory.limit, 5 * 524288);
  }
}

TEST(RecordPool, TheHostEndsARunAtTheLimit) {
  Host host;
  host.answer = 77;
  Pools set;
  KN_PoolSet_Create(set, hooks_of(host));
  set.memory.limit = 1e6;
  // Reaches the limit exactly, which is still accepted; the next 8 bytes bring the host in.
  KN_RunMemory_Count(set, 1e6);
  EXPECT_EQ(run_end([&] { KN_RunMemory_Count(set, 8); }), 77);
}

TEST(RecordPool, AsksTheHostOnceInAWhile) {
  Host host;
  Pools set;
  KN_PoolSet_Create(set, hooks_of(host));
  const auto take = [&](int count) {
    for (int k = 0; k < count; ++k) KN_RecordPool_Free(set[3], KN_RecordPool_Alloc(set[3]));
  };
  KN_LastPoll = clock_milliseconds();
  take(4500);
  EXPECT_EQ(host.polls, 0);
  // A poll needs both 4500 rounds and enough time since the last one. Now the time has passed, but
  // the 4499 rounds fall one short.
  KN_LastPoll -= 2 * KN_PollInterval;
  take(4499);
  EXPECT_EQ(host.polls, 0);
  host.answer = 5;
  EXPECT_EQ(run_end([&] { take(1); }), 5);
  // The answer is still 5, but the poll just made starts the interval anew, so the host is not
  // asked.
  EXPECT_EQ(run_end([&] { take(4500); }), 0);
  EXPECT_EQ(host.polls, 1);
}

#if !defined(__SANITIZE_ADDRESS__)
// Lets the process take only a little more memory than it has.
class NarrowAddressSpace {
 public:
  NarrowAddressSpace() {
    getrlimit(RLIMIT_AS, &old_);
    rlim_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    rlimit narrow = old_;
    // The present size, counted in pages of 4096 bytes, plus 64 MiB.
    narrow.rlim_cur = pages * 4096 + (rlim_t{64} << 20);
    setrlimit(RLIMIT_AS, &narrow);
  }
  ~NarrowAddressSpace() { setrlimit(RLIMIT_AS, &old_); }

 private:
  rlimit old_;
};

TEST(RecordPool, EndsTheRunWhenMemoryIsOut) {
  for (int32_t answer : {0, 99}) {
    // Blocks kept in the cache could otherwise serve the pools without new memory from the system.
    KN_BlockCache_Purge();
    Host host;
    host.answer = answer;
    Pools set;
    KN_PoolSet_Create(set, hooks_of(host));
    // 10000 blocks take about 5.2e9 bytes, so this limit is not what stops the run.
    set.memory.limit = 1e12;
    NarrowAddressSpace narrow;
    EXPECT_EQ(run_end([&] { take_blocks(set[9], 10000); }), answer ? answer : OV_OUT_OF_MEMORY);
    EXPECT_EQ(host.warnings, std::vector<int32_t>{OV_OUT_OF_MEMORY});
    EXPECT_TRUE(set.memory.out_of_memory);
  }
  KN_BlockCache_Purge();
}
#endif

}  // namespace
