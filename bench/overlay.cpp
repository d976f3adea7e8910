// The intersection of two layers of parcels that cross each other, as a host gets it from the
// engine: 12,500 to 100,000 parcels a side, each an irregular quadrilateral with three more
// vertices inside every side. Counters tell the seconds of each phase, the growth against the size
// before and the peak memory of the process, host included.
//
// Where GEOS is installed, its pairwise intersection over an index of the same layers follows. The
// areas of all pairs are compared, and the counter "ratio" says how many times longer it took.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <map>
#include <stdexcept>

#include "memory_host.h"

#ifdef HAS_GEOS
#include <geos_c.h>
#endif

using namespace memory_host;

namespace {

using Ring = std::vector<Vertex>;
using Layer = std::vector<Ring>;
using Pair = std::pair<int32_t, int32_t>;  // parcels of both layers, from 1
using Areas = std::vector<std::pair<Pair, double>>;

constexpr double kParcelSize = 100;
constexpr double kSlope = 0.5;  // radians between the layers

// ---- The layers

struct Size {
  int columns, rows;
};
constexpr Size kSizes[] = {{125, 100}, {200, 125}, {250, 200}, {400, 250}};

// The same number for the same place, so that neighbours share their vertices.
double offset(uint64_t seed) {
  seed = (seed ^ (seed >> 30)) * 0xbf58476d1ce4e5b9;
  seed = (seed ^ (seed >> 27)) * 0x94d049bb133111eb;
  return static_cast<double>((seed ^ (seed >> 31)) >> 11) / 9007199254740992.0 - 0.5;
}

Layer make_layer(const Size& size, bool turned) {
  constexpr int kSteps = 4;  // from corner to corner
  const double sine = turned ? std::sin(kSlope) : 0, cosine = turned ? std::cos(kSlope) : 1;
  const auto displaced = [turned](double x, double y, int column, int row, double reach) {
    const uint64_t place = (uint64_t{turned} << 62) + (uint64_t(column) << 32) + 2 * uint64_t(row);
    return Vertex{x + reach * offset(place), y + reach * offset(place + 1)};
  };
  const auto corner = [&](int column, int row) {
    return displaced(kParcelSize * (column - size.columns / 2), kParcelSize * (row - size.rows / 2),
                     kSteps * column, kSteps * row, 0.4 * kParcelSize);
  };
  const auto vertex = [&](int column, int row) {
    const int c = column / kSteps, r = row / kSteps, step = column % kSteps + row % kSteps;
    Vertex at = corner(c, r);
    if (step != 0) {
      const Vertex end = column % kSteps != 0 ? corner(c + 1, r) : corner(c, r + 1);
      const double part = double(step) / kSteps;
      at = displaced(at.x + part * (end.x - at.x), at.y + part * (end.y - at.y), column, row,
                     0.05 * kParcelSize);
    }
    return Vertex{cosine * at.x - sine * at.y, sine * at.x + cosine * at.y};
  };
  Layer layer;
  for (int row = 0; row < kSteps * size.rows; row += kSteps) {
    for (int column = 0; column < kSteps * size.columns; column += kSteps) {
      Ring& ring = layer.emplace_back();
      for (int i = 0; i < kSteps; ++i) ring.push_back(vertex(column, row + i));
      for (int i = 0; i < kSteps; ++i) ring.push_back(vertex(column + i, row + kSteps));
      for (int i = kSteps; i > 0; --i) ring.push_back(vertex(column + kSteps, row + i));
      for (int i = kSteps; i >= 0; --i) ring.push_back(vertex(column + i, row));
    }
  }
  return layer;
}

// ---- The engine

void check(KN_Status status) {
  if (!status.ok()) throw std::runtime_error("status " + std::to_string(status.code));
}

using Clock = std::chrono::steady_clock;

double seconds_since(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// When each of the operation's steps was completed.
Clock::time_point start_time;
std::map<int32_t, double> step_times;

KN_Status note_step(void*, int32_t done, int32_t) {
  step_times[done] = seconds_since(start_time);
  return KN_OK;
}

// The phases, and the step that ends each.
constexpr std::pair<const char*, int32_t> kPhases[] = {{"1load", 2},       {"2read", 3},
                                                       {"3planar", 13},    {"4classify", 14},
                                                       {"5structure", 15}, {"6output", 16}};

// Results are looked at and forgotten, as the yardstick does it.
Areas* results = nullptr;

KN_Status note_result(void*, KN_Feature* feature) {
  const auto number = [&](int row) { return feature->rows[row]->attributes[0]->value.int32; };
  const auto real = [&](int32_t word) {
    double value;
    std::memcpy(&value, feature->shape + word, sizeof value);
    return value;
  };
  const int32_t parts = feature->shape[9], points = feature->shape[10], xy = 11 + parts;
  const double x0 = real(xy), y0 = real(xy + 2);
  double area = 0;
  for (int32_t part = 0; part < parts; ++part) {
    const int32_t end = part + 1 < parts ? feature->shape[12 + part] : points;
    for (int32_t i = xy + 4 * feature->shape[11 + part]; i < xy + 4 * (end - 1); i += 4)
      area += (real(i + 4) - x0) * (real(i + 2) - y0) - (real(i) - x0) * (real(i + 6) - y0);
  }
  results->push_back({{number(0), number(1)}, area / 2});
  return KN_OK;
}

KN_Status new_id(void*, void*, int64_t* id) {
  *id = std::ssize(*results) + 1;
  return KN_OK;
}

void fill(Class& cls, const Layer& layer) {
  int32_t number = 0;
  for (const Ring& ring : layer) cls.add({Geometry::polygon, {ring}}, {{{"number", ++number}}});
}

Areas intersect(benchmark::State& state, const Layer& first, const Layer& second, double& time) {
  const double reach = kParcelSize * (kSizes[3].columns + kSizes[3].rows);
  MemoryHost host({-reach, -reach, reach, reach});
  Class& input = host.add_class("first", 1);
  Class& overlay = host.add_class("second", 1);
  Class& output = host.add_class("output", 1);
  fill(input, first);
  fill(overlay, second);

  void* context = nullptr;
  KN_Graph* graph = nullptr;
  KN_Class* classes[3] = {};
  check(KN_Engine_Start());
  check(host.open_context(&context));
  check(KN_Engine_Register_CB_Process_Steps_Completed(context, note_step));
  check(KN_Engine_Register_CB_Fid_Get_New(context, new_id));
  check(KN_Engine_Register_CB_Class_Add_Feature(context, note_result));
  check(KN_Graph_Open(context, host.name, &graph));
  check(KN_Class_Open(graph, input.name, &classes[0]));
  check(KN_Class_Open(graph, overlay.name, &classes[1]));
  check(KN_Class_Open(graph, output.name, &classes[2]));

  Areas areas;
  results = &areas;
  start_time = Clock::now();
  check(KN_Areas_Overlay_With_Areas(nullptr, classes[0], classes[1], classes[2],
                                    KN_OPTION_INTERSECTION, KN_OPTION_DEFAULT, KN_OPTION_DEFAULT,
                                    KN_OPTION_DEFAULT));
  time = seconds_since(start_time);
  check(KN_Context_Close(context));
  check(KN_Engine_Stop());

  double last = 0;
  for (const auto& [name, step] : kPhases)
    state.counters[name] = step_times[step] - std::exchange(last, step_times[step]);
  state.counters["7write"] = time - last;
  return areas;
}

// Kept for the comparison.
Areas engine_areas[std::size(kSizes)];
double engine_times[std::size(kSizes)];

void overlay(benchmark::State& state) {
  const auto n = static_cast<std::size_t>(state.range(0));
  const Layer first = make_layer(kSizes[n], false), second = make_layer(kSizes[n], true);
  for (auto _ : state) {
    engine_areas[n] = intersect(state, first, second, engine_times[n]);
    state.SetIterationTime(engine_times[n]);
  }
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  state.counters["MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
  if (n > 0) state.counters["growth"] = engine_times[n] / engine_times[n - 1];
  state.SetLabel(std::to_string(first.size()) + " parcels, " +
                 std::to_string(engine_areas[n].size()) + " pairs");
}
BENCHMARK(overlay)->DenseRange(0, 3)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// ---- The yardstick

#ifdef HAS_GEOS

class Geos {
 public:
  explicit Geos(const Layer& first, const Layer& second)
      : first_(make_polygons(first)), second_(make_polygons(second)) {}
  ~Geos() {
    for (GEOSGeometry* polygon : first_) GEOSGeom_destroy_r(geos_, polygon);
    for (GEOSGeometry* polygon : second_) GEOSGeom_destroy_r(geos_, polygon);
    GEOS_finish_r(geos_);
  }
  Geos(const Geos&) = delete;
  Geos& operator=(const Geos&) = delete;

  Areas intersect() {
    GEOSSTRtree* index = GEOSSTRtree_create_r(geos_, 10);
    for (GEOSGeometry*& polygon : second_) GEOSSTRtree_insert_r(geos_, index, polygon, &polygon);
    Areas areas;
    std::vector<GEOSGeometry**> near;
    for (std::size_t i = 0; i < first_.size(); ++i) {
      near.clear();
      GEOSSTRtree_query_r(
          geos_, index, first_[i],
          [](void* found, void* list) {
            static_cast<decltype(near)*>(list)->push_back(static_cast<GEOSGeometry**>(found));
          },
          &near);
      for (GEOSGeometry** other : near) {
        GEOSGeometry* common = GEOSIntersection_r(geos_, first_[i], *other);
        double area = 0;
        GEOSArea_r(geos_, common, &area);
        GEOSGeom_destroy_r(geos_, common);
        if (area > 0) areas.push_back({{i + 1, other - second_.data() + 1}, area});
      }
    }
    GEOSSTRtree_destroy_r(geos_, index);
    return areas;
  }

 private:
  std::vector<GEOSGeometry*> make_polygons(const Layer& layer) {
    std::vector<GEOSGeometry*> polygons;
    for (const Ring& ring : layer) {
      GEOSCoordSequence* points = GEOSCoordSeq_create_r(geos_, ring.size(), 2);
      for (std::size_t i = 0; i < ring.size(); ++i)
        GEOSCoordSeq_setXY_r(geos_, points, i, ring[i].x, ring[i].y);
      polygons.push_back(
          GEOSGeom_createPolygon_r(geos_, GEOSGeom_createLinearRing_r(geos_, points), nullptr, 0));
    }
    return polygons;
  }

  GEOSContextHandle_t geos_ = GEOS_init_r();
  std::vector<GEOSGeometry*> first_, second_;
};

// No vertex moves further than the tolerance, and no outline of a pair is longer than two parcels'.
constexpr double kAreaTolerance = 0.001 * 2 * 6 * kParcelSize;

// The pairs whose areas differ, or that only one side has.
int64_t count_differences(const Areas& engine, const Areas& expected) {
  std::map<Pair, double> missing;
  for (const auto& [pair, area] : expected) missing[pair] += area;
  for (const auto& [pair, area] : engine) missing[pair] -= area;
  return std::count_if(missing.begin(), missing.end(), [](const auto& difference) {
    return std::abs(difference.second) > kAreaTolerance;
  });
}

void pairwise(benchmark::State& state) {
  const auto n = static_cast<std::size_t>(state.range(0));
  Geos geos(make_layer(kSizes[n], false), make_layer(kSizes[n], true));
  for (auto _ : state) {
    const auto start = Clock::now();
    const auto areas = geos.intersect();
    const double time = seconds_since(start);
    state.SetIterationTime(time);
    state.counters["ratio"] = time / engine_times[n];
    state.counters["differences"] = count_differences(engine_areas[n], areas);
    state.SetLabel(std::to_string(areas.size()) + " pairs");
  }
}
BENCHMARK(pairwise)->DenseRange(0, 3)->Iterations(1)->UseManualTime()->Unit(
    benchmark::kMillisecond);

#endif

}  // namespace
