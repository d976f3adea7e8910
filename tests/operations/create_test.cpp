/*
 * Creates lines from lines or areas, and areas from lines, labels or other areas, and checks the
 * stored features and the order of events. The mode decides what becomes of the features that were
 * there before, so several tests run once in each mode, and restore() puts back in between what
 * open() has saved. Data that a second run needs must therefore be added before open(). The laws
 * at the end turn a mesh of parcels into lines and back, and divide random overlaps without loss.
 */
#include <gmock/gmock.h>

#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/effort.h"
#include "tests/support/measures.h"

namespace {

constexpr KN_OPTION kReplace = KN_OPTION_MODE_REPLACE, kUpdate = KN_OPTION_MODE_UPDATE;
constexpr KN_OPTION kLines = KN_OPTION_CREATE_LINES, kAreas = KN_OPTION_CREATE_AREAS;
constexpr KN_OPTION kOverlaps = KN_OPTION_CREATE_OVERLAPS, kOneArea = KN_OPTION_CREATE_ONE_AREA;

class CreateTest : public OperationTest {
 protected:
  void open() {
    start();
    areas = open_class(parcels);
    lines = open_class(borders);
    labels = open_class(names);
    kept = {parcels, borders, names};
  }
  // The tie is a tuple of references, so this copies into the host's own classes, last_id
  // included, and the open handles stay in use. The order must be that of kept: all three have the
  // same type, and a swap would compile.
  void restore() { std::tie(parcels, borders, names) = kept; }

  // A and B share the strip from x = 15 to 20, while B and C only touch at x = 25. The classes are
  // opened here too, so a test calls this in place of open().
  void add_overlapping_areas() {
    add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
    add(parcels, "B", Geometry::polygon, {box(15, 10, 25, 20)});
    add(parcels, "C", Geometry::polygon, {box(25, 10, 30, 20)});
    open();
  }

