#pragma once

// Takes from lines on an ellipsoid the vertices that the geodesic between their neighbours passes
// within a third of a chord height. The ends stay, and of ten vertices in a row at least one.

#include <cstdint>
#include <vector>

#include "ovproc/base/geodesic.h"

struct OvWeeding {
  OvGlobe globe;
  double chord_height;

  // Over all lines that have three places or more. A strip is the most vertices that were tried at
  // once at the end of a line.
  int32_t points_in = 0, points_out = 0;
  int32_t longest_strip = 0, strip_sum = 0, strips = 0;
};

// A line of fewer than three places stays as it is, with its repeated vertices.
void ov_geodesic_weed_polyline(OvWeeding& weeding, std::vector<OvCoord>& line);
