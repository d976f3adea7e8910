#pragma once

// The readers that load record channels into the segment store, one call for each input layer.
//
// A layer is given by its index in the run's parameters, from 0; its channel lies in the current
// channel cache of the run's context. The driver has set up the mapping, the store and the input
// switches before. A channel without features is no failure. Segments that a reader has added
// before it fails stay in the store. While the parameters' filtering is set they skip what lies
// wholly outside the window. ovproc/input/class_table.h opens their channels.

#include <span>

#include "ovproc/base/seam_record.h"
#include "ovproc/base/work_area.h"
#include "ovproc/input/extents.h"

// Class-image tables: coordinates, behind a header record.
void ov_input_read_areas(OvWorkArea& work, int32_t layer);
void ov_input_read_areas_ranked(OvWorkArea& work, int32_t layer);
void ov_input_read_lines(OvWorkArea& work, int32_t layer);
void ov_input_read_lines_with_areas(OvWorkArea& work, int32_t layer);
void ov_input_read_line_stretches(OvWorkArea& work, int32_t layer);
void ov_input_read_line_points(OvWorkArea& work, int32_t layer);
void ov_input_read_points(OvWorkArea& work, int32_t layer);

// Result channels of an earlier run: grid values, no header.
void ov_input_read_areas_grid(OvWorkArea& work, int32_t layer);
void ov_input_read_lines_grid(OvWorkArea& work, int32_t layer);
void ov_input_read_points_grid(OvWorkArea& work, int32_t layer);
void ov_input_read_single_points_grid(OvWorkArea& work, int32_t layer);

// Single records, for runs that choose what they read. The channel is one that the caller opened in
// the context's current cache. They throw OV_NO_SUCH_RECORD when it has no such record.
void ov_input_read_point_record(OvWorkArea& work, int32_t channel, int32_t record);

// The pieces of one area that tiles have cut. Vertices on the border between two of them may be
// left out.
void ov_input_read_area_records(OvWorkArea& work, int32_t channel,
                                std::span<const KN_SeamPieceRecord> pieces);

// The outline of a region, whose parts may touch.
void ov_input_read_region(OvWorkArea& work, int32_t channel, int32_t record);

// The marks, unless 0, go to the segments at the line's first and last vertex. The caller owns what
// this answers: the attributes of a line of one vertex, or null.
OvAttrList* ov_input_read_line_record(OvWorkArea& work, int32_t channel, int32_t record,
                                      int32_t start_mark, int32_t end_mark);

// The first vertex of a class-image record, on the grid. Adds nothing to the store.
struct OvFirstVertex {
  OvPoint at;
  int64_t z, m;  // or OV_GRID_NULL
  uint32_t point_id;
};
OvFirstVertex ov_input_read_first_vertex(OvWorkArea& work, int32_t channel, int32_t record);

// Whether a box in coordinates meets the filter window.
inline bool ov_input_box_in_window(const OvWorkArea& work, const KN_Mbr& box) {
  return ov_input_box_on_grid(work.frame.mapping, box).meets(work.params->window);
}
