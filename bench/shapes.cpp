// Mending one ring that crosses itself a few times, at sizes that double, and a square, where
// setting up the runs is all the cost. The counter "growth" compares the processor time with that
// of the size before. Where GEOS is installed, "geos" is how many times as long this engine takes.

#include <benchmark/benchmark.h>

#include <numbers>

#include "bench/geos.h"
#include "bench/parcels.h"
#include "bench/session.h"

using namespace memory_host;

namespace {

constexpr int kCrossings = 20;

class Mender {
 public:
  Mender() {
    check(session_.host.open_context(&context_));
    KN_ContextParams params{};
    params.extent = KN_EMPTY_MBR;
    params.xy_tolerance = 0.001;
    params.x_origin = params.y_origin = -kReach;
    params.xy_scale = 10'000;
    KN_Context_Set_Params(context_, &params);
  }
  ~Mender() { KN_Context_Close(context_); }

  void mend(const std::vector<int32_t>& shape) {
    int32_t* mended = nullptr;
    check(KN_Shape_Simplify(context_, shape.data(), nullptr, KN_STYPE_AREAS, KN_OPTION_DEFAULT, 0,
                            &mended, nullptr));
    KN_Shape_Free(context_, &mended, nullptr);
  }

 private:
  Session session_;
  void* context_ = nullptr;
};

// A rough circle in which some vertices have changed places with their neighbours.
Ring tangled_ring(int vertices) {
  constexpr double kStep = 0.1;
  const double radius = vertices * kStep / (2 * std::numbers::pi);
  Ring ring;
  for (int k = 0; k < vertices; ++k) {
    const double angle = -2 * std::numbers::pi * k / vertices, r = radius + kStep * offset(k);
    ring.push_back({r * std::cos(angle), r * std::sin(angle)});
  }
  for (int k = 1; k + 1 < vertices; k += vertices / kCrossings) std::swap(ring[k], ring[k + 1]);
  ring.push_back(ring.front());
  return ring;
}

#ifdef HAS_GEOS
double yardstick_seconds(const Ring& ring) {
  const double start = processor_seconds();
  const geos::Geometry mended(GEOSMakeValid(geos::polygon(ring).get()));
  return processor_seconds() - start;
}
#endif

void mend_ring(benchmark::State& state) {
  static double seconds_before = 0;
  const Ring ring = tangled_ring(static_cast<int>(state.range(0)));
  const std::vector<int32_t> shape = write_shape({Geometry::polygon, {ring}});
  Mender mender;
  const double start = processor_seconds();
  for (auto _ : state) mender.mend(shape);
  const double seconds = processor_seconds() - start;

  if (seconds_before > 0) state.counters["growth"] = seconds / seconds_before;
  seconds_before = seconds;
#ifdef HAS_GEOS
  state.counters["geos"] = seconds / yardstick_seconds(ring);
#endif
}
BENCHMARK(mend_ring)
    ->Arg(100'000)
    ->Arg(200'000)
    ->Arg(400'000)
    ->Arg(800'000)
    ->Arg(1'600'000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

void mend_square(benchmark::State& state) {
  const std::vector<int32_t> shape =
      write_shape({Geometry::polygon, {{{0, 0}, {0, 10}, {10, 10}, {10, 0}, {0, 0}}}});
  Mender mender;
  for (auto _ : state) mender.mend(shape);
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(mend_square)->Unit(benchmark::kMicrosecond);

}  // namespace
