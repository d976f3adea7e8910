// Lines and areas within a few tolerances of tile borders: no tile may lose a stretch, and no two
// may give the same one.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <set>

#include "tests/support/dense_data.h"
#include "tests/support/measures.h"
#include "tests/support/slope.h"

namespace {

using dense::Shape;
using dense::Vertex;
using memory_host::Geometry;
using Part = std::vector<Vertex>;

constexpr KN_Mbr kExtent{0, 0, 200, 200};  // four tiles meet at (100, 100)
constexpr double kTolerance = 0.1;

struct Call {
  KN_OPTION type, planarity, parts;
  bool tiled;
};

// Of all results with the same sources.
using Lengths = std::map<std::set<const Shape*>, double>;

Lengths overlay(const dense::Graph& data, const Call& call) {
  dense::Session session(data);
  KN_Class *input = session.open(0), *areas = session.open(1), *output = session.open(2);
  // Batches would take the plain intersection.
  const KN_OPTION type =
      call.tiled && call.type == KN_OPTION_INTERSECTION ? KN_OPTION_INTERSECTION_QUEUED : call.type;
  EXPECT_EQ(call.tiled ? KN_Lines_Overlay_With_Areas_Tiled_SEQ(&kExtent, input, areas, output,
                                                               nullptr, type, call.planarity,
                                                               call.parts, 2, 2, nullptr)
                       : KN_Lines_Overlay_With_Areas(&kExtent, input, areas, output, type,
                                                     call.planarity, call.parts),
            KN_OK);
  Lengths lengths;
  for (const auto& [id, feature] : session.classes[2]->features) {
    const std::vector<const Shape*> sources = session.sources(feature);
    lengths[{sources.begin(), sources.end()}] += outline_length(stored_shape(feature));
  }
  return lengths;
}

Part ring_of(Part corners) {
  if (ring_area(corners) < 0) std::ranges::reverse(corners);
  corners.push_back(corners.front());
  return corners;
}

TEST(LinesAtTileBorders, AreCutByAnAreaThatOnlyANeighbourTouches) {
  for (const double line : {99.95, 100.0, 100.05}) {
    for (const double edge : {99.97, 100.0, 100.05}) {
      for (const double far_side : {70, 130}) {
        const dense::Graph data{
            {{KN_CLASS_LINES, {{Geometry::polyline, {{{20, line}, {80, line}}}}}},
             {KN_CLASS_AREAS,
              {{Geometry::polygon,
                {ring_of({{40, edge}, {40, far_side}, {60, far_side}, {60, edge}})}}}},
             {KN_CLASS_LINES}},
            kTolerance};
        for (const KN_OPTION planarity : {KN_OPTION_PLANAR, KN_OPTION_NON_PLANAR}) {
          for (const KN_OPTION type :
               {KN_OPTION_UNION, KN_OPTION_INTERSECTION, KN_OPTION_CLIP, KN_OPTION_IDENTITY,
                KN_OPTION_ERASE, KN_OPTION_SYMMETRIC_DIFFERENCE}) {
            if (type == KN_OPTION_CLIP && planarity == KN_OPTION_NON_PLANAR) continue;  // batched
            SCOPED_TRACE(testing::Message() << line << ' ' << edge << ' ' << far_side << " type "
                                            << type << " planarity " << planarity);
            const Lengths whole = overlay(data, {type, planarity, KN_OPTION_PARTS_SINGLE, false});
            const Lengths tiled = overlay(data, {type, planarity, KN_OPTION_PARTS_SINGLE, true});
            ASSERT_EQ(tiled.size(), whole.size());
            for (auto found = tiled.begin(); const auto& [sources, length] : whole)
              EXPECT_NEAR((found++)->second, length, kTolerance);
          }
        }
      }
    }
  }
}

dense::Graph fan_at_a_corner(int lines) {
  dense::Layer fan{KN_CLASS_LINES};
  for (int i = 0; i < lines; ++i) {
    const double way = 2 * std::numbers::pi * (i + 0.5) / lines;
    const Vertex end{100 + 80 * std::cos(way), 100 + 80 * std::sin(way)};
    fan.shapes.push_back({Geometry::polyline, {{{100, 100}, end}}});
  }
  const Part around = ring_of({{5, 5}, {5, 195}, {195, 195}, {195, 5}});
  return {{fan, {KN_CLASS_AREAS, {{Geometry::polygon, {around}}}}, {KN_CLASS_LINES}}, 0.001};
}

// Close to the corner the lines lie so close together that any further cut would spread.
TEST(LinesAtTileBorders, LeaveACornerAsAFanOfWholeLines) {
  constexpr int kLines = 50;
  const dense::Graph data = fan_at_a_corner(kLines);
  const Lengths lengths =
      overlay(data, {KN_OPTION_INTERSECTION, KN_OPTION_PLANAR, KN_OPTION_PARTS_SINGLE, true});
  EXPECT_EQ(lengths.size(), kLines);
  for (const auto& [sources, length] : lengths) EXPECT_NEAR(length, 80, 0.01);
}

// Of the lines of the first layer, with the areas of the second.
std::size_t count_single_parts(const dense::Graph& data, KN_OPTION planarity,
                               int32_t bottom_level) {
  dense::Session session(data);
  KN_Class *input = session.open(0), *areas = session.open(1), *output = session.open(2);
  EXPECT_EQ(KN_Lines_Overlay_With_Areas_Tiled_SEQ(&kExtent, input, areas, output, nullptr,
                                                  KN_OPTION_IDENTITY, planarity,
                                                  KN_OPTION_PARTS_SINGLE, 2, bottom_level, nullptr),
            KN_OK);
  return session.classes[2]->features.size();
}

// So many crowd there that the tiles are divided, and all parts run without a limit.
TEST(LinesAtTileBorders, LeaveACornerByThousands) {
  constexpr int kLines = 5200;
  const dense::Graph data = fan_at_a_corner(kLines);
  EXPECT_EQ(count_single_parts(data, KN_OPTION_PLANAR, 15), kLines);
}

// The tile above has three passes of the line, the one below only two.
TEST(LinesAtTileBorders, RunOverThemselvesAsOftenAsBefore) {
  const dense::Graph data{
      {{KN_CLASS_LINES,
        {{Geometry::polyline, {{{40.09, 100}, {99.89, 100}, {40, 100}, {60.15, 100.15}}}}}},
       {KN_CLASS_AREAS,
        {{Geometry::polygon, {ring_of({{20, 80}, {20, 160}, {100, 160}, {100, 80}})}}}},
       {KN_CLASS_LINES}},
      kTolerance};
  const Lengths lengths =
      overlay(data, {KN_OPTION_IDENTITY, KN_OPTION_NON_PLANAR, KN_OPTION_PARTS_MULTI, true});
  ASSERT_EQ(lengths.size(), 1u);
  EXPECT_NEAR(lengths.begin()->second, 139.9, 3 * kTolerance);
}

// Its second part turns back at the tiles' corner. The tiles below have nothing of the first part,
// yet must number the segments behind it as those above do.
TEST(LinesAtTileBorders, StayInOnePieceBehindAPartThatIsFarFromSomeTiles) {
  const dense::Graph data{
      {{KN_CLASS_LINES,
        {{Geometry::polyline, {{{80, 104}, {112, 112}}, {{100, 104}, {100, 96}, {100, 100}}}}}},
       {KN_CLASS_AREAS},
       {KN_CLASS_LINES}},
      0.001};
  EXPECT_EQ(count_single_parts(data, KN_OPTION_NON_PLANAR, 2), 2u);
}

// One of two tiles sees the lines apart, the other has them together, in the direction of the
// first.
TEST(LinesAtTileBorders, ComeOnceWhereOneTileSeesThemRunTogether) {
  const Shape area{Geometry::polygon, {ring_of({{99.91, 160.15}, {119.91, 99.93}, {19.7, 19.7}})}};
  const struct {
    std::vector<Part> lines;
    std::vector<Shape> areas;
  } scenes[] = {
      {{{{120, 39.9}, {40.05, 100}, {140, 100.15}}, {{140, 140}, {119.95, 99.9}, {100, 100}}}, {}},
      {{{{100, 100}, {20, 99.9}}, {{40, 99.97}, {100, 100.3}}}, {area}}};
  for (const auto& [lines, areas] : scenes) {
    dense::Graph data{{{KN_CLASS_LINES}, {KN_CLASS_AREAS, areas}, {KN_CLASS_LINES}}, kTolerance};
    for (const Part& line : lines) data.layers[0].shapes.push_back({Geometry::polyline, {line}});
    std::map<const Shape*, double> lengths;
    for (const auto& [sources, length] :
         overlay(data, {KN_OPTION_IDENTITY, KN_OPTION_PLANAR, KN_OPTION_PARTS_SINGLE, true}))
      for (const Shape* source : sources) lengths[source] += length;
    for (const Shape& line : data.layers[0].shapes)
      EXPECT_NEAR(lengths[&line], outline_length(line), 10 * kTolerance) << data;
  }
}

// The second line is loaded by the left tile alone and moves the end of the first one there, so
// that each tile has that end on the other's side.
TEST(LinesAtTileBorders, KeepAStretchThatEachTileLeavesToTheOther) {
  const dense::Graph data{
      {{KN_CLASS_ARCS,
        {{Geometry::polyline, {{{36, 52}, {40, 12}, {4, 52}}}},
         {Geometry::polyline, {{{16, 56}, {16, 4}}}},
         {Geometry::polyline, {{{0, 28}, {44, 48}}}}},
        3,
        7},
       {KN_CLASS_AREAS,
        {{Geometry::polygon, {{{56, 52}, {56, 44}, {28, 44}, {28, 52}, {56, 52}}}},
         {Geometry::polygon, {{{36, 24}, {44, 60}, {36, 8}, {36, 24}}}}},
        2,
        5}},
      1};
  dense::Session session(data);
  memory_host::Class& lines = *session.classes[0];
  lines.features.begin()->second.parentage = {1, 1, 1, 7};  // of the first segment
  constexpr KN_Mbr kMeetingBesideTheEnd{-64, -48, 136, 152};
  ASSERT_EQ(KN_Graph_Integrate_Tiled(&kMeetingBesideTheEnd, session.graph, nullptr, 2, 2, nullptr),
            KN_OK);
  EXPECT_NEAR(length_with_parentage(lines), std::hypot(4, 40), 3);
}

// Other lines end beside a corner of the tiles, and move the first line there in one tile but not
// in the next.
TEST(LinesAtTileBorders, AreKeptWhereTheyRunAlongABorder) {
  const struct {
    KN_Mbr extent;
    int32_t level;
    KN_OPTION planarity;
    std::vector<Part> input, overlay;
  } scenes[] = {
      {{0, 0, 20, 20},
       4,
       KN_OPTION_PLANAR,
       {{{3.005634628, 2.505}, {15.0014, 2.488}}, {{7.501, 2.498}, {15, 2.497}}},
       {}},
      {{0, 0, 20, 20},
       2,
       KN_OPTION_NON_PLANAR,
       {{{0.02, 9.98}, {15.81984364, 10.008}}},
       {{{10.002, 10.003}, {15.45756224, 10.003}}, {{0.02, 9.99944}, {15.23537994, 9.998}}}},
      {{0, 0, 20, 20},
       2,
       KN_OPTION_PLANAR,
       {{{19.98, 10.02}, {10.0005, 9.994}}, {{13.03151683, 10.0007}, {9.997, 9.9995}}},
       {{{0.02, 10}, {13.84170063, 9.99986}}, {{10.005, 0.02}, {10.003, 9.998}}}},
      // Where they run together, the second line has the direction of the first.
      {{0, 0, 20, 20},
       4,
       KN_OPTION_PLANAR,
       {{{17.25275608, 7.4989}, {4.761849976, 7.4978}}, {{7.4993, 7.506}, {9.84764763, 7.4988}}},
       {}},
  };
  const auto layer_of = [](const std::vector<Part>& lines) {
    dense::Layer layer{KN_CLASS_LINES};
    for (const Part& line : lines) layer.shapes.push_back({Geometry::polyline, {line}});
    return layer;
  };
  for (const auto& scene : scenes) {
    const dense::Graph data{
        {layer_of(scene.input), layer_of(scene.overlay), {KN_CLASS_LINES}, {KN_CLASS_AREAS}}};
    for (const bool with_areas : {false, true}) {
      dense::Session session(data);
      KN_Class *input = session.open(0), *output = session.open(2);
      const auto [type, parts] = std::pair(KN_OPTION_IDENTITY, KN_OPTION_PARTS_SINGLE);
      ASSERT_EQ(with_areas ? KN_Lines_Overlay_With_Areas_Tiled_SEQ(
                                 &scene.extent, input, session.open(3), output, nullptr, type,
                                 scene.planarity, parts, scene.level, scene.level, nullptr)
                           : KN_Lines_Overlay_With_Lines_Tiled(
                                 &scene.extent, input, session.open(1), output, nullptr, nullptr,
                                 type, scene.planarity, parts, scene.level, scene.level, nullptr),
                KN_OK);
      std::map<const Shape*, double> lengths;
      for (const auto& [id, line] : session.classes[2]->features)
        for (const Shape* source : session.sources(line))
          lengths[source] += outline_length(stored_shape(line));
      for (const Shape& line : data.layers[0].shapes)
        EXPECT_GT(lengths[&line], outline_length(line) - 10 * data.tolerance) << with_areas << data;
    }
  }
}

// The line runs along one border, so a strip there is looked at once more. Line and area have
// hardly parted where that strip ends.
TEST(LinesAtTileBorders, GetNoPlaceFromAnAreaThatTheyLeaveAtOnce) {
  const dense::Graph data{
      {{KN_CLASS_LINES, {{Geometry::polyline, {{{100, 180}, {100, 50}, {150, 45}}}}}},
       {KN_CLASS_AREAS, {{Geometry::polygon, {ring_of({{100, 50}, {150, 90}, {150, 50}})}}}},
       {KN_CLASS_LINES}},
      kTolerance};
  for (const KN_OPTION planarity : {KN_OPTION_PLANAR, KN_OPTION_NON_PLANAR})
    for (const bool tiled : {false, true})
      EXPECT_EQ(overlay(data, {KN_OPTION_INTERSECTION, planarity, KN_OPTION_PARTS_SINGLE, tiled}),
                Lengths{});
}

// Joining the pieces there moves a segment over another one.
TEST(LinesAtTileBorders, DoNotFailAtACrowdedCorner) {
  const dense::Graph data{
      {{KN_CLASS_LINES,
        {{Geometry::polyline,
          {{{1002, 1010}, {1000.3, 999.7}, {1000.1, 998}}, {{1001, 1492}, {1000.14, 996}}}},
         {Geometry::polyline, {{{1000, 1000.3}, {1000.1, 1578.2}, {1000.03, 999.8}}}}}},
       {KN_CLASS_AREAS,
        {{Geometry::polygon, {ring_of({{351, 1000}, {996, 1000}, {1000, 999.5}})}},
         {Geometry::polygon, {ring_of({{996, 996}, {999.7, 1000}, {1010, 999.8}, {695, 453}})}},
         {Geometry::polygon,
          {ring_of({{998, 1270}, {1395, 999.7}, {999.95, 999.86}, {988, 1000}, {860, 988}})}}}},
       {KN_CLASS_LINES}},
      kTolerance,
      false,
      {0, 0, 2000, 2000}};
  dense::Session session(data);
  KN_Class *input = session.open(0), *areas = session.open(1), *output = session.open(2);
  EXPECT_EQ(KN_Lines_Overlay_With_Areas_Tiled_SEQ(&data.extent, input, areas, output, nullptr,
                                                  KN_OPTION_IDENTITY, KN_OPTION_PLANAR,
                                                  KN_OPTION_PARTS_MULTI, 2, 15, nullptr),
            KN_OK);
}

// ---- Random scenes

class Scene {
 public:
  explicit Scene(uint32_t seed) : random_(seed) {}

