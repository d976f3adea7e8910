// Integration of two layers of parcels that cross each other, 25,000 and 100,000 in all: in one
// run, then in 16 tiles and in 16 chunks. "time" and "memory" compare with the one run; "MB" is
// what the call takes beyond the host's data.

#include <benchmark/benchmark.h>

#include <ctime>

#include "bench/measure.h"
#include "bench/parcels.h"
#include "bench/session.h"
#include "host/mbr.h"

namespace {

enum Form { kWhole, kTiled, kChunked };
constexpr int32_t kStartLevel = 3, kBottomLevel = 8;

KN_Status integrate_as(int64_t form, const KN_Mbr& extent, KN_Graph* graph) {
  if (form == kWhole) return KN_Graph_Integrate(&extent, graph);
  const auto operation = form == kTiled ? KN_Graph_Integrate_Tiled : KN_Graph_Integrate_Chunked;
  return operation(&extent, graph, nullptr, kStartLevel, kBottomLevel, nullptr);
}

void integrate(benchmark::State& state) {
  static double whole_seconds, whole_megabytes;
  Session session;
  KN_Mbr extent = KN_EMPTY_MBR;
  memory_host::Class* parcels = nullptr;
  for (const bool turned : {false, true}) {
    parcels = &session.host.add_class(turned ? "turned" : "upright", 1);
    for (const Ring& ring : make_layer(kSizes[state.range(1)], turned)) {
      parcels->add({memory_host::Geometry::polygon, {ring}});
      for (const Vertex& at : ring) extent = KN_Mbr_Union(extent, {at.x, at.y, at.x, at.y});
    }
  }
  session.host.params.extent = extent;
  KN_Graph* const graph = session.open(*parcels)->graph;

  const std::clock_t start = std::clock();
  double megabytes = 0;
  for (auto _ : state)
    megabytes = peak_megabytes([&] { check(integrate_as(state.range(0), extent, graph)); });
  const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  if (state.range(0) == kWhole) {
    whole_seconds = seconds;
    whole_megabytes = megabytes;
  }
  state.counters["MB"] = megabytes;
  state.counters["time"] = seconds / whole_seconds;
  state.counters["memory"] = megabytes / whole_megabytes;
}
BENCHMARK(integrate)
    ->ArgsProduct({{kWhole, kTiled, kChunked}, {0, 2}})
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

}  // namespace
