#pragma once

// How one ring of a feature record becomes segments. The area readers differ only in what they put
// into OvRingValues.

#include "ovproc/input/feature_record.h"

struct OvRingValues {
  OvSides sides{};            // of every segment; the area lies on the right, around holes too
  OvClassKey key = 0;         // of the vertices; 0: none
  bool key_at_start = false;  // only the first vertex has it
  double weight = 1;
  int32_t rank = 2;
  int64_t seam[2] = {OV_GRID_NULL, OV_GRID_NULL};  // vertices at these X rank one higher
  bool marks_part_ends = false;       // at the ring's ends and where part classes change
  int32_t* segment_number = nullptr;  // the last number given to a segment of the feature

  // Each segment that ends between these two vertices raises the rank by one, for itself and all
  // that follow.
  int32_t rises_behind = 0, rises_before = 0;
};

// Adds the segments of the record's points from `first` up to `end`, the one behind the last. The
// ring is closed if its points are. Neighbours at one grid point make no segment, and their
// attributes go to the vertex there. Throws OV_X_OUT_OF_RANGE and OV_Y_OUT_OF_RANGE.
void ov_input_add_ring(OvFeatureRecord& record, int32_t first, int32_t end,
                       const OvRingValues& values);
