/*
 * Keeps rings as stretches of ways with boxes and tells from them what is near a ring and how
 * often it runs around a place. add() fills the index; the tests then visit ways, or pairs of
 * ways, until one fails. A walk that runs out of looks ends as failed too, so that comes_near()
 * then says near and keep_apart() denies that the rings are apart.
 */
#include "ovproc/base/ring_index.h"

void OvRingIndex::add(std::span<const OvPoint> ring) {
  constexpr int32_t kFewWays = 8;
  const auto box_of = [ring](int32_t first, int32_t last) {
    OvBox box = OvWay{ring[first], ring[first]}.box();
    for (int32_t i = first + 1; i <= last; ++i) box = box.united(OvWay{ring[i], ring[i]}.box());
    return box;
  };
  stretches_.clear();
  ov_add_nodes(
      stretches_, 0, static_cast<int32_t>(ring.size()) - 1, kFewWays,
      [](int32_t, int32_t, int32_t) {}, box_of);
  rings_.push_back({room_.keep(ring), room_.keep<OvNode>(stretches_)});
  // box() reads the ring just pushed, so the push has to come first.
  tree_.add(box(static_cast<int32_t>(rings_.size()) - 1));
  looks.allow(ring.size());
}

void OvRingIndex::clear() {
  rings_.clear();
  room_.clear();
  tree_.clear();
}

bool OvRingIndex::keep_apart(int32_t a, int32_t b) {
  return each_near_pair(a, b, [this](int32_t, const OvWay& way, int32_t, const OvWay& other) {
    return ov_keep_apart(way, other, margin_);
  });
}

bool OvRingIndex::stand_apart(int32_t a, int32_t b) {
  // Where no ways come near each other, a ring lies wholly inside or wholly outside the other, so
  // one vertex decides for all of it.
  return keep_apart(a, b) && turns_around(a, vertices(b).front()) == 0 &&
         turns_around(b, vertices(a).front()) == 0;
}

bool OvRingIndex::comes_near_itself(int32_t ring) {
  return !each_near_pair(ring, ring,
                         [this](int32_t, const OvWay& way, int32_t, const OvWay& other) {
                           return ov_parts_keep_apart(way, other, margin_);
                         });
}

bool OvRingIndex::comes_near_itself(int32_t ring, int32_t number) {
  const OvWay way = ov_way(vertices(ring), number);
  return !each_way_near(ring, way, [&](int32_t other_number, const OvWay& other) {
    looks.take(OvLooks::kOfTwoWays);
    // The way meets itself in this walk and would count as near.
    return number == other_number || ov_parts_keep_apart(way, other, margin_);
  });
}

bool OvRingIndex::comes_near(int32_t ring, const OvPoint& at) {
  return !each_way_in(ring, OvWay{at, at}.box().grown(margin_),
                      [&](int32_t, const OvWay& way) { return !way.comes_near(at, margin_); });
}

bool OvRingIndex::comes_near(int32_t ring, const OvBox& box) {
  return !each_way_in(ring, box.grown(margin_), [&](int32_t, const OvWay& way) {
    return !OvCorridor(way, margin_).meets(box);
  });
}

int32_t OvRingIndex::turns_around(int32_t number, const OvPoint& at) {
  const auto& [ring, stretches] = rings_[number];
  int32_t turns = 0, seen = 0;
  if (!stretches.front().box.holds(at)) return turns;
  const auto follow = [&](const OvNode& stretch) {
    seen += stretch.last - stretch.first;
    for (int32_t i = stretch.first + 1; i <= stretch.last; ++i)
      turns += ov_turns_of(at, ring[i - 1], ring[i]);
    return true;
  };
  const auto pass = [&](const OvNode& stretch) {
    ++seen;
    // A stretch wholly west counts by its ends alone, since passes up and down between them
    // cancel: at height 5, the heights 0, 10, 3, 8 give 1 - 1 + 1, the same 1 as from 0 to 8.
    if (at.x > stretch.box.xmax) turns += ov_passes(at, ring[stretch.first], ring[stretch.last]);
    return true;
  };
  ov_walk(stretches, OvWay{at, at}.box(), follow, pass);
  looks.take(seen);
  return turns;
}
