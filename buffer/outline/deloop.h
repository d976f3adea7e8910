#pragma once

// On the inner side of sharp turns an outline crosses itself in many small loops. The dissolve
// would cope with them, at several times the cost; here those are cut off that plainly add nothing.

#include <optional>

#include "buffer/outline/walk.h"

struct OvGeodesicLine;
struct OvGlobe;

// Where the segment from a to b crosses that from c to d, on the grid.
std::optional<OvPoint> ov_buffer_segments_relate(const OvPoint& a, const OvPoint& b,
                                                 const OvPoint& c, const OvPoint& d);

// What the search has to know about the buffered line.
class OvLoopMeasure {
 public:
  virtual ~OvLoopMeasure() = default;

  // Whether a piece that made a loop with that crossing would cover the loop's inside without it.
  // As a rule, where it runs one way.
  virtual bool covers_loop(std::span<const OvCoord> piece, const OvPoint& crossing) const;

  // Whether such a piece may be a bay, which can leave room in its middle.
  virtual bool closes_bays() const { return false; }

  // Both ask about the buffer of the piece of the line between two of its points.

  // Whether all of a segment lies inside it by more than the tolerance. In doubt, no.
  virtual bool inside(const OvPoint& a, const OvPoint& b, int32_t first, int32_t last) = 0;

  // Whether a point lies on its rim or beyond.
  virtual bool on_rim(const OvPoint& at, int32_t first, int32_t last) = 0;
};

// Replaces a loop of up to 80 segments by its crossing when the piece of the line that made it
// covers it twice. That is so when the loop lies on one side of a piece that runs one way, inside
// that piece's buffer, and with the crossing on its rim. Any other loop may be all that covers its
// inside, or be covered only by loops that go too. So may one near the flat end of a one-sided
// outline, behind which the piece has no buffer. Counts in the run's buffer counts. The globe is
// null in the plane. Gives up once it has found so many loops.
void ov_buffer_deloop(OvOutline& outline, const OvBufferLine& line, const OvBufferStyle& style,
                      const OvGlobe* globe, OvLoopMeasure& measure, int64_t most_loops = INT64_MAX);

// The same with the measures of the plane.
void ov_buffer_deloop_line(OvOutline& outline, const OvBufferLine& line,
                           const OvBufferStyle& style);

// The same for one side of an area's ring, which must not cross itself: a closed outline that does
// not repeat its first vertex. What lies on the other side is covered, so every loop may go that
// has closed a bay. A ring that loses ground is one-sided. False when much of its outline stays
// that bounds nothing, since a dissolve of that would take long, and when no vertex lies on the
// buffer's rim, as where nothing is left.
bool ov_buffer_deloop_ring(OvOutline& outline, std::span<const OvCoord> ring,
                           const OvBufferStyle& style);

// Whether places lie no nearer to a line than that.
bool ov_buffer_keep_away(std::span<const OvCoord> places, std::span<const OvCoord> line,
                         double distance);

// Fewer places make no loops worth the search on an ellipsoid.
constexpr int32_t kFewestGeodesicDelooped = 30;

// The same with the measures of the line's globe, for an outline that has not crossed the edge of
// the span. Does nothing for so short a line, at a far distance, or for one that favours a side.
void ov_geodesic_deloop_line(OvOutline& outline, const OvGeodesicLine& line,
                             const OvBufferStyle& style);
