// An overlay takes no longer than its data deserve, whatever their shape. The effort is how often
// the host could be asked whether to go on.

#include <functional>

#include "glenvor/operations.h"
#include "runtime/engine_state.h"
#include "tests/support/dense_data.h"
#include "tests/support/effort.h"
#include "tests/support/scratch_user.h"
#include "tests/writers/writer_fixture.h"

namespace {

using dense::Graph;

// The effort is a count of questions and not a time, so the bounds below compare two runs without
// regard to the speed of the machine.
struct Outcome {
  int64_t effort;
  std::size_t features;
};

// Of an overlay of the first layer with the areas of the second one.
Outcome overlay(const Graph& data, KN_OPTION type = KN_OPTION_INTERSECTION) {
  // The layers have fixed roles: 0 is the input, 1 the areas and 2 receives the output, which must
  // be empty at first for its features to count as results.
  dense::Session session(data);
  KN_Class *const input = session.open(0), *const areas = session.open(1),
                  *const output = session.open(2);
  const KN_OPTION usual = KN_OPTION_DEFAULT;
  const auto run = [&] {
    switch (data.layers[0].type) {
      case KN_CLASS_POINTS:
        return KN_Points_Overlay_With_Areas(nullptr, input, areas, output, type, usual, usual);
      case KN_CLASS_LINES:
        return KN_Lines_Overlay_With_Areas(nullptr, input, areas, output, type, usual, usual);
      default:
        return KN_Areas_Overlay_With_Areas(nullptr, input, areas, output, type, usual, usual,
                                           usual);
    }
  };
  const int64_t questions = effort(session.context, run);
  return {questions, session.classes[2]->features.size()};
}

// No place comes near an outline by chance.
Graph with_areas(int32_t type) {
  // The third layer takes the output, so it has the type of the input.
  return {.layers = {{type}, {KN_CLASS_AREAS}, {type}}, .tolerance = 1e-6};
}

void add_area(Graph& data, std::size_t layer, Part ring) {
  data.layers[layer].shapes.push_back({Geometry::polygon, {std::move(ring)}});
}

TEST(Effort, OneMisreadVertexCostsNothing) {
  Graph data = with_areas(KN_CLASS_AREAS);
  // Both runs get the same large extent, so they differ in nothing but the added triangle.
  data.extent = {0, 0, 1e10, 1e10};
  for (int32_t k = 0; k < 100; ++k) {
    const double x = 2 * (k % 10), y = 2 * (k / 10);
    add_area(data, 0, box(x, y, x + 1, y + 1));
    // Each square overlaps only its own partner, in a corner of 0.5 by 0.5, and the next square
    // starts 0.5 beyond it. That makes 100 results.
    add_area(data, 1, box(x + 0.5, y + 0.5, x + 1.5, y + 1.5));
  }
  const Outcome usual = overlay(data);
  // The squares end below 20, so this triangle meets none of them and adds no result. Its one far
  // vertex stretches the layer to 1e10.
  add_area(data, 0, {{100, 100}, {1e10, 9e9}, {101, 100}, {100, 100}});
  const Outcome misread = overlay(data);
  EXPECT_EQ(usual.features, 100u);
  EXPECT_EQ(misread.features, 100u);
  EXPECT_LE(misread.effort, 2 * usual.effort);
}

TEST(Effort, OneBuildingFarOffCostsNothing) {
  Graph data = with_areas(KN_CLASS_LINES);
  data.extent = {0, 0, 1e7, 1e7};
  for (int32_t k = 0; k < 10'000; ++k) {
    const double x = 10 * (k % 100), y = 10 * (k / 100);
    add_area(data, 1, box(x, y, x + 5, y + 5));
    // Starts inside its building, leaves it at x + 5 and ends 2 short of the next one, so each
    // line crosses one outline.
    data.layers[0].shapes.push_back({Geometry::polyline, {{{x + 1, y + 1}, {x + 8, y + 2}}}});
  }
  const Outcome usual = overlay(data);
  add_area(data, 1, box(9e6, 9e6, 9e6 + 5, 9e6 + 5));
  const Outcome stray = overlay(data);
  EXPECT_EQ(stray.features, usual.features);
  EXPECT_LE(stray.effort, 1.1 * usual.effort);
}

TEST(Effort, LinesThroughOneAreaCostWhatTheyAre) {
  const auto cross = [](int32_t count) {
    Graph data = with_areas(KN_CLASS_LINES);
    add_area(data, 1, box(20, 0, 80, 100));
    // Starting at 1 keeps the lines off the lower edge of the area. Each line crosses the same two
    // long sides, at x = 20 and x = 80.
    for (int32_t k = 1; k < count; ++k) {
      const double y = 100. * k / count;
      data.layers[0].shapes.push_back({Geometry::polyline, {{{10, y}, {90, y}}}});
    }
    return overlay(data).effort;
  };
  // Twice the lines may cost three times as much; comparing each line with each other one would
  // cost four times.
  EXPECT_LE(cross(8000), 3 * cross(4000));
}

// Points in areas that lie over each other, in circles or as strips in two directions. What they
// have in common grows with the square of their number, and so may the effort.
TEST(Effort, PointsDoNotPayForWhereAreasCross) {
  for (const bool are_strips : {false, true}) {
    const auto fill = [&](int32_t count) {
      Graph data = with_areas(KN_CLASS_POINTS);
      // Each run starts from the same seed and draws four numbers a round, so the 500 points and
      // areas of the smaller run are also the first 500 of the larger one.
      std::mt19937 random(1);
      std::uniform_real_distribution<double> place(30, 70);
      for (int32_t k = 0; k < count; ++k) {
        data.layers[0].shapes.push_back({Geometry::point, {{{place(random), place(random)}}}});
        Part ring;
        const double x = place(random), y = place(random), slant = k % 2 ? 0.8 : -0.8;
        for (int32_t i = 0; i < 12 && !are_strips; ++i)
          ring.push_back({x + 20 * std::cos(-i * M_PI / 6), y + 20 * std::sin(-i * M_PI / 6)});
        // A strip is 50 wide and 0.01 high, and rises or falls by 40. Neighbours in the list slant
        // in opposite directions, so they cross often while hardly a point lies in one.
        if (are_strips)
          ring = {{x - 25, y - 25 * slant},
                  {x - 25, y - 25 * slant + 0.01},
                  {x + 25, y + 25 * slant + 0.01},
                  {x + 25, y + 25 * slant}};
        ring.push_back(ring[0]);
        add_area(data, 1, ring);
      }
      return overlay(data).effort;
    };
    // Growth with the square gives 4 for twice the number; 5 leaves some room.
    EXPECT_LE(fill(1000), 5 * fill(500)) << are_strips;
  }
}

// Where an outline does not come near a group of points, all of them lie in the area or none.
TEST(Effort, PointsInHeapsOfAreasHaveARowForEach) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 100), reach(1, 50);
  Graph data = with_areas(KN_CLASS_POINTS);
  for (int32_t k = 0; k < 1500; ++k)
    data.layers[0].shapes.push_back({Geometry::point, {{{place(random), place(random)}}}});
  for (int32_t k = 0; k < 60; ++k) {
    const auto [x, y, size] = std::tuple(place(random), place(random), reach(random));
    dense::Shape area{Geometry::polygon, {{}}};
    // A star of 20 spikes, whose radius alternates between half the size and the full size. Step
    // 40 repeats step 0 and closes the ring.
    for (int32_t i = 0; i <= 40; ++i) {
      const double angle = -(i % 40) * M_PI / 20, far = i % 2 ? size : size / 2;
      area.parts[0].push_back({x + far * std::cos(angle), y + far * std::sin(angle)});
    }
    // The corners of this hole lie about 0.35 of the size from the centre, within the 0.5 where
    // the star is narrowest, so the hole never cuts the outline.
    if (k % 3 == 0)
      area.parts.push_back(reversed(box(x - size / 4, y - size / 4, x + size / 4, y + size / 4)));
    data.layers[1].shapes.push_back(area);
  }
  data.extent = {-100, -100, 200, 200};
  dense::Session session(data);
  const KN_OPTION usual = KN_OPTION_DEFAULT;
  ASSERT_EQ(KN_Points_Overlay_With_Areas(nullptr, session.open(0), session.open(1), session.open(2),
                                         KN_OPTION_UNION, usual, usual),
            KN_OK);
  std::size_t rows = 0;
  for (const auto& [id, feature] : session.classes[2]->features) {
    const std::vector<const dense::Shape*> sources = session.sources(feature);
    // The first source is taken to be the point itself; the areas follow.
    const memory_host::Vertex at = sources.at(0)->parts[0][0];
    // Compares a count with a truth value: an area around the point must be named exactly once,
    // any other not at all.
    for (const dense::Shape& area : data.layers[1].shapes)
      EXPECT_EQ(std::ranges::count(sources, &area), dense::depth(at, area) > 0)
          << at.x << ' ' << at.y;
    rows += sources.size();
  }
  EXPECT_EQ(session.classes[2]->features.size(), 1500u);
  // Guards against data that prove little. Of these rows 1500 are the points' own, so a point lies
  // in more than two areas on average.
  EXPECT_GT(rows, 5000u);
}

