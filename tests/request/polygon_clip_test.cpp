/*
 * Compares clipped shapes with drawings, with a plain clipper for one side at a time and with
 * values worked out by hand. clip cuts areas exactly at a rectangle, while keep_near and
 * keep_near_lines may leave more of a feature than lies inside, or hand it back untouched. A
 * clipper kept for many features also remembers posts on the border, places where later rings get
 * a vertex too, so tests with one clipper see other rings than tests with a new one for each
 * feature. Parentage is renumbered along with the vertices that remain.
 */
#include "request/polygon_clip.h"

#include <random>
#include <set>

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
  // Each side takes the ring that the one before has left. A depth of 0 counts as inside, so the
  // divisor below cannot be 0: one depth is negative and the other is not. The ring may come out
  // unclosed when its first vertex is cut away.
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
  // Vertices and crossings alone do not settle these cases. The two large triangles near the end
  // both pass the rectangle without touching it, but one goes round it and gives all four corners,
  // the other gives nothing. In the triangle before them the corner 0 0 has to be put in between 4
  // 0 and 0 4.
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
// corners and along sides. After the first fifty, those of one clipper pass posts on the border.
TEST(PolygonClip, CoversWhatFourHalfPlanesLeave) {
  std::mt19937 random(1);
  KN_FeatureClipper clipper;
  for (int round = 0; round < 20'000; ++round) {
    // Coordinates run from -10 to 20, with the rectangle in the middle third. Six steps give
    // multiples of 5, which often hit corners and sides, 30 give whole numbers, and the last
    // choice hardly ever meets the border exactly.
    const int steps = std::array{6, 30, 1'000'003}[round % 3];
    const auto coordinate = [&] { return -10 + 30.0 * (random() % (steps + 1)) / steps; };
    Part ring(3 + random() % 9);
    for (Vertex& at : ring) at = {coordinate(), coordinate()};
    ring.push_back(ring.front());
    std::vector<int32_t> words = memory_host::write_shape({Geometry::polygon, {ring}});
    KN_Feature posted;
    posted.shape = words.data();
    clipper.keep_near(posted, {kTen});
    for (const Shape& clipped :
         {clip({Geometry::polygon, {ring}}).shape, memory_host::read_shape(posted.shape)}) {
      double area = 0;
      for (const Part& part : clipped.parts) {
        ASSERT_EQ(part.front(), part.back());
        for (const Vertex& at : part)
          ASSERT_TRUE(at.x >= 0 && at.x <= 10 && at.y >= 0 && at.y <= 10);
        area += ring_area(part);
      }
      ASSERT_NEAR(area, ring_area(clip_by_half_planes(ring)), 1e-9) << round;
    }
  }
}

TEST(PolygonClip, CarriesValuesAndParentage) {
  const Part gone = box(20, 20, 30, 30);
  // Both cuts fall halfway along an edge: 5 0 gets the means 2 and 20, and 0 5 gets 4 but no
  // second value, since one end has none. The corner 0 0 lies on no edge of the ring and gets no
  // values.
  const Part cut = {
      {5, 5, 1, 10}, {5, -5, 3, 30}, {-5, -5, 0, 0}, {-5, 5, 7, kNoValue}, {5, 5, 1, 99}};
  const Part whole = {{7, 7, 1, 1}, {7, 8, 2, 2}, {8, 8, 3, 3}, {7, 7, 1, 4}};
  // Vertices count through the parts: gone has 1 to 5, cut 6 to 10 and whole 11 to 14. Source 70
  // goes with its part. Source 71 covered the entire ring but keeps just segments 1 and 4, as 2
  // and 3 run along the border. Tuple 12 moves to 7, because five vertices before it are gone.
  const auto [shape, parentage] = clip({Geometry::polygon, {gone, cut, whole}, true, true},
                                       {4, 1, 4, 70, 6, 4, 71, 9, 1, 72, 12, 2, 73});
  const Part left = {{5, 5, 1, 10}, {5, 0, 2, 20}, {0, 0}, {0, 5, 4, kNoValue}, {5, 5, 1, 99}};
  EXPECT_EQ(shape.parts, (std::vector{left, whole}));
  EXPECT_EQ(parentage, (std::vector{4, 1, 1, 71, 4, 1, 71, 4, 1, 72, 7, 2, 73}));

  // A run reads only tuples that end together where they start together.
  const std::vector<int32_t> shared{3, 1, 2, 70, 1, 2, 71, 3, 2, 71};
  EXPECT_EQ(clip({Geometry::polygon, {box(1, 1, 2, 2)}}, shared).parentage, shared);

  EXPECT_EQ(thrown([&] { clip({Geometry::polygon, {whole}, false, false, true}); }).code, 366);
  EXPECT_EQ(thrown([&] { clip({Geometry::polyline, {whole}}); }).code, 71);
}

