// Lines with lines, and points with areas, lines and points.

#include <cmath>
#include <set>

#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"

namespace {

using memory_host::Shape;
using memory_host::Vertex;

// Runs overlay calls against classes that a host keeps in memory and compares the rows that come
// out with expected drawings. The fixture's helpers open the classes, make one call and then empty
// the two output classes, so a further call in the same test starts with clean outputs while its
// inputs stay. The tests at the end work on random data without the fixture. They check the
// results against a plain test of all pairs, against sums of lengths that must agree, or against
// crossings found by signed areas.
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;
constexpr KN_OPTION kMulti = KN_OPTION_PARTS_MULTI, kSingle = KN_OPTION_PARTS_SINGLE;
constexpr KN_OPTION kPlanar = KN_OPTION_PLANAR, kNonPlanar = KN_OPTION_NON_PLANAR;
constexpr KN_OPTION kUnion = KN_OPTION_UNION, kIntersection = KN_OPTION_INTERSECTION,
                    kClip = KN_OPTION_CLIP, kIdentity = KN_OPTION_IDENTITY,
                    kErase = KN_OPTION_ERASE;

using PointOverlay = decltype(&KN_Points_Overlay_With_Areas);

// Empties the class.
Drawings take(Class& cls) {
  // The exchanged map is a temporary that the loop keeps alive to its end, while the class already
  // holds an empty one.
  Drawings drawn;
  for (const auto& [id, feature] : std::exchange(cls.features, {})) drawn.push_back(draw(feature));
  return drawn;
}

// Takes a copy, so a caller can go on appending to its own list and sort again later, as the saw
// test does.
Drawings sorted(Drawings drawn) {
  std::ranges::sort(drawn);
  return drawn;
}

// Holds five input classes and two output classes. The rails are arcs and the towns are nodes, so
// the overlays also meet these types where lines and points would do. Tests that need Z or M set
// the flags of the classes before start().
class ElementOverlayTest : public OperationTest {
 protected:
  void with_z() {
    for (Class* cls : {&wells, &roads, &rails, &lines, &points}) cls->has_z = true;
  }

  // First the lines that an overlay adds, then the points.
  Drawings results(KN_Status status) {
    // A failed status does not end the helper. The outputs are emptied all the same, so one
    // failure does not spill rows into the next comparison.
    EXPECT_EQ(status, KN_OK);
    Drawings drawn = take(lines);
    // The dot tells a point from a line in the expected lists. The lines come first here even for
    // an overlay that takes its point class before its line class.
    for (const std::string& point : take(points)) drawn.push_back('.' + point);
    return drawn;
  }
  Drawings roads_with_rails(KN_OPTION type, KN_OPTION planarity, KN_OPTION parts = kSingle) {
    return results(KN_Lines_Overlay_With_Lines(nullptr, open_class(roads), open_class(rails),
                                               open_class(lines), open_class(points), type,
                                               planarity, parts));
  }
  // Takes the overlays of points that share one signature. They are given no line class, so what
  // comes back from them is dotted.
  Drawings wells_with(PointOverlay overlay, Class& cls, KN_OPTION type, KN_OPTION planarity,
                      KN_OPTION parts = kSingle) {
    return results(overlay(nullptr, open_class(wells), open_class(cls), open_class(points), type,
                           planarity, parts));
  }
  Drawings wells_with_paths(KN_OPTION planarity, KN_OPTION parts = kSingle) {
    // The point class comes before the line class here, the other way round than in the overlay of
    // lines with lines. Both are line or point classes of the same C type, so a swap would
    // compile.
    return results(KN_Points_Overlay_With_3DPathLines(nullptr, open_class(wells), open_class(roads),
                                                      open_class(points), open_class(lines),
                                                      kIntersection, planarity, parts));
  }