// What lies around each area is no part of the answer.
TEST(Effort, AreasInEachOtherCostWhatTheyAre) {
  const auto complete = [](KN_Class* areas, KN_Class* lines) {
    return KN_Areas_Auto_Complete(nullptr, areas, lines);
  };
  const auto create = [](KN_Class* areas, KN_Class*) {
    return KN_Areas_Create_From_Areas(nullptr, areas, KN_OPTION_CREATE_ONE_AREA,
                                      KN_OPTION_MODE_REPLACE);
  };
  // The plus turns both lambdas into plain function pointers, since a list needs elements of one
  // type.
  for (const auto run : {+complete, +create}) {
    const auto nest = [&](int32_t count) {
      Graph data = {.layers = {{KN_CLASS_AREAS}, {KN_CLASS_LINES}}, .tolerance = 1e-6};
      for (int32_t k = 0; k < count; ++k) {
        // The insets stay below 49, so even the innermost box keeps a width of more than 2 and the
        // line through the middle crosses it.
        const double at = 49. * k / count;
        add_area(data, 0, box(at, at, 100 - at, 100 - at));
      }
      data.layers[1].shapes.push_back({Geometry::polyline, {{{40, 50}, {60, 50}}}});
      dense::Session session(data);
      return effort(session.context, [&] { return run(session.open(0), session.open(1)); });
    };
    // Four times the areas. If each one paid for all those around it, the factor would be near 16.
    EXPECT_LE(nest(1600), 4.2 * nest(400));
  }
}

