/*
 * Maps source arcs to grid vertices and measures lengths in coordinate units. Grid points are
 * mapped back through the run's mapping before measuring, so the mapping must be set up first.
 */
#include "ovproc/input/coverage_arc.h"

#include <cmath>

namespace {

double distance(const OvCoord& a, const OvCoord& b) {
  return std::sqrt(ov_squared_distance(a, b));
}

}  // namespace

double ov_input_grid_distance(const OvWorkArea& work, const OvPoint& a, const OvPoint& b) {
  const OvCoordConversion& c = work.frame.mapping;
  return distance(ov_coord_xy_from_grid<OvCoord>(c, a), ov_coord_xy_from_grid<OvCoord>(c, b));
}

double ov_input_arc_length(std::span<const OvCoord> arc) {
  double length = 0;
  for (std::size_t i = 1; i < arc.size(); ++i) length += distance(arc[i - 1], arc[i]);
  return length;
}

void ov_input_convert_arc(const OvWorkArea& work, std::span<const OvCoord> arc,
                          std::vector<OvPoint>& vertices) {
  const OvCoordConversion& c = work.frame.mapping;
  vertices.clear();
  for (const OvCoord& coord : arc) {
    const OvPoint at{ov_coord_x_to_grid(c, coord.x), ov_coord_y_to_grid(c, coord.y)};
    // Comparing only neighbours keeps rings closed: grid points A, A, B, A become A, B, A.
    if (vertices.empty() || vertices.back() != at) vertices.push_back(at);
  }
}
