/*
 * Checks how polygons of a host class are cut, replaced or dissolved by a new area or by lines. A
 * test fills the host's classes, calls start(), and then opens the classes that it hands to the
 * operation, as cls, lines and output are null until then. The outcome is read back from the host:
 * drawings() shows features with their ids, news() what the host was asked to do. Ids, ranks and
 * what is left behind after a refusal count as much as the shapes.
 */
#include "tests/operations/operation_fixture.h"

namespace {

// The class that is changed is not the first of its graph.
class SplitTest : public OperationTest {
 protected:
  Class& add_parcels(bool has_z = false) {
    parcels = &host.add_class("parcels", KN_CLASS_POLYGONS, has_z);
    // The first polygon added later gets id 7, so ids in the expected drawings tell old polygons
    // from new ones.
    parcels->last_id = 6;
    return *parcels;
  }

  KN_Status create(const Part& ring, KN_OPTION type = KN_OPTION_UNION) {
    std::vector<int32_t> shape =
        memory_host::write_shape({Geometry::polygon, {ring}, parcels->has_z});
    KN_Feature area;
    area.shape = shape.data();
    return KN_Polygons_Create_From_Area(cls, &area, type);
  }

  Class* parcels = nullptr;
  KN_Class* cls = nullptr;
};

TEST_F(SplitTest, CutsPolygonsAlongANewArea) {
  host.add_class("others", KN_CLASS_AREAS);
  add(add_parcels(), "P", Geometry::polygon, {box(0, 0, 4, 2)});
  add(*parcels, "far", Geometry::polygon, {box(50, 50, 51, 51)});
  start();
  cls = open_class(*parcels);
  EXPECT_EQ(create(box(2, 0, 6, 2)), KN_OK);
  // Polygon 7 keeps what lies outside the new area, x from 0 to 2. The overlap becomes 9 with the
  // attributes of P, and the rest of the area, x from 4 to 6, becomes 10 with none.
  EXPECT_EQ(drawings(*parcels),
            (Drawings{"7 P (0 0, 0 2, 2 2, 2 0)", "8 far (50 50, 50 51, 51 51, 51 50)",
                      "9 P (2 0, 2 2, 4 2, 4 0)", "10  (4 0, 4 2, 6 2, 6 0)"}));
  EXPECT_EQ(news(), "??*++");

  // An update dissolves the pieces that it covers, and carries the attributes of both.
  EXPECT_EQ(create(box(2, 0, 6, 2), KN_OPTION_UPDATE), KN_OK);
  EXPECT_EQ(drawings(*parcels),
            (Drawings{"7 P (0 0, 0 2, 2 2, 2 0)", "8 far (50 50, 50 51, 51 51, 51 50)",
                      "11 P+ (2 0, 2 2, 4 2, 6 2, 6 0, 4 0)"}));
}

TEST_F(SplitTest, ReplacesAPolygonByAnEqualArea) {
  for (const bool has_z : {false, true}) {
    SCOPED_TRACE(has_z);
    if (has_z) {
      EXPECT_EQ(KN_Context_Close(context), KN_OK);
      parcels->name.name[0] = 'o';  // the old class
    }
    add(add_parcels(has_z), "P", Geometry::polygon, {box(0, 0, 4, 2, 5)});
    start();
    cls = open_class(*parcels);
    EXPECT_EQ(create(box(0, 0, 4, 2, 5)), KN_OK);
    // The outline is the same, yet polygon 7 is not kept: 8 is added first, then 7 is removed.
    EXPECT_EQ(drawings(*parcels),
              Drawings{has_z ? "8 P (0 0 5, 0 2 5, 4 2 5, 4 0 5)" : "8 P (0 0, 0 2, 4 2, 4 0)"});
    EXPECT_EQ(news().substr(0, 3), "?+-");
  }
}

TEST_F(SplitTest, RefusesWhatItCannotCreateFrom) {
  add(add_parcels(), "P", Geometry::polygon, {box(0, 0, 4, 2)});
  start();
  cls = open_class(*parcels);
  EXPECT_EQ(create(box(2, 0, 6, 2), KN_OPTION_DEFAULT), (KN_Status{2, KN_STATUS_CREATION_OPTION}));
  EXPECT_EQ(KN_Polygons_Create_From_Area(cls, nullptr, KN_OPTION_UNION),
            (KN_Status{2, KN_STATUS_NO_SHAPE}));
  // With both arguments null the status is about the class, so the class is looked at before the
  // shape.
  EXPECT_EQ(KN_Polygons_Create_From_Area(nullptr, nullptr, KN_OPTION_UNION),
            (KN_Status{2, KN_STATUS_NULL_CLASS}));
  KN_Feature point;
  std::vector<int32_t> shape = memory_host::write_shape({Geometry::point, {{{1, 1}}}});
  point.shape = shape.data();
  EXPECT_EQ(KN_Polygons_Create_From_Area(cls, &point, KN_OPTION_UNION),
            (KN_Status{2, KN_STATUS_SHAPE_TYPE}));
  graph->params.xy_tolerance = -1;
  EXPECT_EQ(create(box(2, 0, 6, 2)), (KN_Status{2, KN_STATUS_SEARCH_MARGIN}));
  // The refusals above come before the host is asked for a change, and leave no additional class
  // in the context.
  EXPECT_EQ(news(), "");
  EXPECT_EQ(inside().classes.size(), 1);
}

class LineSplitTest : public SplitTest {
 protected:
  void open() {
    start();
    cls = open_class(*parcels);
    lines = open_class(*cuts);
    output = open_class(*pieces);
  }
  KN_Status split() {
    return KN_Polygons_Split_With_Lines(nullptr, cls, lines, output, KN_OPTION_DEFAULT);
  }

