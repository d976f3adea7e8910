#include "buffer/outline/circle.h"

#include <cmath>
#include <mutex>
#include <numbers>
#include <vector>

using std::numbers::pi;

int32_t ov_buffer_num_circle_points(double radius, double chord_height) {
  const double points = pi / std::acos(1 - chord_height / radius) + 0.5;
  if (points >= kMostCirclePoints) return kMostCirclePoints;
  return points >= kFewestCirclePoints ? static_cast<int32_t>(points) : kFewestCirclePoints;
}

double ov_buffer_chord_height(double radius, int32_t points) {
  return (1 - std::cos(pi / points)) * radius;
}

std::span<const OvCoord> ov_buffer_circle_table(int32_t points) {
  static struct {
    std::once_flag made;
    std::vector<OvCoord> entries;
  } tables[kMostCirclePoints + 1];

  auto& table = tables[points];
  std::call_once(table.made, [&] {
    const double step = 2 * pi / points;
    table.entries.assign(points + 1, {1, 0});
    for (int32_t k = 1; k < points; ++k)
      table.entries[k] = {std::cos(k * step), std::sin(k * step)};
  });
  return table.entries;
}
