#include "ovproc/crack/bundle.h"

#include <gtest/gtest.h>

#include <random>

#include "ovproc/crack/cell_chain.h"
#include "ovproc/crack/split_points.h"
#include "tests/support/segment_run.h"

namespace {

constexpr int64_t kTolerance = 100;

// Up to four at a time, as in a tree.
OvBundle bundle_of(std::span<const Segment> segments) {
  std::vector<OvBundle> parts;
  if (segments.size() > 4) {
    parts = {bundle_of(segments.first(4)), bundle_of(segments.subspan(4))};
  } else {
    for (const auto& [from, to] : segments) parts.push_back(ov_bundle_of(from, to));
  }
  return ov_bundle_around(parts);
}

bool is_clear(const Segment& one, const std::vector<Segment>& others) {
  return ov_bundle_is_clear_of(ov_bundle_of(one.from, one.to), bundle_of(others), kTolerance);
}

bool crack_test_finds_nothing(const Segment& a, const Segment& b) {
  const auto ends_of = [](const Segment& segment) {
    OvCrackSegment ends{};
    std::tie(ends.p1, ends.p2) = std::minmax(segment.from, segment.to, ov_point_before);
    ends.length = -1;
    return ends;
  };
  OvCrackSegment first = ends_of(a), second = ends_of(b);
  const bool twins = first.p1 == second.p1 && first.p2 == second.p2;
  return !twins && ov_crack_stay_apart(first, second, kTolerance);
}

// Whether a search that starts with the one segment leaves the other out.
bool passes_over(const Segment& one, const Segment& other) {
  const auto [lower, upper] = std::minmax(one.from, one.to, ov_point_before);
  const auto [other_lower, other_upper] = std::minmax(other.from, other.to, ov_point_before);
  OvChainSearch search;
  search.start(lower, upper, kTolerance);
  return !search.may_find(other_lower, other_upper);
}

// Without this a crack pass takes quadratic time on them.
TEST(Bundle, PartsSlantedTeethAndSpokesFromTheirNeighbours) {
  const auto on_comb = [](int64_t tooth, int64_t height) {
    return OvPoint{1000 * (tooth - height), 1000 * (tooth + height)};
  };
  std::vector<Segment> comb, spokes;
  for (int64_t k = 0; k < 8; ++k) {
    comb.push_back({on_comb(k, 0), on_comb(k, 5000)});
    comb.push_back({on_comb(k, 0), on_comb(k + 1, 0)});
    spokes.push_back({{0, 0}, on_comb(k, 5000)});
  }
  EXPECT_TRUE(is_clear({on_comb(10, 0), on_comb(10, 5000)}, comb));
  EXPECT_TRUE(is_clear({on_comb(10, 2000), on_comb(11, 2000)}, comb));
  EXPECT_TRUE(is_clear({{0, 0}, on_comb(10, 5000)}, spokes));
  EXPECT_TRUE(is_clear({on_comb(0, -5000), {0, 0}}, spokes));
}

// Ends lie at or near a few common points, also at the limit of the grid.
TEST(Bundle, HidesNoSegmentThatMatters) {
  std::mt19937_64 random(1);
  const auto near = [&](const OvPoint& p, int64_t reach) {
    std::uniform_int_distribution<int64_t> offset(-reach, reach);
    return OvPoint{p.x + offset(random), p.y + offset(random)};
  };
  int32_t clear = 0;
  for (int32_t round = 0; round < 50000; ++round) {
    const int64_t size = round % 3 ? 10 * kTolerance : OV_GRID_LIMIT - 10 * kTolerance;
    const OvPoint places[] = {near({}, size), near({}, size), near({}, size)};
    const int64_t spread[] = {round % 2 * 3 * kTolerance, 3 * kTolerance, kTolerance};
    const auto end = [&](std::size_t place) {
      if (random() % 8 == 0) place = random() % 3;
      return near(places[place], spread[place]);
    };
    const Segment one{end(0), end(1 + random() % 2)};
    std::vector<Segment> others(1 + random() % 6);
    for (Segment& other : others) other = {end(0), end(1)};
    for (const Segment& other : others)
      ASSERT_TRUE(!passes_over(one, other) || crack_test_finds_nothing(one, other)) << round;
    if (!is_clear(one, others)) continue;
    ++clear;
    for (const Segment& other : others) ASSERT_TRUE(crack_test_finds_nothing(one, other)) << round;
  }
  EXPECT_GT(clear, 5000);
}

}  // namespace