// Of a coast each parcel needs what lies near it.
TEST(Effort, AreasAlongALongLineAreSplitOneByOne) {
  for (const auto run : {&KN_Areas_Split_With_Lines, &KN_Areas_Split_And_Auto_Complete}) {
    const auto split = [&](int32_t count) {
      Graph data = {.layers = {{KN_CLASS_AREAS}, {KN_CLASS_LINES}}, .tolerance = 1e-6};
      Part coast;
      for (int32_t k = 0; k < count; ++k) {
        const double x = 5 + 90. * k / count, width = 90. / count;
        add_area(data, 0, box(x, 10, x + width / 2, 20));
        // The coast swings between 15 and 16, within the 10 to 20 of the parcels, so it passes
        // through each of them. With 160 parcels it has 8000 vertices.
        for (int32_t i = 0; i < 50; ++i) coast.push_back({x + width * i / 50, 15. + i % 2});
      }
      data.layers[1].shapes.push_back({Geometry::polyline, {coast}});
      dense::Session session(data);
      return effort(session.context,
                    [&] { return run(nullptr, session.open(0), session.open(1)); });
    };
    // Splitting each parcel with the whole coast would cost 16 times as much, as both the parcels
    // and the vertices grow fourfold.
    EXPECT_LE(split(160), 5 * split(40));
  }
}

