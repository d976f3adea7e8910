/*
 * Dissolves areas into one feature with many parts and checks its outline, its rows, the status
 * and the reported steps. Small boxes drawn by hand go from class to class or from cache to cache,
 * while random dense data go through a session and must obey bounds on area and sources. The
 * session names the sources of a result as pointers to the shapes in the generated data, so those
 * shapes must stay in place while results are compared. Step reports gather in one list that
 * outlives each test, hence it is emptied before counting starts. The tally of features is tried
 * alone.
 */
#include "operations/dissolve.h"

#include "operations/feature_tally.h"
#include "operations/frame.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"

namespace {

// Lives outside the fixture because the callback that fills it is a lambda without captures.
std::vector<std::pair<int32_t, int32_t>> steps;

class DissolveTest : public OperationTest {
 protected:
  // a and b share the edge at x = 10, c and d overlap in a square of 5 by 5, and e stands alone.
  // Together they cover 200 + 175 + 100 = 475.
  void add_boxes() {
    add(fields, "a", Geometry::polygon, {box(0, 0, 10, 10)});
    add(fields, "b", Geometry::polygon, {box(10, 0, 20, 10)});
    add(fields, "c", Geometry::polygon, {box(30, 0, 40, 10)});
    add(fields, "d", Geometry::polygon, {box(35, 5, 45, 15)});
    add(fields, "e", Geometry::polygon, {box(60, 60, 70, 70)});
  }
  void start_counting_steps() {
    start();
    steps.clear();
    KN_Engine_Register_CB_Process_Steps_Completed(context, [](void*, int32_t done, int32_t total) {
      steps.emplace_back(done, total);
      return KN_OK;
    });
  }

