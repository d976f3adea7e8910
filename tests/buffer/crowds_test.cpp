/*
 * Buffers crowds of a thousand or more overlapping features or parts by 60 and measures the merged
 * result against plain distances worked out from the input. A fixed random seed makes the crowds
 * repeatable, but the features drawn depend on the calls made before, as one generator serves the
 * whole fixture. The first test also asks for equal results with two parallel settings, and the
 * last checks band areas that can be worked out by hand.
 */
#include "tests/buffer/buffer_fixture.h"

namespace {

constexpr double kTown = 1000, kDistance = 60;
constexpr int kFeatures = 1000;

// Planar buffers that overlap each other dozens of times.
class CrowdThreads : public BufferTest {
 protected:
  CrowdThreads() { host.params.extent = {-100, -100, kTown + 100, kTown + 100}; }

  using Operation = KN_Status (*)(KN_Class* input, KN_Class* output, double chord_height);

  // Lines that cross each other, and areas that lie in heaps.
  Shape feature(Geometry geometry) {
    // Two numbers are drawn whatever the geometry, x first.
    const Vertex at{place_(numbers_), place_(numbers_)};
    if (geometry == Geometry::point) return {geometry, {{at}}};
    if (geometry == Geometry::polyline)
      return {geometry, {{at, {at.x + 40, at.y + 25}, {at.x + 55, at.y - 30}}}};
    return {geometry, {star(at, 5, [&](int k) { return k % 2 ? 12 : 30; })}};
  }

  // A failed ASSERT leaves this helper alone, and the test goes on with the next geometry.
  void expect_merged(Class& input, Geometry geometry, Operation buffer) {
    Shape all{geometry, {}};
    for (int i = 0; i < kFeatures; ++i) {
      const Shape shape = feature(geometry);
      input.add(shape);
      all.parts.push_back(shape.parts[0]);
    }
    // How far a place lies beyond the rim: 75 from the nearest input gives 15, and 20 gives -40.
    // Rings are measured as lines, so a place inside an area needs the case of its own. They are
    // tried one by one, so that overlaps count as covered.
    const auto beyond = [&](const Vertex& at) {
      const bool covered =
          geometry == Geometry::polygon && std::ranges::any_of(all.parts, [&](const Part& ring) {
            return dense::depth(at, {geometry, {ring}}) > 0;
          });
      return covered ? -kDistance
                     : dense::distance(at, {Geometry::polyline, all.parts}) - kDistance;
    };
    Shape results[2];
    for (const int tracks : {0, 1}) {
      KN_Class* const opened_input = opened(input);
      inside().settings.parallel_factor = tracks ? 100 : -1;
      // Without this the second result would hold the first one as well.
      new_areas.features.clear();
      ASSERT_EQ(buffer(opened_input, opened(new_areas), kDistance / 1000), KN_OK);
      results[tracks] = together(new_areas);
    }
    // The two must be equal to the last vertex, so measuring the first of them is enough.
    EXPECT_TRUE(results[0] == results[1]);
    EXPECT_LT(buffer_error(results[0], host.params.extent, beyond), 0.35);
  }

