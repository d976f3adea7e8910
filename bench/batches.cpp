// Heaps of areas and of lines, clipped by two circles: in one run, in batches on one thread, and in
// batches side by side. The first argument is the number of features, the second that of the
// tracks. Wall time tells what tracks gain, and needs a quiet machine.

#include <benchmark/benchmark.h>

#include "bench/session.h"
#include "tests/support/heaps.h"
#include "tiling/batched_overlay.h"

using namespace memory_host;

namespace {

// Clips the same kind of heap in different ways, so that the times can be set side by side. The
// number of tracks selects the way: 0 is a single overlay without batches, 1 is batches in turn,
// and more is batches in parallel. The benchmark fills the classes, picks the function for areas
// or lines by the class type, and reports how many features came out.
constexpr int32_t kAreas = 1, kLines = 3;
constexpr KN_OPTION kParts = KN_OPTION_PARTS_SINGLE;
constexpr int64_t kOneRun = 0;

// Areas have a separate function for each form, and neither takes the number of tracks: every
// value above 1 runs the same parallel form.
KN_Status clip_areas(int32_t tracks, KN_Class& input, KN_Class& circles, KN_Class& output) {
  if (tracks == kOneRun)
    return KN_Areas_Overlay_With_Areas(nullptr, &input, &circles, &output, KN_OPTION_CLIP,
                                       KN_OPTION_NON_PLANAR, KN_OPTION_DEFAULT, kParts);
  const auto form =
      tracks == 1 ? KN_Areas_Clip_With_Areas_Batched_SEQ : KN_Areas_Clip_With_Areas_Batched_PRL;
  return form(nullptr, input, circles, output, kParts).status;
}

// Lines have one batched function that does take the number, so 1 track goes through the parallel
// form too.
KN_Status clip_lines(int32_t tracks, KN_Class& input, KN_Class& circles, KN_Class& output) {
  if (tracks == kOneRun)
    return KN_Lines_Overlay_With_Areas(nullptr, &input, &circles, &output, KN_OPTION_CLIP,
                                       KN_OPTION_NON_PLANAR, kParts);
  return KN_Lines_Overlay_With_Areas_Batched_PRL(tracks, nullptr, input, circles, output,
                                                 KN_OPTION_CLIP, kParts)
      .status;
}

void clip(benchmark::State& state, int32_t type) {
  Session session;
  Class& input = session.host.add_class("input", type);
  Class& circles = session.host.add_class("circles", kAreas);
  Class& output = session.host.add_class("output", type);
  Heaps heaps;
  for (int32_t i = 0; i < state.range(0); ++i)
    input.add(type == kAreas ? Shape{Geometry::polygon, {heaps.disc()}}
                             : Shape{Geometry::polyline, {heaps.walk()}},
              {{{"number", i}}});
  for (const Heaps::Part& circle : Heaps::circles()) circles.add({Geometry::polygon, {circle}});

  // The classes are opened inside the timed loop, so that opening counts. The loop runs once, so
  // the output is filled only once.
  for (auto _ : state)
    check((type == kAreas ? clip_areas : clip_lines)(static_cast<int32_t>(state.range(1)),
                                                     *session.open(input), *session.open(circles),
                                                     *session.open(output)));
  state.counters["features"] = static_cast<double>(output.features.size());
}

// Processor time covers all threads of the process, while the rate and the main figure go by the
// clock.
void once(benchmark::internal::Benchmark* run) {
  run->Iterations(1)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
}

// Each product pairs sizes with tracks: 500/0, 500/1, then 6000/1 and 6000/4. The single run is
// measured on the small heap only.
BENCHMARK_CAPTURE(clip, areas, kAreas)
    ->ArgsProduct({{500}, {kOneRun, 1}})
    ->ArgsProduct({{6'000}, {1, 4}})
    ->Apply(once);
BENCHMARK_CAPTURE(clip, lines, kLines)
    ->ArgsProduct({{5'000}, {kOneRun, 1}})
    ->ArgsProduct({{200'000}, {1, 8}})
    ->Apply(once);

}  // namespace
