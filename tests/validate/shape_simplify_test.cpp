/*
 * Checks what simplifying makes of areas and lines: which faces remain, where lines are cut or
 * joined, and what becomes of heights, measures, identifiers and parentage. Fixed cases with known
 * counts and areas stand beside random shapes drawn from seeds, which are compared with slow
 * point-by-point measures. Random shapes whose vertices lie too close together are left out where
 * a merge could change the answer. The last tests cover refusals, interruption and calls made from
 * inside a running overlay.
 */
#include <algorithm>
#include <limits>
#include <map>
#include <numbers>
#include <set>

#include "host/shape_measures.h"
#include "runtime/channels.h"
#include "tests/support/small_machine.h"
#include "tests/validate/shape_fixture.h"

namespace {

using memory_host::Geometry;
using memory_host::read_shape;
using memory_host::write_shape;

class ShapeSimplify : public ShapeTest {
 protected:
  // Paths between the points of a lattice, or anywhere when it is fine enough.
  static Shape scribble(std::mt19937& numbers, int32_t steps, double step, bool closed) {
    // Coordinates are step times a whole number from 0 to steps. With steps 5 and step 10 they are
    // 0, 10 up to 50, so coincident vertices and segments are common.
    Shape shape{closed ? Geometry::polygon : Geometry::polyline, {}};
    const auto place = [&] { return step * static_cast<double>(numbers() % (steps + 1)); };
    shape.parts.resize(1 + numbers() % 3);
    for (Path& part : shape.parts) {
      // Gives 3 to 7 vertices, and a closed part one more. The braces fix the order in which x and
      // y are drawn, so a seed yields the same shape everywhere.
      for (auto left = 3 + numbers() % 5; left > 0; --left) part.push_back({place(), place()});
      if (closed) part.push_back(part.front());
    }
    return shape;
  }

  // Whether a further run may still merge two vertices, each of which can move by the reach, or
  // cut a segment at a vertex that the last merge has brought near it.
  static bool is_crowded(const Shape& shape) {
    // A vertex may move by a tolerance in x and in y, together about 0.001414; the small addition
    // absorbs rounding.
    constexpr double kReach = std::numbers::sqrt2 * kTolerance + 1e-9;
    for (const Vertex& at : vertices(shape))
      for (const Path& part : shape.parts)
        for (std::size_t i = 1; i < part.size(); ++i) {
          const Path ends{part[i - 1], part[i]};
          // Both vertices can move towards each other, hence twice the reach. Ends at exactly the
          // same place are no danger, as they are one already.
          for (const Vertex& end : ends)
            if (end != at && std::hypot(end.x - at.x, end.y - at.y) <= 2 * kReach) return true;
          // The ends of the segment itself are left out, since their distance to it is zero.
          if (!std::ranges::count(ends, at) && dense::distance(at, line({ends})) <= kReach)
            return true;
        }
    return false;
  }

  // Whether vertices, crossings or segments lie so close together that one place may stand for two.
  bool may_merge(const Shape& shape) {
    // A fifth of the tolerance cuts the shape at its crossings while merging little, so that
    // crossings too appear as vertices in the crowding test. The full tolerance must be back
    // before returning, as later calls use the same member.
    tolerance = kTolerance / 5;
    const Shape cut = simplified(shape, kPlanarLines);
    tolerance = kTolerance;
    // A length that shrinks by more than the tolerance shows that segments lay on each other and
    // became one.
    return is_crowded(shape) || is_crowded(cut) ||
           outline_length(cut) < outline_length(shape) - kTolerance;
  }

  // Parts follow one another without a mark between them, and the closing vertex of a ring is
  // included.
  static Path vertices(const Shape& shape) {
    Path all;
    for (const Path& part : shape.parts) all.insert(all.end(), part.begin(), part.end());
    return all;
  }

