// Laws that hold however closely features lie together. Each check answers what is wrong, or
// nothing.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <sstream>

#include "tests/support/dense_data.h"
#include "tests/support/measures.h"

namespace {

using dense::Shape;
using dense::Vertex;
using memory_host::Geometry;

// In tolerances. A vertex may move in each round of cracking and clustering.
constexpr double kMostDrift = 5;

struct Result {
  Shape shape;
  std::vector<const Shape*> sources;

  bool comes_from(const Shape& source) const { return std::ranges::count(sources, &source); }
};
using Results = std::vector<Result>;

Results results_in(const dense::Session& session, std::size_t layer) {
  Results results;
  for (const auto& [id, feature] : session.classes[layer]->features)
    results.push_back({memory_host::read_shape(feature.shape.data()), session.sources(feature)});
  return results;
}

template <class... Words>
std::string text(const Words&... words) {
  using dense::operator<<;
  std::ostringstream out;
  (out << ... << words);
  return out.str();
}

bool is_area(const Shape& shape) {
  return shape.geometry == Geometry::polygon;
}

// How far a point lies off a shape; below 0 inside an area.
double gap(const Vertex& at, const Shape& shape) {
  return is_area(shape) ? -dense::depth(at, shape) : dense::distance(at, shape);
}

// The places of a shape that no drift can take from it: points, lines unless they are short enough
// to collapse, and what lies deep inside an area.
std::vector<Vertex> lasting_places(const Shape& shape, double drift) {
  std::vector<Vertex> places;
  if (is_area(shape)) {
    const std::vector<Vertex> outline = dense::samples(shape);
    for (std::size_t i = 0; i < outline.size(); ++i) {
      for (std::size_t k = i % 2; k < i; k += 2) {
        const Vertex at{(outline[i].x + outline[k].x) / 2, (outline[i].y + outline[k].y) / 2};
        if (gap(at, shape) < -drift) places.push_back(at);
      }
    }
    return places;
  }
  for (const std::vector<Vertex>& part : shape.parts) {
    const Shape start{Geometry::point, {{part.front()}}};
    const auto far = [&](const Vertex& at) { return gap(at, start) > 2 * drift; };
    if (shape.geometry == Geometry::polyline && std::ranges::none_of(part, far)) continue;
    for (const Vertex& at : dense::samples({shape.geometry, {part}})) places.push_back(at);
  }
  return places;
}

bool holds(const Result& result, const Vertex& place, double drift) {
  return gap(place, result.shape) <= (is_area(result.shape) ? 0.01 * drift : drift);
}

std::string check_form(const Shape& shape) {
  const std::size_t least = is_area(shape) ? 4 : shape.geometry == Geometry::polyline ? 2 : 1;
  const auto is_short = [=](const auto& part) { return part.size() < least; };
  if (shape.parts.empty() || std::ranges::any_of(shape.parts, is_short))
    return text("too few vertices: ", shape);
  return is_area(shape) && dense::runs_an_edge_twice(shape) ? text("an edge twice: ", shape) : "";
}

// Results have a sound form and stay near each of their sources.
std::string check_results(const Results& results, double drift) {
  for (const Result& result : results) {
    if (std::string fault = check_form(result.shape); !fault.empty()) return fault;
    if (result.sources.empty()) return text("no source: ", result.shape);
    for (const Vertex& at : dense::samples(result.shape))
      for (const Shape* source : result.sources)
        if (gap(at, *source) > drift) return text("strayed: ", result.shape, " off ", *source);
  }
  return "";
}

// The engine runs from the first case to the last, and keeps its blocks of memory.
class Dense : public testing::Test {
 protected:
  Dense() { KN_Engine_Start(); }
  ~Dense() override { KN_Engine_Stop(); }
};

// ---- Integration

// No stretch of a line comes twice. One that is cracked often may still grow a little.
std::string check_lengths(const dense::Layer& layer, const Results& results, double most_growth) {
  if (layer.type != KN_CLASS_LINES && layer.type != KN_CLASS_ARCS) return "";
  for (const Shape& source : layer.shapes) {
    double growth = -outline_length(source);
    for (const Result& result : results)
      if (result.comes_from(source)) growth += outline_length(result.shape);
    if (growth > most_growth) return text("longer by ", growth, ": ", source);
  }
  return "";
}

template <class Integrate>
std::string check_integration(const dense::Graph& data, Integrate&& integrate) {
  dense::Session session(data);
  const KN_Status status = integrate(session.graph);
  if (!status.ok()) return text("status: ", status.kind, ' ', status.code);
  const double drift = kMostDrift * data.tolerance;
  for (std::size_t layer = 0; layer < data.layers.size(); ++layer) {
    const Results results = results_in(session, layer);
    std::string fault = check_results(results, drift);
    if (fault.empty()) fault = check_lengths(data.layers[layer], results, 6 * drift);
    if (!fault.empty()) return fault;
    for (const Shape& source : data.layers[layer].shapes) {
      for (const Vertex& place : lasting_places(source, drift)) {
        const auto keeps = [&](auto& r) { return r.comes_from(source) && holds(r, place, drift); };
        if (std::ranges::none_of(results, keeps))
          return text("lost: ", source, " at ", place.x, ' ', place.y);
      }
    }
  }
  return "";
}

dense::Graph any_classes(uint32_t seed) {
  dense::Random random(seed);
  std::vector<int32_t> types(random.between(1, 4));
  for (int32_t& type : types) type = random.between(KN_CLASS_AREAS, KN_CLASS_NODES);
  return random.graph(types);
}

TEST_F(Dense, IntegrationKeepsEveryFeatureWhereItWas) {
  for (const uint32_t seed : dense::seeds(2000)) {
    const dense::Graph data = any_classes(seed);
    const auto whole = [](KN_Graph* graph) { return KN_Graph_Integrate(nullptr, graph); };
    EXPECT_EQ(check_integration(data, whole), "") << "seed " << seed << data;
  }
}

// Four tiles meet at a vertex of the data, or next to it.
TEST_F(Dense, TiledIntegrationKeepsEveryFeatureWhereItWas) {
  // Of a point, or of a line's end or spur, each tile finds that it lies on the other's side.
  constexpr uint32_t kPoint = 794, kEnd = 59052, kSpur = 89400;
  std::vector<uint32_t> seeds{kPoint, kEnd, kSpur};
  std::ranges::copy(dense::seeds(100), std::back_inserter(seeds));
  for (const uint32_t seed : seeds) {
    const dense::Graph data = any_classes(seed);
    if (data.layers[0].shapes.empty()) continue;
    const Vertex at = data.layers[0].shapes[0].parts[0][0];
    const double x = at.x + seed % 3 * 0.4 * data.tolerance,
                 y = at.y + seed % 5 * 0.7 * data.tolerance;
    const KN_Mbr extent{x - 100, y - 100, x + 100, y + 100};
    const auto tiled = [&](KN_Graph* graph) {
      return KN_Graph_Integrate_Tiled(&extent, graph, nullptr, 2, 2, nullptr);
    };
    EXPECT_EQ(check_integration(data, tiled), "")
        << "seed " << seed << " at " << x << ' ' << y << data;
  }
}

// ---- Overlays

// What an overlay keeps of the places that only the input, only the overlay, or both cover.
struct OverlayType {
  KN_OPTION option;
  bool input, overlay, both;
  bool dissolves = false;  // a result may reach beyond some of its sources; only between areas
};
constexpr OverlayType kTypes[] = {
    {KN_OPTION_UNION, true, true, true},        {KN_OPTION_INTERSECTION, false, false, true},
    {KN_OPTION_CLIP, false, false, true},       {KN_OPTION_IDENTITY, true, false, true},
    {KN_OPTION_ERASE, true, false, false},      {KN_OPTION_SYMMETRIC_DIFFERENCE, true, true, false},
    {KN_OPTION_UPDATE, true, true, true, true}, {KN_OPTION{50}, true, true, true, true},
};

struct Overlay {
  OverlayType type;
  KN_OPTION planarity, parts;
};

// Each overlay comes once in a run of 32 seeds.
Overlay overlay_for(uint32_t seed, bool of_areas) {
  const auto usable = [=](const OverlayType& type) { return of_areas || !type.dissolves; };
  return {kTypes[seed / 4 % std::ranges::count_if(kTypes, usable)],
          seed % 2 ? KN_OPTION_PLANAR : KN_OPTION_NON_PLANAR,
          seed / 2 % 2 ? KN_OPTION_PARTS_SINGLE : KN_OPTION_PARTS_MULTI};
}

double gap(const Vertex& at, const dense::Layer& layer) {
  double least = std::numeric_limits<double>::infinity();
  for (const Shape& shape : layer.shapes) least = std::min(least, gap(at, shape));
  return least;
}

// The places of one class that lie clearly inside or outside the other.
std::string check_selection(const dense::Graph& data, std::size_t layer, const OverlayType& type,
                            const Results& results) {
  const double drift = kMostDrift * data.tolerance;
  for (const Shape& source : data.layers[layer].shapes) {
    for (const Vertex& place : lasting_places(source, drift)) {
      const double off = gap(place, data.layers[1 - layer]);
      if (std::abs(off) <= 2 * drift) continue;
      const bool wanted = off < 0 ? type.both : layer == 0 ? type.input : type.overlay;
      const bool named = off > 0 || (layer == 0 && !type.dissolves);
      const auto keeps = [&](const Result& result) {
        return (!wanted || !named || result.comes_from(source)) && holds(result, place, drift);
      };
      if (std::ranges::any_of(results, keeps) != wanted)
        return text(wanted ? "lost: " : "left over: ", source, " at ", place.x, ' ', place.y);
    }
  }
  return "";
}

// Dissolved areas reach beyond their sources, but not beyond the data. Neighbours that end up with
// the same sources are parts of one feature.
std::string check_dissolved(const dense::Graph& data, const Results& results) {
  for (const Result& result : results) {
    for (const std::vector<Vertex>& ring : result.shape.parts)
      if (std::string fault = check_form({Geometry::polygon, {ring}}); !fault.empty()) return fault;
    for (const Vertex& at : dense::samples(result.shape))
      if (std::min(gap(at, data.layers[0]), gap(at, data.layers[1])) > kMostDrift * data.tolerance)
        return text("strayed: ", result.shape);
  }
  return "";
}

std::string check_overlay(const dense::Graph& data, const Overlay& how) {
  dense::Session session(data);
  const bool of_areas = data.layers[0].type == KN_CLASS_AREAS;
  KN_Class *input = session.open(0), *overlay = session.open(1), *output = session.open(2);
  const KN_Status status =
      of_areas ? KN_Areas_Overlay_With_Areas(nullptr, input, overlay, output, how.type.option,
                                             how.planarity, KN_OPTION_DEFAULT, how.parts)
               : KN_Lines_Overlay_With_Areas(nullptr, input, overlay, output, how.type.option,
                                             how.planarity, how.parts);
  if (!status.ok()) return text("status: ", status.kind, ' ', status.code);
  const Results results = results_in(session, 2);
  std::string fault = how.type.dissolves ? check_dissolved(data, results)
                                         : check_results(results, kMostDrift * data.tolerance);
  if (fault.empty()) fault = check_selection(data, 0, how.type, results);
  if (fault.empty() && of_areas) fault = check_selection(data, 1, how.type, results);
  return fault;
}

dense::Graph overlay_classes(uint32_t seed, int32_t input_type) {
  dense::Graph data = dense::Random(seed).graph({input_type, KN_CLASS_AREAS}, 4);
  data.layers.push_back({input_type});
  return data;
}

TEST_F(Dense, OverlaysOfAreasKeepWhatTheirTypeSelects) {
  for (const uint32_t seed : dense::seeds(1000)) {
    const dense::Graph data = overlay_classes(seed, KN_CLASS_AREAS);
    EXPECT_EQ(check_overlay(data, overlay_for(seed, true)), "") << "seed " << seed << data;
  }
}

TEST_F(Dense, OverlaysOfLinesKeepWhatTheirTypeSelects) {
  for (const uint32_t seed : dense::seeds(1000)) {
    const dense::Graph data = overlay_classes(seed, KN_CLASS_LINES);
    EXPECT_EQ(check_overlay(data, overlay_for(seed, false)), "") << "seed " << seed << data;
  }
}

// ---- A town and one stray building

// Square buildings as two surveys have them. The first one has lost its coordinates, which makes
// the extent so large that all others lie in one cell of the engine's grid. Tiles meet in the town.
class Town : public Dense {
 protected:
  static constexpr double kSide = 17, kAlley = 5, kShift = 2;  // of the second survey
  static constexpr int32_t kRow = 36;

