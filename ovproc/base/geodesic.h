#pragma once

// Measures on an ellipsoid. Places are (longitude, latitude) and azimuths clockwise from north, all
// in degrees; lengths are in the unit of the axis. Nothing here has state, so any thread may call.
// Failures are thrown as OvprocStatEnum.

#include <cmath>
#include <numbers>
#include <optional>

#include "glenvor/records.h"
#include "ovproc/base/coord_pair.h"

constexpr double OV_QUARTER_TURN = 90, OV_HALF_TURN = 180, OV_FULL_TURN = 360;
constexpr double OV_POLE = 90;

// In this order right angles stay exact.
constexpr double ov_radians(double degrees) {
  return degrees / OV_HALF_TURN * std::numbers::pi;
}
constexpr double ov_degrees(double radians) {
  return radians / std::numbers::pi * OV_HALF_TURN;
}

// The same direction in [0, 360).
double ov_within_turn(double degrees);

// From one longitude to another the short way round, eastwards above 0.
inline double ov_longitude_step(double from, double to) {
  const double step = to - from;
  return std::abs(step) <= OV_HALF_TURN ? step : std::remainder(step, OV_FULL_TURN);
}

// The span of a meridian: the map of the whole globe that has it in the middle.
constexpr KN_Mbr ov_geodesic_span(double meridian) {
  return {meridian - OV_HALF_TURN, -OV_POLE, meridian + OV_HALF_TURN, OV_POLE};
}

// An ellipsoid, and the map on which its places are given.
struct OvGlobe {
  double axis, flattening, e2;  // the last is the squared eccentricity
  double meridian;
  KN_Mbr span;
  double precision;  // the angle that doubles still resolve within the span

  // The sharpest curvature of the surface, and the gentlest, as radii.
  double least_radius() const { return axis * (1 - e2); }
  double greatest_radius() const { return axis / (1 - flattening); }

  double degrees_of_equator(double length) const { return ov_degrees(length / axis); }
};

// OV_GEODESIC_FLATTENING for a flattening outside [0, 1), then OV_GEODESIC_AXIS for an axis that is
// not finite and above 0.
OvGlobe ov_geodesic_set_ellipsoid(double axis, double flattening, double meridian,
                                  double precision);

// The shortest way from one place to another.
struct OvGeodesic {
  OvCoord a, b;
  double length;
  double azimuth, back_azimuth;  // at a towards b and at b towards a, in [0, 360)

  OvGeodesic reversed() const { return {b, a, length, back_azimuth, azimuth}; }
};

OvGeodesic ov_geodesic_inverse(const OvGlobe& globe, const OvCoord& a, const OvCoord& b);
double ov_geodesic_distance(const OvGlobe& globe, const OvCoord& a, const OvCoord& b);

// Where a geodesic arrives, within the span. OV_GEODESIC_UNSOLVED for input that is no number.
OvCoord ov_geodesic_forward(const OvGlobe& globe, const OvCoord& from, double azimuth,
                            double distance);

// The place at a share of a geodesic's length.
inline OvCoord ov_geodesic_at(const OvGlobe& globe, const OvGeodesic& way, double share) {
  return ov_geodesic_forward(globe, way.a, way.azimuth, way.length * share);
}

// The straight distance through the body. It is never above the geodesic one, all but equal to it
// for near places, and much cheaper.
double ov_geodesic_gap(const OvGlobe& globe, const OvCoord& a, const OvCoord& b);

// Other coordinates can name the same place: on both edges of the span, and at a pole.
bool ov_geodesic_same_place(const OvGlobe& globe, const OvCoord& a, const OvCoord& b);

// The latitude nearest to a pole that a geodesic reaches between its ends, if it turns there.
std::optional<double> ov_geodesic_summit(const OvGlobe& globe, const OvGeodesic& way);

// Throws OV_GEODESIC_OUTSIDE for a place that lies outside the span by more than rounding explains:
// 10,000 times the precision, or `slack` if that is more.
void ov_geodesic_check_point(const OvGlobe& globe, const OvCoord& at, double slack = 0);

// Takes such a place into the span. A longitude beyond either edge becomes the western one.
OvCoord ov_geodesic_clamp_point(const OvGlobe& globe, OvCoord at);

// The tolerance in degrees that stands for a length everywhere in an extent: the most that the
// length measures at sixteen places of it, but no more than ten times what it does on the equator.
// Places where that is a hundredth of a degree or more do not count; without others it is what the
// length measures on the equator, or -1 if that is so much too. `prints` the grid to the log.
double ov_geodesic_tolerance_grid(const OvGlobe& globe, double length, KN_Mbr extent, bool prints);
