// The geodesic buffers at latitude 50, each at four sizes that double. The counter "growth"
// compares the processor time with that of the size before, and "planar" with that of the same
// figure in the plane, drawn as finely. "solved" is how many geodesic problems each vertex of the
// result has cost.

#include <benchmark/benchmark.h>

#include "bench/parcels.h"
#include "bench/session.h"
#include "ovproc/base/geodesic.h"
#include "platform/geodesic.h"

using namespace memory_host;

namespace {

constexpr double kLatitude = 50, kMetresPerDegree = 111'200;
constexpr double kDistance = 500, kChordHeight = 1;
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kParts = KN_OPTION_PARTS_SINGLE;
constexpr KN_Mbr kSpan = ov_geodesic_span(0);

using Shapes = std::vector<Shape>;  // in metres

Shapes scattered_points(int count) {
  const double side = 4 * kDistance * std::sqrt(count);
  Shapes points;
  for (uint64_t i = 0; i < static_cast<uint64_t>(count); ++i)
    points.push_back({Geometry::point, {{{side * offset(2 * i), side * offset(2 * i + 1)}}}});
  return points;
}

// With so many segments to the distance. It is too rough to be thinned.
template <int segments>
Shapes rough_line(int vertices) {
  constexpr double kStep = kDistance / segments;
  Ring line;
  for (int k = 0; k < vertices; ++k) line.push_back({k * kStep, kStep * offset(k)});
  return {{Geometry::polyline, {line}}};
}

struct Case {
  const char* name;
  Shapes (*make)(int size);
  int largest;
};

const Case kCases[] = {{"points", scattered_points, 20'000},
                       {"line", rough_line<5>, 80'000},
                       {"line_in_zones", rough_line<100>, 20'000}};

struct Measured {
  double seconds, solved;
};

Measured measure(Shapes shapes, bool geodesic) {
  const bool of_points = shapes[0].geometry == Geometry::point;
  Session session;
  KN_GraphParams& params = session.host.params;
  params.extent = geodesic ? kSpan : KN_Mbr{-1e7, -1e7, 1e7, 1e7};
  if (geodesic) {
    params.x_origin = params.y_origin = -400;
    params.xy_scale = 1e9;
    params.xy_tolerance = 1e-8;
    for (Shape& shape : shapes)
      for (Vertex& at : shape.parts[0])
        at = {at.x / kMetresPerDegree / std::cos(ov_radians(kLatitude)),
              kLatitude + at.y / kMetresPerDegree};
  }
  Class& input = session.host.add_class("input", of_points ? 5 : 3);
  Class& output = session.host.add_class("output", KN_CLASS_AREAS);
  for (const Shape& shape : shapes) input.add(shape);
  KN_Class *from = session.open(input), *to = session.open(output);

  const double start = processor_seconds(), r = kDistance, h = kChordHeight;
  const int64_t solved_before = gq_problems_solved();
  if (of_points)
    check(geodesic ? KN_Buffer_Points_Geodesic(&kSpan, from, to, r, h, 0, 0, 0, kAny, kParts, kAny)
                   : KN_Buffer_Points(nullptr, from, to, r, h, kAny, kParts, kAny));
  else
    check(geodesic ? KN_Buffer_Lines_Geodesic(&kSpan, from, to, r, h, 0, 0, 0, kAny, kAny, kAny,
                                              kParts, kAny)
                   : KN_Buffer_Lines(nullptr, from, to, r, h, kAny, kAny, kAny, kParts, kAny));
  const double seconds = processor_seconds() - start;

  double vertices = 0;
  for (const auto& [id, feature] : output.features)
    for (const Ring& ring : read_shape(feature.shape.data()).parts) vertices += ring.size();
  return {seconds, (gq_problems_solved() - solved_before) / vertices};
}

void run(benchmark::State& state, const Case& c, double* seconds_before) {
  const Shapes shapes = c.make(static_cast<int>(state.range(0)));
  Measured measured{};
  for (auto _ : state) measured = measure(shapes, true);
  if (*seconds_before > 0) state.counters["growth"] = measured.seconds / *seconds_before;
  *seconds_before = measured.seconds;
  state.counters["planar"] = measured.seconds / measure(shapes, false).seconds;
  state.counters["solved"] = measured.solved;
}

const bool registered = [] {
  static double seconds_before[std::size(kCases)];
  for (double* before = seconds_before; const Case& c : kCases) {
    auto* benchmark = benchmark::RegisterBenchmark(c.name, run, c, before++);
    for (const int share : {8, 4, 2, 1}) benchmark->Arg(c.largest / share);
    benchmark->Iterations(1)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
  }
  return true;
}();

}  // namespace
