/*
 * Walks the halves in store order and lets the walk go back when segments are replaced by pieces.
 * Going back sets a high-water mark; below it the walk halts only at points where an awaited piece
 * ends, and jumps over the rest.
 */
#include "ovproc/crack/crack_walk.h"

#include <algorithm>

#include "ovproc/base/store_order.h"

namespace {

// In store order. Most lie at different points, which saves a look into the index.
bool lies_before(const OvHalfSegment* a, const OvHalfSegment* b) {
  return a->at() == b->at() ? ov_index_before(a, b) : ov_point_before(a->at(), b->at());
}

}  // namespace

void OvCrackWalk::start() {
  position_ = ov_yskip_first_inside(work_);
  reached_ = 0;
  stops_.clear();
  last_uncut_ = static_cast<uint32_t>(work_.store.sequence);
}

void OvCrackWalk::advance() {
  const OvHalfSegment* left = std::exchange(position_, ov_yskip_next(work_, position_));
  const OvStoreKey point = ov_store_key(position_->at());
  if (point >= reached_ || position_->at() == left->at()) return;
  // Serial 0 sorts before the stops at this point, so they count too. With the mark at 90 and the
  // walk at 40, a stop at 70 leads to 70, none to 90.
  const auto stop = stops_.lower_bound({point, 0});
  const OvStoreKey goal = stop == stops_.end() ? reached_ : stop->first;
  if (goal != point) position_ = ov_store_first_from(work_.store, goal).half();
}

void OvCrackWalk::make_way(const OvHalfSegment* first) {
  tick_off(*first);
  reached_ = std::max(reached_, ov_store_key(position_->at()));
  // Goes back at least one half, and past both of the segment's when they are neighbours.
  do {
    OvHalfSegment* previous = ov_yskip_prev(work_, position_);
    if (!previous) return;
    position_ = previous;
  } while (position_ == first || position_ == first->partner());
}

void OvCrackWalk::expect(OvHalfSegment* first) {
  OvHalfSegment* second = first->partner();
  if (lies_before(second, position_)) position_ = ov_yskip_prev(work_, second);
  // The walk has already passed the first half, so the second must bring the segment to its test.
  second->changed = position_ == first || lies_before(first, position_);
  for (const Stop& stop : {stop_at(*first), stop_at(*second)}) {
    if (stop.first <= reached_) stops_.insert(stop);
  }
}

void OvCrackWalk::tick_off(const OvHalfSegment& first) {
  first.partner()->changed = false;
  if (first.segment()->sequence <= last_uncut_) return;
  for (const Stop& stop : {stop_at(first), stop_at(*first.partner())}) {
    // The mark only rises during a sweep, so no stop set earlier is missed here.
    if (stop.first <= reached_) stops_.erase(stop);
  }
}

OvCrackWalk::Stop OvCrackWalk::stop_at(const OvHalfSegment& half) {
  return {ov_store_key(half.at()), half.segment()->sequence};
}
