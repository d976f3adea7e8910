#pragma once

// What the benchmarks of planar and geodesic buffers share. Each case runs at four sizes that
// double, and the counter "growth" compares the processor time with that of the size before.

#include <benchmark/benchmark.h>

#include <memory>
#include <span>

#include "bench/parcels.h"
#include "bench/session.h"

using Shapes = std::vector<memory_host::Shape>;

// So close that about half of their circles meet another.
template <int distance>
Shapes scattered_points(int count) {
  const double side = 4 * distance * std::sqrt(count);
  Shapes points;
  for (uint64_t i = 0; i < static_cast<uint64_t>(count); ++i)
    points.push_back(
        {memory_host::Geometry::point, {{{side * offset(2 * i), side * offset(2 * i + 1)}}}});
  return points;
}

// A class that holds the shapes and one for their buffers, both open.
struct BufferClasses {
  BufferClasses(Session& session, const Shapes& shapes)
      : geometry(shapes[0].geometry), output(session.host.add_class("output", KN_CLASS_AREAS)) {
    using enum memory_host::Geometry;
    const int32_t type = geometry == point      ? KN_CLASS_POINTS
                         : geometry == polyline ? KN_CLASS_LINES
                                                : KN_CLASS_AREAS;
    memory_host::Class& input = session.host.add_class("input", type);
    for (const memory_host::Shape& shape : shapes) input.add(shape);
    from = session.open(input);
    to = session.open(output);
  }

  const memory_host::Geometry geometry;
  const memory_host::Class& output;
  KN_Class *from, *to;
};

// A case has a `name`, a `largest` size and `make`s shapes of a size. `run` answers the seconds.
template <class Case>
bool register_cases(std::span<const Case> cases,
                    double (*run)(benchmark::State&, const Case&, const Shapes&)) {
  for (const Case& c : cases) {
    auto* benchmark = benchmark::RegisterBenchmark(
        c.name, [&c, run, before = std::make_shared<double>(0)](benchmark::State& state) {
          const double seconds = run(state, c, c.make(static_cast<int>(state.range(0))));
          if (*before > 0) state.counters["growth"] = seconds / *before;
          *before = seconds;
        });
    for (const int share : {8, 4, 2, 1}) benchmark->Arg(c.largest / share);
    benchmark->Iterations(1)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
  }
  return true;
}
