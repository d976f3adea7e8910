#pragma once

// The structure's rings follow their face wherever it leads: around a hole that touches the
// outline, and out along a dangle and back. Others take only rings that pass no point twice.

#include <span>
#include <vector>

#include "ovproc/base/geometry.h"

struct OvSimpleRing {
  std::vector<OvPoint> points;  // closed
  bool is_hole;
};

// Cuts the closed rings of one face, which lies on their right, where they come back to a point,
// and leaves out what encloses nothing. The outline comes first. The face outside all others has
// none; what it surrounds then stands as outlines.
std::vector<OvSimpleRing> ov_simple_rings(std::span<const std::vector<OvPoint>> rings);
