#include "platform/geodesic.h"

#include <GeographicLib/Geodesic.hpp>
#include <GeographicLib/GeodesicExact.hpp>
#include <algorithm>
#include <cmath>
#include <exception>
#include <limits>
#include <numbers>
#include <optional>

namespace {

using std::numbers::pi;

constexpr double kHalfTurn = 180, kPole = 90;
constexpr double kMostSeriesFlattening = 0.02;  // up to which the fast solver is exact
constexpr double kNoAnswer = std::numeric_limits<double>::quiet_NaN();

// In this order right angles stay exact.
double degrees(double radians) {
  return radians / pi * kHalfTurn;
}

double latitude(double radians) {
  return std::clamp(degrees(radians), -kPole, kPole);
}

void answer(double* out, double value) {
  if (out) *out = value;
}

void answer_angle(double* out, double degrees) {
  answer(out, degrees / kHalfTurn * pi);
}

template <class... Numbers>
bool finite(Numbers... numbers) {
  return (std::isfinite(numbers) && ...);
}

// Making a solver costs more than using it, so each thread keeps its last.
template <class Solver>
const Solver& solver_for(double a, double flattening) {
  thread_local std::optional<Solver> last;
  if (!last || last->EquatorialRadius() != a || last->Flattening() != flattening)
    last.emplace(a, flattening);
  return *last;
}

// Does not call `problem` for what is no ellipsoid.
template <class Problem>
void solve(double a, double e2, Problem problem) try {
  if (!(std::isfinite(a) && a > 0 && e2 >= 0 && e2 < 1)) return;
  const double flattening = e2 / (1 + std::sqrt(1 - e2));
  if (flattening <= kMostSeriesFlattening)
    problem(solver_for<GeographicLib::Geodesic>(a, flattening));
  else
    problem(solver_for<GeographicLib::GeodesicExact>(a, flattening));
} catch (const std::exception&) {  // the outputs stay NaN
}

}  // namespace

void gq_geodesic_distance(double a, double e2, double lon1, double lat1, double lon2, double lat2,
                          double* distance, double* azimuth12, double* azimuth21) {
  double length = kNoAnswer, leaving = kNoAnswer, arriving = kNoAnswer;
  if (finite(lon1, lat1, lon2, lat2))
    solve(a, e2, [&](const auto& solver) {
      solver.Inverse(latitude(lat1), degrees(lon1), latitude(lat2), degrees(lon2), length, leaving,
                     arriving);
    });
  answer(distance, length);
  answer_angle(azimuth12, leaving);
  answer_angle(azimuth21, arriving > 0 ? arriving - kHalfTurn : arriving + kHalfTurn);
}

void gq_geodesic_coordinate(double a, double e2, double lon, double lat, double distance,
                            double azimuth, double* lon2, double* lat2) {
  double x = kNoAnswer, y = kNoAnswer;
  if (finite(lon, lat, distance, azimuth))
    solve(a, e2, [&](const auto& solver) {
      solver.Direct(latitude(lat), degrees(lon), degrees(azimuth), distance, y, x);
    });
  answer_angle(lon2, x);
  answer_angle(lat2, y);
}

double gq_delta_center(double lon, double central_meridian) {
  if (!finite(lon, central_meridian)) return kNoAnswer;
  if (lon >= central_meridian - pi && lon <= central_meridian + pi) return lon;
  return central_meridian + std::remainder(lon - central_meridian, 2 * pi);
}
