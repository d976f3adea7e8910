// Hosts lay their grid as they like, and ask for any extent: tiles must give what the untiled
// operations give, and refuse what they refuse.

#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <map>
#include <set>

#include "glenvor/operations.h"
#include "glenvor/tiled.h"
#include "runtime/context.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"
#include "tests/support/small_machine.h"

namespace {

using memory_host::Geometry;
using Part = std::vector<memory_host::Vertex>;

// Positions in the layers of scene() and in the array of opened classes. The last one gives that
// array its size.
enum Layer { kAreas, kZones, kLines, kRoads, kPoints, kOutAreas, kOutLines, kOutPoints };

// Closed and clockwise, with the first vertex repeated at the end.
Part box(double west, double south, double east, double north) {
  return {{west, south}, {west, north}, {east, north}, {east, south}, {west, south}};
}

// Two lines run along borders of tiles.
dense::Graph scene() {
  const auto shape = [](Geometry geometry, Part part) {
    return memory_host::Shape{geometry, {part}};
  };
  // An extent of 100 by 100 has its middle borders at x 50 and y 50. The upright line is put into
  // both line layers, so they share a stretch that lies on a border.
  const Part upright{{50, 0}, {50, 45}}, level{{0, 50}, {100, 50}};
  return {
      .layers = {
          {1, {shape(Geometry::polygon, box(0, 0, 60, 60))}},
          {1, {shape(Geometry::polygon, box(40, 0, 100, 100))}},
          {3, {shape(Geometry::polyline, upright), shape(Geometry::polyline, level)}},
          {3, {shape(Geometry::polyline, box(10, 10, 90, 90)), shape(Geometry::polyline, upright)}},
          {5,
           {shape(Geometry::point, {{30, 70}}), shape(Geometry::point, {{48, 20}}),
            shape(Geometry::point, {{20, 50}})}},
          {1},
          {3},
          {5}}};
}

// The extent is held by reference, so a Call must not outlive the box that it was made from. A
// level with 0 tracks stands for tiles in sequence.
struct Call {
  const KN_Mbr& extent;
  int32_t level;  // 0: untiled
  int32_t tracks = 0;
};

constexpr KN_OPTION kUnion = KN_OPTION_UNION, kAny = KN_OPTION_DEFAULT;

// The rows of each result, with its size or number of points.
using Results = std::map<std::string, long>;

// A test sets the fields that it needs and then calls compare, which sends each operation through
// expect_alike, with tiles and without. A field keeps its value for later calls in the same test.
class ExtentsThreads : public testing::TestWithParam<KN_OPTION> {
 protected:
  // Builds a fresh graph and session for each call, so that no run sees the output of another.
  // Sizes are added up under the set of names in the rows, so neither the order of rows nor the
  // division of a result into pieces with the same names matters.
  template <class Run>
  Results results(const Call& call, Run&& run) {
    dense::Graph data = scene();
    auto& lines = data.layers[kLines].shapes;
    // All copies coincide, so dividing tiles cannot spread them: a tile that holds the whole line
    // holds every copy.
    lines.insert(lines.end(), copies, {Geometry::polyline, {{{30, 30}, {34, 35}}}});
    for (const auto& [layer, shape] : added) data.layers[layer].shapes.push_back(shape);
    data.extent = ground;
    dense::Session session(data);
    KN_GraphParams& params = session.graph->params;
    params.x_origin = params.y_origin = 0;
    params.xy_tolerance = tolerance;
    if (scale > 0) params.xy_scale = scale;
    // Only tiled calls are short of memory; the untiled call that gives the expected results is
    // not.
    if (call.level && copies)
      static_cast<KN_Context*>(session.context)->memory.allocation_limit = 5.05;  // twelve segments
    KN_Class* classes[kOutPoints + 1];
    for (int i = 0; i <= kOutPoints; ++i) classes[i] = session.open(i);
    EXPECT_EQ(run(call, classes), status) << "level " << call.level << ", tracks " << call.tracks;
    Results found;
    // A refused call counts as an empty result, so expect_alike works for refusals too.
    if (!status.ok()) return found;
    for (const Layer layer : {kOutAreas, kOutLines, kOutPoints}) {
      for (const auto& [id, feature] : session.classes[layer]->features) {
        std::set<std::string> names;
        for (const auto& row : feature.rows) names.insert(value_in<std::string>(row, "name"));
        const memory_host::Shape shape = stored_shape(feature);
        const double size = layer == kOutAreas   ? shape_area(shape)
                            : layer == kOutLines ? outline_length(shape)
                                                 : static_cast<double>(shape.parts[0].size());
        found[testing::PrintToString(names)] += std::lround(size);
      }
    }
    return found;
  }

  // Without tiles, in sequence, and on tracks where there are any.
  template <class Run>
  void expect_alike(const KN_Mbr& extent, int32_t level, bool has_tracks, Run&& run) {
    // The untiled call sets the standard. As results() also checks the status of each call, a
    // refusal has to be the same in every form.
    const Results expected = results({extent, 0}, run);
    EXPECT_EQ(results({extent, level}, run), expected);
    if (has_tracks) {
      EXPECT_EQ(results({extent, level, 4}, run), expected);
    }
  }

