#include "exchange/simple_rings.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

namespace {

// At its lowest point a simple ring turns the way it runs. The ring is closed.
bool runs_clockwise(std::span<const OvPoint> ring) {
  const auto lowest = std::min_element(ring.begin(), ring.end(), ov_point_before);
  const OvPoint& before = lowest == ring.begin() ? ring.end()[-2] : lowest[-1];
  return ov_orientation(lowest[1], before, *lowest) < 0;
}

// Walks the ring and keeps the path behind it free of loops: one that closes is taken off.
void cut_into_loops(const std::vector<OvPoint>& ring, std::vector<OvSimpleRing>& loops) {
  constexpr std::size_t kTrianglePoints = 4;
  std::vector<OvPoint> sorted = ring;
  std::ranges::sort(sorted, ov_point_before);
  std::size_t returns = 0;
  for (std::size_t i = 1; i < sorted.size(); ++i) returns += sorted[i] == sorted[i - 1];
  if (returns == 1 && ring.size() >= kTrianglePoints) {  // to its start alone, as most do
    loops.push_back({ring, !runs_clockwise(ring)});
    return;
  }
  std::vector<std::size_t> last_places(ring.size());  // on the path, by a point's rank
  std::vector<OvPoint> path;
  path.reserve(ring.size());
  for (const OvPoint& at : ring) {
    std::size_t& place =
        last_places[std::ranges::lower_bound(sorted, at, ov_point_before) - sorted.begin()];
    const bool closes = place < path.size() && path[place] == at;
    if (!closes) place = path.size();
    path.push_back(at);
    const std::span<const OvPoint> loop = std::span(path).subspan(place);
    if (loop.size() >= kTrianglePoints)
      loops.push_back({{loop.begin(), loop.end()}, !runs_clockwise(loop)});
    path.resize(place + 1);
  }
}

}  // namespace

std::vector<OvSimpleRing> ov_simple_rings(std::span<const std::vector<OvPoint>> rings) {
  std::vector<OvSimpleRing> loops;
  for (const std::vector<OvPoint>& ring : rings) cut_into_loops(ring, loops);
  const auto outline = std::ranges::find(loops, false, &OvSimpleRing::is_hole);
  if (outline != loops.end()) {
    std::rotate(loops.begin(), outline, std::next(outline));
  } else {
    for (OvSimpleRing& loop : loops) loop.is_hole = false;
  }
  return loops;
}
