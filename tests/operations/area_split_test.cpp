/*
 * Splits polygons with lines, or fills the gaps that lines close, and compares the events and the
 * stored features with what the geometry demands. A test fills the classes of the host, calls
 * open() to start the engine and get the handles, runs an operation on the handles and then looks
 * at the events and at the features. The fixture holds references into the host, so a test can put
 * back a saved copy of a class and run again on the same handles. The laws at the end take random
 * graphs, where sums of areas, counts and distances are checked instead of drawings.
 */
#include <gmock/gmock.h>

#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"

namespace {

using memory_host::second_id_of;

// Runs north along x = 15, so its left side is the west, and halves a box from 10 to 20. Its
// height of 100 differs from the 4 of the areas, which shows where a cut vertex got its height.
const Part kAcross = {{15, 5, 100}, {15, 25, 100}};

class AreaSplitTest : public OperationTest {
 protected:
  // The handles are null until this has run, so a test that makes its data in a loop can tell
  // whether it still has to open them.
  void open() {
    start();
    areas = open_class(parcels);
    lines = open_class(cuts);
    labels = open_class(names);
    output = open_class(pieces);
  }

  // The host belongs to the base class, so it exists when these references are bound, and the four
  // classes are added before open() starts the engine. An assignment such as parcels = whole
  // writes into the host's own class and does not bind the reference anew.
  Class& cuts = host.add_class("cuts", KN_CLASS_LINES);
  Class& parcels = host.add_class("parcels", KN_CLASS_POLYGONS);
  Class& names = host.add_class("names", KN_CLASS_POINTS);
  Class& pieces = host.add_class("pieces", KN_CLASS_LINES);
  KN_Class *areas = nullptr, *lines = nullptr, *labels = nullptr, *output = nullptr;
};

// The line meets the outline at (15 10) and (15 20). The plain split gives both vertices the
// line's 100, the completing one gives them 4 from the outline.
TEST_F(AreaSplitTest, CutVerticesTakeTheHeightOfTheLineUnlessGapsAreCompleted) {
  parcels.has_z = cuts.has_z = true;
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20, 4)});
  add(cuts, "X", Geometry::polyline, {kAcross});
  // The copy includes last_id, so the new piece gets the number 2 in the second run as well.
  const Class whole = parcels;
  open();
  ASSERT_EQ(KN_Areas_Split_With_Lines(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(news(), "?*+");
  EXPECT_EQ(drawings(parcels), (Drawings{"1 A (10 10 4, 10 20 4, 15 20 100, 15 10 100)",
                                         "2 A (15 10 100, 15 20 100, 20 20 4, 20 10 4)"}));
  // The new piece comes with the second id of area 1, from which it was cut.
  EXPECT_EQ(parcels.features[2].given_second_id, second_id_of(1));

  parcels = whole;
  ASSERT_EQ(KN_Areas_Split_And_Auto_Complete(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(news(), "?*+");
  EXPECT_EQ(drawings(parcels), (Drawings{"1 A (10 10 4, 10 20 4, 15 20 4, 15 10 4)",
                                         "2 A (15 10 4, 15 20 4, 20 20 4, 20 10 4)"}));
}

// The corners of S lie on the plane z = x + y, so halfway along its sides the outline has 35 at
// (15 20) and 25 at (15 10). At (15 15) the plane would give 30, but the vertex keeps the line's
// 500. L is flat at 4, and there even the inner vertex (15 35) takes 4.
TEST_F(AreaSplitTest, InsideASlantingAreaTheLineHasTheOnlyHeights) {
  parcels.has_z = cuts.has_z = true;
  add(parcels, "S", Geometry::polygon,
      {{{10, 10, 20}, {10, 20, 30}, {20, 20, 40}, {20, 10, 30}, {10, 10, 20}}});
  add(parcels, "L", Geometry::polygon, {box(10, 30, 20, 40, 4)});
  add(cuts, "X", Geometry::polyline, {{{15, 5, 500}, {15, 15, 500}, {15, 35, 500}, {15, 45, 500}}});
  open();
  ASSERT_EQ(KN_Areas_Split_And_Auto_Complete(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(drawings(parcels), (Drawings{"1 S (10 10 20, 10 20 30, 15 20 35, 15 15 500, 15 10 25)",
                                         "2 L (10 30 4, 10 40 4, 15 40 4, 15 35 4, 15 30 4)",
                                         "3 S (15 10 25, 15 15 500, 15 20 35, 20 20 40, 20 10 30)",
                                         "4 L (15 30 4, 15 35 4, 15 40 4, 20 40 4, 20 30 4)"}));
}

// Between the two places where a line cuts its outline, the area runs nowhere along it. Its height
// there is better than none.
TEST_F(AreaSplitTest, WhereLinesCrossInsideAnAreaItsHeightCountsOnlyIfTheyHaveNone) {
  parcels.has_z = true;
  // The area rises from 10 at x = 24 to 30 at x = 32, which is 2.5 for each unit. Both lines pass
  // through (29.6 10.4), where the slope gives 10 + 5.6 * 2.5 = 24.
  add(parcels, "S", Geometry::polygon,
      {{{24, 4, 10}, {24, 16, 10}, {32, 16, 30}, {32, 4, 30}, {24, 4, 10}}});
  const Class whole = parcels;
  open();
  for (const bool lines_have_z : {true, false}) {
    parcels = whole;
    cuts.features.clear();
    cuts.has_z = lines_have_z;
    add(cuts, "X", Geometry::polyline,
        {{{14, 2, 500}, {40, 16, 500}}, {{38, 8, 500}, {24, 12, 500}}});
    ASSERT_EQ(KN_Areas_Split_And_Auto_Complete(nullptr, areas, lines), KN_OK);
    // The lines cut the area into four pieces that meet at the crossing, so each drawing must
    // contain it.
    EXPECT_THAT(drawings(parcels),
                testing::Each(testing::HasSubstr(lines_have_z ? "29.6 10.4 500" : "29.6 10.4 24")));
  }
}

// The line cuts A at y = 15, makes a detour by y = 60 and crosses B on its way back. The second
// round adds vertices to the top of the detour only, so both rounds must give the same pieces.
TEST_F(AreaSplitTest, WhatALongLineDoesFarAwayChangesNothing) {
  parcels.has_z = cuts.has_z = true;
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20, 4)});
  add(parcels, "B", Geometry::polygon, {box(30, 10, 40, 20, 4)});
  const Class whole = parcels;
  open();
  Part line = {{5, 15, 7}, {25, 15, 7}, {25, 60, 7}, {45, 60, 7}, {45, 15, 7}, {25, 12, 7}};
  std::vector<Drawings> split;
  for (const int32_t more : {0, 1000}) {
    // Each vertex goes in at the same place, in front of the one inserted before it. Counting down
    // therefore makes x rise along the line, from 25.02 to 45, while y alternates between 60 and
    // 61.
    for (int32_t i = more; i > 0; --i)
      line.insert(line.begin() + 3, {25 + i * 0.02, 60. + i % 2, 7});
    parcels = whole;
    cuts.features.clear();
    add(cuts, "X", Geometry::polyline, {line});
    ASSERT_EQ(KN_Areas_Split_With_Lines(nullptr, areas, lines), KN_OK);
    split.push_back(drawings(parcels));
  }
  // Two pieces each of A and B. Without this check, two runs that split nothing would pass as
  // equal.
  EXPECT_EQ(split[0].size(), 4U);
  EXPECT_EQ(split[0], split[1]);
}

// The second ring lies apart from the first, so it is an outer ring and no hole, whichever way it
// runs. The line halves the first ring only. The second goes whole with the eastern half, and the
// two keep the number 1.
TEST_F(AreaSplitTest, GroupsThePiecesOfSeveralOuterRings) {
  for (const Part& second : {box(30, 10, 40, 20), reversed(box(30, 10, 40, 20))}) {
    parcels.features.clear();
    // The numbers start at 1 again, as the expected drawings are the same in both rounds.
    parcels.last_id = 0;
    cuts.features.clear();
    add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20), second});
    add(cuts, "X", Geometry::polyline, {kAcross});
    if (!areas) open();
    ASSERT_EQ(KN_Areas_Split_With_Lines(nullptr, areas, lines), KN_OK);
    EXPECT_EQ(drawings(parcels),
              (Drawings{"1 A (15 10, 15 20, 20 20, 20 10) (30 10, 30 20, 40 20, 40 10)",
                        "2 A (10 10, 10 20, 15 20, 15 10)"}));
  }
}