  Class& wells = host.add_class("wells", KN_CLASS_POINTS);
  Class& towns = host.add_class("towns", KN_CLASS_NODES);
  Class& roads = host.add_class("roads", KN_CLASS_LINES);
  Class& rails = host.add_class("rails", KN_CLASS_ARCS);
  Class& fields = host.add_class("fields", KN_CLASS_AREAS);
  Class& lines = host.add_class("lines", KN_CLASS_LINES);
  Class& points = host.add_class("points", KN_CLASS_POINTS);
};

// Road a runs from x = 10 to 50 at y = 10. Rail b crosses it at (20, 10), and rail c covers it
// from 40 to 50 in the opposite direction. That gives one crossing and one shared stretch to
// follow through the options.
TEST_F(ElementOverlayTest, LinesWithLines) {
  add(roads, "a", Geometry::polyline, {{{10, 10}, {50, 10}}});
  add(rails, "b", Geometry::polyline, {{{20, 5}, {20, 15}}});
  add(rails, "c", Geometry::polyline, {{{60, 10}, {40, 10}}});
  start();
  // Planar results merge what coincides: the shared stretch is one line with both names, and the
  // crossing is one point.
  EXPECT_EQ(roads_with_rails(kIntersection, kPlanar),
            (Drawings{"a+c (40 10, 50 10)", ".a+b (20 10)"}));
  // What is left of a keeps a vertex at (20, 10), where b crosses it, though b takes nothing away
  // from it.
  EXPECT_EQ(roads_with_rails(kErase, kPlanar), Drawings{"a (10 10, 20 10, 40 10)"});
  // Without planarity each source gives its own row. The stretch of c therefore runs from 50 to
  // 40, in the direction of c, and the crossing gives two points at the same place.
  EXPECT_EQ(roads_with_rails(kIntersection, kNonPlanar),
            (Drawings{"a (40 10, 50 10)", "c (50 10, 40 10)", ".b (20 10)", ".a (20 10)"}));
  // Clipping keeps the names and pieces of the first input, so the rows of b and c from the result
  // above are gone.
  EXPECT_EQ(roads_with_rails(kClip, kNonPlanar), (Drawings{"a (40 10, 50 10)", ".a (20 10)"}));
  EXPECT_EQ(roads_with_rails(kClip, kNonPlanar, kMulti),
            (Drawings{"a (40 10, 50 10)", ".a (20 10)"}));

  // Either output may be null, but not both, as the test of wrong arguments shows. Type and
  // planarity are left at their defaults, which act here as a planar union.
  const auto call = [&](Class* to_lines, Class* to_points, KN_OPTION parts) {
    return results(KN_Lines_Overlay_With_Lines(
        nullptr, open_class(roads), open_class(rails), to_lines ? open_class(*to_lines) : nullptr,
        to_points ? open_class(*to_points) : nullptr, kAny, kAny, parts));
  };
  // The six lines are two pieces of a, two of b, one of c and the shared one. With the default for
  // parts, the next check finds four rows, as pieces with the same sources become parts of one
  // line.
  EXPECT_EQ(call(&lines, nullptr, kSingle).size(), 6u);
  EXPECT_EQ(call(&lines, nullptr, kAny),
            (Drawings{"a (10 10, 20 10) (20 10, 40 10)", "b (20 10, 20 15) (20 5, 20 10)",
                      "c (60 10, 50 10)", "a+c (40 10, 50 10)"}));
  EXPECT_EQ(call(nullptr, &points, kAny), Drawings{".a+b (20 10)"});
}

TEST_F(ElementOverlayTest, PointsWithAreasAndPoints) {
  // Wells p and q share a place inside A, s lies on the edge at x = 20 that A and B have in
  // common, and t lies outside both areas.
  for (const auto& [name, at] :
       {std::pair{"p", Vertex{10, 10}}, {"q", {10, 10}}, {"s", {20, 10}}, {"t", {70, 70}}})
    add(wells, name, Geometry::point, {{at}});
  add(fields, "A", Geometry::polygon, {box(5, 5, 20, 20)});
  add(fields, "B", Geometry::polygon, {box(20, 5, 40, 40)});
  add(towns, "T", Geometry::multipoint, {{{70, 70}, {80, 80}, {90, 90}}});
  start();
  const PointOverlay areas = KN_Points_Overlay_With_Areas, others = KN_Points_Overlay_With_Points;
  EXPECT_EQ(wells_with(areas, fields, kIntersection, kPlanar),
            (Drawings{".p+q+A (10 10)", ".s+A+B (20 10)"}));
  // Planarity decides whether p and q merge. It does not split s, which stays one row naming both
  // areas.
  EXPECT_EQ(wells_with(areas, fields, kIntersection, kNonPlanar),
            (Drawings{".p+A (10 10)", ".q+A (10 10)", ".s+A+B (20 10)"}));
  EXPECT_EQ(wells_with(areas, fields, kErase, kPlanar), Drawings{".t (70 70)"});
  // Two points of T meet no well and stay together as one multipoint row. The third, at (70, 70),
  // leaves T and joins t.
  EXPECT_EQ(wells_with(others, towns, kUnion, kPlanar, kMulti),
            (Drawings{".s (20 10)", ".T (90 90, 80 80)", ".p+q (10 10)", ".t+T (70 70)"}));
  // The match at (70, 70) gives a row for each of the two inputs here, and not one row with both
  // names.
  EXPECT_EQ(wells_with(others, towns, kIntersection, kNonPlanar),
            (Drawings{".t (70 70)", ".T (70 70)"}));
}

// The first segment of a falls from (14, 14) to (10, 12), so it passes x = 12 at y = 13, exactly
// through p, and c ends there too. Road b comes close without touching: at y = 13 its two segments
// are at x = 12.5 and 11.75. The result must be one row that names a and c.
TEST_F(ElementOverlayTest, ALineThatEndsOnAnotherAtAPointHasOneRow) {
  add(wells, "p", Geometry::point, {{{12, 13}}});
  add(roads, "a", Geometry::polyline, {{{14, 14}, {10, 12}, {10, 13}}});
  add(roads, "b", Geometry::polyline, {{{13, 14}, {11, 10}, {12, 14}}});
  add(roads, "c", Geometry::polyline, {{{15, 15}, {14, 12}, {12, 13}}});
  start();
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
    EXPECT_EQ(wells_with(KN_Points_Overlay_With_Lines, roads, kIntersection, planarity),
              Drawings{".p+a+c (12 13)"});
}

// The well is at height 9 and the road at height 1. The planar result takes the mean, (9 + 1) / 2
// = 5, while the other keeps the 9 of the well. Whether parts are grouped makes no difference.
TEST_F(ElementOverlayTest, OnlyPlanarPointsMergeTheirHeightWithTheLine) {
  with_z();
  add(wells, "p", Geometry::point, {{{30, 10, 9}}});
  add(roads, "a", Geometry::polyline, {{{10, 10, 1}, {50, 10, 1}}});
  start();
  for (const KN_OPTION parts : {kSingle, kMulti}) {
    EXPECT_EQ(wells_with(KN_Points_Overlay_With_Lines, roads, kIntersection, kPlanar, parts),
              Drawings{".p+a (30 10 5)"});
    EXPECT_EQ(wells_with(KN_Points_Overlay_With_Lines, roads, kIntersection, kNonPlanar, parts),
              Drawings{".p+a (30 10 9)"});
  }
}

// Road a climbs from 1 to 4 at (20, 10). The well stands within that climb at height 2, and the
// rail passes the same place above it at height 7.
TEST_F(ElementOverlayTest, UprightStretchesComeOutUnderZMethod8) {
  with_z();
  add(wells, "p", Geometry::point, {{{20, 10, 2}}});
  add(roads, "a", Geometry::polyline, {{{10, 10, 1}, {20, 10, 1}, {20, 10, 4}, {50, 10, 4}}});
  add(rails, "b", Geometry::polyline, {{{20, 5, 7}, {20, 15, 7}}});
  start();
  KN_ContextSettings& settings = inside().settings;
  // Reads the settings anew at each call, so the checks below see what an overlay has changed in
  // the context itself and left there.
  const auto methods = [&] {
    return std::array{settings.z_method, settings.m_method, settings.point_id_method};
  };
  EXPECT_EQ(wells_with_paths(kNonPlanar), Drawings{".p+a (20 10 2)"});

  // The same call now gives the climb as a line from 1 to 4, and still gives the well as a point
  // at its own height.
  settings.z_method = settings.m_method = settings.point_id_method = 8;
  for (const KN_OPTION parts : {kSingle, kMulti})
    EXPECT_EQ(wells_with_paths(kNonPlanar, parts),
              (Drawings{"p+a (20 10 1, 20 10 4)", ".p+a (20 10 2)"}));
  EXPECT_EQ(roads_with_rails(kIntersection, kNonPlanar),
            (Drawings{"a (20 10 1, 20 10 4)", ".b (20 10 7)"}));
  // With no class for lines, the climb is left out and is not turned into a point of a. The point
  // of b stays as it was.
  EXPECT_EQ(
      results(KN_Lines_Overlay_With_Lines(nullptr, open_class(roads), open_class(rails), nullptr,
                                          open_class(points), kIntersection, kNonPlanar, kSingle)),
      Drawings{".b (20 10 7)"});

  // Only a host that asks for planar results by name gives the method up.
  EXPECT_EQ(wells_with_paths(kAny).size(), 1u);
  // The default planarity leaves the three methods alone, and so does the overlay of points with
  // lines even when planar is named. The rows are of no interest here, but the helpers still empty
  // the outputs.
  roads_with_rails(kAny, kAny);
  wells_with(KN_Points_Overlay_With_Lines, roads, kAny, kPlanar);
  EXPECT_EQ(methods(), (std::array{8, 8, 8}));
  // Points with paths change just the Z method, to 9. It is put back to 8 before lines with lines
  // run, so that the last check shows that call changing all three by itself.
  wells_with_paths(kPlanar);
  EXPECT_EQ(methods(), (std::array{9, 8, 8}));
  settings.z_method = 8;
  roads_with_rails(kAny, kPlanar);
  EXPECT_EQ(methods(), (std::array{9, 9, 9}));
}

// The road has two vertices at (20, 10) that differ in M, 2 and 3, but no Z. Without heights there
// is no climb to give as a line, so one point must come out.
TEST_F(ElementOverlayTest, ACrossingWithoutHeightsStaysAPointUnderZMethod8) {
  roads.has_m = true;
  // The shape is built in full because it needs the flags after its parts, which say that it has M
  // but no Z.
  roads.add({Geometry::polyline,
             {{{10, 10, 0, 1}, {20, 10, 0, 2}, {20, 10, 0, 3}, {50, 10, 0, 4}}},
             false,
             true},
            {{{"name", "a"}}});
  add(rails, "b", Geometry::polyline, {{{20, 5}, {20, 15}}});
  add(wells, "p", Geometry::point, {{{20, 10}}});
  start();
  inside().settings.z_method = 8;
  EXPECT_EQ(roads_with_rails(kClip, kNonPlanar), Drawings{".a (20 10)"});
  EXPECT_EQ(wells_with_paths(kNonPlanar), Drawings{".p+a (20 10)"});
}

TEST_F(ElementOverlayTest, LinesKeepTheirParentageAndPointsHaveNone) {
  // The parentage is set on the source before any class is opened, through the id that add()
  // returns.
  roads.features[add(roads, "a", Geometry::polyline, {{{50, 10}, {30, 10}, {10, 10}}})]
      .parentage = {1, 1, 1, 77};
  add(rails, "b", Geometry::polyline, {{{40, 5}, {40, 15}}});
  start();
  // These calls bypass results(), so the rows stay in their classes and can be looked at as
  // features. The first call also fills the point class, and the second adds to it.
  ASSERT_EQ(
      KN_Lines_Overlay_With_Lines(nullptr, open_class(roads), open_class(rails), open_class(lines),
                                  open_class(points), kIdentity, kNonPlanar, kMulti),
      KN_OK);
  ASSERT_EQ(KN_Lines_Overlay_With_Lines(nullptr, open_class(roads), open_class(rails), nullptr,
                                        open_class(points), kIntersection, kPlanar, kSingle),
            KN_OK);
  // The first line comes from the first call. The point with the highest id comes from the last
  // rows added, those of the planar intersection.
  const Feature &line = lines.features.begin()->second, &point = points.features.rbegin()->second;
  EXPECT_EQ(draw(line), "a (50 10, 40 10, 30 10, 10 10)");
  EXPECT_EQ(line.parentage, (std::vector{2, 1, 1, 77, 2, 1, 77}));
  EXPECT_TRUE(point.parentage.empty());
  EXPECT_EQ(line.given_second_id + point.given_second_id, 0);
}

// Only outlines that a point lies near take part in the run, also when others of their area do not.
TEST_F(ElementOverlayTest, PointsInHolesAreOutsideWhicheverOutlinesHavePointsNear) {
  start();
  // Area a has a hole from 30 to 50, and b is an island in that hole. So p lies in a, q lies in
  // the hole but not in b and must give no row, and r touches b alone.
  add(fields, "a", Geometry::polygon,
      {box(10, 10, 70, 70), {{30, 30}, {50, 30}, {50, 50}, {30, 50}, {30, 30}}});
  add(fields, "b", Geometry::polygon, {box(40, 40, 45, 45)});
  add(wells, "p", Geometry::point, {{{20, 20}}});
  add(wells, "q", Geometry::point, {{{35, 35}}});
  add(wells, "r", Geometry::point, {{{40, 40}}});  // a corner of b
  // The extra well changes which outlines have a point near: none more at (80, 80), the outer ring
  // of a at (10, 40), the hole at (30, 40). The rows of p and r must not change. A point on the
  // edge of the hole still counts as on a.
  for (const auto& [near, result] : {std::pair{Vertex{80, 80}, ""},
                                     {Vertex{10, 40}, ".s+a (10 40)"},
                                     {Vertex{30, 40}, ".s+a (30 40)"}}) {
    add(wells, "s", Geometry::point, {{near}});
    Drawings expected{".p+a (20 20)", ".r+b (40 40)"};
    if (*result) expected.push_back(result);
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
      EXPECT_EQ(sorted(wells_with(KN_Points_Overlay_With_Areas, fields, kIntersection, planarity)),
                expected);
    // Ids ascend, so the last well is the s just added. Without this the next round would have two
    // of them.
    wells.features.erase(std::prev(wells.features.end()));
  }
}

// The outline has a valley at height 20 at even x and a tip at height 80 at odd x, from 10 to 90.
// Many edges lie close to a point, so a wrong count of the edges beside it would show.
TEST_F(ElementOverlayTest, PointsAreFoundBetweenTheTeethOfASaw) {
  start();
  std::vector<Vertex> saw{{10, 10}};
  for (double x = 10; x < 90; x += 2) saw.insert(saw.end(), {{x, 20}, {x + 1, 80}});
  saw.insert(saw.end(), {{90, 20}, {90, 10}, {10, 10}});
  add(fields, "saw", Geometry::polygon, {saw});
  Drawings expected;
  for (int x = 5; x < 100; x += 3) {
    for (int y = 5; y < 95; y += 7) {
      const std::string name = 'p' + std::to_string(x) + '_' + std::to_string(y);
      add(wells, name, Geometry::point, {{{double(x), double(y)}}});
      // At whole x a point lies right under a tip or a valley. At x = 11 the points up to y = 75
      // are inside and 82 is out; at x = 14 just 12 and 19 are inside. The steps of 3 and 7 never
      // hit the outline itself.
      if (x > 10 && x < 90 && y > 10 && y < (x % 2 ? 80 : 20))
        expected.push_back('.' + name + "+saw (" + std::to_string(x) + ' ' + std::to_string(y) +
                           ')');
    }
  }
  const auto found = [&] {
    return sorted(wells_with(KN_Points_Overlay_With_Areas, fields, kIntersection, kPlanar));
  };
  EXPECT_EQ(found(), sorted(expected));
  // A point exactly on a tip belongs to the area, as one on an edge does.
  add(wells, "tip", Geometry::point, {{{11, 80}}});
  expected.push_back(".tip+saw (11 80)");
  EXPECT_EQ(found(), sorted(expected));
}

TEST_F(ElementOverlayTest, EmptyClassesGiveNothingInFifteenSteps) {
  start();
  // Static because the callback is a plain function pointer, so its lambda can capture nothing.
  static std::pair<int32_t, int32_t> last;
  KN_Engine_Register_CB_Process_Steps_Completed(context, [](void*, int32_t done, int32_t total) {
    last = {done, total};
    return KN_OK;
  });
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
    for (const KN_OPTION parts : {kSingle, kMulti}) {
      EXPECT_EQ(roads_with_rails(kAny, planarity, parts), Drawings{});
      EXPECT_EQ(wells_with_paths(planarity, parts), Drawings{});
      EXPECT_EQ(wells_with(KN_Points_Overlay_With_Areas, fields, kAny, planarity, parts),
                Drawings{});
      EXPECT_EQ(wells_with(KN_Points_Overlay_With_Lines, roads, kAny, planarity, parts),
                Drawings{});
      EXPECT_EQ(wells_with(KN_Points_Overlay_With_Points, towns, kAny, planarity, parts),
                Drawings{});
    }
  }
  add(wells, "p", Geometry::point, {{{20, 10}}});
  EXPECT_EQ(wells_with(KN_Points_Overlay_With_Areas, fields, kAny, kAny), Drawings{".p (20 10)"});
  // The latest report belongs to the overlay of the single well, and its steps done must have
  // reached the total.
  EXPECT_EQ(last, std::pair(15, 15));
}