// What a run has to know of a feature when it keeps only the square from 2 to 8.
std::string near(const Shape& shape, std::vector<int32_t> parentage = {0},
                 bool (KN_FeatureClipper::*keep)(KN_Feature&, const KN_ClipWindow&) =
                     &KN_FeatureClipper::keep_near) {
  std::vector<int32_t> words = memory_host::write_shape(shape);
  KN_Feature feature;
  feature.shape = words.data();
  feature.parentage = parentage.data();
  KN_FeatureClipper clipper;
  // The 2 after the square widens it on each side, so cuts fall at 0 and 10. An unchanged shape
  // pointer shows that the clipper handed the feature back as it was.
  if (!(clipper.*keep)(feature, {{2, 2, 8, 8}, 2})) return "nothing";
  if (feature.shape == words.data()) return "all";
  std::string drawing =
      draw({memory_host::write_shape(memory_host::read_shape(feature.shape)), {}});
  for (int32_t i = 0; feature.parentage && i < 3 * feature.parentage[0]; ++i)
    drawing += ' ' + std::to_string(feature.parentage[1 + i]);
  return drawing;
}

TEST(PolygonClip, KeepsOfAnyFeatureWhatLiesNear) {
  using enum Geometry;
  // Segments of lines are kept or dropped whole, so the first piece runs on to 20 5. The middle of
  // the line is dropped and leaves two parts. The tuples count the piece from 5 5 first, although
  // the drawing shows it last.
  const Part out_and_back = {{5, 5}, {9, 5}, {20, 5}, {30, 5}, {30, 9}, {11, 9}, {5, 9}};
  EXPECT_EQ(near({polyline, {out_and_back, {{20, 1}, {20, 9}}}}, {2, 1, 3, 70, 4, 3, 71}),
            " (11 9, 5 9) (5 5, 9 5, 20 5) 1 2 70 4 1 71");
  EXPECT_EQ(near({polyline, {{{20, 1}, {20, 9}}}}), "nothing");
  EXPECT_EQ(near({polyline, {{{1, 1}, {9, 9}}}}), "all");
  EXPECT_EQ(near({polygon, {box(5, 5, 30, 9)}}), " (5 5, 5 9, 10 9, 10 5)");
  EXPECT_EQ(near({polygon, {box(11, 5, 30, 9)}}), "nothing");
  EXPECT_EQ(near({polygon, {box(5, 5, 30, 9)}, false, false, true}), "all");
  EXPECT_EQ(near({polygon, {{{5, 5}, {5, 9}, {30, 9}}}}), "all");  // a run refuses it
  EXPECT_EQ(near({multipoint, {{{5, 5}, {30, 9}, {9, 5}}}}), " (5 5, 9 5)");
  EXPECT_EQ(near({multipoint, {{{5, 5}, {30, 9}}}, false, false, true}), "all");
  EXPECT_EQ(near({multipoint, {{{30, 9}, {30, 5}}}}), "nothing");
  EXPECT_EQ(near({multipoint, {{{30, 9}, {HUGE_VAL, 5}}}}), " (inf 5)");  // a run refuses it
  EXPECT_EQ(near({point, {{{30, 9}}}}), "all");

  const auto whole = &KN_FeatureClipper::keep_near_lines;
  const Part away = {{20, 1}, {20, 9}, {20, 11}};
  EXPECT_EQ(near({polyline, {away, {{5, 5}, {20, 5}, {30, 5}}}}, {2, 1, 2, 70, 4, 2, 71}, whole),
            " (5 5, 20 5, 30 5) 1 2 71");
  EXPECT_EQ(near({polyline, {away, away}}, {0}, whole), "nothing");
  // A line with a single part comes back whole even though it lies away, while two such parts
  // leave nothing.
  EXPECT_EQ(near({polyline, {away}}, {0}, whole), "all");

  // Small rings behind many others are not cut, and left out as ever where they lie apart.
  std::vector<Part> many(6, box(5, 5, 30, 9));
  many.push_back(box(11, 5, 30, 9));
  many.push_back(box(6, 6, 31, 8));
  std::string expected;
  for (int i = 0; i < 6; ++i) expected += " (5 5, 5 9, 10 9, 10 5)";
  EXPECT_EQ(near({polygon, many}), expected + " (6 6, 6 8, 31 8, 31 6)");
}

// Squares around a corner all run along the same two sides. What ends on an edge cuts it.
TEST(PolygonClip, AreasOnTheSameBorderHardlyCutEachOther) {
  constexpr int kSquares = 400;
  KN_FeatureClipper clipper;
  std::set<std::pair<double, double>> edges;  // on the upper side
  std::vector<double> ends;
  for (int i = 1; i <= kSquares; ++i) {
    // At most 9.7, so the lower left corner of each square stays inside the rectangle and the
    // upper side is cut at x = 10.
    const double size = 9.7 * i / kSquares;
    std::vector<int32_t> words =
        memory_host::write_shape({Geometry::polygon, {box(10 - size, 10 - size, 30, 30)}});
    KN_Feature square;
    square.shape = words.data();
    ASSERT_TRUE(clipper.keep_near(square, {kTen}));
    const Part ring = memory_host::read_shape(square.shape).parts.at(0);
    for (std::size_t k = 1; k < ring.size(); ++k)
      if (ring[k - 1].y == 10 && ring[k].y == 10) edges.insert({ring[k - 1].x, ring[k].x});
    ends.push_back(10 - size);
  }
  int64_t cuts = 0;
  // These rings run from left to right along the upper side, so from is the smaller x. An end that
  // falls on a vertex cuts nothing, and equal edges are counted once, which is how shared posts
  // bring the number down.
  for (const auto& [from, to] : edges)
    cuts += std::ranges::count_if(ends, [&](double end) { return from < end && end < to; });
  EXPECT_LT(cuts, 20 * kSquares);  // without posts half of all pairs, 200 * kSquares
}

}  // namespace
