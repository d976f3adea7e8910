// The operations that take a graph apart, split areas and create features, on 12,500 to 100,000
// parcels with half as many short lines. The counter "growth" compares the processor time with that
// of the size before, "ratio" the splits of areas with the split of polygons. No more than 256
// files may be open.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <ctime>
#include <stdexcept>

#include "bench/parcels.h"
#include "memory_host.h"

using namespace memory_host;

namespace {

// Each operation is timed on its own freshly filled host. Registration walks the table of
// operations and hands every benchmark its index; measure turns the range argument into a size and
// calls run. That fills the classes in memory, opens them all in one graph, and lets the
// operation's lambda pick the handles it needs from this struct. The times go into one static
// table by operation and size, from which later benchmarks work out their counters, so both the
// order of the operations and that of the sizes matter.
struct Open {
  KN_Graph* graph;
  KN_Class *parcels, *lines, *labels, *new_areas, *new_lines, *new_points;
};

struct Operation {
  const char* name;
  // A plain function pointer, so the lambdas can capture nothing: whatever a call needs must come
  // through Open.
  KN_Status (*call)(const Open&);
  bool needs_borders = false;  // the lines are the parcels' outlines besides
};

constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kUpdate = KN_OPTION_MODE_UPDATE;

// The first three rows must keep their places, because measure takes row 0 as the yardstick for
// rows 1 and 2. Add new operations further down.
const Operation kOperations[] = {
    {"split_polygons",
     [](const Open& o) {
       return KN_Polygons_Split_With_Lines(nullptr, o.parcels, o.lines, o.new_lines, kAny);
     }},
    {"split_areas",
     [](const Open& o) { return KN_Areas_Split_With_Lines(nullptr, o.parcels, o.lines); }},
    {"split_and_complete",
     [](const Open& o) { return KN_Areas_Split_And_Auto_Complete(nullptr, o.parcels, o.lines); }},
    {"split_labeled",
     [](const Open& o) {
       return KN_Labeled_Polygons_Split_With_Lines(nullptr, o.parcels, o.lines, o.labels,
                                                   o.new_lines, kAny);
     }},
    {"split_one_side",
     [](const Open& o) {
       return KN_Polygons_Split_With_Lines_OneSided(nullptr, o.parcels, o.lines,
                                                    KN_OPTION_SIDE_LEFT);
     }},
    {"complete", [](const Open& o) { return KN_Areas_Auto_Complete(nullptr, o.parcels, o.lines); }},
    {"arcs",
     [](const Open& o) { return KN_Graph_Get_Arcs(nullptr, o.graph, o.new_lines, nullptr); }},
    {"arcs_with_sides",
     [](const Open& o) {
       return KN_Graph_Get_Arcs_With_LeftRights(nullptr, o.graph, o.new_lines, nullptr);
     }},
    {"elements",
     [](const Open& o) {
       return KN_Graph_Get_Topo_Elements(nullptr, o.graph, o.new_lines, o.new_points, nullptr);
     }},
    {"integrate_arcs",
     [](const Open& o) { return KN_Graph_Integrate_And_Get_Arcs(nullptr, o.graph, o.new_lines); }},
    {"integrate_polygons",
     [](const Open& o) {
       return KN_Graph_Integrate_And_Get_Polygons(nullptr, o.graph, o.new_areas);
     }},
    {"lines_from_areas",
     [](const Open& o) {
       return KN_Lines_Create_From_Areas(nullptr, o.parcels, o.lines, KN_OPTION_CREATE_LINES,
                                         kUpdate);
     }},
    {"lines_from_lines",
     [](const Open& o) {
       return KN_Lines_Create_From_Lines(nullptr, o.lines, KN_OPTION_CREATE_LINES, kUpdate);
     },
     true},
    {"areas_from_lines",
     [](const Open& o) {
       return KN_Areas_Create_From_Lines(nullptr, o.new_areas, o.lines, KN_OPTION_CREATE_AREAS,
                                         kUpdate);
     },
     true},
    {"labeled_areas",
     [](const Open& o) {
       return KN_Labeled_Areas_Create_From_Lines(nullptr, o.new_areas, o.lines, o.labels,
                                                 KN_OPTION_CREATE_AREAS, kUpdate);
     },
     true},
    {"overlaps",
     [](const Open& o) {
       return KN_Areas_Create_From_Areas(nullptr, o.parcels, KN_OPTION_CREATE_OVERLAPS, kUpdate);
     }},
    {"one_area",
     [](const Open& o) {
       return KN_Areas_Create_From_Areas(nullptr, o.parcels, KN_OPTION_CREATE_ONE_AREA, kUpdate);
     }},
};

// Throwing ends the run at once, so that a failed operation cannot pass for a fast one.
void check(KN_Status status) {
  if (!status.ok()) throw std::runtime_error("status " + std::to_string(status.code));
}

// Every parcel has a label, and a line crosses every second one.
void fill(Class& parcels, Class& lines, Class& labels, const Size& size, bool with_borders) {
  // The counter is raised while the row is built, so numbers start at 1 and a parcel, its label
  // and its lines share one number.
  for (int32_t number = 0; const Ring& ring : make_layer(size, false)) {
    const std::vector<Row> rows{{{"number", ++number}}};
    // Vertices 0 and 8 are taken as opposite corners, so the rings need at least nine vertices.
    const Vertex middle{(ring[0].x + ring[8].x) / 2, (ring[0].y + ring[8].y) / 2};
    const double reach = 0.9 * kParcelSize;
    parcels.add({Geometry::polygon, {ring}}, rows);
    // The label stands 0.09 parcel sizes to the right of the middle. The crossing line passes that
    // height only half a unit from the middle, so the label falls clearly to one side of it.
    labels.add({Geometry::point, {{{middle.x + 0.1 * reach, middle.y}}}}, rows);
    if (with_borders) lines.add({Geometry::polyline, {ring}}, rows);
    // Odd numbers get a line, beginning with the first parcel. It is 1.8 parcel sizes high and
    // leans by one unit, so it is not quite vertical.
    if (number % 2)
      lines.add(
          {Geometry::polyline, {{{middle.x, middle.y - reach}, {middle.x + 1, middle.y + reach}}}},
          rows);
  }
}

// The seconds of processor time that the operation takes.
double run(const Operation& operation, const Size& size) {
  const double reach = kParcelSize * size.columns;
  MemoryHost host({-reach, -reach, reach, reach});
  // The order must match the list of handles in the loop below, which pairs the two by position.
  Class* const classes[] = {&host.add_class("parcels", KN_CLASS_POLYGONS),
                            &host.add_class("lines", KN_CLASS_LINES),
                            &host.add_class("labels", KN_CLASS_POINTS),
                            &host.add_class("new areas", KN_CLASS_AREAS),
                            &host.add_class("new lines", KN_CLASS_LINES),
                            &host.add_class("new points", KN_CLASS_POINTS)};
  fill(*classes[0], *classes[1], *classes[2], size, operation.needs_borders);

  void* context = nullptr;
  Open open{};
  // The engine must run before a context opens, and the graph needs the context; the end of this
  // function undoes the steps in reverse.
  check(KN_Engine_Start());
  check(host.open_context(&context));
  check(KN_Graph_Open(context, host.name, &open.graph));
  for (int i = 0; KN_Class * *cls : {&open.parcels, &open.lines, &open.labels, &open.new_areas,
                                     &open.new_lines, &open.new_points})
    check(KN_Class_Open(open.graph, classes[i++]->name, cls));
  // Only the call lies between the two readings. std::clock counts the processor time of the whole
  // process, so work on several threads adds up.
  const std::clock_t start = std::clock();
  check(operation.call(open));
  const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  check(KN_Context_Close(context));
  check(KN_Engine_Stop());
  return seconds;
}

void measure(benchmark::State& state, std::size_t operation) {
  // Static, so it outlives each benchmark. It starts as zeros, and a zero means not measured yet:
  // with a filter that skips the earlier runs, the counters are left out.
  static double seconds[std::size(kOperations)][std::size(kSizes)];
  constexpr rlimit kFewFiles{256, 256};
  // This lowers the hard limit too, which an ordinary process cannot raise again, so it holds for
  // all later benchmarks as well.
  setrlimit(RLIMIT_NOFILE, &kFewFiles);
  const auto size = state.range(0);
  double& taken = seconds[operation][size];
  // The assignment stores the time for the counters and reports it to the library in one go.
  for (auto _ : state) state.SetIterationTime(taken = run(kOperations[operation], kSizes[size]));
  state.counters["parcels"] = kSizes[size].columns * kSizes[size].rows;
  // An operation that goes from 1 second to 2 shows a growth of 2. In proportion to the work, it
  // equals the ratio of the two parcel counts.
  if (size > 0 && seconds[operation][size - 1] > 0)
    state.counters["growth"] = taken / seconds[operation][size - 1];
  if ((operation == 1 || operation == 2) && seconds[0][size] > 0)
    state.counters["ratio"] = taken / seconds[0][size];
}

// The initializer registers everything before main starts. DenseRange goes from the smallest size
// up, so the size before has been measured when growth is worked out.
const bool kRegistered = [] {
  for (std::size_t i = 0; i < std::size(kOperations); ++i)
    benchmark::RegisterBenchmark(kOperations[i].name, measure, i)
        ->DenseRange(0, std::size(kSizes) - 1)
        ->Iterations(1)
        ->UseManualTime()
        ->Unit(benchmark::kSecond);
  return true;
}();

}  // namespace
