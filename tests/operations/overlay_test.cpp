/*
 * Overlays areas or lines with areas and checks the features, callbacks and status codes that
 * result. The fixture puts the classes into the host; open() then opens the graph and keeps three
 * handles, which overlaid() and cut() use for run after run, since a successful overlay leaves
 * them open. A refused call can close input and overlay, and a test that goes on has to open them
 * again. Features may be changed in the host between runs. The small cases expect exact drawings,
 * while the laws compare two runs that must agree on random data.
 */
#include <gmock/gmock.h>

#include <map>
#include <random>

#include "operations/frame.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"
#include "tests/support/scratch_user.h"

namespace {

class OverlayTest : public OperationTest {
 protected:
  // start() has to come first, because the classes are opened in the graph that it opens. With
  // lines set, the output is tracks instead of results.
  void open(bool lines = false) {
    start();
    input = open_class(*first);
    overlay = open_class(*second);
    output = open_class(lines ? *tracks : *results);
  }

  // The features that the overlay adds, without their numbers.
  Drawings overlaid(KN_OPTION type, KN_OPTION parts = KN_OPTION_DEFAULT,
                    KN_OPTION planarity = KN_OPTION_DEFAULT, KN_OPTION gaps = KN_OPTION_DEFAULT) {
    // Emptied first, so that the drawings returned come from this run alone and a test can call
    // this many times.
    results->features.clear();
    EXPECT_EQ(
        KN_Areas_Overlay_With_Areas(nullptr, input, overlay, output, type, planarity, gaps, parts),
        KN_OK);
    Drawings drawn;
    for (const auto& [id, feature] : results->features) drawn.push_back(draw(feature));
    return drawn;
  }

  // These initialisers run once the base class has built the host, and before a test calls open().
  // The handles below stay null until then.
  Class* first = &host.add_class("first", KN_CLASS_AREAS);
  Class* second = &host.add_class("second", KN_CLASS_POLYGONS);
  Class* results = &host.add_class("results", KN_CLASS_AREAS);
  Class* roads = &host.add_class("roads", KN_CLASS_LINES);
  Class* tracks = &host.add_class("tracks", KN_CLASS_LINES);
  KN_Class *input = nullptr, *overlay = nullptr, *output = nullptr;
};

// Takes the drawings by value, so the caller's own list keeps its order.
Drawings sorted(Drawings drawn) {
  std::sort(drawn.begin(), drawn.end());
  return drawn;
}

constexpr KN_OPTION kMulti = KN_OPTION_PARTS_MULTI, kSingle = KN_OPTION_PARTS_SINGLE;
constexpr KN_OPTION kPlanar = KN_OPTION_PLANAR, kNonPlanar = KN_OPTION_NON_PLANAR;

// Two squares that share the square from 1 to 2.
TEST_F(OverlayTest, SelectsPiecesAndAttributesByType) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(*second, "B", Geometry::polygon, {box(1, 1, 3, 3)});
  open();
  // The outlines cross at (1, 2) and (2, 1). a and b are what is left of each square outside the
  // other, and both is the shared square.
  const std::string a = " (0 0, 0 2, 1 2, 1 1, 2 1, 2 0)", b = " (1 2, 1 3, 3 3, 3 1, 2 1, 2 2)",
                    both = " (1 1, 1 2, 2 2, 2 1)";
  // Outlines that are not cut still get the crossings as vertices: square A has four corners,
  // whole_a six vertices.
  const std::string whole_a = " (0 0, 0 2, 1 2, 2 2, 2 1, 2 0)",
                    whole_b = " (1 1, 1 2, 1 3, 3 3, 3 1, 2 1)";