  // Members are set up before a test body calls add_parcels(), so the cuts are class 0 of the
  // graph, the pieces class 1 and the parcels class 2.
  Class* cuts = &host.add_class("cuts", KN_CLASS_LINES);
  Class* pieces = &host.add_class("pieces", KN_CLASS_LINES);
  KN_Class *lines = nullptr, *output = nullptr;
};

TEST_F(LineSplitTest, CutsPolygonsAndKeepsTheLines) {
  add(add_parcels(), "P", Geometry::polygon, {box(0, 0, 4, 2)});
  add(*cuts, "L", Geometry::polyline, {{{1, -1}, {1, 3}}});
  open();
  EXPECT_EQ(split(), KN_OK);
  EXPECT_EQ(drawings(*parcels), (Drawings{"7 P (0 0, 0 2, 1 2, 1 0)", "8 P (1 0, 1 2, 4 2, 4 0)"}));
  EXPECT_EQ(drawings(*pieces), Drawings{"1 L (1 0, 1 2)"});

  // Loose ends of lines cut nothing; they come on request.
  pieces->features.clear();
  EXPECT_EQ(KN_Polygons_Split_With_Lines(nullptr, cls, lines, output, KN_OPTION{25}), KN_OK);
  EXPECT_EQ(drawings(*parcels).size(), 2u);
  EXPECT_EQ(drawings(*pieces), (Drawings{"2 L (1 -1, 1 0)", "3 L (1 2, 1 3)"}));
}

TEST_F(LineSplitTest, PutsTheRanksBack) {
  add(add_parcels(), "P", Geometry::polygon, {box(0, 0, 4, 2)});
  parcels->name.rank = 5;
  cuts->name.rank = 7;
  open();
  // The first round finds no lines and fails; the second succeeds with the line added at the end
  // of the first. Ranks 5 and 7 must be in place after either.
  for (KN_Status expected : {KN_Status{2, KN_STATUS_NO_SPLITTING_LINES}, KN_OK}) {
    EXPECT_EQ(split(), expected);
    EXPECT_EQ(graph->classes[2]->rank, 5u);
    EXPECT_EQ(graph->classes[0]->rank, 7u);
    if (!expected.ok()) {
      EXPECT_EQ(news(), "");
    }
    add(*cuts, "L", Geometry::polyline, {{{1, -1}, {1, 3}}});
  }
}

}  // namespace
