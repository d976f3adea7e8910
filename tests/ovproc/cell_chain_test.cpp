/*
 * Two randomized tests drive a chain of segments beside a plain vector and demand the same answers
 * from both. Segments come out of the sweep order of a `SegmentRun`, and each is searched for
 * before it is added, so it never meets itself. The vector is read backwards to match the chain's
 * newest-first order. Whatever is removed from the chain has to be erased from the vector too, or
 * later rounds compare different contents.
 */
#include "ovproc/crack/cell_chain.h"

#include <gtest/gtest.h>

#include <random>
#include <ranges>

#include "tests/support/segment_run.h"

namespace {

// A crack pass meets the newest first, and each until it is removed, however many there are.
TEST(CellChain, AnswersAsAPlainListDoes) {
  std::mt19937 random(1);
  const auto below = [&](int32_t limit) { return static_cast<int32_t>(random() % limit); };
  SegmentRun run(OvKind::line);
  for (int32_t i = 0; i < 2000; ++i) run.add({below(30), 0}, {below(900), 1 + below(900)});
  ov_chain_start_pool(run.work.pools);
  OvChainSearch search;
  search.start({0, 0}, {0, 0}, 1000);  // reaches all

  OvCellChain chain{};
  std::vector<OvHalfSegment*> list;
  for (OvHalfSegment* half = ov_yskip_first_inside(run.work); !half->end_mark;
       half = ov_yskip_next(run.work, half)) {
    if (!half->is_first()) continue;
    std::vector<OvHalfSegment*> met, expected(list.rbegin(), list.rend());
    // About one round in 400 removes nine tenths of what it meets, so the chain shrinks sharply
    // now and then.
    const int32_t removed = below(400) ? 3 : 9000;  // of 10,000
    // One round in ten stops early. With three segments and `most` at 3, the third call returns
    // false, so the visit must report false although nothing was left.
    const std::size_t most = below(10) ? expected.size() + 1 : 1 + below(500);
    int32_t passed = 0;
    const bool passed_all =
        ov_chain_visit(run.work.pools, chain, search, passed, [&](OvHalfSegment* other) {
          met.push_back(other);
          if (below(10000) < removed) {
            ov_chain_remove(run.work.pools, chain, other);
            std::erase(list, other);
          }
          return met.size() < most;
        });
    EXPECT_EQ(passed_all, expected.size() < most);
    expected.resize(std::min(expected.size(), most));
    ASSERT_EQ(met, expected);
    ASSERT_EQ(passed, std::ssize(expected));
    ov_chain_add(run.work.pools, chain, half);
    list.push_back(half);
  }
}

// Whatever lies in trees is searched like the segments of a plain list, also where many were
// removed: slanted ones and flat ones, short and long, most of them off the one at hand.
TEST(CellChain, FindsWhatComesNear) {
  std::mt19937 random(2);
  const auto below = [&](int32_t limit) { return static_cast<int64_t>(random() % limit); };
  SegmentRun run(OvKind::line);
  for (int32_t i = 0; i < 1500; ++i) {
    // Every third segment may reach up to 5000, the others less than 300.
    const int64_t x = below(10000), y = below(10000), reach = i % 3 ? 300 : 5000;
    run.add({x, y}, {x + below(reach), y + 1 + below(reach)});
  }
  ov_chain_start_pool(run.work.pools);
  OvCellChain chain{};
  std::vector<OvHalfSegment*> list;
  std::size_t found = 0;
  for (OvHalfSegment* half = ov_yskip_first_inside(run.work); !half->end_mark;
       half = ov_yskip_next(run.work, half)) {
    if (!half->is_first()) continue;
    OvChainSearch search;
    search.start(half->at(), half->partner()->at(), 10);
    std::vector<OvHalfSegment*> met, expected;
    std::ranges::copy_if(list | std::views::reverse, std::back_inserter(expected),
                         [&](const OvHalfSegment* other) {
                           return search.may_find(other->at(), other->partner()->at());
                         });
    int32_t passed = 0;
    ov_chain_visit(run.work.pools, chain, search, passed, [&](OvHalfSegment* other) {
      met.push_back(other);
      return true;
    });
    ASSERT_EQ(met, expected);
    // `passed` also counts the segments that the search skipped, so it equals the whole list and
    // not `met`.
    ASSERT_EQ(passed, std::ssize(list));
    found += met.size();
    if (below(2) && !met.empty()) {
      ov_chain_remove(run.work.pools, chain, met.back());
      std::erase(list, met.back());
    }
    ov_chain_add(run.work.pools, chain, half);
    list.push_back(half);
  }
  // Without enough hits the comparisons above would hold for empty lists and prove little.
  EXPECT_GT(found, 1000u);
}

}  // namespace
