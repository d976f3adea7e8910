/*
 * Runs whole overlays on small hand-made layers and compares the point results and their reference
 * records with expected ones. A test adds its layers in the order in which the expression selects
 * them, calls overlay() with an operation code, and reads back the output by suffix. The layers
 * stay in the request between runs, so a test can try several codes on them, and has to reset the
 * layer count to start over.
 */
#include <sstream>

#include "host/service_hooks.h"
#include "tests/ovproc/height_fixture.h"

namespace {

using Texts = std::vector<std::string>;
using Features = std::vector<std::vector<Path>>;

class PointOutput : public HeightTest {
 protected:
  // Each point with its heights and its sources: "500,500 z1 z2 from 1/1 2/1".
  Texts points() {
    // The two files are matched by position: the first word of a source record is the number of
    // its point, counted from 1. Word 7 of a point record is the count of its items. Ten header
    // words and four for the place come first, then three for each item, the source followed by a
    // two-word height, so heights begin at words 15, 18 and so on. Only the lower word is read,
    // which is enough for small positive heights.
    Texts texts;
    const std::vector<Words> found = records(".pnt"), sources = records(".nrf");
    const std::vector<Feature> places = features(".pnt");
    for (std::size_t i = 0; i < found.size(); ++i) {
      std::ostringstream out;
      out << places[i][0][0].x << ',' << places[i][0][0].y;
      for (int32_t k = 0; k < found[i][7]; ++k) out << " z" << found[i][15 + 3 * k];
      out << " from";
      for (const Words& source : sources)
        if (source[0] == static_cast<int32_t>(i) + 1) out << ' ' << source[1] << '/' << source[2];
      texts.push_back(out.str());
    }
    return texts;
  }
};

// Points of one feature make a multipoint, of which only the kept ones are numbered.
TEST_F(PointOutput, PointsOfLayersStayTogether) {
  // Feature 1 loses its point at (5000, 500) and keeps three, feature 2 lies outside and gets no
  // number, and feature 3 becomes multipoint 2. Its point at (1000, 1000) is a corner of both
  // squares and is therefore listed with each of them.
  add_layer(OvKind::point, {{{{500, 500}, {600, 500}, {5000, 500}, {1200, 500}}},
                            {{{5000, 600}}},
                            {{{1500, 500}, {1000, 1000}}}});
  add_layer(OvKind::area, {{square(0, 0, 1000)}, {square(1000, 0, 1000)}});
  ASSERT_EQ(overlay(0, "{SEL 1; SEL 2; AND}"), 0);
  EXPECT_EQ(records(".pnt").size(), 5u);
  EXPECT_EQ(records(".nrf"),
            (std::vector<Words>{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}, {2, 1, 3}, {2, 1, 3}}));
  EXPECT_EQ(
      records(".prf"),
      (std::vector<Words>{
          {1, 1, 2, 1}, {1, 2, 2, 1}, {1, 3, 2, 2}, {2, 1, 2, 2}, {2, 2, 2, 1}, {2, 2, 2, 2}}));
}

// Relate runs ask which points lie inside an area; one on its corner does not.
TEST_F(PointOutput, RelatesPointsInsideAreas) {
  add_layer(OvKind::point, {{{{1000, 1000}}}, {{{500, 500}}}});
  add_layer(OvKind::area, {{square(0, 0, 1000)}});
  // No points are written here, so the 2 that opens the record is the number of the input feature
  // itself.
  ASSERT_EQ(overlay(9, "{SEL 1; SEL 2; OR}"), 0);
  EXPECT_EQ(records(".prf"), (std::vector<Words>{{2, 1, 2, 1}}));
  EXPECT_TRUE(records(".pnt").empty());
}

// A label on a border or outside all polygons names none.
TEST_F(PointOutput, LabelsNameTheirPolygon) {
  add_layer(OvKind::line, {{square(0, 0, 1000)}, {square(1000, 0, 1000)}});
  // The labels lie in the second square, on the shared border, in the first square and outside.
  // All four are written as points, but only the first and third have a record, which ends in
  // polygon 2 and polygon 1.
  add_layer(OvKind::point, {{{{1500, 500}}}, {{{1000, 500}}}, {{{500, 500}}}, {{{3000, 500}}}});
  ASSERT_EQ(overlay(45, "{SEL 1; IDL 2;}"), 0);
  EXPECT_EQ(records(".pnt").size(), 4u);
  EXPECT_EQ(records(".xprf"), (std::vector<Words>{{1, 1, 1, 2}, {3, 1, 1, 1}}));
}

