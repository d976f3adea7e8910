#pragma once

// Rings with boxes around their stretches, which tell what lies near a place without a look at
// every segment.

#include <vector>

#include "ovproc/input/ring_tests.h"

class OvBoxedRings {
 public:
  // Answers the ring's number. The last vertex repeats the first.
  std::size_t add(std::span<const OvPoint> ring);

  std::span<const OvPoint> vertices(std::size_t ring) const {
    return std::span(vertices_).subspan(rings_[ring].first, rings_[ring].ways + 1);
  }

  // Visits the ways of a ring whose boxes meet a box, by their numbers, until one answers false;
  // answers whether none did. `looks` counts up by the boxes that it had to look at.
  template <class Visit>
  bool each_way_in(std::size_t ring, const OvBox& box, int64_t& looks, Visit visit) const {
    const std::span<const OvPoint> points = vertices(ring);
    const Ring& of = rings_[ring];
    std::size_t first = 1;
    for (std::size_t k = of.boxes; first <= of.ways; ++k, first += of.stretch) {
      ++looks;
      if (!boxes_[k].meets(box)) continue;
      const std::size_t end = std::min(first + of.stretch, of.ways + 1);
      looks += static_cast<int64_t>(end - first);
      for (std::size_t i = first; i < end; ++i) {
        const OvWay way = ov_way(points, i);
        if (box.meets(way.box()) && !visit(i, way)) return false;
      }
    }
    return true;
  }

  // How often the ring runs clockwise around a place that does not lie on it.
  int32_t turns_around(std::size_t ring, const OvPoint& at, int64_t& looks) const;

 private:
  struct Ring {
    std::size_t first, ways;     // vertices
    std::size_t boxes, stretch;  // so many ways lie in each box
  };

  std::vector<Ring> rings_;
  std::vector<OvPoint> vertices_;
  std::vector<OvBox> boxes_;
};
