#include <cstdlib>

#include "buffer/outline/circle.h"
#include "buffer/outline/runs.h"
#include "buffer/passes/steps.h"
#include "runtime/lent_value.h"
#include "runtime/poll_interval.h"
#include "tests/buffer/buffer_fixture.h"

namespace {

constexpr KN_OPTION kFull = KN_OPTION_SIDE_FULL, kLeft = KN_OPTION_SIDE_LEFT,
                    kRight = KN_OPTION_SIDE_RIGHT;
constexpr KN_OPTION kRound = KN_OPTION_END_ROUND, kFlat = KN_OPTION_END_FLAT;

class OutlinesTest : public BufferTest {
 protected:
  OutlinesTest() { host.params.x_origin = host.params.y_origin = -1000; }

  KN_Status raw(double distance, KN_OPTION side = kAny, KN_OPTION end = kAny, double chord = 1) {
    new_lines.features.clear();
    return KN_Raw_Buffer(&everywhere, opened(lines), opened(new_lines), distance, side, end, chord);
  }
  Part outline() { return together(new_lines).parts.at(0); }

  const KN_Mbr everywhere{-500, -500, 500, 500};
};

TEST(CirclePoints, FollowTheChordHeight) {
  int32_t points = 0;
  for (const auto& [height, expected] : {std::pair{0.1, 70}, {10, 36}, {0, 360}, {-1, 36}}) {
    EXPECT_EQ(KN_Buffer_Get_NumCirclePoints(100, height, &points), KN_OK);
    EXPECT_EQ(points, expected);
  }
  EXPECT_NEAR(KN_Buffer_Get_ChordHeight(100, 70), 0.100693, 1e-6);
  EXPECT_EQ(KN_Buffer_Get_NumCirclePoints(0, 1, &points).code, 212);
  EXPECT_EQ(KN_Buffer_Get_NumCirclePoints(1, 1, nullptr).code, 3);
}

// Its threads and global objects may still make buffers while the process ends.
TEST(CirclePoints, OutliveTheHost) {
  const auto run = [] {
    std::atexit([] { std::_Exit(ov_buffer_circle_table(36)[0] != OvCoord{1, 0}); });
    ov_buffer_circle_table(36);
    std::exit(2);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST_F(OutlinesTest, OfAStraightLine) {
  add(lines, "a", Geometry::polyline, {{{0, 0}, {100, 0}}});
  const struct {
    KN_OPTION side, end;
    std::size_t vertices;
    double area, ymin, ymax;
  } cases[] = {{kAny, kAny, 39, 2000 + kCircle, -10, 10},
               {kLeft, kRound, 23, 1000 + kCircle / 2, 0, 10},
               {kRight, kRound, 23, 1000 + kCircle / 2, -10, 0},
               {kFull, kFlat, 5, 2000, -10, 10},
               {kRight, kFlat, 5, 1000, -10, 0},
               {kLeft, kFlat, 5, 1000, 0, 10}};
  for (const auto& c : cases) {
    ASSERT_EQ(raw(10, c.side, c.end), KN_OK);
    const Part ring = outline();
    EXPECT_EQ(ring.size(), c.vertices);
    EXPECT_EQ(ring.front(), ring.back());
    EXPECT_NEAR(ring_area(ring), c.area, 0.01);
    const auto [low, high] = std::ranges::minmax(ring, {}, &Vertex::y);
    EXPECT_EQ(std::pair(low.y, high.y), std::pair(c.ymin, c.ymax));
  }
  EXPECT_EQ(draw(new_lines.features.begin()->second), " (0 10, 100 10, 100 0, 0 0, 0 10)");
}

TEST_F(OutlinesTest, AskTheHostMeanwhileWhetherToGoOn) {
  Part line;
  for (int i = 0; i < 20'000; ++i) line.push_back({i * 0.005, i % 2 * 0.001});
  add(lines, "a", Geometry::polyline, {line});
  opened(lines);
  static int asked;
  asked = 0;
  KN_Engine_Register_CB_Interrupt_Call(context, [](void*) {
    ++asked;
    return KN_OK;
  });
  const KN_LentValue<int64_t> always(KN_PollInterval, -1);
  ASSERT_EQ(raw(10), KN_OK);
  EXPECT_GT(asked, 10);
}

TEST_F(OutlinesTest, KeepASecondVertexAtTheOriginAndEveryPointOfAnArc) {
  add(lines, "a", Geometry::polyline, {{{0, -10}, {100, -10}}});
  ASSERT_EQ(raw(10, kFull, kFlat), KN_OK);
  EXPECT_EQ(draw(new_lines.features.begin()->second), " (0 -20, 0 0, 100 0, 100 -20, 0 -20)");
  for (const int32_t points : {169, 237, 255, 338, 339}) {
    ASSERT_EQ(raw(10, kFull, kRound, KN_Buffer_Get_ChordHeight(10, points)), KN_OK);
    EXPECT_EQ(std::ranges::max(outline(), {}, &Vertex::x).x, 110) << points;
  }
}

// The vertices of a straight line, two corners and eight points of an arc outside the bend, and one
// crossing inside.
TEST_F(OutlinesTest, HaveTheSameJoinsHoweverLargeTheCoordinates) {
  constexpr double kUnit = 1e13;
  host.params.xy_scale = 1e-6;
  host.params.xy_tolerance = 1e7;
  host.params.x_origin = host.params.y_origin = -1000 * kUnit;
  add(lines, "a", Geometry::polyline, {{{0, 0}, {100 * kUnit, 0}, {100 * kUnit, 100 * kUnit}}});
  const KN_Mbr wide{-500 * kUnit, -500 * kUnit, 500 * kUnit, 500 * kUnit};
  host.params.extent = wide;
  ASSERT_EQ(
      KN_Raw_Buffer(&wide, opened(lines), opened(new_lines), 10 * kUnit, kFull, kRound, kUnit),
      KN_OK);
  EXPECT_EQ(outline().size(), 39u + 2 + 8 + 1);
}

TEST_F(OutlinesTest, OfAPointAClosedLineAndWhatHasNone) {
  add(lines, "dot", Geometry::polyline, {{{5, 5}}});
  ASSERT_EQ(raw(10, kLeft), KN_OK);
  EXPECT_EQ(outline().size(), 37u);

  lines.features.clear();
  add(lines, "ring", Geometry::polyline, {box(0, 0, 100, 100)});
  ASSERT_EQ(raw(10, kFull, kFlat), KN_OK);
  ASSERT_EQ(KN_Buffer_Dissolve(&everywhere, opened(new_lines), opened(new_areas)), KN_OK);
  EXPECT_NEAR(area_of(new_areas), 14000 + kCircle - 6400, 0.01);

  for (const double distance : {0.0, -1.0, std::nan("")})
    EXPECT_EQ(raw(distance), (KN_Status{3, 261}));
  EXPECT_EQ(raw(10, kRound).code, 215);
  EXPECT_EQ(raw(10, kAny, kLeft).code, 216);
  EXPECT_EQ(KN_Buffer_Dissolve(nullptr, opened(lines), opened(new_lines)).code, 46);
  EXPECT_EQ(KN_Copy_Lines(nullptr, opened(areas), opened(new_lines)).code, 61);
  add(lines, "stutter", Geometry::polyline, {{{0, 0}, {5, 5}, {5, 5}, {9, 0}}});
  EXPECT_EQ(raw(10), (KN_Status{3, 269}));
  EXPECT_EQ(news().find('x'), std::string::npos);
}

TEST_F(OutlinesTest, DissolvedTheyCoverWhatIsNearLinesThatCrossAndTurnBack) {
  std::mt19937 numbers(5);
  for (int round = 0; round < 40; ++round) {
    Part line{{50, 50}};
    while (line.size() < 12)
      if (const Vertex at{30.0 + numbers() % 5 * 10, 30.0 + numbers() % 5 * 10}; at != line.back())
        line.push_back(at);
    lines.features.clear();
    new_areas.features.clear();
    add(lines, "a", Geometry::polyline, {line});
    const double distance = 1 + numbers() % 20;
    ASSERT_EQ(raw(distance), KN_OK);
    ASSERT_EQ(KN_Buffer_Dissolve(&everywhere, opened(new_lines), opened(new_areas)), KN_OK);
    const Shape source{Geometry::polyline, {line}};
    const auto beyond = [&](const Vertex& at) { return dense::distance(at, source) - distance; };
    EXPECT_LT(buffer_error(together(new_areas), {0, 0, 100, 100}, beyond), 0.005 * distance + 0.004)
        << round;
  }
}

TEST_F(OutlinesTest, CopiesKeepTheRowsOfTheirFeatures) {
  add(lines, "a", Geometry::polyline, {{{0, 0}, {1, 1}, {1.00001, 1}}, {{2, 2}, {3, 3}}});
  add(lines, "b", Geometry::polyline, {{{4, 4}, {5, 5}}});
  ASSERT_EQ(KN_Copy_Lines(nullptr, opened(lines), opened(new_lines)), KN_OK);
  EXPECT_EQ(drawings(new_lines), (Drawings{"1 a (0 0, 1 1)", "2 a (2 2, 3 3)", "3 b (4 4, 5 5)"}));
}

// The third and fourth vertex of a line whose segments have the sources 11 to 15.
TEST_F(OutlinesTest, AStretchHasTheHeightsAndSourcesOfItsOwnVertices) {
  Shape shape{Geometry::polyline, {{}}, true};
  for (int i = 0; i < 6; ++i) shape.parts[0].push_back({10.0 * i, 50, 100.0 + i});
  std::vector<int32_t> words = write_shape(shape), parentage{5};
  for (int i = 1; i <= 5; ++i) parentage.insert(parentage.end(), {i, 1, 10 + i});
  KN_Feature feature;
  feature.shape = words.data();
  feature.parentage = parentage.data();

  KN_Class& output = *opened(new_lines);
  KN_WorkImage image(inside(), *graph, KN_FTYPE_LINE);
  KN_Buffer_Load_Feature(image, KN_Class_Describe(output), feature);
  const KN_OperationSlot results(inside(), KN_ChannelCache_First_Free_Slot(inside()));
  const auto request = KN_New_Request(inside());
  KN_Request_Setup(*request, KN_Setup::Buffer_Lines_Raw, {.images = {&*image}});
  OvBufferLineResult result;
  ASSERT_EQ(Ovproc_Buffer_Lines(request->control, {2, 1}, OvBufferSide::left, OvBufferEnd::flat,
                                {2, 3, 2}, result),
            KN_OK);
  KN_Write_Buffer_Outlines(*KN_New_Writer(*request, *image), {output, true, false}, {},
                           KN_METHODS_FROM_SOURCE,
                           [&](KN_Feature& line) { KN_Class_Add_Feature(&output, &line); });
  const Feature& written = new_lines.features.begin()->second;
  EXPECT_EQ(draw(written), " (20 52 102, 30 52 103, 30 50 103, 20 50 102, 20 52 102)");
  EXPECT_EQ(written.parentage, (std::vector{1, 3, 1, 13}));
  EXPECT_EQ(result.distance, 2);
}

}  // namespace
