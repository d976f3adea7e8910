#pragma once

// Equal neighbours share the record of their features, so a walk over these asks each question
// once.

#include <utility>
#include <vector>

#include "ovproc/output/store_vertices.h"

// Hands the class record of each wanted segment to `visit`, which may change its lists.
template <class Visit>
void ov_each_class_record(OvWorkArea& work, OvWalk next, Visit visit) {
  std::vector<OvClassRecord*> visited;
  for (OvHalfSegment* half = next(work, ov_yskip_next(work, ov_yskip_first(work)));
       half && !half->end_mark; half = next(work, half)) {
    KN_RecordPool_Count(work.pools);
    if (!half->is_first()) continue;
    OvClassRecord& classes = *half->segment()->classes;
    if (std::exchange(classes.visited, true)) continue;
    visited.push_back(&classes);
    visit(classes);
  }
  for (OvClassRecord* classes : visited) classes->visited = false;
}
