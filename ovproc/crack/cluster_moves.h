#pragma once

// Carries the decisions of a cluster pass into the segment store.

#include <vector>

#include "ovproc/base/work_area.h"

// Takes the vertices that have a vertex to move to in their cluster link, and puts every segment
// that ends at one of them between its new vertices. Segments whose ends fall together vanish,
// points apart. Vertices without segment ends are released. Where vertices with serials stay apart
// at one point, `ties_ends` joins those that a vanished segment connected: their segments then
// share one of them.
void ov_cluster_move_segments(OvWorkArea& work, const std::vector<OvVertex*>& vertices,
                              bool ties_ends);