// The areas are 0.0003, 0 and 0.004 wide and stand at least 45 to the east of the line. Without
// any event, none of them has been written back or deleted.
TEST_F(AreaSplitTest, SpecksFarFromAllLinesStayAsTheyAre) {
  add(parcels, "speck", Geometry::polygon, {box(60, 60, 60.0003, 60.0003)});
  add(parcels, "dot", Geometry::polygon, {box(70, 70, 70, 70)});
  add(parcels, "small", Geometry::polygon, {box(80, 80, 80.004, 80.004)});
  add(cuts, "X", Geometry::polyline, {kAcross});
  open();
  ASSERT_EQ(KN_Areas_Split_With_Lines(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(news(), "");
}

// A comes third, after an area without rows and one without parts, and the line that cuts it comes
// after an empty one. One change and one new piece are expected, and the two halves of 50 still
// add up to 100 under the name A.
TEST_F(AreaSplitTest, AnAreaWithoutRowsOrPartsTakesNothingFromTheOthers) {
  parcels.add({Geometry::polygon, {box(60, 60, 70, 70)}});
  parcels.add({Geometry::polygon, {}});
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  cuts.add({Geometry::polyline, {}});
  add(cuts, "X", Geometry::polyline, {kAcross});
  open();
  ASSERT_EQ(KN_Areas_Split_With_Lines(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(news(), "?*+");
  EXPECT_DOUBLE_EQ(area_named(parcels, "A"), 100);
}

// Completing without any lines succeeds, while the splitting operations refuse it. The line across
// A closes no gap either, since both its ends hang free outside, and completing alone does not
// split A.
TEST_F(AreaSplitTest, CompletesOnlyWhereLinesCloseAGap) {
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  open();
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, areas, lines), KN_OK);
  add(cuts, "X", Geometry::polyline, {kAcross});
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(news(), "");

  cuts.features.clear();
  // The line starts and ends inside A and leaves it through the east side at (20 12) and (20 18).
  // The stretches within A bound nothing and are dropped. The rest closes a gap of 10 by 6 against
  // that side.
  add(cuts, "U", Geometry::polyline, {{{18, 12}, {30, 12}, {30, 18}, {18, 18}}});
  const Class whole = parcels;
  for (const auto complete : {KN_Areas_Auto_Complete, KN_Areas_Split_And_Auto_Complete}) {
    parcels = whole;
    ASSERT_EQ(complete(nullptr, areas, lines), KN_OK);
    EXPECT_EQ(news(), "?+*");
    // A gets the two junctions as vertices but keeps its extent. The new area has no rows, so no
    // name stands between its number and its ring.
    EXPECT_EQ(drawings(parcels), (Drawings{"1 A (10 10, 10 20, 20 20, 20 18, 20 12, 20 10)",
                                           "2  (20 12, 20 18, 30 18, 30 12)"}));
  }
}

// The line links the edge of the hole in F with the island, so the same ground lies on both of its
// sides and it divides nothing. One area fills the gap, with the island as its hole, and the ends
// of the line remain as vertices at (10 30) and (20 30).
TEST_F(AreaSplitTest, ALineToAnIslandDoesNotCutTheAreaAroundIt) {
  add(parcels, "F", Geometry::polygon, {box(0, 0, 60, 60), reversed(box(10, 10, 50, 50))});
  add(parcels, "I", Geometry::polygon, {box(20, 20, 40, 40)});
  add(cuts, "X", Geometry::polyline, {{{10, 30}, {20, 30}}});
  open();
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(drawings(parcels)[2],
            "3  (10 10, 10 30, 10 50, 50 50, 50 10) (20 20, 40 20, 40 40, 20 40, 20 30)");
}

// Only what no area covers is a gap, and an area keeps its outline whatever lies over it.
TEST_F(AreaSplitTest, CompletesAroundAreasThatLieOverEachOther) {
  // A and B share the strip from x = 15 to 20, and C lies within A. The line leaves the top of A
  // at x = 12 and comes down at x = 18, on the shared strip.
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  add(parcels, "B", Geometry::polygon, {box(15, 10, 30, 20)});
  add(parcels, "C", Geometry::polygon, {box(11, 11, 13, 13)});
  add(cuts, "X", Geometry::polyline, {{{12, 20}, {12, 25}, {18, 25}, {18, 20}}});
  open();
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, areas, lines), KN_OK);
  // A and B get vertices where their outlines meet and where the line ends, but neither gives up
  // the strip. The lower side of the gap has a vertex at (15 20), the corner of B.
  EXPECT_EQ(
      drawings(parcels),
      (Drawings{"1 A (10 10, 10 20, 12 20, 15 20, 18 20, 20 20, 20 10, 15 10)",
                "2 B (15 10, 15 20, 18 20, 20 20, 30 20, 30 10, 20 10)",
                "3 C (11 11, 11 13, 13 13, 13 11)", "4  (12 20, 12 25, 18 25, 18 20, 15 20)"}));
}

