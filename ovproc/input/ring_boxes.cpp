#include "ovproc/input/ring_boxes.h"

std::size_t OvBoxedRings::add(std::span<const OvPoint> ring) {
  const std::size_t ways = ring.size() - 1;
  const auto stretch = std::max<std::size_t>(8, std::llround(std::sqrt(ways)));
  rings_.push_back({vertices_.size(), ways, boxes_.size(), stretch});
  vertices_.insert(vertices_.end(), ring.begin(), ring.end());
  for (std::size_t i = 1; i <= ways; ++i) {
    const OvBox box = ov_way(ring, i).box();
    if (i % stretch == 1) {
      boxes_.push_back(box);
    } else {
      boxes_.back() = boxes_.back().united(box);
    }
  }
  return rings_.size() - 1;
}

// A stretch that lies wholly west of the place counts as the way from its start to its end.
int32_t OvBoxedRings::turns_around(std::size_t ring, const OvPoint& at, int64_t& looks) const {
  const std::span<const OvPoint> points = vertices(ring);
  const Ring& of = rings_[ring];
  int32_t turns = 0;
  std::size_t first = 1;
  for (std::size_t k = of.boxes; first <= of.ways; ++k, first += of.stretch) {
    ++looks;
    const OvBox& box = boxes_[k];
    if (box.ymax <= at.y || box.ymin > at.y || box.xmin > at.x) continue;
    const std::size_t end = std::min(first + of.stretch, of.ways + 1);
    if (box.xmax < at.x) {
      turns += ov_passes(at, points[first - 1], points[end - 1]);
      continue;
    }
    looks += static_cast<int64_t>(end - first);
    for (std::size_t i = first; i < end; ++i) turns += ov_turns_of(at, points[i - 1], points[i]);
  }
  return turns;
}
