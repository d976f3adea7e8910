#include "ovproc/input/plain_overlaps.h"

#include <algorithm>
#include <numeric>
#include <tuple>
#include <utility>

#include "ovproc/base/coords.h"
#include "ovproc/input/ring_cells.h"

namespace {

// Each ring that comes by looks at all of another's segments. A run takes longer than so many looks
// for each segment that it reads, so that nothing is lost where the search gives up.
constexpr std::size_t kMostVertices = 300;
constexpr int64_t kLooksPerSegment = 25;
constexpr int64_t kLooksAtFirst = 1'000'000;

// So many rings of the first layer tell whether its areas adjoin, as parcels do.
constexpr std::size_t kSample = 1000;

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
      looks_left_(kLooksAtFirst) {}

void OvPlainOverlaps::show(const OvFeatureRecord& record) {
  const std::vector<OvPoint>& ring = record.points;
  // Whatever cannot be read ends the run when it is read again.
  gave_up_ |= ring.empty() || !std::ranges::all_of(ring, [&](const OvPoint& at) {
                return !ov_coord_check_range(record.work.frame, at);
              });
  if (gave_up_) return;

  const OvClassKey area = ov_input_feature_key(record);
  const bool is_next_part = !rings_.empty() && rings_.back().area == area;
  if (is_next_part) rings_.back().is_firm = false;
  OvBox box = OvWay{ring[0], ring[0]}.box();
  for (const OvPoint& at : ring) box = box.united(OvWay{at, at}.box());
  rings_.push_back({vertices_.size(), vertices_.size(), box.grown(margin_), area, false});
  // What is too large for the search is left to the run: too much of it, and the search does not
  // pay.
  const bool fits = ring.size() <= kMostVertices && ring.front() == ring.back();
  looks_left_ += (fits ? kLooksPerSegment : -kLooksPerSegment) * std::ssize(ring);
  if (fits) {
    vertices_.insert(vertices_.end(), ring.begin(), ring.end());
    rings_.back().end = vertices_.size();
    const bool is_bare = record.attr_items == 0 && record.part_entries == 0;
    rings_.back().is_firm =
        is_bare && !is_next_part && ground_of(ring) > 0 && !comes_near_itself(ring);
  }

  if (rings_.size() != kSample) return;
  relate_neighbours();
  gave_up_ |= 2 * std::ranges::count(rings_, false, &Ring::is_spared) > std::ssize(rings_);
}

void OvPlainOverlaps::judge() {
  if (!gave_up_) relate_neighbours();
  if (gave_up_) return;
  for (const Pair& pair : pairs_) make_polygons(pair);
  std::ranges::sort(polygons_, [this](const Polygon& a, const Polygon& b) {
    return ov_point_before(outlines_[a.first], outlines_[b.first]);
  });
  vertices_ = {};
  crossings_ = {};
  pairs_ = {};
}

bool OvPlainOverlaps::next_is_spared() {
  return !gave_up_ && rings_[next_++].is_spared;
}

std::span<const OvPoint> OvPlainOverlaps::vertices_of(const Ring& ring) const {
  return {&vertices_[ring.first], ring.end - ring.first};
}

void OvPlainOverlaps::look(std::size_t count) {
  looks_left_ -= static_cast<int64_t>(count);
  gave_up_ |= looks_left_ < 0;
  ov_count_tests(work_.pools, static_cast<int64_t>(count));
}

bool OvPlainOverlaps::comes_near_itself(std::span<const OvPoint> ring) {
  for (std::size_t i = 1; i < ring.size(); ++i) {
    look(ring.size() / 4);  // a look at a box is a short one
    if (ov_ring_comes_near(ring, i, margin_)) return true;
  }
  return false;
}

// --- Which outlines stand in each other's way

void OvPlainOverlaps::relate_neighbours() {
  pairs_.clear();
  crossings_.clear();
  OvBox extent = rings_.front().box;
  for (const Ring& ring : rings_) extent = extent.united(ring.box);
  OvRingCells cells(extent, rings_.size(), margin_);
  OvCellItems of_layer[] = {OvCellItems(cells), OvCellItems(cells)};
  std::vector<const Ring*> last_met(rings_.size());
  const auto each_met = [&](const Ring& ring, int32_t layer, auto relate) {
    for (const std::size_t cell : cells.in(ring.box)) {
      of_layer[layer].any(cell, [&](int32_t number) {
        look();
        if (std::exchange(last_met[number], &ring) != &ring && rings_[number].box.meets(ring.box))
          relate(rings_[number]);
        return gave_up_;
      });
    }
  };

  for (Ring& ring : rings_) ring.is_spared = true;
  // Where areas of one layer meet, the run finds pieces that lie in both.
  for (std::size_t k = 0; k < rings_.size() && !gave_up_; ++k) {
    Ring& ring = rings_[k];
    const int32_t layer = ov_key_layer(ring.area) - 1;
    each_met(ring, layer, [&](Ring& other) {
      if ((ring.is_firm || other.is_firm) && !lie_apart(ring, other))
        ring.is_firm = other.is_firm = false;
    });
    const std::vector<std::size_t>& own = cells.in(ring.box);
    for (const std::size_t cell : own) of_layer[layer].add(cell, static_cast<int32_t>(k));
    if (own.empty()) give_way_to(ring);
  }
  std::ranges::fill(last_met, nullptr);
  for (Ring& ring : rings_) {
    if (ov_key_layer(ring.area) == 1 || gave_up_) continue;
    each_met(ring, 0, [&](Ring& other) {
      const bool are_firm = ring.is_firm && other.is_firm;
      if (!(are_firm ? cross_plainly(other, ring) : lie_apart(other, ring)))
        ring.is_spared = other.is_spared = false;
    });
  }
  for (Ring& ring : rings_) ring.is_spared &= ring.is_firm;
}

// Of a ring that is too large for the cells.
void OvPlainOverlaps::give_way_to(Ring& large) {
  for (Ring& ring : rings_) {
    look();
    if (!ring.box.meets(large.box)) continue;
    ring.is_spared = false;
    ring.is_firm &= ov_key_layer(ring.area) != ov_key_layer(large.area);
  }
}

// Visits the ways of two rings that may come near each other, by their numbers, until one answers
// false; answers whether none did.
template <class Visit>
bool OvPlainOverlaps::each_near_pair(const Ring& a, const Ring& b, Visit visit) {
  const std::span<const OvPoint> rings[] = {vertices_of(a), vertices_of(b)};
  const OvBox* const boxes[] = {&b.box, &a.box};
  for (const int32_t side : {0, 1}) {
    near_[side].clear();
    for (std::size_t i = 1; i < rings[side].size(); ++i)
      if (boxes[side]->meets(ov_way(rings[side], i).box())) near_[side].push_back(i);
  }
  look((rings[0].size() + rings[1].size() + near_[0].size() * near_[1].size()) / 4);
  for (const std::size_t i : near_[0]) {
    const OvWay way = ov_way(rings[0], i);
    const OvBox near = way.box().grown(margin_);
    for (const std::size_t k : near_[1]) {
      const OvWay other = ov_way(rings[1], k);
      if (near.meets(other.box()) && !visit(i, way, k, other)) return false;
    }
  }
  return true;
}

// Neither may lie in the other.
bool OvPlainOverlaps::lie_apart(const Ring& a, const Ring& b) {
  if (a.first == a.end || b.first == b.end) return false;
  return each_near_pair(a, b,
                        [this](std::size_t, const OvWay& way, std::size_t, const OvWay& other) {
                          return ov_keep_apart(way, other, margin_);
                        }) &&
         !ov_turns_around(vertices_of(a), vertices_[b.first]) &&
         !ov_turns_around(vertices_of(b), vertices_[a.first]);
}

bool OvPlainOverlaps::cross_plainly(const Ring& a, const Ring& b) {
  const std::size_t first = crossings_.size();
  const auto note = [&](std::size_t i, const OvWay& way, std::size_t k, const OvWay& other) {
    if (!ov_meet_plainly(way, other, margin_)) return false;
    if (!ov_cross(way, other)) return true;
    const double along = ov_share_before_crossing(way, other);
    crossings_.push_back({{i, k},
                          {along, ov_share_before_crossing(other, way)},
                          ov_point_along(way, along),
                          ov_orientation(way.to, other.from, other.to) < 0});
    return true;
  };
  const bool is_plain = each_near_pair(a, b, note) && take_turns(first, 1) && take_turns(first, 0);
  if (!is_plain) {
    crossings_.resize(first);
    return false;
  }
  int32_t inner = -1;
  if (crossings_.size() == first) {
    if (ov_turns_around(vertices_of(b), vertices_[a.first])) inner = 0;
    if (ov_turns_around(vertices_of(a), vertices_[b.first])) inner = 1;
    if (inner < 0) return true;
  }
  pairs_.push_back({{&a, &b}, first, crossings_.size(), inner});
  return true;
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

void OvPlainOverlaps::make_polygons(const Pair& pair) {
  if (!pair.rings[0]->is_spared && !pair.rings[1]->is_spared) return;
  if (pair.inner >= 0) {
    const std::span<const OvPoint> ring = vertices_of(*pair.rings[pair.inner]);
    const std::size_t first = outlines_.size();
    outlines_.insert(outlines_.end(), ring.begin() + 1, ring.end());
    return finish_polygon(pair, first);
  }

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
    finish_polygon(pair, first);
  }
}

// Adds a crossing and the vertices of a ring between it and another one.
void OvPlainOverlaps::follow(const Pair& pair, int32_t side, const Crossing& from,
                             const Crossing& to) {
  const std::span<const OvPoint> ring = vertices_of(*pair.rings[side]);
  outlines_.push_back(from.at);
  std::size_t way = from.way[side];
  if (way == to.way[side] && from.along[side] < to.along[side]) return;
  do {
    outlines_.push_back(ring[way]);
    way = way + 1 < ring.size() ? way + 1 : 1;
  } while (way != to.way[side]);
}

void OvPlainOverlaps::finish_polygon(const Pair& pair, std::size_t first) {
  const auto begin = outlines_.begin() + static_cast<std::ptrdiff_t>(first);
  std::rotate(begin, std::max_element(begin, outlines_.end(), ov_point_before), outlines_.end());
  outlines_.push_back(OvPoint(outlines_[first]));
  polygons_.push_back({first, outlines_.size() - 1, {pair.rings[0]->area, pair.rings[1]->area}});
}