// All around the court lie other areas than the one that covers it, and a line runs along one.
TEST_F(AreaSplitTest, GroundInsideAnAreaIsNoGapWhateverSurroundsIt) {
  // The wings leave a court from 30 to 40 in both directions, which A alone covers. The line runs
  // along its west side.
  add(parcels, "A", Geometry::polygon, {box(10, 10, 60, 60)});
  for (const Part& wing :
       {box(20, 20, 50, 30), box(20, 40, 50, 50), box(20, 25, 30, 45), box(40, 25, 50, 45)})
    add(parcels, "W", Geometry::polygon, {wing});
  add(cuts, "X", Geometry::polyline, {{{30, 32}, {30, 38}}});
  open();
  for (const auto complete : {KN_Areas_Auto_Complete, KN_Areas_Split_And_Auto_Complete}) {
    ASSERT_EQ(complete(nullptr, areas, lines), KN_OK);
    // Still A and its four wings. The second operation starts from what the first has left, since
    // nothing is put back.
    EXPECT_EQ(parcels.features.size(), 5u);
  }
}

// The holes share the side at x = 30. The line halves the western one at y = 25 and merely touches
// the eastern one, which stays open. So there are two new areas, and A is changed once.
TEST_F(AreaSplitTest, HolesBesideEachOtherAreGapsOfTheirOwn) {
  add(parcels, "A", Geometry::polygon,
      {box(10, 10, 60, 60), reversed(box(20, 20, 30, 30)), reversed(box(30, 20, 40, 30))});
  add(cuts, "X", Geometry::polyline, {{{20, 25}, {30, 25}}});
  open();
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, areas, lines), KN_OK);
  ASSERT_EQ(news(), "?+?+*");
  EXPECT_EQ(draw(parcels.features[2]), " (20 20, 20 25, 30 25, 30 20)");
  EXPECT_EQ(draw(parcels.features[3]), " (20 25, 20 30, 30 30, 30 25)");
}

