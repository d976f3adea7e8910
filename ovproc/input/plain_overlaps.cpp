#include "ovproc/input/plain_overlaps.h"

#include <algorithm>
#include <tuple>

OvPlainOverlaps::OvPlainOverlaps(OvWorkArea& work, int32_t layers_named)
    : work_(work),
      margin_(ov_input_skip_distance(work)),
      layers_named_(static_cast<std::size_t>(layers_named)),
      index_(work.pools, margin_) {}

void OvPlainOverlaps::show(const OvFeatureRecord& record) {
  is_readable_ &= ov_input_has_valid_points(record);
  if (!is_readable_) return;

  const std::vector<OvPoint>& ring = record.points;
  const OvClassKey area = ov_input_feature_key(record);
  const bool is_next_part = !rings_.empty() && rings_.back().area == area;
  if (is_next_part) rings_.back().is_firm = false;
  const bool is_bare =
      record.attr_items == 0 && record.part_entries == 0 && ring.front() == ring.back();
  index_.add(ring);
  rings_.push_back({.place = OvRecordPlace(record),
                    .area = area,
                    .is_bare = is_bare,
                    .is_firm = is_bare && !is_next_part && ov_twice_ground(ring) > 0});
}

bool OvPlainOverlaps::pays() {
  if (gave_up() || rings_.empty()) return false;
  index_.sort();
  part_layers();
  int64_t firm[2] = {}, all[2] = {};
  for (const Ring& ring : rings_) {
    ++all[ring.layer()];
    firm[ring.layer()] += ring.is_firm;
  }
  return !gave_up() && (2 * firm[0] > all[0] || 2 * firm[1] > all[1]);
}

void OvPlainOverlaps::judge() {
  cross_layers();
  if (gave_up()) return;
  count_areas_around();
  copy_inner_rings();
  // The run sees both areas of the others.
  std::erase_if(polygons_, [this](const Polygon& polygon) {
    return !rings_[polygon.rings[0]].is_skipped && !rings_[polygon.rings[1]].is_skipped;
  });
  std::ranges::sort(polygons_, ov_point_before,
                    [](const Polygon& polygon) { return polygon.outline.front(); });
  index_.clear();
  covers_ = {};
}

bool OvPlainOverlaps::skips(const OvFeatureRecord& record) {
  const Ring* ring = ov_input_find_note(rings_, record);
  return ring && ring->is_skipped;
}

// ---- Which outlines stand in each other's way

// Where areas of one layer meet, the run finds pieces that lie in both.
void OvPlainOverlaps::part_layers() {
  index_.each_two_near([this](int32_t a, int32_t b) {
    Ring &one = rings_[a], &other = rings_[b];
    if (one.layer() == other.layer() && (one.is_firm || other.is_firm) && !index_.stand_apart(a, b))
      one.is_firm = other.is_firm = false;
  });
}

void OvPlainOverlaps::cross_layers() {
  for (int32_t k = 0; k < std::ssize(rings_) && !gave_up(); ++k)
    if (rings_[k].is_firm) rings_[k].is_firm = !index_.comes_near_itself(k);
  index_.each_two_near([this](int32_t a, int32_t b) {
    if (rings_[a].layer() > rings_[b].layer()) std::swap(a, b);
    if (rings_[a].layer() < rings_[b].layer() && !meet_plainly(a, b))
      rings_[a].is_skipped = rings_[b].is_skipped = false;
  });
  for (Ring& ring : rings_) ring.is_skipped &= ring.is_firm;
}

// Whether the coordinates tell what two rings have in common. What the run has to say of them it
// can only say when it has both.
bool OvPlainOverlaps::meet_plainly(int32_t a, int32_t b) {
  const Ring &one = rings_[a], &other = rings_[b];
  if (!one.is_bare || !other.is_bare) return false;
  if (one.is_firm && other.is_firm) {
    if (!cross(a, b)) return false;
    if (!crossings_.empty()) {
      cut_out(a, b);
      return true;
    }
  } else if (!index_.keep_apart(a, b)) {
    return false;
  }
  return lie_in_each_other(a, b);
}

// The outer ring may be a part of an area, or stand beside others.
bool OvPlainOverlaps::lie_in_each_other(int32_t a, int32_t b) {
  for (const auto& [inner, outer] : {std::pair(a, b), std::pair(b, a)}) {
    const int32_t turns = index_.turns_around(outer, index_.vertices(inner).front());
    if (turns != 0 && !rings_[inner].is_firm) return false;
    if (turns != 0) covers_.push_back({inner, outer, turns});
  }
  return true;
}

