#pragma once

// What the readers of class images take of lines and points while the parameters' filtering is set:
// all that comes near the window.
//
// With OV_CLIP_WITH_CUTTING they also take what comes near those ways elsewhere. A cut moves what
// is left of a way a little, and where that crosses a tile's border at a flat angle, it ends in
// another place. So neighbours must see the same cuts.

#include "ovproc/base/ring_index.h"
#include "ovproc/base/work_area.h"

// What a run reads of its layers. The engine sets it in OverlayControlData::ClipToTileLayer.
enum OvTileClip : int32_t {
  OV_CLIP_NEVER,         // all of them
  OV_CLIP_TO_TILE,       // what comes near the layer TileLayer
  OV_CLIP_WITH_CUTTING,  // also what cuts a line that leads out of it, wherever that is
};

class OvNearWays {
 public:
  explicit OvNearWays(OvWorkArea& work);

  // Whether to read it.
  bool hold(const OvWay& way);

 private:
  void look_through(OvWorkArea& work, int32_t layer);
  void add(const OvWay& way);

  const bool takes_all_;
  const OvBox window_;
  OvBox reach_;          // around the window and the ways that lead out of it
  OvRingIndex leaving_;  // these ways
};
