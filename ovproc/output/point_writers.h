#pragma once

// Writes points into the open sinks, numbered by OvNumbers::points. `shapes` counts the shapes of
// point and multipoint shapefiles.

#include "ovproc/base/work_area.h"

// The kept points of layers. Those of one feature that follow each other are one multipoint, which
// all references name by its number.
void ov_output_write_layer_points(OvWorkArea& work, int32_t& shapes);

// Of two layers of points: those of the first that lie in no area, and those of the second that do.
void ov_output_write_layer_pairs(OvWorkArea& work);

// What a working code takes for points from the vertices of the store; null where its points are
// those of layers.
struct OvVertexPoints;
const OvVertexPoints* ov_output_vertex_points(const OvParamBlock& params);
void ov_output_write_vertex_points(OvWorkArea& work, const OvVertexPoints& taken, int32_t& shapes);
