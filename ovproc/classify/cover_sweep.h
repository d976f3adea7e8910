#pragma once

// The sweep that knows which areas cover the place to the right of each segment that it crosses.
// They are those of the left neighbour's place, but for what the segment's own lists say: the areas
// that end there and those that begin.

#include <utility>
#include <vector>

#include "ovproc/base/cover.h"
#include "ovproc/classify/sweep.h"

// A place holds its `areas`, and what else its user wants to know there.
template <class Place>
class OvCoverSweep {
 public:
  // `bare` is a place without areas, as outside of all data.
  OvCoverSweep(OvWorkArea& work, Place bare)
      : work_(work), sweep_(work), places_{std::move(bare)} {}

  // Takes every segment that is no line's. `begin(half, left, right)` gets the places beside it,
  // the right one with its areas and all else as on the left. A segment that only continues another
  // has the same places: it goes to `follow(half, ended)` with the end of the other.
  template <class Begin, class Follow>
  void run(Begin begin, Follow follow);

  // The steps of such a walk. Places stay where they are until another segment enters.
  struct Entry {
    const OvSweepNode &node, &neighbour;
    const Place& left;
    Place& right;
  };
  Entry enter(OvHalfSegment& half);
  void leave(OvHalfSegment& half);

  // The places beside a segment in the sweep.
  struct Sides {
    const Place &left, &right;
  };
  Sides sides_of(const OvHalfSegment& half) const {
    const OvSweepNode* node = half.segment()->sweep;
    return {places_[ov_sweep_left(node)->place], places_[node->place]};
  }

  // Takes in what continues the segment that has just left, and has the same place on its right.
  Place& go_on(OvHalfSegment& half);

 private:
  int32_t unused_place();
  void cross(const OvClassRecord& classes, OvCover& areas);

  OvWorkArea& work_;
  OvSweep sweep_;
  std::vector<Place> places_;    // right of the segments in the sweep; first that of the frame
  std::vector<int32_t> unused_;  // of these
  int32_t ended_ = 0;            // that of the segment that left last, until another takes it
  std::vector<OvCoverChange> changes_;  // from the left place to the one at hand
};

template <class Place>
template <class Begin, class Follow>
void OvCoverSweep<Place>::run(Begin begin, Follow follow) {
  const OvHalfSegment* ended = nullptr;  // by the half before this one
  for (OvHalfSegment* half = ov_yskip_first_inside(work_); !half->end_mark;
       half = ov_yskip_next(work_, half)) {
    KN_RecordPool_Count(work_.pools);
    if (OvSweep::holds(*half)) {
      leave(*half);
      ended = half;
      continue;
    }
    if (half->has_serial()) continue;  // it belongs to a line
    if (ov_continues(*half, ended)) {
      go_on(*half);
      follow(*half, *ended);
    } else {
      const Entry entry = enter(*half);
      begin(*half, entry.left, entry.right);
    }
    ended = nullptr;
  }
}

template <class Place>
auto OvCoverSweep<Place>::enter(OvHalfSegment& half) -> Entry {
  const OvSweepNode& node = sweep_.enter(half);
  const OvSweepNode& neighbour = *ov_sweep_left(&node);
  const int32_t number = half.segment()->sweep->place = unused_place();
  const Place& left = places_[neighbour.place];
  Place& right = places_[number];
  right = left;
  cross(*half.segment()->classes, right.areas);
  return {node, neighbour, left, right};
}

template <class Place>
void OvCoverSweep<Place>::leave(OvHalfSegment& half) {
  if (ended_) unused_.push_back(ended_);
  ended_ = half.segment()->sweep->place;
  sweep_.leave(half);
}

template <class Place>
Place& OvCoverSweep<Place>::go_on(OvHalfSegment& half) {
  sweep_.enter(half);
  return places_[half.segment()->sweep->place = std::exchange(ended_, 0)];
}

template <class Place>
int32_t OvCoverSweep<Place>::unused_place() {
  if (ended_) return std::exchange(ended_, 0);
  if (unused_.empty()) {
    places_.push_back(places_.front());
    return static_cast<int32_t>(places_.size()) - 1;
  }
  const int32_t place = unused_.back();
  unused_.pop_back();
  return place;
}

// Leads from the areas left of a segment to those on its right.
template <class Place>
void OvCoverSweep<Place>::cross(const OvClassRecord& classes, OvCover& areas) {
  const OvClassEntry *ending = classes.left.first, *beginning = classes.right.first;
  changes_.clear();
  while (ending || beginning) {
    const bool ends = ending && (!beginning || ending->key < beginning->key);
    const OvClassEntry*& area = ends ? ending : beginning;
    changes_.push_back({area->key, ends ? -ov_entry_count(*area) : ov_entry_count(*area)});
    area = area->next;
  }
  if (!changes_.empty()) areas.add(changes_);
}