  Town() {
    for (const double shift : {0.0, kShift}) {
      dense::Layer& survey = data.layers.emplace_back(KN_CLASS_AREAS);
      survey.shapes.push_back(building(shift, shift, kSide));
      for (int32_t i = 0; i < kRow * kRow; ++i)
        survey.shapes.push_back(building(499900 + i % kRow * (kSide + kAlley) + shift,
                                         4999900 + i / kRow * (kSide + kAlley) + shift, kSide));
    }
  }

  static Shape building(double x, double y, double side) {
    return {Geometry::polygon,
            {{{x, y}, {x, y + side}, {x + side, y + side}, {x + side, y}, {x, y}}}};
  }

  // Whether each result is what its sources have in common, to the millimetre.
  static std::string check(const Results& results) {
    const auto lies_on = [](const Shape& a, const Shape& b) {
      return std::ranges::all_of(dense::samples(a),
                                 [&](const Vertex& at) { return dense::distance(at, b) < 0.001; });
    };
    for (const Result& result : results) {
      const Vertex &first = result.sources.front()->parts[0][0],
                   &last = result.sources.back()->parts[0][0];
      const double shift = std::abs(last.x - first.x);
      const Shape wanted =
          building(std::max(first.x, last.x), std::max(first.y, last.y), kSide - shift);
      if (!lies_on(result.shape, wanted) || !lies_on(wanted, result.shape))
        return text("not ", wanted, " but ", result.shape);
    }
    return "";
  }

