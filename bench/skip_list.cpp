/*
 * Times inserting 100,000 rows into SkipList and PagedSkipList and finding them again, with the
 * same rows, order and arrival for both, so that their figures compare.
 */
#include "runtime/skip_list.h"

#include <benchmark/benchmark.h>

#include <numeric>
#include <vector>

#include "runtime/paged_skip_list.h"

namespace {

struct Row {
  int32_t id;
  int64_t fid;
  int64_t value;
};
using Order = OrderedBy<&Row::id, &Row::fid>;
using List = SkipList<Row, Order>;
using PagedList = PagedSkipList<Row, Order>;

constexpr int32_t kRows = 100000;

enum Arrival { ascending, shuffled };

std::vector<Row> rows(int64_t arrival) {
  std::vector<Row> all(kRows);
  // All rows share id 1, so only fid tells them apart.
  for (int32_t k = 0; k < kRows; ++k) all[k] = {1, k, k};
  RandomGenerator random;
  // Each place from the last down swaps with one at or below it.
  if (arrival == shuffled)
    for (int32_t k = kRows - 1; k > 0; --k) std::swap(all[k], all[random.next() % (k + 1)]);
  return all;
}

// The table is made and destroyed inside the loop, so both are timed with the inserts.
template <class Table>
void fill(benchmark::State& state) {
  const std::vector<Row> all = rows(state.range(0));
  for (auto _ : state) {
    Table table;
    for (const Row& row : all) table.insert(row);
    benchmark::DoNotOptimize(table.size());
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}
BENCHMARK(fill<List>)->Arg(ascending)->Arg(shuffled);
BENCHMARK(fill<PagedList>)->Arg(ascending)->Arg(shuffled);

// Every lookup is for a row that was inserted, and they go in the order of insertion.
template <class Table>
void find(benchmark::State& state) {
  const std::vector<Row> all = rows(state.range(0));
  Table table;
  for (const Row& row : all) table.insert(row);
  for (auto _ : state)
    for (const Row& row : all) benchmark::DoNotOptimize(table.find(row));
  state.SetItemsProcessed(state.iterations() * kRows);
}
BENCHMARK(find<List>)->Arg(ascending)->Arg(shuffled);
BENCHMARK(find<PagedList>)->Arg(ascending)->Arg(shuffled);

}  // namespace
