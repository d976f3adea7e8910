// The plan and the loops, with runs that need no geometry.

#include "tiling/batch_loops.h"

#include <mutex>

#include "tests/operations/operation_fixture.h"

namespace {

using Ranges = std::map<int32_t, int32_t>;

KN_BatchList list_of(const std::vector<int32_t>& segments, bool shuffles = false) {
  KN_BatchList list{.entries = {}, .shuffles = shuffles};
  // The id of an entry is its place at the moment it is added, so any later change of order can be
  // seen from the ids.
  for (const int32_t count : segments) KN_BatchList_Add(list, std::ssize(list.entries), count);
  return list;
}

// The sum must exceed the target, not just meet it: 4 + 4 ends a batch at target 7, while at
// target 8 a third 4 is taken in. A last entry without segments gets no batch of its own, and two
// counts of INT32_MAX must add up without overflow.
TEST(BatchPlan, ABatchEndsWithTheEntryThatTakesItOverTheTarget) {
  const std::tuple<std::vector<int32_t>, int32_t, Ranges> cases[] = {
      {{4, 4, 4, 4}, 7, {{0, 1}, {2, 3}}},
      {{4, 4, 4, 4}, 8, {{0, 2}, {3, 3}}},
      {{4, 4, 4, 4}, 100, {{0, 3}}},
      {{9, 0, 9, 0}, 7, {{0, 0}, {1, 2}}},
      {{INT32_MAX, INT32_MAX, 1}, INT32_MAX, {{0, 1}, {2, 2}}},
      {std::vector<int32_t>(), 2, {}}};
  for (const auto& [segments, target, batches] : cases) {
    KN_BatchList list = list_of(segments);
    EXPECT_EQ(KN_BatchList_Cut_Batches(list, target).untaken, batches) << target;
  }
}

TEST(BatchPlan, TheShuffleMovesEveryEntryAndLosesNone) {
  KN_BatchList list = list_of(std::vector<int32_t>(40'000, 1), true);
  KN_BatchList_Cut_Batches(list, 10);
  std::vector<bool> seen(list.entries.size());
  for (int64_t place = 0; const KN_BatchEntry& entry : list.entries) {
    // The ids began as places, so an entry that stayed where it was fails here.
    ASSERT_NE(entry.id, place++);
    seen[entry.id] = true;
  }
  EXPECT_EQ(std::ranges::count(seen, false), 0);
}

TEST(BatchPlan, TargetsNeitherVanishNorOverflow) {
  EXPECT_EQ(KN_BatchList_Print_Statistics(list_of({20'000}), 100, 1000), 32);
  EXPECT_EQ(KN_BatchList_Print_Statistics(list_of({}), 1, 1000), 2);
  EXPECT_EQ(KN_BatchList_Print_Statistics(list_of({}), 30'000'000, 1000), 3'840'000);
  EXPECT_EQ(KN_BatchList_Print_Statistics(list_of({1}), INT32_MAX, 100), INT32_MAX);

  // 3'333'333 is a thirtieth of 100'000'000. By that measure 29 segments would give 0, yet the
  // target is 2. One segment beyond 100'000'000 changes the target to 100'000 and switches the
  // shuffle off.
  for (const auto [segments, target, shuffles] :
       {std::array{29, 2, 1}, {100'000'000, 3'333'333, 1}, {100'000'001, 100'000, 0}}) {
    KN_BatchList list = list_of({segments}, true);
    EXPECT_EQ(KN_BatchList_Area_Target(list), target);
    EXPECT_EQ(list.shuffles, shuffles != 0);
  }
}

TEST(BatchPlan, DividingBeforehandEndsAtASingleEntry) {
  KN_BatchTable table{{{0, 9}, {10, 14}}};
  // The first batch is halved each time and its first half gets the odd entry: {0, 9} becomes {0,
  // 4} and {5, 9}, then {0, 4} becomes {0, 2} and {3, 4}.
  KN_BatchTable_Divide_Up_To(table, 4);
  EXPECT_EQ(table.untaken, (Ranges{{0, 2}, {3, 4}, {5, 9}, {10, 14}}));
  // Ten batches are never reached, because the first one is down to a single entry when there are
  // six.
  KN_BatchTable_Divide_Up_To(table, 10);
  EXPECT_EQ(table.untaken, (Ranges{{0, 0}, {1, 1}, {2, 2}, {3, 4}, {5, 9}, {10, 14}}));
  EXPECT_EQ(KN_BatchTable_Pop(table)->number, 6);
}

class BatchLoopThreads : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    open_graph();
  }

  // In sequence, in waves, and on 1 to 10 tracks.
  static constexpr int32_t kSequence = 0, kWaves = -1, kWays[] = {kSequence, kWaves, 1, 4, 10};

  KN_Status work_off(int32_t way, Ranges batches, const std::function<void(KN_BatchJob&)>& run) {
    KN_BatchTable table{std::move(batches)};
    // The lock lets the tests count and record in plain local variables, even when several tracks
    // call at once.
    const auto one_at_a_time = [&](KN_BatchJob& job) {
      const std::lock_guard lock(mutex);
      run(job);
    };
    const KN_BatchLoop loop{*graph, table, one_at_a_time, OV_STORE_CONTRADICTION};
    return thrown([&] {
      if (way == kSequence) return KN_Batches_Run_In_Sequence(loop);
      way == kWaves ? KN_Batches_Run_In_Waves(loop) : KN_Batches_Run_On_Tracks(loop, way);
    });
  }

  std::mutex mutex;
};

TEST_F(BatchLoopThreads, OverloadedBatchesAreHalvedUntilTheyPass) {
  using Runs = std::vector<std::pair<int32_t, int32_t>>;
  // Three or more entries overload here. Of the eleven runs five fail, and each is replaced by its
  // two halves, the lower one first.
  const Runs expected{{0, 9}, {0, 4}, {0, 2}, {0, 1}, {2, 2}, {3, 4},
                      {5, 9}, {5, 7}, {5, 6}, {7, 7}, {8, 9}};
  for (const int32_t way : kWays) {
    Runs runs;
    const auto run = [&](KN_BatchJob& job) {
      runs.push_back({job.batch.first, job.batch.last});
      if (job.batch.last - job.batch.first >= 2) throw KN_Status{3, OV_ALLOCATION_LIMIT_LISTS};
    };
    EXPECT_EQ(work_off(way, {{0, 9}}, run), KN_OK);
    // Only the sequence promises this order; waves and tracks need the same runs in any order.
    EXPECT_TRUE(way == kSequence ? runs == expected : std::ranges::is_permutation(runs, expected))
        << way;
  }
}

// A batch of two entries that may be divided runs once whole and then as one or both of its
// halves. A single entry cannot be halved, so its failure comes out unchanged.
TEST_F(BatchLoopThreads, OnlyAnOverloadBeforeTheWriterDivides) {
  const struct {
    int32_t code;
    bool writing;
    int32_t runs_at_least, runs_at_most;
  } cases[] = {{227, false, 2, 3}, {272, false, 2, 3}, {285, false, 2, 3},
               {167, false, 2, 3}, {288, false, 1, 1}, {285, true, 1, 1}};
  for (const int32_t way : kWays) {
    for (const auto& [code, writing, least, most] : cases) {
      int32_t runs = 0;
      const KN_Status failure{7, code};
      const auto run = [&, writing = writing](KN_BatchJob& job) {
        ++runs;
        job.writing = writing;
        throw failure;
      };
      EXPECT_EQ(work_off(way, {{0, 1}}, run), failure);
      EXPECT_TRUE(least <= runs && runs <= most) << way << ' ' << code << ": " << runs;
      EXPECT_EQ(inside().progress.steps_total, 0);
    }
  }
}

}  // namespace
