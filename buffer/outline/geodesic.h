#pragma once

// The pen for an ellipsoid. Every edge that it draws is a geodesic, cut into flat pieces. Offsets
// and arcs are no geodesics, so they are first divided until their geodesic chords follow them
// within the chord height. An outline thus strays from the distance by up to twice that height.
//
// The span is a map with edges. An outline that leaves it runs along that edge to a pole, over to
// the other edge and back down. So it stays one ring, and runs around every place as often as it
// does on the globe, provided that the other pole lies outside the buffer. Detours that come in
// pairs cancel; a single one closes the buffer around its pole.
//
// Inside an area its own arcs are drawn again as offsets, and those of an arc of the same radius
// all meet in its centre: on a globe they are hundreds, too many for a dissolve. Where only the
// left of a ring counts, the pen therefore comes back at a fraction of the distance. The right side
// can then not make up for what a straight inner join leaves out, so those go by way of the ring's
// vertex.

#include "buffer/outline/cutter.h"
#include "buffer/outline/walk.h"

// Beyond about a quarter of the way around the globe, here as a multiple of its axis, circles curve
// outwards and offsets run backwards.
constexpr double kFarDistance = 1.5;

// A line as the pen takes it: inside the span, and without segments of no length.
struct OvGeodesicLine {
  // Of checked points, one at least. The latitudes are widened by those of the box. A point that
  // is nearer than `least_gap` to the place before it is passed over.
  OvGeodesicLine(const OvGlobe& globe, std::span<const OvCoord> points,
                 const KN_Mbr& box = KN_EMPTY_MBR, double least_gap = 0);

  // Between two neighbours, either way round.
  OvGeodesic segment(int32_t from, int32_t to) const {
    return from < to ? segments[from] : segments[to].reversed();
  }

  const OvGlobe& globe;
  std::vector<OvCoord> places;
  std::vector<OvGeodesic> segments;
  double south, north;  // as far as it reaches, also between its places
};

// Draws without labels and values. Outline, line and style must outlive it, and the chord height
// must have passed the set-up. Throws OV_GEODESIC_POLES when the buffer would cover both.
class OvGeodesicPen final : public OvBufferPen {
 public:
  OvGeodesicPen(OvOutline& outline, const OvGeodesicLine& line, const OvBufferStyle& style);

  void circle(int32_t point) override;
  void begin(int32_t from, int32_t to) override;
  void begin_cap(bool labelled) override;
  void join(const OvBufferJoin& join) override;
  void end() override;
  void close_along_line() override;

  bool crossed_edge() const { return crossed_edge_; }

 private:
  using Offset = OvBufferOffset;

  OvCoord off_the_rim(const OvCoord& at) const;
  void emit(const OvCoord& at, int32_t from);
  void step_to(const OvCoord& at, int32_t from);
  void draw_to(const OvCoord& at, int32_t from);
  void emit_held();

  OvCoord beside(const OvCoord& centre, double azimuth) const;
  void find_offsets(int32_t from, int32_t to);
  void divide(const OvGeodesic& piece, const Offset& offset);
  void take_up_offsets();

  double arc_step(const OvCoord& centre, double from, double sweep);
  void arc(int32_t centre, double from, double sweep);
  bool trim(Offset& next);
  double left_turn(int32_t at, int32_t step) const;
  bool covers_wedge(const OvBufferJoin& join, int32_t towards) const;
  void inner_join(const OvBufferJoin& join);
  void flat_end(const OvBufferJoin& join);

  OvOutline& outline_;
  const OvGeodesicLine& line_;
  const OvGlobe& globe_;
  const OvBufferStyle& style_;
  KN_BufferCounts& counts_;
  OvGeodesicCutter cutter_;
  const double pole_;  // the latitude of detours
  const double rim_;   // of the span, in which no vertex is left
  const bool far_;
  const double way_back_;  // the distance on the right

  double distance_;  // on the side that it is on
  Offset held_{};
  std::vector<Offset> offsets_;  // of the segment that comes next
  OvCoord first_{}, last_{};     // of the outline
  bool on_line_ = false, crossed_edge_ = false;
};
