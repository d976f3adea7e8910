// The planar core on growing input, with the time of each phase. Doubling the segments should
// multiply the times by no more than 2.3.

#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>
#include <random>

#include "platform/clock.h"
#include "tests/support/segment_run.h"

namespace {

constexpr int64_t kExtent = 10000000000;

using Random = std::mt19937_64;

OvPoint pick_point(Random& random, int64_t extent) {
  std::uniform_int_distribution<int64_t> coordinate(0, extent);
  // The braces fix the order of the draws, x before y, so that one seed gives the same points
  // again.
  return {coordinate(random), coordinate(random)};
}

// Short segments that cross one or two others, with both ends in a square of the extent.
void add_short(Random& random, int64_t extent, int64_t count, std::vector<Segment>& segments) {
  // Reach shrinks with the root of the count, which keeps the crossings of one segment about level
  // as the input grows. For 100,000 segments the root rounds to 316 and reach is 31,645,569. A
  // count of 0 would divide by zero.
  const int64_t reach = extent / std::llround(std::sqrt(static_cast<double>(count)));
  for (int64_t i = 0; i < count; ++i) {
    // A draw from 0 to 2 * reach, less reach, moves each coordinate by -reach to reach, so the
    // second end can lie up to reach outside the square.
    const OvPoint from = pick_point(random, extent), by = pick_point(random, 2 * reach);
    segments.push_back({from, {from.x + by.x - reach, from.y + by.y - reach}});
  }
}

std::vector<Segment> spread(int64_t count) {
  Random random(1);
  std::vector<Segment> segments;
  add_short(random, kExtent, count, segments);
  return segments;
}

// Nine tenths of the data in one ten thousandth of the area.
std::vector<Segment> crowded(int64_t count) {
  Random random(1);
  std::vector<Segment> segments;
  add_short(random, kExtent, count / 10, segments);
  // Reach follows the smaller extent as well. Of 100,000 segments, the 90,000 here reach 333,333,
  // while the 10,000 before them reach 100,000,000, the full side of this square.
  add_short(random, kExtent / 100, count - count / 10, segments);
  return segments;
}

// A street network: segments that meet in common ends already.
std::vector<Segment> network(int64_t count) {
  // The grid yields 2 * side * (side - 1) segments, which is close to the count: 100,000 gives
  // side 224 and 99,904 segments.
  const int64_t side = std::llround(std::sqrt(static_cast<double>(count) / 2));
  const int64_t spacing = kExtent / side;
  Random random(1);
  std::vector<OvPoint> corners;
  for (int64_t i = 0; i < side * side; ++i) {
    // A shift of at most half a spacing keeps the corners in grid order, so that streets meet at
    // their ends and nowhere else.
    const OvPoint shift = pick_point(random, spacing / 2);
    corners.push_back({i % side * spacing + shift.x, i / side * spacing + shift.y});
  }
  std::vector<Segment> segments;
  for (int64_t i = 0; i < side * side; ++i) {
    if (i % side > 0) segments.push_back({corners[i - 1], corners[i]});
    if (i >= side) segments.push_back({corners[i - side], corners[i]});
  }
  return segments;
}

// Both ends may lie anywhere in the extent, so the crossings grow with the square of the count.
// That is why it is registered with counts of 500 to 2,000.
std::vector<Segment> long_lines(int64_t count) {
  Random random(1);
  std::vector<Segment> segments;
  for (int64_t i = 0; i < count; ++i) {
    segments.push_back({pick_point(random, kExtent), pick_point(random, kExtent)});
  }
  return segments;
}

// One straight line through a row of squares, or with `upright` through a column of them.
std::vector<Segment> line_through_squares(int64_t count, bool upright) {
  constexpr int64_t kSide = 10000;
  std::vector<Segment> segments;
  const auto add = [&](const OvPoint& a, const OvPoint& b) {
    segments.push_back(upright ? Segment{{a.y, a.x}, {b.y, b.x}} : Segment{a, b});
  };
  // The right side of a square is the left side of the next, and the last square stays open. With
  // the long line that makes 3 * count + 1 segments.
  for (int64_t x = 0; x < count * kSide; x += kSide) {
    add({x, 0}, {x, kSide});
    add({x, 0}, {x + kSide, 0});
    add({x, kSide}, {x + kSide, kSide});
  }
  // Starts one side before the first square and cuts all the shared sides at their middle.
  add({-kSide, kSide / 2}, {count * kSide, kSide / 2});
  return segments;
}

std::vector<Segment> row(int64_t count) {
  return line_through_squares(count, false);
}

std::vector<Segment> column(int64_t count) {
  return line_through_squares(count, true);
}

// Upright teeth, for which the cells are thousands of times as high as wide.
std::vector<Segment> comb(int64_t count) {
  constexpr int64_t kWidth = 10000, kHeight = 5000 * kWidth;
  std::vector<Segment> segments;
  // Each tooth goes up, across, down and along to the foot of the next, so the four segments of
  // each tooth continue one unbroken path.
  for (int64_t x = 0; x < 2 * count * kWidth; x += 2 * kWidth) {
    segments.push_back({{x, 0}, {x, kHeight}});
    segments.push_back({{x, kHeight}, {x + kWidth, kHeight}});
    segments.push_back({{x + kWidth, kHeight}, {x + kWidth, 0}});
    segments.push_back({{x + kWidth, 0}, {x + 2 * kWidth, 0}});
  }
  return segments;
}

std::vector<Segment> slanted_comb(int64_t count) {
  // Turns by 45 degrees and stretches by the root of 2 in whole numbers. Nothing is rounded, so
  // ends that met still meet: (0, 50000000) becomes (-50000000, 50000000).
  const auto turned = [](const OvPoint& p) { return OvPoint{p.x - p.y, p.x + p.y}; };
  std::vector<Segment> segments = comb(count);
  for (Segment& segment : segments) segment = {turned(segment.from), turned(segment.to)};
  return segments;
}

std::vector<Segment> spokes(int64_t count) {
  std::vector<Segment> segments;
  for (int64_t i = 0; i < count; ++i) {
    const double angle = 2 * std::numbers::pi * static_cast<double>(i) / static_cast<double>(count);
    segments.push_back(
        {{0, 0},
         {std::llround(kExtent * std::cos(angle)), std::llround(kExtent * std::sin(angle))}});
  }
  return segments;
}

// With three rings across.
std::vector<Segment> wheel(int64_t count) {
  std::vector<Segment> segments = spokes(count);
  for (int64_t i = 0; i < count; ++i) {
    const OvPoint &from = segments[i].to, &to = segments[(i + 1) % count].to;
    for (const int64_t quarter : {1, 2, 3})
      segments.push_back(
          {{from.x / 4 * quarter, from.y / 4 * quarter}, {to.x / 4 * quarter, to.y / 4 * quarter}});
  }
  return segments;
}

// Crossing segments in a flat band, all of which the sweep meets at nearly the same height.
std::vector<Segment> band(int64_t count) {
  constexpr int64_t kHeight = 10000;
  Random random(1);
  std::vector<Segment> segments;
  // Boxes 10,000 wide start every 2,500, so the segments near any one place stay few however long
  // the band gets.
  for (int64_t x = 0; x < count * kHeight / 4; x += kHeight / 4) {
    const OvPoint from = pick_point(random, kHeight), to = pick_point(random, kHeight);
    segments.push_back({{x + from.x, from.y}, {x + to.x, to.y}});
  }
  return segments;
}

// Lines that all take one winding route, which two roads cross.
std::vector<Segment> shared_route(int64_t count) {
  constexpr int64_t kStep = 100000, kBends = 10;
  // Odd bends stand a whole step higher, and the route climbs by a seventh of a step at each bend:
  // bend(1) is (100000, 114285).
  const auto bend = [](int64_t k) { return OvPoint{k * kStep, k % 2 * kStep + k * kStep / 7}; };
  std::vector<Segment> segments{{{kStep / 3, -kStep}, {kStep / 2, 4 * kStep}},
                                {{-kStep, kStep}, {kBends * kStep, 2 * kStep}}};
  for (int64_t i = 0; i < count * kBends; ++i) {
    // The second index reaches 10, so a line runs on to an eleventh bend instead of back to the
    // first. Each of the ten stretches comes `count` times with identical ends.
    segments.push_back({bend(i % kBends), bend(i % kBends + 1)});
  }
  return segments;
}

// Loads the segments, then alternates crack and cluster passes as a run does.
void make_planar(benchmark::State& state, std::vector<Segment> (*make)(int64_t count),
                 bool kept_apart = false) {
  const std::vector<Segment> segments = make(state.range(0));
  double load = 0, crack = 0, cluster = 0;
  const auto timed = [](double& seconds, auto phase) {
    const int64_t start = clock_milliseconds();
    phase();
    seconds += static_cast<double>(clock_milliseconds() - start) / 1000;
  };
  for ([[maybe_unused]] auto _ : state) {
    SegmentRun run(kept_apart ? OvKind::line : OvKind::area);
    timed(load, [&] { kept_apart ? run.add_apart(segments) : run.add(segments); });
    ov_ugrid_size(run.work);
    OvCrackStatus status = OvCrackStatus::unstable;
    bool split = false;
    int32_t passes = 0;
    // Runs crack, cluster, crack and so on, with two to ten crack passes. The comparison relies on
    // the enumerators of OvCrackStatus standing in order, with those that end the loop from
    // stable_splits on.
    while (passes < 10 && (passes < 2 || status < OvCrackStatus::stable_splits)) {
      if (++passes > 1) timed(cluster, [&] { ov_cluster_run(run.work); });
      timed(crack, [&] { status = ov_crack_run(run.work, passes, false, split); });
    }
    state.counters["passes"] = passes;
    state.counters["pieces"] = run.work.store.sequence;
    state.counters["MB"] = run.work.pools.memory.peak / 1e6;
  }
  state.counters["load_s"] = load;
  state.counters["crack_s"] = crack;
  state.counters["cluster_s"] = cluster;
}

void sizes(benchmark::internal::Benchmark* bench) {
  for (int64_t count = 100000; count <= 3200000; count *= 2) bench->Arg(count);
  bench->Iterations(1)->Unit(benchmark::kMillisecond);
}

// The argument is what the maker receives, not the number of segments: for 12,500, `row` makes
// 37,501, `comb` 50,000 and `shared_route` 125,002.
void few(benchmark::internal::Benchmark* bench) {
  for (int64_t count = 12500; count <= 100000; count *= 2) bench->Arg(count);
  bench->Iterations(1)->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(make_planar, row, row)->Apply(few);
BENCHMARK_CAPTURE(make_planar, column, column)->Apply(few);
BENCHMARK_CAPTURE(make_planar, comb, comb)->Apply(few);
BENCHMARK_CAPTURE(make_planar, slanted_comb, slanted_comb)->Apply(few);
BENCHMARK_CAPTURE(make_planar, spokes, spokes)->Apply(few);
BENCHMARK_CAPTURE(make_planar, wheel, wheel)->Apply(few);
BENCHMARK_CAPTURE(make_planar, band, band)->Apply(few);
BENCHMARK_CAPTURE(make_planar, shared_route, shared_route, true)->Apply(few);
BENCHMARK_CAPTURE(make_planar, spread, spread)->Apply(sizes);
BENCHMARK_CAPTURE(make_planar, network, network)->Apply(sizes);
BENCHMARK_CAPTURE(make_planar, crowded, crowded)->Apply(sizes);
BENCHMARK_CAPTURE(make_planar, long_lines, long_lines)
    ->Arg(500)
    ->Arg(1000)
    ->Arg(2000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace
