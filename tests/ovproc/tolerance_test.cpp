/*
 * Checks how scales, origins and tolerances are derived from an extent, and how coordinates are
 * rounded and held to the valid grid range. The first tests call the public KN_ functions and
 * watch both the status and whether outputs were written. The later ones use GridRun, which sets
 * up the coordinate frame, its valid ranges and the tolerances in that order, with a hook that
 * supplies the grid of the host.
 */
#include "glenvor/tolerance.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "ovproc/base/coords.h"
#include "ovproc/base/tolerances.h"
#include "tests/support/print_status.h"
#include "tests/support/thrown_code.h"

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr KN_Status processor(int32_t code) {
  return {KN_KIND_PROCESSOR, code};
}

struct Parameters {
  // Starting at -1 shows whether a refused call has written a value.
  double xy_scale = -1, false_x = -1, false_y = -1, z_scale = -1, false_z = -1, m_scale = -1,
         false_m = -1;

  KN_Status get(int32_t precision, const KN_Mbr* extent, double zmin, double zmax) {
    return KN_GetFenwoldConvParamsFromExtents(static_cast<KN_OPTION>(precision), extent, zmin, zmax,
                                              0, 0, &xy_scale, &false_x, &false_y, &z_scale,
                                              &false_z, &m_scale, &false_m);
  }
};

TEST(ConversionParameters, FollowTheExtent) {
  const KN_Mbr extent{1000, 2000, 1100, 2050};
  Parameters p;
  ASSERT_EQ(p.get(41, &extent, 0, 10), KN_OK);
  // The origin lies a twentieth of the extent below its minimum: 1000 - 100 / 20 = 995 and 2000 -
  // 50 / 20 = 1997.5. The scales for x and z are both 2e9 over the range, 100 and 10 here.
  EXPECT_EQ(p.xy_scale, 2e7);
  EXPECT_EQ(p.false_x, 995);
  EXPECT_EQ(p.false_y, 1997.5);
  EXPECT_EQ(p.z_scale, 2e8);
  EXPECT_EQ(p.false_z, 0);
  // The m range passed by get is 0 to 0, which gives scale 0 and no error.
  EXPECT_EQ(p.m_scale, 0);
  ASSERT_EQ(p.get(55, &extent, 0, 10), KN_OK);
  EXPECT_EQ(p.xy_scale, 2e11);

  Parameters untouched;
  EXPECT_EQ(untouched.get(15, &extent, 0, 10), (KN_Status{2, KN_STATUS_BAD_PRECISION}));
  EXPECT_EQ(untouched.get(41, nullptr, 0, 10), (KN_Status{2, KN_STATUS_NULL_ITEM}));
  const KN_Mbr no_number{kNaN, 0, 1, 1};
  EXPECT_EQ(untouched.get(41, &no_number, 0, 10), processor(OV_EXTENT_X_EMPTY));
  // Each bound is finite, but the width of 2e308 overflows a double to infinity.
  const KN_Mbr endless{-1e308, 0, 1e308, 1};
  EXPECT_EQ(untouched.get(41, &endless, 0, 10), processor(OV_EXTENT_X_EMPTY));
  EXPECT_EQ(untouched.xy_scale, -1);
}

TEST(Tolerance, LimitsOfAnExtent) {
  struct Case {
    KN_Mbr extent;
    int32_t precision;
    KN_Status status;
    double minimum, maximum;  // -1: not written
  };
  // At each accepted precision the maximum is 1e5 times the minimum. In the row at 2e7 the extent
  // is only 1 wide: both calls refuse it, but the minimum is still written.
  const Case cases[] = {
      {{0, 0, 1000, 1000}, 40, KN_OK, 9.5e-5, 9.5},
      {{0, 0, 1000, 1000}, 41, KN_OK, 9.5e-7, 0.095},
      {{0, 0, 1000, 1000}, 55, KN_OK, 9.5e-13, 9.5e-8},
      {{5, 0, 5, 0}, 41, processor(OV_EXTENT_X_EMPTY), -1, -1},
      {{0, 5, 9, 5}, 41, processor(OV_EXTENT_Y_EMPTY), -1, -1},
      {{0, kNaN, 9, 5}, 41, processor(OV_EXTENT_Y_EMPTY), -1, -1},
      {{2e7, 2e7, 2e7 + 1, 2e7 + 1}, 40, processor(OV_TOLERANCE_TOO_LARGE), 0.95, -1},
      {{0, 0, 1, 1}, 15, {2, 105}, -1, -1},
  };
  for (const Case& c : cases) {
    const auto precision = static_cast<KN_OPTION>(c.precision);
    double minimum = -1, maximum = -1;
    EXPECT_EQ(KN_Mbr_Get_Minimum_Tolerance(&c.extent, precision, &minimum), c.status);
    EXPECT_EQ(KN_Mbr_Get_Maximum_Tolerance(&c.extent, precision, &maximum), c.status);
    EXPECT_DOUBLE_EQ(minimum, c.minimum);
    EXPECT_DOUBLE_EQ(maximum, c.maximum);
  }
}

TEST(Tolerance, LimitsOfAScale) {
  double xy = 7, z = 7;
  // NaN compares false with every number, so a plain test for values up to 0 would let it through.
  for (const double scale : {0.0, -1.0, kNaN}) {
    EXPECT_EQ(KN_Get_Minimum_XYTolerance(scale, &xy), processor(OV_XY_SCALE_NOT_POSITIVE));
    EXPECT_EQ(KN_Get_Minimum_ZTolerance(scale, &z), processor(OV_Z_SCALE_NOT_POSITIVE));
  }
  // Both still hold 7, so the refused calls wrote nothing.
  EXPECT_EQ(xy + z, 14);
  EXPECT_EQ(KN_Get_Minimum_XYTolerance(10, &xy), KN_OK);
  EXPECT_EQ(KN_Get_Minimum_ZTolerance(10, &z), KN_OK);
  // At scale 10 this is 1.9 grid units for xy, and the z minimum below is 1.5 units.
  EXPECT_DOUBLE_EQ(xy, 0.19);
  EXPECT_DOUBLE_EQ(z, 0.15);
  EXPECT_EQ(KN_Get_Minimum_ZTolerance(10, nullptr), (KN_Status{2, KN_STATUS_NULL_ITEM}));
}

// A run whose extent is mapped at scale 10 from a false origin.
struct GridRun {
  GridRun(double width, double height) {
    params.request.GraphPrecisionHook = [](void*, double* xy, double* x, double* y, double* z,
                                           double* z0, double* m, double* m0) {
      *xy = 10, *z = 100, *m = 1;
      *x = *y = *z0 = *m0 = -5;
      return 0;
    };
    // Points into this object, so a GridRun must stay where it was constructed.
    work.params = &params;
    extent = {.xmax = width, .ymax = height, .zmin = 2, .zmax = 3, .z_null = -1};
  }
  int32_t set_up(double tolerance) {
    params.xy_requested = params.xy_used = tolerance;
    return thrown_code([&] {
      // The mapping has to be there before the tolerances, whose limits are counted in units of
      // its scale.
      ov_coord_setup_host(work, extent);
      ov_coord_set_valid_ranges(work.frame);
      ov_tol_setup(work);
    });
  }
  double scale() const { return work.frame.mapping.xy.scale; }

  OvParamBlock params{};
  OvWorkArea work;
  OvExtent extent;
};

