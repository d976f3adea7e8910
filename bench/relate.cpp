// The relates on the two layers of bench/parcels.h. Times are seconds of the processor; "MB" is the
// most memory that a call took beyond what the host held before it.
//
//   overlay, parcels   intersects and within against the intersection overlay, at four sizes
//   chunks             start levels 1 and 4
//   squares            disjoint against intersects on 3,000 separate squares
//
// Where GEOS is installed, `yardstick` times its predicates over a tree index, and `table` compares
// every relation that has a pattern with its relate matrix, on parcels, their sides and corners.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <map>
#include <string>

#include "bench/geos.h"
#include "bench/measure.h"
#include "bench/parcels.h"
#include "bench/session.h"

using namespace memory_host;

namespace {

using Tuple = std::array<int32_t, 3>;  // a, the class of b, b
using Relate = decltype(&KN_Graph_Area_Relate_Area);

struct Features {
  int32_t type;
  Layer paths;  // one for each feature
};

double seconds(const std::function<void()>& work) {
  const double start = processor_seconds();
  work();
  return processor_seconds() - start;
}

// Two classes, and a host that only counts results unless it is told to keep the tuples.
class Engine {
 public:
  // The two arguments must be separate objects, because their addresses decide which class is
  // filled. Pass `keeps` if tuples() will be called: the counting callback puts nothing into the
  // host's relations.
  Engine(const Features& first, const Features& second, bool keeps = false) {
    Class* classes[2];
    for (const Features* features : {&first, &second}) {
      Class& cls = host_.add_class(features == &first ? "first" : "second", features->type);
      classes[features != &first] = &cls;
      const Geometry geometry = features->type == KN_CLASS_AREAS   ? Geometry::polygon
                                : features->type == KN_CLASS_LINES ? Geometry::polyline
                                                                   : Geometry::point;
      for (const Ring& path : features->paths) cls.add({geometry, {path}});
    }
    const Class& output = host_.add_class("output", KN_CLASS_AREAS);
    check(KN_Engine_Start());
    check(host_.open_context(&context_));
    // Accepts output features without storing them, so that the overlay's result does not add to
    // the memory measured.
    check(KN_Engine_Register_CB_Class_Add_Feature(context_, [](auto...) { return KN_OK; }));
    if (!keeps)
      check(KN_Engine_Register_CB_Graph_Output_Binary_Relation(context_, [](auto* batch) {
        counted += batch->count;
        return KN_OK;
      }));
    KN_Graph* graph = nullptr;
    check(KN_Graph_Open(context_, host_.name, &graph));
    check(KN_Class_Open(graph, classes[0]->name, &queried));
    check(KN_Class_Open(graph, classes[1]->name, &partners));
    check(KN_Class_Open(graph, output.name, &results));
  }
  // Takes down the context before the engine, the reverse of the constructor. The class pointers
  // must not be used afterwards.
  ~Engine() {
    KN_Context_Close(context_);
    KN_Engine_Stop();
  }

  // The loop runs inside peak_megabytes, so the peak belongs to the calls and not to the loading
  // in the constructor. The benchmark must use manual time, as `once` sets it. The label adds up
  // the tuples of all iterations, while the returned time is that of the last; with one iteration
  // they agree.
  double measure(benchmark::State& state, const std::function<KN_Status()>& call) {
    counted = 0;
    double time = 0;
    state.counters["MB"] = peak_megabytes([&] {
      for (auto _ : state) state.SetIterationTime(time = seconds([&] { check(call()); }));
    });
    state.SetLabel(std::to_string(counted) + " tuples");
    return time;
  }

  // Clears the host's relations first, so that the result holds this relation alone. The tuples
  // keep the order in which the engine sent them, on which `table` depends.
  std::vector<Tuple> tuples(Relate relate, int32_t option) {
    host_.relations.clear();
    check(relate(queried, nullptr, KN_OPTION{option}));
    std::vector<Tuple> sent;
    for (const KN_RelationTuple& t : host_.relations) sent.push_back({t.id_a, t.class_b, t.id_b});
    return sent;
  }

