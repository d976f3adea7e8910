/*
 * Times how fast a store of half-segments takes in lines, and how fast it is walked afterwards.
 * Generators make lines that share points or lie scattered, shuffled where wanted, from fixed
 * seeds, so that repeated runs see the same data. Run owns one store and sets up its parameters,
 * pools and skip list before the first segment goes in. Results are given per half-segment, two to
 * a line, so that sizes compare.
 */
#include "ovproc/base/segment_store.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "ovproc/base/work_area.h"

namespace {

constexpr int64_t kExtent = 1000000000000;

struct Line {
  OvPoint a, b;
  OvClassKey feature;
};

// Sides of squares that fill the extent: four segments meet at each point.
std::vector<Line> mesh(int64_t segments) {
  // Each square gives two segments, hence the halving: 500,000 segments make 500 squares a side
  // with a step of 2,000,000,000. Rounding can change the total a little: 2,500,000 asked for give
  // 1118 a side and 2,499,848 lines.
  const int64_t side = std::llround(std::sqrt(segments / 2.0)), step = kExtent / side;
  std::vector<Line> lines;
  for (int64_t k = 0; k < side * side; ++k) {
    const OvPoint corner{k % side * step, k / side * step};
    const OvClassKey feature = static_cast<OvClassKey>(k + 2);
    lines.push_back({corner, {corner.x + step, corner.y}, feature});
    lines.push_back({corner, {corner.x, corner.y + step}, feature});
  }
  return lines;
}

// Short segments anywhere that share no point, in features of eight.
std::vector<Line> scattered(int64_t segments) {
  std::mt19937_64 random(1);
  std::uniform_int_distribution<int64_t> anywhere(0, kExtent);
  // Length shrinks with the square root of the count, so crowding stays about the same at every
  // size.
  const int64_t reach = kExtent / std::llround(std::sqrt(segments));
  std::uniform_int_distribution<int64_t> near(-reach, reach);
  std::vector<Line> lines;
  for (int64_t k = 0; k < segments; ++k) {
    const OvPoint a{anywhere(random), anywhere(random)};
    const OvPoint b{a.x + near(random), a.y + near(random)};
    lines.push_back({a, b, static_cast<OvClassKey>(k / 8 + 2)});
  }
  return lines;
}

std::vector<Line> shuffled(std::vector<Line> lines) {
  std::shuffle(lines.begin(), lines.end(), std::mt19937_64(2));
  return lines;
}

struct Run {
  Run() {
    params->code = OV_OP_OVERLAY;
    work.params = params.get();
    ov_start_pools(work);
    ov_yskip_init_levels(work);
    ov_yskip_init_bones(work);
    ov_store_add_frame(work, {});
  }

  void add(const Line& line) {
    OvClassEntry entry{nullptr, line.feature, 1};
    const OvClassList inside{&entry, &entry};
    OvEnd a{.at = line.a}, b{.at = line.b};
    ov_store_add_segment(work, a, b, {.right_mask = 2, .right = &inside});
  }

  // Declared before work, which holds a bare pointer to it, so that it is destroyed after work.
  std::unique_ptr<OvParamBlock> params = std::make_unique<OvParamBlock>();
  OvWorkArea work;
};

// An inverted rate is time per item: 1,000,000 halves in an iteration of 0.5 s show as 500 ns.
void count_halves(benchmark::State& state, double halves) {
  state.counters["per_half"] = benchmark::Counter(
      halves, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// The argument is the number of half-segments.
void insert(benchmark::State& state, const std::vector<Line>& lines) {
  const double halves = 2.0 * static_cast<double>(lines.size());
  for (auto _ : state) {
    // Building and destroying the store stay off the clock; the reset below must come before
    // timing resumes, or the destructor would be timed.
    state.PauseTiming();
    auto run = std::make_unique<Run>();
    state.ResumeTiming();
    for (const Line& line : lines) run->add(line);
    state.PauseTiming();
    const KN_RunMemory& memory = run->work.pools.memory;
    // Bytes still held, so this has to be read before the reset.
    state.counters["bytes_per_half"] = (memory.allocated - memory.freed) / halves;
    run.reset();
    state.ResumeTiming();
  }
  count_halves(state, halves);
}

void insert_mesh_in_order(benchmark::State& state) {
  insert(state, mesh(state.range(0) / 2));
}
void insert_mesh_at_random(benchmark::State& state) {
  insert(state, shuffled(mesh(state.range(0) / 2)));
}
void insert_scattered(benchmark::State& state) {
  insert(state, scattered(state.range(0) / 2));
}

void walk(benchmark::State& state) {
  Run run;
  for (const Line& line : shuffled(mesh(state.range(0) / 2))) run.add(line);
  for (auto _ : state) {
    int64_t sum = 0;
    for (const OvHalfSegment* half = ov_yskip_first(run.work); half;
         half = ov_yskip_next(run.work, half)) {
      // Follows each half to its segment, so the cost of reaching both is measured.
      sum += half->at().x + half->segment()->kind;
    }
    benchmark::DoNotOptimize(sum);
  }
  count_halves(state, static_cast<double>(state.range(0)));
}

BENCHMARK(insert_mesh_in_order)->Arg(1000000)->Arg(5000000)->Unit(benchmark::kMillisecond);
BENCHMARK(insert_mesh_at_random)->Arg(1000000)->Arg(5000000)->Unit(benchmark::kMillisecond);
BENCHMARK(insert_scattered)->Arg(1000000)->Arg(5000000)->Unit(benchmark::kMillisecond);
BENCHMARK(walk)->Arg(1000000)->Arg(5000000)->Unit(benchmark::kMillisecond);

}  // namespace
