// The buffer of lines, each case at four sizes that double. The counter "growth" compares the
// processor time with that of the size before. Where GEOS is installed, "geos" is how many times as
// long this engine takes for the same buffer, and "area" the ratio of the two areas. The cases that
// end in "_tracks" run in parallel: compare their real times with those of the others.

#include <benchmark/benchmark.h>

#include <cmath>
#include <span>

#include "bench/geos.h"
#include "bench/parcels.h"
#include "bench/session.h"
#include "host/shape_measures.h"

using namespace memory_host;

namespace {

constexpr double kDistance = 10;
constexpr int kCirclePoints = 36;
constexpr double kBlock = 100;

using Shapes = std::vector<Shape>;

// Each street runs from one crossing to the next, with a slight bend.
Shapes streets(int count) {
  constexpr int kColumns = 100;
  const auto crossing = [](uint64_t node) {
    return Vertex{kBlock * (node % (kColumns + 1)) + kDistance * offset(2 * node),
                  kBlock * (node / (kColumns + 1)) + kDistance * offset(2 * node + 1)};
  };
  Shapes lines;
  for (int i = 0; i < count; ++i) {
    const int node = i / 2 + i / 2 / kColumns;
    const Vertex a = crossing(node), b = crossing(node + (i % 2 ? kColumns + 1 : 1));
    const Vertex bend{(a.x + b.x) / 2 + offset(i), (a.y + b.y) / 2 - offset(i)};
    lines.push_back({Geometry::polyline, {{a, bend, b}}});
  }
  return lines;
}

// A rough spiral with segments of about a fifth of the distance, whose turns do not meet.
Shapes long_line(int vertices) {
  const double step = kDistance / 5;
  Ring line;
  for (double angle = 100; std::ssize(line) < vertices; angle += step / (kDistance * angle)) {
    const double r = kDistance * angle + step * offset(line.size()) / 2;
    line.push_back({r * std::cos(angle), r * std::sin(angle)});
  }
  return {{Geometry::polyline, {line}}};
}

Shapes many_parts(int parts) {
  Shape all{Geometry::polyline, {}};
  for (const Shape& street : streets(parts)) all.parts.push_back(street.parts[0]);
  return {all};
}

struct Case {
  const char* name;
  Shapes (*make)(int size);
  int largest;
  KN_OPTION planarity;
  bool on_tracks = false;
  KN_OPTION side = KN_OPTION_SIDE_FULL, end = KN_OPTION_END_ROUND;
};

constexpr KN_OPTION kPlanar = KN_OPTION_PLANAR, kEach = KN_OPTION_NON_PLANAR;
const Case kCases[] = {
    {"streets", streets, 40'000, kPlanar},
    {"streets_tracks", streets, 40'000, kPlanar, true},
    {"each_street", streets, 40'000, kEach},
    {"each_street_tracks", streets, 40'000, kEach, true},
    {"left_of_streets", streets, 20'000, kEach, false, KN_OPTION_SIDE_LEFT},
    {"line", long_line, 1'000'000, kEach},
    {"line_tracks", long_line, 1'000'000, kEach, true},
    {"left_of_line", long_line, 1'000'000, kEach, false, KN_OPTION_SIDE_LEFT},
    {"parts", many_parts, 20'000, kEach},
    {"flat_parts", many_parts, 20'000, kEach, false, KN_OPTION_SIDE_FULL, KN_OPTION_END_FLAT},
};

#ifdef HAS_GEOS
// The union of the buffers of all parts: that is much faster than one buffer of all.
geos::Geometry make_buffer(std::span<const Shape> shapes) {
  geos::Geometries buffers;
  for (const Shape& shape : shapes)
    for (const Ring& part : shape.parts)
      buffers.push_back(geos::buffer(geos::line(part), kDistance, kCirclePoints));
  return geos::united(std::move(buffers));
}

// The seconds that GEOS takes, and the area that it finds.
std::pair<double, double> yardstick(const Case& c, std::span<const Shape> shapes) {
  const std::size_t together = c.planarity == kPlanar ? shapes.size() : 1;
  const double start = processor_seconds();
  double sum = 0;
  for (std::size_t i = 0; i < shapes.size(); i += together)
    sum += geos::area(make_buffer(shapes.subspan(i, together)));
  return {processor_seconds() - start, sum};
}
#endif

void run(benchmark::State& state, const Case& c, double* seconds_before) {
  const Shapes shapes = c.make(static_cast<int>(state.range(0)));
  Session session;
  Class& input = session.host.add_class("input", KN_CLASS_LINES);
  Class& output = session.host.add_class("output", KN_CLASS_AREAS);
  for (const Shape& shape : shapes) input.add(shape);
  KN_Class *const from = session.open(input), *const to = session.open(output);
  if (c.on_tracks) KN_Set_ParallelProcessingFactor(from->graph->context, KN_ALL_PROCESSORS);

  const double height = KN_Buffer_Get_ChordHeight(kDistance, kCirclePoints);
  const double start = processor_seconds();
  for (auto _ : state)
    check(KN_Buffer_Lines(nullptr, from, to, kDistance, height, c.side, c.end, c.planarity,
                          KN_OPTION_PARTS_SINGLE, KN_OPTION_DEFAULT));
  const double seconds = processor_seconds() - start;

  if (*seconds_before > 0) state.counters["growth"] = seconds / *seconds_before;
  *seconds_before = seconds;
#ifdef HAS_GEOS
  if (c.on_tracks || c.side != KN_OPTION_SIDE_FULL || c.end != KN_OPTION_END_ROUND) return;
  double area = 0;
  for (const auto& [id, buffer] : output.features) area += KN_Shape_Area(buffer.shape.data());
  const auto [their_seconds, their_area] = yardstick(c, shapes);
  state.counters["geos"] = seconds / their_seconds;
  state.counters["area"] = area / their_area;
#endif
}

const bool registered = [] {
  static double seconds_before[std::size(kCases)];
  for (double* before = seconds_before; const Case& c : kCases) {
    auto* benchmark = benchmark::RegisterBenchmark(c.name, run, c, before++);
    for (const int share : {8, 4, 2, 1}) benchmark->Arg(c.largest / share);
    benchmark->Iterations(1)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
  }
  return true;
}();

}  // namespace