TEST(Tolerance, OfARunOnTheGrid) {
  GridRun run(1000, 100);
  run.params.z_tolerance = 0.001;
  ASSERT_EQ(run.set_up(0), 0);
  EXPECT_EQ(run.params.xy_requested, 0);
  // A tolerance of 0 is raised to the minimum of 1.9 units, while the requested value stays as it
  // was. The z tolerance of 0.001 is 0.1 units at scale 100 and is raised to 1.5.
  EXPECT_DOUBLE_EQ(run.params.xy_used, 0.19);
  EXPECT_DOUBLE_EQ(run.params.cluster_tolerance, 1.9 * std::sqrt(2.0));
  EXPECT_EQ(run.params.z_tolerance_grid, 1.5);

  EXPECT_EQ(run.set_up(200), 0);  // a fifth of the width
  EXPECT_EQ(run.set_up(200.5), OV_TOLERANCE_TOO_LARGE);
}

TEST(Coordinates, AFineToleranceRefinesTheHostsGrid) {
  GridRun run(1000, 100);
  ASSERT_EQ(run.set_up(0.5), 0);  // five grid units
  EXPECT_EQ(run.scale(), 2e12);
  // The finer grid has its own origin, a twentieth of the width of 1000 below 0, in place of the
  // host's -5.
  EXPECT_EQ(run.work.frame.mapping.xy.x_origin, -50);

  GridRun line(0, 100);  // has no finer grid of its own
  ASSERT_EQ(line.set_up(0.5), 0);
  EXPECT_EQ(line.scale(), 10);
  GridRun point(0, 0);
  ASSERT_EQ(point.set_up(0.5), 0);
  EXPECT_EQ(point.scale(), 10);

  // Without the hook there is no host grid to take, and the run uses the finer grid at this
  // tolerance too.
  run.params.request.GraphPrecisionHook = nullptr;
  ASSERT_EQ(run.set_up(1), 0);
  EXPECT_EQ(run.scale(), 2e12);
}

TEST(Coordinates, AreRoundedToTheNearestUnitOnAllOfTheGrid) {
  // Halves go away from zero. From 2^52 on, doubles are whole numbers, and adding 0.5 to 2^52 + 1
  // would itself round up to 2^52 + 2, so such values must come through unchanged.
  const std::pair<double, int64_t> cases[] = {{0.5, 1},
                                              {-0.5, -1},
                                              {1.49, 1},
                                              {-1.49, -1},
                                              {0x1p52 + 1, (int64_t{1} << 52) + 1},
                                              {-0x1p53 + 1, 1 - OV_GRID_LIMIT}};
  for (const auto& [value, rounded] : cases) EXPECT_EQ(ov_round(value), rounded) << value;
}

TEST(Coordinates, CheckedAgainstWhatIsValid) {
  GridRun run(1000, 100);
  ASSERT_EQ(run.set_up(1), 0);
  const OvCoordFrame& frame = run.work.frame;
  // Both ends of the range, 0 and OV_GRID_LIMIT, are valid.
  ov_coord_check_range(frame, {0, OV_GRID_LIMIT});
  // Both coordinates are out of range here, and x is the one reported.
  EXPECT_EQ(thrown_code([&] { ov_coord_check_range(frame, {-1, -1}); }), OV_X_OUT_OF_RANGE);
  EXPECT_EQ(thrown_code([&] {
              ov_coord_check_range(frame, {0, OV_GRID_LIMIT + 1});
            }),
            OV_Y_OUT_OF_RANGE);
  EXPECT_EQ(thrown_code([&] {
              // 1e300 is far beyond a 64-bit integer, so the conversion must not let it turn into
              // a valid coordinate.
              ov_coord_check_range(frame, {ov_coord_x_to_grid(frame.mapping, 1e300), 0});
            }),
            OV_X_OUT_OF_RANGE);
  // The null value passes the checks for z and m, although -1 as z and values above the limit as m
  // are refused.
  ov_coord_check_z(frame, OV_GRID_NULL);
  EXPECT_EQ(thrown_code([&] { ov_coord_check_z(frame, -1); }), OV_Z_OUT_OF_RANGE);
  ov_coord_check_m(frame, OV_GRID_NULL);
  EXPECT_EQ(thrown_code([&] { ov_coord_check_m(frame, OV_GRID_LIMIT + 1); }), OV_M_OUT_OF_RANGE);
}

}  // namespace