  // One line in three runs along an axis. None comes near itself, for the passes could merge.
  Shape line() {
    for (;;) {
      Part part{vertex()};
      while (part.size() < 3) {
        Vertex next = vertex();
        if (random_() % 3 == 0) next.y = part.back().y;
        part.push_back(next);
      }
      const double turn = 2 * std::abs(ring_area(part));
      if (turn > 0.05 * length(part[0], part[1]) * length(part[1], part[2]))
        return {Geometry::polyline, {part}};
    }
  }
  Shape area() {
    for (;;) {
      const Vertex a = vertex(), b = vertex(), c = vertex();
      const bool is_box = random_() % 2;
      const Part ring = ring_of(is_box ? Part{a, {a.x, b.y}, b, {b.x, a.y}} : Part{a, b, c});
      if (ring_area(ring) > 50) return {Geometry::polygon, {ring}};
    }
  }

 private:
  static double length(const Vertex& a, const Vertex& b) {
    return std::hypot(b.x - a.x, b.y - a.y);
  }

  double coordinate() {
    constexpr double kOffsets[] = {0, 0, 0.3, 0.5, 0.7, 0.9, 1.1, 1.5, 3, 6};  // in tolerances
    const double base = random_() % 3 ? 20.0 * (1 + random_() % 9) : 100;
    const double offset = kOffsets[random_() % std::size(kOffsets)] * kTolerance;
    return base + (random_() % 2 ? offset : -offset);
  }
  Vertex vertex() { return {coordinate(), coordinate()}; }