  Class& fields = host.add_class("fields", KN_CLASS_AREAS);
  Class& results = host.add_class("results", KN_CLASS_AREAS);
  Class& roads = host.add_class("roads", KN_CLASS_LINES);
};

TEST_F(DissolveTest, MakesOneFeatureWithTheRowsOfAll) {
  add_boxes();
  start_counting_steps();
  ASSERT_EQ(KN_Areas_Dissolve_Into_Feature(nullptr, open_class(fields), open_class(results)),
            KN_OK);
  // Three parts: the edge between a and b is gone though its ends stay as vertices, and c and d
  // meet in the new corners (35, 10) and (40, 5).
  EXPECT_EQ(drawings(results), Drawings{"1 a+b+c+d+e (0 0, 0 10, 10 10, 20 10, 20 0, 10 0)"
                                        " (30 0, 30 10, 35 10, 35 15, 45 15, 45 5, 40 5, 40 0)"
                                        " (60 60, 60 70, 70 70, 70 60)"});
  EXPECT_EQ(steps.back(), std::pair(16, 16));
}

TEST_F(DissolveTest, WritesNothingWithoutAPolygonAndRefusesOtherClasses) {
  add_boxes();
  add(fields, "speck", Geometry::polygon, {box(90, 90, 90.0002, 90.0002)});
  start();
  // The first extent touches no box at all. The second one holds only the speck, which is too
  // small to leave a polygon. Both calls still succeed.
  for (const KN_Mbr area : {KN_Mbr{80, 0, 90, 10}, KN_Mbr{80, 80, 100, 100}})
    EXPECT_EQ(KN_Areas_Dissolve_Into_Feature(&area, open_class(fields), open_class(results)),
              KN_OK);
  EXPECT_EQ(news(), "");
  EXPECT_EQ(KN_Areas_Dissolve_Into_Feature(nullptr, open_class(fields), open_class(roads)).code,
            46);
  EXPECT_EQ(news(), "x");
}

// At the precision of the grid both heaps are one.
TEST_F(DissolveTest, HeapsThatPartAtTheToleranceKeepTheirOwnRows) {
  // Ten rounds give 20 rows. Each heap is nested around a common corner, and the two heaps overlap
  // by only 0.0005, so they must stay two parts of the one feature.
  for (double inset = 0; inset < 5; inset += 0.5) {
    add(fields, "a", Geometry::polygon, {box(10 + inset, 10 + inset, 20, 20)});
    add(fields, "b", Geometry::polygon, {box(19.9995, 19.9995, 30 - inset, 30 - inset)});
  }
  start_counting_steps();
  ASSERT_EQ(KN_Areas_Dissolve_Into_Feature(nullptr, open_class(fields), open_class(results)),
            KN_OK);
  ASSERT_EQ(results.features.size(), 1u);
  EXPECT_EQ(results.features[1].rows.size(), 20u);
  EXPECT_EQ(stored_shape(results.features[1]).parts.size(), 2u);
  EXPECT_EQ(steps.back(), std::pair(16, 16));
}

TEST_F(DissolveTest, FromCacheToCache) {
  add_boxes();
  // Gives the input a parentage, so that its absence from the result below means something.
  fields.features[1].parentage = {1, 1, 2, 7};
  start_counting_steps();
  KN_Class& cls = *open_class(fields);
  const KN_OperationSlot slot(inside(), 2);
  knfeaturecache input(cls, 2), output(cls, 2);
  EXPECT_EQ(KN_Areas_Dissolve_FeatureCache(cls, input, output), KN_OK);
  EXPECT_EQ(output.features, 0);

  KN_Read_Class(cls, nullptr,
                [&](const KN_Feature& area) { knfeaturecache_Add_Feature(input, area); });
  // The count is set by hand to reach the limit without the data: 30,000,000 segments still pass,
  // one more is refused.
  input.segments = 30'000'001;
  EXPECT_EQ(KN_Areas_Dissolve_FeatureCache(cls, input, output).code, 343);
  --input.segments;
  ASSERT_EQ(KN_Areas_Dissolve_FeatureCache(cls, input, output), KN_OK);
  ASSERT_EQ(output.features, 1);
  knfeaturecache_Finish(output);
  const KN_Feature& melted = *knfeaturecache_Get_Feature(output, 1);
  EXPECT_EQ(shape_area(memory_host::read_shape(melted.shape)), 475);
  EXPECT_FALSE(melted.parentage || (melted.rows && *melted.rows));
  EXPECT_TRUE(steps.empty());
}

TEST(DissolveLaws, EverySourceThatDoesNotCollapseIsCoveredAndNamed) {
  for (const uint32_t seed : dense::seeds(250)) {
    dense::Graph data = dense::Random(seed).graph({KN_CLASS_AREAS}, seed % 4 ? 5 : 40);
    data.layers.push_back({KN_CLASS_AREAS});
    dense::Session session(data);
    SCOPED_TRACE(testing::Message() << "seed " << seed << ' ' << data);
    ASSERT_EQ(KN_Areas_Dissolve_Into_Feature(nullptr, session.open(0), session.open(1)), KN_OK);
    const auto& melted = session.classes[1]->features;
    ASSERT_LE(melted.size(), 1u);

    // No vertex moves further than a few tolerances.
    double sum = 0, slack = 0;
    for (const dense::Shape& source : data.layers[0].shapes) {
      sum += shape_area(source);
      // The slack is a band three tolerances wide along each outline. With it, the result covers
      // at most the sum of all sources and at least each single one.
      slack += 3 * data.tolerance * outline_length(source);
    }
    const double area =
        melted.empty() ? 0 : shape_area(memory_host::read_shape(melted.at(1).shape.data()));
    ASSERT_LE(area, sum + slack);
    for (const dense::Shape& source : data.layers[0].shapes) {
      // Such a source may collapse, so nothing is asked of it. For a square this means a side
      // below 12 tolerances.
      if (shape_area(source) < 3 * data.tolerance * outline_length(source)) continue;
      ASSERT_GE(area, shape_area(source) - slack);
      ASSERT_GT(std::ranges::count(session.sources(melted.at(1)), &source), 0);
    }
  }
}

// Areas with heights always take one run.
TEST(DissolveLaws, AHeapBecomesWhatOneRunMakesOfIt) {
  for (const uint32_t seed : dense::seeds(250)) {
    dense::Graph data = dense::Random(seed).graph({KN_CLASS_AREAS}, 60);
    if (!data.roomy) continue;
    data.layers.push_back({KN_CLASS_AREAS});
    SCOPED_TRACE(testing::Message() << "seed " << seed << ' ' << data);
    std::vector<const dense::Shape*> sources;
    dense::Shape expected;
    // The run with heights comes first and sets what the run without them must match.
    for (const bool has_z : {true, false}) {
      for (dense::Shape& shape : data.layers[0].shapes) shape.has_z = has_z;
      dense::Session session(data);
      ASSERT_EQ(KN_Areas_Dissolve_Into_Feature(nullptr, session.open(0), session.open(1)), KN_OK);
      const memory_host::Feature& melted = session.classes[1]->features.at(1);
      const dense::Shape shape = stored_shape(melted);
      if (has_z) {
        sources = session.sources(melted);
        expected = shape;
      }
      ASSERT_EQ(session.sources(melted), sources);
      ASSERT_EQ(shape.parts.size(), expected.parts.size());
      ASSERT_NEAR(shape_area(shape), shape_area(expected),
                  data.tolerance * outline_length(expected));
    }
  }
}

TEST(FeatureTally, CountsAFeatureOnlyAfterItsOneFirstMeeting) {
  KN_FeatureTally tally;
  // In the first tile 7 comes three times, so only 9 counts. In the last one 7, 9 and 11 were met
  // before, which leaves 12 and 13. Having been met, 7 never counts later, even where it comes
  // once.
  const std::pair<std::vector<int64_t>, int32_t> tiles[] = {
      {{7, 9, 7, 7}, 1}, {{11}, 1}, {{}, 0}, {{7, 9, 9, 11, 12, 13}, 2}};
  for (const auto& [met, expected] : tiles) {
    for (const int64_t id : met) tally.add(id);
    EXPECT_EQ(tally.count_new(), expected);
  }
}

}  // namespace
