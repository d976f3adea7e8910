#pragma once

// The classifiers that only the choice in ov_classify_run asks for, and the passes that follow
// them. The passes cannot fail.

#include "ovproc/base/work_area.h"

// Areas: by coverage counts; by features and by masks without boundaries between equal features.
void ov_classify_areas_depth(OvWorkArea& work);
void ov_classify_areas_overlaid(OvWorkArea& work);
void ov_classify_areas_integrated(OvWorkArea& work);
void ov_classify_areas_validated(OvWorkArea& work);  // with the features of both sides

// Lines. The tiled one sets tile marks in place of selected sides.
void ov_classify_lines_features(OvWorkArea& work);
void ov_classify_lines_tiled(OvWorkArea& work);

// Points with areas: the vertices of those that are selected stay nodes, and get the areas around
// them.
void ov_classify_points_areas(OvWorkArea& work);

// Lines with lines, and points with lines or points: which segments are selected, and which
// vertices stay nodes. In tiled runs the tile frame is layer 3.
void ov_classify_lines_lines(OvWorkArea& work);
void ov_classify_lines_lines_nonplanar(OvWorkArea& work);
void ov_classify_points_lines(OvWorkArea& work);
void ov_classify_points_points(OvWorkArea& work);

// Mark where lines must not be joined: where the part classes of an input change, where the
// features on the segments do, where more than two selected segments of the first layer meet, and
// at the nodes of the selected lines. The last three take the mark that readers give the ends of
// source lines, and replace it.
void ov_classify_mark_part_nodes(OvWorkArea& work);
void ov_classify_mark_self_nodes(OvWorkArea& work);
void ov_classify_mark_line_nodes(OvWorkArea& work);
void ov_classify_copy_node_marks(OvWorkArea& work);

// Takes the tile frame, the last layer, off the sides of all segments.
void ov_classify_strip_tile_layer(OvWorkArea& work);

// Keep as nodes and as selected only what carries a tile mark.
void ov_classify_tile_nodes(OvWorkArea& work);
void ov_classify_tile_segments(OvWorkArea& work);