  // Static because the callback is a lambda without captures and has no engine to refer to. All
  // engines share it, so measure() sets it back to 0.
  static inline int64_t counted = 0;
  KN_Class *queried = nullptr, *partners = nullptr, *results = nullptr;

 private:
  // Half the side of the host's square: 100 * 400 * 0.65 = 26,000. The largest layer is about
  // 40,000 by 25,000, which puts its corners some 23,600 from the origin, so it fits at any angle.
  static constexpr double kReach = kParcelSize * kSizes[3].columns * 0.65;

  MemoryHost host_{{-kReach, -kReach, kReach, kReach}};
  void* context_ = nullptr;
};

Features parcel_layer(int64_t size, bool turned) {
  return {KN_CLASS_AREAS, make_layer(kSizes[size], turned)};
}

void once(benchmark::internal::Benchmark* benchmark) {
  benchmark->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}

// By option and size; the overlay's under option 0.
std::map<std::pair<int64_t, int64_t>, double> times;

// Leaves its times for `parcels` to divide by, so it has to run first. The library runs benchmarks
// in the order of their registration by default.
void overlay(benchmark::State& state) {
  Engine engine(parcel_layer(state.range(0), false), parcel_layer(state.range(0), true));
  times[{0, state.range(0)}] = engine.measure(state, [&] {
    return KN_Areas_Overlay_With_Areas(nullptr, engine.queried, engine.partners, engine.results,
                                       KN_OPTION_INTERSECTION, KN_OPTION_DEFAULT, KN_OPTION_DEFAULT,
                                       KN_OPTION_DEFAULT);
  });
}
BENCHMARK(overlay)->DenseRange(0, 3)->Apply(once);

// Must stand above the BENCHMARK lines that use it, since they read it while the static objects of
// the file are being initialized, in order of definition.
const std::vector<std::vector<int64_t>> kSizesAndOptions = {
    {0, 1, 2, 3}, {KN_OPTION_RELATE_INTERSECTS, KN_OPTION_RELATE_WITHIN}};

void parcels(benchmark::State& state) {
  const int64_t size = state.range(0), option = state.range(1);
  Engine engine(parcel_layer(size, false), parcel_layer(size, true));
  const double time = times[{option, size}] = engine.measure(state, [&] {
    return KN_Graph_Area_Relate_Area(engine.queried, nullptr, static_cast<KN_OPTION>(option));
  });
  // If a filter leaves `overlay` out, the lookup creates an entry of 0 and the quotient is
  // infinite.
  state.counters["of_overlay"] = time / times[{0, size}];
  // The number of parcels doubles from one size to the next, so 2 means that time grows in
  // proportion. The smallest size has nothing to compare with.
  if (size > 0) state.counters["growth"] = time / times[{option, size - 1}];
}
BENCHMARK(parcels)->ArgsProduct(kSizesAndOptions)->Apply(once);

void chunks(benchmark::State& state) {
  Engine engine(parcel_layer(3, false), parcel_layer(3, true));
  const auto level = static_cast<int32_t>(state.range(0));
  engine.measure(state, [&] {
    return KN_Graph_Area_Relate_Area_Chunked(engine.queried, nullptr, KN_OPTION_RELATE_INTERSECTS,
                                             nullptr, level, level, nullptr);
  });
}
BENCHMARK(chunks)->Arg(1)->Arg(4)->Apply(once);

void squares(benchmark::State& state) {
  Features separate{KN_CLASS_AREAS, {}};
  for (int i = 0; i < 3000; ++i) {
    // Squares of side 5 at a pitch of 10, in 50 rows of 60, so that none touch. All 3000 * 2999 =
    // 8,997,000 ordered pairs are therefore disjoint.
    const double x = 10 * (i % 60), y = 10 * (i / 60);
    separate.paths.push_back({{x, y}, {x, y + 5}, {x + 5, y + 5}, {x + 5, y}, {x, y}});
  }
  Engine engine(separate, {KN_CLASS_AREAS, {}});
  const auto option = static_cast<KN_OPTION>(state.range(0));
  engine.measure(state, [&] { return KN_Graph_Area_Relate_Area(engine.queried, nullptr, option); });
}
BENCHMARK(squares)->Arg(KN_OPTION_RELATE_INTERSECTS)->Arg(KN_OPTION_RELATE_DISJOINT)->Apply(once);

// ---- The yardstick

#ifdef HAS_GEOS

class Geos {
 public:
  // Puts the geometries of both classes into one list, the first class in front, so that queried_
  // is also the index at which the second class begins.
  Geos(const Features& first, const Features& second)
      : queried_(first.paths.size()), of_one_kind_(first.type == second.type) {
    for (const Features* features : {&first, &second})
      for (const Ring& path : features->paths) all_.push_back(make(features->type, path));
  }

