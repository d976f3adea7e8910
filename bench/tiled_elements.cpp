// Lines and points over parcels: untiled, in tiles and on 8 tracks. The large size has 50,000
// parcels, 200,000 lines and 1,000,000 points, the small one a quarter of that. Each run has a
// process of its own, so that "peak_MB" can tell how much memory it took beyond the input of the
// host, which counts the results and keeps none.

#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <ctime>
#include <random>

#include "bench/parcels.h"
#include "bench/session.h"

using namespace memory_host;

namespace {

// Neither can be a number of tracks, so one argument selects among all three ways to run.
constexpr int kUntiled = -1, kInSequence = 0;
constexpr int kLinesToAParcel = 4, kPointsToAParcel = 20;

struct Figures {
  double seconds, cpu_seconds, peak_mb, features;
};

// Linux gives ru_maxrss in kilobytes. It is a high-water mark that never falls, so only a rise
// above an earlier reading can be put down to a step.
double peak_mb() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_maxrss) / 1024;
}

void fill(Class& input, Class& parcels, bool lines, const Size& size) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> away(0, kParcelSize), step(-30, 30);
  const auto add = [](Class& cls, Geometry geometry, const Ring& part) {
    cls.add({geometry, {part}}, {{{"number", static_cast<int32_t>(cls.last_id)}}});
  };
  for (const Ring& ring : make_layer(size, false)) {
    add(parcels, Geometry::polygon, ring);
    for (int i = 0; i < (lines ? kLinesToAParcel : kPointsToAParcel); ++i) {
      Ring part{{ring[0].x + away(random), ring[0].y + away(random)}};
      // A line grows to four vertices, each at most 30 from the last along either axis; a point
      // keeps its one.
      while (lines && part.size() < 4)
        part.push_back({part.back().x + step(random), part.back().y + step(random)});
      add(input, lines ? Geometry::polyline : Geometry::point, part);
    }
  }
}

Figures measure(bool lines, const Size& size, int tracks, int32_t level) {
  Session session;
  Class& input = session.host.add_class("input", lines ? 3 : 5);
  Class& parcels = session.host.add_class("parcels", KN_CLASS_AREAS);
  Class& output = session.host.add_class("output", lines ? 3 : 5);
  fill(input, parcels, lines, size);
  double features = 0;
  session.host.before_callback = [&](const std::string& callback) {
    // Emptying the output at each add keeps the results from piling up in the peak, so they are
    // counted here.
    if (callback == "Class_Add_Feature") ++features, output.features.clear();
    return KN_OK;
  };
  const double east = kParcelSize * (size.columns / 2 + 3),
               north = kParcelSize * (size.rows / 2 + 3);
  const KN_Mbr extent{-east, -north, east, north};
  // The captures open the classes as the lambda is made, so opening falls before the clock and the
  // first memory reading. The three functions differ in their parameters, so each generic argument
  // is called in just its own form.
  const auto call = [&, in = session.open(input), areas = session.open(parcels),
                     out = session.open(output)](auto untiled, auto in_sequence, auto on_tracks) {
    constexpr KN_OPTION kType = KN_OPTION_IDENTITY, kAny = KN_OPTION_DEFAULT;
    if (tracks == kUntiled) return untiled(&extent, in, areas, out, kType, kAny, kAny);
    if (tracks == kInSequence)
      return in_sequence(&extent, in, areas, out, nullptr, kType, kAny, kAny, level, 8, nullptr);
    return on_tracks(tracks, &extent, in, areas, out, nullptr, kType, kAny, kAny, level, 8,
                     nullptr);
  };

  const double before = peak_mb();
  const auto start = std::chrono::steady_clock::now();
  // Processor time of the whole process, all threads together, so it can exceed the elapsed time
  // on several tracks.
  const std::clock_t cpu_start = std::clock();
  check(lines ? call(KN_Lines_Overlay_With_Areas, KN_Lines_Overlay_With_Areas_Tiled_SEQ,
                     KN_Lines_Overlay_With_Areas_Tiled_PRL)
              : call(KN_Points_Overlay_With_Areas, KN_Points_Overlay_With_Areas_Tiled_SEQ,
                     KN_Points_Overlay_With_Areas_Tiled_PRL));
  return {std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
          static_cast<double>(std::clock() - cpu_start) / CLOCKS_PER_SEC, peak_mb() - before,
          features};
}

// The arguments: size, tracks and start level.
void over_parcels(benchmark::State& state, bool lines) {
  for (auto _ : state) {
    int ends[2];
    Figures figures{};
    if (pipe(ends) != 0) return state.SkipWithError("no pipe");
    // The child measures and sends its figures through the pipe. If it dies, its end closes and
    // the short read below reports the failure.
    if (fork() == 0) {
      figures = measure(lines, kSizes[state.range(0)], state.range(1), state.range(2));
      // _exit leaves without running the exit handlers or flushing the output buffers copied from
      // the parent.
      _exit(write(ends[1], &figures, sizeof figures) != sizeof figures);
    }
    // With this end still open in the parent, read would wait forever on a child that died.
    close(ends[1]);
    const bool answered = read(ends[0], &figures, sizeof figures) == sizeof figures;
    close(ends[0]);
    wait(nullptr);
    if (!answered) return state.SkipWithError("the run failed");
    // The time passed in the child, so the benchmark has to be told it; UseManualTime makes it
    // count.
    state.SetIterationTime(figures.seconds);
    state.counters["cpu_s"] = figures.cpu_seconds;
    state.counters["peak_MB"] = figures.peak_mb;
    state.counters["features"] = figures.features;
  }
}

// The small size has four tiles, the large one 16: two doublings of both.
void runs(benchmark::internal::Benchmark* runs) {
  runs->ArgNames({"size", "tracks", "level"})->Iterations(1)->UseManualTime();
  // Level L gives 4^(L-1) tiles: 4 at level 2 and 16 at level 3. The untiled run ignores its
  // level.
  runs->Args({2, kUntiled, 1})->Args({0, kInSequence, 2})->Args({2, kInSequence, 3});
  runs->Args({2, 8, 3})->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(over_parcels, lines, true)->Apply(runs);
BENCHMARK_CAPTURE(over_parcels, points, false)->Apply(runs);

}  // namespace
