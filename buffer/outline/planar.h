#pragma once

// The pen for the plane. Offsets are straight, and arcs take their points from the circle table, so
// all arcs of an operation have their corners in the same directions.

#include "buffer/outline/walk.h"

// In degrees from 0 to 360, counter-clockwise from the x axis; 0 for no vector.
double ov_buffer_direction(double dx, double dy);

// Outline, line and style must outlive it. A segment of no length throws OV_BUFFER_SEGMENT.
class OvPlanarPen final : public OvBufferPen {
 public:
  OvPlanarPen(OvOutline& outline, const OvBufferLine& line, const OvBufferStyle& style);

  void circle(int32_t point) override;
  void begin(int32_t from, int32_t to) override;
  void begin_cap(bool labelled) override;
  void join(const OvBufferJoin& join) override;
  void end() override;
  void close_along_line() override;

  // Draws only the outer side of a ring; the line goes on behind its end to its second point. Arcs
  // get the labels of a full outline, which has a cap at both ends of the ring: the arc there has
  // two.
  void outer_side_of_ring();

 private:
  struct Offset : OvBufferOffset {
    double direction;  // of the segment: degrees counter-clockwise from the X axis
  };

  Offset offset_of(const OvCoord& a, const OvCoord& b, int32_t a_from, int32_t b_from) const;
  Offset offset_of(int32_t from, int32_t to) const;
  OvCoord right_of(int32_t at, const OvCoord& direction) const;
  void inner_join(const OvBufferJoin& join, Offset& next);
  void flat_end(const OvBufferJoin& join);
  void emit_held(bool labelled);
  void arc(const Offset& next, bool labelled);
  void sweep(int32_t centre, double from, double to, int32_t label);
  void sweep_back(int32_t centre, double from, double turn);

  OvOutline& outline_;
  const OvBufferLine& line_;
  const OvBufferStyle& style_;
  const int32_t circle_points_;
  const std::span<const OvCoord> circle_;
  Offset held_{};
};
