#pragma once

// Turns the selected segments into polygons: one sweep unites what lies between neighbouring
// segments into faces and numbers those inside the result in the order in which they close. Every
// selected segment gets an OvArc with the numbers on its two sides.

#include "ovproc/base/work_area.h"

// Numbers polygons and nodes, then removes boundaries with one polygon on both sides where the run
// asks for it. `node` is told of every node that is numbered; it may be null. 0 or a status.
using OvNodeSink = int32_t (*)(OvWorkArea& work, int32_t node, const OvVertex& vertex);
int32_t ov_structure_run(OvWorkArea& work, OvNodeSink node);

// Reports every segment's pair of polygons to the request's nesting map.
int32_t ov_structure_report_polygon_pairs(OvWorkArea& work);

// Marks where lines may not be joined: nodes of lines, or the vertices' own node flags.
void ov_structure_mark_line_nodes(OvWorkArea& work);
void ov_structure_copy_node_marks(OvWorkArea& work);