  dense::Graph data{.layers = {}, .tolerance = 0.5, .extent = {0, 0, 1000000, 10000000}};
};

TEST_F(Town, StaysAsItIsWhenIntegrated) {
  for (const bool tiled : {false, true}) {
    SCOPED_TRACE(tiled);
    dense::Session session(data);
    ASSERT_EQ(tiled ? KN_Graph_Integrate_Tiled(&data.extent, session.graph, nullptr, 2, 2, nullptr)
                    : KN_Graph_Integrate(nullptr, session.graph),
              KN_OK);
    for (const std::size_t survey : {0, 1}) {
      const Results results = results_in(session, survey);
      EXPECT_EQ(results.size(), data.layers[survey].shapes.size());
      EXPECT_EQ(check(results), "");
    }
  }
}

TEST_F(Town, IntersectsBuildingByBuilding) {
  data.layers.push_back({KN_CLASS_AREAS});
  for (const bool tiled : {false, true}) {
    SCOPED_TRACE(tiled);
    dense::Session session(data);
    KN_Class *old_survey = session.open(0), *survey = session.open(1), *output = session.open(2);
    constexpr KN_OPTION kType = KN_OPTION_INTERSECTION, kPlanar = KN_OPTION_PLANAR,
                        kGaps = KN_OPTION_DEFAULT, kParts = KN_OPTION_PARTS_MULTI;
    ASSERT_EQ(
        tiled ? KN_Areas_Overlay_With_Areas_Tiled(&data.extent, old_survey, survey, output, nullptr,
                                                  kType, kPlanar, kGaps, kParts, 2, 2, nullptr)
              : KN_Areas_Overlay_With_Areas(nullptr, old_survey, survey, output, kType, kPlanar,
                                            kGaps, kParts),
        KN_OK);
    const Results results = results_in(session, 2);
    EXPECT_EQ(results.size(), data.layers[0].shapes.size());
    EXPECT_EQ(check(results), "");
  }
}

}  // namespace
