#pragma once

// What the readers of class images take of lines and points while the parameters' filtering is set:
// all that comes near the window.
//
// Where the window is a tile's and there are only lines, or lines and points, they also take what
// comes near those ways elsewhere. A cut moves what is left of a way a little, and where that
// crosses the border at a flat angle, it ends in another place. So neighbours must see the same
// cuts.

#include "ovproc/base/ring_index.h"
#include "ovproc/base/work_area.h"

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
