/*
 * Checks the buffers of lines against areas and places worked out by hand and against laws on
 * random lines, and tries two building blocks by themselves. A fixed case adds lines, calls
 * buffer() and measures the output, often both planar and not, with tracks and without. The laws
 * draw lines from a seed and compare places around them with plain distances, where bound() says
 * how far a result may be off. It reads the progress of the last call, so it has to follow the run
 * it is asked about. The last two tests join arcs into chains and mirror a shape without a host.
 */
#include "buffer/outline/planar.h"
#include "host/mbr.h"
#include "host/shape_measures.h"
#include "tests/buffer/lines_fixture.h"

namespace {

using LineBufferThreads = LineBufferTest;

TEST_F(LineBufferThreads, SidesAndEndsOfOneSegment) {
  add_line({{{0, 0}, {100, 0}}});
  // A strip of 100 by 20 is 2000 and one side of it 1000. Round ends add a circle, or half of one
  // for a single side.
  const std::tuple<KN_OPTION, KN_OPTION, double, double, double> cases[] = {
      {kFull, kRound, 2000 + kCircle, -10, 10},
      {kFull, kFlat, 2000, -10, 10},
      {kLeft, kFlat, 1000, 0, 10},
      {kRight, kRound, 1000 + kCircle / 2, -10, 0}};
  for (const auto& [side, end, area, low, high] : cases)
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
      for (const bool tracks : {false, true}) {
        // The sign of the distance must not matter, so the runs with tracks pass -10.
        ASSERT_EQ(buffer(tracks ? -10 : 10, 1, {side, end, planarity, kAny, tracks}), KN_OK);
        EXPECT_NEAR(area_of(new_areas), area, 0.02);
        // Planar output does not carry the name of a line, so no area is found under it.
        EXPECT_NEAR(area_named(new_areas, "a"), planarity == kPlanar ? 0 : area, 0.02);
        EXPECT_NEAR(output_box().ymin, low, 1e-3);
        EXPECT_NEAR(output_box().ymax, high, 1e-3);
      }
}

TEST_F(LineBufferTest, FlatEndsThatMeetAreRoundOnlyWhenConnected) {
  for (Class* cls : {&lines, &arcs, &lines_z}) {
    input = cls;
    add_line({{{0, 0, 1}, {100, 0, 1}}});
    add_line({{{100, 0, 1}, {100, 100, 1}}});
    ASSERT_EQ(buffer({kFull, kFlat}), KN_OK);
    // The strips cover 2000 each and share a corner of 10 by 10, which gives 3900. Where the lines
    // connect, the outer corner at (100, 0) is filled with a quarter circle. Lines with Z stay
    // apart and keep the notch.
    EXPECT_NEAR(area_of(new_areas), cls->has_z ? 3900 : 3900 + kCircle / 4, 0.02);
    ASSERT_EQ(buffer({kFull, kFlat, kNonPlanar}), KN_OK);
    for (const char* name : {"a", "b"}) EXPECT_NEAR(area_named(new_areas, name), 2000, 0.02);
  }
}

TEST_F(LineBufferThreads, ZonesAddUpToTheDistance) {
  // The distance comes from the call, then from the line, which wins over the 7, and then from a
  // negative field, with which even NAN will do as the argument.
  for (const auto& [own, argument] : {std::pair{0.0, 100.0}, {100, 7}, {-100, NAN}})
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
      for (const bool tracks : {false, true}) {
        forget_lines();
        add_line({fine_line(200)}, own);
        ASSERT_EQ(buffer(argument, 1, {kAny, kAny, planarity, kAny, tracks}), KN_OK);
        // Two zones, and for planar output the dissolve that follows them.
        EXPECT_EQ(sequences(), planarity == kPlanar ? 3 : 2);
        EXPECT_NEAR(output_box().ymax, 100, 0.5) << own;
      }
}

TEST_F(LineBufferTest, LinesThatStartTogetherWithOtherMeasuresAreAllBuffered) {
  // The starts agree in place but not in measure, 1 and 7. The left of the first line is towards
  // +Y, that of the second towards -X.
  input = &lines_m;
  add_line({{{0, 0, 0, 1}, {100, 0, 0, 2}}});
  add_line({{{0, 0, 0, 7}, {0, 100, 0, 8}}});
  ASSERT_EQ(buffer({kLeft}), KN_OK);
  EXPECT_TRUE(covers(50, 5) && covers(-5, 50));
}

TEST_F(LineBufferTest, OnlyEqualLinesCountAsOne) {
  // Equal in shape but not in distance: the wider buffer has to remain.
  for (const double own : {5, 10}) add_line({{{0, 0}, {100, 0}}}, own);
  ASSERT_EQ(buffer({}), KN_OK);
  EXPECT_NEAR(area_of(new_areas), 2000 + kCircle, 0.02);

  forget_lines();
  // Both lines have five vertices, the same ends and coordinate sums of 250 and 140, so none of
  // these tells them apart.
  add_line({{{0, 0}, {20, 20}, {50, 100}, {80, 20}, {100, 0}}});
  add_line({{{0, 0}, {40, 30}, {50, 80}, {60, 30}, {100, 0}}});
  ASSERT_EQ(buffer(1, 1, {}), KN_OK);
  // Each place is a vertex of one line and at least 4 from the other, well over the distance of 1.
  EXPECT_TRUE(covers(20, 20) && covers(40, 30));
}

TEST_F(LineBufferTest, TheLastGroupDoesNotSpareTheFinalDissolve) {
  input = &lines_z;
  add_line({{{0, 0, 1}, {100, 0, 1}}});
  add_line({{{50, -50, 1}, {50, 50, 1}}});
  // The first two cross and must become one feature. The parts of the third touch nothing, so
  // single parts make three features in all.
  add_line({{{0, 100, 1}, {100, 100, 1}}, {{0, 400, 1}, {100, 400, 1}}});
  ASSERT_EQ(buffer({kFull, kFlat, kPlanar, kSingle}), KN_OK);
  EXPECT_EQ(new_areas.features.size(), 3u);
}

TEST_F(LineBufferThreads, AClassOfLinesGetsEachOutlineOnce) {
  output = &new_lines;
  add_line({fine_line(200)});
  for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
    // The same line and distance take two zones in a test above, and yet only the finished outline
    // may reach the output, closed by its first vertex.
    ASSERT_EQ(buffer(100, 1, {kAny, kAny, planarity, kAny, true}), KN_OK);
    ASSERT_EQ(new_lines.features.size(), 1u);
    const Shape outline = shapes(new_lines)[0];
    EXPECT_EQ(outline.geometry, Geometry::polyline);
    EXPECT_EQ(outline.parts.at(0).front(), outline.parts[0].back());
    EXPECT_NEAR(output_box().ymax, 100, 1e-3);
    EXPECT_EQ(read("BufferLogFile.txt").find("FEATURE"), std::string::npos);
  }
}

