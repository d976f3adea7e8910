/*
 * Tests the random levels of the skip lists, the left-to-right list of segments that a sweep
 * crosses, and the set of triples, largely against simple models: computed x positions, a std::map
 * by column and a std::set of tuples. A segment enters the store of a StoreRun first, and its half
 * then goes to ov_sweep_insert together with the list head. The node that comes back answers
 * neighbour queries until it is removed. Random input has fixed seeds, so a failure can be
 * repeated.
 */
#include "ovproc/base/sweep_list.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <tuple>

#include "ovproc/base/level_list.h"
#include "ovproc/base/triple_set.h"
#include "tests/ovproc/store_fixture.h"

namespace {

// Runs repeat because each starts the level generator anew.
TEST(LevelList, DrawsTheSameLevelsInEveryRun) {
  StoreRun run;
  // Adding the frame in the constructor may already have drawn levels, so the generator is started
  // again to make draw 1 its first.
  ov_yskip_init_levels(run.work);
  int32_t first_draw[kListLevels + 1] = {};
  std::vector<uint32_t> seeds;
  for (int32_t draw = 1; draw <= 289; ++draw) {
    int32_t& first = first_draw[ov_draw_level(run.work.store)];
    // Draws count from 1, so 0 can stand for a level that has not come up yet.
    if (first == 0) first = draw;
    if (draw <= 4) seeds.push_back(run.work.store.seed);
  }
  EXPECT_EQ(seeds, (std::vector<uint32_t>{2466691293, 3940899865, 1917510821, 2919985217}));
  EXPECT_EQ(first_draw[1], 1);
  EXPECT_EQ(first_draw[2], 2);
  EXPECT_EQ(first_draw[3], 18);
  EXPECT_EQ(first_draw[4], 289);
}

struct Segment {
  OvPoint low, high;
};

// Segments of a grid, sheared a little so that none is level and points at one height come from the
// left, as the sweep meets them.
std::vector<Segment> grid_segments(int64_t side) {
  std::vector<Segment> segments;
  // With side 4, point 6 is {2, 1002}: column 2, row 1, and a height raised by its column. Heights
  // grow with k, so a < b in the loops below makes the first point the lower one.
  const auto point = [&](int64_t k) { return OvPoint{k % side, 1000 * (k / side) + k % side}; };
  for (int64_t a = 0; a < side * side; ++a) {
    for (int64_t b = a + 1; b < side * side; ++b) segments.push_back({point(a), point(b)});
  }
  return segments;
}

// Undoes the shear, so {2, 1002} becomes {2, 1} again. The store gets these plain points, level
// segments included, and the list has to order them as if they were sheared.
OvPoint unsheared(const OvPoint& p) {
  return {p.x, (p.y - p.x) / 1000};
}

// Whether two segments have more in common than end points of both.
bool overlap(const Segment& s, const Segment& t) {
  const int s1 = ov_orientation(t.low, s.low, s.high), s2 = ov_orientation(t.high, s.low, s.high);
  const int t1 = ov_orientation(s.low, t.low, t.high), t2 = ov_orientation(s.high, t.low, t.high);
  // On one line, the segments overlap only if their heights share more than a point, hence the
  // strict comparisons.
  if (s1 == 0 && s2 == 0) return s.low.y < t.high.y && t.low.y < s.high.y;
  const bool shared = s.low == t.low || s.high == t.high || s.low == t.high || s.high == t.low;
  // Segments that are not on one line have nothing else in common once they share an end. Products
  // of 0 count as well, so an end that touches the inside of the other segment is an overlap.
  return !shared && s1 * s2 <= 0 && t1 * t2 <= 0;
}

// The division needs a segment that is not level, which the shear guarantees.
double x_at(const Segment& s, double y) {
  const double share = (y - s.low.y) / (s.high.y - s.low.y);
  return s.low.x + share * (s.high.x - s.low.x);
}

TEST(SweepList, FindsTheTrueSideOfEveryPair) {
  const std::vector<Segment> segments = grid_segments(4);
  int pairs = 0;
  for (const Segment& stored : segments) {
    StoreRun run;
    OvSweepNode* head = ov_sweep_new_list(run.work);
    const OvSweepNode* first =
        ov_sweep_insert(run.work, head, run.add(unsheared(stored.low), unsheared(stored.high)));
    for (const Segment& added : segments) {
      // A sweep inserts a segment at its low end, so the stored one must be crossed at that height
      // and not end there.
      if (added.low.y < stored.low.y || added.low.y >= stored.high.y) continue;
      if (overlap(stored, added)) continue;
      ++pairs;
      // Halfway up the heights both segments cover, so their x differ even when they start at the
      // same point.
      const double y = (added.low.y + std::min(added.high.y, stored.high.y)) / 2.0;
      OvSweepNode* second =
          ov_sweep_insert(run.work, head, run.add(unsheared(added.low), unsheared(added.high)));
      EXPECT_EQ(ov_sweep_left(second) == first, x_at(stored, y) < x_at(added, y));
      // Leaves the stored segment alone in the list for the next pair.
      ov_sweep_remove(run.work, second);
    }
    ov_sweep_free_list(run.work, head);
  }
  // The exact number shows that the two filters above did not skip more pairs than they should.
  EXPECT_EQ(pairs, 3598);
}

// One segment in each column: at any height the list holds those that cross it, from left to right.
TEST(SweepList, KeepsNeighboursDuringASweep) {
  StoreRun run;
  std::mt19937 random(3);
  for (int64_t k = 0; k < 400; ++k) {
    const int64_t low = random() % 1000, height = 1 + random() % 1000;
    // Column k covers x from 10k to 10k + 9, so no two segments meet, and x / 10 gives back k at
    // either end.
    run.add({10 * k, low}, {10 * k + 9, low + height});
  }
  OvSweepNode* head = ov_sweep_new_list(run.work);
  std::map<int64_t, OvSweepNode*> model;
  for (OvHalfSegment* half : run.halves()) {
    const int64_t column = half->at().x / 10;
    // The first half of a segment is met at its low end and the other at its high end, so each
    // node is inserted before it is removed.
    if (half->is_first()) {
      model[column] = ov_sweep_insert(run.work, head, half);
    } else {
      ov_sweep_remove(run.work, model[column]);
      model.erase(column);
    }
    const OvSweepNode* before = nullptr;
    for (const auto& [at, node] : model) {
      ASSERT_EQ(ov_sweep_left(node), before);
      before = node;
    }
    // The last node has nothing to its right, and in an empty list the same holds for the head.
    ASSERT_EQ(ov_sweep_right(before ? before : head), nullptr);
  }
  ov_sweep_free_list(run.work, head);
}

TEST(SweepList, EndsTheRunOnAStoreThatIsNotPlanar) {
  StoreRun run;
  const auto status = [&](const OvHalfSegment* a, OvHalfSegment* b) {
    OvSweepNode* head = ov_sweep_new_list(run.work);
    ov_sweep_insert(run.work, head, const_cast<OvHalfSegment*>(a));
    try {
      ov_sweep_insert(run.work, head, b);
    } catch (const KN_RunEnd& end) {
      return end.status;
    }
    return 0;
  };
  OvHalfSegment* a = run.add({0, 0}, {10, 10});
  // These two cross at {5, 5}. Below, the same half is inserted twice, which ends the run with
  // another status.
  EXPECT_EQ(status(a, run.add({10, 0}, {0, 10})), 167);
  EXPECT_EQ(status(a, a), 146);
}

TEST(TripleSet, HoldsEachTripleOnceInOrder) {
  StoreRun run;
  OvTripleSet* set = ov_tripleset_new(run.work);
  std::set<std::tuple<int32_t, int32_t, int32_t>> model;
  std::mt19937 random(4);
  for (int k = 0; k < 3000; ++k) {
    // There are 3 * 40 * 20 = 2400 possible triples, so 3000 insertions must repeat some of them.
    const int32_t kind = random() % 3, a = random() % 40 - 20, b = random() % 20 - 10;
    ++ov_tripleset_find_or_insert(run.work, set, kind, a, b)->count;
    model.insert({kind, a, b});
  }
  EXPECT_EQ(ov_tripleset_size(set), static_cast<int32_t>(model.size()));
  OvTriple* triple = ov_tripleset_first(set);
  int32_t count = 0;
  for (const auto& expected : model) {
    ASSERT_EQ(std::tie(triple->kind, triple->a, triple->b), expected);
    count += triple->count;
    triple = ov_tripleset_next(triple);
  }
  EXPECT_EQ(triple, nullptr);
  // The counts add up to the number of insertions, so a new triple starts at 0 and a repeated one
  // is found again.
  EXPECT_EQ(count, 3000);
  ov_tripleset_free(run.work, set);
}

}  // namespace
