/*
 * Measures ways and places points on an ellipsoid, with angles in degrees outside and in radians
 * towards the platform's solver. ov_geodesic_set_ellipsoid checks the shape and makes the globe
 * that the other functions take, with its span of longitudes and its precision.
 * ov_geodesic_inverse finds length and directions between two places, and ov_geodesic_forward
 * finds the place at the end of a way. ov_geodesic_tolerance_grid uses both directions of the
 * solver to express a length in degrees for an extent.
 */
#include "ovproc/base/geodesic.h"

#include <algorithm>
#include <array>

#include "platform/geodesic.h"
#include "runtime/log.h"

namespace {

constexpr double kRoundingSlack = 10'000;  // of the precision

// print_grid takes a row apart into four named values, so it has to change along with this.
constexpr int32_t kGridSize = 4;
constexpr double kCornerInset = 0.01, kTooCoarse = 0.01;  // degrees
constexpr double kMostStretch = 10;                       // of a length, against the equator
// Below any measured value, so the first usable one replaces it, and finding it afterwards means
// that there was none.
constexpr double kNoTolerance = -1;

using ToleranceGrid = std::array<std::array<double, kGridSize>, kGridSize>;

std::array<double, 3> in_space(const OvGlobe& globe, const OvCoord& at) {
  const double lon = ov_radians(at.x), lat = ov_radians(std::clamp(at.y, -OV_POLE, OV_POLE));
  // The normal is the distance along the surface's perpendicular to the axis of rotation: the
  // semi-major axis on the equator, and longer towards the poles. The factor 1 - e2 below shortens
  // the height to that of the flattened globe.
  const double sine = std::sin(lat), normal = globe.axis / std::sqrt(1 - globe.e2 * sine * sine);
  const double from_axis = normal * std::cos(lat);
  return {from_axis * std::cos(lon), from_axis * std::sin(lon), normal * (1 - globe.e2) * sine};
}

// NaN when the solver has no answer.
OvCoord arrival(const OvGlobe& globe, const OvCoord& from, double azimuth, double distance) {
  double lon = 0, lat = 0;
  gq_geodesic_coordinate(globe.axis, globe.e2, ov_radians(from.x), ov_radians(from.y), distance,
                         ov_radians(azimuth), &lon, &lat);
  lon = ov_degrees(gq_delta_center(lon, ov_radians(globe.meridian)));
  // Clamping cuts off what rounding leaves beyond the span. NaN fails both comparisons and comes
  // through, which ov_geodesic_forward relies on to notice a failure.
  return {std::clamp(lon, globe.span.xmin, globe.span.xmax), ov_degrees(lat)};
}

// At a corner of the span a step in any direction may change the longitude by half a turn.
KN_Mbr off_the_corners(KN_Mbr extent, const KN_Mbr& span) {
  const auto near = [](double a, double b) { return std::abs(a - b) < kCornerInset; };
  if (near(extent.xmin, span.xmin) && near(extent.ymin, span.ymin))
    extent.xmin += kCornerInset, extent.ymin += kCornerInset;
  if (near(extent.xmax, span.xmax) && near(extent.ymax, span.ymax))
    extent.xmax -= kCornerInset, extent.ymax -= kCornerInset;
  return extent;
}

// What the length measures in degrees on the way from each place to the middle.
ToleranceGrid measure_grid(const OvGlobe& globe, double length, const KN_Mbr& extent) {
  const OvCoord middle{(extent.xmin + extent.xmax) / 2, (extent.ymin + extent.ymax) / 2};
  // Four places have three steps between them, so the last column falls on the far side: from 0 to
  // 30 they stand at 0, 10, 20 and 30.
  const double across = (extent.xmax - extent.xmin) / (kGridSize - 1);
  const double up = (extent.ymax - extent.ymin) / (kGridSize - 1);
  ToleranceGrid grid;
  for (int32_t row = 0; row < kGridSize; ++row)
    for (int32_t column = 0; column < kGridSize; ++column) {
      const OvCoord from{extent.xmin + column * across, extent.ymin + row * up};
      const double azimuth = ov_geodesic_inverse(globe, from, middle).azimuth;
      // Calls arrival and not ov_geodesic_forward, so that one unsolved place does not end the
      // whole measurement. Its NaN fails the comparison with kTooCoarse later and is passed over.
      const OvCoord to = arrival(globe, from, azimuth, length);
      grid[row][column] = std::hypot(ov_longitude_step(from.x, to.x), to.y - from.y);
    }
  return grid;
}

void print_grid(double length, const KN_Mbr& extent, const ToleranceGrid& grid) {
  FILE* const log = KN_Log_Stream();
  KN_Log_Print(log, "\nMTolerance %f\nMBR %f %f %f %f\nTolGrid ---------------------------------\n",
               length, extent.xmin, extent.ymin, extent.xmax, extent.ymax);
  for (int32_t row = kGridSize; row > 0; --row) {
    const auto [first, second, third, fourth] = grid[row - 1];
    KN_Log_Print(log, "Row %d %f %f %f %f\n", row, first, second, third, fourth);
  }
  KN_Log_Print(log, "-----------------------------------------\n");
}

}  // namespace

