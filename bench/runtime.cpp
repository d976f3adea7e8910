#include <benchmark/benchmark.h>

#include <vector>

#include "runtime/record_pool.h"

namespace {

constexpr int kRecords = 10000;

// Records from fresh blocks, as the input stage takes them.
void pool_fresh_records(benchmark::State& state) {
  KN_PoolSet set;
  KN_PoolSet_Create(set, {});
  set.memory.limit = 1e12;
  KN_RecordPool& pool = set[9];
  pool.record_size = 48;
  for (auto _ : state) {
    for (int k = 0; k < kRecords; ++k) benchmark::DoNotOptimize(KN_RecordPool_Alloc(pool));
    KN_RecordPool_Release(pool);
  }
  state.SetItemsProcessed(state.iterations() * kRecords);
}
BENCHMARK(pool_fresh_records);

// Records that return and come again, as the sweeps use them.
void pool_reused_records(benchmark::State& state) {
  KN_PoolSet set;
  KN_PoolSet_Create(set, {});
  KN_RecordPool& pool = set[4];
  pool.record_size = 24;
  std::vector<void*> records(kRecords);
  for (auto _ : state) {
    for (void*& record : records) record = KN_RecordPool_Alloc(pool);
    for (void* record : records) KN_RecordPool_Free(pool, record);
  }
  state.SetItemsProcessed(state.iterations() * kRecords);
}
BENCHMARK(pool_reused_records);

}  // namespace
