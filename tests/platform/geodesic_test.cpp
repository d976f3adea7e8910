/*
 * Checks distances, directions and end points on an ellipsoid against known values. The functions
 * work in radians, so angles written in degrees pass through kDegree. The first test also feeds
 * each distance and direction back into gq_geodesic_coordinate, which must arrive at the second
 * point again.
 */
#include "platform/geodesic.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

constexpr double kDegree = std::numbers::pi / 180;
// The squared eccentricity follows from the flattening f as (2 - f) * f, here about 0.0066944.
constexpr double kAxis = 6378137, kE2 = (2 - 0.003352813) * 0.003352813;

TEST(Geodesics, HaveTheirKnownLengthsAndAzimuths) {
  const struct {
    double lon1, lat1, lon2, lat2, distance, there, back;
  } cases[] = {{0, 0, 1, 0, 111'319.4908, 90, -90},
               {0, 0, 0, 90, 10'001'965.718, 0, 180},
               {0, 0, 0, 90.001, 10'001'965.718, 0, 180},
               {50, 60, 60, 70, 1'206'952.775, 18.461194, -152.437101}};
  for (const auto& c : cases) {
    double distance = 0, there = 0, back = 0, lon = 0, lat = 0;
    gq_geodesic_distance(kAxis, kE2, c.lon1 * kDegree, c.lat1 * kDegree, c.lon2 * kDegree,
                         c.lat2 * kDegree, &distance, &there, &back);
    EXPECT_NEAR(distance, c.distance, 1e-3);
    EXPECT_NEAR(there / kDegree, c.there, 1e-6);
    EXPECT_NEAR(back / kDegree, c.back, 1e-6);
    // Two whole turns added to the direction must not change the end point.
    gq_geodesic_coordinate(kAxis, kE2, c.lon1 * kDegree, c.lat1 * kDegree, distance,
                           there + 720 * kDegree, &lon, &lat);
    // A latitude beyond 90 degrees counts as the pole, where any longitude is right and none is
    // compared.
    EXPECT_NEAR(lat / kDegree, std::min(c.lat2, 90.0), 1e-9);
    EXPECT_TRUE(c.lat2 >= 90 || std::abs(lon / kDegree - c.lon2) < 1e-9);
  }
}

TEST(Geodesics, LeaveAPoleByItsMeridian) {
  double lon = 0;
  // Direction 0 would lead over the pole and down the meridian 10 + 180 = 190. Turning 40 degrees
  // to the right gives 150.
  gq_geodesic_coordinate(kAxis, kE2, 10 * kDegree, 90 * kDegree, 1000, 40 * kDegree, &lon, nullptr);
  EXPECT_NEAR(lon / kDegree, 150, 1e-9);
}

TEST(Geodesics, FollowAChangeOfTheEllipsoid) {
  // For e2 = 0.75 the short half axis is sqrt(1 - 0.75) = 0.5, and the quadrant is a quarter of
  // that ellipse. Axes that are zero or infinite, and an e2 below 0 or of 1, yield NaN.
  const struct {
    double a, e2, quadrant;
  } cases[] = {{1, 0, std::numbers::pi / 2},
               {2, 0, std::numbers::pi},
               {1, 0.75, 1.2110560276},
               {0, 0, NAN},
               {1, 1, NAN},
               {1, -0.1, NAN},
               {HUGE_VAL, 0, NAN}};
  for (const auto& [a, e2, quadrant] : cases) {
    double distance = 0;
    gq_geodesic_distance(a, e2, 0, 0, 0, 90 * kDegree, &distance, nullptr, nullptr);
    EXPECT_TRUE(std::isnan(quadrant) ? std::isnan(distance) : std::abs(distance - quadrant) < 1e-9);
  }
}

TEST(Geodesics, LongitudesMoveByWholeTurns) {
  // One turn takes -170 to 190, which is 10 degrees from the centre instead of 350.
  EXPECT_NEAR(gq_delta_center(-170 * kDegree, 180 * kDegree) / kDegree, 190, 1e-12);
  // Both ends of the range belong to it, so neither is turned into the other.
  for (const double edge : {-std::numbers::pi, std::numbers::pi})
    EXPECT_EQ(gq_delta_center(edge, 0), edge);
}

}  // namespace
