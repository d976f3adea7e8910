/*
 * Converts between chord height and number of chords, and serves unit-circle tables, each filled
 * on first request.
 */
#include "buffer/outline/circle.h"

#include <cmath>
#include <mutex>
#include <numbers>

using std::numbers::pi;

int32_t ov_buffer_num_circle_points(double radius, double chord_height) {
  // Inverts ov_buffer_chord_height, rounding to nearest: radius 100 and height 0.1 give 70.7, cut
  // to 70.
  const double points = pi / std::acos(1 - chord_height / radius) + 0.5;
  if (points >= kMostCirclePoints) return kMostCirclePoints;
  // A NaN from acos fails both comparisons and ends here.
  return points >= kFewestCirclePoints ? static_cast<int32_t>(points) : kFewestCirclePoints;
}

double ov_buffer_chord_height(double radius, int32_t points) {
  return (1 - std::cos(pi / points)) * radius;
}

std::span<const OvCoord> ov_buffer_circle_table(int32_t points) {
  // Without destructors: threads may still draw while the process ends.
  static std::once_flag made[kMostCirclePoints + 1];
  static OvCoord tables[kMostCirclePoints + 1][kMostCirclePoints + 1];

  const std::span table(tables[points], points + 1);
  std::call_once(made[points], [&] {
    const double step = 2 * pi / points;
    // Set exactly, since the computed sine of a full turn is not quite 0.
    table.front() = table.back() = {1, 0};
    for (int32_t k = 1; k < points; ++k) table[k] = {std::cos(k * step), std::sin(k * step)};
  });
  return table;
}
