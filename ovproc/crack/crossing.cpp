/*
 * Decides whether two segments cross, and works out the point. The box test drops pairs that lie
 * too far apart or share no height, since the sides have a meaning only at heights that both
 * segments reach. All of it relies on p1 lying no higher than p2.
 */
#include "ovproc/crack/crossing.h"

#include <algorithm>

#include "runtime/coord_conversion.h"

namespace {

__extension__ using Wide = __int128;

constexpr int32_t kRight = 1, kLeft = 2;

// Where A lies from B, told by an end P of A between the heights of B.
int32_t side_of_end(const OvPoint& p, const OvCrackSegment& b) {
  if (p.x > std::max(b.p1.x, b.p2.x)) return kRight;
  if (p.x < std::min(b.p1.x, b.p2.x)) return kLeft;
  return ov_sweep_side(p, b.p2, b.p1);
}

// The same, told by an end P of B between the heights of A.
int32_t side_of_other_end(const OvPoint& p, const OvCrackSegment& a) {
  if (p.x > std::max(a.p1.x, a.p2.x)) return kLeft;
  if (p.x < std::min(a.p1.x, a.p2.x)) return kRight;
  return ov_sweep_side(p, a.p1, a.p2);
}

double from_start(int64_t start, double fraction, int64_t extent) {
  return static_cast<double>(start) + fraction * static_cast<double>(extent);
}

}  // namespace

OvBoxes ov_crack_box_test(const OvCrackSegment& a, const OvCrackSegment& b, double tolerance) {
  const auto beyond = [=](int64_t from, int64_t to) {
    return static_cast<double>(from) > static_cast<double>(to) + tolerance;
  };
  const auto [a_left, a_right] = std::minmax(a.p1.x, a.p2.x);
  const auto [b_left, b_right] = std::minmax(b.p1.x, b.p2.x);
  if (beyond(b.p1.y, a.p2.y) || beyond(a.p1.y, b.p2.y) || beyond(b_left, a_right) ||
      beyond(a_left, b_right)) {
    return OvBoxes::apart;
  }
  const bool horizontal = a.p1.y == a.p2.y || b.p1.y == b.p2.y;
  // A level segment has no height of its own, so for it touching is enough: with A from height 0
  // to 10 and B level at 10, 10 >= 10 holds where 10 > 10 would not.
  const bool overlap =
      horizontal ? a.p2.y >= b.p1.y && b.p2.y >= a.p1.y : a.p2.y > b.p1.y && b.p2.y > a.p1.y;
  return overlap ? OvBoxes::overlapping : OvBoxes::near;
}

int32_t ov_crack_endpoint_sides(const OvCrackSegment& a, const OvCrackSegment& b) {
  const int32_t low = a.p1.y > b.p1.y ? side_of_end(a.p1, b) : side_of_other_end(b.p1, a);
  const int32_t high = a.p2.y < b.p2.y ? side_of_end(a.p2, b) : side_of_other_end(b.p2, a);
  if (low == high) return low;
  // Level segments on one line can give different sides without crossing: with A from x 4 to 6 and
  // B from 0 to 10, the sides are 1 and 2, which would add up to 3.
  const bool on_one_line = a.p1.y == a.p2.y && b.p1.y == b.p2.y && a.p1.y == b.p1.y;
  return on_one_line ? 0 : low + high;
}

bool ov_crack_cross(const OvCrackSegment& a, const OvCrackSegment& b, double tolerance) {
  return ov_crack_box_test(a, b, tolerance) == OvBoxes::overlapping &&
         ov_crack_endpoint_sides(a, b) == kSidesCross;
}

OvPoint ov_crack_intersection_point(const OvCrackSegment& a, const OvCrackSegment& b) {
  const int64_t ax = a.p2.x - a.p1.x, ay = a.p2.y - a.p1.y;
  const int64_t bx = b.p2.x - b.p1.x, by = b.p2.y - b.p1.y;
  const Wide whole = static_cast<Wide>(bx) * ay - static_cast<Wide>(by) * ax;
  const Wide part =
      static_cast<Wide>(b.p1.y - a.p1.y) * bx - static_cast<Wide>(b.p1.x - a.p1.x) * by;
  // Parallel segments leave whole at 0 and get A's p1; for others the clamp keeps the point on A.
  // A from 0,0 to 10,10 and B from 10,0 to 0,10 give -100 / -200, so 0.5 and the point 5,5.
  const double fraction =
      whole == 0 ? 0 : std::clamp(static_cast<double>(part) / static_cast<double>(whole), 0.0, 1.0);
  return {ov_round(from_start(a.p1.x, fraction, ax)), ov_round(from_start(a.p1.y, fraction, ay))};
}