bool OvPlainOverlaps::cross(int32_t a, int32_t b) {
  crossings_.clear();
  const auto note = [this](int32_t i, const OvWay& way, int32_t k, const OvWay& other) {
    if (!ov_meet_plainly(way, other, margin_)) return false;
    if (!ov_cross(way, other)) return true;
    const double along = ov_share_before_crossing(way, other);
    crossings_.push_back({.way = {i, k},
                          .along = {along, ov_share_before_crossing(other, way)},
                          .at = ov_point_along(way, along),
                          .goes_in = ov_orientation(way.to, other.from, other.to) < 0});
    index_.looks.allow(1);  // a run takes longer for each crossing
    return true;
  };
  return index_.each_near_pair(a, b, note) && take_turns(1) && take_turns(0);
}

// Brings the crossings into their order on a ring. Answers whether that ring goes in and out by
// turns, and far enough for the vertices there to keep apart.
bool OvPlainOverlaps::take_turns(int32_t side) {
  std::ranges::sort(crossings_, {}, [side](const Crossing& at) {
    return std::tuple(at.way[side], at.along[side]);
  });
  const Crossing* last = crossings_.empty() ? nullptr : &crossings_.back();
  for (Crossing& at : crossings_) {
    if (at.goes_in == last->goes_in || ov_lies_near(at.at, last->at, last->at, margin_))
      return false;
    at.place[side] = &at - crossings_.data();
    last = &at;
  }
  return true;
}

// ---- What they have in common

// The run must look at a ring that lies in several areas. It knows these, for they overlap.
void OvPlainOverlaps::count_areas_around() {
  const auto area_around = [this](const Cover& cover) { return rings_[cover.outer].area; };
  std::ranges::sort(covers_, {}, [&](const Cover& cover) {
    return std::tuple(cover.inner, area_around(cover), cover.outer);
  });
  std::vector<Cover> lone;
  const auto end = covers_.end();
  for (auto next = covers_.begin(); next != end;) {
    Cover found{next->inner, next->outer, 0};
    while (next != end && next->inner == found.inner) {
      int32_t turns = 0;
      const Cover first = *next;
      for (; next != end && next->inner == found.inner && area_around(*next) == area_around(first);
           ++next)
        turns += next->turns;
      if (turns == 0) continue;  // it lies in a hole
      found.turns += turns == 1 && found.turns == 0 ? 1 : 2;
      found.outer = first.outer;
    }
    if (found.turns > 1) rings_[found.inner].is_skipped = false;
    if (found.turns == 1) lone.push_back(found);
  }
  covers_.swap(lone);
}

// A ring that lies in one area of the other layer is what they have in common.
void OvPlainOverlaps::copy_inner_rings() {
  for (const Cover& cover : covers_) {
    const std::span<const OvPoint> ring = index_.vertices(cover.inner);
    outline_.assign(ring.begin() + 1, ring.end());
    add_polygon(cover.inner, cover.outer);
  }
}

// Along the first ring as far as it lies in the second area, then along the second ring, which goes
// into the first area where the other one leaves it.
void OvPlainOverlaps::cut_out(int32_t a, int32_t b) {
  const std::size_t count = crossings_.size();
  on_second_.resize(count);
  for (const Crossing& at : crossings_) on_second_[at.place[1]] = at.place[0];
  for (const Crossing& start : crossings_) {
    if (!start.goes_in) continue;
    Crossing* in = &crossings_[start.place[0]];
    do {
      in->goes_in = false;  // each is passed once
      const Crossing& out = crossings_[(in->place[0] + 1) % count];
      follow(a, 0, *in, out);
      in = &crossings_[on_second_[(out.place[1] + 1) % count]];
      follow(b, 1, out, *in);
    } while (in != &start);
    add_polygon(a, b);
  }
}

// Adds a crossing and the vertices of a ring between it and another one.
void OvPlainOverlaps::follow(int32_t ring_number, int32_t side, const Crossing& from,
                             const Crossing& to) {
  const std::span<const OvPoint> ring = index_.vertices(ring_number);
  outline_.push_back(from.at);
  int32_t way = from.way[side];
  if (way == to.way[side] && from.along[side] < to.along[side]) return;
  do {
    outline_.push_back(ring[way]);
    way = way + 1 < std::ssize(ring) ? way + 1 : 1;
  } while (way != to.way[side]);
}

void OvPlainOverlaps::add_polygon(int32_t a, int32_t b) {
  KN_RecordPool_Count(work_.pools);
  std::ranges::rotate(outline_, std::ranges::max_element(outline_, ov_point_before));
  outline_.push_back(outline_.front());
  const auto [low, high] = std::minmax(rings_[a].area, rings_[b].area);
  polygons_.push_back({outlines_.keep<OvPoint>(outline_), {low, high}, {a, b}});
  outline_.clear();
}