TEST_F(LineBufferTest, AOneSidedBufferCoversTheCornersBetweenChains) {
  add_line({{{0, 0}, {100, 0}}}, 10);
  add_line({{{100, 0}, {100, -100}}}, 20);
  ASSERT_EQ(buffer({kLeft, kFlat}), KN_OK);
  // 1000 above the first line, 2000 beside the second, and at (100, 0) a quarter circle of the
  // smaller distance, 10.
  EXPECT_NEAR(area_of(new_areas), 3000 + kCircle / 4, 0.02);
}

TEST_F(LineBufferTest, TheSplitTakesWhatReachesOverTheLine) {
  // The left side faces the other arm, 4 away, so an offset of 10 reaches over it. Only the 100 by
  // 4 between the arms may stay.
  add_line({{{0, 0}, {100, 0}, {100, 4}, {0, 4}}});
  ASSERT_EQ(buffer({kLeft, kFlat, kNonPlanar}), KN_OK);
  EXPECT_NEAR(area_of(new_areas), 400, 0.02);
}

TEST_F(LineBufferTest, ADistanceThatNoLineNeedsDoesNotChangeTheChords) {
  // Both lines have a distance, so neither uses the argument and the number of vertices has to
  // stay the same.
  for (const double own : {10, 5}) add_line({{{0, 0}, {100, 0}}}, own);
  for (const double argument : {static_cast<double>(NAN), 0.01, 1000.0}) {
    ASSERT_EQ(buffer(argument, 0.01, {.planarity = kNonPlanar}), KN_OK);
    EXPECT_EQ(together(*output).parts.at(0).size(), 75u) << argument;
  }
}

// The line ends at (100, 3), and behind that end only what is nearest to it is left out.
TEST_F(LineBufferThreads, AFlatEndLeavesOutOnlyItsOwnLand) {
  for (const int segments : {1, 130})
    for (const KN_OPTION side : {kFull, kLeft})
      for (const bool tracks : {false, true}) {
        Part line = fine_line(segments, 100.0 / segments);
        line.push_back({100, 3});
        forget_lines();
        add_line({line});
        ASSERT_EQ(buffer(10, 0.01, {side, kFlat, kNonPlanar, kAny, tracks}), KN_OK);
        // (94, 3.5) is 3.5 from the long stretch and 6 from the end, so it stays.
        for (const auto& [x, y] : {std::pair{94, 3.5}, {92, 7.0}, {98, 2.0}, {50, 9.9}})
          EXPECT_TRUE(covers(x, y)) << segments << ' ' << x;
        // (98, 11) is 8.2 from the end but 11 from the long stretch, so only the end is in reach
        // and the place is left out.
        for (const auto& [x, y] : {std::pair{98, 11.0}, {102, 8.0}, {-1, 0.5}})
          EXPECT_FALSE(covers(x, y)) << segments << ' ' << x;
        EXPECT_EQ(covers(105, 2) && covers(50, -5), side == kFull);
      }
}

