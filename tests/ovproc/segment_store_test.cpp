/*
 * Runs the segment store through randomized and hand-made sequences of adding, cutting, taking and
 * merging segments, and compares the result with a model or with lists worked out by hand. A
 * segment is stored as two halves, one at each end, and a walk over the halves shows their order,
 * while vertices and class records carry use counts that have to match what refers to them. Adding
 * returns the half at the starting point, or null when an equal segment was there and took over
 * the attributes. Taking a segment out leaves it in a separate object, whose sides may be used
 * again before it is dropped.
 */
#include "ovproc/base/segment_store.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <set>

#include "tests/ovproc/store_fixture.h"

namespace {

using Keys = std::vector<OvClassKey>;
using Points = std::vector<OvPoint>;

// Layers count from 1, so a key in layer 1 is the bare feature number: key(1, 5) is 5. That is why
// many tests below write plain numbers for keys.
constexpr OvClassKey key(int32_t layer, int32_t feature) {
  return (layer - 1) << kFeatureBits | feature;
}

// The order of directions at a point: what ends there from the left over below to the right, then
// what begins there from the left over above to the right.
double turn(OvPoint direction) {
  // A horizontal direction to the left counts as ending here, since of two points in one row the
  // left one comes first.
  const bool ends = direction.y < 0 || (direction.y == 0 && direction.x < 0);
  const double angle = std::atan2(direction.y, direction.x);
  // Growing values follow the order. For what ends, (-1,0) gives -10, below the other values,
  // which lie between -2 pi and -pi: (-1,-1) gives about -5.5 and (1,-1) about -3.9. What begins
  // comes out above 0: (-1,1) gives about 0.8 and (1,0) gives pi.
  if (ends) return direction.y == 0 ? -10 : angle - M_PI;
  return -angle + M_PI;
}

OvPoint direction(const OvHalfSegment& half) {
  return {half.partner()->at().x - half.at().x, half.partner()->at().y - half.at().y};
}

// The store holds what the model says, in order, with each vertex and class record counted.
void expect_sound(StoreRun& run, const std::set<std::pair<uint32_t, uint32_t>>& model,
                  uint32_t side) {
  const std::vector<OvHalfSegment*> halves = run.halves();
  ASSERT_EQ(halves.size(), 2 * model.size());
  // Uses are counted anew from the walk and compared at the end with the counts that the store
  // keeps, so a count that leaks or drops too early shows up here.
  std::map<std::pair<int64_t, int64_t>, OvVertex*> vertices;
  std::map<OvVertex*, int32_t> vertex_uses;
  std::map<OvClassRecord*, int32_t> record_uses;
  for (std::size_t k = 0; k < halves.size(); ++k) {
    const OvHalfSegment& half = *halves[k];
    const OvPoint& at = half.at();
    if (k > 0) {
      const OvHalfSegment& before = *halves[k - 1];
      ASSERT_EQ(ov_yskip_prev(run.work, &half), &before);
      ASSERT_FALSE(ov_point_before(at, before.at()));
      if (at == before.at()) {
        // Angles go through doubles, so equal directions need a tolerance. It hides no wrong
        // order: with coordinates up to 39, two different directions are at least 1/3042 apart.
        ASSERT_LE(turn(direction(before)), turn(direction(half)) + 1e-9);
      }
    }
    // The first half met at a point sets its vertex; later halves at that point must have the same
    // one.
    ASSERT_EQ(vertices.try_emplace({at.x, at.y}, half.vertex).first->second, half.vertex);
    ++vertex_uses[half.vertex];
    // Both halves belong to one segment, so its class record is counted at the first half only.
    // The model too holds a segment once, with its lower end first.
    if (!half.is_first()) continue;
    ++record_uses[half.segment()->classes];
    const OvPoint& to = half.partner()->at();
    ASSERT_TRUE(model.count({at.y * side + at.x, to.y * side + to.x}));
  }
  for (const auto& [vertex, uses] : vertex_uses) ASSERT_EQ(vertex->uses, uses);
  // The entry that ov_yskip_first returns is not among the halves walked above, yet its class
  // record is held twice more than those segments account for.
  record_uses[ov_yskip_first(run.work)->segment()->classes] += 2;
  for (const auto& [record, uses] : record_uses) ASSERT_EQ(record->uses, uses);
}

TEST(SegmentStore, KeepsItsOrderWhileSegmentsComeAndGo) {
  // Side 3 has only 9 points and 36 possible segments, so nearly everything meets a duplicate or a
  // shared vertex; side 40 has 1600 points and gives long walks.
  for (uint32_t side : {3u, 7u, 40u}) {
    StoreRun run;
    OvClassList* lists[] = {run.list({1}), run.list({2}), run.list({1, 2})};
    std::set<std::pair<uint32_t, uint32_t>> model;
    std::mt19937 random(side);
    int32_t cuts = 0;
    for (int step = 0; step < 6000; ++step) {
      // Of 2000 steps the first 1200 only add; after that about one in four still adds while the
      // others cut or remove, so the store grows and shrinks three times.
      const bool grows = step % 2000 < 1200;
      if (grows || random() % 4 == 0) {
        uint32_t a = random() % (side * side), b = random() % (side * side);
        if (a == b) continue;
        // A number stands for a point row by row: with side 7, 17 is x = 3, y = 2. The ends go in
        // as drawn, in either direction, and are swapped only afterwards for the model, so turning
        // is tested as well.
        const bool added = run.add({a % side, a / side}, {b % side, b / side},
                                   {.left_mask = 1, .left = lists[random() % 3]});
        if (a > b) std::swap(a, b);
        ASSERT_EQ(added, model.insert({a, b}).second);
      } else if (!model.empty()) {
        const std::vector<OvHalfSegment*> halves = run.halves();
        OvHalfSegment* half = halves[random() % halves.size()];
        // The model's pairs start at the lower end, so the half that stands there is needed before
        // the numbers are read.
        if (!half->is_first()) half = half->partner();
        const auto number = [side](const OvPoint& at) {
          return static_cast<uint32_t>(at.y * side + at.x);
        };
        // Both numbers are read before the cut, because the segment is gone from the store
        // afterwards, whichever branch is taken.
        const uint32_t a = number(half->at()), b = number(half->partner()->at());
        const uint32_t middle = random() % (side * side);
        OvEnd cut{.at = {middle % side, middle / side}};
        if (ov_store_cut_segment(run.work, half, cut)) {
          // Both pieces must be new to the model, so a cut has to be refused at an end of the
          // segment or where one of the pieces is already stored.
          ASSERT_TRUE(model.insert({a, middle}).second && model.insert({middle, b}).second);
          ++cuts;
        } else {
          OvTakenSegment taken = ov_store_take_segment(run.work, half);
          // A taken segment still holds its use of both vertices. Nothing is put back here, so the
          // uses are given up by hand; otherwise expect_sound would find the counts too high.
          for (OvVertex* vertex : taken.vertex) --vertex->uses;
          ov_store_drop_taken(run.work, taken);
        }
        model.erase({a, b});
      }
      if (step % 500 == 499) {
        // An ASSERT inside a helper leaves only that helper, so the wrapper is needed to stop the
        // test as well.
        ASSERT_NO_FATAL_FAILURE(expect_sound(run, model, side));
      }
    }
    // Random middles are often refused; without a single accepted cut the branch above would have
    // tested nothing.
    EXPECT_GT(cuts, 0);
  }
}

// Parts of the index run empty and fill again with what lies lower than before.
TEST(SegmentStore, KeepsItsOrderWhileBandsEmptyAndFill) {
  // Each band covers ten rows of its own, band 7 the rows 70 to 79, so emptying one clears a whole
  // stretch of the order between its neighbours.
  constexpr int32_t kBands = 100;
  std::mt19937 random(3);
  StoreRun run;
  std::vector<OvHalfSegment*> bands[kBands];
  for (int32_t round = 0; round < 1500; ++round) {
    const int32_t band = random() % kBands;
    // The halves were kept from an earlier round, so they have to stay valid while other segments
    // come and go.
    for (OvHalfSegment* half : bands[band]) {
      OvTakenSegment taken = ov_store_take_segment(run.work, half);
      ov_store_drop_taken(run.work, taken);
    }
    bands[band].clear();
    for (int32_t k = 0; k < 200; ++k) {
      const OvPoint at{static_cast<int64_t>(random() % 1000),
                       static_cast<int64_t>(band * 10 + random() % 10)};
      // A repeated point gives null and is left out, or the same segment would be taken twice in a
      // later round.
      if (OvHalfSegment* half = run.add(at, {at.x + 1, at.y})) bands[band].push_back(half);
    }
    if (round % 50) continue;
    const std::vector<OvHalfSegment*> halves = run.halves();
    // Only a strict step down counts, since halves that share a point may follow each other.
    const auto goes_down = [](const OvHalfSegment* a, const OvHalfSegment* b) {
      return ov_point_before(b->at(), a->at());
    };
    ASSERT_TRUE(std::ranges::adjacent_find(halves, goes_down) == halves.end()) << round;
  }
}

TEST(SegmentStore, OrdersDirectionsAtAPoint) {
  // The first four directions end at the origin and the last four begin there, each group from
  // left to right. The store must give this order for whatever order of adding the shuffle makes.
  const Points expected{{-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}};
  Points ends = expected;
  std::mt19937 random(1);
  for (int round = 0; round < 50; ++round) {
    std::shuffle(ends.begin(), ends.end(), random);
    StoreRun run;
    for (const OvPoint& end : ends) run.add({0, 0}, end);
    Points found;
    // The walk also meets the far halves at the eight outer points, so only those at the origin
    // are collected.
    for (const OvHalfSegment* half : run.halves()) {
      if (half->at() == OvPoint{0, 0}) found.push_back(half->partner()->at());
    }
    EXPECT_EQ(found, expected);
  }
}

// Differences of 2^54 leave no digits to doubles.
TEST(SegmentStore, TellsNearlyParallelLongSegmentsApart) {
  constexpr int64_t kLimit = int64_t{1} << 53;
  StoreRun run;
  std::vector<int64_t> ends(300);
  // The ends are neighbouring integers, so directions differ by 1 in about 2^54. As a double, 2^54
  // - 1 already rounds to 2^54, so the order can only come from exact arithmetic.
  for (std::size_t k = 0; k < ends.size(); ++k) ends[k] = kLimit - static_cast<int64_t>(k);
  std::shuffle(ends.begin(), ends.end(), std::mt19937(2));
  for (int64_t end : ends) {
    run.add({-kLimit, -kLimit}, {end, kLimit});
    run.add({kLimit, kLimit - 1}, {-kLimit, -end});
  }
  std::vector<int64_t> upwards, downwards;
  for (const OvHalfSegment* half : run.halves()) {
    if (half->at() == OvPoint{-kLimit, -kLimit}) upwards.push_back(half->partner()->at().x);
    // These segments end at the upper point, where the flattest comes first, which is the one
    // whose far end is highest. With the sign turned, the collected values must therefore rise.
    if (half->at() == OvPoint{kLimit, kLimit - 1}) downwards.push_back(-half->partner()->at().y);
  }
  EXPECT_EQ(upwards.size(), 301u);  // with the other bundle's lowest
  // Two entries have this x: the first bundle's own segment to (2^53, 2^53) and the guest from the
  // other bundle. Both go, which leaves 299 to check.
  upwards.erase(std::remove(upwards.begin(), upwards.end(), kLimit), upwards.end());
  EXPECT_TRUE(std::is_sorted(upwards.begin(), upwards.end()));
  EXPECT_TRUE(std::is_sorted(downwards.begin(), downwards.end()));
}

// Two squares side by side in one layer: the side between them is one segment with a feature on
// each side.
TEST(SegmentStore, MergesTheSideBetweenTwoAreas) {
  StoreRun run;
  // The corners run up the left side, along the top, down the right side and back, so the inside
  // is on the right of every side.
  const auto add_square = [&](int64_t x, OvClassKey feature) {
    const OvClassList* inside = run.list({feature});
    const OvPoint corners[] = {{x, 0}, {x, 10}, {x + 10, 10}, {x + 10, 0}, {x, 0}};
    for (int k = 0; k < 4; ++k) {
      run.add(corners[k], corners[k + 1], {.right_mask = 2, .right = inside});
    }
  };
  add_square(0, 1);
  add_square(10, 2);
  const std::vector<OvHalfSegment*> halves = run.halves();
  // Eight sides with one in common make seven segments, and so fourteen halves.
  EXPECT_EQ(halves.size(), 14u);
  for (const OvHalfSegment* half : halves) {
    // The first square runs this side downwards and the second upwards. Stored upwards, the first
    // one's inside moves from right to left, which puts feature 1 on the left and feature 2 on the
    // right.
    if (half->at() != OvPoint{10, 0} || half->partner()->at() != OvPoint{10, 10}) continue;
    const OvClassRecord& record = *half->segment()->classes;
    EXPECT_EQ(keys(&record.left), Keys{1});
    EXPECT_EQ(keys(&record.right), Keys{2});
    EXPECT_EQ(record.left_mask, 2u);
    EXPECT_EQ(record.right_mask, 2u);
  }
  EXPECT_EQ(run.work.grid.segments, 7);
}

struct Merge {
  const char* name;
  int32_t code;
  Keys left[2], right[2], self[2];  // of the stored segment and of the new one, along the store
  // The first index is the segment, stored or new, and the second the side, left or right. With
  // depth set, the values are counts and not bits.
  uint32_t masks[2][2];
  Keys expected_left, expected_right, expected_self;
  uint32_t expected_masks[2];
  bool depth = false, paired = false;
};

TEST(SegmentStore, MergesEqualSegmentsByTheRulesOfTheRun) {
  // Plain masks join by or, while the difference run keeps what only one has: left masks 2 and 6
  // give 4, and left lists {5, 6} and {6, 7} give {5, 7}. With depth, right minus left adds up:
  // (1,2) and (0,3) give 1 + 3 = 4, stored as (0,4), and (3,1) and (1,0) give -3, stored as (4,1).
  // In the paired case feature 5 comes in layers 11 and 1, and only the key of layer 11 stays.
  const Merge cases[] = {
      {"both ways cancels", 17, {{1}, {}}, {{}, {1}}, {}, {{2, 0}, {0, 2}}, {}, {}, {}, {0, 0}},
      {"both ways cancels in the default run",
       0,
       {{1}, {}},
       {{}, {1}},
       {},
       {{2, 0}, {0, 2}},
       {},
       {},
       {},
       {0, 0}},
      {"both ways kept", 4, {{1}, {}}, {{}, {1}}, {}, {{2, 2}, {2, 2}}, {1}, {1}, {}, {2, 2}},
      {"counts add", 17, {{5}, {5}}, {{}, {7}}, {}, {{2, 0}, {2, 2}}, {5, 5}, {7}, {}, {2, 2}},
      {"difference",
       2,
       {{5, 6}, {6, 7}},
       {{8}, {9}},
       {},
       {{2, 4}, {6, 8}},
       {5, 7},
       {8, 9},
       {},
       {4, 12}},
      {"self lists", 17, {}, {}, {{-3}, {4}}, {}, {}, {}, {-3, 4}, {0, 0}},
      {"depth up", 17, {}, {}, {}, {{1, 2}, {0, 3}}, {}, {}, {}, {0, 4}, true},
      {"depth down", 17, {}, {}, {}, {{3, 1}, {1, 0}}, {}, {}, {}, {4, 1}, true},
      {"paired features",
       17,
       {},
       {},
       {{key(11, 5), key(12, 8)}, {key(1, 5), key(2, 9)}},
       {},
       {},
       {},
       {key(2, 9), key(11, 5), key(12, 8)},
       {0, 0},
       false,
       true},
  };
  for (const Merge& merge : cases) {
    SCOPED_TRACE(merge.name);
    StoreRun run(merge.code);
    // The markers are set before run.start(), so that the run starts with them.
    run.params->markers.depth_count = merge.depth;
    run.params->markers.checks_self_overlap = merge.paired;
    run.start();
    const auto list = [&](const Keys& keys) -> OvClassList* {
      if (keys.empty()) return nullptr;
      OvClassList* made = run.list({});
      for (OvClassKey key : keys) ov_classlist_insert(run.work.pools, *made, key);
      return made;
    };
    for (int k = 0; k < 2; ++k) {
      // Only the first segment is new. The second lies on the same two points and merges, which
      // returns null.
      EXPECT_EQ(k == 0, run.add({0, 0}, {5, 5},
                                {.left_mask = merge.masks[k][0],
                                 .right_mask = merge.masks[k][1],
                                 .left = list(merge.left[k]),
                                 .right = list(merge.right[k]),
                                 .self = list(merge.self[k])}) != nullptr);
    }
    const std::vector<OvHalfSegment*> halves = run.halves();
    ASSERT_EQ(halves.size(), 2u);
    const OvClassRecord& record = *halves[0]->segment()->classes;
    EXPECT_EQ(keys(&record.left), merge.expected_left);
    EXPECT_EQ(keys(&record.right), merge.expected_right);
    EXPECT_EQ(keys(record.self), merge.expected_self);
    EXPECT_EQ(record.left_mask, merge.expected_masks[0]);
    EXPECT_EQ(record.right_mask, merge.expected_masks[1]);
    // The second segment's use of the vertex must be given up when it merges.
    EXPECT_EQ(halves[0]->vertex->uses, 1);
  }
}

// Each copy of an area adds itself to its outline, and must not copy those that are there.
TEST(SegmentStore, CopiesOfAnAreaCostNoMoreThanTheFirst) {
  // Copying the lists at every merge would take about 1000 * 1000 / 2 records for each segment,
  // two million for all four, while the bound allows 160000.
  constexpr int32_t kCopies = 1000, kMostRecords = 40;  // for each segment
  const OvPoint ring[] = {{0, 0}, {0, 9}, {9, 9}, {9, 0}, {0, 0}};
  StoreRun run;
  // The distance that this counter falls serves as the measure of records taken, so it starts as
  // high as it can.
  run.work.pools.memory.poll_countdown = INT32_MAX;
  for (int32_t i = 1; i <= kCopies; ++i) {
    const OvClassList* const area = run.list({key(1 + i % 2, i)});
    // One list serves as right side and self list of all four segments, so a merge must leave the
    // list it is given as it was.
    for (int k = 0; k < 4; ++k)
      run.add(ring[k], ring[k + 1],
              {.right_mask = ov_layer_bit(1 + i % 2), .right = area, .self = area});
  }
  EXPECT_LT(INT32_MAX - run.work.pools.memory.poll_countdown, 4 * kCopies * kMostRecords);

  for (const OvHalfSegment* half : run.halves()) {
    const OvClassRecord& record = *half->segment()->classes;
    // Two sides of the ring run against the store's order and have the area on the left, so the
    // two sides are counted together.
    EXPECT_EQ(std::ssize(keys(&record.left)) + std::ssize(keys(&record.right)), kCopies);
    EXPECT_EQ(std::ssize(keys(record.self)), kCopies);
    EXPECT_EQ(record.left_mask | record.right_mask, ov_layer_bit(1) | ov_layer_bit(2));
  }
}

// Feature 1 is the outside, which lines have on both sides.
TEST(SegmentStore, SidesCancelAlikeHoweverManyFeaturesTheyHave) {
  std::mt19937 random(5);
  // Few features make nearly every merge cancel something, while many let the lists grow long
  // before they do.
  for (uint32_t features : {3, 12, 60}) {
    StoreRun run;
    KN_PoolSet& pools = run.work.pools;
    OvClassList left{}, right{};
    for (int32_t i = 0; i < 300; ++i) {
      const uint32_t feature = 1 + random() % features;
      const OvClassList& side = *run.list({key(1, static_cast<int32_t>(feature))});
      const bool is_left = random() % 2, is_both = feature == 1;
      run.add({0, 0}, {5, 5},
              {.left = is_both || is_left ? &side : nullptr,
               .right = is_both || !is_left ? &side : nullptr});

      // The two local lists repeat the rule in its plain form: join the new side, then cancel what
      // both sides have, over the full lists. The store must match after every single merge.
      if (is_both || is_left) ov_classlist_merge(pools, left, side);
      if (is_both || !is_left) ov_classlist_merge(pools, right, side);
      // The first segment is stored as it comes, so feature 1 stays on both its sides until a
      // second one merges.
      if (i > 0) ov_classlist_cancel_common(pools, left, right);
      const OvClassRecord& record = *run.halves()[0]->segment()->classes;
      ASSERT_EQ(keys(&record.left), keys(&left)) << features << " features, merge " << i;
      ASSERT_EQ(keys(&record.right), keys(&right)) << features << " features, merge " << i;
    }
  }
}

// As where lines cut nested areas. A walk over the pieces that are there would take away one that
// both sides have.
TEST(SegmentStore, PiecesOnBothSidesCostNoMoreThanTheFirst) {
  constexpr int32_t kPieces = 100, kOnTheRight = 50;
  StoreRun run;
  const auto add = [&](int32_t feature) {
    const OvClassList* const piece = run.list({key(1, feature)});
    // Odd features go to the left and even ones to the right, so no merge brings a key that the
    // other side already has.
    const bool is_left = feature % 2;
    run.add({0, 0}, {5, 5},
            {.left = is_left ? piece : nullptr, .right = is_left ? nullptr : piece});
    return run.halves()[0]->segment()->classes;
  };
  for (int32_t feature = 2; feature < kPieces; ++feature) add(feature);
  // Feature 50 is already on the right. Writing it into the left list directly puts it on both
  // sides without a merge, and the next two merges, which bring 101 and 102, must not touch it.
  ov_classlist_insert(run.work.pools, add(kPieces)->left, key(1, kOnTheRight));
  add(kPieces + 1);
  const OvClassRecord& record = *add(kPieces + 2);
  EXPECT_TRUE(ov_classlist_holds(record.left, key(1, kOnTheRight)));
  EXPECT_TRUE(ov_classlist_holds(record.right, key(1, kOnTheRight)));
}

TEST(SegmentStore, TurnsWhatRunsAgainstItsOrder) {
  StoreRun run;
  const OvSides sides{.left_mask = 2,
                      .right_mask = 4,
                      .left = run.list({1}),
                      .right = run.list({2}),
                      .self = run.list({5, 9})};
  // The half returned stands at the point given first, even though the segment is stored from
  // (0,0) upwards; hence it is not the first half.
  const OvHalfSegment* half = run.add({0, 9}, {0, 0}, sides);
  EXPECT_EQ(half->at(), (OvPoint{0, 9}));
  EXPECT_FALSE(half->is_first());
  EXPECT_TRUE(half->segment()->sequence_flag);
  const OvClassRecord& record = *half->segment()->classes;
  EXPECT_EQ(keys(&record.left), Keys{2});
  EXPECT_EQ(keys(&record.right), Keys{1});
  // Turning changes the sign of each key in the self list and reverses the list, so that it still
  // ascends: {5, 9} becomes {-9, -5}.
  EXPECT_EQ(keys(record.self), (Keys{-9, -5}));
  EXPECT_EQ(record.left_mask, 4u);
  EXPECT_EQ(record.right_mask, 2u);
}

TEST(SegmentStore, MergedLinesRunAsTheFirstFeatureInWhateverOrderTheyCome) {
  // The features start in ascending order, so next_permutation goes through all six orders before
  // it reports none left.
  std::array features{1, 2, 3};
  do {
    StoreRun run(OV_OP_ARCS);
    for (const int32_t feature : features) {
      const bool upwards = feature == 1;
      run.add({0, upwards ? 0 : 9}, {0, upwards ? 9 : 0}, {.self = run.list({feature})});
    }
    // Feature 1 alone runs upwards, along the store's order. If 2 or 3 comes first, the segment
    // begins as a turned one, and the flag has to change when feature 1 merges.
    EXPECT_FALSE(run.halves()[0]->segment()->sequence_flag) << testing::PrintToString(features);
  } while (std::ranges::next_permutation(features).found);
}

TEST(SegmentStore, SerialsKeepVerticesAndSegmentsApart) {
  StoreRun run;
  const auto add = [&](int32_t serial) {
    OvEnd a{.at = {0, 0}, .serial = serial}, b{.at = {5, 5}, .serial = serial};
    return ov_store_add_segment(run.work, a, b, {});
  };
  // The names tell the expected place in the walk and not the order of adding. Two segments with
  // serial -7 stay apart though they share a vertex, while a second one with serial 0 merges. In
  // the walk 0 and 3 come first, then the negative ones as they were added.
  const OvHalfSegment* third = add(-7);
  const OvHalfSegment* fourth = add(-7);
  const OvHalfSegment* first = add(0);
  const OvHalfSegment* second = add(3);
  ASSERT_TRUE(first && second && third && fourth);
  EXPECT_FALSE(add(0));
  EXPECT_EQ(third->vertex, fourth->vertex);
  const std::vector<OvHalfSegment*> halves = run.halves();
  EXPECT_EQ(std::vector<const OvHalfSegment*>(halves.begin(), halves.begin() + 4),
            (std::vector<const OvHalfSegment*>{first, second, third, fourth}));
}

TEST(SegmentStore, VerticesJoinRankWeightAndOwners) {
  struct Case {
    int32_t ranks[2];
    double weights[2];
    int32_t rank;
    float weight;
  };
  // The higher rank wins and brings its weight, whichever comes first. Equal ranks add their
  // weights, 3 + 5 = 8, but with 2e7 on either side the later weight stands alone.
  const Case cases[] = {{{6, 4}, {3, 5}, 6, 3},
                        {{4, 6}, {3, 5}, 6, 5},
                        {{4, 4}, {3, 5}, 4, 8},
                        {{4, 4}, {2e7, 5}, 4, 5},
                        {{4, 4}, {5, 2e7}, 4, 2e7f}};
  for (const Case& c : cases) {
    StoreRun run;
    OvHalfSegment* half = nullptr;
    for (int k : {0, 1}) {
      OvEnd a{.at = {0, 0}, .weight = c.weights[k], .rank = c.ranks[k], .key = 3 + k};
      // The far ends differ, so the two segments do not merge and the vertex at the origin gets
      // two uses.
      OvEnd b{.at = {5, k}};
      half = ov_store_add_segment(run.work, a, b, {});
    }
    EXPECT_EQ(half->vertex->rank, c.rank);
    EXPECT_EQ(half->vertex->weight, c.weight);
    EXPECT_EQ(half->vertex->uses, 2);
    EXPECT_EQ(keys(half->vertex->classes), (Keys{3, 4}));
  }
}

// Two lines over the same three points: the second line's segments merge, and its attributes join
// those that the vertices hold.
TEST(SegmentStore, AttributesStayWithTheVertexOfALine) {
  StoreRun run;
  // Makes a list of one entry, which is both its first and its last. The growing sequence number
  // tells the entries apart by age.
  const auto attrs = [&](OvClassKey feature, int64_t z) {
    OvVertexAttr* entry = ov_take<OvVertexAttr>(run.work.pools, OV_POOL_VERTEX_ATTR);
    *entry = {nullptr, z, OV_GRID_NULL, ++run.work.store.attr_sequence, feature, 0};
    OvAttrList* list = ov_take<OvAttrList>(run.work.pools, OV_POOL_LIST_HEADER);
    *list = {entry, entry};
    return list;
  };
  for (OvClassKey feature : {1, 2}) {
    OvEnd from{.at = {0, 0}, .attrs = attrs(feature, 10 * feature)};
    for (int64_t x : {1, 2}) {
      OvEnd to{.at = {x, x * x}, .attrs = attrs(feature, 10 * feature + x)};
      EXPECT_EQ(ov_store_add_segment(run.work, from, to, {}) != nullptr, feature == 1);
      // The store takes over both lists, even when the segment merges and nothing new is stored.
      EXPECT_FALSE(from.attrs || to.attrs);
      // The end is passed on as the call left it, without its list, so the attributes of a middle
      // point are handed in only once.
      from = to;
    }
  }
  for (const OvHalfSegment* half : run.halves()) {
    std::vector<int64_t> z;
    // Each vertex has one entry from each line in the order they came: at x = 1 that is 11, then
    // 21.
    for (const OvVertexAttr* at = half->vertex->attrs->first; at; at = at->next) z.push_back(at->z);
    EXPECT_EQ(z, (std::vector<int64_t>{10 + half->at().x, 20 + half->at().x}));
  }
}

// A cut segment: pieces keep the ends' vertices, and what they carried.
TEST(SegmentStore, PutsATakenSegmentBackInPieces) {
  StoreRun run;
  OvHalfSegment* half = run.add({0, 0}, {4, 4}, {.right = run.list({8}), .own = run.list({3})});
  OvVertex* last = half->partner()->vertex;
  OvTakenSegment taken = ov_store_take_segment(run.work, half);
  OvEnd from{.vertex = taken.vertex[0]}, middle{.at = {2, 1}}, to{.vertex = taken.vertex[1]};
  // The middle end goes through both calls. The first gives it a vertex and the second uses the
  // same one, hence two uses below.
  ov_store_put_segment(run.work, from, middle, taken.sides);
  half = ov_store_put_segment(run.work, middle, to, taken.sides);
  // Both pieces are made from taken.sides, so it can be dropped only after the second is stored.
  ov_store_drop_taken(run.work, taken);
  EXPECT_EQ(half->vertex->uses, 2);
  EXPECT_EQ(half->partner()->vertex, last);
  EXPECT_EQ(last->uses, 1);
  EXPECT_EQ(half->segment()->classes->uses, 2);
  EXPECT_EQ(keys(&half->segment()->classes->right), Keys{8});
  EXPECT_EQ(keys(half->segment()->own), Keys{3});
  // Taking one segment out and putting two pieces back leaves this count as it was after the first
  // add.
  EXPECT_EQ(run.work.grid.segments, 1);
}

// While vertices move, a stored segment that leaves for another place is not equal to one that has
// come to stay; one that moves to the same vertices is.
TEST(SegmentStore, EqualSegmentsMayStillBeOnTheirWay) {
  StoreRun run;
  OvVertex stays{}, elsewhere{};
  stays.at = {0, 0};
  // The count starts well above what the puts give up, so each refused put can be read off as one
  // less.
  stays.uses = 9;
  const auto put = [&] {
    OvEnd from{.vertex = &stays}, to{.at = {5, 5}};
    return ov_store_put_segment(run.work, from, to, {});
  };
  OvHalfSegment* leaving = run.add({0, 0}, {5, 5});
  // A cluster is where a vertex is moving to. Pointing it elsewhere makes the stored segment
  // differ from the new one, although both lie on the same points.
  leaving->vertex->cluster = &elsewhere;
  OvHalfSegment* added = put();
  ASSERT_TRUE(added);
  EXPECT_FALSE(put());
  EXPECT_EQ(stays.uses, 8);

  OvTakenSegment taken = ov_store_take_segment(run.work, added);
  // Now the stored segment moves to the very vertex that the new one starts from, so the new one
  // merges with it, and once more gives up its use.
  leaving->vertex->cluster = &stays;
  EXPECT_FALSE(put());
  EXPECT_EQ(stays.uses, 7);
  ov_store_drop_taken(run.work, taken);
}

TEST(SegmentStore, ClassRecordsAreSharedByEqualNeighbours) {
  StoreRun run;
  OvHalfSegment* a = run.add({0, 0}, {1, 5}, {.left = run.list({1})});
  OvHalfSegment* b = run.add({1, 5}, {2, 9}, {.left = run.list({1})});
  OvHalfSegment* c = run.add({2, 9}, {3, 12}, {.left = run.list({1})});
  OvClassRecord* shared = a->segment()->classes;
  // The three lists were made separately, so sharing goes by what the records hold.
  EXPECT_EQ(shared, c->segment()->classes);
  EXPECT_EQ(shared->uses, 3);

  // A shared record must be split off before it is edited, or the change would appear in every
  // segment that uses it. Sharing again afterwards looks for an equal neighbour: with {1, 2} there
  // is none, with {1} the old record is found again.
  ov_store_unshare_class_record(run.work, b);
  OvClassRecord* own = b->segment()->classes;
  EXPECT_NE(own, shared);
  EXPECT_EQ(shared->uses, 2);
  ov_classlist_insert(run.work.pools, own->left, 2);
  ov_store_share_class_record(run.work, b);
  EXPECT_EQ(keys(&b->segment()->classes->left), (Keys{1, 2}));
  EXPECT_EQ(keys(&shared->left), Keys{1});

  ov_store_unshare_class_record(run.work, b);
  ov_classlist_clear(run.work.pools, b->segment()->classes->left);
  ov_classlist_insert(run.work.pools, b->segment()->classes->left, 1);
  ov_store_share_class_record(run.work, b);
  EXPECT_EQ(b->segment()->classes, shared);
  EXPECT_EQ(shared->uses, 3);

  // This joins without comparing: the segment gets the other's record though their lists differ,
  // and the shared one loses a use.
  ov_store_join_class_record(run.work, a, ov_yskip_first(run.work));
  EXPECT_EQ(shared->uses, 2);
}

TEST(SegmentStore, WalksPassWhatTheyAreMeantTo) {
  StoreRun run(30);
  OvHalfSegment* area =
      run.add({0, 0}, {0, 9}, {.self = run.list({-key(2, 5), -7, key(2, 5), key(2, 7)})});
  OvHalfSegment* bare = run.add({1, 0}, {1, 9}, {.selected_right = true});
  OvHalfSegment* point = run.add({2, 0}, {2, 0}, {.kind = kPointSegment, .selected_right = true});
  area->segment()->selected_left = true;
  bare->vertex->node = false;
  // Walks begin after the entry they are given, so the one before the first half is needed for the
  // first half to be found.
  OvHalfSegment* start = ov_yskip_prev(run.work, run.halves().front());

  OvHalfSegment* half = ov_yskip_next_filtered(run.work, start);
  EXPECT_EQ(half, area);
  EXPECT_TRUE(half->segment()->arc);
  EXPECT_EQ(ov_yskip_next_filtered(run.work, half), area->partner());
  EXPECT_TRUE(ov_yskip_next_filtered(run.work, area->partner())->end_mark);

  EXPECT_EQ(ov_yskip_next_selected(run.work, area, false), bare);
  // The bare line is passed because its vertex is no node, and the walk stops at the point
  // segment, at the partner of the half that was returned.
  EXPECT_EQ(ov_yskip_next_node_vertex(run.work, area), point->partner());
  EXPECT_EQ(ov_yskip_next_flagged(run.work, start), point->partner());

  EXPECT_EQ(ov_yskip_next_paired(run.work, start), area);
  // The walk itself trims the list to the keys that are paired, so this holds only after the call
  // above. The trimmed list must still let the next call stop at the partner.
  EXPECT_EQ(keys(area->segment()->classes->self), (Keys{-key(2, 5), key(2, 5)}));
  EXPECT_EQ(ov_yskip_next_paired(run.work, area), area->partner());
}

TEST(SegmentStore, EqualizedVerticesLoseRankAndBias) {
  StoreRun run;
  run.work.store.rank_bias = true;
  OvEnd a{.at = {0, 0}, .rank = 7}, b{.at = {3, 4}, .rank = 5};
  const OvHalfSegment* half = ov_store_add_segment(run.work, a, b, {});
  OvCrackSegment ends;
  ov_store_segment_ends(run.work, half, ends);
  // The lower of the two ranks, 7 and 5, counts for the segment.
  EXPECT_EQ(ends.rank, 5u);
  ov_store_equalize_vertices(run.work);
  ov_store_segment_ends(run.work, half, ends);
  EXPECT_EQ(ends.rank, 2u);
  EXPECT_EQ(ends.weight1, 0);
}

// Gives the status that a run ended with, or 0 if the action came to its end. Other exceptions
// pass through and fail the test.
int32_t status_of(const std::function<void()>& action) {
  try {
    action();
  } catch (const KN_RunEnd& end) {
    return end.status;
  }
  return 0;
}

TEST(SegmentStore, LimitsEndTheRun) {
  StoreRun run;
  const auto add = [&] { run.add({0, 0}, {1, 1}); };
  // The counters are not set back between the steps, so each limit that is set later has to be
  // noticed before the earlier ones for its own status to appear.
  run.work.store.vertices = 268435455;
  EXPECT_EQ(status_of(add), 90);
  run.work.store.sequence = 268435455;
  EXPECT_EQ(status_of(add), 151);
  run.work.store.halves = 536870909;
  EXPECT_EQ(status_of(add), 150);
  run.work.store.root = nullptr;
  EXPECT_EQ(status_of([&] { ov_yskip_first(run.work); }), 168);
}

}  // namespace