  struct Case {
    KN_OPTION type;
    Drawings planar;
  };
  // Intersection and clip give the same square, but clip keeps the attributes of A alone. Identity
  // adds B only within A, while update puts the whole of B, from (1, 1) to (3, 3), in place of
  // what it covers.
  const Case cases[] = {
      {KN_OPTION_UNION, {"A" + a, "B" + b, "A+B" + both}},
      {KN_OPTION_DEFAULT, {"A" + a, "B" + b, "A+B" + both}},
      {KN_OPTION_INTERSECTION, {"A+B" + both}},
      {KN_OPTION_CLIP, {"A" + both}},
      {KN_OPTION_IDENTITY, {"A" + a, "A+B" + both}},
      {KN_OPTION_ERASE, {"A" + a}},
      {KN_OPTION_SYMMETRIC_DIFFERENCE, {"A" + a, "B" + b}},
      {KN_OPTION_UPDATE, {"A" + a, "A+B" + whole_b}},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.type);
    EXPECT_EQ(overlaid(expected.type, kMulti), expected.planar);
    // Single parts may come in another order than multiple ones, so both lists are sorted before
    // they are compared.
    EXPECT_EQ(sorted(overlaid(expected.type, kSingle, kPlanar)), sorted(expected.planar));
  }
  EXPECT_EQ(overlaid(KN_OPTION_UNION, kMulti, kNonPlanar),
            (Drawings{"A" + whole_a, "B" + whole_b}));
}

// One step for each class that is loaded, the others from the processor.
TEST_F(OverlayTest, TellsTheHostHowFarItIs) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(*second, "B", Geometry::polygon, {box(1, 1, 3, 3)});
  open();
  // Static, because only a lambda without captures converts to a plain function pointer, and such
  // a lambda can still reach a static variable. It outlives the test, so it is cleared for a
  // repeated run.
  static std::vector<std::pair<int32_t, int32_t>> steps;
  steps.clear();
  KN_Engine_Register_CB_Process_Steps_Completed(context, [](void*, int32_t done, int32_t total) {
    steps.emplace_back(done, total);
    return KN_OK;
  });
  overlaid(KN_OPTION_UNION);
  // For each of the three pieces, the host is asked for a new number and then given the feature.
  // No closing follows, since the overlay succeeded.
  EXPECT_EQ(news(), "?+?+?+");
  EXPECT_EQ(steps.front(), std::pair(1, 16));
  EXPECT_EQ(steps.back(), std::pair(16, 16));
}

TEST_F(OverlayTest, GathersPartsAsTheHostWishes) {
  add(*first, "A", Geometry::polygon, {box(0, 1, 10, 3)});
  add(*second, "B", Geometry::polygon, {box(4, 0, 6, 4)});
  open();
  const std::string left = " (0 1, 0 3, 4 3, 4 1)", right = " (6 1, 6 3, 10 3, 10 1)";
  // B cuts right through A and leaves parts from x = 0 to 4 and from 6 to 10. They make one
  // feature with multiple parts and two with single ones, whether the result is planar or not.
  EXPECT_EQ(overlaid(KN_OPTION_ERASE, kMulti), Drawings{"A" + left + right});
  EXPECT_EQ(overlaid(KN_OPTION_ERASE, kSingle), (Drawings{"A" + left, "A" + right}));
  EXPECT_EQ(overlaid(KN_OPTION_ERASE, kMulti, kNonPlanar), Drawings{"A" + left + right});
  EXPECT_EQ(overlaid(KN_OPTION_ERASE, kSingle, kNonPlanar), (Drawings{"A" + left, "A" + right}));
}

// Within one class, features that overlap are cut in planar results only.
TEST_F(OverlayTest, KeepsFeaturesWholeWhereTheResultIsNotPlanar) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 2, 1)});
  add(*first, "B", Geometry::polygon, {box(1, 0, 3, 1)});
  add(*second, "C", Geometry::polygon, {box(-1, -1, 4, 2)});
  open();
  // A and B overlap from x = 1 to 2. Here both keep that stretch and only gain vertices at its
  // ends; in the planar result below it becomes a third feature with the attributes of both.
  EXPECT_EQ(overlaid(KN_OPTION_CLIP, kMulti, kNonPlanar),
            (Drawings{"A (0 0, 0 1, 1 1, 2 1, 2 0, 1 0)", "B (1 0, 1 1, 2 1, 3 1, 3 0, 2 0)"}));
  EXPECT_EQ(
      overlaid(KN_OPTION_CLIP, kMulti, kPlanar),
      (Drawings{"A (0 0, 0 1, 1 1, 1 0)", "B (2 0, 2 1, 3 1, 3 0)", "A+B (1 0, 1 1, 2 1, 2 0)"}));
}

