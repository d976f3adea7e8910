/*
 * Builds small drawings in a segment store, runs the step that turns selected faces into numbered
 * polygons, and checks rings, side numbers and node counts. A test adds rings with add or loose
 * lines with add_path, lets classify mark the selected sides or sets those flags itself, and then
 * calls structure(), which gives 0 when nothing was thrown as a code. Rings are then read from
 * work.polygons and the numbers on either side of a segment from its arc. The order matters, since
 * the structure step works on the selection flags.
 */
#include "ovproc/structure/structure.h"
#include "tests/support/thrown_code.h"

#include <map>
#include <random>
#include <set>

#include "tests/ovproc/area_fixture.h"

namespace {

using Polygons = std::vector<std::vector<std::vector<OvPoint>>>;  // rings of each

class StructureTest : public AreaRun {
 protected:
  int32_t structure() {
    return thrown_code([&] { ov_structure_run(work, nullptr); });
  }

  // Each ring without the points inside its straight stretches, from its first half on.
  static std::vector<OvPoint> corners(const OvRing& ring) {
    std::vector<OvPoint> points;
    // ov_ring_next leads round the ring and back to its start, which ends the loop. Testing at the
    // end lets the start itself be taken once.
    const OvHalfSegment* half = ring.start;
    do {
      points.push_back(half->at());
      half = ov_ring_next(half);
    } while (half != ring.start);
    std::vector<OvPoint> corners;
    for (std::size_t i = 0; i < points.size(); ++i) {
      // Adding the size before the modulo keeps the unsigned index from wrapping at 0, so the
      // first point has the last one before it.
      const OvPoint &before = points[(i + points.size() - 1) % points.size()],
                    &behind = points[(i + 1) % points.size()];
      // At the tip of a line that is walked out and back, the points before and behind are the
      // same. The three lie on one line, so the orientation test alone would drop the tip.
      const bool turns_back = before == behind;
      // The first point is kept even inside a straight stretch, so that a comparison also checks
      // where the ring starts.
      if (i == 0 || turns_back || ov_orientation(points[i], before, behind))
        corners.push_back(points[i]);
    }
    return corners;
  }

  // Groups neighbouring rings by polygon number: numbers 1, 1, 2 give two polygons with two rings
  // and one. It relies on the rings of a polygon standing together and on no ring having number 0,
  // the initial value of last.
  Polygons polygons() {
    Polygons all;
    int32_t last = 0;
    for (const OvRing& ring : work.polygons.rings) {
      if (ring.polygon != last) all.emplace_back();
      last = ring.polygon;
      all.back().push_back(corners(ring));
    }
    return all;
  }

