// What the index of rings answers is what a look at all of them tells.

#include "ovproc/base/ring_index.h"

#include <gtest/gtest.h>

#include <random>

#include "runtime/poll_interval.h"

namespace {

constexpr int64_t kMargin = 20;

// Around a place, with the bends of a star, clockwise.
std::vector<OvPoint> star(const OvPoint& middle, double size, int32_t corners) {
  std::vector<OvPoint> ring;
  for (int32_t i = 0; i < corners; ++i) {
    // The minus sign turns the ring clockwise with y upwards. Even corners lie at half the size,
    // odd ones at the full size.
    const double angle = -2 * M_PI * i / corners, reach = i % 2 ? size : size / 2;
    ring.push_back({middle.x + std::llround(reach * std::cos(angle)),
                    middle.y + std::llround(reach * std::sin(angle))});
  }
  ring.push_back(ring.front());
  return ring;
}

class RingIndex : public testing::Test {
 protected:
  void add(std::vector<OvPoint> ring) {
    index.add(ring);
    rings.push_back(std::move(ring));
  }

  // A town, with some rings that are far larger, or have a corner that was misread.
  void add_town(std::mt19937& random) {
    std::uniform_int_distribution<int64_t> place(0, 100'000);
    for (int32_t k = 0; k < 300; ++k)
      add(star({place(random), place(random)}, k % 50 ? 3000 : 60'000, k % 40 ? 8 : 500));
    // These rings are thin slivers, but the one distant corner gives them a box that covers the
    // whole town.
    for (const int64_t far : {int64_t{1} << 40, int64_t{9} << 49})
      add({{0, 0}, {far, far / 10 * 9}, {100, 0}, {0, 0}});
  }

  // The index is built on the pools, so they are declared first: they are then made before it and
  // destroyed after it.
  KN_PoolSet pools;
  OvRingIndex index{pools, kMargin};
  std::vector<std::vector<OvPoint>> rings;
};

TEST_F(RingIndex, TellsWhatALookAtAllRingsTells) {
  std::mt19937 random(1);
  add_town(random);
  index.sort();
  const auto each_pair_of_ways = [&](std::size_t a, std::size_t b, auto holds) {
    for (std::size_t i = 1; i < rings[a].size(); ++i)
      for (std::size_t k = 1; k < rings[b].size(); ++k)
        if (!holds(ov_way(rings[a], i), ov_way(rings[b], k))) return false;
    return true;
  };
  std::vector<int32_t> meetings(rings.size() * rings.size());
  // Both orders of a pair are counted, so a pair that is reported twice shows as 2 where is_near
  // has 1.
  index.each_two_near([&](int32_t a, int32_t b) {
    ++meetings[a * rings.size() + b];
    ++meetings[b * rings.size() + a];
  });
  int32_t apart = 0, around = 0;
  for (std::size_t a = 0; a < rings.size(); a += 7) {
    std::vector<bool> is_near(rings.size());
    index.each_near(static_cast<int32_t>(a), [&](int32_t ring) { is_near[ring] = true; });
    for (std::size_t b = 0; b < rings.size(); ++b) {
      if (a == b) continue;
      const bool keeps_apart = each_pair_of_ways(a, b, [](const OvWay& way, const OvWay& other) {
        return ov_keep_apart(way, other, kMargin);
      });
      const auto one = static_cast<int32_t>(a), other = static_cast<int32_t>(b);
      EXPECT_EQ(index.keep_apart(one, other), keeps_apart) << a << ' ' << b;
      // The search may name a ring that does keep apart, but it must not miss one that does not.
      EXPECT_TRUE(keeps_apart || is_near[b]) << a << ' ' << b;
      EXPECT_EQ(meetings[a * rings.size() + b], is_near[b]) << a << ' ' << b;
      apart += keeps_apart && is_near[b];

      int32_t turns = 0;
      const OvPoint& place = rings[a][0];
      for (std::size_t i = 1; i < rings[b].size(); ++i)
        turns += ov_turns_of(place, rings[b][i - 1], rings[b][i]);
      EXPECT_EQ(index.turns_around(other, place), turns) << a << ' ' << b;
      around += turns != 0;
    }
  }
  // The answers count as exact only if the search was not given up on the way. The two counts
  // below make sure that both kinds of case came up.
  EXPECT_TRUE(index.looks.are_left());
  EXPECT_GT(apart, 100);
  EXPECT_GT(around, 50);
}

// Strips that run side by side, so that each box meets all others.
TEST_F(RingIndex, GivesUpASearchThatDoesNotPayAndAsksItsHost) {
  // All 20,000 boxes overlap just below x = 4,000,000, which makes 400 million ordered pairs. The
  // strips themselves are 100 apart along x, about 71 straight across, and so beyond the margin of
  // 20.
  constexpr int64_t kStrips = 20'000, kLength = kStrips * 200;
  for (int64_t x = 0; x < kLength; x += 200)
    add({{x, 0}, {x + kLength, kLength}, {x + kLength + 100, kLength}, {x + 100, 0}, {x, 0}});
  index.sort();
  // The hook is a plain function without captures, so its count has to be static and is set back
  // by hand.
  static int32_t questions;
  questions = 0;
  pools.hooks.interrupt = [](void*) { return ++questions, 0; };
  // The interval is global, so it is put back after the search for the tests that follow.
  const int64_t usual = std::exchange(KN_PollInterval, -1);
  int64_t met = 0;
  for (int32_t ring = 0; ring < kStrips; ++ring) index.each_near(ring, [&](int32_t) { ++met; });
  KN_PollInterval = usual;
  EXPECT_FALSE(index.looks.are_left());
  EXPECT_LT(met, kStrips * kStrips / 10);
  EXPECT_GT(questions, 10);
}

}  // namespace