  Class& names = host.add_class("names", KN_CLASS_POINTS);
  Class& borders = host.add_class("borders", KN_CLASS_LINES);
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  std::tuple<Class, Class, Class> kept;
  KN_Class *areas = nullptr, *lines = nullptr, *labels = nullptr;
};

// N crosses L at (15 10), so both are cut there. At (20 10) only L and M meet, and they are joined
// under the row of L. Four lines result: two halves of N, the west of L, and the joined one.
TEST_F(CreateTest, LinesAreCutAtJunctionsAndJoinedElsewhere) {
  add(borders, "L", Geometry::polyline, {{{10, 10}, {20, 10}}});
  add(borders, "M", Geometry::polyline, {{{20, 10}, {30, 10}}});
  add(borders, "N", Geometry::polyline, {{{15, 5}, {15, 15}}});
  open();
  ASSERT_EQ(KN_Lines_Create_From_Lines(nullptr, lines, kLines, kReplace), KN_OK);
  EXPECT_EQ(news(), "?+?+?+?+---");
  EXPECT_THAT(drawings(borders), testing::Contains(testing::EndsWith(" L (15 10, 20 10, 30 10)")));

  restore();
  ASSERT_EQ(KN_Lines_Create_From_Lines(nullptr, lines, kLines, kUpdate), KN_OK);
  // An update keeps the three old lines beside the four new ones. L and N are crossed and need a
  // vertex at (15 10), while M has no junction between its ends.
  EXPECT_EQ(news(), "????**++++");
  EXPECT_EQ(draw(borders.features[1]), "L (10 10, 15 10, 20 10)");
  EXPECT_THAT(drawings(borders), testing::Contains(testing::EndsWith(" L (15 10, 20 10, 30 10)")));
}

TEST_F(CreateTest, AJoinedLineKeepsTheHeightsOfAllItsSources) {
  borders.has_z = true;
  add(borders, "L", Geometry::polyline, {{{10, 10, 1}, {20, 10, 2}}});
  add(borders, "M", Geometry::polyline, {{{20, 10, 3}, {30, 10, 4}}});
  open();
  ASSERT_EQ(KN_Lines_Create_From_Lines(nullptr, lines, kLines, kReplace), KN_OK);
  // The sources disagree at (20 10), where L has 2 and M has 3, and the height of L is kept. The
  // far end has the 4 of M.
  EXPECT_EQ(drawings(borders), Drawings{"3 L (10 10 1, 20 10 2, 30 10 4)"});
}

TEST_F(CreateTest, LinesFromAreasHaveTheRowsOfBothNeighbours) {
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  add(parcels, "B", Geometry::polygon, {box(20, 10, 30, 20)});
  add(borders, "old", Geometry::polyline, {{{50, 50}, {60, 60}}});
  open();
  // The shared side at x = 20 becomes one line, and the rest of either outline another, so both
  // modes create three. Replacing deletes the old line at the end, updating leaves it alone.
  for (const auto& [mode, events] : {std::pair{kReplace, "?+?+?+-"}, {kUpdate, "???+++"}}) {
    restore();
    ASSERT_EQ(KN_Lines_Create_From_Areas(nullptr, areas, lines, kLines, mode), KN_OK);
    EXPECT_EQ(news(), events);
    EXPECT_THAT(drawings(borders), testing::Contains(testing::HasSubstr(" A+B (20 ")));
  }
}

TEST_F(CreateTest, AreasFromLinesReplaceOrJoinTheOldOnes) {
  add(borders, "R", Geometry::polyline, {box(10, 10, 20, 20)});
  add(parcels, "old", Geometry::polygon, {box(15, 10, 25, 20)});
  open();
  ASSERT_EQ(KN_Areas_Create_From_Lines(nullptr, areas, lines, kAreas, kReplace), KN_OK);
  EXPECT_EQ(news(), "?+-");
  EXPECT_EQ(drawings(parcels), Drawings{"2  (10 10, 10 20, 20 20, 20 10)"});

  restore();
  ASSERT_EQ(KN_Areas_Create_From_Lines(nullptr, areas, lines, kAreas, kUpdate), KN_OK);
  // The side of R at x = 20 runs through the old area, which is changed but not cut, and keeps its
  // 10 by 10. The area made from R alone has no rows.
  EXPECT_EQ(news(), "?*+");
  EXPECT_DOUBLE_EQ(area_named(parcels, "old"), 100);
  EXPECT_TRUE(parcels.features[2].rows.empty());
}

TEST_F(CreateTest, LabelsGiveTheirRowsAndKeepTheirPlaces) {
  add(borders, "R", Geometry::polyline, {box(10, 10, 30, 20)});
  add(borders, "X", Geometry::polyline, {{{20, 5}, {20, 25}}});
  add(names, "P", Geometry::point, {{{25, 15}}});
  add(names, "O", Geometry::point, {{{50, 50}}});
  add(names, "Q", Geometry::point, {{{15, 15}}});
  add(names, "S", Geometry::point, {{{12, 18}}});
  open();
  for (const auto& [mode, events] : {std::pair{kReplace, "??++***-"}, {kUpdate, "?\?-++***"}}) {
    restore();
    ASSERT_EQ(KN_Labeled_Areas_Create_From_Lines(nullptr, areas, lines, labels, kAreas, mode),
              KN_OK);
    EXPECT_EQ(news(), events);
    // Q and S both lie in the western half, which gets their rows in the order of their numbers. O
    // lies outside the ring and is deleted in both modes.
    EXPECT_EQ(drawings(parcels),
              (Drawings{"1 Q+S (10 10, 10 20, 20 20, 20 10)", "2 P (20 10, 20 20, 30 20, 30 10)"}));
    EXPECT_EQ(drawings(names), (Drawings{"1 P (25 15)", "3 Q (15 15)", "4 S (12 18)"}));
    // Replacing links P with area 2. Updating leaves the link at 0, though the areas and their
    // rows come out the same.
    EXPECT_EQ(names.features[1].related_id, mode == kReplace ? 2 : 0);
  }
  add(names, "two", Geometry::multipoint, {{{11, 11}, {29, 11}}});
  EXPECT_EQ(KN_Labeled_Areas_Create_From_Lines(nullptr, areas, lines, labels, kAreas, kReplace),
            (KN_Status{2, KN_STATUS_NO_SUCH_FEATURE}));
  EXPECT_EQ(news(), "");
}

// As isochrones do. Four times as many cost about four times as much.
TEST_F(CreateTest, LabeledAreasMayJoinAreasThatLieInsideEachOther) {
  const auto nest = [this](int32_t count) {
    names.features.clear(), borders.features.clear(), parcels.features.clear();
    for (int32_t i = 1; i <= count; ++i) {
      const double r = 40. * i / count;
      const Part ring = box(50 - r, 50 - r, 50 + r, 50 + r);
      add(parcels, "", Geometry::polygon, {ring});
      add(borders, "", Geometry::polyline, {ring});
      // The rings are 40 / count apart, and a label lies a quarter of that inside its own ring,
      // thus outside the next smaller one. With 300 rings the step is about 0.133 and the label
      // about 0.033 from its ring.
      add(names, "", Geometry::point, {{{50 + r - 10. / count, 50}}});
    }
    if (!areas) open();
    const int64_t taken = fine_effort(context, [this] {
      return KN_Labeled_Areas_Create_From_Lines(nullptr, areas, lines, labels, kAreas, kUpdate);
    });
    // The old areas stay, and each label adds one.
    EXPECT_EQ(std::ssize(parcels.features), 2 * count);
    return taken;
  };
  // Effort that grew with the square of the count would be 16 times as much, so a limit of 7 tells
  // the two apart and leaves some room above 4.
  EXPECT_LT(nest(1200), 7 * nest(300));
}

TEST_F(CreateTest, OverlapsBecomeAreasOfTheirOwn) {
  add_overlapping_areas();
  ASSERT_EQ(KN_Areas_Create_From_Areas(nullptr, areas, kOverlaps, kReplace), KN_OK);
  // A and B both lose the shared strip to a new area that has the rows of both. C only touches B
  // and is not written.
  EXPECT_EQ(news(), "**?+");
  EXPECT_EQ(draw(parcels.features[1]), "A (10 10, 10 20, 15 20, 15 10)");
  EXPECT_EQ(draw(parcels.features[4]), "A+B (15 10, 15 20, 20 20, 20 10)");

  restore();
  ASSERT_EQ(KN_Areas_Create_From_Areas(nullptr, areas, kOverlaps, kUpdate), KN_OK);
  EXPECT_EQ(news(), "?**+");
  // In an update A keeps its full 100, so the strip now lies under A, B and the new area.
  EXPECT_DOUBLE_EQ(shape_area(stored_shape(parcels.features[1])), 100);
  EXPECT_EQ(draw(parcels.features[4]), "A+B (15 10, 15 20, 20 20, 20 10)");
}

TEST_F(CreateTest, OneAreaTakesWhatIsCoveredOnce) {
  add_overlapping_areas();
  // The strip from 15 to 20 is covered twice and left out. The rest becomes one area of two parts,
  // in which B and C have grown together, with vertices left at (25 20) and (25 10) where their
  // common side ended.
  ASSERT_EQ(KN_Areas_Create_From_Areas(nullptr, areas, kOneArea, kUpdate), KN_OK);
  EXPECT_EQ(news(), "---?+");
  EXPECT_EQ(
      drawings(parcels),
      Drawings{"4 A+B+C (10 10, 10 20, 15 20, 15 10) (20 10, 20 20, 25 20, 30 20, 30 10, 25 10)"});

  // Nothing is covered once.
  parcels.features[5] = parcels.features[4];
  ASSERT_EQ(KN_Areas_Create_From_Areas(nullptr, areas, kOneArea, kUpdate), KN_OK);
  // Both copies are deleted, and no empty area is created in their place.
  EXPECT_EQ(news(), "--");
}

TEST_F(CreateTest, NoAreaIsDeletedBeforeTheLastRunHasSucceeded) {
  add_overlapping_areas();
  // Static, because a lambda passed as a plain function pointer cannot capture anything.
  static int steps_left;
  KN_Engine_Register_CB_Process_Steps_Completed_Ex(context, [](void*, void*, int32_t, int32_t) {
    return --steps_left < 0 ? KN_Status{2, 999} : KN_OK;
  });
  // Each round lets one more step pass before the callback fails, until a run gets through, so
  // failure is tried at each step in turn. With steps = 2, the third report is the one that fails.
  for (int steps = 0;; ++steps) {
    steps_left = steps;
    const KN_Status status = KN_Areas_Create_From_Areas(nullptr, areas, kOneArea, kReplace);
    if (status.ok()) break;
    ASSERT_EQ(status.code, 999);
    // A failed run may leave this one event and no deletion, so the next round needs no restore(),
    // only a newly opened class.
    ASSERT_EQ(news(), "x");
    areas = open_class(parcels);
  }
}

TEST_F(CreateTest, RefusesInTheOrderOfItsChecks) {
  open();
  constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;
  // Many of these calls have more than one wrong argument, and the code tells which check comes
  // first. A wrong class gives 61 even without valid options, and 179 appears only once the
  // classes fit.
  const std::pair<KN_Status, int32_t> calls[] = {
      {KN_Lines_Create_From_Lines(nullptr, areas, kAny, kAny), 61},
      {KN_Lines_Create_From_Lines(nullptr, lines, kAny, kAny), 179},
      {KN_Lines_Create_From_Lines(nullptr, lines, kAreas, kUpdate), 180},
      {KN_Lines_Create_From_Areas(nullptr, lines, areas, kAny, kAny), 61},
      {KN_Lines_Create_From_Areas(nullptr, lines, lines, kAny, kAny), 46},
      {KN_Lines_Create_From_Areas(nullptr, nullptr, lines, kLines, kUpdate), 58},
      {KN_Areas_Create_From_Lines(nullptr, lines, areas, kAny, kAny), 61},
      {KN_Areas_Create_From_Lines(nullptr, areas, lines, kLines, kUpdate), 180},
      {KN_Labeled_Areas_Create_From_Lines(nullptr, areas, lines, areas, kAny, kAny), 189},
      {KN_Labeled_Areas_Create_From_Lines(nullptr, areas, lines, labels, kAny, kAny), 179}};
  for (const auto& [status, code] : calls) EXPECT_EQ(status, (KN_Status{2, code}));
  EXPECT_EQ(news(), "");

  EXPECT_EQ(KN_Areas_Create_From_Areas(nullptr, lines, kAny, kAny),
            (KN_Status{2, KN_STATUS_NOT_AREAS}));
  EXPECT_EQ(KN_Areas_Create_From_Areas(nullptr, areas, kAny, kAny),
            (KN_Status{2, KN_STATUS_CREATION_KIND}));
  // The kind is checked before the mode, so this call needs a valid kind to get as far as the
  // mode. The class is opened anew because the call before has already been given areas and
  // failed.
  EXPECT_EQ(KN_Areas_Create_From_Areas(nullptr, open_class(parcels), kOneArea, kAny),
            (KN_Status{2, KN_STATUS_CREATION_MODE}));
  EXPECT_EQ(news(), "xxx");
}

// ---- Laws

TEST_F(CreateTest, ParcelsComeBackFromTheirLinesAndLabels) {
  constexpr int kSide = 6;
  std::mt19937 random(7);
  // Neighbouring parcels take their corners from this one array, so their common sides match
  // exactly. A corner is moved by 0 to 3 in quarters, so the first column begins at 13 at the
  // latest and ends at 20 at the earliest, and a label at 16 is sure to lie inside.
  memory_host::Vertex corners[kSide + 1][kSide + 1];
  for (int x = 0; x <= kSide; ++x)
    for (int y = 0; y <= kSide; ++y)
      corners[x][y] = {10.0 * (x + 1) + random() % 13 / 4.0, 10.0 * (y + 1) + random() % 13 / 4.0};
  for (int x = 0; x < kSide; ++x) {
    for (int y = 0; y < kSide; ++y) {
      const std::string name = std::to_string(x) + std::to_string(y);
      add(parcels, name, Geometry::polygon,
          {{corners[x][y], corners[x][y + 1], corners[x + 1][y + 1], corners[x + 1][y],
            corners[x][y]}});
      add(names, name, Geometry::point, {{{10.0 * x + 16, 10.0 * y + 16}}});
    }
  }
  open();
  // Numbers are left out, since parcels created anew get other ones. Without rows, only the shapes
  // are compared.
  const auto mesh = [&](bool with_rows) {
    std::multiset<std::string> drawn;
    for (const auto& [id, parcel] : parcels.features)
      drawn.insert(draw(with_rows ? parcel : Feature{parcel.shape, {}}));
    return drawn;
  };
  const auto named = mesh(true), plain = mesh(false);
  ASSERT_EQ(KN_Lines_Create_From_Areas(nullptr, areas, lines, kLines, kReplace), KN_OK);
  // Each label has the name of its parcel, so the parcels built from bare lines must get their old
  // rows back.
  ASSERT_EQ(KN_Labeled_Areas_Create_From_Lines(nullptr, areas, lines, labels, kAreas, kReplace),
            KN_OK);
  EXPECT_EQ(mesh(true), named);

  // About a third of the parcels go. The lines close the gaps even at the rim of the mesh, where
  // no neighbour does. Areas filled in have no rows, so the comparison is with the plain shapes.
  std::erase_if(parcels.features, [&](const auto&) { return random() % 3 == 0; });
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(mesh(false), plain);
  // Discards the events so far, so that the last check sees the second completion alone, which
  // must find no gap left.
  news();
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, areas, lines), KN_OK);
  EXPECT_EQ(news(), "");
}

