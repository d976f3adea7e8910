// The intersection of two layers of parcels that cross each other, as a host gets it from the
// engine: 12,500 to 100,000 parcels a side. Counters tell the seconds of each phase, the growth
// against the size before and the peak memory of the process, host included.
//
// Then 200,000 parcels a side, in one run and tile by tile. "speedup" and "memory" compare with the
// one run; "MB" is what the call takes beyond the host's data.
//
// Where GEOS is installed, its pairwise intersection over an index of the same layers follows. The
// areas of all pairs are compared, and the counter "ratio" says how many times longer it took.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <string>

#include "bench/geos.h"
#include "bench/measure.h"
#include "bench/parcels.h"
#include "bench/session.h"

using namespace memory_host;

namespace {

using Pair = std::pair<int32_t, int32_t>;  // parcels of both layers, from 1
using Areas = std::vector<std::pair<Pair, double>>;

// ---- The engine

using Clock = std::chrono::steady_clock;

double seconds_since(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// When each of the operation's steps was completed.
Clock::time_point start_time;
std::map<int32_t, double> step_times;

KN_Status note_step(void*, int32_t done, int32_t) {
  step_times[done] = seconds_since(start_time);
  return KN_OK;
}

// The phases, and the step that ends each.
constexpr std::pair<const char*, int32_t> kPhases[] = {{"1load", 2},       {"2read", 3},
                                                       {"3planar", 13},    {"4classify", 14},
                                                       {"5structure", 15}, {"6output", 16}};

// Results are looked at and forgotten, as the yardstick does it.
Areas* results = nullptr;

KN_Status note_result(void*, KN_Feature* feature) {
  const auto number = [&](int row) { return feature->rows[row]->attributes[0]->value.int32; };
  const auto real = [&](int32_t word) {
    double value;
    std::memcpy(&value, feature->shape + word, sizeof value);
    return value;
  };
  const int32_t parts = feature->shape[9], points = feature->shape[10], xy = 11 + parts;
  const double x0 = real(xy), y0 = real(xy + 2);
  double area = 0;
  for (int32_t part = 0; part < parts; ++part) {
    const int32_t end = part + 1 < parts ? feature->shape[12 + part] : points;
    for (int32_t i = xy + 4 * feature->shape[11 + part]; i < xy + 4 * (end - 1); i += 4)
      area += (real(i + 4) - x0) * (real(i + 2) - y0) - (real(i) - x0) * (real(i + 6) - y0);
  }
  results->push_back({{number(0), number(1)}, area / 2});
  return KN_OK;
}

KN_Status new_id(void*, void*, int64_t* id) {
  *id = std::ssize(*results) + 1;
  return KN_OK;
}

void fill(Class& cls, const Layer& layer) {
  int32_t number = 0;
  for (const Ring& ring : layer) cls.add({Geometry::polygon, {ring}}, {{{"number", ++number}}});
}

// Input, overlay and output.
using Operation = std::function<KN_Status(KN_Class* (&classes)[3])>;

KN_Status untiled(KN_Class* (&classes)[3]) {
  return KN_Areas_Overlay_With_Areas(nullptr, classes[0], classes[1], classes[2],
                                     KN_OPTION_INTERSECTION, KN_OPTION_DEFAULT, KN_OPTION_DEFAULT,
                                     KN_OPTION_DEFAULT);
}

struct Cost {
  double seconds, megabytes;
};

Areas intersect(const Layer& first, const Layer& second, const Operation& operation, Cost& cost) {
  const double reach = kParcelSize * (kSizes[3].columns + kSizes[3].rows);
  MemoryHost host({-reach, -reach, reach, reach});
  Class& input = host.add_class("first", KN_CLASS_AREAS);
  Class& overlay = host.add_class("second", KN_CLASS_AREAS);
  Class& output = host.add_class("output", KN_CLASS_AREAS);
  fill(input, first);
  fill(overlay, second);

  void* context = nullptr;
  KN_Graph* graph = nullptr;
  KN_Class* classes[3] = {};
  check(KN_Engine_Start());
  check(host.open_context(&context));
  check(KN_Engine_Register_CB_Process_Steps_Completed(context, note_step));
  check(KN_Engine_Register_CB_Fid_Get_New(context, new_id));
  check(KN_Engine_Register_CB_Class_Add_Feature(context, note_result));
  check(KN_Graph_Open(context, host.name, &graph));
  check(KN_Class_Open(graph, input.name, &classes[0]));
  check(KN_Class_Open(graph, overlay.name, &classes[1]));
  check(KN_Class_Open(graph, output.name, &classes[2]));

  Areas areas;
  results = &areas;
  cost.megabytes = peak_megabytes([&] {
    start_time = Clock::now();
    check(operation(classes));
    cost.seconds = seconds_since(start_time);
  });
  check(KN_Context_Close(context));
  check(KN_Engine_Stop());
  return areas;
}

// Kept for the comparison.
Areas engine_areas[std::size(kSizes)];
double engine_times[std::size(kSizes)];

void overlay(benchmark::State& state) {
  const auto n = static_cast<std::size_t>(state.range(0));
  const Layer first = make_layer(kSizes[n], false), second = make_layer(kSizes[n], true);
  for (auto _ : state) {
    Cost cost;
    engine_areas[n] = intersect(first, second, untiled, cost);
    state.SetIterationTime(engine_times[n] = cost.seconds);
  }
  double last = 0;
  for (const auto& [name, step] : kPhases)
    state.counters[name] = step_times[step] - std::exchange(last, step_times[step]);
  state.counters["7write"] = engine_times[n] - last;
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  state.counters["MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
  if (n > 0) state.counters["growth"] = engine_times[n] / engine_times[n - 1];
  state.SetLabel(std::to_string(first.size()) + " parcels, " +
                 std::to_string(engine_areas[n].size()) + " pairs");
}
BENCHMARK(overlay)->DenseRange(0, 3)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// ---- Tile by tile

constexpr Size kLarge{500, 400};
constexpr int32_t kBottomLevel = 8;

// Start level 0 is the one run, and 0 tracks the sequential form.
void tiled(benchmark::State& state) {
  static Cost of_one_run;
  const auto level = static_cast<int32_t>(state.range(0));
  const auto tracks = static_cast<int32_t>(state.range(1));
  Layer first = make_layer(kLarge, false), second = make_layer(kLarge, true);
  if (state.range(2))
    for (Layer* layer : {&first, &second}) std::ranges::shuffle(*layer, std::mt19937());
  const KN_Mbr extent = extent_of(first, second);
  const auto operation = [&](KN_Class*(&classes)[3]) {
    constexpr KN_OPTION kType = KN_OPTION_INTERSECTION, kAny = KN_OPTION_DEFAULT;
    const auto [input, overlay, output] = classes;
    if (level == 0) return untiled(classes);
    if (tracks == 0)
      return KN_Areas_Overlay_With_Areas_Tiled_SEQ(&extent, input, overlay, output, nullptr, kType,
                                                   kAny, kAny, kAny, level, kBottomLevel, nullptr);
    return KN_Areas_Overlay_With_Areas_Tiled_PRL(tracks, &extent, input, overlay, output, nullptr,
                                                 kType, kAny, kAny, kAny, level, kBottomLevel,
                                                 KN_OVERLAP_NONE, nullptr);
  };
  for (auto _ : state) {
    Cost cost;
    state.SetLabel(std::to_string(intersect(first, second, operation, cost).size()) + " pairs");
    if (level == 0) of_one_run = cost;
    state.SetIterationTime(cost.seconds);
    state.counters["MB"] = cost.megabytes;
    state.counters["speedup"] = of_one_run.seconds / cost.seconds;
    state.counters["memory"] = cost.megabytes / of_one_run.megabytes;
  }
}
BENCHMARK(tiled)
    ->ArgNames({"level", "tracks", "shuffled"})
    ->Args({0, 0, 0})
    ->Args({4, 0, 0})
    ->Args({2, 8, 0})
    ->Args({4, 8, 0})
    ->Args({5, 8, 0})
    ->Args({5, 8, 1})
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// ---- The yardstick

#ifdef HAS_GEOS

Areas intersect_pairwise(const geos::Geometries& first, const geos::Geometries& second) {
  Areas areas;
  geos::each_near_pair(first, second, [&](int32_t a, int32_t b) {
    const double area = geos::common_area(first[a], second[b]);
    if (area > 0) areas.push_back({{a + 1, b + 1}, area});
  });
  return areas;
}

// No vertex moves further than the tolerance, and no outline of a pair is longer than two parcels'.
constexpr double kAreaTolerance = 0.001 * 2 * 6 * kParcelSize;

// The pairs whose areas differ, or that only one side has.
int64_t count_differences(const Areas& engine, const Areas& expected) {
  std::map<Pair, double> missing;
  for (const auto& [pair, area] : expected) missing[pair] += area;
  for (const auto& [pair, area] : engine) missing[pair] -= area;
  return std::count_if(missing.begin(), missing.end(), [](const auto& difference) {
    return std::abs(difference.second) > kAreaTolerance;
  });
}

void pairwise(benchmark::State& state) {
  const auto n = static_cast<std::size_t>(state.range(0));
  const geos::Geometries first = geos::polygons(make_layer(kSizes[n], false));
  const geos::Geometries second = geos::polygons(make_layer(kSizes[n], true));
  for (auto _ : state) {
    const auto start = Clock::now();
    const auto areas = intersect_pairwise(first, second);
    const double time = seconds_since(start);
    state.SetIterationTime(time);
    state.counters["ratio"] = time / engine_times[n];
    state.counters["differences"] = count_differences(engine_areas[n], areas);
    state.SetLabel(std::to_string(areas.size()) + " pairs");
  }
}
BENCHMARK(pairwise)->DenseRange(0, 3)->Iterations(1)->UseManualTime()->Unit(
    benchmark::kMillisecond);

#endif

}  // namespace
