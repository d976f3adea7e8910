#include "buffer/outline/cutter.h"

#include <algorithm>

namespace {

constexpr OvCoord kTrialStart{50, 60}, kTrialEnd{60, 70};
constexpr int32_t kMostTrialHalvings = 12;

// The estimate of a chord's departure holds for small steps of longitude, and then with this
// margin.
constexpr double kNarrowStep = 10;  // degrees
constexpr double kEstimateMargin = 1.1;

OvCoord on_chord(const OvCoord& a, const OvCoord& b, double share) {
  return {a.x + share * ov_longitude_step(a.x, b.x), a.y + share * (b.y - a.y)};
}

// Halves a geodesic until the chord of its first piece passes the piece's middle closely enough,
// and answers how long that is. The set-up only has to know that it ends.
double ov_geodesic_max_step(const OvGlobe& globe, const OvGeodesic& way, double chord_height) {
  OvCoord end = way.b;
  double step = way.length;
  for (int32_t halvings = 0; halvings < kMostTrialHalvings; ++halvings) {
    const OvCoord middle = ov_geodesic_forward(globe, way.a, way.azimuth, step / 2);
    if (ov_geodesic_gap(globe, on_chord(way.a, end, 0.5), middle) <= chord_height) return step;
    end = middle;
    step /= 2;
    if (chord_height > step) throw OV_GEODESIC_STEP;
  }
  throw OV_GEODESIC_TOO_FINE;
}

}  // namespace

void ov_geodesic_buffer_setup(const OvGlobe& globe, double chord_height) {
  if (!(chord_height > 0)) throw OV_GEODESIC_CHORD;
  ov_geodesic_max_step(globe, ov_geodesic_inverse(globe, kTrialStart, kTrialEnd), chord_height);
}

std::span<const OvGeodesicCut> OvGeodesicCutter::cut(const OvCoord& a, const OvCoord& b) {
  cuts_.clear();
  if (cannot_depart(a, b)) {
    ++counts_.squared_deviations;
  } else {
    const OvGeodesic way = ov_geodesic_inverse(globe_, a, b);
    halve(way, {a, 0}, {ov_geodesic_at(globe_, way, 0.5), 0.5}, {b, 1});
  }
  return cuts_;
}

// A straight edge bends away from the geodesic by the sine of the latitude, and departs by an
// eighth of that bend in its middle. Along a meridian it does not, however long it is.
bool OvGeodesicCutter::cannot_depart(const OvCoord& a, const OvCoord& b) const {
  const double step = std::abs(ov_longitude_step(a.x, b.x));
  if (step > kNarrowStep) return false;
  const double across = ov_radians(step), up = ov_radians(b.y - a.y);
  const double highest = ov_radians(std::max(std::abs(a.y), std::abs(b.y)));
  const double lowest = a.y * b.y > 0 ? ov_radians(std::min(std::abs(a.y), std::abs(b.y))) : 0;
  const double bend = std::sin(highest) * across * std::hypot(std::cos(lowest) * across, 2 * up);
  const double radius = globe_.greatest_radius() / (1 - globe_.e2);
  return kEstimateMargin * radius * bend / 8 <= height_;
}

// The places at the quarters are the middles of the halves, so none is computed twice.
void OvGeodesicCutter::halve(const OvGeodesic& way, const OvGeodesicCut& from,
                             const OvGeodesicCut& middle, const OvGeodesicCut& to) {
  if (way.length * (to.share - from.share) < height_ || cannot_depart(from.at, to.at)) {
    ++counts_.squared_deviations;
    return;
  }
  const auto between = [&](const OvGeodesicCut& one, const OvGeodesicCut& other) {
    const double share = (one.share + other.share) / 2;
    return OvGeodesicCut{ov_geodesic_at(globe_, way, share), share};
  };
  const auto departure = [&](const OvGeodesicCut& place, double share) {
    return ov_geodesic_gap(globe_, on_chord(from.at, to.at, share), place.at);
  };
  const OvGeodesicCut early = between(from, middle), late = between(middle, to);
  const double deviation = departure(middle, 0.5);
  if (deviation <= height_ && departure(early, 0.25) <= height_ &&
      departure(late, 0.75) <= height_) {
    ++counts_.squared_deviations;
    counts_.squared_deviation_sum += deviation * deviation;
    return;
  }
  ++counts_.subdivisions;
  halve(way, from, early, middle);
  cuts_.push_back(middle);
  halve(way, middle, late, to);
}

std::optional<OvEdgeCrossing> ov_geodesic_wrap_crossing(const OvGlobe& globe, const OvCoord& a,
                                                        const OvCoord& b) {
  if (std::abs(b.x - a.x) <= OV_HALF_TURN) return std::nullopt;
  const bool eastwards = b.x < a.x;
  const double out = eastwards ? globe.span.xmax : globe.span.xmin;
  const double in = eastwards ? globe.span.xmin : globe.span.xmax;
  const double before = std::abs(out - a.x), behind = std::abs(b.x - in);
  const double share = before > 0 ? before / (before + behind) : 0;
  const double latitude = a.y + share * (b.y - a.y);
  return OvEdgeCrossing{{out, latitude}, {in, latitude}, share};
}
