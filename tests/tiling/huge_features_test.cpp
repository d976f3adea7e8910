// Features that lie in every tile. A tile loads only its own part of them, which must not show.

#include <numbers>

#include "tests/tiling/region_scene.h"

namespace {

using memory_host::Shape;
using memory_host::Vertex;

constexpr double kTolerance = 0.001;
constexpr int32_t kLevel = 4, kBottom = 6;

// A coast with bays, or one that runs within the tolerance of it, clockwise.
Part coast(double offset = 0) {
  // The radius swings between 68 and 92 in 40 bays around (100, 100), and the negative angle makes
  // the ring clockwise. The offset is added to the radius, so matching vertices of two coasts lie
  // exactly that far apart, but for rounding.
  constexpr int kVertices = 3000;
  Part ring;
  for (int i = 0; i < kVertices; ++i) {
    const double angle = -2 * std::numbers::pi * i / kVertices;
    const double reach = 80 + 12 * std::sin(40 * angle) + offset;
    ring.push_back({100 + reach * std::cos(angle), 100 + reach * std::sin(angle)});
  }
  ring.push_back(ring[0]);
  return ring;
}

struct HugeScene : RegionScene {
  // The corners of the hole are 56.6 from the centre, less than the smallest radius of 68, so the
  // hole stays clear of the coast. The first point of the harbour lies 0.0004 from the first
  // vertex of the coast at (180, 100), within the tolerance.
  HugeScene() {
    add(input, "land", Geometry::polygon, {coast(), reversed(box(60, 60, 140, 140))});
    add(input, "island", Geometry::polygon, {box(99, 99, 101, 101)});
    add(lines, "shore", Geometry::polyline, {coast(kTolerance / 3)});
    add(lines, "river", Geometry::polyline, {{{70, 50}, {130.3, 50}, {130.3, 20}}});
    add(labels, "harbour", Geometry::multipoint, {{{180, 100.0004}, {100, 100}}});
  }
};

// What there is of each name: vertices that are there once, area or length.
std::map<std::string, std::pair<std::size_t, double>> inventory(const Class& cls) {
  std::map<std::string, std::pair<std::size_t, double>> found;
  for (const auto& [id, feature] : cls.features) {
    const Shape shape = stored_shape(feature);
    // Goes by the name in the first row and adds up the features that share it.
    auto& [parts, size] = found[value_in<std::string>(feature.rows.at(0), "name")];
    parts += shape.parts.size();
    size += shape.geometry == Geometry::polygon ? shape_area(shape) : outline_length(shape);
  }
  return found;
}

TEST(HugeFeatures, AreIntegratedAsInOneRun) {
  // Integration changes the classes in place, so each form needs a scene of its own.
  HugeScene whole, tiled;
  whole.open(whole.input), tiled.open(tiled.input);
  ASSERT_EQ(KN_Graph_Integrate(nullptr, whole.graph), KN_OK);
  ASSERT_EQ(KN_Graph_Integrate_Tiled(nullptr, tiled.graph, nullptr, kLevel, kBottom, nullptr),
            KN_OK);
  const std::pair<const Class&, const Class&> classes[] = {
      {whole.input, tiled.input}, {whole.lines, tiled.lines}, {whole.labels, tiled.labels}};
  for (const auto& [expected, found] : classes) {
    const auto left = inventory(found);
    for (const auto& [name, parts_and_size] : inventory(expected)) {
      ASSERT_TRUE(left.contains(name)) << name;
      EXPECT_EQ(left.at(name).first, parts_and_size.first) << name;
      EXPECT_NEAR(left.at(name).second, parts_and_size.second, 0.05) << name;
    }
  }
  const Shape land = stored_shape(tiled.input.features.at(1));
  const Shape shore = stored_shape(tiled.lines.features.at(1));
  // The shore began a third of a tolerance away from the land. Less than a fifth shows that the
  // two were really brought together, and along the whole coast.
  for (const Vertex& at : shore.parts[0])
    ASSERT_LT(dense::distance(at, land), kTolerance / 5) << at.x << ' ' << at.y;
}

// A clip may leave only two places of it in each tile.
TEST(HugeFeatures, AnAreaWithoutWidthIsDeletedByTheIntegration) {
  for (const bool in_tiles : {false, true}) {
    HugeScene scene;
    // Runs out and back along one line, so the ring encloses nothing. The land and the island are
    // the two features that must remain.
    const int64_t id = add(scene.input, "", Geometry::polygon, {{{5, 5}, {195, 7}, {5, 5}}});
    scene.open(scene.input);
    ASSERT_EQ(
        in_tiles ? KN_Graph_Integrate_Tiled(nullptr, scene.graph, nullptr, kLevel, kBottom, nullptr)
                 : KN_Graph_Integrate(nullptr, scene.graph),
        KN_OK);
    EXPECT_FALSE(scene.input.features.contains(id)) << in_tiles;
    EXPECT_EQ(scene.input.features.size(), 2u);
  }
}

}  // namespace
