// The whole loop of crack and cluster passes, judged by an independent look at all pairs.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "tests/support/segment_run.h"

namespace {

// Expected segments run from the end with the lower y, or the lower x at equal y, and are listed
// in that same order, because the vectors are compared element by element. In the table a line is
// cut at an end 2 away but not 3 away, and ends of one rank merge 5 apart but not 6.
TEST(PlanarLoop, SmallCasesByHand) {
  struct Case {
    const char* what;
    std::vector<Segment> high, low;  // of two ranks
    std::vector<Segment> result;     // empty: as before
    // Two iterations are expected even where nothing is cut or merged.
    std::vector<int32_t> report;     // iterations, last status, split, merged
  };
  const Segment level{{0, 0}, {100, 0}};
  // Ends of one rank at 100 and 105 meet at 102.5, rounded to 103, whereas the end at 102 moves
  // all the way to 100 when that one is in the high list. In the last case the foot of (676, 563)
  // is about (677.6, 564.8), which is 2.45 away, but it rounds to (678, 565), 2.83 away, and the
  // line stays whole.
  const Case cases[] = {
      {"a crossing",
       {},
       {{{0, 0}, {100, 100}}, {{0, 100}, {100, 0}}},
       {{{0, 0}, {50, 50}}, {{100, 0}, {50, 50}}, {{50, 50}, {0, 100}}, {{50, 50}, {100, 100}}},
       {2, 3, 1, 0}},
      {"an end near a line",
       {},
       {level, {{50, 2}, {50, 80}}},
       {{{0, 0}, {50, 1}}, {{100, 0}, {50, 1}}, {{50, 1}, {50, 80}}},
       {2, 3, 1, 1}},
      {"an end beyond the tolerance", {}, {level, {{50, 3}, {50, 80}}}, {}, {2, 3, 0, 0}},
      {"ends that meet halfway",
       {},
       {level, {{105, 0}, {200, 0}}},
       {{{0, 0}, {103, 0}}, {{103, 0}, {200, 0}}},
       {2, 3, 0, 1}},
      {"ends too far apart", {}, {level, {{106, 0}, {200, 0}}}, {}, {2, 3, 0, 0}},
      {"ends of two ranks too far apart", {level}, {{{105, 0}, {200, 0}}}, {}, {2, 3, 0, 0}},
      {"ends of two ranks",
       {level},
       {{{102, 0}, {200, 0}}},
       {level, {{100, 0}, {200, 0}}},
       {2, 3, 0, 1}},
      {"an end near a line, whose rounded foot lies too far off",
       {},
       {{{682, 561}, {666, 575}}, {{676, 563}, {600, 500}}},
       {},
       {2, 3, 0, 0}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    SegmentRun run(OvKind::line);
    for (const auto& [from, to] : c.high) run.add(from, to, 4);
    run.add(c.low);
    // Read back from the store before the run, so that a case without a result is compared in the
    // order and direction that segments() gives, not in those of the table.
    const std::vector<Segment> before = run.segments();
    ASSERT_EQ(run.make_planar(), 0);
    EXPECT_EQ(run.segments(), c.result.empty() ? before : c.result);
    const OvRunCounts& counts = run.work.counts;
    EXPECT_EQ(
        (std::vector<int32_t>{counts.iterations, counts.crack_status, counts.split, counts.merged}),
        c.report);
  }
}

// ---- Input that is hard on a planar core

using Random = std::mt19937_64;
using Segments = std::vector<Segment>;

// Both bounds are included, and low must not exceed high. The standard fixes the numbers of the
// generator but not those of the distribution, so a seed can give other coordinates with another
// library; tests may rely on properties of the input, not on its values.
int64_t pick(Random& random, int64_t low, int64_t high) {
  return std::uniform_int_distribution<int64_t>(low, high)(random);
}
// Each coordinate moves on its own, so the result lies in a square around p, may be p itself, and
// can be 1.4 times the distance away at a corner. The braces make x the first draw and y the
// second.
OvPoint near(Random& random, const OvPoint& p, int64_t distance) {
  return {p.x + pick(random, -distance, distance), p.y + pick(random, -distance, distance)};
}
OvPoint anywhere(Random& random, int64_t size) {
  return {pick(random, 0, size), pick(random, 0, size)};
}

Segments crossing_lines(Random& random, int64_t size) {
  Segments lines(50);
  for (auto& [from, to] : lines) {
    from = anywhere(random, size);
    to = anywhere(random, size);
  }
  return lines;
}

// All ends lie within about 2 units of y = 0.37 x, so the lines overlap and cross at tiny angles.
// At a size of 10^15, x is still exact in a double, and doubles near 3.7 * 10^14 are 1/16 apart,
// so the rounding to whole units keeps its meaning.
Segments near_coincident_lines(Random& random, int64_t size) {
  const auto on_line = [&](int64_t x) {
    return OvPoint{x, std::llround(0.37 * static_cast<double>(x)) + pick(random, -2, 2)};
  };
  Segments lines(100);
  for (auto& [from, to] : lines) {
    from = on_line(pick(random, 0, size));
    to = on_line(pick(random, 0, size));
  }
  return lines;
}

// The second end is the first one mirrored at the origin and moved by at most 2 in x and y, so the
// middle of each line is at most 1 from the origin in either direction.
Segments lines_through_one_point(Random& random, int64_t size) {
  Segments lines(60);
  for (auto& [from, to] : lines) {
    from = near(random, {0, 0}, size);
    to = near(random, {-from.x, -from.y}, 2);
  }
  return lines;
}

// Each round goes from a to b, takes a step of at most 2 in x and y, and returns to beside a. Odd
// rounds add the closing side and give a sliver, even ones stay open as a spike. A step may have
// no length.
Segments spikes_and_slivers(Random& random, int64_t size) {
  Segments lines;
  for (int i = 0; i < 12; ++i) {
    const OvPoint a = anywhere(random, size), b = anywhere(random, size);
    const OvPoint c = near(random, b, 2), d = near(random, a, 2);
    lines.insert(lines.end(), {{a, b}, {b, c}, {c, d}});
    if (i % 2) lines.push_back({d, a});
  }
  return lines;
}

// Two grids of six by six lines, the second moved by (1, 1), so that each line has a partner 1
// unit away. The unused generator keeps the signature the same as that of the other makers, and
// every seed gives the same input. A size below 5 would make the step zero and the loop endless.
Segments shifted_grids(Random&, int64_t size) {
  Segments lines;
  for (int64_t shift = 0; shift < 2; ++shift)
    for (int64_t at = 0; at <= size; at += size / 5) {
      lines.push_back({{shift, at + shift}, {size + shift, at + shift}});
      lines.push_back({{at + shift, shift}, {at + shift, size + shift}});
    }
  return lines;
}

// The angle only grows from tip to tip while the radius varies, so an outline does not cross
// itself; crossings come from stars that overlap.
Segments stars(Random& random, int64_t size) {
  constexpr int kTips = 12;
  Segments lines;
  for (int i = 0; i < 10; ++i) {
    const OvPoint centre = anywhere(random, size);
    std::vector<OvPoint> tips;
    for (int k = 0; k < kTips; ++k) {
      const double angle = 2 * std::numbers::pi * k / kTips;
      const double radius = static_cast<double>(pick(random, size / 10, size / 4));
      tips.push_back({centre.x + std::llround(radius * std::cos(angle)),
                      centre.y + std::llround(radius * std::sin(angle))});
    }
    for (int k = 0; k < kTips; ++k) lines.push_back({tips[k], tips[(k + 1) % kTips]});
  }
  return lines;
}

// Lines that run through many cells, among the short segments that make the cells small.
Segments long_lines_through_teeth(Random& random, int64_t size) {
  // At a size of 30,000 the teeth stand 100 apart and reach from about y = 0 to y = 100, while the
  // three long lines stay between y = 5 and y = 95 and so run through the row. A size below 300
  // would make the step zero.
  Segments lines;
  for (int64_t x = 0; x < size; x += size / 300)
    lines.push_back({near(random, {x, 0}, 9), near(random, {x, 100}, 9)});
  for (int i = 0; i < 3; ++i)
    lines.push_back({near(random, {-50, 50}, 45), near(random, {size, 50}, 45)});
  return lines;
}

// Enough of them to crowd their cells, and a few short segments that cross some.
Segments slanted_teeth_and_spokes(Random& random, int64_t size) {
  // The first line of each round has slope 1 and starts 40 further right, and the second belongs
  // to a fan from (-size, 0). The short segments start at (40 * i + 900, 900), exactly on the
  // slanted line of their round, so their first end touches a line between its ends.
  Segments lines;
  for (int64_t i = 0; i < 150; ++i) {
    lines.push_back({{40 * i, 0}, {40 * i + size, size}});
    lines.push_back({{-size, 0}, {40 * i, size}});
    if (i % 30 == 0) lines.push_back({{40 * i + 900, 900}, near(random, {40 * i + 900, 900}, 99)});
  }
  return lines;
}

struct Family {
  const char* name;
  Segments (*make)(Random& random, int64_t size);
  int64_t size;
};
const Family kFamilies[] = {
    {"crossing lines, dense", crossing_lines, 200},
    {"crossing lines", crossing_lines, 1000000},
    {"near-coincident lines", near_coincident_lines, 100000},
    {"near-coincident long lines", near_coincident_lines, 1000000000000000},
    {"lines through one point", lines_through_one_point, 1000},
    {"spikes and slivers", spikes_and_slivers, 500},
    {"shifted grids", shifted_grids, 1000},
    {"stars", stars, 1000},
    {"long lines through teeth", long_lines_through_teeth, 30000},
    {"slanted teeth and spokes", slanted_teeth_and_spokes, 30000},
};

// ---- The judge

bool lies_inside(const OvPoint& p, const Segment& s) {
  // Lying on the endless line is not enough, so the box limits p to the stretch between the ends.
  // Of (0, 0) to (10, 10), the point (5, 5) is inside, while (10, 10) is an end and (20, 20) is
  // beyond it.
  return p != s.from && p != s.to && ov_orientation(p, s.from, s.to) == 0 &&
         std::min(s.from.x, s.to.x) <= p.x && p.x <= std::max(s.from.x, s.to.x) &&
         std::min(s.from.y, s.to.y) <= p.y && p.y <= std::max(s.from.y, s.to.y);
}

// Planar segments meet in common ends only, and no two are equal.
bool conflict(const Segment& a, const Segment& b) {
  // The product is negative only if the ends of s lie strictly on opposite sides of the line. An
  // end on the line gives zero and is left to lies_inside.
  const auto parted_by = [](const Segment& s, const Segment& line) {
    return ov_orientation(s.from, line.from, line.to) * ov_orientation(s.to, line.from, line.to) <
           0;
  };
  // Both must part each other, since a segment can cross the endless line of another without
  // reaching it. Overlapping segments on one line that do not share both ends are found because an
  // end of one lies inside the other.
  return a == b || (parted_by(a, b) && parted_by(b, a)) || lies_inside(a.from, b) ||
         lies_inside(a.to, b) || lies_inside(b.from, a) || lies_inside(b.to, a);
}

int32_t conflicts(const Segments& segments) {
  int32_t found = 0;
  for (std::size_t i = 0; i < segments.size(); ++i)
    for (std::size_t j = 0; j < i; ++j) found += conflict(segments[i], segments[j]);
  return found;
}

Segments planar(const Segments& segments, OvKind kind) {
  SegmentRun run(kind);
  run.add(segments);
  // EXPECT and not ASSERT, which GoogleTest allows only in functions that return nothing. The
  // result is therefore handed on even after a failure.
  EXPECT_EQ(run.make_planar(), 0);
  EXPECT_LE(run.work.counts.iterations, 10);
  return run.segments();
}

TEST(PlanarLoop, WhateverComesBecomesPlanar) {
  for (const Family& family : kFamilies)
    for (const OvKind kind : {OvKind::area, OvKind::line})
      for (int32_t seed = 0; seed < 6; ++seed) {
        // Seeded anew for each kind, so areas and lines are tried with the same input.
        Random random(seed);
        const Segments input = family.make(random, family.size);
        const Segments result = planar(input, kind);
        EXPECT_EQ(conflicts(result), 0) << family.name << ", seed " << seed;
        EXPECT_EQ(planar(input, kind), result) << family.name << ", seed " << seed;

        // Fresh vertices merge up to twice as far apart as those that have merged already.
        Segments last = result, next = planar(last, kind);
        // Counts the runs made over the result, the first of which is done already. The loop gives
        // up at 10, and the check below wants the fifth run at the latest to change nothing.
        int32_t runs = 1;
        for (; next != last && runs < 10; ++runs) {
          last = next;
          next = planar(last, kind);
        }
        EXPECT_LE(runs, 5) << family.name << ", seed " << seed;
      }
}

TEST(PlanarLoop, SecondRunLeavesRoomyDataAlone) {
  for (const auto& make : {crossing_lines, stars, shifted_grids})
    for (int32_t seed = 0; seed < 6; ++seed) {
      Random random(seed);
      const Segments result = planar(make(random, 100000000), OvKind::area);
      EXPECT_EQ(planar(result, OvKind::area), result);
    }
}

// A line that passes a hub cuts hundreds of spokes where they lie within the tolerance of each
// other. The new vertices cut the spokes beside them, and so on around the hub.
TEST(PlanarLoop, CutsBesideAHubDoNotSpread) {
  constexpr int kSpokes = 400;
  constexpr int64_t kRadius = 3'000'000'000;
  // Neighbouring spokes are pi / 400 apart in angle, so they are about 5.5 units apart at a
  // distance of 700 and about 36 at 4600. The 200 spokes with k below 200 lean towards the line
  // and cross it.
  for (const int64_t distance : {700, 4600}) {
    SegmentRun run(OvKind::area, 100);
    run.add({distance, -kRadius}, {distance, kRadius});
    for (int k = 0; k < kSpokes; ++k) {
      const double angle = std::numbers::pi * k / kSpokes;
      run.add({0, 0},
              {std::llround(kRadius * std::cos(angle)), std::llround(kRadius * std::sin(angle))});
    }
    ASSERT_EQ(run.make_planar({.limits_chains = false}), 0);
    // The limit is 16,000 tests, a fifth of the 80,200 pairs that 401 segments form, so cuts that
    // spread around the hub would exceed it.
    EXPECT_LT(run.work.store.crack_tests, 40 * kSpokes) << distance;
    EXPECT_EQ(conflicts(run.segments()), 0) << distance;
  }
}

// Later passes may look at nothing but what is new, and must find what a look at everything finds.
TEST(PlanarLoop, LaterPassesMissNothing) {
  for (const Family& family : kFamilies)
    for (int32_t seed = 0; seed < 6; ++seed) {
      Random random(seed);
      const Segments input = family.make(random, family.size);
      SegmentRun run, forgetful;
      for (SegmentRun* each : {&run, &forgetful}) {
        each->add(input);
        ov_ugrid_size(each->work);
      }
      for (int32_t pass = 1; pass <= 8; ++pass) {
        // Resetting this before each pass makes forgetful look at everything again, while run
        // keeps its memory and may skip what has not changed.
        forgetful.work.store.last_whole_pass = 0;
        bool split = false;
        ASSERT_EQ(ov_crack_run(run.work, pass, false, split),
                  ov_crack_run(forgetful.work, pass, false, split))
            << family.name << ", seed " << seed << ", pass " << pass;
        const auto cluster = pass % 2 ? ov_cluster_run : ov_cluster_merge_repel_run;
        for (SegmentRun* each : {&run, &forgetful}) cluster(each->work);
        // Compared after each pass and not just at the end, so the first pass that misses
        // something is the one reported. The two ways of clustering take turns, and all eight
        // passes are made even if the data has settled.
        ASSERT_EQ(run.segments(), forgetful.segments()) << family.name << ", seed " << seed;
      }
    }
}

// A new segment cuts a short one, whose new vertex is rounded towards a long one beside it. That is
// cut in turn, and one piece comes near a fourth segment, far from all that had changed.
TEST(PlanarLoop, LaterPassesFollowACutThatLeadsAway) {
  // The long segment runs exactly 3 above the short one and 3 below (-2044, -894), which is about
  // 2.75 at right angles. That is just too far for the first pass, which must split nothing.
  Segments input{
      {{0, 0}, {1022, 450}}, {{-8176, -3597}, {9198, 4053}}, {{-2044, -894}, {-2094, -801}}};
  for (int64_t i = 0; i < 100; ++i) input.push_back({{200 * i, -9000}, {200 * i, -8000}});
  SegmentRun run, forgetful;
  for (SegmentRun* each : {&run, &forgetful}) {
    each->add(input);
    ov_ugrid_size(each->work);
    bool split = false;
    ov_crack_run(each->work, 1, false, split);
    EXPECT_FALSE(split);
    each->add({665, 291}, {714, 202});
    // Must follow the first pass of forgetful, so that its second one looks at everything while
    // that of run starts from the added segment.
    forgetful.work.store.last_whole_pass = 0;
    ov_crack_run(each->work, 2, false, split);
  }
  // The four more are the added segment, one cut of the short segment and two of the long one.
  EXPECT_EQ(run.segments().size(), input.size() + 4);
  EXPECT_EQ(run.segments(), forgetful.segments());
}

// Segments between the same two points are tested once for all. None of them may miss a cut.
TEST(PlanarLoop, TwinsAreCutAlike) {
  constexpr std::size_t kTwins = 3;
  for (const auto& make : {crossing_lines, stars, shifted_grids}) {
    Random random(1);
    const Segments input = make(random, 100000000);
    SegmentRun run(OvKind::line);
    for (std::size_t k = 0; k < kTwins; ++k) run.add_apart(input);
    ASSERT_EQ(run.make_planar(), 0);
    const Segments result = run.segments();
    Segments distinct;
    for (const Segment& segment : result) {
      // A multiple of three and not three itself, because different input segments may end up
      // between the same two points. Each copy must have received the same cuts for the count to
      // come out even.
      ASSERT_EQ(std::ranges::count(result, segment) % kTwins, 0u);
      if (std::ranges::count(distinct, segment) == 0) distinct.push_back(segment);
    }
    // Only one of each set of twins is judged, as conflict() counts equal segments against each
    // other.
    EXPECT_EQ(conflicts(distinct), 0);
  }
}

// ---- Steps

int32_t steps_told;
// The hook receives no place for a sum of its own, so the steps are added up in steps_told, which
// has to be set to zero before each run.
void count_steps(OvWorkArea&, int32_t steps) {
  steps_told += steps;
}

TEST(PlanarLoop, TellsTenStepsInAll) {
  for (const Family& family : kFamilies) {
    Random random(7);
    SegmentRun run;
    run.add(family.make(random, family.size));
    steps_told = 0;
    EXPECT_EQ(run.make_planar({.progress = count_steps}), 0);
    EXPECT_EQ(steps_told, 10) << family.name;
  }
  SegmentRun run;
  run.add({0, 0}, {9, 9});
  // A code raised inside the progress hook must come back as the result of the run.
  EXPECT_EQ(run.make_planar({.progress = [](OvWorkArea&, int32_t) { ov_check(77); }}), 77);
}

}  // namespace