 private:
  std::mt19937 numbers_{5};
  std::uniform_real_distribution<double> place_{0, kTown};
};

TEST_F(CrowdThreads, IsMergedAlikeOnOneTrackAndOnMany) {
  expect_merged(points, Geometry::point, [](KN_Class* input, KN_Class* output, double height) {
    return KN_Buffer_Points(nullptr, input, output, kDistance, height, kAny, kAny, kAny);
  });
  expect_merged(lines, Geometry::polyline, [](KN_Class* input, KN_Class* output, double height) {
    return KN_Buffer_Lines(nullptr, input, output, kDistance, height, kAny, kAny, kAny, kAny, kAny);
  });
  expect_merged(areas, Geometry::polygon, [](KN_Class* input, KN_Class* output, double height) {
    return KN_Buffer_Areas(nullptr, input, output, kDistance, height, kAny, kAny, kAny, kAny);
  });
}

// One run over the buffers of all its parts would take minutes.
TEST_F(CrowdThreads, IsMergedWithinASingleFeature) {
  Part crowd;
  std::vector<Part> rings;
  for (int i = 0; i < 2 * kFeatures; ++i) {
    // Dividing by 20 packs the crowd into a square of 50, less than the buffer distance, so the
    // buffers lie almost on top of each other.
    const auto [x, y, z, m, id] = feature(Geometry::point).parts[0][0];
    crowd.push_back({x / 20, y / 20});
    // With a radius of 0.01 a ring is as good as its centre beside the error of 0.35 allowed
    // below, so one measure serves all three geometries.
    rings.push_back(star(crowd.back(), 3, [](int) { return 0.01; }));
  }
  // Hides the member of the same name. The parts come by value, so rings can be handed over twice.
  const auto expect_merged = [&](Class& input, Geometry geometry, std::vector<Part> parts,
                                 Operation buffer) {
    input.add({geometry, std::move(parts)});
    new_areas.features.clear();
    ASSERT_EQ(buffer(opened(input), opened(new_areas), kDistance / 1000), KN_OK);
    const auto beyond = [&](const Vertex& at) {
      double least = HUGE_VAL;
      for (const Vertex& point : crowd)
        least = std::min(least, std::hypot(at.x - point.x, at.y - point.y));
      return least - kDistance;
    };
    EXPECT_LT(buffer_error(together(new_areas), host.params.extent, beyond), 0.35);
  };
  expect_merged(points, Geometry::multipoint, {crowd}, [](auto input, auto output, double height) {
    return KN_Buffer_Points(nullptr, input, output, kDistance, height, kNonPlanar, kAny, kAny);
  });
  expect_merged(areas, Geometry::polygon, rings, [](auto input, auto output, double height) {
    return KN_Buffer_Areas(nullptr, input, output, kDistance, height, kNonPlanar, kAny, kAny, kAny);
  });
  // Lines with flat ends are buffered part by part; closed ones are round all the same.
  expect_merged(lines, Geometry::polyline, rings, [](auto input, auto output, double height) {
    return KN_Buffer_Lines(nullptr, input, output, kDistance, height, kAny, KN_OPTION_END_FLAT,
                           kNonPlanar, kAny, kAny);
  });
}

// All but one lie inside that one, wherever they cross each other.
TEST_F(CrowdThreads, HasABandAroundTheWholeHeap) {
  const auto add_square = [&](const Vertex& at, double side) {
    areas.add({Geometry::polygon,
               {{at, {at.x, at.y + side}, {at.x + side, at.y + side}, {at.x + side, at.y}, at}}});
  };
  add_square({100, 100}, 40);
  for (int i = 0; i < kFeatures; ++i) {
    const Vertex at = feature(Geometry::point).parts[0][0];
    // Corners fall between 101 and 111 and the squares end at 136 or before, inside the large one
    // from 100 to 140.
    add_square({101 + at.x / 100, 101 + at.y / 100}, 25);
  }
  const auto band = [&](double distance) {
    new_areas.features.clear();
    EXPECT_EQ(KN_Buffer_Areas(nullptr, opened(areas), opened(new_areas), distance, 0.001, kAny,
                              kAny, kAny, KN_OPTION_ERASE),
              KN_OK);
    return shape_area(together(new_areas));
  };
  // Four strips of 40 by 4 and four quarter circles of radius 4 make 640 + 50.3. Edges left over
  // from the inner squares would change the sum.
  EXPECT_NEAR(band(4), 4 * 40 * 4 + std::numbers::pi * 16, 1);
  // Taking 4 from each side leaves a square of 32, so the band is 1600 - 1024 = 576.
  EXPECT_NEAR(band(-4), 40 * 40 - 32 * 32, 1);
}

}  // namespace
