#pragma once

// The sweep of a classification. It starts between the sides of the frame, so that every segment
// has a left neighbour, whose right side faces the segment's left side across one piece of the
// plane.

#include <utility>

#include "ovproc/base/sweep_list.h"

class OvSweep {
 public:
  explicit OvSweep(OvWorkArea& work);
  ~OvSweep() { ov_sweep_free_list(work_, list_); }
  OvSweep(const OvSweep&) = delete;
  OvSweep& operator=(const OvSweep&) = delete;

  // A segment is in the sweep from the half that the walk meets first to the other one.
  static bool holds(const OvHalfSegment& half) { return half.segment()->sweep; }

  // Takes in the segment of a half; the left neighbour of its node is a segment too.
  const OvSweepNode& enter(OvHalfSegment& half);
  void leave(OvHalfSegment& half);

 private:
  void remove(OvSweepNode* node) {
    if (node == entered_) entered_ = nullptr;
    ov_sweep_remove(work_, node);
  }

  OvWorkArea& work_;
  OvSweepNode* list_;
  OvSweepNode* ended_ = nullptr;    // left last; mostly the next to enter takes its place
  OvSweepNode* entered_ = nullptr;  // last; others at the same point enter beside it
};

inline OvSweep::OvSweep(OvWorkArea& work) : work_(work) {
  OvHalfSegment* left = ov_yskip_first(work);
  list_ = ov_sweep_new_list(work);
  ov_sweep_insert(work, list_, left);
  ov_sweep_insert(work, list_, ov_yskip_next(work, left));
}

inline const OvSweepNode& OvSweep::enter(OvHalfSegment& half) {
  OvSweepNode* node = std::exchange(ended_, nullptr);
  if (node && !(node->to == half.at() && ov_sweep_try_replace(node, &half))) {
    remove(node);
    node = nullptr;
  }
  if (!node) node = ov_sweep_insert(work_, list_, &half, entered_);
  entered_ = node;
  half.segment()->sweep = node;
  return *node;
}

inline void OvSweep::leave(OvHalfSegment& half) {
  if (ended_) remove(ended_);
  ended_ = std::exchange(half.segment()->sweep, nullptr);
}

// Whether nothing but these two segments meets where the one before has ended, and the same lines
// run along both. It is null where the walk has met no end since.
inline bool ov_continues(const OvHalfSegment& half, const OvHalfSegment* ended) {
  return ended && ended->vertex == half.vertex && half.vertex->uses == 2 &&
         ov_classlist_equal(ended->segment()->classes->self, half.segment()->classes->self);
}
