#pragma once

// How far the layers reach, and the run's mapping to the grid that follows from it. Called in this
// order, before the store is set up.

#include "ovproc/base/work_area.h"

// Sets the mapping and its valid ranges from the union of the layers' extents and stores the
// mapping as the context's coordinate model. With no feature in any layer it sets the parameters'
// no_features: there is nothing to run on.
void ov_input_coordinate_conversion(OvWorkArea& work);

// Called where no_features ends the run. Throws OV_GRAPH_EXTENT_EMPTY if a table has features all
// the same: it states the extent of its graph, which the host may have left empty. An operation
// would take what the run passes over for gone, and delete it.
void ov_input_check_no_features(const OvWorkArea& work);

// The extent of a layer without features.
constexpr OvBox OV_EMPTY_BOX{OV_GRID_NULL, -OV_GRID_NULL, OV_GRID_NULL, -OV_GRID_NULL};

// The grid extent of every layer, and of the run.
void ov_input_read_extents(OvWorkArea& work);

// What a box in coordinates is on the grid.
OvBox ov_input_box_on_grid(const OvCoordConversion& mapping, const KN_Mbr& box);
