/*
 * Checks how segments are cut where they cross, touch or come close. A test puts segments into a
 * SegmentRun, sizes the grid and runs a single pass, then compares the segments left with worked
 * ones or with a count. The tests on crowded cells run make_planar as a whole, to see when too
 * many segments in a cell end the run. The last test takes the repair pass, which leaves mere
 * nearness alone.
 */
#include "ovproc/crack/crack.h"

#include <gtest/gtest.h>

#include "tests/support/segment_run.h"

namespace {

// What one pass over two segments finds and cuts.
TEST(CrackPass, CutsWhereSegmentsMeet) {
  // The status and the split flag are separate answers: ends that will merge make the store
  // unstable although nothing is cut.
  struct Case {
    const char* what;
    Segment a, b;
    int32_t iteration;
    OvCrackStatus status;
    std::vector<Segment> result;  // empty: as before
  };
  const Segment level{{0, 0}, {100, 0}};
  // An end 3 above the level segment does nothing; at 2 or 1 the segment is cut at the foot, (50,
  // 0), while the end itself stays put. The steep segment from (2, -1) to (0, 80) crosses y = 0 at
  // x = 1.98, rounded to 2, which is so near an end that the cut is put off through iteration 6
  // and made in iteration 7.
  const Case cases[] = {
      {"a common end", level, {{100, 0}, {150, 80}}, 1, OvCrackStatus::stable, {}},
      {"too far off", level, {{50, 3}, {50, 80}}, 1, OvCrackStatus::stable, {}},
      {"an end beside a segment",
       level,
       {{50, 2}, {50, 80}},
       1,
       OvCrackStatus::stable_splits,
       {{{0, 0}, {50, 0}}, {{50, 0}, {100, 0}}, {{50, 2}, {50, 80}}}},
      {"so near that it will move",
       level,
       {{50, 1}, {50, 80}},
       1,
       OvCrackStatus::foot_splits,
       {{{0, 0}, {50, 0}}, {{50, 0}, {100, 0}}, {{50, 1}, {50, 80}}}},
      {"an end on it",
       level,
       {{50, 0}, {50, 80}},
       1,
       OvCrackStatus::unstable,
       {{{0, 0}, {50, 0}}, {{50, 0}, {50, 80}}, {{50, 0}, {100, 0}}}},
      {"an end on it, too near its end to be fitted",
       level,
       {{-50, 0}, {2, 0}},
       1,
       OvCrackStatus::foot_splits,
       {{{-50, 0}, {0, 0}}, {{0, 0}, {2, 0}}, {{2, 0}, {100, 0}}}},
      {"ends that will merge", level, {{101, 0}, {200, 0}}, 1, OvCrackStatus::unstable, {}},
      {"a crossing",
       level,
       {{40, -10}, {60, 10}},
       3,
       OvCrackStatus::unstable,
       {{{40, -10}, {50, 0}}, {{0, 0}, {50, 0}}, {{50, 0}, {60, 10}}, {{50, 0}, {100, 0}}}},
      {"a crossing near ends waits", level, {{2, -1}, {0, 80}}, 6, OvCrackStatus::unstable, {}},
      {"but not for ever",
       level,
       {{2, -1}, {0, 80}},
       7,
       OvCrackStatus::unstable,
       {{{2, -1}, {2, 0}}, {{0, 0}, {2, 0}}, {{2, 0}, {0, 80}}, {{2, 0}, {100, 0}}}},
  };
  for (const Case& c : cases) {
    SegmentRun run;
    run.add({c.a, c.b});
    // Read back from the store rather than taken from the case, so that both lists come in the
    // same order.
    const std::vector<Segment> before = run.segments();
    ov_ugrid_size(run.work);
    bool split = false;
    EXPECT_EQ(ov_crack_run(run.work, c.iteration, true, split), c.status) << c.what;
    EXPECT_EQ(split, !c.result.empty()) << c.what;
    EXPECT_EQ(run.segments(), c.result.empty() ? before : c.result) << c.what;
  }
}

// The slanted line is cut where the sweep stands. One piece then covers the level segment that ends
// there too, and the sweep must go back for it.
TEST(CrackPass, APieceOverAnotherSegmentIsCutInTheSamePass) {
  SegmentRun run;
  run.add({{{2, 5}, {3, 5}}, {{1, 5}, {8, 6}}, {{1, 6}, {3, 7}}});
  ov_ugrid_size(run.work);
  bool split = false;
  ov_crack_run(run.work, 1, false, split);
  // At x = 2 and x = 3 the slanted line is at y = 5.14 and 5.29, both rounded to 5. Its middle
  // piece falls on the level segment, and the two are left as one.
  const std::vector<Segment> result{
      {{1, 5}, {2, 5}}, {{2, 5}, {3, 5}}, {{3, 5}, {8, 6}}, {{1, 6}, {3, 7}}};
  EXPECT_EQ(run.segments(), result);
}

TEST(CrackPass, PiecesCarryWhatTheSegmentCarried) {
  SegmentRun run(OvKind::line);
  OvWorkArea& work = run.work;
  KN_PoolSet& pools = work.pools;
  run.params.markers.per_feature = true;
  run.params.layer_count = 2;
  run.params.layers[1].type = OvKind::point;
  const OvClassKey line = ov_make_key(pools, 1, 5), point = ov_make_key(pools, 2, 6);
  OvClassList left{}, self{};
  ov_classlist_insert(pools, left, 7);
  ov_classlist_insert(pools, self, -line);
  ov_classlist_insert(pools, self, point);
  // Makes a list with a single visit by the line; only z differs between the two ends, so that the
  // value halfway can be told.
  const auto visit = [&](int64_t z) {
    auto* list = ov_take<OvAttrList>(pools, OV_POOL_LIST_HEADER);
    auto* entry = ov_take<OvVertexAttr>(pools, OV_POOL_VERTEX_ATTR);
    *entry = {
        .next = nullptr, .z = z, .m = OV_GRID_NULL, .sequence = 1, .key = line, .point_id = 0};
    *list = {entry, entry};
    return list;
  };
  OvEnd from{.at = {0, 0}, .weight = 2, .attrs = visit(10), .end_piece = true};
  OvEnd to{.at = {0, 100}, .weight = 4, .attrs = visit(30)};
  ov_store_add_segment(work, from, to,
                       {.left = &left, .self = &self, .number = 9, .kind = kLeftOnlySegment});
  run.add({-50, 50}, {50, 50});

  ov_ugrid_size(work);
  bool split = false;
  ov_crack_run(work, 1, true, split);
  int32_t pieces = 0;
  for (const OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    // Number 9 marks the pieces of the upright segment, and taking first halves only counts each
    // piece once.
    if (half->segment()->number != 9 || !half->is_first()) continue;
    ++pieces;
    EXPECT_EQ(half->segment()->kind, kLeftOnlySegment);
    EXPECT_TRUE(ov_classlist_equal(&half->segment()->classes->left, &left));
    EXPECT_TRUE(ov_classlist_equal(half->segment()->classes->self, &self));
    // Only the end that was marked at the start keeps the mark; the ends made by the cut must not
    // get it.
    EXPECT_EQ(half->end_piece, half->at().y == 0);
  }
  EXPECT_EQ(pieces, 2);

  // There is no test for the end of the store, as the search relies on the cut having made this
  // vertex.
  const OvHalfSegment* half = ov_yskip_first_inside(work);
  while (half->at() != OvPoint{0, 50}) half = ov_yskip_next(work, half);
  const OvVertex& middle = *half->vertex;
  EXPECT_EQ(middle.uses, 4);
  EXPECT_EQ(middle.weight, 3 + 1);  // what the two segments weigh there
  ASSERT_TRUE(middle.classes);
  // The vertex has the line's key alone, without the minus sign it has in the self list, and the
  // key from the point layer is left out.
  EXPECT_EQ(middle.classes->first->key, line);
  EXPECT_EQ(middle.classes->last->key, line);
  ASSERT_TRUE(middle.attrs);
  // Halfway between 10 and 30.
  EXPECT_EQ(middle.attrs->first->z, 20);
}

// Long segments come in several sweeps, and none may miss another one.
TEST(CrackPass, CutsAGridOfLongLinesOverShortOnesEverywhere) {
  constexpr int64_t kLines = 100, kGap = 20'000, kShort = 2000;
  SegmentRun run;
  for (int64_t i = 1; i <= kLines; ++i) {
    run.add({i * kGap, 0}, {i * kGap, (kLines + 1) * kGap});
    run.add({0, i * kGap}, {(kLines + 1) * kGap, i * kGap});
  }
  int64_t crossing = 0, apart = 0;
  for (int64_t x = kGap / 2; x < kLines * kGap; x += kGap) {
    for (int64_t y = kGap / 4; y < kLines * kGap; y += kGap / 2) {
      // The first column is left out because no upright line stands at x = 0 for its segments to
      // cross.
      const bool crosses = y / kGap % 2 == 0 && x > kGap;
      run.add({x - (crosses ? kGap / 2 + kShort : 0), y}, {x + kShort, y + 100});
      ++(crosses ? crossing : apart);
    }
  }
  ov_ugrid_size(run.work);
  bool split = false;
  ov_crack_run(run.work, 1, false, split);
  // Each of the 200 long lines is cut by 100 others into 101 pieces. A crossing short segment
  // becomes two pieces and adds one to the line it crosses, which makes 3; one that lies apart
  // stays whole.
  EXPECT_EQ(std::ssize(run.segments()), 2 * kLines * (kLines + 1) + 3 * crossing + apart);
}

// It meets them one after the other while each leaves the cell, which keeps many in another way.
TEST(CrackPass, OneEndCutsAllThatACellHolds) {
  // The upright segment ends 1 above the topmost line and at most 59 above the lowest. It must cut
  // each line once and stay whole itself, hence twice the lines plus one.
  for (int64_t lines = 1; lines < 60; ++lines) {
    SegmentRun run(OvKind::area, 100);
    for (int64_t y = 0; y < lines; ++y) run.add({0, y}, {9000, y});
    run.add({4500, lines}, {4500, 9000});
    ov_ugrid_size(run.work);
    bool split = false;
    ov_crack_run(run.work, 1, false, split);
    EXPECT_EQ(std::ssize(run.segments()), 2 * lines + 1);
  }
}

// Lines so dense that a cell holds more segments than a first pass takes.
class CrowdedCell : public testing::Test {
 protected:
  CrowdedCell() {
    for (int64_t i = 0; i < 10050; ++i) run.add({100 * i, 0}, {100 * i, 50});
    run.add({1 << 30, 1 << 30}, {1 << 30, 0});  // makes the cells wide
  }
  SegmentRun run;
};

TEST_F(CrowdedCell, EndsTheRunUnlessItMayRetry) {
  EXPECT_EQ(run.make_planar(), OV_CRACK_OVERFLOW);
  // With this retry mode the run is still refused, and the tolerance has not been raised. Only the
  // option to refine the grid lets it through, with cells a twentieth as wide.
  run.params.request.CrackRetryMode = 2;
  EXPECT_EQ(run.make_planar(), OV_CRACK_OVERFLOW);
  EXPECT_EQ(run.params.xy_used, kMinXYGridTolerance);

  const int64_t spacing = run.work.grid.x_spacing;
  EXPECT_EQ(run.make_planar({.refines_grid = true}), 0);
  EXPECT_EQ(run.work.grid.x_spacing, spacing / 20);
  EXPECT_EQ(run.params.xy_used, kMinXYGridTolerance);
}

TEST_F(CrowdedCell, LeavesOtherRunsAlone) {
  const std::vector<Segment> before = run.segments();
  run.params.request.CrackRetryMode = OV_RETRY_WITH_TOLERANCE;
  // The lines do not touch, so a run that gets through has nothing to cut and must leave both
  // segments and tolerance as they were.
  EXPECT_EQ(run.make_planar(), 0);
  EXPECT_EQ(run.params.xy_used, kMinXYGridTolerance);
  EXPECT_EQ(run.segments(), before);
}

// Lines that run through all of a tile crowd its quarters too, and no grid parts them.
TEST(CrackPass, TakesTheCrowdedCellsOfADividedTile) {
  SegmentRun run;
  for (int64_t i = 0; i < 10050; ++i) run.add({100 * i, 0}, {100 * i, 1 << 30});
  EXPECT_EQ(run.make_planar(), OV_CRACK_OVERFLOW);
  // Once the grid counts as refined, the same crowd is accepted, and the spacing is not reduced
  // again.
  run.params.grid_refined = true;
  const int64_t spacing = run.work.grid.x_spacing;
  EXPECT_EQ(run.make_planar(), 0);
  EXPECT_EQ(run.work.grid.x_spacing, spacing);
}

TEST(CrackPass, RepairCutsOnlyWhatCrossesOrTouches) {
  SegmentRun run;
  const std::vector<Segment> segments{
      {{0, 0}, {100, 0}}, {{50, 1}, {50, 80}}, {{101, 0}, {150, 9}}};
  run.add(segments);
  ov_ugrid_size(run.work);
  // A gap of 1, below the level segment's middle as well as past its end, is enough for an
  // ordinary pass to act on, but not for this one.
  EXPECT_FALSE(ov_crack_crossings(run.work));
  EXPECT_EQ(run.segments().size(), 3u);
  run.add({2, -1}, {0, 80});
  EXPECT_TRUE(ov_crack_crossings(run.work));
  // The crossing near the ends is cut at once, without waiting for later iterations: both segments
  // become two.
  EXPECT_EQ(run.segments().size(), 6u);
  run.add({70, 0}, {99, 0});
  EXPECT_TRUE(ov_crack_crossings(run.work));
  // The added segment lies on the piece from 2 to 100, which is cut at 70 and 99. Its middle part
  // coincides with the newcomer, so there are only two more.
  EXPECT_EQ(run.segments().size(), 8u);
}

}  // namespace
