#pragma once

// Sends the rings of polygons to the open sinks. A ring is cut at its nodes into chains. A chain is
// numbered and written when a ring passes it for the first time; the ring on its other side only
// names it.

#include "ovproc/output/area_sources.h"
#include "ovproc/output/sinks.h"

class OvRingWriter {
 public:
  explicit OvRingWriter(OvWorkArea& work);

  // Sinks that hold whole polygons get the ring only if the polygon is wanted. Afterwards the ring
  // starts where it was written from, so that an outline taken from it has the same reference
  // groups.
  void write(OvRing& ring, int32_t polygon, bool wanted);

  int32_t line_shapes() const { return line_shapes_; }

 private:
  void find_start(OvHalfSegment*& half);
  void write_chain(OvHalfSegment*& half);
  void begin_chain(const OvHalfSegment& half);
  void pass_segment(const OvHalfSegment& half);
  void write_seam(const OvHalfSegment& half);
  void note_features(const OvHalfSegment& half);

  // The vertex of a half; a segment leaves it unless the chain or ring ends there.
  void write_chain_vertex(const OvHalfSegment& half, bool leaves);
  void write_ring_vertex(const OvHalfSegment& half, bool leaves);

  void write_new_chain(bool turns_back);
  void write_chain_references();
  void write_polygon_chain();

  OvWorkArea& work_;
  const OvParamBlock& params_;
  const OvSinkPlan& plan_;
  int32_t line_shapes_ = 0;

  int32_t polygon_ = 0;
  bool wanted_ = false;
  bool starts_ring_ = false;  // with its next vertex

  OvArc chain_{};  // as the ring sees it: its polygon is on the right
  bool is_new_ = false;
  bool is_full_ = false;       // a sink takes no more vertices of the chain
  bool without_area_ = false;  // some of the chain belongs to no area
  OvKeySet features_;
  const OvClassList* last_features_ = nullptr;

  int32_t dropped_ = 0;  // the last chain that the database did not want
  const OvSegmentRecord* last_seam_ = nullptr;
};
