#include "request/polygon_clip.h"

#include <random>

#include "tests/support/measures.h"
#include "tests/writers/writer_fixture.h"

namespace {

using memory_host::kNoValue;
using memory_host::Shape;
using memory_host::Vertex;

constexpr KN_Mbr kTen{0, 0, 10, 10};

struct Clipped {
  Shape shape;
  std::vector<int32_t> parentage;
};

Clipped clip(const Shape& shape, std::vector<int32_t> parentage = {0}) {
  std::vector<int32_t> words = memory_host::write_shape(shape);
  KN_Feature area;
  area.shape = words.data();
  area.parentage = parentage.data();
  KN_FeatureClipper clipper;
  const KN_Feature clipped = clipper.clip(area, {kTen});
  const int32_t* block = clipped.parentage;
  return {memory_host::read_shape(clipped.shape), {block, block ? block + 1 + 3 * *block : block}};
}

// The yardstick: one side of the rectangle after the other.
Part clip_by_half_planes(Part ring) {
  for (int side = 0; side < 4; ++side) {
    const auto depth = [side](const Vertex& at) {
      return std::array{at.x - kTen.xmin, at.y - kTen.ymin, kTen.xmax - at.x,
                        kTen.ymax - at.y}[side];
    };
    Part kept;
    for (std::size_t i = 0; i < ring.size(); ++i) {
      const Vertex a = ring[i], b = ring[(i + 1) % ring.size()];
      if (depth(a) >= 0) kept.push_back(a);
      if ((depth(a) >= 0) == (depth(b) >= 0)) continue;
      const double along = depth(a) / (depth(a) - depth(b));
      kept.push_back({a.x + along * (b.x - a.x), a.y + along * (b.y - a.y)});
    }
    ring = kept;
  }
  return ring;
}

TEST(PolygonClip, KeepsWhatIsInsideAndWalksRoundTheRest) {
  const std::pair<Part, const char*> cases[] = {
      {box(1, 1, 2, 2), " (1 1, 1 2, 2 2, 2 1)"},
      {{{1, 1}, {1, 2}, {2, 2}}, " (1 1, 1 2, 2 2)"},
      {box(11, 1, 12, 2), ""},
      {box(10, 1, 12, 2), ""},
      {box(-1, -1, 11, 11), " (0 0, 0 10, 10 10, 10 0)"},
      {{{6, 2}, {6, 8}, {18, 2}, {6, 2}}, " (6 2, 6 8, 10 6, 10 2)"},
      {{{8, 2}, {-4, -4}, {2, 8}, {8, 2}}, " (0 0, 0 4, 2 8, 8 2, 4 0)"},
      {{{-5, -9}, {-5, 20}, {40, 11}, {-5, -9}}, " (0 0, 0 10, 10 10, 10 0)"},
      {{{-5, -9}, {40, 11}, {40, -9}, {-5, -9}}, ""},
      {{{-5, 3}, {20, 3}, {-5, 3}}, " (0 3, 10 3)"},  // without width
  };
  for (const auto& [ring, expected] : cases)
    EXPECT_EQ(draw({memory_host::write_shape(clip({Geometry::polygon, {ring}}).shape), {}}),
              expected);
}

// Rings that cross themselves and wind several times; on whole numbers they also run through
// corners and along sides.
TEST(PolygonClip, CoversWhatFourHalfPlanesLeave) {
  std::mt19937 random(1);
  for (int round = 0; round < 20'000; ++round) {
    const int steps = std::array{6, 30, 1'000'003}[round % 3];
    const auto coordinate = [&] { return -10 + 30.0 * (random() % (steps + 1)) / steps; };
    Part ring(3 + random() % 9);
    for (Vertex& at : ring) at = {coordinate(), coordinate()};
    ring.push_back(ring.front());
    double area = 0;
    for (const Part& part : clip({Geometry::polygon, {ring}}).shape.parts) {
      ASSERT_EQ(part.front(), part.back());
      for (const Vertex& at : part) ASSERT_TRUE(at.x >= 0 && at.x <= 10 && at.y >= 0 && at.y <= 10);
      area += ring_area(part);
    }
    ASSERT_NEAR(area, ring_area(clip_by_half_planes(ring)), 1e-9) << round;
  }
}

TEST(PolygonClip, CarriesValuesAndParentage) {
  const Part gone = box(20, 20, 30, 30);
  const Part cut = {
      {5, 5, 1, 10}, {5, -5, 3, 30}, {-5, -5, 0, 0}, {-5, 5, 7, kNoValue}, {5, 5, 1, 99}};
  const Part whole = {{7, 7, 1, 1}, {7, 8, 2, 2}, {8, 8, 3, 3}, {7, 7, 1, 4}};
  const auto [shape, parentage] = clip({Geometry::polygon, {gone, cut, whole}, true, true},
                                       {4, 1, 4, 70, 6, 4, 71, 9, 1, 72, 12, 2, 73});
  const Part left = {{5, 5, 1, 10}, {5, 0, 2, 20}, {0, 0}, {0, 5, 4, kNoValue}, {5, 5, 1, 99}};
  EXPECT_EQ(shape.parts, (std::vector{left, whole}));
  EXPECT_EQ(parentage, (std::vector{4, 1, 1, 71, 4, 1, 71, 4, 1, 72, 7, 2, 73}));

  EXPECT_EQ(thrown([&] { clip({Geometry::polygon, {whole}, false, false, true}); }).code, 366);
  EXPECT_EQ(thrown([&] { clip({Geometry::polyline, {whole}}); }).code, 71);
}

// What a run has to know of a feature when it keeps only the square from 2 to 8.
std::string near(const Shape& shape, std::vector<int32_t> parentage = {0}) {
  std::vector<int32_t> words = memory_host::write_shape(shape);
  KN_Feature feature;
  feature.shape = words.data();
  feature.parentage = parentage.data();
  KN_FeatureClipper clipper;
  if (!clipper.keep_near(feature, {{2, 2, 8, 8}, 2})) return "nothing";
  if (feature.shape == words.data()) return "all";
  std::string drawing =
      draw({memory_host::write_shape(memory_host::read_shape(feature.shape)), {}});
  for (int32_t i = 0; feature.parentage && i < 3 * feature.parentage[0]; ++i)
    drawing += ' ' + std::to_string(feature.parentage[1 + i]);
  return drawing;
}

TEST(PolygonClip, KeepsOfAnyFeatureWhatLiesNear) {
  using enum Geometry;
  const Part out_and_back = {{5, 5}, {9, 5}, {20, 5}, {30, 5}, {30, 9}, {11, 9}, {5, 9}};
  EXPECT_EQ(near({polyline, {out_and_back, {{20, 1}, {20, 9}}}}, {2, 1, 3, 70, 4, 3, 71}),
            " (11 9, 5 9) (5 5, 9 5, 20 5) 1 2 70 4 1 71");
  EXPECT_EQ(near({polyline, {{{20, 1}, {20, 9}}}}), "nothing");
  EXPECT_EQ(near({polyline, {{{1, 1}, {9, 9}}}}), "all");
  EXPECT_EQ(near({polygon, {box(5, 5, 30, 9)}}), " (5 5, 5 9, 10 9, 10 5)");
  EXPECT_EQ(near({polygon, {box(11, 5, 30, 9)}}), "nothing");
  EXPECT_EQ(near({polygon, {box(5, 5, 30, 9)}, false, false, true}), "all");
  EXPECT_EQ(near({polygon, {{{5, 5}, {5, 9}, {30, 9}}}}), "all");  // a run refuses it
  EXPECT_EQ(near({multipoint, {{{5, 5}, {30, 9}}}}), "all");

  // Small rings behind many others are not cut, and left out as ever where they lie apart.
  std::vector<Part> many(6, box(5, 5, 30, 9));
  many.push_back(box(11, 5, 30, 9));
  many.push_back(box(6, 6, 31, 8));
  std::string expected;
  for (int i = 0; i < 6; ++i) expected += " (5 5, 5 9, 10 9, 10 5)";
  EXPECT_EQ(near({polygon, many}), expected + " (6 6, 6 8, 31 8, 31 6)");
}

}  // namespace
