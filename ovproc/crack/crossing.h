#pragma once

// How two segments lie to each other. Each runs from its lower end to its upper one, and from left
// to right when both are at one height.

#include "ovproc/base/segment_store.h"

enum class OvBoxes : int32_t {
  apart = 1,  // farther from each other than the tolerance
  near = 2,   // but the segments share no height, so that they cannot cross
  overlapping = 3,
};
OvBoxes ov_crack_box_test(const OvCrackSegment& a, const OvCrackSegment& b, double tolerance);

// On which side of B segment A lies at the lowest and at the highest height that both reach: 1
// right or 2 left at both, 3 when they cross, 0 when they have both ends there in common.
constexpr int32_t kSidesCross = 3;
int32_t ov_crack_endpoint_sides(const OvCrackSegment& a, const OvCrackSegment& b);
bool ov_crack_cross(const OvCrackSegment& a, const OvCrackSegment& b, double tolerance);

// Where segment A crosses B, on the grid; an end of A when they are parallel.
OvPoint ov_crack_intersection_point(const OvCrackSegment& a, const OvCrackSegment& b);
