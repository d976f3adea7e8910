#pragma once

// How one line of a feature record becomes segments. The line readers differ only in what they put
// into OvLineValues.

#include "ovproc/input/feature_record.h"
#include "ovproc/input/near_ways.h"

struct OvLineVertex {
  OvClassKey key = 0;  // 0: none
  double weight = 1;
  int32_t rank = 2;
  int32_t mark = 0;  // of an end, unless 0: the number of its segment; negative on an end piece
};

struct OvLineValues {
  OvSides sides{};  // of every segment
  OvLineVertex start{}, inner{}, end{};
  bool flags_key = false;     // of the second vertex
  int32_t numbered_ends = 0;  // a layer in which each end gets a feature number of its own as key
  bool line_follows = false;  // in the same record; the end then counts as an inner vertex
  const OvBox* window = nullptr;      // segments outside are left out
  OvNearWays* near_ways = nullptr;    // in its place, for class images
  int32_t* segment_number = nullptr;  // the last number given to a segment of the feature
};

// Adds the segments of the record's points `first` to `last`. Neighbours at one grid point make no
// segment, and their attributes go to the vertex there. A line's first and last segment bring the
// values of its ends; an end that makes no segment loses them. Throws OV_X_OUT_OF_RANGE and
// OV_Y_OUT_OF_RANGE.
void ov_input_add_line(OvFeatureRecord& record, int32_t first, int32_t last,
                       const OvLineValues& values);

// What the record's layer and feature give to its segments and inner vertices. The feature becomes
// the self list where the run wants parentage.
OvSides ov_input_line_sides(const OvFeatureRecord& record, const OvKeyList& feature);
OvLineVertex ov_input_line_vertex(const OvFeatureRecord& record);

// Whether the record is a point that the line readers leave to the point readers. They tell the
// run's host at the end whether there were any.
bool ov_input_leaves_out(const OvFeatureRecord& record);
void ov_input_report_left_out(const OvWorkArea& work, bool left_out);

struct OvLineStubs {
  bool start = false, end = false;
};

// Lengthens a record with Z by a short piece at each end that would not stand clear of its
// neighbour or that several points fell on. The new vertices carry a Z of -OV_GRID_NULL, by which
// the output leaves them out again.
OvLineStubs ov_input_extend_line_ends(OvFeatureRecord& record);
