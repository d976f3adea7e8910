// The buffers of points and areas, each at four sizes that double. The counter "growth" compares
// the processor time with that of the size before. Where GEOS is installed, "geos" is how many
// times as long this engine takes for the same buffer. "ring_tracks" is "ring" on four tracks:
// compare their real times.

#include <benchmark/benchmark.h>

#include <numbers>

#include "bench/geos.h"
#include "bench/parcels.h"
#include "bench/session.h"

using namespace memory_host;

namespace {

constexpr double kDistance = 10;
constexpr int kCirclePoints = 36;

using Shapes = std::vector<Shape>;

Shapes scattered_points(int count) {
  const double side = 4 * kDistance * std::sqrt(count);
  Shapes points;
  for (uint64_t i = 0; i < static_cast<uint64_t>(count); ++i)
    points.push_back({Geometry::point, {{{side * offset(2 * i), side * offset(2 * i + 1)}}}});
  return points;
}

Shapes parcels(int count) {
  constexpr int kColumns = 125;
  Shapes areas;
  for (const Ring& ring : make_layer({kColumns, count / kColumns}, false))
    areas.push_back({Geometry::polygon, {ring}});
  return areas;
}

// With segments of about a fifth of the distance.
Shapes rough_ring(int vertices) {
  const double step = kDistance / 5, radius = vertices * step / (2 * std::numbers::pi);
  Ring ring;
  for (int k = 0; k < vertices; ++k) {
    const double angle = -2 * std::numbers::pi * k / vertices, r = radius + step * offset(k);
    ring.push_back({r * std::cos(angle), r * std::sin(angle)});
  }
  ring.push_back(ring.front());
  return {{Geometry::polygon, {ring}}};
}

// Of which every other one closes.
Shapes area_with_holes(int holes) {
  constexpr int kColumns = 100;
  constexpr double kCell = 6 * kDistance;
  const double width = kCell * (kColumns + 1), height = kCell * (holes / kColumns + 1);
  Shape area{Geometry::polygon, {{{0, 0}, {0, height}, {width, height}, {width, 0}, {0, 0}}}};
  for (int i = 0; i < holes; ++i) {
    const double x = kCell * (i % kColumns + 0.5), y = kCell * (i / kColumns + 0.5);
    const double side = kDistance * (i % 2 ? 5 : 2);
    area.parts.push_back({{x, y}, {x + side, y}, {x + side / 2, y + side}, {x, y}});
  }
  return {area};
}

struct Case {
  const char* name;
  Shapes (*make)(int size);
  int largest;
  KN_OPTION planarity = KN_OPTION_PLANAR;
  double distance = kDistance;
  bool on_tracks = false;
};

const Case kCases[] = {
    {"points", scattered_points, 100'000},
    {"parcels", parcels, 50'000},
    {"each_parcel", parcels, 50'000, KN_OPTION_NON_PLANAR},
    {"shrunk_parcels", parcels, 50'000, KN_OPTION_PLANAR, -kDistance},
    {"ring", rough_ring, 400'000},
    {"ring_tracks", rough_ring, 400'000, KN_OPTION_PLANAR, kDistance, true},
    {"holes", area_with_holes, 20'000},
};

#ifdef HAS_GEOS
geos::Geometry make_geometry(const Shape& shape) {
  if (shape.geometry == Geometry::point) return geos::point(shape.parts[0][0]);
  return geos::polygon(shape.parts[0], std::span(shape.parts).subspan(1));
}

// Each by itself, and for a planar buffer their union.
double yardstick_seconds(const Case& c, const Shapes& shapes) {
  const double start = processor_seconds();
  geos::Geometries buffers;
  for (const Shape& shape : shapes)
    buffers.push_back(geos::buffer(make_geometry(shape), c.distance, kCirclePoints));
  if (c.planarity == KN_OPTION_PLANAR) geos::united(std::move(buffers));
  return processor_seconds() - start;
}
#endif

void run(benchmark::State& state, const Case& c, double* seconds_before) {
  const Shapes shapes = c.make(static_cast<int>(state.range(0)));
  const bool of_points = shapes[0].geometry == Geometry::point;
  Session session;
  Class& input = session.host.add_class("input", of_points ? 5 : 1);
  Class& output = session.host.add_class("output", KN_CLASS_AREAS);
  for (const Shape& shape : shapes) input.add(shape);
  KN_Class *from = session.open(input), *to = session.open(output);
  if (c.on_tracks) KN_Set_ParallelProcessingFactor(from->graph->context, KN_ALL_PROCESSORS);

  constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kParts = KN_OPTION_PARTS_SINGLE;
  const double height = KN_Buffer_Get_ChordHeight(kDistance, kCirclePoints);
  const double start = processor_seconds();
  for (auto _ : state)
    check(of_points
              ? KN_Buffer_Points(nullptr, from, to, c.distance, height, c.planarity, kParts, kAny)
              : KN_Buffer_Areas(nullptr, from, to, c.distance, height, c.planarity, kParts, kAny,
                                kAny));
  const double seconds = processor_seconds() - start;

  if (*seconds_before > 0) state.counters["growth"] = seconds / *seconds_before;
  *seconds_before = seconds;
#ifdef HAS_GEOS
  if (!c.on_tracks) state.counters["geos"] = seconds / yardstick_seconds(c, shapes);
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
