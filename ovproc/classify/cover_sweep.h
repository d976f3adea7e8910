#pragma once

// The sweep that knows which areas cover the place to the right of each segment that it crosses.
// They are those of the left neighbour's place, but for what the segment's own lists say: the areas
// that end there and those that begin.

#include <algorithm>
#include <unordered_map>
#include <utility>
#include <vector>

#include "ovproc/base/cover.h"
#include "ovproc/classify/sweep.h"

// A place holds its `areas`, and what else its user wants to know there.
template <class Place>
class OvCoverSweep {
 public:
  // `bare` is a place without areas, as outside of all data.
  OvCoverSweep(OvWorkArea& work, Place bare) : work_(work), sweep_(work), bare_(std::move(bare)) {}

  // Takes every segment that is no line's. `begin(half, left, right)` gets the places beside it,
  // the right one with its areas and all else as on the left. A segment that only continues another
  // has the same places: it goes to `follow(half, ended)` with the end of the other.
  template <class Begin, class Follow>
  void run(Begin begin, Follow follow);

 private:
  using Places = std::unordered_map<const OvSegmentRecord*, Place>;

  const Place& place_right_of(const OvHalfSegment& half) const {
    const auto place = places_.find(half.segment());
    return place == places_.end() ? bare_ : place->second;
  }
  Place& new_place(const OvSegmentRecord& segment, const Place& left);

  OvWorkArea& work_;
  OvSweep sweep_;
  const Place bare_;
  Places places_;                       // right of the segments in the sweep; none for the frame
  std::vector<OvCoverChange> changes_;  // from the left place to the one at hand
  typename Places::node_type ended_place_;  // of the last segment that ended
};

template <class Place>
template <class Begin, class Follow>
void OvCoverSweep<Place>::run(Begin begin, Follow follow) {
  const OvHalfSegment* ended = nullptr;  // by the half before this one
  for (OvHalfSegment* half = ov_yskip_first_inside(work_); !half->end_mark;
       half = ov_yskip_next(work_, half)) {
    KN_RecordPool_Count(work_.pools);
    if (OvSweep::holds(*half)) {
      sweep_.leave(*half);
      ended = half;
      ended_place_ = places_.extract(half->segment());
      continue;
    }
    if (half->has_serial()) continue;  // it belongs to a line
    const OvSweepNode& node = sweep_.enter(*half);
    if (ov_continues(*half, ended)) {
      ended_place_.key() = half->segment();
      places_.insert(std::move(ended_place_));
      follow(*half, *ended);
    } else {
      const Place& left = place_right_of(*ov_sweep_left(&node)->half);
      begin(*half, left, new_place(*half->segment(), left));
    }
    ended = nullptr;
  }
}

template <class Place>
Place& OvCoverSweep<Place>::new_place(const OvSegmentRecord& segment, const Place& left) {
  Place* place;
  if (ended_place_) {
    ended_place_.key() = &segment;
    place = &places_.insert(std::move(ended_place_)).position->second;
    *place = left;
  } else {
    place = &places_.try_emplace(&segment, left).first->second;
  }
  changes_.clear();
  const auto add = [this](const OvClassList& list, int32_t sign) {
    for (const OvClassEntry* area = list.first; area; area = area->next)
      changes_.push_back({area->key, sign * ov_entry_count(*area)});
  };
  add(segment.classes->left, -1);
  const auto middle = std::ssize(changes_);
  add(segment.classes->right, 1);
  std::ranges::inplace_merge(changes_, changes_.begin() + middle, {}, &OvCoverChange::area);
  place->areas.add(changes_);
  return *place;
}
