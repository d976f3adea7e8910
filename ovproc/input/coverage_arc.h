#pragma once

// Measures for the coverage readers, which cut long arcs into segments and keep their positions.

#include <span>
#include <vector>

#include "ovproc/input/feature_record.h"

// The distance of two grid points in coordinate units.
double ov_input_grid_distance(const OvWorkArea& work, const OvPoint& a, const OvPoint& b);

double ov_input_arc_length(std::span<const OvCoord> arc);

// Replaces the vertices by the arc's on the grid, where neighbours never lie at one point. An arc
// that falls on a single point has one vertex.
void ov_input_convert_arc(const OvWorkArea& work, std::span<const OvCoord> arc,
                          std::vector<OvPoint>& vertices);
