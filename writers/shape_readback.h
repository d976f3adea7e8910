#pragma once

// All results of a run as one shape buffer, in place of features for the host. The shape has the
// given type of lines or polygons; values that the results lack are written as missing. Z, M and
// identifiers are chosen under the writer's methods.
//
// Afterwards the writer's assembly holds what was read, with its parentage. Failures are those of
// request/feature_assembly.h.

#include <vector>

#include "request/result_writer.h"
#include "request/segment_graph.h"

using KN_ShapeWords = std::vector<int32_t>;

// The parts of all records of a channel (".poly", ".reg" or ".rte"). Where heights are spread,
// equal ones of one visit of a vertex come once, unless the run keeps upright lines.
KN_ShapeWords KN_ResultWriter_Read_Polygon_Shape(KN_ResultWriter& writer, const char* suffix,
                                                 uint32_t type);

// Those of the region with the longest outline; of several, the first.
KN_ShapeWords KN_ResultWriter_Read_Polygon_Shape_Measured(KN_ResultWriter& writer, uint32_t type);

// The lines, joined where exactly two ends meet that have the same Z, M and identifier.
KN_ShapeWords KN_ResultWriter_Read_Line_Shape(KN_ResultWriter& writer, uint32_t type);

// An assembled vertex as the end of a piece. Of its Z and M only equality counts.
KN_SegmentPoint KN_ResultWriter_Segment_Point(const KN_ResultWriter& writer, int32_t vertex);