// The line's end looks at its first segment, and its left offset reaches over the last one. Only a
// cut that turns aside parts the two sides there.
TEST_F(LineBufferThreads, TheSplitFindsAWayOutOfAHook) {
  add_line({{{0, 0}, {60, 0}, {60, 20}, {54, 20}, {54, 12}}});
  for (const KN_OPTION end : {kRound, kFlat})
    for (const bool tracks : {false, true}) {
      ASSERT_EQ(buffer(10, 0.01, {kLeft, end, kNonPlanar, kAny, tracks}), KN_OK);
      EXPECT_TRUE(covers(57, 10) && covers(30, 5) && covers(50, 8));
      // The last segment runs down at x = 54, so its left is towards x = 60. (52, 15) is only 2
      // away but on its right, and 15 from the first segment.
      EXPECT_FALSE(covers(52, 15) || covers(62, 10) || covers(57, 22) || covers(30, -5));
    }
}

// The first would leave only a pocket. The second coils around its end, which has no way out.
TEST_F(LineBufferThreads, ALineWithoutTwoSidesKeepsItsOutlineAsItWasDissolved) {
  const std::pair<Part, Vertex> cases[] = {
      {{{50, 50}, {52.818, 53.04}, {42.247, 47.722}, {68.05, 48.141}, {72.802, 64.786}},
       {70.24, 61.03}},
      {{{62, 50}, {62, 54}, {58, 54}, {58, 46}, {66, 46}, {66, 58}, {54, 58}, {54, 42}, {90, 42}},
       {80, 47}}};
  // Opened here because inside() is used ahead of the first buffer().
  opened(lines);
  for (const auto& [line, beside] : cases)
    for (const KN_OPTION end : {kRound, kFlat})
      for (const bool tracks : {false, true}) {
        forget_lines();
        add_line({line});
        // A reference, so it shows the count after the call, while `before` keeps the one ahead of
        // it.
        const int32_t& dissolves = inside().buffer.stats.buffer_dissolves;
        const int32_t before = dissolves;
        ASSERT_EQ(buffer(10, 0.01, {kLeft, end, kAny, kAny, tracks}), KN_OK);
        // Each `beside` lies to the left of the last segment, 5 above it in the second case.
        EXPECT_TRUE(covers(60, 50) && covers(beside.x, beside.y));
        // Giving up the split must not cost a second dissolve.
        EXPECT_LE(dissolves, before + 1);  // tracks count their own
      }
}

// All that is nearer to the centre than 45 lies beside the arc, if only across the centre.
TEST_F(LineBufferThreads, OneSideCoversTheInsideOfAFineArc) {
  for (const int vertices : {60, 220}) {
    // The arc turns left through 5 radians at 55 from the centre, and a distance of 100 reaches 45
    // past the centre. The places tried below lie at most 42 from it.
    Part arc;
    for (int i = 0; i <= vertices; ++i) {
      const double angle = 5.0 * i / vertices;
      arc.push_back({55 * std::cos(angle), 55 * std::sin(angle)});
    }
    forget_lines();
    add_line({arc});
    for (const bool tracks : {false, true}) {
      ASSERT_EQ(buffer(100, 0.04, {kLeft, kFlat, kNonPlanar, kAny, tracks}), KN_OK);
      for (int i = 0; i < 100; ++i)
        EXPECT_TRUE(covers(i % 7 * std::cos(i) * 7, i % 7 * std::sin(i) * 7));
      // 1 outside the arc, so on its right.
      EXPECT_FALSE(covers(-56, 0));
    }
  }
}

TEST_F(LineBufferThreads, TheHostMayBufferInAnotherPlace) {
  add_line({{{0, 0}, {100, 0}}});
  add_line({{{0, 50}, {100, 50}}, {{0, 100}, {100, 100}}});
  opened(lines);
  // Doubles X and moves it on the way in, and undoes both on the way out. The shape is overwritten
  // where it lies, so the number of vertices must not change.
  KN_Engine_Register_CB_Transform_Feature_Ex(context, [](void*, void*, bool input, KN_Feature* f) {
    Shape shape = memory_host::read_shape(f->shape);
    for (Part& part : shape.parts)
      for (Vertex& at : part) at.x = input ? at.x * 2 - 5000 : (at.x + 5000) / 2;
    std::ranges::copy(write_shape(shape), f->shape);
    return KN_OK;
  });
  // Areas as the engine sees them, with lines of 200: 200 * 20 is 4000. There are three parts, and
  // the way back halves each area.
  const std::pair<Options, double> cases[] = {
      {{}, 4000 + kCircle}, {{kFull, kFlat}, 4000}, {{kLeft, kRound}, 2000 + kCircle / 2}};
  for (auto [options, area] : cases)
    for (const bool tracks : {false, true}) {
      options.tracks = tracks;
      ASSERT_EQ(buffer(options), KN_OK);
      EXPECT_NEAR(area_of(new_areas), 3 * area / 2, 0.1);
      // A round end reaches 10 past the start in the engine's place, which is 5 in the host's.
      EXPECT_NEAR(output_box().xmin, options.end == kFlat ? 0 : -5, 1e-3);
      // The graph stays in the host's place. In the engine's it would start near -5000.
      EXPECT_GT(graph->params.extent.xmin, -20);
    }
}