TEST_F(OverlayTest, FillsGapsOnRequest) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 3, 3), {{1, 1}, {2, 1}, {2, 2}, {1, 2}, {1, 1}}});
  open();
  EXPECT_EQ(overlaid(KN_OPTION_UNION, kMulti, kPlanar).size(), 1u);
  // The hole from 1 to 2 becomes a feature that belongs to no area. It has no attributes, so its
  // drawing starts with the blank before the outline.
  EXPECT_EQ(overlaid(KN_OPTION_UNION, kMulti, kPlanar, KN_OPTION_GAPS_FILL),
            (Drawings{"A (0 0, 0 3, 3 3, 3 0) (1 1, 2 1, 2 2, 1 2)", " (1 1, 1 2, 2 2, 2 1)"}));
}

TEST_F(OverlayTest, AnswersWithNothingWhereNothingMeets) {
  open();
  EXPECT_EQ(overlaid(KN_OPTION_INTERSECTION), Drawings{});  // no features at all
  add(*first, "A", Geometry::polygon, {box(0, 0, 1, 1)});
  EXPECT_EQ(overlaid(KN_OPTION_INTERSECTION), Drawings{});
  add(*second, "B", Geometry::polygon, {box(2, 2, 3, 3)});
  for (KN_OPTION parts : {kMulti, kSingle})
    for (KN_OPTION planarity : {kPlanar, kNonPlanar})
      EXPECT_EQ(overlaid(KN_OPTION_INTERSECTION, parts, planarity), Drawings{});
  // In none of the six runs since open() was a number asked for, a feature added or a class
  // closed.
  EXPECT_EQ(news(), "");
}

// Only features that meet the area of interest take part.
TEST_F(OverlayTest, ReadsTheAreaOfInterest) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 1, 1)});
  add(*first, "B", Geometry::polygon, {box(5, 5, 6, 6)});
  open();
  const KN_Mbr area{4, 4, 7, 7};
  constexpr KN_OPTION any = KN_OPTION_DEFAULT;
  EXPECT_EQ(KN_Areas_Overlay_With_Areas(&area, input, overlay, output, any, any, any, any), KN_OK);
  // The default type acts as a union and the overlay class is empty, so B comes through unchanged.
  // A ends at 1, short of the area of interest, which starts at 4.
  EXPECT_EQ(drawings(*results), Drawings{"1 B (5 5, 5 6, 6 6, 6 5)"});
}

// A small class in a large one is computed on a grid of its own.
TEST_F(OverlayTest, IntersectsClassesOfVeryDifferentExtent) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 100, 100)});
  add(*second, "B", Geometry::polygon, {box(50, 50, 50.05, 50.05)});
  open();
  EXPECT_EQ(overlaid(KN_OPTION_INTERSECTION),
            Drawings{"A+B (50 50, 50 50.05, 50.05 50.05, 50.05 50)"});
}

