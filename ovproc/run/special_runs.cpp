/*
 * Closes up a vertex array in place, and searches the store for a vertex with more than two uses.
 */
#include "ovproc/run/special_runs.h"

int32_t ov_drop_repeated_vertices(double* xy, int32_t count) {
  int32_t kept = 0;
  for (int32_t k = 0; k < count; ++k) {
    const double x = xy[2 * k], y = xy[2 * k + 1];
    // Compared with the last vertex kept, so A A B A becomes A B A.
    if (kept > 0 && x == xy[2 * kept - 2] && y == xy[2 * kept - 1]) continue;
    xy[2 * kept] = x;
    xy[2 * kept + 1] = y;
    ++kept;
  }
  return kept;
}

bool ov_store_scan_vertex_uses(OvWorkArea& work) {
  const OvHalfSegment* half = ov_yskip_first_inside(work);
  while (!half->end_mark && half->vertex->uses <= 2) half = ov_yskip_next(work, half);
  return !half->end_mark;
}