TEST_F(ElementOverlayTest, RefusesWrongArgumentsAndClosesBothInputs) {
  start();
  // Returns the bare code, so the checks do not depend on the rest of the status.
  const auto one = [&](PointOverlay overlay, Class& input, Class& over, Class* output,
                       KN_OPTION type = kAny) {
    return overlay(nullptr, open_class(input), open_class(over),
                   output ? open_class(*output) : nullptr, type, kAny, kAny)
        .code;
  };
  // The two outputs follow the order of the called function: lines then points for lines with
  // lines, points then lines for paths.
  const auto two = [&](auto overlay, Class& input, Class* first, Class* second) {
    return overlay(nullptr, open_class(input), open_class(rails),
                   first ? open_class(*first) : nullptr, second ? open_class(*second) : nullptr,
                   kAny, kAny, kAny)
        .code;
  };
  // The same code answers a wrong class wherever points are due, be it the first input here or the
  // output further down. Areas and lines have codes of their own, 46 and 61.
  EXPECT_EQ(one(KN_Points_Overlay_With_Areas, roads, fields, &points), 59);
  EXPECT_EQ(news(), "xx");
  EXPECT_EQ(one(KN_Points_Overlay_With_Areas, wells, roads, &points), 46);
  EXPECT_EQ(one(KN_Points_Overlay_With_Lines, wells, towns, &points), 61);
  EXPECT_EQ(one(KN_Points_Overlay_With_Points, wells, towns, &lines), 59);
  EXPECT_EQ(one(KN_Points_Overlay_With_Points, wells, towns, nullptr), 58);
  EXPECT_EQ(one(KN_Points_Overlay_With_Areas, wells, fields, &points, KN_OPTION_UPDATE), 96);
  EXPECT_EQ(two(KN_Lines_Overlay_With_Lines, roads, nullptr, nullptr), 171);
  EXPECT_EQ(two(KN_Lines_Overlay_With_Lines, roads, nullptr, &lines), 59);
  EXPECT_EQ(two(KN_Points_Overlay_With_3DPathLines, wells, nullptr, nullptr), 171);
  EXPECT_EQ(two(KN_Points_Overlay_With_3DPathLines, wells, nullptr, &points), 61);
}