TEST_F(LineBufferTest, APartThatLeavesNothingCostsOnlyItself) {
  // The short part could add 0.01 * 20 = 0.2, ten times the tolerance below, so it has to leave
  // nothing. The single vertex of the second line has no flat buffer, which puts that line in the
  // log.
  add_line({{{0, 0}, {100, 0}}, {{0, 50}, {0.01, 50}}});
  add_line({{{0, 80}}});
  ASSERT_EQ(buffer({kFull, kFlat, kNonPlanar}), KN_OK);
  EXPECT_NEAR(area_named(new_areas, "a"), 2000, 0.02);
  EXPECT_TRUE(read("BufferLogFile.txt")
                  .ends_with("Features without buffer output:\n\nFEATURE: 2 RowID: 1000002 "
                             "AuxFid: 0\nATTRIBUTES: name: b \n"));
}

TEST_F(LineBufferTest, AttributesOfEveryTypeAreUnderstood) {
  using memory_host::Value;
  const Shape line{Geometry::polyline, {{{0, 0}, {100, 0}}}}, dot{Geometry::polyline, {{{0, 80}}}};
  // Each of the four number types will do, and so will capitals in the name, which add_line()
  // writes without. The 5 must win over the 10 of the call.
  for (const Value& own : {Value(int32_t{5}), Value(int64_t{5}), Value(5.0F), Value(5.0)}) {
    forget_lines();
    lines.add(line, {{{"BufferDistance", own}}});
    ASSERT_EQ(buffer({}), KN_OK);
    EXPECT_NEAR(output_box().ymax, 5, 1e-3);
  }
  // One vertex with flat ends has no buffer, which gets its row written to the log. The last
  // value, 2 to the power of 40, does not fit in 32 bits.
  lines.add(dot, {{{"a", int16_t{-7}},
                   {"b", 0.5F},
                   {"c", std::vector<uint8_t>{1, 2, 3}},
                   {"d", KN_Time{1, 2, 3, 4, 5, 126, 6, 7, 0}},
                   {"e", int64_t{1} << 40}}});
  ASSERT_EQ(buffer({kFull, kFlat, kNonPlanar}), KN_OK);
  EXPECT_TRUE(read("BufferLogFile.txt")
                  .ends_with("ATTRIBUTES: a: -7 b: 0.500000 c: Type: blob\nValue: Length: 3\n "
                             "d: Type: time\nValue: tm_sec:    1\nValue: tm_min:    2\n"
                             "Value: tm_hour:   3\nValue: tm_mday:   4\nValue: tm_mon:    5\n"
                             "Value: tm_year:   126\nValue: tm_wday:   6\nValue: tm_yday:   7\n"
                             "Value: tm_isdst:  0\n e: 1099511627776 \n"));
}

TEST_F(LineBufferTest, LoopsOfATangledLineThatCoverSomethingStay) {
  // Both tangles are less than 7 across, so a buffer of 10 leaves no hole in either, and two lines
  // make two parts.
  add_line({{{50, 50},
             {49.506, 54.055},
             {51.836, 51.686},
             {48.395, 51.673},
             {49.385, 51.293},
             {45.314, 53.106}}});
  add_line({{{50, 50},
             {49.36, 49.966},
             {49.582, 50.048},
             {49.53, 50.007},
             {48.895, 50.15},
             {49.087, 49.643},
             {48.624, 49.134},
             {48.647, 49.404},
             {48.766, 49.303},
             {49.331, 49.452},
             {49.73, 48.952}}});
  ASSERT_EQ(buffer({kFull, kRound, kNonPlanar}), KN_OK);
  EXPECT_EQ(together(new_areas).parts.size(), 2u);
}

TEST_F(LineBufferTest, ALoopThatRunsBackwardsLeavesTheRestOfItsOutlineWhole) {
  // The stretch from (20, 0) round to (18, 0) goes up on the right and down on the left, against
  // the turn of the loop at x = 0, so it covers nothing at (19, 5). That loop and the other
  // outline must remain.
  add_line({{{0, 0}, {0, 10}, {10, 0}, {20, 0}, {20, 10}, {18, 10}, {18, 0}, {10, 10}, {0, 0}}});
  add_line({box(30, 0, 40, 10)});
  ASSERT_EQ(KN_Buffer_Dissolve(nullptr, opened(lines), opened(new_areas)), KN_OK);
  EXPECT_TRUE(covers(1, 5) && covers(35, 5) && !covers(19, 5) && !covers(25, 5));
}

TEST_F(LineBufferTest, ALineThatTheConnectionCollapsesKeepsItsCircle) {
  // The part of 0.5 is shorter than this tolerance. The place tried is 5 above it, within the
  // distance of 10.
  host.params.xy_tolerance = 1;
  add_line({{{25, 7.5}, {25, 10}}});
  add_line({{{30, 52.5}, {35, 65}, {27.5, 65}}});
  add_line({{{80, 0}, {80, 90}}, {{50, 30}, {50.5, 30}}});  // crossed, so it has several arcs
  add_line({{{70, 80}, {90, 80}}});
  ASSERT_EQ(buffer({}), KN_OK);
  EXPECT_TRUE(covers(25, 3) && covers(50, 35));
}

