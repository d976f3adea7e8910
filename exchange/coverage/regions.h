#pragma once

// The regions of a run's output coverage, from the polygons that its polygon parentage lists for
// each source feature. A subclass of regions has an arc list and a row for each, and links from
// each to its polygons. Failures are thrown (failure.h).
//
// In a region's list, an entry without an arc and with polygon 1 separates its pieces. With
// the request's CoverageRegionSwitch each piece is a region of its own.

#include "ovproc/base/work_area.h"

// A subclass for each layer, named as the subclass of its source or else as the source.
void KN_Coverage_Build_Regions(OvWorkArea& work);

// One for each class of regions of the graph that the run's areas came from.
void KN_Coverage_Build_Regions_By_Class(OvWorkArea& work);
