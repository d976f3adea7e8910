#include "ovproc/input/plain_overlaps.h"

#include <algorithm>
#include <numeric>
#include <tuple>

#include "ovproc/base/coords.h"

namespace {

// Twice the ground within a ring that runs clockwise.
double ground_of(std::span<const OvPoint> ring) {
  double ground = 0;
  const OvPoint& start = ring.front();
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const auto [a, b] = ov_way(ring, i);
    ground += static_cast<double>(b.x - start.x) * static_cast<double>(a.y - start.y) -
              static_cast<double>(a.x - start.x) * static_cast<double>(b.y - start.y);
  }
  return ground;
}

}  // namespace

OvPlainOverlaps::OvPlainOverlaps(OvWorkArea& work, int32_t layers_named)
    : work_(work),
      margin_(4 * ov_input_clear_distance(work)),
      layers_named_(static_cast<std::size_t>(layers_named)),
      index_(work.pools, margin_) {}

void OvPlainOverlaps::show(const OvFeatureRecord& record) {
  const std::vector<OvPoint>& ring = record.points;
  is_readable_ &= !ring.empty() && std::ranges::all_of(ring, [&](const OvPoint& at) {
    return ov_coord_in_range(record.work.frame, at);
  });
  if (!is_readable_) return;

  const OvClassKey area = ov_input_feature_key(record);
  const bool is_next_part = !rings_.empty() && rings_.back().area == area;
  if (is_next_part) rings_.back().is_firm = false;
  const bool is_bare =
      record.attr_items == 0 && record.part_entries == 0 && ring.front() == ring.back();
  index_.add(ring);
  rings_.push_back({.area = area,
                    .is_bare = is_bare,
                    .is_firm = is_bare && !is_next_part && ground_of(ring) > 0});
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
  for (const Cover& cover : covers_) copy_inner(cover);
  for (const Pair& pair : pairs_) cut_out(pair);
  std::ranges::sort(polygons_, ov_point_before, &Polygon::top);
  index_.clear();
  crossings_ = {};
  pairs_ = {};
  covers_ = {};
}

bool OvPlainOverlaps::next_is_spared() {
  return rings_[next_++].is_spared;
}

// --- Which outlines stand in each other's way

// Where areas of one layer meet, the run finds pieces that lie in both.
void OvPlainOverlaps::part_layers() {
  for (const int32_t k : index_.rings()) {
    if (gave_up()) return;
    index_.each_near(k, [&](int32_t other) {
      Ring &a = rings_[k], &b = rings_[other];
      if (other < k && a.layer() == b.layer() && (a.is_firm || b.is_firm) &&
          !index_.stand_apart(k, other))
        a.is_firm = b.is_firm = false;
    });
  }
}

void OvPlainOverlaps::cross_layers() {
  for (const int32_t k : index_.rings())
    if (rings_[k].is_firm && !gave_up()) rings_[k].is_firm = !index_.comes_near_itself(k);
  for (const int32_t k : index_.rings()) {
    if (gave_up()) return;
    if (rings_[k].layer() == 0) continue;
    index_.each_near(k, [&](int32_t other) {
      if (rings_[other].layer() == 0 && !meet_plainly(other, k))
        rings_[k].is_spared = rings_[other].is_spared = false;
    });
  }
  for (Ring& ring : rings_) ring.is_spared &= ring.is_firm;
}

