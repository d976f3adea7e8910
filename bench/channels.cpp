// Record channels, with records as the engine writes them: a header, then the body in two pieces.
// 4,000 records fit in a cache's memory; of 100,000 nearly all lie in a spill file.

#include "runtime/channels.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <numeric>

#include "platform/random.h"

namespace {

// Measures writing and reading back records of 60 words. Both directions share one fill, which
// opens a channel in a new cache and numbers its records from 1. Positions within a record count
// from 1 too, so the pieces start at words 1, 11 and 36.
constexpr int32_t kHeader = 10, kPiece = 25, kRecord = kHeader + 2 * kPiece;

void fill(KN_ChannelCache& cache, int64_t records) {
  const int32_t channel = KN_Channel_Open(cache, "cache1.poly");
  int32_t words[kRecord] = {};
  for (int64_t record = 1; record <= records; ++record) {
    words[0] = static_cast<int32_t>(record);
    KN_Channel_Check(KN_Channel_Begin_Record(cache, channel, record, kRecord));
    KN_Channel_Check(KN_Channel_Write(cache, 1, kHeader, words));
    KN_Channel_Check(KN_Channel_Write(cache, 1 + kHeader, kPiece, words));
    KN_Channel_Check(KN_Channel_Write(cache, 1 + kHeader + kPiece, kPiece, words));
  }
}

void write_records(benchmark::State& state) {
  // The cache is made and destroyed within the loop, so its fixed cost counts; the run with a
  // single record shows little else.
  for (auto _ : state) {
    KN_ChannelCache cache;
    fill(cache, state.range(0));
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

void read_records(benchmark::State& state, bool in_order) {
  KN_ChannelCache cache;
  fill(cache, state.range(0));
  std::vector<int64_t> order(state.range(0));
  std::iota(order.begin(), order.end(), 1);
  RandomGenerator random;
  // A Fisher-Yates shuffle, which visits each record exactly once; in order, the loop ends before
  // its first step.
  for (std::size_t i = order.size(); !in_order && i > 1; --i)
    std::swap(order[i - 1], order[random.next() % i]);

  int32_t words[kRecord], length = 0;
  for (auto _ : state) {
    for (const int64_t record : order) {
      // Channel 1 is the one that fill opened first. The seek also sets the length, and the body
      // is then read in one piece of 60 - 10 = 50 words.
      KN_Channel_Check(KN_Channel_Seek_Record(cache, 1, record, length));
      KN_Channel_Check(KN_Channel_Read(cache, 1, kHeader, words));
      KN_Channel_Check(KN_Channel_Read(cache, 1 + kHeader, length - kHeader, words + kHeader));
      benchmark::DoNotOptimize(words);
    }
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

void read_in_order(benchmark::State& state) {
  read_records(state, true);
}
void read_at_random(benchmark::State& state) {
  read_records(state, false);
}

}  // namespace

BENCHMARK(write_records)->Arg(1)->Arg(4000)->Arg(100000);
BENCHMARK(read_in_order)->Arg(4000)->Arg(100000);
BENCHMARK(read_at_random)->Arg(4000)->Arg(100000);
