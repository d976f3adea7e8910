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
    const Vertex at{place_(numbers_), place_(numbers_)};
    if (geometry == Geometry::point) return {geometry, {{at}}};
    if (geometry == Geometry::polyline)
      return {geometry, {{at, {at.x + 40, at.y + 25}, {at.x + 55, at.y - 30}}}};
    return {geometry, {star(at, 5, [&](int k) { return k % 2 ? 12 : 30; })}};
  }

  void expect_merged(Class& input, Geometry geometry, Operation buffer) {
    Shape all{geometry, {}};
    for (int i = 0; i < kFeatures; ++i) {
      const Shape shape = feature(geometry);
      input.add(shape);
      all.parts.push_back(shape.parts[0]);
    }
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
      new_areas.features.clear();
      ASSERT_EQ(buffer(opened_input, opened(new_areas), kDistance / 1000), KN_OK);
      results[tracks] = together(new_areas);
    }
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

}  // namespace