// Works on images that the caller has loaded, and loads its results into another one.
TEST_F(OverlayTest, ClipsIntoAClassImage) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(*second, "B", Geometry::polygon, {box(1, 1, 3, 3)});
  open();
  const KN_OperationSlot slot(inside());
  const auto a = KN_New_Image(inside()), b = KN_New_Image(inside()), c = KN_New_Image(inside());
  const KN_SearchArea everywhere = KN_Search_In(nullptr, *graph);
  KN_Load_Class(*a, *input, KN_Class_Describe(*input), everywhere);
  KN_Load_Class(*b, *overlay, KN_Class_Describe(*overlay), everywhere);
  KN_ClassImage_Open_Tables(*c, *graph, KN_FTYPE_AREA);
  c->headers_extent = true;
  constexpr KN_OPTION any = KN_OPTION_DEFAULT;
  EXPECT_EQ(KN_Areas_Clip_With_MBR(output, a.get(), b.get(), c.get(), KN_OPTION_INTERSECTION, any,
                                   any, 7, 2, 3),
            KN_OK);
  // The result lies in the image c: the shared square from 1 to 2, entered under the class number
  // 7 that was passed to the call.
  const KN_IdMap& clipped = c->kind(KN_FTYPE_AREA).ids;
  ASSERT_EQ(clipped.count(), 1);
  EXPECT_EQ(clipped.entries[0].class_number, 7);
  EXPECT_EQ(c->extent.xmin, 1);
  EXPECT_EQ(c->extent.ymax, 2);

  EXPECT_EQ(KN_Areas_Clip_With_MBR(output, a.get(), b.get(), nullptr, any, any, any, 7, 2, 3),
            (KN_Status{2, KN_STATUS_NULL_CLASS_IMAGE}));
  // Neither the clip that succeeded nor the one that was refused closed a class or added a feature
  // in the host. In this it differs from the overlays, which close their input and overlay when
  // they are refused.
  EXPECT_EQ(news(), "");
}

// ---- Lines

class LineOverlayTest : public OverlayTest {
 protected:
  // Hides open() of the base class, which is not virtual. The base sets input to first, and the
  // handle of roads then takes its place.
  void open() {
    OverlayTest::open(true);
    input = open_class(*roads);
  }
  // The counterpart of overlaid() for lines. It reads the results from tracks, which open() has
  // made the output.
  Drawings cut(KN_OPTION type, KN_OPTION planarity, KN_OPTION parts) {
    tracks->features.clear();
    EXPECT_EQ(KN_Lines_Overlay_With_Areas(nullptr, input, overlay, output, type, planarity, parts),
              KN_OK);
    Drawings drawn;
    for (const auto& [id, feature] : tracks->features) drawn.push_back(draw(feature));
    return drawn;
  }
};

// The first line runs up along the area's west side, the second down.
TEST_F(LineOverlayTest, TellsOnWhichSideTheAreaLies) {
  add(*second, "F", Geometry::polygon, {box(1, 0, 3, 2)});
  const int64_t up = add(*roads, "up", Geometry::polyline, {{{1, 0}, {1, 2}}});
  open();
  // Going up, the line has the area on its right, which is written 2F; going down, it has it on
  // its left, 1F. A piece inside the area has it on both sides and carries both, as the next test
  // shows.
  EXPECT_EQ(cut(KN_OPTION_INTERSECTION, kPlanar, kSingle), Drawings{"up+2F (1 0, 1 2)"});
  // Only the features change and the handles stay open: the next run reads the class anew and
  // finds just the line that goes down.
  roads->features.erase(up);
  add(*roads, "down", Geometry::polyline, {{{1, 2}, {1, 0}}});
  EXPECT_EQ(cut(KN_OPTION_INTERSECTION, kPlanar, kSingle), Drawings{"down+1F (1 2, 1 0)"});
}

TEST_F(LineOverlayTest, CutsLinesByType) {
  add(*second, "F", Geometry::polygon, {box(1, 0, 3, 2)});
  add(*roads, "R", Geometry::polyline, {{{0, 1}, {4, 1}}});
  open();
  const std::string inside = " (1 1, 3 1)", west = " (0 1, 1 1)", east = " (3 1, 4 1)";
  for (KN_OPTION planarity : {kPlanar, kNonPlanar}) {
    SCOPED_TRACE(planarity);
    EXPECT_EQ(cut(KN_OPTION_INTERSECTION, planarity, kMulti), Drawings{"R+1F+2F" + inside});
    EXPECT_EQ(cut(KN_OPTION_CLIP, planarity, kMulti), Drawings{"R" + inside});
    EXPECT_EQ(cut(KN_OPTION_ERASE, planarity, kMulti), Drawings{"R" + west + east});
    EXPECT_EQ(cut(KN_OPTION_ERASE, planarity, kSingle), (Drawings{"R" + west, "R" + east}));
  }
}