// ---- Laws

Shape shape_of(const Feature& feature) {
  return memory_host::read_shape(feature.shape.data());
}

// Every point and every line by itself, with the names of its sources. Empties the class. A point
// that lies on a line can have moved by a unit of the grid.
Drawings take_pieces(Class& cls) {
  // Breaks rows into single parts and single points, so that results with grouped and with
  // separate parts can be compared as equal lists. Each piece keeps all the rows of its feature.
  // Points are rounded to three decimals, so 12.0004 is drawn as 12, and lose any Z or M.
  Drawings pieces;
  for (const auto& [id, feature] : std::exchange(cls.features, {})) {
    const auto note = [&](Geometry geometry, const Part& part) {
      pieces.push_back(draw({memory_host::write_shape({geometry, {part}}), feature.rows}));
    };
    const Shape shape = shape_of(feature);
    for (const Part& part : shape.parts) {
      if (shape.geometry == Geometry::polyline)
        note(shape.geometry, part);
      else
        for (const Vertex& at : part)
          note(Geometry::point, {{std::round(at.x * 1000) / 1000, std::round(at.y * 1000) / 1000}});
    }
  }
  return sorted(pieces);
}

// On a roomy lattice a point lies exactly on a feature or well clear of it.
dense::Graph roomy_points_and(int32_t type, uint32_t seed) {
  std::mt19937 random(seed);
  // Braces evaluate from left to right, so x is drawn before y and a seed gives the same data with
  // any compiler.
  const auto node = [&] { return Vertex{10.0 + random() % 6, 10.0 + random() % 6}; };
  dense::Graph data{{{KN_CLASS_POINTS}, {type}, {KN_CLASS_POINTS}}};
  for (int i = 0; i < 12; ++i) data.layers[0].shapes.push_back({Geometry::point, {{node()}}});
  while (data.layers[1].shapes.size() < 3) {
    Vertex a = node(), b = node(), c = node();
    // Three nodes in a row give no area and are drawn again. Whole coordinates make the comparison
    // with zero exact. The swap below then gives all triangles the same direction.
    if (ring_area({a, b, c}) == 0) continue;
    if (ring_area({a, b, c}) < 0) std::swap(a, b);
    data.layers[1].shapes.push_back(
        type == KN_CLASS_AREAS   ? Shape{Geometry::polygon, {{a, b, c, a}}}
        : type == KN_CLASS_LINES ? Shape{Geometry::polyline, {{a, b, c}}}
                                 : Shape{Geometry::multipoint, {{a, b, c}}});
  }
  return data;
}