// Whether the coordinates tell what two rings have in common. What the run has to say of them it
// can only say when it has both.
bool OvPlainOverlaps::meet_plainly(int32_t a, int32_t b) {
  const Ring &one = rings_[a], &other = rings_[b];
  if (!one.is_bare || !other.is_bare) return false;
  if (one.is_firm && other.is_firm) {
    const std::size_t first = crossings_.size();
    if (!cross(a, b)) {
      crossings_.resize(first);
      return false;
    }
    if (crossings_.size() > first) {
      pairs_.push_back({{a, b}, first, crossings_.size()});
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
  const std::size_t first = crossings_.size();
  const auto note = [&](int32_t i, const OvWay& way, int32_t k, const OvWay& other) {
    if (!ov_meet_plainly(way, other, margin_)) return false;
    if (!ov_cross(way, other)) return true;
    const double along = ov_share_before_crossing(way, other);
    crossings_.push_back({{i, k},
                          {along, ov_share_before_crossing(other, way)},
                          ov_point_along(way, along),
                          ov_orientation(way.to, other.from, other.to) < 0});
    return true;
  };
  return index_.each_near_pair(a, b, note) && take_turns(first, 1) && take_turns(first, 0);
}

// Brings the crossings of a pair into their order on a ring. Answers whether that ring goes in and
// out by turns, and far enough for the vertices there to keep apart.
bool OvPlainOverlaps::take_turns(std::size_t first, int32_t side) {
  const std::span<Crossing> all(crossings_.begin() + static_cast<std::ptrdiff_t>(first),
                                crossings_.end());
  std::ranges::sort(
      all, {}, [side](const Crossing& at) { return std::tuple(at.way[side], at.along[side]); });
  const Crossing* last = all.empty() ? nullptr : &all.back();
  for (const Crossing& at : all) {
    if (at.goes_in == last->goes_in || ov_lies_near(at.at, last->at, last->at, margin_))
      return false;
    last = &at;
  }
  return true;
}

// --- What they have in common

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
    if (found.turns > 1) rings_[found.inner].is_spared = false;
    if (found.turns == 1) lone.push_back(found);
  }
  covers_.swap(lone);
}

bool OvPlainOverlaps::are_spared(int32_t a, int32_t b) const {
  return rings_[a].is_spared || rings_[b].is_spared;
}

// A ring that lies in one area of the other layer is what they have in common.
void OvPlainOverlaps::copy_inner(const Cover& cover) {
  if (!are_spared(cover.inner, cover.outer)) return;
  const std::span<const OvPoint> ring = index_.vertices(cover.inner);
  const std::size_t first = outlines_.size();
  outlines_.insert(outlines_.end(), ring.begin() + 1, ring.end());
  finish_polygon(cover.inner, cover.outer, first);
}

void OvPlainOverlaps::cut_out(const Pair& pair) {
  if (!are_spared(pair.rings[0], pair.rings[1])) return;
  const std::span<const Crossing> all(&crossings_[pair.first], pair.last - pair.first);
  order_.resize(all.size());
  std::iota(order_.begin(), order_.end(), std::size_t{0});
  std::ranges::sort(order_, {},
                    [&](std::size_t k) { return std::tuple(all[k].way[1], all[k].along[1]); });
  place_.resize(all.size());
  for (std::size_t i = 0; i < order_.size(); ++i) place_[order_[i]] = i;

  // Along the first ring as far as it lies in the second area, then along the second ring, which
  // goes into the first area where the other one leaves it.
  passed_.assign(all.size(), false);
  for (std::size_t start = 0; start < all.size(); ++start) {
    if (passed_[start] || !all[start].goes_in) continue;
    const std::size_t first = outlines_.size();
    std::size_t in = start;
    do {
      passed_[in] = true;
      const std::size_t out = (in + 1) % all.size();
      const std::size_t next = order_[(place_[out] + 1) % all.size()];
      follow(pair, 0, all[in], all[out]);
      follow(pair, 1, all[out], all[next]);
      in = next;
    } while (in != start);
    finish_polygon(pair.rings[0], pair.rings[1], first);
  }
}

// Adds a crossing and the vertices of a ring between it and another one.
void OvPlainOverlaps::follow(const Pair& pair, int32_t side, const Crossing& from,
                             const Crossing& to) {
  const std::span<const OvPoint> ring = index_.vertices(pair.rings[side]);
  outlines_.push_back(from.at);
  int32_t way = from.way[side];
  if (way == to.way[side] && from.along[side] < to.along[side]) return;
  do {
    outlines_.push_back(ring[way]);
    way = way + 1 < std::ssize(ring) ? way + 1 : 1;
  } while (way != to.way[side]);
}

void OvPlainOverlaps::finish_polygon(int32_t a, int32_t b, std::size_t first) {
  KN_RecordPool_Count(work_.pools);
  const auto begin = outlines_.begin() + static_cast<std::ptrdiff_t>(first);
  std::rotate(begin, std::max_element(begin, outlines_.end(), ov_point_before), outlines_.end());
  const OvPoint top = outlines_[first];
  outlines_.push_back(top);
  const auto [low, high] = std::minmax(rings_[a].area, rings_[b].area);
  polygons_.push_back({top, first, outlines_.size(), {low, high}});
}