// Nobody asks for the areas around what they erase.
TEST(Effort, LinesAndPointsInNestedAreasCostWhatTheyAre) {
  for (const int32_t type : {KN_CLASS_LINES, KN_CLASS_POINTS}) {
    const auto nest = [type](int32_t count) {
      Graph data = with_areas(type);
      for (int32_t k = 0; k < count; ++k) {
        // Each point lies on a corner of its own box and each line along its left side, while all
        // larger boxes surround it. The last of 1600 has 1599 around it.
        const double at = 5 + 40. * k / count;
        add_area(data, 1, box(at, at, 100 - at, 100 - at));
        dense::Shape shape{Geometry::point, {{{at, at}}}};
        if (type == KN_CLASS_LINES) shape = {Geometry::polyline, {{{at, at}, {at, 100 - at}}}};
        data.layers[0].shapes.push_back(shape);
      }
      return overlay(data, KN_OPTION_ERASE).effort;
    };
    EXPECT_LE(nest(1600), 4.5 * nest(400)) << type;
  }
}

// Flats on one parcel, each with its address at the same door.
TEST(Effort, CopiesShareWhatLiesAroundThem) {
  const auto copy = [](int32_t count) {
    Graph data = {
        .layers = {{KN_CLASS_AREAS}, {KN_CLASS_POINTS}, {KN_CLASS_LINES}, {KN_CLASS_POINTS}},
        .tolerance = 1e-6};
    // Every point lies in every area, which makes 10,240,000 pairs for 3200 copies and 640,000 for
    // 800. The bound of 4.5 rules out a visit to each pair.
    for (int32_t k = 0; k < count; ++k) {
      add_area(data, 0, box(10, 10, 90, 90));
      data.layers[1].shapes.push_back({Geometry::point, {{{50, 50}}}});
    }
    dense::Session session(data);
    return effort(session.context, [&] {
      return KN_Graph_Get_Topo_Elements(nullptr, session.graph, session.open(2), session.open(3),
                                        nullptr);
    });
  };
  EXPECT_LE(copy(3200), 4.5 * copy(800));
}

using SkippedOutlines = ScratchUser;

// Both outlines of the second layer show at once what they have to say.
TEST_F(SkippedOutlines, AreCountedInTheLog) {
  set("LogFile", "1");
  // Where 3 are skipped, the outline of the input counts along with the two of the second layer.
  // The case with 0 comes after one with 3, so a line left over from an earlier run would make it
  // fail.
  const struct {
    int32_t type;
    Geometry geometry;
    Part part;
    KN_OPTION overlay;
    int32_t skipped;
  } cases[] = {{KN_CLASS_POINTS, Geometry::point, {{15, 15}}, KN_OPTION_UNION, 2},
               {KN_CLASS_LINES, Geometry::polyline, {{5, 15}, {15, 15}}, KN_OPTION_UNION, 2},
               {KN_CLASS_AREAS, Geometry::polygon, box(5, 5, 15, 15), KN_OPTION_INTERSECTION, 3},
               {KN_CLASS_AREAS, Geometry::polygon, box(5, 5, 15, 15), KN_OPTION_CLIP, 3},
               {KN_CLASS_AREAS, Geometry::polygon, box(5, 5, 15, 15), KN_OPTION_UNION, 0}};
  for (const auto& c : cases) {
    Graph data = with_areas(c.type);
    data.layers[0].shapes.push_back({c.geometry, {c.part}});
    add_area(data, 1, box(10, 10, 20, 20));
    add_area(data, 1, box(30, 10, 40, 20));
    // This flag is part of the engine's state and outlasts a run, so it is cleared before each
    // case and once more at the end.
    KN_EngineState_Get().log_switch_read = false;
    testing::internal::CaptureStdout();
    overlay(data, c.overlay);
    testing::internal::GetCapturedStdout();
    const std::string log = read("OvprocLogFile"), line = " outlines skipped\n";
    const std::size_t found = log.rfind(line);
    // A log without the line counts as 0. Only the one digit before the words is read, so expected
    // numbers must stay below 10.
    EXPECT_EQ(found == log.npos ? 0 : log[found - 1] - '0', c.skipped)
        << c.type << ' ' << c.overlay;
  }
  KN_EngineState_Get().log_switch_read = false;
}

}  // namespace
