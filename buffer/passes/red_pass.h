#pragma once

// The red pass grows areas. An area and the outlines of its rings together cover its buffer, so a
// dissolve of all of them gives it. For planar output that is left to the end of the zone, where
// neighbours share their runs; until then outlines and areas only pile up. Other buffers are
// finished one by one.
//
// Tracks share the dissolves of what has piled up. For other buffers each of them outlines and
// dissolves a stretch of a ring at a time. Geodesic outlines have many more vertices, and always go
// that way, if only on one track.

#include "buffer/passes/outline_pile.h"

// What the red pass carries from area to area of a zone.
class KN_AreaRedPass {
 public:
  KN_AreaRedPass(KN_BufferOperation& op, KN_BufferPass& pass, KN_WorkImages& images)
      : op_(op), pass_(pass), images_(images) {}

  // `given` are the operation's values with their chord height adjusted. Marks the holes of the
  // area that close, unless `no_clean`. Buffers that are not planar are with the operation when
  // this returns.
  void buffer(KN_Feature& area, const KN_BufferValues& given, bool no_clean);

  // Dissolves what has piled up. Throws KN_STATUS_EMPTY_BUFFER when nothing is left of buffers
  // that are to be one feature.
  void finish();

  int32_t raw_dissolves = 0, group_dissolves = 0;

 private:
  struct Area {
    KN_Feature feature;
    KN_AreaOutlining how;
    KN_BufferValues scrub;
    KN_KeptShapes bands{};  // for the group, if the buffer is finished by itself
  };

  // What the outlines of an area may leave out.
  struct Shortcuts {
    bool closes_holes;                              // that the distance fills
    bool shrinks_holes;                             // by themselves (shrunk_holes.h)
    bool outer_side_of_one, outer_side_of_several;  // stretches: their inner side
  };
  Shortcuts shortcuts_for(const KN_Feature& area, bool no_clean) const;

  void draw_in_sequence(Area& area, const KN_StretchTable& stretches);
  void draw_on_tracks(Area& area, const KN_StretchTable& stretches);
  void add_piece(const KN_Feature& polygon);
  void empty_pile();
  void dissolve_outlines(Area& area, bool completes);
  void dissolve_group(Area& area);
  void keep(KN_OverlayRequest& run, const Area& area, bool scrubs);

  KN_BufferOperation& op_;
  KN_BufferPass& pass_;
  KN_WorkImages& images_;
  KN_OutlinePile pile_;
  const bool on_tracks_ = op_.globe || (op_.tracks > 0 && !op_.options.planar());
};