// ---- Refusals

// Areas that carry heights are read whole. Of others a run may leave out what stands alone, and no
// line must notice.
TEST(LineOverlayLaws, PiecesAreTheSameWhicheverOutlinesTheRunReads) {
  std::mt19937 random(1);
  const auto draw_number = [&random](double low, double high) {
    return std::uniform_real_distribution(low, high)(random);
  };
  // Reduces a run to the sorted lengths of its pieces for each combination of sources, which is
  // the text of a drawing up to its first blank. The order and the numbers of the features
  // therefore do not matter, only how much line belongs to which areas.
  const auto lengths = [](const dense::Graph& data, KN_OPTION type) {  // of all pieces by rows
    dense::Session session(data);
    EXPECT_EQ(KN_Lines_Overlay_With_Areas(nullptr, session.open(0), session.open(1),
                                          session.open(2), type, kPlanar, kSingle),
              KN_OK);
    std::map<std::string, std::vector<double>> found;
    for (const auto& [id, piece] : session.classes[2]->features) {
      const std::string drawn = draw(piece);
      found[drawn.substr(0, drawn.find(' '))].push_back(
          outline_length(memory_host::read_shape(piece.shape.data())));
    }
    for (auto& [rows, pieces] : found) std::ranges::sort(pieces);
    return found;
  };
  for (int32_t round = 0; round < 25; ++round) {
    dense::Graph data{{{KN_CLASS_LINES}, {KN_CLASS_AREAS}, {KN_CLASS_LINES}}};
    for (int32_t k = 0; k < 25; ++k) {
      const double x = k % 5 * 20 + draw_number(0, 4), y = k / 5 * 20 + draw_number(0, 4);
      // Cells are 20 apart. Most triangles end at 4 + 15 = 19 from the start of their cell at the
      // latest. Where k is divisible by 6, they may be up to 25 in size and reach into the next
      // cell.
      const double size = draw_number(3, k % 6 ? 15 : 25);  // those may meet their neighbours
      Part ring{{x, y}, {x + draw_number(0, 2), y + size}, {x + size, y + size / 2}, {x, y}};
      // The ring above runs clockwise; every fourth one is turned round, so outlines of both
      // directions take part.
      if (k % 4 == 0) std::ranges::reverse(ring);
      data.layers[1].shapes.push_back({Geometry::polygon, {ring}});
    }
    for (int32_t k = 0; k < 12; ++k) {
      Part way;
      for (int32_t i = 0; i < 2 + k % 3; ++i)
        way.push_back({draw_number(0, 99), draw_number(0, 99)});
      data.layers[0].shapes.push_back({Geometry::polyline, {way}});
    }
    // Only the mark is set, and no coordinate changes. A difference between the two runs can thus
    // come only from how areas with and without heights are treated.
    dense::Graph with_heights = data;
    for (dense::Shape& area : with_heights.layers[1].shapes) area.has_z = true;
    for (const KN_OPTION type : {KN_OPTION_INTERSECTION, KN_OPTION_ERASE, KN_OPTION_UNION}) {
      const auto found = lengths(data, type), expected = lengths(with_heights, type);
      // Keeps the law from holding merely because there is nothing to compare. As both maps have
      // the same size and at() throws for a missing key, they must also have the same keys.
      ASSERT_GT(found.size(), 10u);
      ASSERT_EQ(found.size(), expected.size());
      for (const auto& [rows, pieces] : found)
        ASSERT_THAT(pieces, testing::Pointwise(testing::DoubleNear(0.002), expected.at(rows)))
            << rows << " in round " << round << data;
    }
  }
}

