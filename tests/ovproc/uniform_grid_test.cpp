/*
 * Checks a grid of cells that brings segments near each other together: first how wide its cells
 * are chosen, then which cells a segment covers. The sizing tests add segments to a run, call
 * ov_ugrid_size and in one case ov_ugrid_fit, and read the result from run.work.grid. The corridor
 * tests fill in a grid by hand, so that the widths are known, and ask ov_ugrid_corridor for the
 * cells beside a segment. Their random segments come from generators with a fixed seed, so a
 * failure can be repeated.
 */
#include "ovproc/base/uniform_grid.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

#include "tests/support/host_session.h"
#include "tests/support/segment_run.h"

namespace {

TEST(UniformGrid, CellsFitTheSegmentsAndTheTolerance) {
  struct Case {
    const char* what;
    std::vector<Segment> segments;
    double tolerance;
    bool refined;
    int64_t x_spacing, y_spacing;
  };
  std::vector<Segment> crossroads;
  // Eleven level and eleven upright segments of length 10000 have a mean extent of 110000 / 22 =
  // 5000 on each axis. A fifth of the whole extent is 2000, which is less and so decides.
  for (int64_t i = 0; i <= 10; ++i) {
    crossroads.push_back({{0, 1000 * i}, {10000, 1000 * i}});
    crossroads.push_back({{1000 * i, 0}, {1000 * i, 10000}});
  }
  // Cells as wide as the mean extent of 800 would number 125 by 125. Eight for each of two
  // segments allow 16, so the 100000 units are cut into four by four cells of 25000.
  const std::vector<Segment> far_apart{{{0, 0}, {800, 800}}, {{99200, 99200}, {100000, 100000}}};
  // A tolerance raises the width to at least 2 * sqrt(2) times its value, rounded up: 1500 gives
  // 4242.6 and so 4243, 1000 gives 2828.4 and so 2829.
  const Case cases[] = {
      {"as wide as the mean extent, at most a fifth of all", crossroads, 0, false, 2000, 2000},
      {"not refined for long segments", crossroads, 0, true, 2000, 2000},
      {"wider than twice the tolerance", crossroads, 1500, false, 4243, 4243},
      {"points only: a share of their extent",
       {{{0, 0}, {0, 0}}, {{9000, 900}, {9000, 900}}},
       0,
       false,
       1800,
       450},
      {"all horizontal", {{{0, 0}, {50, 0}}, {{0, 1000}, {50, 1000}}}, 0, false, 56, 56},
      {"eight for each segment", far_apart, 0, false, 25000, 25000},
      {"refined", far_apart, 0, true, 1250, 1250},
      {"refined, but wider than twice the tolerance", far_apart, 1000, true, 2829, 2829},
      {"all at one point", {{{7, 7}, {7, 7}}}, 0, false, 6, 6},
  };
  for (const Case& c : cases) {
    SegmentRun run(OvKind::area, c.tolerance);
    run.params.grid_refined = c.refined;
    run.add(c.segments);
    ov_ugrid_size(run.work);
    EXPECT_EQ(run.work.grid.x_spacing, c.x_spacing) << c.what;
    EXPECT_EQ(run.work.grid.y_spacing, c.y_spacing) << c.what;
  }
}

TEST(UniformGrid, GrowsWithTheTolerance) {
  SegmentRun run;
  run.add({0, 0}, {10, 10});
  run.add({900, 0}, {910, 1000});
  ov_ugrid_size(run.work);
  const OvUniformGrid before = run.work.grid;
  run.params.cluster_tolerance = 2;
  ov_ugrid_fit(run.work);
  EXPECT_EQ(run.work.grid.x_spacing, before.x_spacing);
  // The tolerance now equals the width, so a cell no longer spans twice the tolerance. Sizing
  // keeps the earlier grid all the same; the fit that follows widens it to twice the tolerance
  // plus one.
  run.params.cluster_tolerance = static_cast<double>(before.x_spacing);
  run.params.markers.matches_area_errors =
      true;  // such runs take the grid of an earlier one, if it will do
  ov_ugrid_size(run.work);
  EXPECT_EQ(run.work.grid.x_spacing, before.x_spacing);
  ov_ugrid_fit(run.work);
  EXPECT_EQ(run.work.grid.x_spacing, 2 * before.x_spacing + 1);
  EXPECT_EQ(run.work.grid.columns % 32, 0);
}

// They come upon the same crossings in the same order.
TEST(UniformGrid, RunsOverPartsOfAnExtentCanShareTheirCells) {
  // A negative start and some that are no multiple of 100 would show cell borders that follow the
  // corner of the extent instead of whole multiples of the width.
  for (const int64_t start : {-730, 0, 40, 12'345}) {
    SegmentRun run;
    // A width set before the sizing is kept, and the cells get the same height.
    run.work.grid.x_spacing = 100;
    run.add({start, start}, {start + 1000, start + 10});
    run.add({start, start + 990}, {start + 20, start + 1000});
    ov_ugrid_size(run.work);
    const OvUniformGrid& grid = run.work.grid;
    EXPECT_EQ(grid.x_spacing, 100);
    EXPECT_EQ(grid.y_spacing, 100);
    EXPECT_EQ(grid.x_offset % 100, 0);
    EXPECT_EQ(grid.y_offset % 100, 0);
    EXPECT_LT(ov_ugrid_cell(grid, {start, start}).column,
              ov_ugrid_cell(grid, {start + 1000, start}).column - 8);
  }
}

// Short segments far apart on a flat extent ask for more cells than a row can hold.
TEST(UniformGrid, CellsAreWidenedUntilTheyFit) {
  for (const int64_t width : {int64_t{1} << 30, int64_t{1} << 50}) {
    SegmentRun run;
    // Each step adds two diagonals that cross at (x + 10, 10). Cells as narrow as these 20 units
    // would need more than 50 million columns for an extent of 2^30.
    for (int64_t i = 0; i < 1000; ++i) {
      const int64_t x = i * (width / 1000);
      run.add({{{x, 0}, {x + 20, 20}}, {{x, 20}, {x + 20, 0}}});
    }
    EXPECT_EQ(run.make_planar(), 0);
    EXPECT_LE(run.work.grid.columns, 32768);
    // Each of the 2000 segments is split once at its crossing, which makes 4000.
    EXPECT_EQ(run.segments().size(), 4000u);
  }
}

using FarPoints = HostSession;

// Both points lie at y = 0, so the data is a million units wide and has no height. The points do
// not meet, so the union has to write one feature for each.
TEST_F(FarPoints, AtOneHeightAreOverlaid) {
  using namespace memory_host;
  host.params.extent.xmax = 2'000'000;
  Class &west = host.add_class("west", KN_CLASS_POINTS),
        &east = host.add_class("east", KN_CLASS_POINTS),
        &both = host.add_class("both", KN_CLASS_POINTS);
  west.add({Geometry::point, {{{0, 0}}}});
  east.add({Geometry::point, {{{1'000'000, 0}}}});
  open_graph();
  EXPECT_EQ(
      KN_Points_Overlay_With_Points(nullptr, open_class(west), open_class(east), open_class(both),
                                    KN_OPTION_UNION, KN_OPTION_DEFAULT, KN_OPTION_DEFAULT),
      KN_OK);
  EXPECT_EQ(both.features.size(), 2u);
}

// True if each segment has its ends strictly on opposite sides of the other's line. An end on that
// line makes the product zero, so segments that merely touch or lie on one line do not count.
bool cross(const Segment& a, const Segment& b) {
  const auto apart = [](const Segment& s, const Segment& line) {
    return ov_orientation(s.from, line.from, line.to) * ov_orientation(s.to, line.from, line.to) <
           0;
  };
  return apart(a, b) && apart(b, a);
}

TEST(UniformGrid, CrossingSegmentsShareACell) {
  constexpr double kTolerance = 2.687;
  std::mt19937 random(1);
  for (const auto& [x_spacing, y_spacing] : {std::pair{12, 12}, {40, 15}, {9, 5000}}) {
    const OvUniformGrid grid{.extent = {},
                             .sum_x = 0,
                             .sum_y = 0,
                             .segments = 0,
                             .columns = 32768,
                             .rows = 32768,
                             .x_spacing = x_spacing,
                             .y_spacing = y_spacing,
                             .x_offset = 2 * x_spacing,
                             .y_offset = 2 * y_spacing};
    std::uniform_int_distribution<int64_t> x(0, 30 * x_spacing), y(0, 30 * y_spacing);
    for (int i = 0; i < 1000; ++i) {
      const Segment a{{x(random), y(random)}, {x(random), y(random)}};
      const Segment b{{x(random), y(random)}, {x(random), y(random)}};
      std::vector<OvCell> near_a, near_b;
      ov_ugrid_corridor(grid, a.from, a.to, kTolerance, near_a);
      ov_ugrid_corridor(grid, b.from, b.to, kTolerance, near_b);
      if (cross(a, b)) {
        EXPECT_NE(std::find_first_of(near_a.begin(), near_a.end(), near_b.begin(), near_b.end()),
                  near_a.end());
      }
      const auto by_place = [](const OvCell& c, const OvCell& d) {
        return std::pair(c.column, c.row) < std::pair(d.column, d.row);
      };
      // adjacent_find compares neighbours only, so equal cells have to be brought together first.
      std::sort(near_a.begin(), near_a.end(), by_place);
      EXPECT_EQ(std::adjacent_find(near_a.begin(), near_a.end()), near_a.end());
    }
  }
}

// Also for flat, steep and short segments, and where they leave the grid.
TEST(UniformGrid, ACorridorHoldsEveryPointBesideItsSegment) {
  constexpr double kTolerance = 20;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> share(0, 1);
  // The width 41 is the least whole number above twice the tolerance.
  for (const auto& [x_spacing, y_spacing] : {std::pair{41, 41}, {41, 9000}, {700, 45}}) {
    OvUniformGrid grid{};
    grid.columns = grid.rows = 32;
    grid.x_spacing = x_spacing;
    grid.y_spacing = y_spacing;
    // Moves by nothing, by up to 3 units, by up to one cell or by up to 20 cells. Nothing on both
    // axes gives a segment without length, and 20 cells from the middle lie outside a grid of 32.
    const auto offset = [&](int64_t spacing) {
      const int64_t reach = std::array<int64_t, 4>{0, 3, spacing, 20 * spacing}[random() % 4];
      return std::uniform_int_distribution<int64_t>(-reach, reach)(random);
    };
    for (int i = 0; i < 2000; ++i) {
      const OvPoint a{16 * x_spacing + offset(x_spacing), 16 * y_spacing + offset(y_spacing)};
      const OvPoint b{a.x + offset(x_spacing), a.y + offset(y_spacing)};
      std::vector<OvCell> cells;
      ov_ugrid_corridor(grid, a, b, kTolerance, cells);
      const double dx = static_cast<double>(b.x - a.x), dy = static_cast<double>(b.y - a.y);
      // The limit grows with the cell borders that the segment passes; one without length may have
      // up to six cells.
      EXPECT_LE(cells.size(), 3 * (std::fabs(dx) / x_spacing + std::fabs(dy) / y_spacing + 2));
      ASSERT_NE(std::ranges::find(cells, ov_ugrid_cell(grid, b)), cells.end());
      // Short segments are left out, which also keeps the divisor below from being zero.
      for (int k = 0; k < 20 && std::hypot(dx, dy) > 40; ++k) {
        // The point lies between 5 and 95 percent of the way and at most 19 units aside. Rounding
        // moves it by no more than 0.71, so it stays within the tolerance of 20.
        const double along = 0.05 + 0.9 * share(random);
        const double aside = (2 * share(random) - 1) * (kTolerance - 1) / std::hypot(dx, dy);
        const OvPoint p{a.x + std::llround(along * dx - aside * dy),
                        a.y + std::llround(along * dy + aside * dx)};
        ASSERT_NE(std::ranges::find(cells, ov_ugrid_cell(grid, p)), cells.end()) << i;
      }
    }
  }
}

}  // namespace
