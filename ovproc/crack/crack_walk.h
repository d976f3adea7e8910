#pragma once

// Where a crack sweep stands in a store that it changes. A cut may put new pieces behind the sweep,
// which then goes back for them. All else there has been tested, and in long, flat data that is
// much: so the walk returns in leaps, from one end of an untested piece to the next.

#include <set>
#include <utility>

#include "ovproc/base/store_index.h"
#include "ovproc/base/work_area.h"

class OvCrackWalk {
 public:
  explicit OvCrackWalk(OvWorkArea& work) : work_(work) {}

  void start();  // at the bottom of the store
  OvHalfSegment* position() const { return position_; }
  void advance();

  // Before a segment is taken out of the store: goes back by one half, and off that segment.
  void make_way(const OvHalfSegment* first);

  // Goes back so far that it will meet a new piece: at its first half, or at its second, which is
  // then marked as changed.
  void expect(OvHalfSegment* first);

  // The segment has its turn, and need not be met again.
  void tick_off(const OvHalfSegment& first);

 private:
  using Stop = std::pair<OvStoreKey, uint32_t>;  // an end, and its segment's sequence number
  static Stop stop_at(const OvHalfSegment& half);

  OvWorkArea& work_;
  OvHalfSegment* position_ = nullptr;
  OvStoreKey reached_ = 0;   // the farthest point from which it has gone back
  std::set<Stop> stops_;     // the ends of untested pieces up to that point
  uint32_t last_uncut_ = 0;  // later sequence numbers are those of pieces
};