  std::mt19937 random_;
};

// Where a line folds back, its legs lie within the tolerance for a while and may come as one.
double length_of_fold(const Shape& line) {
  const Part& part = line.parts[0];
  const Part legs[] = {{part[0], part[1]}, {part[1], part[2]}};
  return kTolerance * outline_length({Geometry::polyline, {legs[0]}}) *
         outline_length({Geometry::polyline, {legs[1]}}) / (2 * std::abs(ring_area(part)));
}

// How much of a line runs along a border and an area's edge at once. Each of two tiles may find
// that it lies on the other's side, and so in the area or not.
double length_along_edges(const Shape& line, const std::vector<Shape>& areas) {
  const Shape borders = dense::tile_borders(kExtent, 2);
  const auto is_close = [&](const Vertex& at, const Shape& shape) {
    return dense::distance(at, shape) <= 3 * kTolerance;
  };
  double length = 0;
  for (std::size_t i = 1; i < line.parts[0].size(); ++i) {
    const Vertex &from = line.parts[0][i - 1], &to = line.parts[0][i];
    const double whole = std::hypot(to.x - from.x, to.y - from.y);
    for (double along = 0; along < whole; along += kTolerance) {
      const Vertex at{std::lerp(from.x, to.x, along / whole),
                      std::lerp(from.y, to.y, along / whole)};
      const auto lies_beside = [&](const Shape& area) { return is_close(at, area); };
      if (is_close(at, borders) && std::ranges::any_of(areas, lies_beside)) length += kTolerance;
    }
  }
  return length;
}

// An intersection and an erasure share each line between them.
TEST(LinesAtTileBorders, AreLeftWholeByEveryPairOfTypes) {
  for (const uint32_t seed : dense::seeds(150)) {
    Scene scene(seed);
    const dense::Graph data{{{KN_CLASS_LINES, {scene.line(), scene.line()}},
                             {KN_CLASS_AREAS, {scene.area(), scene.area()}},
                             {KN_CLASS_LINES}},
                            kTolerance};
    const KN_OPTION planarity = seed % 2 ? KN_OPTION_PLANAR : KN_OPTION_NON_PLANAR;
    const KN_OPTION parts = seed / 2 % 2 ? KN_OPTION_PARTS_SINGLE : KN_OPTION_PARTS_MULTI;
    const auto total = [&](std::initializer_list<KN_OPTION> types, bool tiled) {
      std::map<const Shape*, double> lengths;
      for (const KN_OPTION type : types)
        for (const auto& [sources, length] : overlay(data, {type, planarity, parts, tiled}))
          for (const Shape* source : sources) lengths[source] += length;
      return lengths;
    };
    auto whole = total({KN_OPTION_IDENTITY}, false);  // without a line that has collapsed
    auto tiled = total({KN_OPTION_IDENTITY}, true);
    auto shared = total({KN_OPTION_INTERSECTION, KN_OPTION_ERASE}, true);
    for (const Shape& line : data.layers[0].shapes) {
      const double slack = 10 * kTolerance + length_of_fold(line);
      const double unsure = length_along_edges(line, data.layers[1].shapes);
      EXPECT_NEAR(tiled[&line], whole[&line], slack) << "seed " << seed << data;
      EXPECT_NEAR(shared[&line], whole[&line], slack + unsure) << "seed " << seed << data;
    }
  }
}

TEST(LinesAtTileBorders, KeepTheirLengthInAnIntegration) {
  for (const uint32_t seed : dense::seeds(150)) {
    Scene scene(seed);
    const dense::Graph data{{{KN_CLASS_LINES, {scene.line(), scene.line()}},
                             {KN_CLASS_ARCS, {scene.line(), scene.line()}},
                             {KN_CLASS_AREAS, {scene.area()}}},
                            kTolerance};
    const auto integrated = [&](bool tiled) {
      dense::Session session(data);
      EXPECT_EQ(tiled ? KN_Graph_Integrate_Tiled(&kExtent, session.graph, nullptr, 2, 2, nullptr)
                      : KN_Graph_Integrate(&kExtent, session.graph),
                KN_OK);
      std::map<const Shape*, double> lengths;
      for (const std::size_t layer : {0, 1})
        for (const auto& [id, line] : session.classes[layer]->features)
          lengths[session.sources(line).front()] += outline_length(stored_shape(line));
      return lengths;
    };
    auto whole = integrated(false), tiled = integrated(true);
    for (const std::size_t layer : {0, 1})
      for (const Shape& line : data.layers[layer].shapes)
        EXPECT_NEAR(tiled[&line], whole[&line], 10 * kTolerance) << "seed " << seed << data;
  }
}

}  // namespace