// The same for areas, of which a run may leave out those that others cross plainly.
TEST(AreaOverlayLaws, ResultsAreTheSameWhicheverOutlinesTheRunReads) {
  std::mt19937 random(2);
  const auto draw_number = [&random](double low, double high) {
    return std::uniform_real_distribution(low, high)(random);
  };
  // Stricter than the law for lines: number, sources and shape of each feature are kept in order,
  // so both runs also have to number their pieces alike.
  const auto overlaid = [](const dense::Graph& data, KN_OPTION type, KN_OPTION parts) {
    dense::Session session(data);
    EXPECT_EQ(KN_Areas_Overlay_With_Areas(nullptr, session.open(0), session.open(1),
                                          session.open(2), type, kPlanar, KN_OPTION_DEFAULT, parts),
              KN_OK);
    std::vector<std::pair<std::string, memory_host::Shape>> found;
    for (const auto& [id, piece] : session.classes[2]->features) {
      const std::string drawn = draw(piece);
      found.emplace_back(std::to_string(id) + ' ' + drawn.substr(0, drawn.find(' ')),
                         memory_host::read_shape(piece.shape.data()));
    }
    return found;
  };
  for (int32_t round = 0; round < 25; ++round) {
    dense::Graph data{{{KN_CLASS_AREAS}, {KN_CLASS_AREAS}, {KN_CLASS_AREAS}}};
    // Shapes reach from -30, a star of size 30 around 0, to 80 + 9 + 30 = 119, so all of them lie
    // within this extent.
    data.extent = {-50, -50, 200, 200};
    for (int32_t k = 0; k < 50; ++k) {
      // Some overlap others of their layer, hold them, or have a hole or a second part.
      const double x = k / 2 % 5 * 20 + draw_number(0, 9), y = k / 10 * 20 + draw_number(0, 9);
      // Each cell gets two shapes, one for each layer: k = 12 and k = 13 both fall into column 1
      // and row 1. Where k is divisible by 12, the size may be up to 30, more than the 20 between
      // cells.
      const double size = draw_number(2, k % 12 ? 11 : 30);
      dense::Shape area{Geometry::polygon, {{}}};
      const int32_t corners = k % 9 == 4 ? 60 : 3 + k % 7;
      for (int32_t i = 0; i < corners; ++i) {
        // The reach alternates between a third of the size and all of it, which makes stars. The
        // negative angle takes their corners round clockwise.
        const double angle = -2 * M_PI * i / corners, reach = i % 2 ? size : size / 3;
        area.parts[0].push_back({x + reach * std::cos(angle), y + reach * std::sin(angle)});
      }
      area.parts[0].push_back(area.parts[0][0]);
      // Here k is even, so only the first layer gets second parts. These shapes are in column 0,
      // and their boxes land 40 further right, among the shapes of other columns.
      if (k % 10 == 0) area.parts.push_back(box(x + 40, y, x + 43, y + 5));
      data.layers[k % 2].shapes.push_back(area);
    }
    dense::Graph with_heights = data;
    for (dense::Shape& area : with_heights.layers[1].shapes) area.has_z = true;
    for (dense::Shape& area : with_heights.layers[0].shapes) area.has_z = true;
    for (const KN_OPTION type : {KN_OPTION_INTERSECTION, KN_OPTION_CLIP}) {
      for (const KN_OPTION parts : {kSingle, kMulti}) {
        const auto found = overlaid(data, type, parts);
        const auto expected = overlaid(with_heights, type, parts);
        ASSERT_GT(found.size(), 10u);
        ASSERT_EQ(found.size(), expected.size());
        for (std::size_t i = 0; i < found.size(); ++i) {
          const auto& [rows, shape] = found[i];
          EXPECT_EQ(rows, expected[i].first);
          // The counts of parts and vertices have to be asserted before the loops, which use the
          // same indices for both shapes.
          ASSERT_EQ(shape.parts.size(), expected[i].second.parts.size()) << rows;
          for (std::size_t part = 0; part < shape.parts.size(); ++part) {
            const Part &ring = shape.parts[part], &same = expected[i].second.parts[part];
            ASSERT_EQ(ring.size(), same.size()) << rows;
            for (std::size_t k = 0; k < ring.size(); ++k)
              ASSERT_LT(std::hypot(ring[k].x - same[k].x, ring[k].y - same[k].y), 0.003) << rows;
          }
        }
      }
    }
  }
}

