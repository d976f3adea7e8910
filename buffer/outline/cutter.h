#pragma once

// Everything behind the outlines, the host too, joins longitudes and latitudes by straight edges.
// The cutter halves a geodesic until each piece is flat: its straight chord, with the longitude
// taken the short way, lies within the chord height of it at a quarter, a half and three quarters,
// or the piece is shorter than that height.

#include <span>
#include <vector>

#include "ovproc/base/geodesic.h"
#include "runtime/buffer_counts.h"

// Whether a chord height can be kept on the globe, which a fixed geodesic is tried for. That bounds
// all halving. Throws OV_GEODESIC_CHORD unless it is above 0, OV_GEODESIC_TOO_FINE for one that is
// too small, and OV_GEODESIC_STEP for a tiny globe.
void ov_geodesic_buffer_setup(const OvGlobe& globe, double chord_height);

struct OvGeodesicCut {
  OvCoord at;
  double share;  // of the geodesic's length
};

class OvGeodesicCutter {
 public:
  // The chord height must have passed the set-up. Halvings and flat pieces are counted.
  OvGeodesicCutter(const OvGlobe& globe, double chord_height, KN_BufferCounts& counts)
      : globe_(globe), height_(chord_height), counts_(counts) {}

  // The places between two others at which their geodesic is cut, in order; none if it is flat.
  // They are valid until the next call.
  std::span<const OvGeodesicCut> cut(const OvCoord& a, const OvCoord& b);

 private:
  bool cannot_depart(const OvCoord& a, const OvCoord& b) const;
  void halve(const OvGeodesic& way, const OvGeodesicCut& from, const OvGeodesicCut& middle,
             const OvGeodesicCut& to);

  const OvGlobe& globe_;
  const double height_;
  KN_BufferCounts& counts_;
  std::vector<OvGeodesicCut> cuts_;
};

// Where the straight edge between two places of the span, taken the short way, leaves it.
struct OvEdgeCrossing {
  OvCoord leaves, returns;  // on the two edges
  double share;             // of the way
};

std::optional<OvEdgeCrossing> ov_geodesic_wrap_crossing(const OvGlobe& globe, const OvCoord& a,
                                                        const OvCoord& b);
