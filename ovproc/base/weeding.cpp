#include "ovproc/base/weeding.h"

#include <algorithm>
#include <span>

namespace {

constexpr int32_t kShortestStrip = 2, kLongestStrip = 10;  // segments
constexpr double kToleranceShare = 1.0 / 3;                // of the chord height

// The first vertex of a strip that the geodesic between its ends misses; else its last. A vertex is
// compared with the place that lies as far from the start, so a spur beyond the end counts in full.
// That place never moves back: the tip at which a line turns round must stay.
int32_t first_to_keep(const OvWeeding& weeding, std::span<const OvCoord> strip) {
  const OvGlobe& globe = weeding.globe;
  const OvGeodesic chord = ov_geodesic_inverse(globe, strip.front(), strip.back());
  int32_t k = 1;
  for (double along = 0; k + 1 < std::ssize(strip); ++k) {
    along = std::clamp(ov_geodesic_distance(globe, chord.a, strip[k]), along, chord.length);
    const OvCoord passed = ov_geodesic_forward(globe, chord.a, chord.azimuth, along);
    if (ov_geodesic_gap(globe, strip[k], passed) > kToleranceShare * weeding.chord_height) break;
  }
  return k;
}

}  // namespace

void ov_geodesic_weed_polyline(OvWeeding& weeding, std::vector<OvCoord>& line) {
  std::vector<OvCoord> places;
  for (std::size_t i = 0; i < line.size(); ++i)
    if (i + 1 == line.size() || !ov_geodesic_same_place(weeding.globe, line[i], line[i + 1]))
      places.push_back(line[i]);
  const auto last = static_cast<int32_t>(places.size()) - 1;
  if (last < kShortestStrip) return;

  line.resize(1);
  int32_t strip = kShortestStrip;
  for (int32_t anchor = 0; anchor < last;) {
    const int32_t tried = std::min(strip, last - anchor);
    const int32_t kept = first_to_keep(weeding, std::span(places).subspan(anchor, tried + 1));
    const bool departs = kept < tried;
    anchor += kept;
    // Those that go lie beside the way to the vertex before it, not beside that to the vertex.
    if (departs && kept > 1) line.push_back(places[anchor - 1]);
    line.push_back(places[anchor]);
    strip = std::clamp(departs ? strip - 1 : strip + 1, kShortestStrip, kLongestStrip);
  }
  weeding.points_in += last + 1;
  weeding.points_out += static_cast<int32_t>(line.size());
  weeding.longest_strip = std::max(weeding.longest_strip, strip);
  weeding.strip_sum += strip;
  ++weeding.strips;
}