TEST_F(OverlayTest, ClosesInputAndOverlayOnFailure) {
  struct Case {
    KN_OPTION type, planarity, gaps, parts;
    int32_t code;
  };
  constexpr KN_OPTION any = KN_OPTION_DEFAULT, none{16};
  // Where several options are wrong, the first in the order of the parameters decides: type and
  // planarity give 96, planarity and gaps 97, gaps and parts 98.
  const Case cases[] = {{none, none, any, any, 96},
                        {KN_OPTION{52}, any, any, any, 96},
                        {any, none, none, any, 97},
                        {any, any, none, none, 98},
                        {any, kNonPlanar, KN_OPTION_GAPS_FILL, none, 99}};
  add(*first, "A", Geometry::polygon, {box(0, 0, 1, 1)});
  open();
  for (const Case& c : cases) {
    EXPECT_EQ(KN_Areas_Overlay_With_Areas(nullptr, input, overlay, output, c.type, c.planarity,
                                          c.gaps, c.parts),
              (KN_Status{2, c.code}));
    EXPECT_EQ(news(), "xx");
    // Only the output is still open. The other two handles are spent after a refusal, so both
    // classes are opened again for the next case.
    EXPECT_EQ(inside().classes.size(), 1);
    input = open_class(*first);
    overlay = open_class(*second);
  }

  // The same class twice is closed once, and a class of another kind stays open as output.
  KN_Class* lines = open_class(*roads);
  EXPECT_EQ(KN_Areas_Overlay_With_Areas(nullptr, input, input, lines, any, any, any, any),
            (KN_Status{2, KN_STATUS_NOT_AREAS}));
  EXPECT_EQ(news(), "x");
  EXPECT_EQ(KN_Lines_Overlay_With_Areas(nullptr, lines, nullptr, output, any, any, any),
            (KN_Status{2, KN_STATUS_NULL_CLASS}));
  EXPECT_EQ(news(), "x");

  // input was closed by the call that got it twice, while overlay is still open from the last
  // round of the loop and output was never closed. The union shows that the context still works
  // after all these refusals.
  input = open_class(*first);
  EXPECT_EQ(overlaid(KN_OPTION_UNION).size(), 1u);
}

