#pragma once

// Turns the selected segments into polygons: one sweep unites what lies between neighbouring
// segments into faces and numbers those inside the result in the order in which they close. Every
// selected segment gets an OvArc with the numbers on its two sides, and OvWorkArea::polygons lists
// the rings to be written.

#include "ovproc/base/work_area.h"

// Is told of every node that is numbered. May be null.
using OvNodeSink = void (*)(OvWorkArea& work, int32_t node, const OvVertex& vertex);

// Numbers polygons and nodes, then removes boundaries with one polygon on both sides where the run
// asks for it. Throws as ov_structure_build_polygons does (faces.h).
void ov_structure_run(OvWorkArea& work, OvNodeSink node);

// Where no ring is needed or wanted, what lies outside all polygons is polygon 1.
inline bool ov_outside_is_polygon(const OvParamBlock& params) {
  return !params.rings_needed && !params.rings_wanted;
}

// A ring runs from a half's vertex to its partner's, with the polygon on its right. At its end
// follows the half behind; behind the last comes the first.
inline OvHalfSegment* ov_ring_next(const OvHalfSegment* half) {
  return half->segment()->arc->next[half->half - 1];
}

// Gives the segments that are not selected an arc too, with the number of the polygon around them.
void ov_structure_label_unselected(OvWorkArea& work);

// Reports every segment's pair of polygons to the request's nesting map.
void ov_structure_report_polygon_pairs(OvWorkArea& work);
