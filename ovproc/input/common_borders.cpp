/*
 * Finds the straight stretches along which pieces of one area border each other, and drops the
 * ring vertices that lie well inside them. All rings go through show, then sort orders the
 * stretches, and only then can thin search them by bisection.
 */
#include "ovproc/input/common_borders.h"

#include <algorithm>

OvCommonBorders::Stretch OvCommonBorders::between(const OvPoint& a, const OvPoint& b) {
  if (a.x == b.x && a.y != b.y)
    return {a.y < b.y ? kUp : kDown, a.x, std::min(a.y, b.y), std::max(a.y, b.y)};
  if (a.y == b.y && a.x != b.x)
    return {a.x < b.x ? kEast : kWest, a.y, std::min(a.x, b.x), std::max(a.x, b.x)};
  return {};
}

void OvCommonBorders::show(std::span<const OvPoint> ring) {
  for (std::size_t first = 0, last = 1; last < ring.size(); first = last++) {
    const Way way = between(ring[first], ring[last]).way;
    if (way == kAslant) continue;
    while (last + 1 < ring.size() && between(ring[last], ring[last + 1]).way == way) ++last;
    const Stretch stretch = between(ring[first], ring[last]);
    // A shorter stretch could not hold any part with the clearance left at both ends.
    if (stretch.to - stretch.from > 2 * clearance_) stretches_.push_back(stretch);
  }
}

void OvCommonBorders::sort() {
  std::ranges::sort(stretches_);
}

// Each piece lies on the right of its rings, so neighbours run against each other.
bool OvCommonBorders::lies_between_pieces(const Stretch& part) const {
  const auto lies_well_inside_one = [&](int way) {
    // The largest possible end puts the search behind all stretches that start at or before the
    // part, so the one before it starts nearest. With a clearance of 10, a part from 100 to 200
    // needs a stretch from at most 90 to at least 210.
    const Stretch last{static_cast<Way>(way), part.line, part.from, INT64_MAX};
    const auto behind = std::ranges::upper_bound(stretches_, last);
    if (behind == stretches_.begin()) return false;
    const Stretch& found = *std::prev(behind);
    return found.way == way && found.line == part.line && found.from + clearance_ <= part.from &&
           part.to <= found.to - clearance_;
  };
  return lies_well_inside_one(part.way) && lies_well_inside_one(-part.way);
}

void OvCommonBorders::thin(OvFeatureRecord& ring) const {
  if (stretches_.empty()) return;
  std::vector<OvPoint>& points = ring.points;
  const auto vanishes = [&](std::size_t i) {
    const Way way = between(points[i - 1], points[i]).way;
    return way != kAslant && way == between(points[i], points[i + 1]).way &&
           lies_between_pieces(between(points[i - 1], points[i + 1]));
  };
  std::size_t kept = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    // The first and last vertex always stay, which keeps the ring closed. Since kept never passes
    // i, the neighbours compared are still the original ones, even if the previous vertex was
    // dropped.
    if (i > 0 && i + 1 < points.size() && vanishes(i)) continue;
    points[kept] = points[i];
    std::swap(ring.attrs[kept], ring.attrs[i]);  // the record gives back what is left over
    ring.parts[kept++] = ring.parts[i];
  }
  points.resize(kept);
}