// A callback that starts an operation on the same context gets 31, and must not take the classes
// away from the operation that is running.
TEST_F(OverlayTest, RefusesASecondOperationAtATime) {
  add(*first, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(*second, "B", Geometry::polygon, {box(1, 1, 3, 3)});
  open();
  std::vector<KN_Status> nested;
  // Replaces the callback that start() has set, so nothing is recorded here. The limit of two
  // keeps later features from starting further calls. The first call has valid options and is
  // refused because an overlay is running; the second has a wrong type, which is found before that
  // and gives 96.
  host.before_callback = [&](const std::string& callback) {
    constexpr KN_OPTION any = KN_OPTION_DEFAULT;
    if (callback == "Get_Next_Feature" && nested.size() < 2)
      nested.push_back(KN_Areas_Overlay_With_Areas(
          nullptr, input, overlay, output, nested.empty() ? any : KN_OPTION{16}, any, any, any));
    return KN_OK;
  };
  // All three pieces arrive, so the refused calls have not closed the handles that they shared
  // with the running overlay.
  EXPECT_EQ(overlaid(KN_OPTION_UNION).size(), 3u);
  EXPECT_EQ(nested, (std::vector<KN_Status>{{2, 31}, {2, 96}}));
}

TEST_F(LineOverlayTest, GivesUpZMethod8ForPlanarResults) {
  open();
  // Sets method 8 before each run, because a run can leave another one in the settings of the
  // context, as the last expectation shows. Only an explicit planar option does so; the default
  // keeps 8.
  const auto method_after = [&](KN_OPTION planarity) {
    KN_Context_Set_Z_AdjustmentMethod(context, 8);
    cut(KN_OPTION_UNION, planarity, kMulti);
    return inside().settings.z_method;
  };
  EXPECT_EQ(method_after(KN_OPTION_DEFAULT), 8);
  EXPECT_EQ(method_after(kNonPlanar), 8);
  EXPECT_EQ(method_after(kPlanar), 9);
}

// ---- Logs

class LoggedOverlayTest : public OverlayTest {
 protected:
  LoggedOverlayTest() {
    const auto settings = folder.path / "dovrel/Fenwold/Glenvor";
    std::filesystem::create_directories(settings);
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // before the test begins.
    std::ofstream(settings / "LogFile") << 1;
  }

  // The order of these members matters: both variables take their value from the folder's path.
  // They are destroyed in reverse, so the folder outlives them.
  ScratchFolder folder;
  ScopedVariable configuration{"XDG_CONFIG_HOME", folder.path};
  ScopedVariable temporary{"KALTMPDIR", folder.path};
};

TEST_F(LoggedOverlayTest, TellsWhatWasCalledAndHowItFailed) {
  open();
  // Capturing begins after open(), so that only the overlay's own output is examined, and ends
  // before the checks.
  testing::internal::CaptureStdout();
  constexpr KN_OPTION any = KN_OPTION_DEFAULT;
  KN_Areas_Overlay_With_Areas(nullptr, input, overlay, output, KN_OPTION{16}, any, any, any);
  const std::string told = testing::internal::GetCapturedStdout();
  EXPECT_NE(told.find("\nKN_Areas_Overlay_With_Areas\n"), std::string::npos);
  EXPECT_TRUE(told.ends_with("=\nStatus 2/96\n")) << told;
}

// ---- Laws

// Random quadrilaterals: the pieces of a union add up, and overlaying it with itself changes
// nothing.
TEST_F(OverlayTest, IsStableOnItsOwnResult) {
  uint32_t seed = 1;
  const auto random = [&seed] { return (seed = seed * 1664525 + 1013904223) / 4294967296.0; };
  for (Class* cls : {first, second}) {
    for (int i = 0; i < 60; ++i) {
      const double x = random() * 90, y = random() * 90;
      // dx and dy choose the corner: 0 keeps the coordinate at x or y, 1 moves it on by 3 to 8.
      // Both random numbers are drawn in either case.
      const auto at = [&](double dx, double dy) {
        return memory_host::Vertex{x + dx * (3 + 5 * random()), y + dy * (3 + 5 * random())};
      };
      Part ring{at(0, 0), at(0, 1), at(1, 1), at(1, 0)};
      ring.push_back(ring.front());
      add(*cls, std::to_string(i), Geometry::polygon, {ring});
    }
  }
  open();
  const Drawings once = overlaid(KN_OPTION_UNION, kSingle);
  EXPECT_GT(once.size(), 150u);
  // The result becomes both input and overlay.
  first->features = second->features = results->features;
  for (Class* cls : {first, second})
    for (auto& [id, feature] : cls->features) feature.rows.resize(1);
  // Cuts off the names before the outline, because pieces overlaid with themselves take attributes
  // from both sides and cannot match the first run there. Only the geometry has to be the same, in
  // whatever order.
  const auto shapes = [](Drawings drawn) {
    for (std::string& text : drawn) text.erase(0, text.find(" ("));
    return sorted(drawn);
  };
  EXPECT_EQ(shapes(overlaid(KN_OPTION_UNION, kSingle)), shapes(once));
}

}  // namespace