// A host may divide by the total.
TEST_F(LineBufferTest, NoSequenceStartsBeyondTheTotal) {
  add_line({{{0, 0}, {100, 0}}});
  opened(lines);
  // Static, so that the callback can reach it without a capture, and cleared in case the test is
  // repeated.
  static std::vector<std::pair<int32_t, int32_t>> started;
  started.clear();
  KN_Engine_Register_CB_Start_Sequence(context, [](void*, int32_t number, int32_t total) {
    started.emplace_back(number, total);
    return KN_OK;
  });
  ASSERT_EQ(buffer({}), KN_OK);
  // One zone and the dissolve after it, both told with the full total.
  EXPECT_EQ(started, (std::vector<std::pair<int32_t, int32_t>>{{1, 2}, {2, 2}}));
}

TEST_F(LineBufferTest, Refusals) {
  EXPECT_EQ(buffer({}).code, 217);
  add_line({{{0, 0}, {100, 0}}});
  // Two options are wrong at once in each of the first three calls, and the code tells which is
  // refused first: side, then end, then planarity, then parts.
  EXPECT_EQ(buffer({kFlat, kLeft}).code, 215);
  EXPECT_EQ(buffer({kAny, kLeft, kLeft}).code, 216);
  EXPECT_EQ(buffer({kAny, kAny, kLeft, kLeft}).code, 97);
  EXPECT_EQ(buffer({kAny, kAny, kAny, kLeft}).code, 99);
  EXPECT_EQ(buffer(0, 1, {}).code, 212);
  EXPECT_EQ(buffer(NAN, 1, {}).code, 218);
  EXPECT_EQ(buffer(1, NAN, {}).code, 219);
  // The type of the output is refused ahead of the wrong side, and that of the input ahead of the
  // output's.
  output = &points;
  EXPECT_EQ(buffer({kFlat}).code, 209);
  input = &areas;
  EXPECT_EQ(buffer({}).code, 61);
  EXPECT_EQ(news().find_first_of("+x"), std::string::npos);
}

// ---- Laws

class LineBufferLawThreads : public LineBufferTest {
 protected:
  // The lines, options and places of a law draw in turn from one generator, so a seed repeats its
  // case only while the order of the draws stays as it is.
  double share() { return std::uniform_real_distribution<double>(0, 1)(numbers); }

  // Turns by up to `turn` at each vertex.
  Part wander(int segments, double least_step, double most_step, double turn) {
    // Z climbs by up to 1 at each vertex, and M, from 1, by the length of each step.
    Part line{{20 + 60 * share(), 20 + 60 * share(), 1, 1}};
    for (double heading = 7 * share(); std::ssize(line) <= segments;) {
      const double step = least_step + (most_step - least_step) * share();
      const Vertex at = line.back();
      line.push_back({at.x + step * std::cos(heading), at.y + step * std::sin(heading),
                      at.z + share(), at.m + step});
      heading += turn * (2 * share() - 1);
    }
    return line;
  }

  // Lines that cross, close, double back, repeat vertices and go on from each other. Answers the
  // distance for those that have none of their own.
  double add_random_lines(uint32_t seed) {
    numbers.seed(seed);
    Class* const inputs[] = {&lines, &lines, &lines_z, &lines_m, &arcs};
    input = inputs[numbers() % std::size(inputs)];
    output = numbers() % 3 ? &new_areas : &areas_zm;
    forget_lines();
    // One seed in eight gives lines of up to 900 short steps, and one in three gives lines
    // distances of their own.
    const bool fine = seed % 8 == 7, own = seed % 3 == 2;
    const double step = fine ? 0.5 : 20 * share() + 0.1;
    // From 0.5 to 200 for fine lines, and otherwise from a tenth of the longest step to three
    // times it.
    const double distance = fine ? 0.5 * std::pow(400, share()) : step * std::pow(30, share()) / 10;
    for (int count = 1 + numbers() % (fine ? 2 : 5); count-- > 0;) {
      std::vector<Part> parts;
      for (int more = numbers() % 3 ? 1 : 3; more-- > 0;) {
        Part part = wander(1 + numbers() % (fine ? 900 : 12), 0, step, fine ? 0.6 : 3.2);
        const Vertex earlier = part[numbers() % part.size()];
        if (numbers() % 3 == 0) part.push_back(numbers() % 2 ? part.front() : earlier);
        // Starts where the first part of the line before ends, which lets the two connect.
        if (!fine && numbers() % 3 == 0 && !input->features.empty())
          part.front() = shapes(*input).back().parts[0].back();
        parts.push_back(part);
      }
      add_line(parts, own && numbers() % 4 ? distance * (0.3 + share()) : 0);
      distances.resize(input->features.size());
      const memory_host::Row& row = input->features.rbegin()->second.rows[0];
      // add_line() puts the name first, so a second field is the line's own distance.
      distances.back() = row.size() > 1 ? std::get<double>(row[1].value) : distance;
    }
    return distance;
  }