  // Results that the extent would cut are compared only where it holds everything.
  void compare(const KN_Mbr& extent, int32_t level, bool holds_all) {
    const KN_OPTION planar = GetParam();
    expect_alike(extent, level, true, [&](const Call& call, KN_Class** c) {
      // The number of tracks, if there is one, goes in front of the arguments that both tiled
      // forms share. The bottom level lies seven below the first, so that crowded tiles can be
      // divided.
      const auto tiled = [&](auto function, auto... first) {
        return function(first..., &extent, c[kPoints], c[kAreas], c[kOutPoints], nullptr, kUnion,
                        planar, kAny, call.level, call.level + 7, nullptr);
      };
      return call.tracks  ? tiled(KN_Points_Overlay_With_Areas_Tiled_PRL, call.tracks)
             : call.level ? tiled(KN_Points_Overlay_With_Areas_Tiled_SEQ)
                          : KN_Points_Overlay_With_Areas(&extent, c[kPoints], c[kAreas],
                                                         c[kOutPoints], kUnion, planar, kAny);
    });
    expect_alike(extent, level, true, [&](const Call& call, KN_Class** c) {
      const auto tiled = [&](auto function, auto... first) {
        return function(first..., &extent, c[kLines], c[kAreas], c[kOutLines], nullptr, kUnion,
                        planar, kAny, call.level, call.level + 7, nullptr);
      };
      return call.tracks  ? tiled(KN_Lines_Overlay_With_Areas_Tiled_PRL, call.tracks)
             : call.level ? tiled(KN_Lines_Overlay_With_Areas_Tiled_SEQ)
                          : KN_Lines_Overlay_With_Areas(&extent, c[kLines], c[kAreas], c[kOutLines],
                                                        kUnion, planar, kAny);
    });
    // Only one tiled form is called here, hence no tracks.
    expect_alike(extent, level, false, [&](const Call& call, KN_Class** c) {
      constexpr KN_OPTION kType = KN_OPTION_INTERSECTION;
      return call.level ? KN_Lines_Overlay_With_Lines_Tiled(
                              &extent, c[kLines], c[kRoads], c[kOutLines], c[kOutPoints], nullptr,
                              kType, planar, kAny, call.level, call.level + 7, nullptr)
                        : KN_Lines_Overlay_With_Lines(&extent, c[kLines], c[kRoads], c[kOutLines],
                                                      c[kOutPoints], kType, planar, kAny);
    });
    expect_alike(extent, level, false, [&](const Call& call, KN_Class** c) {
      return call.level ? KN_Points_Overlay_With_Lines_Tiled(
                              &extent, c[kPoints], c[kLines], c[kOutPoints], nullptr, kUnion,
                              planar, kAny, call.level, call.level + 7, nullptr)
                        : KN_Points_Overlay_With_Lines(&extent, c[kPoints], c[kLines],
                                                       c[kOutPoints], kUnion, planar, kAny);
    });
    if (!holds_all) return;
    expect_alike(extent, level, true, [&](const Call& call, KN_Class** c) {
      if (call.tracks)
        return KN_Areas_Overlay_With_Areas_Tiled_PRL(
            call.tracks, &extent, c[kAreas], c[kZones], c[kOutAreas], nullptr, kUnion, planar, kAny,
            kAny, call.level, call.level + 7, KN_OVERLAP_NONE, nullptr);
      return call.level ? KN_Areas_Overlay_With_Areas_Tiled_SEQ(
                              &extent, c[kAreas], c[kZones], c[kOutAreas], nullptr, kUnion, planar,
                              kAny, kAny, call.level, call.level + 7, nullptr)
                        : KN_Areas_Overlay_With_Areas(&extent, c[kAreas], c[kZones], c[kOutAreas],
                                                      kUnion, planar, kAny, kAny);
    });
    // The chunked form is held against the same untiled overlay as the tiles above.
    expect_alike(extent, level, false, [&](const Call& call, KN_Class** c) {
      return call.level ? KN_Areas_Overlay_With_Areas_Chunked(
                              &extent, c[kAreas], c[kZones], c[kOutAreas], nullptr, kUnion, planar,
                              kAny, call.level, call.level + 7, nullptr)
                        : KN_Areas_Overlay_With_Areas(&extent, c[kAreas], c[kZones], c[kOutAreas],
                                                      kUnion, planar, kAny, kAny);
    });
    // The box among the roads encloses 80 by 80, and the upright line ends inside it at y 45
    // without dividing it. So there is one area of 6400 to find, however the tiles cut its
    // outline.
    expect_alike(extent, level, false, [&](const Call& call, KN_Class** c) {
      return call.level ? KN_Labeled_Areas_Create_From_Lines_Tiled(
                              &extent, c[kOutAreas], c[kRoads], c[kPoints], nullptr,
                              KN_OPTION_CREATE_AREAS, KN_OPTION_MODE_REPLACE, call.level,
                              call.level + 7, nullptr)
                        : KN_Labeled_Areas_Create_From_Lines(&extent, c[kOutAreas], c[kRoads],
                                                             c[kPoints], KN_OPTION_CREATE_AREAS,
                                                             KN_OPTION_MODE_REPLACE);
    });
  }

