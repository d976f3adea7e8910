#pragma once

#include "ovproc/base/coord_pair.h"

// The point of the segment from a to b that is nearest to a place, in the plane.
inline OvCoord ov_nearest_on_segment(const OvCoord& to, const OvCoord& a, const OvCoord& b) {
  const double dx = b.x - a.x, dy = b.y - a.y;
  const double along = (to.x - a.x) * dx + (to.y - a.y) * dy, whole = dx * dx + dy * dy;
  if (along <= 0) return a;
  return along >= whole ? b : OvCoord{a.x + dx * along / whole, a.y + dy * along / whole};
}
