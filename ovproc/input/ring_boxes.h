#pragma once

// A ring in stretches with boxes around them. Most stretches lie beside a place, where their ends
// tell all about them.

#include <vector>

#include "ovproc/input/ring_tests.h"

// One of many segments is followed by its two halves.
struct OvStretch {
  static constexpr std::size_t kWhole = 16;  // segments, of one without halves

  std::size_t first, last;  // vertices
  std::size_t behind = 0;   // the number of the first stretch that is no part of it
  OvBox box{};

  bool is_whole() const { return last - first <= kWhole; }
  // What it adds to the number of times that the ring runs clockwise around a place outside its
  // box: it counts as the way from its start to its end.
  int32_t turns_beside(const OvPoint& at, std::span<const OvPoint> ring) const {
    return at.x > box.xmax ? ov_passes(at, ring[first], ring[last]) : 0;
  }
};

// Appends the stretches of a ring, whose last vertex repeats the first. They count from 0.
void ov_divide_ring(std::span<const OvPoint> ring, std::vector<OvStretch>& stretches);

// Visits the stretches that meet a box, down to those without halves, and tells of the others that
// they lie beside it, until one of the two answers false; answers whether none did.
template <class Whole, class Beside>
bool ov_walk_stretches(std::span<const OvStretch> stretches, const OvBox& box, Whole whole,
                       Beside beside) {
  for (std::size_t i = 0; i < stretches.size();) {
    const OvStretch& stretch = stretches[i];
    const bool meets = stretch.box.meets(box);
    if (meets ? stretch.is_whole() && !whole(stretch) : !beside(stretch)) return false;
    i = meets ? i + 1 : stretch.behind;
  }
  return true;
}

// Many rings with their stretches.
class OvBoxedRings {
 public:
  std::size_t add(std::span<const OvPoint> ring);  // answers its number

  std::span<const OvPoint> vertices(std::size_t ring) const {
    return std::span(vertices_).subspan(starts_[ring].vertex,
                                        starts_[ring + 1].vertex - starts_[ring].vertex);
  }

  const OvBox& box(std::size_t ring) const { return stretches(ring).front().box; }

  // Visits the ways of a ring whose boxes meet a box, by their numbers, until one answers false;
  // answers whether none did. `looks` counts up by the boxes that it had to look at.
  template <class Visit>
  bool each_way_in(std::size_t ring, const OvBox& box, int64_t& looks, Visit visit) const {
    const std::span<const OvPoint> points = vertices(ring);
    const auto whole = [&](const OvStretch& stretch) {
      looks += static_cast<int64_t>(stretch.last - stretch.first);
      for (std::size_t i = stretch.first + 1; i <= stretch.last; ++i) {
        const OvWay way = ov_way(points, i);
        if (box.meets(way.box()) && !visit(i, way)) return false;
      }
      return true;
    };
    return ov_walk_stretches(stretches(ring), box, whole,
                             [&](const OvStretch&) { return ++looks, true; });
  }

  // How often the ring runs clockwise around a place that does not lie on it.
  int32_t turns_around(std::size_t ring, const OvPoint& at, int64_t& looks) const;

 private:
  struct Start {
    std::size_t vertex, stretch;
  };

  std::span<const OvStretch> stretches(std::size_t ring) const {
    return std::span(stretches_)
        .subspan(starts_[ring].stretch, starts_[ring + 1].stretch - starts_[ring].stretch);
  }

  std::vector<Start> starts_{{0, 0}};  // of each ring, and of the next one
  std::vector<OvPoint> vertices_;
  std::vector<OvStretch> stretches_;
};