// Works out the rows by testing each point of the first layer against every shape of the second.
// It covers places where the first layer has a point, so it cannot serve for a union, which also
// keeps the rest of the second input.
Drawings expected_points(const dense::Graph& data, KN_OPTION type, KN_OPTION planarity) {
  const auto names = [](char letter, const std::vector<Shape>& shapes, const Vertex& at) {
    Drawings found;
    for (std::size_t i = 0; i < shapes.size(); ++i) {
      const bool inside =
          shapes[i].geometry == Geometry::polygon && dense::depth(at, shapes[i]) > 0;
      if (inside || dense::distance(at, shapes[i]) < 1e-9)
        found.push_back(letter + std::to_string(i + 1));
    }
    return found;
  };
  // In a planar result, points at one place get the same names and so the same drawing, which the
  // set keeps once. The set is also in the sorted order that take_pieces() returns.
  std::set<std::string> expected;
  for (int number = 0; const Shape& point : data.layers[0].shapes) {
    const Vertex at = point.parts[0][0];
    const Drawings own{'A' + std::to_string(++number)},
        others = names('B', data.layers[1].shapes, at);
    // An identity keeps all points. Otherwise a point without a match is dropped unless the type
    // is erase, and one with a match is dropped if it is. The number was counted up before this,
    // so names still fit the positions in the layer.
    if (type != kIdentity && others.empty() != (type == kErase)) continue;
    Feature feature{memory_host::write_shape(point), {}};
    for (const Drawings& sources :
         {planarity == kPlanar ? names('A', data.layers[0].shapes, at) : own,
          type == kClip ? Drawings{} : others})
      for (const std::string& name : sources) feature.rows.push_back({{"name", name}});
    expected.insert(draw(feature));
  }
  return {expected.begin(), expected.end()};
}