  // What a result of the last call may miss the truth by.
  double bound(double distance, double chord_height, const Options& options) {
    int32_t circle_points = 0;
    KN_Buffer_Get_NumCirclePoints(distance, chord_height, &circle_points);
    // What remains are the zones: planar output without Z spends one more sequence on the final
    // dissolve, so 3 sequences are 2 zones.
    const int32_t zones = sequences() - (options.planarity != kNonPlanar && !input->has_z);
    // The smaller chord height counts, be it that of the whole distance or that of 36 points on
    // one zone's share.
    const double h = std::min(KN_Buffer_Get_ChordHeight(distance, circle_points),
                              KN_Buffer_Get_ChordHeight(distance / zones, 36));
    // The error is allowed once for each zone and once more, so two zones may be off by three
    // times as much as one step.
    return (zones + 1) * (h + 4 * std::max(2 * h, host.params.xy_tolerance));
  }

  std::vector<Vertex> points_in(const KN_Mbr& box, int count) {
    std::vector<Vertex> all;
    // Braces fix the order of the draws, X before Y, so a seed gives the same places everywhere.
    while (count-- > 0)
      all.push_back(
          {std::lerp(box.xmin, box.xmax, share()), std::lerp(box.ymin, box.ymax, share())});
    return all;
  }

  // Around random vertices of the input.
  std::vector<Vertex> points_near(double reach, int count) {
    const std::vector<Vertex> vertices = dense::samples(together(*input));
    std::vector<Vertex> all;
    while (count-- > 0) {
      const Vertex& at = vertices[numbers() % vertices.size()];
      // A square, so a place may be up to 1.41 times the reach away.
      all.push_back(points_in(KN_Mbr_Widened({at.x, at.y, at.x, at.y}, reach), 1)[0]);
    }
    return all;
  }

  // In the deepest of the shapes.
  static double depth(const Vertex& at, const std::vector<Shape>& all) {
    // With no shapes at all, a place counts as infinitely far outside.
    double deepest = -HUGE_VAL;
    for (const Shape& shape : all) deepest = std::max(deepest, dense::depth(at, shape));
    return deepest;
  }

  std::mt19937 numbers;
  std::vector<double> distances;  // of the lines
};

TEST_F(LineBufferLawThreads, AFullRoundBufferIsTheLandWithinTheDistance) {
  for (const uint32_t seed : dense::seeds(16)) {
    const double distance = add_random_lines(seed), most = std::ranges::max(distances);
    const double chord_height = distance * std::pow(0.01, share()) / 100;
    const Options options{kFull, kRound, numbers() % 2 ? kPlanar : kNonPlanar,
                          numbers() % 2 ? kMulti : kSingle, numbers() % 2 == 0};
    ASSERT_EQ(buffer(distance, chord_height, options), KN_OK) << seed;
    const std::vector<Shape> from = shapes(*input), buffers = shapes(*output);
    // With round ends no line is without a buffer, so the numbers agree.
    if (options.planarity == kNonPlanar && options.parts == kMulti) {
      EXPECT_EQ(buffers.size(), from.size()) << seed;
    }
    double error = 0;
    for (const Vertex& at : points_near(1.5 * most, 150)) {
      // Below zero within the distance of at least one line, each taken with its own. A place on
      // the wrong side counts by how far it is from the true edge.
      double beyond = HUGE_VAL;
      for (std::size_t i = 0; i < from.size(); ++i)
        beyond = std::min(beyond, dense::distance(at, from[i]) - distances[i]);
      if ((depth(at, buffers) > 0) != (beyond < 0)) error = std::max(error, std::abs(beyond));
    }
    EXPECT_LE(error, bound(most, chord_height, options)) << seed;
  }
}

TEST_F(LineBufferLawThreads, PartsAndTracksChangeNoGroundAndPlanarBuffersDoNotOverlap) {
  for (const uint32_t seed : dense::seeds(7)) {
    const double distance = add_random_lines(seed), most = std::ranges::max(distances);
    const KN_OPTION sides[] = {kFull, kLeft, kRight};
    Options options{sides[numbers() % 3], numbers() % 2 ? kRound : kFlat,
                    numbers() % 2 ? kPlanar : kNonPlanar, kMulti};
    const auto run = [&](KN_OPTION parts, bool tracks) {
      options.parts = parts;
      options.tracks = tracks;
      EXPECT_EQ(buffer(distance, distance / 1000, options), KN_OK) << seed;
      return shapes(*output);
    };
    const std::vector<Shape> plain = run(kMulti, false), on_tracks = run(kMulti, true);
    // Threads must change neither the order nor a coordinate, so this comparison is exact.
    EXPECT_TRUE(run(kMulti, true) == on_tracks) << seed;
    EXPECT_EQ(on_tracks.size(), plain.size()) << seed;
    const std::vector<Shape> single = run(kSingle, seed % 2);
    // Follows the run with single parts, so it goes by the zones of that run.
    const double e = bound(most, distance / 1000, options);
    for (const Vertex& at : points_near(most, 60)) {
      // Places within `e` of either edge may fall on either side and are passed over.
      const double deep = depth(at, plain);
      for (const auto* other : {&on_tracks, &single})
        ASSERT_TRUE(std::abs(deep) < e || std::abs(depth(at, *other)) < e ||
                    (depth(at, *other) > 0) == (deep > 0))
            << seed << " at " << at.x << ' ' << at.y << (other == &single ? " single" : " tracks");
      // cover_count() reads the output class, which now holds the single parts.
      ASSERT_TRUE(options.planarity == kNonPlanar || cover_count(at) <= 1) << seed;
    }
  }
}

