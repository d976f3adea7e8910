#pragma once

// A region that is no single polygon is built from its outline. The boundaries inside it, which can
// be many times longer, are passed over.

#include <span>
#include <vector>

#include "ovproc/base/work_area.h"

// A stretch of a polygon's ring.
struct OvStretch {
  const OvHalfSegment* first;
  int32_t segments;
};

// Collects the stretches of one outline after the other. Those that follow each other on a ring
// become one part if they come in that order.
class OvRegionOutline {
 public:
  explicit OvRegionOutline(OvWorkArea& work) : work_(work) {}
  void add(const OvStretch& stretch);
  void write();

 private:
  void end_part();

  OvWorkArea& work_;
  const OvHalfSegment* next_ = nullptr;  // behind the last stretch
};

// The boundaries between the polygons of a structure, by polygon.
class OvPolygonBorders {
 public:
  explicit OvPolygonBorders(const OvPolygons& polygons);

  // Adds the outline of what these polygons form together.
  void add_outline(std::span<const int32_t> polygons, OvRegionOutline& outline);

 private:
  struct Border {
    OvStretch stretch;
    int32_t beyond;  // the polygon on the other side
  };
  std::vector<Border> borders_;
  std::vector<std::size_t> ends_;  // of each polygon's, by number
  std::vector<int32_t> united_;    // by polygon: the last union that took it
  int32_t unions_ = 0;
};
