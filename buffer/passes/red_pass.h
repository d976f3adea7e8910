#pragma once

// The red pass grows areas. An area and the outlines of its rings together cover its buffer, so one
// dissolve of all of them gives it, and for planar output the work of many areas can wait for one
// dissolve. In sequence the outlines of a ring are dissolved together, the area with the first; on
// tracks each stretch is dissolved by itself and the area goes straight into the group. Geodesic
// outlines have many more vertices, and always go that way, if only on one track.

#include "buffer/passes/steps.h"

// What the red pass carries from area to area of a zone.
class KN_AreaRedPass {
 public:
  KN_AreaRedPass(KN_BufferOperation& op, KN_BufferPass& pass, KN_WorkImages& images)
      : op_(op), pass_(pass), images_(images) {}

  // `given` are the operation's values with their chord height adjusted. Marks the holes of the
  // area that close, unless `no_clean`. Buffers that are not planar, and all of the last zone, are
  // with the operation when this returns.
  void buffer(KN_Feature& area, const KN_BufferValues& given, bool no_clean, bool is_last);

  // Dissolves what still waits at the end of the zone.
  void finish();

  int32_t raw_dissolves = 0, group_dissolves = 0;

 private:
  struct Area {
    const KN_Feature& feature;
    KN_AreaOutlining how;
    KN_BufferValues scrub;
    bool is_last;
  };

  void draw_in_sequence(const Area& area, const KN_StretchTable& stretches);
  void draw_on_tracks(const Area& area, const KN_StretchTable& stretches);
  void dissolve_outlines(const Area& area, bool completes);
  void dissolve_group(const Area* area);
  void keep(KN_OverlayRequest& run, const Area* area, bool scrubs);

  KN_BufferOperation& op_;
  KN_BufferPass& pass_;
  KN_WorkImages& images_;
  const bool on_tracks_ = op_.tracks > 0 || op_.globe;
};
