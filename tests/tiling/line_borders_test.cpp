// Lines and areas within a few tolerances of tile borders: no tile may lose a stretch, and no two
// may give the same one.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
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

// Within the tolerance of an area's edge, a stretch may count as inside or not. But an intersection
// and an erasure share each line between them.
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
    const auto whole = total({KN_OPTION_IDENTITY}, false);
    auto tiled = total({KN_OPTION_IDENTITY}, true);
    auto shared = total({KN_OPTION_INTERSECTION, KN_OPTION_ERASE}, true);
    for (const Shape& line : data.layers[0].shapes) {
      EXPECT_NEAR(tiled[&line], whole.at(&line), 10 * kTolerance) << "seed " << seed << data;
      EXPECT_NEAR(shared[&line], whole.at(&line), 10 * kTolerance) << "seed " << seed << data;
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
