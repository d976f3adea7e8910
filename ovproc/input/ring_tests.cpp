/*
 * Tests one segment of a ring against the others, passing over those whose boxes stay clear of its
 * own box grown by the distance.
 */
#include "ovproc/input/ring_tests.h"

bool ov_ring_comes_near(std::span<const OvPoint> ring, std::size_t number, int64_t distance) {
  const OvWay own = ov_way(ring, number);
  const OvBox near = own.box().grown(distance);
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const OvWay other = ov_way(ring, i);
    if (i == number || !near.meets(other.box())) continue;
    // A segment that shares an end would be near there in any case, so its far end decides; one
    // that runs straight back counts as near.
    const bool leads_away = other.from == own.to
                                ? other.to != own.from && !own.comes_near(other.to, distance)
                            : other.to == own.from ? !own.comes_near(other.from, distance)
                                                   : ov_keep_apart(own, other, distance);
    if (!leads_away) return true;
  }
  return false;
}
