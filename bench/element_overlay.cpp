// Points in parcels, two networks of short lines, the dissolve of parcels and the subdivision of
// one huge ring, each at four sizes that double. The times are the processor's, since the machine
// may be busy; the counter "growth" compares with the size before.
//
// Where GEOS is installed, "area_error" is how far the dissolve's area lies from that of its union,
// in units of tolerance times perimeter.

#include <benchmark/benchmark.h>

#include <ctime>
#include <numbers>
#include <random>

#include "bench/geos.h"
#include "bench/parcels.h"
#include "bench/session.h"
#include "tests/support/measures.h"

using namespace memory_host;

namespace {

constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;

void add(Class& cls, Geometry geometry, const Ring& part) {
  cls.add({geometry, {part}}, {{{"number", static_cast<int32_t>(cls.last_id)}}});
}

template <class Operation>
void measure(benchmark::State& state, const Class& output, Operation operation) {
  static double last_seconds = 0;  // one for each operation, as each has its own type
  for (auto _ : state) {
    const std::clock_t start = std::clock();
    check(operation());
    const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    state.SetIterationTime(seconds);
    if (state.range(0) > 0) state.counters["growth"] = seconds / last_seconds;
    last_seconds = seconds;
  }
  state.counters["features"] = static_cast<double>(output.features.size());
}

void four_sizes(benchmark::internal::Benchmark* sizes) {
  sizes->DenseRange(0, 3)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}

void points_in_parcels(benchmark::State& state) {
  constexpr int kPointsToAParcel = 10;
  Session session;
  Class& wells = session.host.add_class("wells", KN_CLASS_POINTS);
  Class& parcels = session.host.add_class("parcels", KN_CLASS_AREAS);
  Class& output = session.host.add_class("output", KN_CLASS_POINTS);
  std::mt19937 random(1);
  std::uniform_real_distribution<double> away(0, kParcelSize);
  for (const Ring& ring : make_layer(kSizes[state.range(0)], false)) {
    add(parcels, Geometry::polygon, ring);
    for (int i = 0; i < kPointsToAParcel; ++i)
      add(wells, Geometry::point, {{ring[0].x + away(random), ring[0].y + away(random)}});
  }
  measure(state, output, [&] {
    return KN_Points_Overlay_With_Areas(nullptr, session.open(wells), session.open(parcels),
                                        session.open(output), KN_OPTION_INTERSECTION, kAny,
                                        KN_OPTION_PARTS_SINGLE);
  });
}
BENCHMARK(points_in_parcels)->Apply(four_sizes);

// The western and northern sides of the parcels, each a line of its own.
void two_networks(benchmark::State& state) {
  constexpr int kSideSegments = 4;
  Session session;
  Class* networks[] = {&session.host.add_class("roads", KN_CLASS_LINES),
                       &session.host.add_class("pipes", KN_CLASS_LINES)};
  Class& lines = session.host.add_class("lines", KN_CLASS_LINES);
  Class& points = session.host.add_class("points", KN_CLASS_POINTS);
  for (const bool turned : {false, true})
    for (const Ring& ring : make_layer(kSizes[state.range(0)], turned))
      for (const auto side : {ring.begin(), ring.begin() + kSideSegments})
        add(*networks[turned], Geometry::polyline, {side, side + kSideSegments + 1});
  measure(state, lines, [&] {
    return KN_Lines_Overlay_With_Lines(nullptr, session.open(*networks[0]),
                                       session.open(*networks[1]), session.open(lines),
                                       session.open(points), kAny, kAny, kAny);
  });
}
BENCHMARK(two_networks)->Apply(four_sizes);

// Two parcels in three of both layers, so that they overlap and leave holes.
void dissolve(benchmark::State& state) {
  Session session;
  Class& parcels = session.host.add_class("parcels", KN_CLASS_AREAS);
  Class& output = session.host.add_class("output", KN_CLASS_AREAS);
  Layer layer;
  std::mt19937 random(1);
  for (const bool turned : {false, true})
    for (const Ring& ring : make_layer(kSizes[state.range(0)], turned))
      if (random() % 3 != 0) add(parcels, Geometry::polygon, layer.emplace_back(ring));
  measure(state, output, [&] {
    return KN_Areas_Dissolve_Into_Feature(nullptr, session.open(parcels), session.open(output));
  });
#ifdef HAS_GEOS
  if (state.range(0) > 1) return;
  const Shape melted = read_shape(output.features.at(1).shape.data());
  state.counters["area_error"] =
      std::abs(shape_area(melted) - geos::area(geos::united(geos::polygons(layer)))) /
      (session.host.params.xy_tolerance * outline_length(melted));
#endif
}
BENCHMARK(dissolve)->Apply(four_sizes);

// A wavy ring of 100,000 segments and more, cut 7 by 7.
void subdivide(benchmark::State& state, decltype(&KN_Areas_Subdivide_For_Size_DoArea) form) {
  constexpr int32_t kGrid = 7, kWaves = 200;
  const int32_t segments = 100'000 << state.range(0);
  Ring ring;
  for (int32_t i = 0; i <= segments; ++i) {
    const double angle = 2 * std::numbers::pi * (i % segments) / segments;
    const double radius = kReach * (0.8 + 0.1 * std::sin(kWaves * angle));
    ring.push_back({radius * std::sin(angle), radius * std::cos(angle)});
  }
  Session session;
  Class& output = session.host.add_class("output", KN_CLASS_AREAS);
  std::vector<int32_t> shape = write_shape({Geometry::polygon, {ring}});
  KN_Feature area;
  area.shape = shape.data();
  measure(state, output, [&] {
    return form(&area, segments / (kGrid * kGrid), session.open(output), kAny, nullptr, kGrid,
                kGrid);
  });
}
BENCHMARK_CAPTURE(subdivide, at_once, KN_Areas_Subdivide_For_Size_DoArea)->Apply(four_sizes);
BENCHMARK_CAPTURE(subdivide, cell_by_cell, KN_Areas_Subdivide_For_Size_DoArea2)->Apply(four_sizes);

}  // namespace