double ov_within_turn(double degrees) {
  degrees -= OV_FULL_TURN * std::floor(degrees / OV_FULL_TURN);
  return degrees >= OV_FULL_TURN ? 0 : degrees;  // what was just below 0 rounds to a full turn
}

OvGlobe ov_geodesic_set_ellipsoid(double axis, double flattening, double meridian,
                                  double precision) {
  const double e2 = (2 - flattening) * flattening;
  // The negated tests refuse NaN too. A flattening just below 1 can pass the first test while e2
  // rounds to 1, which would make in_space divide by zero at a pole.
  if (!(flattening >= 0 && flattening < 1 && e2 < 1)) throw OV_GEODESIC_FLATTENING;
  if (!(axis > 0 && std::isfinite(axis))) throw OV_GEODESIC_AXIS;
  return {axis, flattening, e2, meridian, ov_geodesic_span(meridian), precision};
}

OvGeodesic ov_geodesic_inverse(const OvGlobe& globe, const OvCoord& a, const OvCoord& b) {
  double length = 0, there = 0, back = 0;
  gq_geodesic_distance(globe.axis, globe.e2, ov_radians(a.x), ov_radians(a.y), ov_radians(b.x),
                       ov_radians(b.y), &length, &there, &back);
  return {a, b, length, ov_within_turn(ov_degrees(there)), ov_within_turn(ov_degrees(back))};
}

double ov_geodesic_distance(const OvGlobe& globe, const OvCoord& a, const OvCoord& b) {
  return ov_geodesic_inverse(globe, a, b).length;
}

OvCoord ov_geodesic_forward(const OvGlobe& globe, const OvCoord& from, double azimuth,
                            double distance) {
  const OvCoord to = arrival(globe, from, azimuth, distance);
  if (!std::isnan(to.x) && !std::isnan(to.y)) return to;
  if (KN_Log_Enabled())
    KN_Log_Print_Both(
        "Vars->GB_SemiMajorAxis: %20.13f\nVars->GB_E2: %20.13f\nLongStartDeg: %20.13f\n"
        "LatStartDeg: %20.13f\nDistance: %20.13f\nAzimuthDeg: %20.13f\nLongitudeRad: %20.13f\n"
        "LatitudeRad: %20.13f\n",
        globe.axis, globe.e2, from.x, from.y, distance, azimuth, ov_radians(to.x),
        ov_radians(to.y));
  throw OV_GEODESIC_UNSOLVED;
}

double ov_geodesic_gap(const OvGlobe& globe, const OvCoord& a, const OvCoord& b) {
  // The straight line through the globe, never longer than the way along its surface. It needs no
  // solver, and longitudes a full turn apart give the same place.
  const auto [ax, ay, az] = in_space(globe, a);
  const auto [bx, by, bz] = in_space(globe, b);
  return std::hypot(bx - ax, by - ay, bz - az);
}

bool ov_geodesic_same_place(const OvGlobe& globe, const OvCoord& a, const OvCoord& b) {
  // Latitudes are compared first, so testing one of them for the pole is enough below. At a pole
  // the longitude means nothing: (10, 90) and (100, 90) are the same place.
  if (std::abs(a.y - b.y) > 2 * globe.precision) return false;
  return std::abs(ov_longitude_step(a.x, b.x)) <= globe.precision ||
         std::abs(a.y) >= OV_POLE - globe.precision;
}

