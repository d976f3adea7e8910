#pragma once

// The way around a line, whatever surface it lies on. A pen always draws on the left of its
// direction of travel: going forward it draws the left side of the buffer, coming back the right.
// Where the line turns to the right it adds an arc, and the turns at both ends are the caps.
//
// An inner join whose offsets do not cross goes straight from one to the next, and a ring is drawn
// as an open line with two caps. What that encloses twice or backwards lies inside the buffer, so
// the dissolve's count of windings makes both right: it is the number of stretches of the line
// within reach of a place. A straight step leaves out the wedge between itself and the line's
// vertex, though, which only the whole of a round outline makes up for, or the way around all of an
// area. So a one-sided outline goes by way of the vertex, and so does that of a hole. One with flat
// ends does so at corners alone, since many such detours would all cross each other; at other joins
// it follows the arc back, and of its caps it keeps what is not an end's own land (line_end.h).

#include <optional>

#include "buffer/outline/outline.h"

enum class OvBufferSide : int32_t { full = 1, left = 2, right = 3 };
enum class OvBufferEnd : int32_t { round = 1, flat = 2 };

struct OvBufferCaps {
  bool start = false, end = false;
};

struct OvBufferStyle {
  double distance;  // above 0
  double chord_height;
  OvBufferSide side = OvBufferSide::full;
  OvBufferCaps caps = {true, true};
  bool labels_joins = false;  // of a full outline; those of a one-sided one always get labels
  bool favours_left = false;  // a full outline need not reach as far on the right (geodesic.h)
  double tolerance = -1;      // of the dissolve that follows, if there is one
  double slack = 0;  // a one-sided one may pass over points so near to the way between two others

  bool full() const { return side == OvBufferSide::full; }
  bool round() const { return caps.start && caps.end; }
  bool flat() const { return !caps.start && !caps.end; }

  // Whether an inner join that turns by so many degrees goes by way of its vertex.
  bool makes_detour(double turn) const { return !full() || (!round() && turn > kCorner); }

  static constexpr double kCorner = 45;  // smaller turns belong to a curve
};

// A line gets caps if its ends are round or it is closed. With a table of line ends in the request,
// a full outline also gets one where other lines end or where the table knows no end at all, and a
// one-sided outline gets none in the latter case. The table is the track's, if there is one.
OvBufferCaps ov_buffer_end_caps(const OvOutline& outline, const OvBufferLine& line,
                                OvBufferSide side, OvBufferEnd end);

// Whether the arc at a vertex needs a label of its own: unless both its segments have sources.
bool ov_buffer_join_needs_id(const OvBufferLine& line, int32_t vertex);

// A turn from the segment that runs from `before` to `at` into that from `at` to `after`.
struct OvBufferJoin {
  int32_t before, at, after;  // points of the line
  bool first = false;         // it is the start's cap,
  bool last = false;          // or the end's
  bool labelled = false;
};

// The left offset of a directed segment, or of a piece of one.
struct OvBufferOffset {
  OvCoord a, b;
  int32_t a_from, b_from;  // the points of the line nearest to its ends
};

// Where two offsets cross on the grid.
std::optional<OvCoord> ov_buffer_offsets_cross(const OvOutline& outline, const OvBufferOffset& held,
                                               const OvBufferOffset& next);

// Draws one outline of one line. It holds the offset of the segment that it is on, since only the
// next join tells where that ends.
class OvBufferPen {
 public:
  virtual ~OvBufferPen() = default;

  // Around one point of the line.
  virtual void circle(int32_t point) = 0;

  // Takes up a segment and emits nothing.
  virtual void begin(int32_t from, int32_t to) = 0;

  // Emits the vertex beside the first point, on its right, at which the start's cap begins.
  virtual void begin_cap(bool labelled) = 0;

  // Emits the offset that it holds, unless the join is the first, then the turn.
  virtual void join(const OvBufferJoin& join) = 0;

  // Emits the offset that it holds.
  virtual void end() = 0;

  // Closes a one-sided outline after its first pass, with quarter caps and the line itself.
  virtual void close_along_line() = 0;
};

// Both take a line of two points or more. The full outline starts beside the first point, on its
// right, and is closed. The first pass of a one-sided one leaves the open offset of its side.
void ov_buffer_line_full(OvBufferPen& pen, OvOutline& outline, const OvBufferLine& line,
                         const OvBufferStyle& style);
void ov_buffer_line_side_pass1(OvBufferPen& pen, const OvBufferLine& line,
                               const OvBufferStyle& style);
