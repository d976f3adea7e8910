#include "buffer/near_vertices.h"

#include "tests/buffer/globe_fixture.h"

namespace {

constexpr double kTolerance = 1e-6, kDegree = 111'000;

TEST(NearVertices, GoWithTheirValuesAndTheirParentage) {
  const Shape given{Geometry::polyline,
                    {{{0, 0, 1, 1, 1}, {0, 0.1, 2, 2, 2}, {9, 0, 3, 3, 3}, {9, 0.1, 4, 4, 4}},
                     {{5, 5, 5, 5, 5}, {5, 5.1, 6, 6, 6}},  // too little would be left
                     {{0, 9, 7, 7, 7}, {0, 9, 7, 7, 7}, {0, 9, 8, 8, 8}, {4, 9, 9, 9, 9}}},
                    true,
                    true,
                    true};
  std::vector<int32_t> shape = write_shape(given),
                       parentage{5, 1, 1, 10, 2, 1, 20, 3, 1, 30, 5, 1, 40, 7, 3, 50};
  KN_Feature line;
  line.shape = shape.data();
  line.parentage = parentage.data();
  KN_NearVertices near(0.2);
  const KN_Feature clean = near.drop(line);
  const Shape kept = memory_host::read_shape(clean.shape);
  EXPECT_TRUE(kept.parts[0] == (Part{given.parts[0][0], given.parts[0][3]}));
  EXPECT_TRUE(kept.parts[1] == given.parts[1]);
  EXPECT_TRUE(kept.parts[2] == (Part{given.parts[2][0], given.parts[2][2], given.parts[2][3]}));
  EXPECT_EQ(std::vector(clean.parentage, clean.parentage + 10),
            (std::vector{3, 1, 1, 20, 3, 1, 40, 5, 2, 50}));
}

// In degrees, for the plane and for the globe.
class NearVerticesTest : public GlobeTest {
 protected:
  NearVerticesTest() {
    host.params.xy_tolerance = kTolerance;
    chord_height = 1;
  }

  KN_Status buffer_in_plane(Class& input, double distance, KN_OPTION planarity) {
    new_areas.features.clear();
    KN_Class *from = opened(input), *to = opened(new_areas);
    const double height = distance / 500;
    return &input == &lines ? KN_Buffer_Lines(nullptr, from, to, distance, height, side, end,
                                              planarity, parts, kAny)
                            : KN_Buffer_Areas(nullptr, from, to, distance, height, planarity, parts,
                                              kAny, overlay);
  }
};

TEST_F(NearVerticesTest, TurnNoEndAndNoCorner) {
  end = KN_OPTION_END_FLAT;
  ASSERT_EQ(buffer_in_plane(holding({{Geometry::polyline, {{{0, 0}, {100, 0}, {100 - 1e-7, 0}}}}}),
                            10, kNonPlanar),
            KN_OK);
  EXPECT_NEAR(area_of(new_areas), 2000, 0.01);

  // A corner that crosses itself by more than the tolerance.
  ASSERT_EQ(
      buffer_in_plane(holding({{Geometry::polygon,
                                {{{0, 0}, {0, 10}, {10, 10}, {9.999, 10.001}, {10, 0}, {0, 0}}}}}),
                      5, kNonPlanar),
      KN_OK);
  EXPECT_NEAR(area_of(new_areas), 100 + 200 + std::numbers::pi * 25, 1);
}

// Each vertex comes once to three times, less than the tolerance apart.
Shape repeated(std::mt19937& numbers, const Shape& shape) {
  std::uniform_real_distribution<double> off(-0.3 * kTolerance, 0.3 * kTolerance);
  Shape all = shape;
  for (Part& part : all.parts) {
    const bool is_ring = shape.geometry == Geometry::polygon;
    Part vertices;
    for (std::size_t i = 0; i + is_ring < part.size(); ++i) {
      vertices.push_back(part[i]);
      for (auto more = numbers() % 3; more > 0; --more) {
        vertices.push_back(part[i]);
        vertices.back().x += off(numbers);
        vertices.back().y += off(numbers);
      }
    }
    if (is_ring) vertices.push_back(vertices.front());
    part = vertices;
  }
  return all;
}

using NearVertexThreads = NearVerticesTest;

TEST_F(NearVertexThreads, ChangeNoBuffer) {
  for (const uint32_t seed : dense::seeds(60)) {
    std::mt19937 numbers(seed);
    std::uniform_real_distribution<double> share(0, 1);
    const auto chosen = [&](KN_OPTION a, KN_OPTION b) { return numbers() % 2 ? a : b; };
    const bool is_area = numbers() % 2, on_globe = seed % 4 == 0;
    Class& input = is_area ? areas : lines;
    input.has_z = new_areas.has_z = numbers() % 4 == 0;
    opened(input);
    inside().settings.parallel_factor = numbers() % 3 ? -1 : 100;
    side = is_area ? kAny : chosen(kAny, chosen(KN_OPTION_SIDE_LEFT, KN_OPTION_SIDE_RIGHT));
    end = chosen(KN_OPTION_END_ROUND, KN_OPTION_END_FLAT);
    parts = chosen(kMulti, kSingle);
    overlay = numbers() % 4 ? kUnion : kErase;
    const KN_OPTION planarity = chosen(kPlanar, kNonPlanar);
    const double distance = 0.002 * std::pow(30, share(numbers));

    std::vector<Shape> clean, near;
    for (int i = 0; i < 3; ++i) {
      const Vertex at{0.1 * share(numbers), 0.1 * share(numbers)};
      const int vertices = 4 + numbers() % 6;
      const Part part = is_area
                            ? star(at, vertices, [&](int) { return 0.02 + 0.02 * share(numbers); })
                            : wander(numbers, at, vertices, 3000, 60);
      clean.push_back({is_area ? Geometry::polygon : Geometry::polyline, {part}, input.has_z});
      for (Vertex& vertex : clean.back().parts[0]) vertex.z = 7;
      near.push_back(repeated(numbers, clean.back()));
    }
    const auto buffers = [&](const std::vector<Shape>& all) {
      Class& holder = holding(all);
      EXPECT_EQ(on_globe ? buffer(holder, distance * kDegree, planarity)
                         : buffer_in_plane(holder, distance, planarity),
                KN_OK)
          << seed;
      return shapes(new_areas);
    };
    const std::vector<Shape> wanted = buffers(clean), found = buffers(near);
    ASSERT_EQ(found.size(), wanted.size()) << seed;
    const double bound = 20 * kTolerance + (on_globe ? 4e-5 : distance / 100);
    for (std::size_t i = 0; i < found.size(); ++i) {
      EXPECT_LT(departure(found[i], wanted[i]), bound) << seed << ' ' << i;
      EXPECT_LT(departure(wanted[i], found[i]), bound) << seed << ' ' << i;
    }
  }
}

}  // namespace