TEST(ElementOverlayLaws, PointsHaveTheRowsThatATestOfAllPairsGives) {
  const std::pair<int32_t, PointOverlay> pairings[] = {
      {KN_CLASS_AREAS, KN_Points_Overlay_With_Areas},
      {KN_CLASS_LINES, KN_Points_Overlay_With_Lines},
      {KN_CLASS_POINTS, KN_Points_Overlay_With_Points}};
  for (const uint32_t seed : dense::seeds(90)) {
    const auto [overlay_type, overlay] = pairings[seed % 3];
    const dense::Graph data = roomy_points_and(overlay_type, seed);
    dense::Session session(data);
    // Points with points are always run as planar, because otherwise the second input gives rows
    // of its own, which expected_points() does not list.
    const KN_OPTION planarity = seed % 2 || overlay_type == KN_CLASS_POINTS ? kPlanar : kNonPlanar;
    for (const KN_OPTION type : {kIntersection, kErase, kIdentity, kClip}) {
      for (const KN_OPTION parts : {kSingle, kMulti}) {
        ASSERT_EQ(overlay(nullptr, session.open(0), session.open(1), session.open(2), type,
                          planarity, parts),
                  KN_OK);
        ASSERT_EQ(take_pieces(*session.classes[2]), expected_points(data, type, planarity))
            << "seed " << seed << " type " << type << ' ' << data;
      }
    }
  }
}

