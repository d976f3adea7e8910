/*
 * Hashes every ring segment into an open-addressed table whose entries hold the index of the
 * segment's end vertex, and marks an entry as inner when its segment comes up again in either
 * direction. The constructor and holds share one probe, find, which stops at the segment's entry
 * or at the free place where it would go.
 */
#include "ovproc/input/inner_segments.h"

#include <bit>

#include "ovproc/input/feature_record.h"

namespace {

// The same in both directions.
uint64_t hash_of(const OvPoint& a, const OvPoint& b) {
  const auto mix = [](const OvPoint& at) {
    const uint64_t bits =
        static_cast<uint64_t>(at.x) * 0x9e3779b97f4a7c15 + static_cast<uint64_t>(at.y);
    return (bits ^ bits >> 32) * 0xbf58476d1ce4e5b9;
  };
  const uint64_t sum = mix(a) + mix(b);
  return sum ^ sum >> 32;
}

}  // namespace

// Five points make at most 4 segments and get bit_ceil(11) = 16 places. So a free place is always
// left, without which the probe in find would not end.
OvInnerSegments::OvInnerSegments(std::span<const OvPoint> rings)
    : rings_(rings), places_(std::bit_ceil(2 * rings_.size() + 1)) {
  // Starts at 1, which keeps 0 free to mean an empty place.
  for (std::size_t end = 1; end < rings_.size(); ++end) {
    const OvPoint &a = rings_[end - 1], &b = rings_[end];
    if (a == OV_SEPARATOR || b == OV_SEPARATOR) continue;
    Place& place = places_[find(a, b)];
    place.inner = place.end != 0;
    place.end = static_cast<int32_t>(end);
  }
}

std::size_t OvInnerSegments::find(const OvPoint& a, const OvPoint& b) const {
  const std::size_t mask = places_.size() - 1;
  std::size_t at = hash_of(a, b) & mask;
  for (; const int32_t end = places_[at].end; at = (at + 1) & mask) {
    const OvPoint &from = rings_[end - 1], &to = rings_[end];
    if ((from == a && to == b) || (from == b && to == a)) break;
  }
  return at;
}

bool OvInnerSegments::holds(const OvPoint& a, const OvPoint& b) const {
  return places_[find(a, b)].inner;
}