TEST_F(AreaSplitTest, KeepsOneSideOnly) {
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  add(parcels, "G", Geometry::polygon, {box(60, 60, 70, 70)});
  add(cuts, "X", Geometry::polyline, {kAcross});
  const Class whole = parcels;
  open();
  // The line runs north, so left means the piece west of x = 15. The piece that stays keeps the
  // number 1, and nothing new is created. G, which the line does not touch, is deleted whichever
  // side is kept.
  for (const auto& [side, left] :
       {std::pair{KN_OPTION_SIDE_LEFT, "1 A (10 10, 10 20, 15 20, 15 10)"},
        {KN_OPTION_SIDE_RIGHT, "1 A (15 10, 15 20, 20 20, 20 10)"}}) {
    parcels = whole;
    ASSERT_EQ(KN_Polygons_Split_With_Lines_OneSided(nullptr, areas, lines, side), KN_OK);
    EXPECT_EQ(news(), "*-");
    EXPECT_EQ(drawings(parcels), Drawings{left});
  }
}

// A is 1 and G is 2, so the piece cut from A becomes 3. It has the row of A followed by that of
// the label within it, and the label refers to 3. The label at (40 40) lies in no polygon and is
// deleted.
TEST_F(AreaSplitTest, LabelsFollowTheirPieces) {
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  add(parcels, "G", Geometry::polygon, {box(60, 60, 70, 70)});
  add(cuts, "X", Geometry::polyline, {kAcross});
  add(names, "w", Geometry::point, {{{12, 15}}});
  add(names, "e", Geometry::point, {{{18, 15}}});
  add(names, "g", Geometry::point, {{{65, 65}}});
  add(names, "lost", Geometry::point, {{{40, 40}}});
  open();
  const auto split = [&] {
    return KN_Labeled_Polygons_Split_With_Lines(nullptr, areas, lines, labels, output,
                                                KN_OPTION_DEFAULT);
  };
  ASSERT_EQ(split(), KN_OK);
  EXPECT_EQ(news(), "?*+*-?+");
  EXPECT_EQ(draw(parcels.features[3]), "A+e (15 10, 15 20, 20 20, 20 10)");
  EXPECT_EQ(drawings(names), (Drawings{"1 w (12 15)", "2 e (18 15)", "3 g (65 65)"}));
  EXPECT_EQ(names.features[2].related_id, 3);

  // This label has one point in either piece of A. It makes the whole call fail, and no feature is
  // changed.
  add(names, "two", Geometry::multipoint, {{{11, 11}, {19, 11}}});
  EXPECT_EQ(split(), (KN_Status{2, KN_STATUS_NO_SUCH_FEATURE}));
  EXPECT_EQ(news(), "");
}