// Lengths must add up as sets do. With the roads and rails of the first test, the intersection is
// 10 long, erasing leaves 30, the identity is 40, the symmetric difference 50 and the union 60.
TEST(ElementOverlayLaws, LengthsAddUpAndPartsOnlyGroupThePieces) {
  for (const uint32_t seed : dense::seeds(60)) {
    dense::Graph data = dense::Random(seed).graph({KN_CLASS_LINES, KN_CLASS_LINES});
    data.layers.insert(data.layers.end(), {{KN_CLASS_LINES}, {KN_CLASS_POINTS}});
    dense::Session session(data);
    Class &lines = *session.classes[2], &points = *session.classes[3];
    SCOPED_TRACE(testing::Message() << "seed " << seed << ' ' << data);
    const auto overlay = [&](KN_OPTION type, KN_OPTION planarity, KN_OPTION parts, int input = 0) {
      EXPECT_EQ(
          KN_Lines_Overlay_With_Lines(nullptr, session.open(input), session.open(1 - input),
                                      session.open(2), session.open(3), type, planarity, parts),
          KN_OK);
    };
    const auto length = [&](KN_OPTION type, int input = 0) {
      overlay(type, kPlanar, kSingle, input);
      // The points are not needed for a length, but left behind they would turn up among the
      // pieces compared further down.
      points.features.clear();
      double sum = 0;
      for (const auto& [id, feature] : std::exchange(lines.features, {}))
        sum += outline_length(shape_of(feature));
      return sum;
    };
    const double both = length(kIntersection), identity = length(kIdentity), all = length(kUnion);
    ASSERT_NEAR(both + length(kErase), identity, 1e-9);
    ASSERT_NEAR(both + length(KN_OPTION_SYMMETRIC_DIFFERENCE), all, 1e-9);
    // With the inputs swapped, erasing gives what the second input has alone, the part that a
    // union has beyond an identity.
    ASSERT_NEAR(identity + length(kErase, 1), all, 1e-9);

    const KN_OPTION type = std::array{kUnion, kIntersection, kClip, kIdentity, kErase}[seed % 5];
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
      overlay(type, planarity, kSingle);
      // Taking the pieces also empties both classes, so the grouped run starts afresh.
      const std::pair singles(take_pieces(lines), take_pieces(points));
      overlay(type, planarity, kMulti);
      std::set<std::vector<const Shape*>> sources;
      for (const auto& [id, line] : lines.features)
        ASSERT_TRUE(sources.insert(session.sources(line)).second);
      // Grouped lines must each have a different set of sources, which the loop above checks
      // without emptying the class. The pieces are taken after that.
      ASSERT_EQ(std::pair(take_pieces(lines), take_pieces(points)), singles);
    }
  }
}