// The first feature visits one place twice, at two heights.
TEST_F(PointOutput, PointsFromVertices) {
  const auto add_points = [&] {
    // Without this, the layers of the case before would stay in front of the new ones, and SEL 1
    // and SEL 2 would pick those.
    request.LayerCount = 0;
    add_layer_with_z(OvKind::point, {{.vertices = {{500, 500}, {800, 800}, {500, 500}},
                                      .items = {{1, 1}, {1, 2}, {1, 3}}},
                                     {.vertices = {{5000, 5000}}}});
  };
  const Features area = {{square(0, 0, 1000)}}, line = {{{{0, 0}, {500, 500}, {1000, 0}}}},
                 point = {{{{500, 500}}}, {{{6000, 6000}}}};
  // The codes come in pairs over the same layers: 38, 41 and 43 put both heights of (500, 500)
  // into one point, while 39, 40 and 42 write a point for each height. Code 42 also keeps the
  // points of the two layers apart. The places at 5000 and 6000 have no partner, so AND drops
  // them.
  const struct {
    int32_t code;
    OvKind kind;
    Features others;
    Texts expected;
  } cases[] = {
      {38, OvKind::area, area, {"500,500 z1 z3 from 1/1 2/1", "800,800 z2 from 1/1 2/1"}},
      {39,
       OvKind::area,
       area,
       {"500,500 z1 from 1/1 2/1", "500,500 z3 from 1/1 2/1", "800,800 z2 from 1/1 2/1"}},
      {40, OvKind::line, line, {"500,500 z1 from 1/1 2/1", "500,500 z3 from 1/1 2/1"}},
      {41, OvKind::line, line, {"500,500 z1 z3 from 1/1 2/1"}},
      {42,
       OvKind::point,
       point,
       {"500,500 z1 from 1/1", "500,500 z3 from 1/1", "500,500 from 2/1"}},
      {43, OvKind::point, point, {"500,500 z1 z3 from 1/1 2/1"}},
  };
  for (const auto& c : cases) {
    add_points();
    add_layer(c.kind, c.others);
    EXPECT_EQ(overlay(c.code, "{SEL 1; SEL 2; AND}"), 0) << c.code;
    EXPECT_EQ(points(), c.expected) << c.code;
  }
  add_points();
  EXPECT_EQ(overlay(5, "{SEL 1}"), 0);
  EXPECT_EQ(points(), (Texts{"500,500 z1 from 1/1", "500,500 z3 from 1/1", "800,800 z2 from 1/1",
                             "5000,5000 from 1/2"}));
}

TEST_F(PointOutput, APointOnASharpTipIsInside) {
  // The point coincides with the corner of a triangle 100 wide and 800 high. Unlike the relate run
  // above, both codes count a corner as part of the area.
  add_layer(OvKind::point, {{{{400, 0}}}});
  add_layer(OvKind::area, {{{{400, 0}, {350, 800}, {450, 800}, {400, 0}}}});
  for (const OvOpCode code : {OV_OP_POINTS_AREAS, OV_OP_POINTS_AREAS_NONPLANAR}) {
    EXPECT_EQ(overlay(code, "{SEL 1; SEL 2; AND}"), 0);
    EXPECT_EQ(points(), Texts{"400,0 from 1/1 2/1"}) << code;
  }
}

TEST_F(PointOutput, CrossingsOfLines) {
  // Neither line has a vertex at (500, 500), so the point exists only because the overlay cuts
  // them there.
  add_layer(OvKind::line, {{{{0, 0}, {1000, 1000}}}});
  add_layer(OvKind::line, {{{{0, 1000}, {1000, 0}}}});
  EXPECT_EQ(overlay(36, "{SEL 1; SEL 2; AND}"), 0);
  EXPECT_EQ(points(), Texts{"500,500 from 1/1 2/1"});
  EXPECT_EQ(overlay(37, "{SEL 1; SEL 2; AND}"), 0);  // each has its own vertex there
  EXPECT_EQ(points(), (Texts{"500,500 from 1/1", "500,500 from 2/1"}));
}

// Old errors are left outside an area of interest, new ones come from inside.
TEST_F(PointOutput, PairsOfLayers) {
  // Each of the two point layers has one point inside the square and one outside. From layer 1 the
  // outer one is kept, from layer 2 the inner one.
  add_layer(OvKind::point, {{{{500, 500}}}, {{{5000, 5000}}}});
  add_layer(OvKind::point, {{{{6000, 6000}}}, {{{600, 600}}}});
  add_layer(OvKind::area, {{square(0, 0, 1000)}});
  // Both hooks are set before the first run, because that run has to save the work area which the
  // second one loads.
  request.LoadWorkAreaHook = KN_Service_Load_WorkArea_Defaults;
  request.SaveWorkAreaHook = KN_Service_Save_WorkArea;
  EXPECT_EQ(overlay(5, "{SEL 1}"), 0);  // the next run continues on its grid
  EXPECT_EQ(overlay(25, "{SEL 1; SEL 2; OR; SEL 3; OR}"), 0);
  EXPECT_EQ(points(), (Texts{"5000,5000 from 1/2", "600,600 from 2/2"}));
}

}  // namespace