TEST_F(LineBufferLawThreads, LeftAndRightMakeTheFullBuffer) {
  constexpr double kDistance = 4, kHeight = 0.01;
  for (const uint32_t seed : dense::seeds(12)) {
    numbers.seed(seed);
    input = seed % 3 ? &lines : &lines_z;
    output = seed % 6 ? &new_areas : &areas_zm;
    const int segments = 1 + numbers() % 5;
    // Steps of over twice the distance, and turns of less than a right angle that come to at most
    // 2.5 radians in all, keep the line from coming back to itself, so no place should be on both
    // sides.
    const Part line = wander(segments, 2.1 * kDistance, 30, std::min(1.55, 2.5 / segments));
    Options options{kFull, numbers() % 2 ? kRound : kFlat, numbers() % 2 ? kPlanar : kNonPlanar,
                    kAny, numbers() % 2 == 0};
    const auto run = [&](const Part& part, KN_OPTION side) {
      forget_lines();
      add_line({part});
      options.side = side;
      EXPECT_EQ(buffer(kDistance, kHeight, options), KN_OK) << seed;
      return together(*output);
    };
    const Shape full = run(line, kFull), left = run(line, kLeft), right = run(line, kRight);
    // The right of the reversed line is the left of the line.
    const Shape turned = run(reversed(line), kRight);
    const double e = bound(kDistance, kHeight, options);
    for (const Vertex& at : points_near(1.5 * kDistance, 100)) {
      const double in_left = dense::depth(at, left), in_right = dense::depth(at, right);
      if (std::min(std::abs(in_left), std::abs(in_right)) < e) continue;
      // Where the sides overlap the sum is 2, which fails as well.
      ASSERT_EQ((in_left > 0) + (in_right > 0), dense::depth(at, full) > 0) << seed;
      ASSERT_EQ(in_left > 0, dense::depth(at, turned) > 0) << seed;
    }
  }
}

// How far the line is from a place beside it. Behind its ends there is nothing of it.
double gap_beside(const Vertex& at, const Part& line) {
  double least = HUGE_VAL;
  for (std::size_t i = 1; i < line.size(); ++i) {
    const Vertex &a = line[i - 1], &b = line[i];
    // True if the place is not behind `of` for someone going from `from` to `to`.
    const auto ahead = [&](const Vertex& from, const Vertex& to, const Vertex& of) {
      return (at.x - of.x) * (to.x - from.x) + (at.y - of.y) * (to.y - from.y) >= 0;
    };
    const bool beside = ahead(a, b, a) && ahead(b, a, b);
    // The wedge outside a turn, past one segment and short of the next, where the vertex is
    // nearest. With (0, 0), (10, 0), (10, -10) the place (12, 3) is there, 3.6 from the corner.
    // The ends have no such wedge, so behind them the gap stays infinite unless another stretch is
    // beside the place.
    const bool in_turn = i + 1 < line.size() && ahead(a, b, b) && ahead(line[i + 1], b, b);
    if (beside || in_turn)
      least = std::min(least, dense::distance(at, {Geometry::polyline, {{a, b}}}));
  }
  return least;
}

// Arcs that all but close, bent lines and tangles, of few points and of many.
TEST_F(LineBufferLawThreads, AFlatBufferIsTheLandBesideTheLine) {
  for (const uint32_t seed : dense::seeds(40)) {
    numbers.seed(seed);
    const int segments = seed % 2 ? 1 + numbers() % 12 : 100 + numbers() % 60;
    // At most 6.2 radians in all, just short of the 6.28 of a full turn, so an arc may nearly
    // close but does not run over itself.
    const double turn = 6.2 * share() / segments, step = 200 * share() / segments;
    Part line = wander(segments, step, 1.5 * step, seed % 3 ? 0 : 3 / std::sqrt(segments));
    // Two seeds in three lay the vertices anew on an arc from the same start.
    if (seed % 3)
      for (int i = 1; i <= segments; ++i)
        line[i] = {line[i - 1].x + step * std::cos(i * turn),
                   line[i - 1].y + step * std::sin(i * turn)};
    const double distance = 5 + 60 * share();
    forget_lines();
    add_line({line});
    const Options options{kFull, kFlat, kNonPlanar, kAny, numbers() % 2 == 0};
    ASSERT_EQ(buffer(distance, distance / 1000, options), KN_OK) << seed;
    const Shape from = together(lines), flat = together(new_areas);
    const Shape ends{Geometry::multipoint, {{line.front(), line.back()}}};
    const double e = bound(distance, distance / 1000, options);
    for (const Vertex& at : points_near(1.2 * distance, 200)) {
      const double gap = dense::distance(at, from), depth = dense::depth(at, flat);
      // Needed is what lies within the distance and nearer to the line than to its ends, foreign
      // what has no stretch beside it in reach. Places that are neither, such as one close to an
      // end but beside another stretch, are left open.
      const bool is_needed = gap < std::min(distance, dense::distance(at, ends));
      const bool is_foreign = gap_beside(at, line) > distance;
      if (std::abs(depth) > e && (is_needed || is_foreign)) {
        ASSERT_EQ(depth > 0, is_needed) << seed << " at " << at.x << ' ' << at.y;
      }
    }
  }
}