TEST(ElementOverlayLaws, PointsAreTheCrossingsOfLinesInGeneralPosition) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> place(0, 100);
  dense::Graph data{{{KN_CLASS_LINES}, {KN_CLASS_LINES}, {KN_CLASS_POINTS}}};
  for (int i = 0; i < 40; ++i)
    data.layers[i % 2].shapes.push_back(
        {Geometry::polyline, {{{place(random), place(random)}, {place(random), place(random)}}}});
  std::set<std::vector<const Shape*>> crossings, found;
  for (const Shape& one : data.layers[0].shapes) {
    for (const Shape& other : data.layers[1].shapes) {
      // Tells whether the two ends lie on opposite sides of the line: their signed areas then
      // differ in sign and the product is negative. Two segments cross when each divides the
      // other.
      const auto divides = [](const Part& line, const Part& ends) {
        return ring_area({line[0], line[1], ends[0]}) * ring_area({line[0], line[1], ends[1]}) < 0;
      };
      if (divides(one.parts[0], other.parts[0]) && divides(other.parts[0], one.parts[0]))
        crossings.insert({&one, &other});
    }
  }
  dense::Session session(data);
  ASSERT_EQ(KN_Lines_Overlay_With_Lines(nullptr, session.open(0), session.open(1), nullptr,
                                        session.open(2), kIntersection, kPlanar, kSingle),
            KN_OK);
  for (const auto& [id, point] : session.classes[2]->features) {
    // Sources are compared by the addresses of the shapes in data, so the layers must not grow
    // after the crossings are collected. A second point for the same pair would fail here.
    EXPECT_TRUE(found.insert(session.sources(point)).second);
    for (const Shape* line : session.sources(point))
      EXPECT_LT(dense::distance(shape_of(point).parts[0][0], *line), data.tolerance);
  }
  EXPECT_EQ(found, crossings);
}

}  // namespace