TEST(CreateLaws, ReplacedOverlapsCoverEachPlaceOnceWithTheRowsOfAll) {
  for (const uint32_t seed : dense::seeds(100)) {
    const dense::Graph data = dense::Random(seed).graph({KN_CLASS_AREAS}, 4);
    dense::Session session(data);
    ASSERT_EQ(KN_Areas_Create_From_Areas(nullptr, session.open(0), kOverlaps, kReplace), KN_OK)
        << seed << data;
    const Class& pieces = *session.classes[0];
    for (int id = 0; const dense::Shape& whole : data.layers[0].shapes) {
      // A piece with the rows of several areas counts towards each of them, so the sum for one
      // name must give back the whole area, overlaps included.
      ASSERT_NEAR(area_named(pieces, 'A' + std::to_string(++id)), shape_area(whole),
                  4 * data.tolerance * outline_length(whole))
          << seed << data;
    }
    // No sampled point of a piece may lie inside another. Each piece is compared with itself too,
    // so the samples must lie on its outline. A piece that covered another exactly would pass
    // here, but would make the sums above too large.
    for (const auto& [id, piece] : pieces.features) {
      for (const auto& [other_id, other] : pieces.features) {
        for (const dense::Vertex& at : dense::samples(stored_shape(piece)))
          ASSERT_LT(dense::depth(at, stored_shape(other)), 1e-9) << seed << data;
      }
    }
  }
}

}  // namespace
