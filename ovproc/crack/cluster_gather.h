#pragma once

// Finds the vertices with which a cluster pass has to deal.

#include <vector>

#include "ovproc/base/work_area.h"

// The vertices, in store order, that have another one near enough to meet in a cluster, and few
// others. Each is linked to itself by its cluster link: the ring of a cluster of one. A cluster's
// centre never leaves its members by more than the cluster tolerance, and clusters more than twice
// the tolerance apart leave each other alone; so a vertex alone within three tolerances stays where
// it is, whatever happens around it.
std::vector<OvVertex*> ov_cluster_gather(OvWorkArea& work);