  // The pairs whose envelopes meet, in the order of the engine.
  template <class Visit>
  void each_near_pair(Visit visit) {
    const std::span all(all_);
    // With classes of one kind, features are also paired within the first class, and b == a drops
    // a feature's pair with itself. Otherwise the partners start at the second class, and adding
    // `skipped` turns b back into an index of the whole list. With 3,000 queried features, a = 4
    // and b = 3007 give the tuple {5, 2, 8}, as ids count from 1.
    const int32_t skipped = of_one_kind_ ? 0 : queried_;
    geos::each_near_pair(all.first(queried_), all.subspan(skipped), [&](int32_t a, int32_t b) {
      b += skipped;
      if (b != a)
        visit(b < queried_ ? Tuple{a + 1, 1, b + 1} : Tuple{a + 1, 2, b - queried_ + 1},
              all[a].get(), all[b].get());
    });
  }

 private:
  static geos::Geometry make(int32_t type, const Ring& path) {
    if (type == KN_CLASS_AREAS) return geos::polygon(path);
    return type == KN_CLASS_POINTS ? geos::point(path[0]) : geos::line(path);
  }

  int32_t queried_;
  bool of_one_kind_;
  geos::Geometries all_;
};

void yardstick(benchmark::State& state) {
  const int64_t size = state.range(0), option = state.range(1);
  // The geometries are made here, before the clock starts, so only the search for pairs and the
  // predicates are timed.
  Geos geos(parcel_layer(size, false), parcel_layer(size, true));
  const auto holds = option == KN_OPTION_RELATE_WITHIN ? GEOSWithin : GEOSIntersects;
  int64_t tuples = 0;
  for (auto _ : state) {
    const double time = seconds(
        [&] { geos.each_near_pair([&](Tuple, auto* a, auto* b) { tuples += holds(a, b); }); });
    state.SetIterationTime(time);
    // Above 1 the engine was faster. The divisor comes from `parcels` with the same option and
    // size, which must have run before.
    state.counters["ratio"] = time / times[{option, size}];
  }
  state.SetLabel(std::to_string(tuples) + " tuples");
}
BENCHMARK(yardstick)->ArgsProduct(kSizesAndOptions)->Apply(once);

// Stretches of the parcels' outlines, all simple, or single vertices. Every third feature is taken
// from the other layer, so that the two classes also have much in common.
Features derived(int32_t type, bool turned) {
  constexpr Size kSize{60, 50};
  const Layer layers[] = {make_layer(kSize, false), make_layer(kSize, true)};
  Features features{type, {}};
  for (std::size_t i = 0; i < layers[0].size(); ++i) {
    // For the turned class, i % 3 == 0 picks layer 0, the layer of the other class, so those
    // features lie on the same ring in both.
    const Ring& ring = layers[turned && i % 3][i];
    // Start is at most 8 and count at most 8, so a stretch ends by vertex 15 of the 17 and cannot
    // close the ring. On shared rings the stretches overlap or touch: for i = 12 they are vertices
    // 3 to 10 and 3 to 6, for i = 15 vertices 6 to 7 and 7 to 11.
    const std::size_t start = (i * 7 + (turned ? i / 3 % 4 : 0)) % 9;
    const std::size_t count = type == KN_CLASS_POINTS ? 1 : 2 + i / (turned ? 5 : 2) % 7;
    features.paths.push_back(type == KN_CLASS_AREAS ? ring
                                                    : Ring(&ring[start], &ring[start] + count));
  }
  return features;
}

struct Pairing {
  int32_t first, second;
  Relate relate;
  std::map<int32_t, std::string> patterns;  // alternatives are separated by commas
};

// Holds if the interior or boundary of one feature meets that of the other. Alternatives are nine
// characters and one comma each, without spaces, because `table` steps through them by ten.
const std::string kMeet = "T********,*T*******,***T*****,****T****";

// clang-format off
const Pairing kPairings[] = {
    {KN_CLASS_AREAS, KN_CLASS_AREAS, KN_Graph_Area_Relate_Area,
     {{17, "T********"}, {18, "F***1****"}, {19, "F***0****"}, {20, "F***T****"}, {21, "T*F**F***"},
      {23, "T*T***T**"}, {31, "****T****"}, {32, kMeet}, {74, "T*F**FFF*"}}},
    {KN_CLASS_LINES, KN_CLASS_AREAS, KN_Graph_Line_Relate_Area,
     {{17, "T********"}, {18, "F1*******"}, {19, "F0*******,FF**0****"},
      {20, "FT*******,F***T****"}, {21, "T*F**F***"}, {22, "**F**F***"}, {26, "T*T******"},
      {27, "*1*******"}, {31, "*T*******,****T****"}, {32, kMeet}}},
    {KN_CLASS_POINTS, KN_CLASS_AREAS, KN_Graph_Point_Relate_Area,
     {{17, "T********"}, {19, "FT*******"}, {21, "TFF******"}, {22, "**F******"}, {31, "*T*******"},
      {32, kMeet}}},
    {KN_CLASS_LINES, KN_CLASS_LINES, KN_Graph_Line_Relate_Line,
     {{17, "T********"}, {19, "FT*******,F**T*****,F***T****"}, {21, "T*F**F***"},
      {23, "1*T***T**"}, {26, "0********"}, {27, "1********"},
      {28, "*T*******,***T*****,****T****"}, {30, "****T****"}, {32, kMeet}}},
    {KN_CLASS_POINTS, KN_CLASS_LINES, KN_Graph_Point_Relate_Line,
     {{17, "T********"}, {19, "*T*******"}, {21, "TFF******"}, {22, "**F******"}, {28, "*T*******"},
      {31, kMeet}}},
    {KN_CLASS_POINTS, KN_CLASS_POINTS, KN_Graph_Point_Relate_Point, {{17, "T********"}, {21, "T*F******"}}},
};
// clang-format on

// Differences come from vertices that lie within the tolerance of an edge by chance.
void table(benchmark::State& state) {
  const Pairing& pairing = kPairings[state.range(0)];
  const Features first = derived(pairing.first, false), second = derived(pairing.second, true);
  Geos geos(first, second);
  std::map<int32_t, std::vector<Tuple>> expected;
  // Only pairs whose envelopes meet arrive here, so a relation that can hold between features far
  // apart has no place in the patterns.
  geos.each_near_pair([&](Tuple tuple, auto* a, auto* b) {
    // GEOS allocates the matrix for the caller, so it has to be freed for each pair.
    char* matrix = GEOSRelate(a, b);
    for (const auto& [option, patterns] : pairing.patterns) {
      bool holds = false;
      for (std::size_t start = 0; start < patterns.size(); start += 10)
        holds |= GEOSRelatePatternMatch(matrix, patterns.substr(start, 9).c_str());
      if (holds) expected[option].push_back(tuple);
    }
    GEOSFree(matrix);
  });

  Engine engine(first, second, true);
  std::vector<Tuple> differences;
  for (auto _ : state) {
    for (const auto& [option, patterns] : pairing.patterns) {
      // Both lists must be sorted by a, class and b, or equal tuples would count as differences. A
      // tuple that either side lacks is counted once. An option that no pair fulfilled gets an
      // empty list, against which all the engine's tuples are differences.
      std::ranges::set_symmetric_difference(engine.tuples(pairing.relate, option), expected[option],
                                            std::back_inserter(differences));
      state.counters["tuples"] += static_cast<double>(expected[option].size());
    }
  }
  state.counters["differences"] = static_cast<double>(differences.size());
}
// The range has to cover the indices of kPairings, so it changes with the number of entries there.
BENCHMARK(table)->DenseRange(0, 5)->Iterations(1)->Unit(benchmark::kMillisecond);

#endif

}  // namespace
