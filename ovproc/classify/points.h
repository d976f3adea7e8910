#pragma once

// The points of the data, from bottom to top, each with all halves that end or begin there,
// whatever the serials of their vertices.

#include <vector>

#include "ovproc/base/segment_store.h"

using OvHalvesAtPoint = std::vector<OvHalfSegment*>;

// Hands each point to `visit`, which may reorder the halves.
template <class Visit>
void ov_for_each_point(OvWorkArea& work, Visit visit) {
  OvHalvesAtPoint halves;
  OvHalfSegment* half = ov_yskip_first_inside(work);
  while (!half->end_mark) {
    KN_RecordPool_Count(work.pools);
    const OvPoint at = half->at();
    halves.clear();
    for (; half->at() == at; half = ov_yskip_next(work, half)) halves.push_back(half);
    visit(halves);
  }
}

// Hands on the halves at a point: first those that end there, so that in a sweep these leave before
// anything else enters.
template <class Visit>
void ov_ends_first(const OvHalvesAtPoint& halves, Visit visit) {
  for (OvHalfSegment* half : halves)
    if (!half->is_first()) visit(*half);
  for (OvHalfSegment* half : halves)
    if (half->is_first()) visit(*half);
}