TEST_F(AreaSplitTest, RefusesClassesOfOtherTypesAndNoLines) {
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  open();
  constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kLeft = KN_OPTION_SIDE_LEFT;
  // The class cuts is empty here, so a call whose classes and options pass ends with 127. The
  // codes also show the order of the checks: the one-sided split answers 37 to a wrong class, then
  // 215 if no side is given, and 127 only after that.
  const std::pair<KN_Status, int32_t> calls[] = {
      {KN_Areas_Split_With_Lines(nullptr, lines, areas), 177},
      {KN_Areas_Split_With_Lines(nullptr, areas, areas), 38},
      {KN_Areas_Split_With_Lines(nullptr, areas, lines), 127},
      {KN_Areas_Split_And_Auto_Complete(nullptr, areas, lines), 127},
      {KN_Areas_Split_And_Auto_Complete(nullptr, areas, nullptr), 58},
      {KN_Areas_Auto_Complete(nullptr, lines, areas), 37},
      {KN_Areas_Auto_Complete(nullptr, areas, areas), 38},
      {KN_Polygons_Split_With_Lines_OneSided(nullptr, lines, lines, kAny), 37},
      {KN_Polygons_Split_With_Lines_OneSided(nullptr, areas, lines, kAny), 215},
      {KN_Polygons_Split_With_Lines_OneSided(nullptr, areas, lines, kLeft), 127},
      {KN_Labeled_Polygons_Split_With_Lines(nullptr, areas, areas, lines, output, kAny), 38},
      {KN_Labeled_Polygons_Split_With_Lines(nullptr, areas, lines, lines, output, kAny), 63},
      {KN_Labeled_Polygons_Split_With_Lines(nullptr, areas, lines, labels, output, kAny), 127}};
  for (const auto& [status, code] : calls) EXPECT_EQ(status, (KN_Status{2, code}));
  EXPECT_EQ(news(), "");
}

TEST_F(AreaSplitTest, SplitsParcelsAsThePolygonSplitDoes) {
  for (int i = 0; i < 16; ++i) {
    const double x = 10 + i % 4 * 10, y = 10 + i / 4 * 10;
    add(parcels, std::to_string(i), Geometry::polygon, {box(x, y, x + 10, y + 10)});
  }
  // The fixed seed gives the same lines in each run. They start at 9.5, just below the grid, and
  // end on its upper edge at 50, with whole numbers from 10 to 50 for x.
  std::mt19937 random(1);
  const auto inner = [&] { return 10.0 + random() % 41; };
  for (int i = 0; i < 3; ++i)
    add(cuts, "X", Geometry::polyline, {{{inner(), 9.5}, {inner(), inner()}, {inner(), 50}}});
  const Class whole = parcels;
  open();
  const auto sizes = [&] {
    // Pieces are compared by name and by area in tenths, so their numbers and order do not matter.
    // Being a multiset, it counts two pieces of the same name and size twice.
    std::multiset<std::pair<std::string, long>> found;
    for (const auto& [id, piece] : parcels.features)
      found.emplace(value_in<std::string>(piece.rows.at(0), "name"),
                    std::lround(10 * shape_area(stored_shape(piece))));
    return found;
  };
  ASSERT_EQ(KN_Areas_Split_With_Lines(nullptr, areas, lines), KN_OK);
  const auto one_by_one = sizes();
  parcels = whole;
  ASSERT_EQ(KN_Polygons_Split_With_Lines(nullptr, areas, lines, output, KN_OPTION_DEFAULT), KN_OK);
  EXPECT_EQ(one_by_one, sizes());
  // The 16 parcels must have become at least 25 pieces, or the comparison would say little.
  EXPECT_GT(one_by_one.size(), 24u);
}

