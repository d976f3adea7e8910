// The engine against GEOS on the same parcels, as one table: what `./run bench` prints. Times are
// seconds by the clock, from data in the host's memory to results in it. The last column checks
// that both found the same.

#include <cstdio>
#include <functional>
#include <string>

#include "bench/geos.h"
#include "bench/measure.h"
#include "bench/session.h"
#include "host/shape_measures.h"

#ifdef HAS_GEOS

using namespace memory_host;

namespace {

// Every row of the table comes from two runs over the same layers: by_engine loads them into a new
// session and times one operation, by_geos times a function that does the equivalent work and
// returns its amount. The functions below pair the two and pass both results to print. Amounts are
// sums over all results, so they show whether the totals agree, not whether each feature does. The
// layers stay in memory as plain rings, and each side turns them into its own form before its
// clock starts, except in the buffers, where GEOS builds its geometries within it.
constexpr Size kSize{400, 250};
constexpr double kDistance = 10;
constexpr int kCirclePoints = 36;
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;

// The amount is an area, a length, or a number of points or pairs.
struct Result {
  double seconds, amount;
};

using Operation = std::function<KN_Status(KN_Class* first, KN_Class* second, KN_Class* output)>;

int32_t class_of(Geometry geometry) {
  return geometry == Geometry::polygon    ? KN_CLASS_AREAS
         : geometry == Geometry::polyline ? KN_CLASS_LINES
                                          : KN_CLASS_POINTS;
}

// Points have no measure, so each counts as 1 and the amount becomes their number.
double amount_of(const int32_t* shape, Geometry geometry) {
  return geometry == Geometry::polygon    ? KN_Shape_Area(shape)
         : geometry == Geometry::polyline ? KN_Shape_Length(shape)
                                          : 1;
}

// An operation answers either with features in the output class or with relations in the host.
// Both go into the same amount, so it has a clear meaning only if an operation fills one of them.
// The second layer may be empty, and its class then exists without features.
Result by_engine(Geometry geometry, const Layer& first, const Layer& second,
                 const Operation& operation, Geometry results = Geometry::polygon) {
  Session session;
  Class& input = session.host.add_class("first", class_of(geometry));
  Class& other = session.host.add_class("second", KN_CLASS_AREAS);
  Class& output = session.host.add_class("output", class_of(results));
  for (const Ring& path : first) input.add({geometry, {path}});
  for (const Ring& ring : second) other.add({Geometry::polygon, {ring}});
  // Opened ahead of the clock, so only the operation itself is timed.
  KN_Class *a = session.open(input), *b = session.open(other), *to = session.open(output);

  Result result{clock_seconds([&] { check(operation(a, b, to)); }), 0};
  for (const auto& [id, feature] : output.features)
    result.amount += amount_of(feature.shape.data(), results);
  result.amount += static_cast<double>(session.host.relations.size());
  return result;
}

// The work adds up its amount while the clock runs, whereas the engine's results are measured
// after it has stopped.
Result by_geos(const std::function<double()>& work) {
  double amount = 0;
  const double seconds = clock_seconds([&] { amount = work(); });
  return {seconds, amount};
}

// A ratio below 1 means that the engine was faster, and a last column of 1.00000 that the amounts
// agree to five decimals. Flushing shows each row as soon as it is known, even through a pipe.
void print(const char* name, const Result& engine, const Result& yardstick) {
  std::printf("| %-38s | %6.2f | %7.2f | %5.2f | %7.5f |\n", name, engine.seconds,
              yardstick.seconds, engine.seconds / yardstick.seconds,
              engine.amount / yardstick.amount);
  std::fflush(stdout);
}

void overlay(const Layer& first, const Layer& second) {
  const geos::Geometries a = geos::polygons(first), b = geos::polygons(second);
  // Run once and printed in both rows, because the engine's two ways have the same yardstick.
  const Result pairwise = by_geos([&] {
    double sum = 0;
    geos::each_near_pair(a, b, [&](int32_t i, int32_t k) { sum += geos::common_area(a[i], b[k]); });
    return sum;
  });
  const Operation whole = [](KN_Class* a, KN_Class* b, KN_Class* to) {
    return KN_Areas_Overlay_With_Areas(nullptr, a, b, to, KN_OPTION_INTERSECTION, kAny, kAny, kAny);
  };
  // The lambda holds its own copy of the extent, so the pointer passed on stays valid for the
  // whole call.
  const Operation on_tracks = [extent = extent_of(first, second)](KN_Class* a, KN_Class* b,
                                                                  KN_Class* to) {
    return KN_Areas_Overlay_With_Areas_Tiled_PRL(8, &extent, a, b, to, nullptr,
                                                 KN_OPTION_INTERSECTION, kAny, kAny, kAny, 5, 8,
                                                 KN_OVERLAP_NONE, nullptr);
  };
  print("intersection of two layers", by_engine(Geometry::polygon, first, second, whole), pairwise);
  print("the same in tiles, on 8 tracks", by_engine(Geometry::polygon, first, second, on_tracks),
        pairwise);
}

void dissolve(const Layer& layer) {
  // The union consumes these geometries, so they serve for one run only. They are built here to
  // keep that out of the time.
  geos::Geometries all = geos::polygons(layer);
  const Operation melt = [](KN_Class* a, KN_Class*, KN_Class* to) {
    return KN_Areas_Dissolve_Into_Feature(nullptr, a, to);
  };
  print("dissolve", by_engine(Geometry::polygon, layer, {}, melt),
        by_geos([&] { return geos::area(geos::united(std::move(all))); }));
}

// The engine also pairs the areas of the first class with each other.
void relate(const Layer& first, const Layer& second) {
  const geos::Geometries a = geos::polygons(first), b = geos::polygons(second);
  const Result tested = by_geos([&] {
    double pairs = 0;
    // The first layer is tested against itself and then against the second. Only within the first
    // can an area meet itself, and the index test leaves that pair out.
    for (const geos::Geometries* others : {&a, &b})
      geos::each_near_pair(a, *others, [&](int32_t i, int32_t k) {
        if (others != &a || i != k) pairs += GEOSIntersects(a[i].get(), (*others)[k].get());
      });
    return pairs;
  });
  // The output class stays empty here, so the amount is the number of relations that the host
  // received.
  const Operation intersects = [](KN_Class* a, KN_Class*, KN_Class*) {
    return KN_Graph_Area_Relate_Area(a, nullptr, KN_OPTION_RELATE_INTERSECTS);
  };
  print("relate: which parcels intersect", by_engine(Geometry::polygon, first, second, intersects),
        tested);
}

// ---- Features that lie apart, as most do

// Every ring at five sixths of its size.
Layer buildings_on(Layer parcels) {
  for (Ring& ring : parcels) {
    // Half the number of vertices leads to the opposite corner: in a closed ring of 17 vertices it
    // is number 8.
    const Vertex corner = ring.front(), opposite = ring[ring.size() / 2];
    const Vertex middle{(corner.x + opposite.x) / 2, (corner.y + opposite.y) / 2};
    // Each vertex moves a sixth of the way to the middle, so one that was 60 away ends up 50 away.
    // Neighbours that shared a border are now apart.
    for (Vertex& at : ring) at = {(5 * at.x + middle.x) / 6, (5 * at.y + middle.y) / 6};
  }
  return parcels;
}

// For each ring a path of so many steps that starts near it.
Layer paths_near(const Layer& parcels, int steps) {
  Layer paths;
  uint64_t seed = 0;
  // Every call uses up two new seed numbers, one for each coordinate, so no two points get the
  // same pair of offsets.
  const auto near = [&](const Vertex& at) {
    const double x = at.x + kParcelSize * offset(++seed);
    return Vertex{x, at.y + kParcelSize * offset(++seed)};
  };
  for (const Ring& ring : parcels) {
    // The path starts with one vertex, so 0 steps give a single point and 2 steps a line of three
    // vertices, each placed near the one before.
    Ring& path = paths.emplace_back(1, near(ring.front()));
    for (int i = 0; i < steps; ++i) path.push_back(near(path.back()));
  }
  return paths;
}

// The relate member is a plain pointer, because the three engine functions for points, lines and
// areas share this signature and can be named directly.
struct Question {
  Geometry geometry;
  const char *overlay_name, *relate_name;
  Operation overlay;
  KN_Status (*relate)(KN_Class* cls, int64_t** selection, KN_OPTION relation);
};

// What of the features lies in buildings, and which buildings they meet.
void ask(const Question& question, const Layer& first, const Layer& buildings) {
  const Geometry kind = question.geometry;
  const geos::Geometries others = geos::polygons(buildings);
  geos::Geometries features;
  for (const Ring& path : first)
    features.push_back(kind == Geometry::polygon    ? geos::polygon(path)
                       : kind == Geometry::polyline ? geos::line(path)
                                                    : geos::point(path[0]));
  // Takes the measure of one pair and sums it over all near pairs, so the overlay and the relation
  // differ only in the function passed in.
  const auto pairwise = [&](auto amount_of_pair) {
    return by_geos([&] {
      double sum = 0;
      geos::each_near_pair(features, others, [&](int32_t i, int32_t k) {
        sum += amount_of_pair(features[i], others[k]);
      });
      return sum;
    });
  };
  const auto meet = [](const geos::Geometry& a, const geos::Geometry& b) {
    // GEOS answers 2 when the test fails with an error, so comparing with 1 keeps errors out of
    // the count.
    return GEOSIntersects(a.get(), b.get()) == 1 ? 1. : 0.;
  };
  // The results have the same geometry as the features: pieces of lines are compared by length and
  // pieces of areas by area. For points the number of pairs serves, which equals the number of
  // points found as long as no point lies in two buildings.
  print(question.overlay_name, by_engine(kind, first, buildings, question.overlay, kind),
        kind == Geometry::point      ? pairwise(meet)
        : kind == Geometry::polyline ? pairwise(geos::common_length)
                                     : pairwise(geos::common_area));
  // The class of buildings is not passed on, and no selection either; the lambda only adapts the
  // call to the form that by_engine expects.
  const Operation relate = [&](KN_Class* cls, KN_Class*, KN_Class*) {
    return question.relate(cls, nullptr, KN_OPTION_RELATE_INTERSECTS);
  };
  print(question.relate_name, by_engine(kind, first, buildings, relate), pairwise(meet));
}

void ask_all(const Layer& first, const Layer& second) {
  constexpr KN_OPTION kCommon = KN_OPTION_INTERSECTION;
  // Shrunk once and used for all three questions, so points, lines and areas meet the same
  // buildings.
  const Layer buildings = buildings_on(second);
  ask({Geometry::point, "addresses in buildings", "relate: in which they lie",
       [](KN_Class* a, KN_Class* b, KN_Class* to) {
         return KN_Points_Overlay_With_Areas(nullptr, a, b, to, kCommon, kAny, kAny);
       },
       KN_Graph_Point_Relate_Area},
      paths_near(first, 0), buildings);
  ask({Geometry::polyline, "pipes in buildings", "relate: which they meet",
       [](KN_Class* a, KN_Class* b, KN_Class* to) {
         return KN_Lines_Overlay_With_Areas(nullptr, a, b, to, kCommon, kAny, kAny);
       },
       KN_Graph_Line_Relate_Area},
      paths_near(first, 2), buildings);
  ask({Geometry::polygon, "buildings in buildings", "relate: which intersect",
       [](KN_Class* a, KN_Class* b, KN_Class* to) {
         return KN_Areas_Overlay_With_Areas(nullptr, a, b, to, kCommon, kAny, kAny, kAny);
       },
       KN_Graph_Area_Relate_Area},
      buildings_on(first), buildings);
}

// The streets are two sides of every fourth parcel.
void buffer(const Layer& layer) {
  Layer streets;
  // From the first vertex to the opposite corner, both included: 9 of 17 vertices. Every fourth of
  // 100,000 parcels makes the 25,000 streets that the printed name states, so the name must follow
  // if the step or the layer size changes.
  for (std::size_t i = 0; i < layer.size(); i += 4)
    streets.emplace_back(layer[i].begin(), layer[i].begin() + std::ssize(layer[i]) / 2 + 1);
  const Result merged = by_geos([&] {
    geos::Geometries buffers;
    for (const Ring& street : streets)
      buffers.push_back(geos::buffer(geos::line(street), kDistance, kCirclePoints));
    return geos::area(geos::united(std::move(buffers)));
  });
  const Operation planar = [](KN_Class* a, KN_Class*, KN_Class* to) {
    // The engine wants the height between chord and arc instead of a number of points. Deriving it
    // from the same 36 points gives both sides equally fine circles.
    const double height = KN_Buffer_Get_ChordHeight(kDistance, kCirclePoints);
    return KN_Buffer_Lines(nullptr, a, to, kDistance, height, kAny, kAny, kAny, kAny, kAny);
  };
  print("buffer of 25,000 streets, merged", by_engine(Geometry::polyline, streets, {}, planar),
        merged);
}

// All land within reach of one of the stops, where every place lies near dozens of them.
void merge(int stops) {
  constexpr double kTown = 10'000, kReach = 400;
  const double height = kReach / 1000;
  int32_t circle_points = 0;
  // Here it goes the other way: the height is fixed at 400 / 1000 = 0.4, and the engine tells how
  // many points a circle then needs, which GEOS is given in turn.
  check(KN_Buffer_Get_NumCirclePoints(kReach, height, &circle_points));
  Layer points;
  for (uint64_t i = 0; i < static_cast<uint64_t>(stops); ++i)
    points.push_back({{kTown * offset(2 * i), kTown * offset(2 * i + 1)}});
  const Result united = by_geos([&] {
    geos::Geometries buffers;
    for (const Ring& point : points)
      buffers.push_back(geos::buffer(geos::point(point[0]), kReach, circle_points));
    return geos::area(geos::united(std::move(buffers)));
  });
  const Operation planar = [&](KN_Class* a, KN_Class*, KN_Class* to) {
    return KN_Buffer_Points(nullptr, a, to, kReach, height, kAny, kAny, kAny);
  };
  // The distance is written out in the text and has to be changed together with kReach.
  const std::string name = "land within 400 m of " + std::to_string(stops) + " stops";
  print(name.c_str(), by_engine(Geometry::point, points, {}, planar), united);
}

}  // namespace

int main() {
  const Layer first = make_layer(kSize, false), second = make_layer(kSize, true);
  // The heading states the 400 * 250 parcels of kSize as fixed text, so the two must be changed
  // together.
  std::printf("| %-38s | engine | libgeos | ratio | result  |\n|---|---|---|---|---|\n",
              "100,000 parcels a layer, seconds");
  ask_all(first, second);
  overlay(first, second);
  dissolve(first);
  relate(first, second);
  buffer(first);
  // Twice the stops in the same town also doubles how many circles overlap at a place, which shows
  // how the time grows with density.
  for (const int stops : {4'000, 8'000}) merge(stops);
}

#else

// The exit code of 1 lets a script tell this from a finished comparison.
int main() {
  std::fprintf(stderr, "Built without libgeos: there is nothing to compare with.\n");
  return 1;
}

#endif
