/*
 * Splits rings into boxed stretches, each stored ahead of its halves, so that a walk can skip a
 * stretch with all its parts in one jump. OvBoxedRings packs many rings into shared arrays.
 * turns_around looks at single segments only where a box meets the place.
 */
#include "ovproc/input/ring_boxes.h"

namespace {

class Division {
 public:
  Division(std::span<const OvPoint> ring, std::vector<OvStretch>& stretches)
      : ring_(ring), stretches_(stretches), start_(stretches.size()) {}

  OvBox divide(std::size_t first, std::size_t last) {
    // Kept as an index, since the recursion below appends and may move the array.
    const std::size_t number = stretches_.size();
    stretches_.push_back({.first = first, .last = last});
    OvBox box = OvWay{ring_[first], ring_[first]}.box();
    if (stretches_[number].is_whole()) {
      for (std::size_t i = first + 1; i <= last; ++i) box = box.united(ov_way(ring_, i).box());
    } else {
      // The halves share the middle vertex, so no segment is lost. A ring of 40 segments gives
      // 0-20 and 20-40, each cut again into tens: seven stretches, of which number 1 has 4 as the
      // first one behind it.
      const std::size_t middle = first + (last - first) / 2;
      box = divide(first, middle);
      box = box.united(divide(middle, last));
    }
    stretches_[number].box = box;
    stretches_[number].behind = stretches_.size() - start_;
    return box;
  }

 private:
  const std::span<const OvPoint> ring_;
  std::vector<OvStretch>& stretches_;
  const std::size_t start_;
};

}  // namespace

void ov_divide_ring(std::span<const OvPoint> ring, std::vector<OvStretch>& stretches) {
  Division(ring, stretches).divide(0, ring.size() - 1);
}

std::size_t OvBoxedRings::add(std::span<const OvPoint> ring) {
  vertices_.insert(vertices_.end(), ring.begin(), ring.end());
  ov_divide_ring(ring, stretches_);
  starts_.push_back({vertices_.size(), stretches_.size()});
  return starts_.size() - 2;
}

int32_t OvBoxedRings::turns_around(std::size_t ring, const OvPoint& at, int64_t& looks) const {
  const std::span<const OvPoint> points = vertices(ring);
  int32_t turns = 0;
  const auto whole = [&](const OvStretch& stretch) {
    looks += static_cast<int64_t>(stretch.last - stretch.first);
    for (std::size_t i = stretch.first + 1; i <= stretch.last; ++i)
      turns += ov_turns_of(at, points[i - 1], points[i]);
    return true;
  };
  // A stretch wholly west of the place counts by its two ends alone; others beside it add 0.
  const auto beside = [&](const OvStretch& stretch) {
    ++looks;
    turns += stretch.turns_beside(at, points);
    return true;
  };
  ov_walk_stretches(stretches(ring), OvWay{at, at}.box(), whole, beside);
  return turns;
}
