#pragma once

// Finds the segments between neighbours among polygons that are to become one. A region whose parts
// are many has most of its segments inside, and a look-up costs far less than the store does.

#include <span>
#include <vector>

#include "ovproc/base/geometry.h"

class OvInnerSegments {
 public:
  // The rings of all polygons, which are planar together, with OV_SEPARATOR between them. They stay
  // the caller's and must outlive this.
  explicit OvInnerSegments(std::span<const OvPoint> rings);

  // Whether the rings pass the segment twice, once in each direction.
  bool holds(const OvPoint& a, const OvPoint& b) const;

 private:
  struct Place {
    int32_t end = 0;  // of the segment, in the rings; 0 for a free place
    bool inner = false;
  };
  std::size_t find(const OvPoint& a, const OvPoint& b) const;

  std::span<const OvPoint> rings_;
  std::vector<Place> places_;  // by hash, at most half of them taken
};
