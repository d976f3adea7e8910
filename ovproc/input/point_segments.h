#pragma once

// How the points of a feature record become segments. A point enters the store as a short vertical
// segment that stands clear of all clustering, or as a segment without length.

#include "ovproc/input/feature_record.h"
#include "ovproc/input/near_ways.h"

struct OvPointValues {
  uint32_t layer_mask;
  const OvClassList* sides = nullptr;  // left and right
  const OvClassList* self = nullptr;
  OvClassKey key = 0;  // 0: each point gets a feature number of its own
  bool flags_key = false;
  double weight = 1;
  int32_t rank = 2;
  bool no_length = false;
  bool own_serial = false;  // on the lower end; the upper end has one where there is no length
  const OvBox* window = nullptr;
  OvNearWays* near_ways = nullptr;  // in its place, for class images
};

// What the record's layer and feature give to its points.
OvPointValues ov_input_point_values(const OvFeatureRecord& record);

// Numbers of points run on over all layers and over points outside the window. Throws
// OV_TOO_MANY_VERTICES, OV_X_OUT_OF_RANGE and OV_Y_OUT_OF_RANGE.
void ov_input_add_points(OvFeatureRecord& record, const OvPointValues& values);
