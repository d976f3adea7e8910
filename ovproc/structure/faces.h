#pragma once

#include "ovproc/structure/structure.h"

// Whether the segment of a first half bounds faces: the result lies beside it, and it is no line's.
// Vertices of lines have serials.
inline bool ov_bounds_faces(const OvHalfSegment& half) {
  const OvSegmentRecord& segment = *half.segment();
  return (segment.selected_left || segment.selected_right) && half.vertex->serial == 0 &&
         half.partner()->vertex->serial == 0;
}

// Fills OvWorkArea::polygons and the arcs of the selected segments, and numbers the nodes that are
// not numbered yet. Throws OV_FACE_SIDES for a face that is selected along a part of its outline
// alone. OV_STORE_CONTRADICTION ends the run where the segments are not planar, OV_TOO_MANY_FACES
// at the limit.
void ov_structure_build_polygons(OvWorkArea& work, OvNodeSink node);
