#pragma once

// Clips areas to a rectangle, ring by ring and without the overlay processor. It is the cheap way
// to keep a huge area out of a run that needs a small part of it.
//
// A clipped ring covers exactly what the ring covers of the rectangle, in the same direction. Where
// the ring is outside, it runs along the rectangle's border instead, so it may run there twice or
// on top of another ring: the result is input for a run, not for the host. So the rectangle is a
// window with its margin, and the run is to keep only the window.
//
// A ring without width is kept as well, so that it is for the run to find out that it vanishes.
// Only one that has no more than a side or a corner of the rectangle is left out.
//
// Vertices inside keep their Z and M, crossings of the border get interpolated ones, corners none.
// Where rings overlap, a run cannot tell whose values a vertex has, and what it interpolates from
// there would be wrong. So a segment with values also gets a vertex halfway through the margin. A
// vertex at the place of the one before is dropped. Parentage follows the segments that are kept.
// Missing memory throws KN_STATUS_BOOKKEEPING_MEMORY.

#include <span>

#include "request/result_writer.h"

// A ring where it lies, in a shape or a record. One that is open counts as closed.
struct KN_RingView {
  int32_t vertices;
  const int32_t *xy, *z, *m;  // doubles; Z and M may be null
  std::span<const KN_ParentageTuple> parentage;
  int32_t first_vertex = 1;  // the number by which the parentage knows the ring's first vertex
};

// Appends what is left of the ring as a part, if anything is. The assembly lies on the heap. Given
// a spacing, which is a power of two, the ring has a vertex at every multiple of it that it passes
// on the border.
void KN_Polygon_Clip_Rect(const KN_RingView& ring, const KN_ClipWindow& window,
                          KN_Assembly& clipped, double post_spacing = 0);

// Clips whole features, those of one run, and keeps its room from one to the next.
class KN_FeatureClipper {
 public:
  // Leaves of a feature what a run needs that keeps only the window, and answers false when that is
  // nothing. Huge areas are clipped. Huge lines lose the segments beyond the margin, and fall into
  // parts there; multipoints lose the points. What reaches no further, has point identifiers or is
  // malformed stays whole. A new shape is valid until the next call. Throws as
  // KN_Shape_Read_Layout does, and KN_STATUS_SHAPE_CURVES for curves.
  bool keep_near(KN_Feature& feature, const KN_ClipWindow& window);

  // The same for a run that needs each part of a line whole, if it comes near the window at all.
  bool keep_near_lines(KN_Feature& line, const KN_ClipWindow& window);

  // The feature with a clipped shape and parentage, valid until the next call; identifiers and rows
  // are the feature's own, and so is the range of Z, which tells a writer whether the area is flat.
  // A shape of which nothing is left has no parts. Throws KN_STATUS_CLIP_POINT_IDS for point
  // identifiers, KN_STATUS_SHAPE_CURVES for curves, KN_STATUS_SHAPE_TYPE for what is no area, and
  // as KN_Shape_Read_Layout does.
  KN_Feature clip(const KN_Feature& area, const KN_ClipWindow& window);

 private:
  template <class CutPart>
  KN_Feature cut(const KN_Feature& feature, const KN_ShapeLayout& layout, CutPart&& cut_part);

  int64_t cut_rings_ = 0;            // by keep_near
  KN_Mbr cut_boxes_ = KN_EMPTY_MBR;  // of their features
  KN_Assembly assembly_;
  KN_GeometryRoom shape_{kShapeRoom}, parentage_{kParentageRoom};
};