// Clairaut: along a geodesic the sine of the azimuth times the distance from the axis is constant.
std::optional<double> ov_geodesic_summit(const OvGlobe& globe, const OvGeodesic& way) {
  const auto northwards = [](double azimuth) {
    return azimuth < OV_QUARTER_TURN || azimuth > OV_FULL_TURN - OV_QUARTER_TURN;
  };
  // The back azimuth points from the far end to the start. When both ends look northwards the way
  // rises and falls again between them; when they differ, the latitude has no turning point on the
  // way.
  if (northwards(way.azimuth) != northwards(way.back_azimuth)) return std::nullopt;
  const double squash = 1 - globe.flattening, azimuth = ov_radians(way.azimuth);
  const double lat = ov_radians(way.a.y);
  // The rule holds for the reduced latitude, so the start is converted to it and the summit back
  // again. On a sphere, a way that leaves the equator at azimuth 30 has a cosine of 0.5 and its
  // summit at 60 degrees.
  const double reduced = std::atan2(squash * std::sin(lat), std::cos(lat));
  const double cosine = std::abs(std::sin(azimuth) * std::cos(reduced));
  // Equals the root of 1 - cosine * cosine, but without the subtraction, which loses digits when
  // the summit is near the equator.
  const double sine = std::hypot(std::cos(azimuth), std::sin(azimuth) * std::sin(reduced));
  const double summit = ov_degrees(std::atan2(sine, squash * cosine));
  return northwards(way.azimuth) ? summit : -summit;
}

void ov_geodesic_check_point(const OvGlobe& globe, const OvCoord& at, double slack) {
  slack = std::max(slack, kRoundingSlack * globe.precision);
  // Stated as what is inside, so that NaN counts as outside.
  const bool inside = std::abs(at.y) <= OV_POLE + slack && at.x >= globe.span.xmin - slack &&
                      at.x <= globe.span.xmax + slack;
  if (!inside) throw OV_GEODESIC_OUTSIDE;
}

OvCoord ov_geodesic_clamp_point(const OvGlobe& globe, OvCoord at) {
  if (std::abs(at.y) > OV_POLE + globe.precision)
    at.y = std::copysign(OV_POLE - globe.precision, at.y);
  // A longitude beyond either end goes to the western one: with a span from -180 to 180, 180.001
  // becomes -180.
  if (at.x < globe.span.xmin || at.x > globe.span.xmax) at.x = globe.span.xmin;
  return at;
}

double ov_geodesic_tolerance_grid(const OvGlobe& globe, double length, KN_Mbr extent, bool prints) {
  extent = off_the_corners(extent, globe.span);
  const ToleranceGrid grid = measure_grid(globe, length, extent);
  double largest = kNoTolerance;
  int32_t at_row = 0, at_column = 0;
  for (int32_t row = 0; row < kGridSize; ++row)
    for (int32_t column = 0; column < kGridSize; ++column)
      if (const double value = grid[row][column]; value < kTooCoarse && value > largest)
        largest = value, at_row = row + 1, at_column = column + 1;

  // A tolerance counts in all directions, also in those in which degrees are long. Close to a pole
  // all places are too coarse, and the length counts as on the equator.
  const double on_equator = globe.degrees_of_equator(length);
  if (largest == kNoTolerance && on_equator < kTooCoarse) largest = on_equator;
  // Keeps a place near a pole from setting the tolerance for all: with 0.00001 on the equator and
  // 0.0005 as the largest, the result is 0.0001.
  const double tolerance = std::min(largest, kMostStretch * on_equator);
  if (prints && KN_Log_Enabled()) {
    print_grid(length, extent, grid);
    KN_Log_Print(KN_Log_Stream(), "IMax %d JMax %d XYTolerance %f\n\n", at_row, at_column,
                 tolerance);
  }
  // Still kNoTolerance when no place was fine enough and the length is too coarse on the equator
  // as well, so a caller has to expect a negative answer.
  return tolerance;
}
