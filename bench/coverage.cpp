// What a coverage costs beside the integration of the same parcels, and how that grows: the parcels
// alone, and with a region of six of them for every five.
//
// The time is the processor's for the build; "ratio" compares it with the integration.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <stdexcept>
#include <string>

#include "bench/parcels.h"
#include "memory_host.h"

namespace {

// The outline of `count` parcels side by side. Each starts at its lower left corner.
Ring row_of(const Layer& parcels, std::size_t first, std::size_t count) {
  // A closed ring repeats its first point at the end, so the integer division drops it: 17 points
  // give 4 segments a side. All parcels must be divided alike, since this value serves for the
  // whole row.
  const std::size_t side = parcels[first].size() / 4;
  Ring ring;
  const auto add = [&](std::size_t parcel, std::size_t which) {
    // Takes a side's start corner but not its end, which the next side brings along, so no point
    // is doubled where sides meet.
    const auto start = parcels[parcel].begin() + which * side;
    ring.insert(ring.end(), start, start + side);
  };
  add(first, 0);
  for (std::size_t i = 0; i < count; ++i) add(first + i, 1);
  add(first + count - 1, 2);
  // Walks back over the last sides to close the loop. The test comes before the decrement because
  // the index is unsigned: a count of 5 visits 4 down to 0.
  for (std::size_t i = count; i-- > 0;) add(first + i, 3);
  ring.push_back(ring.front());
  return ring;
}

// Sets up a new host for each call, so that no operation meets data that an earlier one has
// changed. Filling and opening stay outside the measured span.
template <class Operation>
double seconds(const Size& size, bool with_regions, Operation operation) {
  constexpr double kReach = 30'000;
  constexpr std::size_t kRegionStep = 5;
  memory_host::MemoryHost host({-kReach, -kReach, kReach, kReach});
  const Layer layer = make_layer(size, false);
  const auto add = [](memory_host::Class& cls, const Ring& ring) {
    cls.add({memory_host::Geometry::polygon, {ring}},
            {{{"number", cls.last_id}, {"owner", "Doe"}}});
  };
  memory_host::Class& parcels = host.add_class("parcels", KN_CLASS_POLYGONS);
  for (const Ring& ring : layer) add(parcels, ring);
  if (with_regions) {
    memory_host::Class& regions = host.add_class("estates", KN_CLASS_AREAS);
    for (std::size_t first = 0; first < layer.size(); first += kRegionStep) {
      // A region takes five parcels and the first of the next region, so neighbours overlap by
      // one. The last in a row has no sixth: with 10 columns, the regions cover parcels 0 to 5 and
      // 5 to 9. Columns must be a multiple of five, or a region would run across two rows.
      const bool ends_row = (first + kRegionStep) % size.columns == 0;
      add(regions, row_of(layer, first, kRegionStep + !ends_row));
    }
  }
  void* context = nullptr;
  KN_Graph* graph = nullptr;
  host.open_context(&context);
  KN_Graph_Open(context, host.name, &graph);
  const std::clock_t start = std::clock();
  const KN_Status status = operation(graph);
  const double taken = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  // Closes the context before the status is looked at, so that a failed operation does not leave
  // it open.
  KN_Context_Close(context);
  if (!status.ok()) throw std::runtime_error("status " + std::to_string(status.code));
  return taken;
}

void coverage(benchmark::State& state) {
  const Size& size = kSizes[state.range(0)];
  const bool with_regions = state.range(1);
  // A string of its own, because mkdtemp writes the final name over the six X's.
  std::string folder = std::filesystem::temp_directory_path() / "glenvorXXXXXX";
  if (!mkdtemp(folder.data()) || !KN_Engine_Start().ok()) return state.SkipWithError("no start");
  for (auto _ : state) {
    const double built = seconds(size, with_regions, [&](KN_Graph* graph) {
      return KN_Graph_Build_Coverage(nullptr, graph, (folder + "/map").c_str(), KN_OPTION_DEFAULT);
    });
    const double integrated = seconds(
        size, with_regions, [](KN_Graph* graph) { return KN_Graph_Integrate(nullptr, graph); });
    state.SetIterationTime(built);
    state.counters = {{"parcels", size.columns * size.rows}, {"ratio", built / integrated}};
  }
  KN_Engine_Stop();
  std::filesystem::remove_all(folder);
}
BENCHMARK(coverage)
    ->ArgsProduct({{0, 1, 2, 3}, {0, 1}})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