  const SmallMachine machine;
  double tolerance = 0.001, scale = 0;  // 0: the host's
  int copies = 0;                       // of a line; with them, memory is short
  KN_Mbr ground{0, 0, 100, 100};        // that the data cover
  // At most one extra shape for each layer, put behind those of the scene.
  std::map<Layer, memory_host::Shape> added;
  KN_Status status = KN_OK;  // of all calls
};

TEST_P(ExtentsThreads, AreTiledWhereverTheyLieOnTheGrid) {
  // Level 3 divides an extent into 4 by 4 tiles. The width of the largest extent overflows to
  // infinity, while the boxes of a point and of a straight line have no width, no height or
  // neither. No data lie below the origin, so nothing can be cut there and all operations are
  // compared.
  const struct {
    const char* what;
    KN_Mbr extent;
    bool holds_all;
  } cases[] = {{"from the grid's origin", {0, 0, 100, 100}, true},
               {"a window wider than the data", {-10, -10, 110, 110}, true},
               {"everything", {-DBL_MAX, -DBL_MAX, DBL_MAX, DBL_MAX}, true},
               {"the box of a point", {30, 70, 30, 70}, false},
               {"that of an upright line", {50, 0, 50, 45}, false},
               {"that of a level line", {0, 50, 100, 50}, false},
               {"below the origin", {-20, -20, -10, -10}, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    compare(c.extent, 3, c.holds_all);
  }
}

// Tiles of the eighth level would be less than one tolerance wide.
TEST_P(ExtentsThreads, HaveNoTilesThatLoseFeatures) {
  // Level 8 has 128 tiles to a side, and 100 / 128 is 0.78.
  tolerance = 1;
  compare({0, 0, 100, 100}, 8, true);
  // Starts with a single tile and room for twelve segments, against 20 copies that no division can
  // part. The calls must still succeed and lose nothing.
  copies = 20;
  compare({0, 0, 100, 100}, 1, true);
}

TEST_P(ExtentsThreads, AreRefusedWhereOneRunRefusesThem) {
  // Every form has to refuse with this status, and no results are read after that.
  tolerance = 30;
  status = {KN_KIND_PROCESSOR, OV_TOLERANCE_TOO_LARGE};
  compare({0, 0, 100, 100}, 3, true);

  tolerance = 0.001;
  status = {KN_KIND_PROCESSOR, OV_X_OUT_OF_RANGE};
  // The grid starts at 0, so -60 lies off it. Each operation in compare reads at least one of
  // these three layers, so each one meets such a place. The extent has to grow along, or the added
  // shapes would lie outside it.
  added = {{kAreas, {Geometry::polygon, {box(-60, -60, -50, -50)}}},
           {kLines, {Geometry::polyline, {{{-60, -60}, {-50, -50}}}}},
           {kPoints, {Geometry::point, {{{-60, -60}}}}}};
  ground = {-60, -60, 100, 100};
  compare(ground, 3, true);
}

TEST_P(ExtentsThreads, ReachTheEndOfTheGrid) {
  // With the origin at 0, the corner at 100 comes to lie 0.01, which is ten tolerances, before the
  // end of the grid.
  scale = static_cast<double>(OV_GRID_LIMIT) / 100.01;
  added = {{kAreas, {Geometry::polygon, {box(99.95, 99.95, 100, 100)}}},
           {kLines, {Geometry::polyline, {{{99.94, 99.94}, {100, 100}}}}},
           {kPoints, {Geometry::point, {{{100, 100}}}}}};
  compare({0, 0, 100, 100}, 3, true);
}

// The extent has neither width nor height, and the class of areas is empty. A union must still
// pass on the one point.
TEST(Extents, OfASinglePointKeepIt) {
  const dense::Graph data{.layers = {{5, {{Geometry::point, {{{50, 50}}}}}}, {1}, {5}},
                          .extent = {50, 50, 50, 50}};
  dense::Session session(data);
  EXPECT_EQ(KN_Points_Overlay_With_Areas_Tiled_SEQ(&data.extent, session.open(0), session.open(1),
                                                   session.open(2), nullptr, kUnion, kAny, kAny, 1,
                                                   8, nullptr),
            KN_OK);
  EXPECT_EQ(session.classes[2]->features.size(), 1u);
}

// The empty first argument leaves the suite without a prefix; the function at the end gives each
// option a readable name.
INSTANTIATE_TEST_SUITE_P(, ExtentsThreads, testing::Values(KN_OPTION_PLANAR, KN_OPTION_NON_PLANAR),
                         [](const auto& info) {
                           return info.param == KN_OPTION_PLANAR ? "planar" : "not_planar";
                         });

}  // namespace
