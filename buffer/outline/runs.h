#pragma once

// The runs that draw outlines. They read the one table of a request's first layer, from the channel
// cache in which its image has it, and write line records with their references into the current
// cache, which may be another. Nothing is cracked or clustered.
//
// While the request's context has a globe they draw on that, without values and labels. They then
// pass over repeated vertices, and may also answer one of the OV_GEODESIC statuses (cutter.h,
// geodesic.h).

#include "buffer/outline/walk.h"
#include "buffer/parameters.h"
#include "request/overlay_request.h"

// Vertices of one record of the table.
struct OvBufferStretch {
  int32_t record;
  int32_t first;  // from 1
  int32_t count;

  // Of a line only that one of so many pieces. They are about equal, neighbours share a third of
  // their points, and inner ends are flat.
  int32_t piece = 0, pieces = 1;
};

// Every record as a line on the grid, without repeated vertices and without values.
KN_Status Ovproc_Copy_Lines(const OverlayControlData& request);

// An outline of every record, with its loops and without values. OV_BUFFER_DISTANCE unless the
// distance is above 0, OV_BUFFER_SEGMENT for a repeated vertex.
KN_Status Ovproc_Buffer_Raw(const OverlayControlData& request, double distance, OvBufferSide side,
                            OvBufferEnd end, double chord_height);

// A circle around every point; none for a distance that is not above 0. OV_BUFFER_HEIGHTS for a
// record with several Z at one place.
KN_Status Ovproc_Buffer_Points(const OverlayControlData& request, const KN_BufferValues& values);

// The full outline of a stretch of a ring at the distance, whatever its sign; none for 0. A long
// one is delooped unless the request says SkipDelooping. In the last zone its arcs get labels.
// OV_NO_SUCH_RECORD for none, OV_BUFFER_HEIGHTS as above. `vertices`, if given, takes those of the
// stretch. On a globe the outline may fall short of the distance on the side that is not `needed`.
KN_Status Ovproc_Buffer_Areas(const OverlayControlData& request, const KN_BufferValues& values,
                              const OvBufferStretch& stretch, bool last_zone,
                              OvBufferSide needed = OvBufferSide::full,
                              std::vector<OvCoord>* vertices = nullptr);

// What a run has decided for a line.
struct OvBufferLineResult {
  OvBufferCaps caps;
  double distance = 0;
  bool crossed_edge = false;  // of the span
};

// The outline of a stretch of a line, delooped unless the request says SkipDelooping. The two
// values that the image keeps for the feature replace distance and chord height. There is none for
// a distance that is not above 0. The result is stored on success.
KN_Status Ovproc_Buffer_Lines(const OverlayControlData& request, const KN_BufferValues& values,
                              OvBufferSide side, OvBufferEnd end, const OvBufferStretch& stretch,
                              OvBufferLineResult& result);

constexpr OvBufferSide ov_buffer_side(KN_OPTION side) {
  return side == KN_OPTION_SIDE_LEFT    ? OvBufferSide::left
         : side == KN_OPTION_SIDE_RIGHT ? OvBufferSide::right
                                        : OvBufferSide::full;
}

constexpr OvBufferEnd ov_buffer_end(KN_OPTION end) {
  return end == KN_OPTION_END_FLAT ? OvBufferEnd::flat : OvBufferEnd::round;
}