  // Left and right are as seen going from the first point to the second. Up the square's left
  // edge, from {0, 0} to {0, 1}, the outside is on the left and the inside on the right.
  std::vector<int32_t> sides(const OvPoint& from, const OvPoint& to) {
    const OvArc& arc = *segment(from, to).arc;
    return {arc.left_polygon, arc.right_polygon};
  }
};

using Sides = std::vector<int32_t>;

TEST_F(StructureTest, NumbersBothSides) {
  const struct {
    bool needed, wanted;
    int32_t inside, outside;
    std::size_t around;
  } cases[] = {{true, false, 1, 0, 0}, {false, true, 1, 0, 1}, {false, false, 2, 1, 1}};
  for (const auto& c : cases) {
    start(17, 1);
    params.rings_needed = c.needed;
    params.rings_wanted = c.wanted;
    add(1, 7, Rectangle{0, 0, 2, 2}.ring());
    ASSERT_EQ(classify("{SEL 1}"), 0);
    ASSERT_EQ(structure(), 0);
    EXPECT_EQ(work.polygons.count, 1);
    EXPECT_EQ(work.numbers.nodes, 0);
    EXPECT_EQ(sides({0, 0}, {0, 1}), (Sides{c.outside, c.inside}));
    EXPECT_EQ(sides({0, 0}, {1, 0}), (Sides{c.inside, c.outside}));
    EXPECT_EQ(sides({2, 1}, {2, 2}), (Sides{c.inside, c.outside}));
    EXPECT_EQ(sides({1, 2}, {2, 2}), (Sides{c.outside, c.inside}));
    EXPECT_EQ(work.polygons.outside.size(), c.around);
  }
}

// The outer ring starts where the polygon closes, its holes at their own tops.
TEST_F(StructureTest, FindsTheRingsOfEachPolygon) {
  // Polygons are listed in the order in which their tops are reached from below, so the island
  // that ends at y = 5 comes before the area around it that ends at 9. A ring starts at its
  // highest point, the rightmost of several, and runs with its polygon on the right: clockwise
  // outside, counterclockwise around a hole.
  const struct {
    const char* what;
    std::vector<std::vector<OvPoint>> rings;
    Polygons polygons;
    int32_t nodes;
  } cases[] = {
      {"hole",
       {Rectangle{0, 0, 9, 9}.ring(), Rectangle{3, 3, 5, 5}.ring(true)},
       {{{{9, 9}, {9, 0}, {0, 0}, {0, 9}}, {{5, 5}, {3, 5}, {3, 3}, {5, 3}}}},
       0},
      {"two holes, the upper one first",
       {Rectangle{0, 0, 9, 9}.ring(), Rectangle{2, 2, 3, 3}.ring(true),
        Rectangle{5, 5, 6, 6}.ring(true)},
       {{{{9, 9}, {9, 0}, {0, 0}, {0, 9}},
         {{6, 6}, {5, 6}, {5, 5}, {6, 5}},
         {{3, 3}, {2, 3}, {2, 2}, {3, 2}}}},
       0},
      {"island in a hole",
       {Rectangle{0, 0, 9, 9}.ring(), Rectangle{2, 2, 7, 7}.ring(true),
        Rectangle{4, 4, 5, 5}.ring()},
       {{{{5, 5}, {5, 4}, {4, 4}, {4, 5}}},
        {{{9, 9}, {9, 0}, {0, 0}, {0, 9}}, {{7, 7}, {2, 7}, {2, 2}, {7, 2}}}},
       0},
      {"U",
       {{{0, 0}, {0, 6}, {2, 6}, {2, 2}, {4, 2}, {4, 8}, {6, 8}, {6, 0}, {0, 0}}},
       {{{{6, 8}, {6, 0}, {0, 0}, {0, 6}, {2, 6}, {2, 2}, {4, 2}, {4, 8}}}},
       0},
      {"arch",
       {{{0, 0}, {0, 6}, {6, 6}, {6, 1}, {4, 1}, {4, 3}, {2, 3}, {2, 0}, {0, 0}}},
       {{{{6, 6}, {6, 1}, {4, 1}, {4, 3}, {2, 3}, {2, 0}, {0, 0}, {0, 6}}}},
       0},
      {"corner touch",
       {Rectangle{0, 0, 2, 2}.ring(), Rectangle{2, 2, 4, 4}.ring()},
       {{{{2, 2}, {2, 0}, {0, 0}, {0, 2}}}, {{{4, 4}, {4, 2}, {2, 2}, {2, 4}}}},
       1},
      {"hole that touches the top",
       {Rectangle{0, 0, 4, 4}.ring(), {{2, 4}, {1, 3}, {2, 2}, {3, 3}, {2, 4}}},
       {{{{4, 4}, {4, 0}, {0, 0}, {0, 4}, {2, 4}, {1, 3}, {2, 2}, {3, 3}, {2, 4}}}},
       1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    start(17, 1);
    for (const auto& ring : c.rings) add(1, 7, ring);
    ASSERT_EQ(classify("{SEL 1}"), 0);
    ASSERT_EQ(structure(), 0);
    EXPECT_EQ(polygons(), c.polygons);
    // Plain rings have no nodes. The one node is {2, 2} where the squares touch, and {2, 4} where
    // the hole meets the top edge; there the hole is no ring of its own, and the outer ring passes
    // the point twice.
    EXPECT_EQ(work.numbers.nodes, c.nodes);
  }
}

// A cut through a polygon, from its border to its hole and on to the other side.
TEST_F(StructureTest, RemovesCutsInsideAPolygon) {
  for (const int32_t code : {4, 10}) {
    start(code, 1);
    add(1, 7, Rectangle{0, 0, 9, 9}.ring());
    add(1, 7, Rectangle{3, 3, 5, 5}.ring(true));
    add_path({{0, 4}, {3, 4}}, {});
    add_path({{7, 7}, {8, 8}}, {});
    ASSERT_EQ(classify("{SEL 1}"), 0);
    // The segments with neither side selected are those of the two added paths. Selecting both
    // sides turns them into cuts inside the polygon.
    for_each_segment([](const OvHalfSegment&, OvSegmentRecord& cut) {
      if (!cut.selected_left && !cut.selected_right) cut.selected_left = cut.selected_right = true;
    });
    ASSERT_EQ(structure(), 0);
    const bool removes = code == 4;
    EXPECT_EQ(work.polygons.count, 1);
    EXPECT_EQ(work.polygons.rings.size(), 2u);
    // Both codes give two rings, but not the same two. Code 4 drops the cuts and leaves the hole
    // with four corners. With code 10 the first cut joins the hole to the outer ring, and the
    // second ring is the loose line from {7, 7} to {8, 8}, walked out and back with two corners.
    EXPECT_EQ(polygons()[0][1].size(), removes ? 4u : 2u);
    EXPECT_EQ(segment({0, 4}, {1, 4}).selected_left, !removes);
    EXPECT_EQ(sides({0, 4}, {1, 4}), (Sides{1, 1}));
  }
}

TEST_F(StructureTest, RefusesAFaceThatIsSelectedInParts) {
  add(1, 7, Rectangle{0, 0, 2, 2}.ring());
  ASSERT_EQ(classify("{SEL 1}"), 0);
  // Swapping the flags of one step of the left edge makes the square selected along the rest of
  // its border but not along this step, and the outside the reverse.
  OvSegmentRecord& turned = segment({0, 0}, {0, 1});
  std::swap(turned.selected_left, turned.selected_right);
  EXPECT_EQ(structure(), OV_FACE_SIDES);
}

// Half of an edge lies on the other triangle's, and no vertex tells.
TEST_F(StructureTest, RefusesSegmentsThatLieOnEachOther) {
  whole_edges = true;
  // The edge from {0, 0} to {10, 10} of the second triangle is the lower half of the first one's
  // edge to {20, 20}, which has no vertex at {10, 10}.
  add(1, 7, {{0, 0}, {20, 20}, {20, 0}, {0, 0}});
  add(1, 8, {{20, 0}, {0, 0}, {10, 10}, {20, 0}});
  ASSERT_EQ(classify("{SEL 1}"), 0);
  // This failure arrives as a KN_RunEnd that passes through structure(), so it is caught here.
  // FAIL covers the case that the call returns.
  try {
    structure();
    FAIL();
  } catch (const KN_RunEnd& end) {
    EXPECT_EQ(end.status, OV_STORE_CONTRADICTION);
  }
}

TEST_F(StructureTest, LabelsWhatLiesInsidePolygons) {
  const std::vector<std::vector<OvPoint>> lines = {
      {{0, 0}, {3, 3}}, {{6, 6}, {9, 9}}, {{-3, -3}, {0, 0}}, {{5, 2}, {5, 3}}, {{9, 0}, {12, 0}}};
  const int32_t around[] = {1, 1, 0, 1, 0};
  add(1, 7, Rectangle{0, 0, 9, 9}.ring());
  for (const auto& line : lines) add_path(line, {});
  ASSERT_EQ(classify("{SEL 1}"), 0);
  ASSERT_EQ(structure(), 0);
  // Needs the polygon numbers of the structure step, which it gives to the lines that belong to no
  // border.
  ov_structure_label_unselected(work);
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const OvPoint from = lines[i][0];
    const OvPoint to{from.x + (i != 3), from.y + (i != 4)};
    EXPECT_EQ(sides(from, to), (Sides{around[i], around[i]})) << i;
  }
  EXPECT_EQ(sides({0, 0}, {0, 1}), (Sides{0, 1}));
}

// V - E + F = 1 + C for any drawing, here of random steps on a small grid.
TEST_F(StructureTest, FacesObeyEulersFormula) {
  std::mt19937 random(7);
  // The count at the end needs polygons.outside, which stays empty when rings are needed.
  params.rings_needed = false;
  for (int32_t round = 0; round < 300; ++round) {
    start(10, 1);
    const int32_t size = 2 + round % 12;
    // Repeated draws of an edge fall together in the set, so its size is E.
    std::set<std::pair<OvPoint, OvPoint>, decltype([](const auto& a, const auto& b) {
               return std::tie(a.first.y, a.first.x, a.second.y, a.second.x) <
                      std::tie(b.first.y, b.first.x, b.second.y, b.second.x);
             })>
        edges;
    for (int32_t i = 0; i < size * size; ++i) {
      const OvPoint at{static_cast<int64_t>(random() % size),
                       static_cast<int64_t>(random() % size)};
      // Diagonals lean one way only, so no two edges cross between grid points and the drawing is
      // planar without further cutting.
      const int32_t way = static_cast<int32_t>(random() % 3);  // right, up, or up to the right
      edges.insert({at, {at.x + (way != 1), at.y + (way != 0)}});
    }
    std::map<std::pair<int64_t, int64_t>, int32_t> part;  // connected parts
    for (const auto& [a, b] : edges) {
      add_path({a, b}, {});
      // Labels left in the map never exceed its size, so both numbers are unused. A label given to
      // a new b is replaced in the loop below, which merges the part of b into that of a.
      const int32_t next = static_cast<int32_t>(part.size()) + 1;
      const int32_t one = part.try_emplace({a.x, a.y}, next).first->second;
      const int32_t other = part.try_emplace({b.x, b.y}, next + 1).first->second;
      for (auto& [at, number] : part)
        if (number == other) number = one;
    }
    std::set<int32_t> parts;
    for (const auto& [at, number] : part) parts.insert(number);
    for_each_segment([](const OvHalfSegment&, OvSegmentRecord& segment) {
      segment.selected_left = segment.selected_right = true;
    });

    ASSERT_EQ(structure(), 0);
    // The polygon count leaves out the unbounded face, so it is added here.
    const int32_t faces = work.polygons.count + 1;
    // V - E is unsigned and wraps when there are more edges than points; the cast brings back the
    // negative number, such as 3 - 5 = -2.
    EXPECT_EQ(static_cast<int32_t>(part.size() - edges.size()) + faces,
              1 + static_cast<int32_t>(parts.size()));
    // Each connected part contributes one ring to the face around it, and each polygon has one
    // outer ring of its own.
    EXPECT_EQ(work.polygons.outside.size() + work.polygons.rings.size(),
              parts.size() + work.polygons.count);
  }
}

TEST_F(StructureTest, ReportsNeighboursToTheNestingMap) {
  // Static because the hook captures nothing; cleared because it would keep the counts of an
  // earlier run of this test.
  static std::map<std::vector<int32_t>, int32_t> calls;
  calls.clear();
  params.request.NestingMap = reinterpret_cast<KN_NestingMap*>(&params);
  params.request.NestingLevelHook = [](const OvParamBlock*, int32_t operation, int32_t a, int32_t b,
                                       int32_t*) {
    ++calls[{operation, a, b}];
  };
  add(1, 1, Rectangle{0, 0, 2, 2}.ring());
  add(2, 1, Rectangle{2, 0, 4, 2}.ring());
  ASSERT_EQ(classify("{SEL 1; SEL 2; OR}"), 0);
  for (int32_t y = 0; y < 2; ++y) {
    const OvSegmentRecord& shared = segment({2, y}, {2, y + 1});
    ASSERT_TRUE(shared.selected_left && shared.selected_right);
  }
  ASSERT_EQ(structure(), 0);
  ov_structure_report_polygon_pairs(work);
  // Keys are operation, left and right number, counted per unit step. Square 1 has the outside on
  // its left along two steps of its left edge and two of its top, which makes 4, and on its right
  // along two steps of its bottom. The two shared steps give {1, 1, 2}.
  EXPECT_EQ(calls, (std::map<std::vector<int32_t>, int32_t>{{{1, 0, 1}, 4},
                                                            {{1, 1, 0}, 2},
                                                            {{1, 1, 2}, 2},
                                                            {{1, 0, 2}, 2},
                                                            {{1, 2, 0}, 4},
                                                            {{3, 0, 0}, 1}}));
}

}  // namespace