  // The diagonals cross at (5, 5) and leave two triangles of 10 x 5 / 2 = 25 each.
  const Shape bow = polygon({{{0, 0}, {10, 10}, {10, 0}, {0, 10}, {0, 0}}});
};

TEST_F(ShapeSimplify, KeepsTheFacesOfOddDepth) {
  const Path whole = square(0, 0, 10);
  // For nested squares the depth alternates: 1600 - 900 + 400 - 100 = 1000. The overlapping pair
  // loses the common 25 from both, 200 - 50 = 150. A ring given twice does not cancel itself and
  // keeps its 100. The colour variant differs: three nested squares give 1600 - 900 = 700 without
  // the innermost, and of two neighbours just the larger, 400, remains.
  const struct {
    const char* name;
    Shape shape;
    std::size_t rings;
    double area;
    Simplify simplify = KN_Shape_Simplify;
  } cases[] = {
      {"bow", bow, 2, 50},
      {"backwards", polygon({backwards(whole)}), 1, 100},
      {"a line", line({whole}), 1, 100},
      {"open", polygon({{{0, 0}, {10, 0}, {10, 10}}}), 0, 0},
      {"nested",
       polygon({square(0, 0, 40), square(5, 5, 30), square(10, 10, 20), square(15, 15, 10)}), 4,
       1000},
      {"overlapping", polygon({whole, square(5, 5, 10)}), 2, 150},
      {"side by side", polygon({whole, square(10, 0, 10)}), 1, 200},
      {"twice", polygon({whole, whole}), 1, 100},
      {"hole along the outline", polygon({whole, backwards(square(0, 2, 5))}), 1, 100},
      {"hole at the outline", polygon({whole, {{0, 5}, {4, 3}, {4, 7}, {0, 5}}}), 1, 92},
      {"hole across the outline",
       polygon({whole, {{5, -kTolerance}, {8, 1}, {1, 1}, {5, -kTolerance}}}), 1, 96.49875},
      {"colours of nested", polygon({square(0, 0, 40), square(5, 5, 30), square(10, 10, 20)}), 2,
       700, KN_Shape_ColorMap_Simplify},
      {"colours of a bow", bow, 2, 50, KN_Shape_ColorMap_Simplify},
      {"colours of neighbours", polygon({whole, square(10, 0, 20)}), 1, 400,
       KN_Shape_ColorMap_Simplify},
      {"no colours", line({{{0, 0}, {10, 0}, {10, 10}}}), 0, 0, KN_Shape_ColorMap_Simplify},
  };
  for (const auto& c : cases) {
    const Shape result = simplified(c.shape, kAreas, KN_OPTION_DEFAULT, c.simplify);
    EXPECT_EQ(result.geometry, Geometry::polygon) << c.name;
    EXPECT_EQ(result.parts.size(), c.rings) << c.name << text(result);
    EXPECT_NEAR(shape_area(result), c.area, 1e-6) << c.name;
  }
  // The shared edge vanishes but its two ends stay on the outline: four corners, two ends and the
  // closing vertex make 7.
  EXPECT_EQ(vertices(simplified(polygon({whole, square(10, 0, 10)}), kAreas)).size(), 7u);
}

// The tip of a hole that pokes out of the outline comes to lie along it for a few tolerances.
TEST_F(ShapeSimplify, AHoleThatCrossesTheOutlineStaysAHole) {
  for (const uint32_t seed : dense::seeds(200)) {
    std::mt19937 numbers(seed);
    const auto between = [&](double low, double high) {
      return low + (high - low) * static_cast<double>(numbers() % 1'000'003) / 1e6;
    };
    const double slant = between(-0.5, 0.5);
    // Shearing slants the lower and upper edges but leaves areas as they were, so the outline
    // still has 100.
    const auto at = [&](double x, double y) { return Vertex{x, y + slant * x}; };
    const Path outline{at(0, 0), at(0, 10), at(10, 10), at(10, 0), at(0, 0)};
    const double tip = between(3, 7), left = between(0.5, tip - 1), right = between(tip, 9);
    // The tip starts up to two tolerances below the outline and the ring ends on the outline
    // itself, so the first and last vertices may differ by as much as 0.002.
    const Path hole{at(tip, -kTolerance * between(0, 2)), at(right, between(2, 9)),
                    at(left, between(2, 9)), at(tip, 0)};
    // The hole runs against the outline, so it is turned round before its area is measured and
    // taken from 100.
    const double expected = 100 - shape_area(polygon({backwards(hole)}));
    const Shape given = polygon({outline, hole});
    EXPECT_NEAR(shape_area(simplified(given, kAreas)), expected, 0.05) << text(given);
  }
}

TEST_F(ShapeSimplify, CutsAndJoinsLines) {
  // Crosses itself at (5, 5). As one part it gains that vertex on both segments, 4 + 2 = 6 points.
  // Cut there, it falls into two ends of 2 points and a loop of 4, which joining leaves apart
  // because four ends meet at the crossing.
  const Shape loop = line({{{0, 0}, {10, 10}, {10, 0}, {0, 10}}});
  // Both parts end at (5, 0), so joining has to turn one of them round to make a single part of 3
  // points.
  const Shape corner = line({{{0, 0}, {5, 0}}, {{5, 5}, {5, 0}}});
  const struct {
    Shape shape;
    KN_STYPE kind;
    KN_OPTION option;
    std::multiset<std::size_t> points;  // of each part
  } cases[] = {
      {loop, kLines, KN_OPTION_DEFAULT, {6}},
      {loop, kPlanarLines, KN_OPTION_DEFAULT, {2, 2, 4}},
      {loop, kPlanarLines, KN_OPTION_JOIN_PARTS, {2, 2, 4}},
      {corner, kPlanarLines, KN_OPTION_DEFAULT, {2, 2}},
      {corner, kPlanarLines, KN_OPTION_JOIN_PARTS, {3}},
      {corner, kLines, KN_OPTION_JOIN_PARTS, {3}},
      {line({{{0, 0}, {5, 0}}, {{5, 0}, {0, 0}}}), kPlanarLines, KN_OPTION_DEFAULT, {2}},
      {polygon({square(0, 0, 10)}), kLines, KN_OPTION_JOIN_PARTS, {5}},
  };
  // For the kinds of lines both functions must agree, and a polygon treated as lines keeps its
  // geometry.
  for (const Simplify simplify : {KN_Shape_Simplify, KN_Shape_ColorMap_Simplify})
    for (const auto& c : cases) {
      const Shape result = simplified(c.shape, c.kind, c.option, simplify);
      std::multiset<std::size_t> points;
      for (const Path& part : result.parts) points.insert(part.size());
      EXPECT_EQ(points, c.points) << text(c.shape) << text(result);
      EXPECT_EQ(result.geometry, c.shape.geometry);
    }
}

TEST_F(ShapeSimplify, AreasAreEvenOddAndValid) {
  for (const uint32_t seed : dense::seeds(40)) {
    std::mt19937 numbers(seed);
    // The lattice step is 0.00001, far below the tolerance, so the vertices lie practically
    // anywhere between 0 and 100.
    const Shape rings = scribble(numbers, 10'000'000, 1e-5, true);
    if (may_merge(rings)) continue;
    SCOPED_TRACE(text(rings));
    const Words words = simplified(write_shape(rings), kAreas);
    const Shape result = read_shape(words.data());
    EXPECT_GT(shape_area(result), 0);
    for (const Path& samples : scribble(numbers, 1'000'003, 1e-4, false).parts)
      for (const Vertex& at : dense::samples(line({samples}))) {
        // So near an outline a vertex that moved could put the sample on the other side, so it
        // proves nothing.
        if (dense::distance(at, rings) < 2 * kTolerance) continue;
        EXPECT_EQ(dense::depth(at, result) > 0, dense::depth(at, rings) > 0);
      }
    if (is_crowded(result)) continue;
    EXPECT_EQ(verdict_of(words, kAreas), KN_SVALID_OK);
    // Starts as true so that a comparison that writes nothing fails the test. What is compared is
    // the result with itself simplified again: a second run must change nothing.
    bool differ = true;
    KN_Shape_Geometry_Compare(words.data(), simplified(words, kAreas).data(), &differ);
    EXPECT_FALSE(differ);
  }
}

TEST_F(ShapeSimplify, WhatIsMendedOnALatticeIsValid) {
  params.extent = {-1, -1, 101, 101};
  KN_Context_Set_Params(context, &params);
  for (const uint32_t seed : dense::seeds(60)) {
    std::mt19937 numbers(seed);
    // Two seeds in three give steps of 1 to 7 tolerances, where vertices merge or almost do; the
    // rest give a step of 10, where crossings and overlaps matter. Seed 15 gives 10, seed 16 gives
    // 0.001 x (1 + 2) = 0.003.
    const double step = seed % 3 ? kTolerance * (1 + seed % 7) : 10;
    // Every fourth seed draws open lines instead of rings.
    const Shape shape = scribble(numbers, 5, step, seed % 4);
    SCOPED_TRACE(text(shape));
    for (const KN_STYPE kind : {kAreas, kPlanarLines}) {
      const Shape result = simplified(shape, kind);
      // The result is tested for crowding, not the input: a merge may bring vertices near others,
      // and then even a mended shape need not pass.
      if (is_crowded(result)) continue;
      EXPECT_EQ(verdict_of(write_shape(result), kind), KN_SVALID_OK) << kind << text(result);
    }
    EXPECT_GE(shape_area(simplified(shape, kAreas, {}, KN_Shape_ColorMap_Simplify)), 0);
  }
}

TEST_F(ShapeSimplify, LinesKeepTheirLengthAndTheirValues) {
  for (const uint32_t seed : dense::seeds(20)) {
    std::mt19937 numbers(seed);
    Shape shape = scribble(numbers, 1'000'000, 1e-4, seed % 2);
    shape.has_z = shape.has_m = shape.has_ids = true;
    Path sources;
    // The values follow from the position, so a vertex that took those of another place is
    // noticed. At (2, 3) they are z = 3, m = -2 and identifier 2001.
    for (Path& part : shape.parts)
      for (Vertex& at : part)
        sources.push_back(at = {at.x, at.y, at.y, -at.x, 1 + static_cast<int32_t>(at.x * 1000)});
    if (may_merge(shape)) continue;
    SCOPED_TRACE(text(shape));
    const double length = outline_length(shape);
    const bool doubled = seed % 3 == 0;
    const double again = doubled ? outline_length(line({shape.parts[0]})) : 0;
    const Shape single = shape;
    // The first part is added once more in the opposite direction. Plain lines keep both copies
    // and the length grows by that part; planar lines merge them and the length stays.
    if (doubled) shape.parts.push_back(backwards(shape.parts[0]));

    for (const KN_STYPE kind : {kAreas, kLines, kPlanarLines}) {
      // Areas use the shape without the doubled part. Their outline keeps its full length, because
      // crossing any segment changes the depth between odd and even, so each one still borders a
      // face.
      const Shape result = simplified(kind == kAreas ? single : shape, kind,
                                      seed % 4 < 2 ? KN_OPTION_JOIN_PARTS : KN_OPTION_DEFAULT);
      const Path all = vertices(result);
      // Open lines need not enclose anything, so there is no length to expect.
      if (kind == kAreas && shape.geometry == Geometry::polyline) continue;
      // Merging may move vertices, so the permitted difference grows with their number.
      EXPECT_NEAR(outline_length(result), length + (kind == kLines ? again : 0),
                  kTolerance * all.size());
      for (const Vertex& source : sources)
        EXPECT_TRUE(std::ranges::any_of(all, [&](const Vertex& at) {
          const double apart = std::hypot(at.x - source.x, at.y - source.y);
          return apart + std::hypot(at.z - source.z, at.m - source.m) < 1e-6 && at.id == source.id;
        })) << kind;
    }
  }
}

TEST_F(ShapeSimplify, ARankedMeanNeedsNoClass) {
  ASSERT_EQ(KN_Context_Set_Z_AdjustmentMethod(context, KN_ADJUST_RANKED_MEAN), KN_OK);
  // The lines cross at (5, 5) with heights 2 and 6, whose mean is 4. Planar lines are cut there
  // into four pieces, and each piece ends at that height. Plain lines take no mean, so none of
  // their vertices matches.
  Shape cross = line({{{0, 5, 2}, {10, 5, 2}}, {{5, 0, 6}, {5, 10, 6}}});
  cross.has_z = true;
  const auto is_crossing = [](const Vertex& at) { return std::hypot(at.x - 5, at.z - 4) < 1e-6; };
  for (const KN_STYPE kind : {kLines, kPlanarLines})
    EXPECT_EQ(std::ranges::count_if(vertices(simplified(cross, kind)), is_crossing),
              kind == kLines ? 0 : 4);
}

TEST_F(ShapeSimplify, KeepsItsValuesUnderTheMethodsThatAskForASource) {
  Shape shape = polygon({square(0, 0, 10)});
  shape.has_z = shape.has_m = shape.has_ids = true;
  // With the same values at all vertices, the outcome is the same whichever vertex serves as the
  // source.
  for (Vertex& at : shape.parts[0]) at = {at.x, at.y, 1, 2, 3};
  for (const int32_t method : {KN_ADJUST_SOURCE, KN_ADJUST_SPREAD}) {
    ASSERT_EQ(KN_Context_Set_Z_AdjustmentMethod(context, KN_ADJUST_SOURCE), KN_OK);
    ASSERT_EQ(KN_Context_Set_M_AdjustmentMethod(context, method), KN_OK);
    ASSERT_EQ(KN_Context_Set_PID_AdjustmentMethod(context, method), KN_OK);
    for (const KN_STYPE kind : {kAreas, kLines, kPlanarLines})
      for (const Vertex& at : vertices(simplified(shape, kind)))
        EXPECT_TRUE(at.z == 1 && at.m == 2 && at.id == 3) << kind << method;
  }
}

// What stands in front of the values may be unfilled.
TEST_F(ShapeSimplify, KeepsItsValuesWithoutTheirRanges) {
  Shape shape = polygon({square(0, 0, 10)});
  shape.has_z = shape.has_m = true;
  for (Vertex& at : shape.parts[0]) at = {at.x, at.y, 1, 2};
  const Words sound = write_shape(shape);
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(sound.data());
  // Only the ranges in front of the heights and measures become NaN, while the values stay. The
  // results are compared word for word, so a NaN carried into the output would show.
  Words unfilled = sound;
  for (const int64_t range : {layout.z_range, layout.m_range})
    store<KN_Range>(&unfilled[range], {NAN, NAN});
  for (const Simplify simplify : {KN_Shape_Simplify, KN_Shape_ColorMap_Simplify})
    for (const KN_STYPE kind : {kAreas, kLines, kPlanarLines})
      EXPECT_EQ(simplified(unfilled, kind, KN_OPTION_DEFAULT, simplify),
                simplified(sound, kind, KN_OPTION_DEFAULT, simplify))
          << kind;
}

TEST_F(ShapeSimplify, APartOfNoLengthStaysOnlyWithSpreadHeights) {
  // The second part has no length in the plane but two heights, and the third has neither.
  // Spreading saves the second alone; without it both vanish.
  Shape shape = line({{{0, 0, 1}, {9, 0, 1}}, {{5, 5, 1}, {5, 5, 2}}, {{7, 7}, {7, 7}}});
  shape.has_z = true;
  EXPECT_EQ(simplified(shape, kLines).parts.size(), 1u);
  ASSERT_EQ(KN_Context_Set_Z_AdjustmentMethod(context, KN_ADJUST_SPREAD), KN_OK);
  EXPECT_EQ(text(simplified(shape, kLines)), "(0 0 1, 9 0 1)(5 5 1, 5 5 2)");
}

TEST_F(ShapeSimplify, SpreadsDifferentHeightsOnly) {
  ASSERT_EQ(KN_Context_Set_Z_AdjustmentMethod(context, KN_ADJUST_SPREAD), KN_OK);
  Shape shape = polygon({square(0, 0, 10)});
  shape.has_z = true;
  // Equal heights give spreading nothing to separate, so the square keeps its five vertices.
  for (Vertex& at : shape.parts[0]) at.z = 1;
  for (const KN_STYPE kind : {kAreas, kPlanarLines})
    EXPECT_EQ(vertices(simplified(shape, kind)).size(), 5u) << kind;

  // Where two squares meet, each vertex has both heights.
  shape.parts.push_back(square(10, 0, 10));
  for (Vertex& at : shape.parts[1]) at.z = 2;
  std::map<std::pair<double, double>, int> visits;
  // Counts by x and height, leaving y out. The shared edge has two ends at x = 10, and each must
  // appear once with height 1 and once with height 2, so both counts are 2.
  for (const Vertex& at : vertices(simplified(shape, kAreas))) ++visits[{at.x, at.z}];
  for (const double height : {1, 2}) EXPECT_EQ(visits[std::pair(10., height)], 2) << height;
}

TEST_F(ShapeSimplify, ParentageFollowsTheSegments) {
  // Starts with the number of tuples; each tuple holds the first segment, counted from 1, how many
  // follow on, and the parent. So segment 1 has parent 7, and segments 2 to 4 have parent 8.
  const Words shape = write_shape(bow), parentage{2, 1, 1, 7, 2, 3, 8};  // the rising edge is 7
  for (const Simplify simplify : {KN_Shape_Simplify, KN_Shape_ColorMap_Simplify})
    for (const KN_STYPE kind : {kAreas, kLines, kPlanarLines})
      for (const KN_OPTION option : {KN_OPTION_DEFAULT, KN_OPTION_JOIN_PARTS}) {
        int32_t *words, *tuples;
        ASSERT_EQ(simplify(context, shape.data(), parentage.data(), kind, option, kTolerance,
                           &words, &tuples),
                  KN_OK);
        const Path all = vertices(read_shape(take(words).data()));
        ASSERT_NE(tuples, nullptr) << kind;
        int32_t segments = 0;
        for (const int32_t* tuple = tuples + 1; tuple < tuples + 1 + 3 * tuples[0]; tuple += 3)
          for (int32_t i = tuple[0]; i < tuple[0] + tuple[1]; ++i, ++segments) {
            // Segment i runs from vertex i - 1 to vertex i in the list of all vertices, parts put
            // end to end. Both ends lie on x = y for the halves of the rising diagonal alone.
            const bool rises = all.at(i - 1).x == all.at(i - 1).y && all.at(i).x == all.at(i).y;
            EXPECT_EQ(tuple[2], rises ? 7 : 8) << kind;
          }
        // Two edges stay whole in the bow and its two diagonals are halved at the crossing, 2 + 2
        // x 2 = 6. This also catches tuples that leave a segment out or name it twice.
        EXPECT_EQ(segments, 6) << kind;
        KN_Shape_Free(context, nullptr, &tuples);
      }
}

TEST_F(ShapeSimplify, LineTypesBecomePolygonTypes) {
  const struct {
    uint32_t line, polygon;
    bool z, m;
  } cases[] = {{10, 19, true, false},
               {23, 25, false, true},
               {13, 15, true, true},
               {0xa0001232, 0xa0000033, true, false}};
  for (const auto& c : cases) {
    Words shape = write_shape({Geometry::polyline, {square(0, 0, 10)}, c.z, c.m});
    // Replaces the type that was written, so the same points are read under each number.
    // Simplifying as areas must change it to the polygon type with the same values, and
    // simplifying as lines must leave it alone.
    shape[0] = static_cast<int32_t>(c.line);
    shape.push_back(0);  // no curves
    EXPECT_EQ(simplified(shape, kAreas)[0], static_cast<int32_t>(c.polygon));
    EXPECT_EQ(simplified(shape, kLines)[0], shape[0]);
  }
}

TEST_F(ShapeSimplify, AShapeWithoutPartsComesBackWhole) {
  Words empty(19);
  empty[0] = 15;
  // Parentage starts at a known address instead of null, so the test can tell that the call left
  // it untouched.
  int32_t *result, *parentage = empty.data();
  ASSERT_EQ(KN_Shape_Simplify(context, empty.data(), nullptr, kAreas, KN_OPTION_DEFAULT, kTolerance,
                              &result, &parentage),
            KN_OK);
  EXPECT_EQ(parentage, empty.data());
  const Words copy = take(result);
  EXPECT_EQ(copy.size(), 19u);
  EXPECT_TRUE(std::equal(empty.begin(), empty.begin() + 11, copy.begin()));
}

TEST_F(ShapeSimplify, RefusesAndLeavesNothing) {
  const Words sound = write_shape(bow);
  // Works on a copy, so a change made for one refusal does not carry over to the next.
  const auto changed = [&](std::size_t word, int32_t value) {
    Words shape = sound;
    shape.at(word) = value;
    return shape;
  };
  Words curved = changed(0, 51);
  curved.push_back(1);
  const auto status_of = [&](const Words& shape, KN_STYPE kind = kAreas) {
    // Both pointers start at a real address, so finding them null afterwards proves that the
    // refusal cleared them.
    int32_t word, *result = &word, *parentage = &word;
    const KN_Status status = KN_Shape_Simplify(context, shape.data(), nullptr, kind,
                                               KN_OPTION_DEFAULT, tolerance, &result, &parentage);
    EXPECT_TRUE(!result && !parentage);
    return std::pair<int32_t, int32_t>(status.kind, status.code);
  };
  using std::pair;
  EXPECT_EQ(status_of(write_shape({Geometry::point, {{{1, 2}}}})), pair(2, 68));
  EXPECT_EQ(status_of(changed(0, 31)), pair(2, 71));
  EXPECT_EQ(status_of(curved), pair(2, 72));
  EXPECT_EQ(status_of(changed(11, 6)), pair(2, 2));
  EXPECT_EQ(status_of({}), pair(2, 257));
  EXPECT_EQ(status_of(sound, KN_STYPE{3}), pair(2, 53));
  EXPECT_EQ(status_of(sound, KN_STYPE{-1}), pair(2, 53));
  // Setting the upper half of a double to -1 sets all bits of its exponent, which makes it NaN.
  EXPECT_EQ(status_of(changed(17, -1)).first, 3);  // an x that is no number
  tolerance = 3;
  EXPECT_EQ(status_of(sound), pair(3, 198));
  tolerance = std::numeric_limits<double>::infinity();
  EXPECT_EQ(status_of(write_shape(line({{{5, 5}, {5, 5}}}))), pair(3, 198));
  // From here on the context has blank parameters. The infinite tolerance is still in force for
  // the first call and becomes 0 for the second, so the order of these lines decides which refusal
  // is met.
  KN_Context_Set_Params(context, &(params = {}));
  EXPECT_EQ(status_of(sound), pair(3, 235));
  tolerance = 0;
  EXPECT_EQ(status_of(sound), pair(3, 234));

  int32_t* result;
  EXPECT_EQ(KN_Shape_Simplify(nullptr, sound.data(), nullptr, kAreas, {}, 1, &result, nullptr).code,
            43);
  EXPECT_EQ(KN_Shape_Simplify(context, sound.data(), nullptr, kAreas, {}, 1, nullptr, nullptr).code,
            3);
}

TEST_F(ShapeSimplify, TheContextLendsItsToleranceAndItsFrame) {
  params.extent = {-100, -100, 100, 100};
  params.xy_tolerance = 15;
  KN_Context_Set_Params(context, &params);
  // With 0 the context's tolerance of 15 applies. It is larger than the whole bow, which is 10
  // wide, so nothing is left.
  tolerance = 0;
  EXPECT_TRUE(simplified(bow, kAreas).parts.empty());
}

// The engine asks only now and then, so the shape grows until it does.
TEST_F(ShapeSimplify, CanBeInterrupted) {
  // Answers 777 only when called without a graph, so the code checked at the end also shows that
  // simplifying a shape passes none.
  KN_Engine_Register_CB_Interrupt_Call(context, [](void* graph) {
    return KN_Status{KN_KIND_ENGINE, graph ? 1 : 777};
  });
  KN_Status status = KN_OK;
  // The teeth double from 1000 up to 512,000 at most. If no interrupt comes by then, the status is
  // still KN_OK and the check below fails.
  for (int32_t teeth = 1000; status.ok() && teeth < 1'000'000; teeth *= 2) {
    Path saw;
    for (int32_t i = 0; i < teeth; ++i) saw.push_back({i * 0.01, i % 2 * 1.0});
    int32_t* result;
    status = KN_Shape_Simplify(context, write_shape(line({saw})).data(), nullptr, kLines, {},
                               kTolerance, &result, nullptr);
    // Needed after each round, since TearDown counts the shapes still held.
    KN_Shape_Free(context, &result, nullptr);
  }
  EXPECT_EQ(status.code, 777);
  // The interrupted call must have given back its channels, so the first slot is free again.
  EXPECT_EQ(KN_ChannelCache_First_Free_Slot(inside()), 1);
}

TEST_F(ShapeSimplify, ARunningOverlayDoesNotNoticeIt) {
  const SmallMachine machine;
  auto &first = host.add_class("first", KN_CLASS_AREAS),
       &second = host.add_class("second", KN_CLASS_AREAS);
  auto& output = host.add_class("output", KN_CLASS_AREAS);
  // The squares share the part from 20 to 30, so the union has three faces: the common square and
  // what is left of either one.
  first.add(polygon({square(10, 10, 20)}));
  second.add(polygon({square(20, 20, 20)}));
  params.xy_scale = 4000;
  KN_Context_Set_Params(context, &params);
  ASSERT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  KN_Class *a = open_class(first), *b = open_class(second), *c = open_class(output);
  const auto overlay = [&] {
    // Emptied before each run so that the two runs can be compared.
    output.features.clear();
    EXPECT_EQ(KN_Areas_Overlay_With_Areas(nullptr, a, b, c, KN_OPTION_UNION, KN_OPTION_PLANAR,
                                          KN_OPTION_GAPS_KEEP, KN_OPTION_PARTS_SINGLE),
              KN_OK);
    std::vector<Words> shapes;
    for (const auto& [id, feature] : output.features) shapes.push_back(feature.shape);
    return shapes;
  };
  const auto undisturbed = overlay();
  EXPECT_EQ(undisturbed.size(), 3u);

  // Static because the step callback below is a plain function pointer and cannot capture
  // anything. What it holds refers to this test, so it must not be called once the test is over.
  static std::function<void()> meddle;
  meddle = [&] {
    // Runs a complete simplification while the overlay is under way, which must give the usual
    // area of 50.
    EXPECT_NEAR(shape_area(simplified(bow, kAreas)), 50, 1e-6);
    KN_SVALID_STATUS verdict;
    EXPECT_EQ(KN_Shape_Validate(context, write_shape(bow).data(), kAreas, 1, &verdict).code, 31);
  };
  // The comma runs meddle first and then returns KN_OK, so the overlay carries on.
  KN_Engine_Register_CB_Process_Steps_Completed(
      context, [](void*, int32_t, int32_t) { return meddle(), KN_OK; });
  host.before_callback = [](const std::string& callback) {
    if (callback == "Class_Add_Feature" || callback == "Get_Next_Feature") meddle();
    return KN_OK;
  };
  // Compares the shapes word for word and in order, so even a shifted grid step or a different
  // sequence of output would fail.
  EXPECT_EQ(overlay(), undisturbed);
  // Removed before the test ends, so that callbacks made while closing do not call meddle.
  host.before_callback = nullptr;
}

}  // namespace
