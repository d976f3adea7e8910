#pragma once

// The points of point layers in a point result. Where the output keeps whole points, they do not
// come out of the segment store but straight from their layers, so that they stay where they were;
// the store tells which of them the result keeps, and what lies around them.

#include <vector>

#include "ovproc/base/work_area.h"

struct OvLayerPoint {
  OvPoint at;
  const OvAttrList* values;   // or absent
  const OvClassList* around;  // areas or lines it lies in, or absent
  OvClassKey source;
  bool kept;
};

// In the order of their numbers. Points are numbered 1, 2, 3, ... over all point layers; the store
// names them by these numbers.
using OvLayerPoints = std::vector<OvLayerPoint>;

OvLayerPoints& ov_output_layer_points(OvWorkArea& work);

// Loads the points of all point layers, none of them kept.
void ov_output_load_points(OvWorkArea& work);

// Adds a point in this way; for sources that lie outside the processor. The point takes the values.
void ov_output_add_layer_point(OvWorkArea& work, int32_t layer, int32_t feature, const OvPoint& at,
                               const OvAttrList* values);

// Keeps the points at the vertices of selected segments, with the areas around them. In relate runs
// these are only the areas that have a point inside, not those that touch it.
void ov_output_keep_points_by_sides(OvWorkArea& work);

// For runs whose areas are written: makes kept points of the vertices that belong to points, each
// with the polygons around it as features of layer 1. Polygon 0 is the outside.
void ov_output_make_points_in_polygons(OvWorkArea& work);