// ---- Laws

TEST(AreaSplitLaws, SplittingLosesNothing) {
  for (const uint32_t seed : dense::seeds(40)) {
    for (const auto split : {KN_Areas_Split_With_Lines, KN_Areas_Split_And_Auto_Complete}) {
      const dense::Graph data = dense::Random(seed).graph({KN_CLASS_AREAS, KN_CLASS_LINES});
      // Without lines both operations return an error, not KN_OK.
      if (data.layers[1].shapes.empty()) continue;
      dense::Session session(data);
      ASSERT_EQ(split(nullptr, session.open(0), session.open(1)), KN_OK) << seed << data;
      const Class& pieces = *session.classes[0];
      for (int id = 0; const dense::Shape& whole : data.layers[0].shapes) {
        const std::string name = 'A' + std::to_string(++id);
        // The pieces of an area are added up by its name. An outline that shifts a little changes
        // the area by about the shift times its length, and four tolerances of shift are allowed.
        ASSERT_NEAR(area_named(pieces, name), shape_area(whole),
                    4 * data.tolerance * outline_length(whole))
            << seed << name << data;
        // Where the graph is not roomy, the number of an area may be missing afterwards. In a
        // roomy one at() throws if it is.
        if (!data.roomy && !pieces.features.contains(id)) continue;
        ASSERT_EQ(session.sources(pieces.features.at(id)), std::vector{&whole}) << seed << data;
      }
      if (!data.roomy) continue;
      // A second split with the same lines must find nothing to cut. Comparing last_id as well
      // reveals a piece that was created and deleted again, which the count alone would miss.
      const auto count = std::pair(pieces.features.size(), pieces.last_id);
      ASSERT_EQ(split(nullptr, session.open(0), session.open(1)), KN_OK) << seed << data;
      ASSERT_EQ(std::pair(pieces.features.size(), pieces.last_id), count) << seed << data;
    }
  }
}

TEST(AreaSplitLaws, EveryLabelThatStaysLiesInAPolygon) {
  for (const uint32_t seed : dense::seeds(100)) {
    dense::Graph data =
        dense::Random(seed).graph({KN_CLASS_POLYGONS, KN_CLASS_LINES, KN_CLASS_POINTS});
    if (data.layers[1].shapes.empty()) continue;
    // A label with more points than one would make the call fail.
    for (dense::Shape& label : data.layers[2].shapes) label.parts[0].resize(1);
    data.layers.push_back({KN_CLASS_LINES});
    dense::Session session(data);
    ASSERT_EQ(
        KN_Labeled_Polygons_Split_With_Lines(nullptr, session.open(0), session.open(1),
                                             session.open(2), session.open(3), KN_OPTION_DEFAULT),
        KN_OK)
        << seed << data;
    for (const auto& [id, label] : session.classes[2]->features) {
      // Labels are numbered from 1 in the order of their shapes, and deleting one does not
      // renumber the others, so id - 1 still finds the place where a label began.
      const dense::Vertex at = stored_shape(label).parts[0][0];
      ASSERT_LT(dense::distance(at, data.layers[2].shapes[id - 1]), 10 * data.tolerance)
          << seed << data;
      // Zero stands for no polygon. Any other number must be that of a stored polygon, since at()
      // throws otherwise, and the label may lie outside it by less than the tolerance.
      if (!label.related_id) continue;
      const Feature& polygon = session.classes[0]->features.at(label.related_id);
      ASSERT_GT(dense::depth(at, stored_shape(polygon)), -data.tolerance) << seed << data;
    }
  }
}

}  // namespace
