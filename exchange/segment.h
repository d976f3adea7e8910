#pragma once

// How the readers of files put what they have read into the segment store. Whole rings and lines go
// through an OvFeatureRecord and the helpers of ovproc/input/; segments whose sides change from one
// to the next go in one by one.

#include <array>
#include <optional>

#include "ovproc/input/feature_record.h"

struct OvFileSide {
  std::optional<OvClassKey> key{};  // 0 is one: feature 0 of layer 1
  uint32_t mask = 0;
};

// A segment as its file walks it. The points differ and lie in the valid range.
struct OvFileSegment {
  OvEnd from{}, to{};
  OvFileSide left{}, right{};
  OvClassKey self = 0;  // the feature that the segment belongs to; 0: none

  // Where `from` and `to` lie along that feature. They follow its key in the self list, that of the
  // lower end first, and do not change their signs with it.
  std::optional<std::array<int32_t, 2>> positions{};

  bool marks_downward = false;  // the segment's sequence flag tells that the walk ran downwards
};

// A limit of the store ends the run.
void KN_Input_Add_Segment(OvWorkArea& work, OvFileSegment segment);

// A record for the features of a layer, given by its index, that come from a file. Its weight and
// rank are the layer's. The reader sets `feature` and `coords`, and calls
// ov_input_convert_vertices.
OvFeatureRecord KN_Input_File_Record(OvWorkArea& work, int32_t layer);

// A vertex with the weight and rank of the record.
OvEnd KN_Input_Vertex(const OvFeatureRecord& record, const OvPoint& at);

// Whether the run wants to know which lines its segments came from.
bool KN_Input_Wants_Line_Parentage(const OvParamBlock& params);

// Whether the segments of lines, and those of the outlines of areas, get a self list.
bool KN_Input_Names_Lines(const OvParamBlock& params);
bool KN_Input_Names_Outlines(const OvParamBlock& params);

// Adds the record's points, each as a short upright segment with this list, or none, on both sides.
// They are numbered on from the run's last point, unless it overlays points as features. Throws
// OV_TOO_MANY_VERTICES, OV_X_OUT_OF_RANGE and OV_Y_OUT_OF_RANGE.
void KN_Input_Add_Points(OvFeatureRecord& record, const OvClassList* sides);