// ---- Pieces

TEST(LineConnection, ChainsRunOnAsStraightAsTheyCan) {
  struct Case {
    KN_OPTION side;
    std::vector<Part> arcs;  // the Z of a first vertex is the arc's distance
    const char* chains;      // arcs by letter: ' against their direction, * as connectors
  };
  const Part ring{{0, 0}, {0, 5}, {5, 5}, {0, 0}};
  // In the first case c goes on from a almost straight, so b, at a right angle, is left alone. A
  // full buffer may take an arc backwards but one side may not, and an arc that doubles back
  // starts its own chain. At different distances the chain of the smaller one takes the other arc
  // along as a connector.
  const Case cases[] = {
      {kFull, {{{0, 0}, {5, 0}}, {{5, 0}, {5, 5}}, {{5, 0}, {9, 1}}}, "ac b "},
      {kFull, {{{0, 0}, {5, 0}}, {{9, 1}, {5, 0}}}, "ab' "},
      {kLeft, {{{0, 0}, {5, 0}}, {{9, 1}, {5, 0}}}, "a b "},
      {kFull, {{{0, 0}, {5, 0}}, {{5, 0}, {2, 0}}}, "a b "},
      {kLeft, {{{0, 0, 1}, {5, 0}}, {{5, 0, 2}, {9, 1}}}, "ab* b "},
      {kLeft, {{{0, 0, 2}, {5, 0}}, {{5, 0, 1}, {9, 1}}}, "a a*b "},
      {kLeft, {{{0, 0}, {5, 0}}, {{5, 0}, {5, 5}}, {{5, 5}, {0, 0}}}, "ab b*ca* "},
      {kLeft, {ring, {{0, 0}, {-5, 1}}, {{-5, -5}, {0, 0}}}, "c ab "},
  };
  for (const Case& c : cases) {
    KN_LineConnectWork work{c.side, true};
    const auto point = [](const Vertex& at) { return KN_ConnectPoint{int(at.y), int(at.x)}; };
    const auto angle = [](const Vertex& from, const Vertex& to) {
      return ov_buffer_direction(to.x - from.x, to.y - from.y);
    };
    // Both angles point outwards, from the neighbour to the end: for (0, 0) to (5, 0) the start
    // looks to -X and the end to +X. Records count from 1.
    for (int32_t record = 0; const Part& arc : c.arcs)
      work.arcs.push_back({.record = ++record,
                           .points = 2,
                           .values = {arc[0].z, 1},
                           .ends = {point(arc[0]), point(arc.back())},
                           .angles = {angle(arc[1], arc[0]), angle(arc.end()[-2], arc.back())}});
    KN_LineConnectWork_Build(work);
    std::string chains;
    for (KN_ConnectChain chain; KN_LineConnectWork_Next_Chain(work, chain); chains += ' ')
      for (const KN_ConnectLink& link : chain.links)
        (chains += char('a' + link.arc)) += link.reversed ? "'" : link.connector ? "*" : "";
    EXPECT_EQ(chains, c.chains);
    // No entry may be left over once the chains have run out.
    EXPECT_EQ(work.entries_taken, std::ssize(work.entries));
  }
}

TEST(MirroredShapes, TakeValuesBoxAndParentageAlong) {
  std::vector<int32_t> shape = write_shape(
      {Geometry::polyline, {{{1, 5, 9}, {2, 5, 8}}, {{0, 0, 1}, {1, 0, 2}, {3, 2, 3}}}, true});
  std::vector<int32_t> parentage{3, 1, 1, 7, 3, 1, 8, 4, 1, 9};
  KN_Feature line;
  line.shape = shape.data();
  line.parentage = parentage.data();
  KN_KeptShape kept(line);
  // X becomes 10 - X, so 1 and 2 give 9 and 8, and each part is turned round as well. Mirroring
  // alone would swap left and right, and the turn undoes that. In the parentage the 8 and the 9
  // change places.
  kept.mirror(10);
  const std::vector<Part> parts{{{8, 5, 8}, {9, 5, 9}}, {{7, 2, 3}, {9, 0, 2}, {10, 0, 1}}};
  EXPECT_TRUE(memory_host::read_shape(kept.feature().shape).parts == parts);
  // The new box runs from 10 - 3 = 7 to 10 - 0 = 10 in X.
  EXPECT_EQ(KN_Shape_Box_X_Sum(kept.feature().shape), 17);
  const int32_t* const mirrored = kept.feature().parentage;
  EXPECT_EQ(std::vector(mirrored, mirrored + 10), (std::vector{3, 1, 1, 7, 3, 1, 9, 4, 1, 8}));
}

}  // namespace
