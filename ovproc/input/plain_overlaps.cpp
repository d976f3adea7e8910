#include "ovproc/input/plain_overlaps.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <tuple>
#include <utility>

#include "ovproc/base/coords.h"
#include "ovproc/input/ring_cells.h"

namespace {

// A run takes longer than so many looks at a box for each segment that it reads, so that nothing is
// lost where the search gives up.
constexpr int64_t kLooksPerSegment = 100;
constexpr int64_t kLooksAtFirst = 100'000;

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

// Finds the rings whose boxes meet, each once, by the squares of the plane that they lie in. These
// are as large as most rings, however far the layers reach, and fall on a table.
class OvPlainOverlaps::Neighbours {
 public:
  explicit Neighbours(OvPlainOverlaps& search)
      : search_(search),
        rings_(search.rings_),
        square_shift_(std::bit_width(static_cast<uint64_t>(usual_size()))),
        table_shift_(63 - std::bit_width(rings_.size())),
        squares_left_(kSquaresPerRing * std::ssize(rings_)),
        last_met_(rings_.size()) {}

  // False when the ring is too large.
  bool add(const Ring& ring) {
    const Squares squares = squares_of(ring.box);
    if (squares.count() > squares_left_) return false;
    squares_left_ -= squares.count();
    each_bucket(squares, [&](std::size_t bucket) {
      of_layer_[ring.layer()].add(bucket, static_cast<int32_t>(&ring - rings_.data()));
    });
    return true;
  }

  // Visits those of a layer that were added before, until the search gives up.
  template <class Visit>
  void each(const Ring& ring, int32_t layer, Visit visit) {
    ++turn_;
    const auto meet = [&](std::size_t number) {
      Ring& other = rings_[number];
      if (std::exchange(last_met_[number], turn_) != turn_ && other.layer() == layer &&
          other.box.meets(ring.box))
        visit(other);
      return search_.gave_up_;
    };
    const Squares squares = squares_of(ring.box);
    if (squares.count() > std::ssize(rings_)) {
      const std::size_t end = &ring - rings_.data();
      search_.look(std::ssize(rings_));
      for (std::size_t k = 0; k < (layer == ring.layer() ? end : rings_.size()); ++k)
        if (meet(k)) return;
      return;
    }
    each_bucket(squares, [&](std::size_t bucket) {
      int64_t looks = 1;
      if (!search_.gave_up_)
        of_layer_[layer].any(bucket, [&](int32_t number) { return ++looks, meet(number); });
      search_.look(looks);
    });
  }

 private:
  static constexpr int64_t kSquaresPerRing = 16;

  struct Squares {
    int64_t left, right, low, high;
    int64_t count() const { return (right - left + 1) * (high - low + 1); }
  };

  int64_t usual_size() const {
    std::vector<int64_t> sizes;
    for (const Ring& ring : rings_)
      sizes.push_back(std::max(ring.box.xmax - ring.box.xmin, ring.box.ymax - ring.box.ymin));
    const auto middle = sizes.begin() + std::ssize(sizes) / 2;
    std::nth_element(sizes.begin(), middle, sizes.end());
    return *middle;
  }

  Squares squares_of(const OvBox& box) const {
    return {box.xmin >> square_shift_, box.xmax >> square_shift_, box.ymin >> square_shift_,
            box.ymax >> square_shift_};
  }

  template <class Visit>
  void each_bucket(const Squares& squares, Visit visit) const {
    for (int64_t row = squares.low; row <= squares.high; ++row) {
      for (int64_t column = squares.left; column <= squares.right; ++column) {
        const uint64_t square = static_cast<uint64_t>(row) * 0x9E3779B97F4A7C15 + column;
        visit(square * 0xD6E8FEB86659FD93 >> table_shift_);
      }
    }
  }

  OvPlainOverlaps& search_;
  std::vector<Ring>& rings_;
  const int32_t square_shift_, table_shift_;
  OvCellItems of_layer_[2] = {OvCellItems(std::size_t{1} << (64 - table_shift_)),
                              OvCellItems(std::size_t{1} << (64 - table_shift_))};
  int64_t squares_left_;
  std::vector<int32_t> last_met_;  // in which turn
  int32_t turn_ = 0;
};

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
  const bool is_bare =
      record.attr_items == 0 && record.part_entries == 0 && ring.front() == ring.back();
  const std::size_t number = vertices_.add(ring);
  rings_.push_back({.number = number,
                    .box = vertices_.box(number).grown(margin_),
                    .area = area,
                    .is_bare = is_bare,
                    .is_firm = is_bare && !is_next_part && ground_of(ring) > 0});
  looks_left_ += kLooksPerSegment * std::ssize(ring);
}

bool OvPlainOverlaps::pays() {
  if (gave_up_ || rings_.empty()) return false;
  Neighbours neighbours(*this);
  part_layers(neighbours);
  int64_t firm[2] = {}, all[2] = {};
  for (const Ring& ring : rings_) {
    ++all[ring.layer()];
    firm[ring.layer()] += ring.is_firm;
  }
  return !gave_up_ && (2 * firm[0] > all[0] || 2 * firm[1] > all[1]);
}

void OvPlainOverlaps::judge() {
  if (gave_up_ || rings_.empty()) return;
  Neighbours neighbours(*this);
  part_layers(neighbours);
  cross_layers(neighbours);
  if (gave_up_) return;
  count_areas_around();
  for (const Cover& cover : covers_) copy_inner(cover);
  for (const Pair& pair : pairs_) cut_out(pair);
  std::ranges::sort(polygons_, ov_point_before, &Polygon::top);
  vertices_ = {};
  crossings_ = {};
  pairs_ = {};
  covers_ = {};
}

bool OvPlainOverlaps::next_is_spared() {
  return rings_[next_++].is_spared;
}

void OvPlainOverlaps::look(int64_t count) {
  looks_left_ -= count;
  gave_up_ |= looks_left_ < 0;
  ov_count_tests(work_.pools, count / 4);  // which are longer
}

// --- Which outlines stand in each other's way

// Where areas of one layer meet, the run finds pieces that lie in both.
void OvPlainOverlaps::part_layers(Neighbours& neighbours) {
  for (Ring& ring : rings_) {
    neighbours.each(ring, ring.layer(), [&](Ring& other) {
      if ((ring.is_firm || other.is_firm) && !stand_apart(ring, other))
        ring.is_firm = other.is_firm = false;
    });
    if (!neighbours.add(ring)) give_way_to(ring);
    if (gave_up_) return;
  }
}

// The others would not find a ring that is too large: what meets it is left to the run.
void OvPlainOverlaps::give_way_to(Ring& large) {
  look(std::ssize(rings_));
  for (Ring& ring : rings_) {
    if (!ring.box.meets(large.box)) continue;
    ring.is_spared = false;
    ring.is_firm &= ring.layer() != large.layer();
  }
}

void OvPlainOverlaps::cross_layers(Neighbours& neighbours) {
  for (Ring& ring : rings_)
    if (ring.is_firm && !gave_up_) ring.is_firm = !comes_near_itself(ring);
  for (Ring& ring : rings_) {
    if (ring.layer() == 0) continue;
    neighbours.each(ring, 0, [&](Ring& other) {
      if (!meet_plainly(other, ring)) ring.is_spared = other.is_spared = false;
    });
    if (gave_up_) return;
  }
  for (Ring& ring : rings_) ring.is_spared &= ring.is_firm;
}

// Visits the ways of two rings that may come near each other, by their numbers, until one answers
// false; answers whether none did. Rings with long ways that all meet take more looks than a run
// takes time: what they have in common is left to it.
template <class Visit>
bool OvPlainOverlaps::each_near_pair(const Ring& a, const Ring& b, Visit visit) {
  constexpr int64_t kLooksPerVisit = 8, kLooksAtOnce = 1000;
  const auto ways = vertices_.vertices(a.number).size() + vertices_.vertices(b.number).size();
  int64_t left = kLooksPerSegment / 2 * static_cast<int64_t>(ways);
  int64_t looks = 0;
  const auto may_go_on = [&](int64_t at_once) {
    if (looks < at_once) return true;
    left -= looks;
    look(std::exchange(looks, 0));
    return left >= 0 && !gave_up_;
  };
  const bool all =
      vertices_.each_way_in(a.number, b.box, looks, [&](std::size_t i, const OvWay& way) {
        return vertices_.each_way_in(b.number, way.box().grown(margin_), looks,
                                     [&](std::size_t k, const OvWay& other) {
                                       looks += kLooksPerVisit;
                                       return visit(i, way, k, other) && may_go_on(kLooksAtOnce);
                                     }) &&
               may_go_on(kLooksAtOnce);
      });
  may_go_on(0);
  return all;
}

bool OvPlainOverlaps::keep_apart(const Ring& a, const Ring& b) {
  return each_near_pair(a, b,
                        [this](std::size_t, const OvWay& way, std::size_t, const OvWay& other) {
                          return ov_keep_apart(way, other, margin_);
                        });
}

// Neither may lie in the other.
bool OvPlainOverlaps::stand_apart(const Ring& a, const Ring& b) {
  return keep_apart(a, b) && turns_around(a, b) == 0 && turns_around(b, a) == 0;
}

bool OvPlainOverlaps::comes_near_itself(const Ring& ring) {
  return !each_near_pair(
      ring, ring, [this](std::size_t i, const OvWay& way, std::size_t k, const OvWay& other) {
        return i == k || ov_parts_keep_apart(way, other, margin_);
      });
}

// How often a ring runs clockwise around another one that it does not touch.
int32_t OvPlainOverlaps::turns_around(const Ring& ring, const Ring& other) {
  const OvPoint& place = vertices_.vertices(other.number).front();
  if (!ring.box.holds(place)) return 0;
  int64_t looks = 0;
  const int32_t turns = vertices_.turns_around(ring.number, place, looks);
  look(looks);
  return turns;
}

// Whether the coordinates tell what two rings have in common. What the run has to say of them it
// can only say when it has both.
bool OvPlainOverlaps::meet_plainly(Ring& a, Ring& b) {
  if (!a.is_bare || !b.is_bare) return false;
  if (a.is_firm && b.is_firm) {
    const std::size_t first = crossings_.size();
    if (!cross(a, b)) {
      crossings_.resize(first);
      return false;
    }
    if (crossings_.size() > first) {
      pairs_.push_back({{&a, &b}, first, crossings_.size()});
      return true;
    }
  } else if (!keep_apart(a, b)) {
    return false;
  }
  return lie_in_each_other(a, b);
}

// The outer ring may be a part of an area, or stand beside others.
bool OvPlainOverlaps::lie_in_each_other(Ring& a, Ring& b) {
  for (const auto& [inner, outer] : {std::pair(&a, &b), std::pair(&b, &a)}) {
    const int32_t turns = turns_around(*outer, *inner);
    if (turns != 0 && !inner->is_firm) return false;
    if (turns != 0) covers_.push_back({inner, outer, turns});
  }
  return true;
}

bool OvPlainOverlaps::cross(Ring& a, Ring& b) {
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
  return each_near_pair(a, b, note) && take_turns(first, 1) && take_turns(first, 0);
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
  std::ranges::sort(covers_, {},
                    [](const Cover& cover) { return std::tuple(cover.inner, cover.outer->area); });
  std::vector<Cover> lone;
  const auto end = covers_.end();
  for (auto next = covers_.begin(); next != end;) {
    Cover found{next->inner, nullptr, 0};
    while (next != end && next->inner == found.inner) {
      int32_t turns = 0;
      const Ring* const outer = next->outer;
      for (; next != end && next->inner == found.inner && next->outer->area == outer->area; ++next)
        turns += next->turns;
      if (turns == 0) continue;  // it lies in a hole
      found.turns += turns == 1 && !found.outer ? 1 : 2;
      found.outer = outer;
    }
    if (found.turns > 1) found.inner->is_spared = false;
    if (found.turns == 1) lone.push_back(found);
  }
  covers_.swap(lone);
}

// A ring that lies in one area of the other layer is what they have in common.
void OvPlainOverlaps::copy_inner(const Cover& cover) {
  if (!cover.inner->is_spared && !cover.outer->is_spared) return;
  const std::span<const OvPoint> ring = vertices_.vertices(cover.inner->number);
  const std::size_t first = outlines_.size();
  outlines_.insert(outlines_.end(), ring.begin() + 1, ring.end());
  finish_polygon(*cover.inner, *cover.outer, first);
}

void OvPlainOverlaps::cut_out(const Pair& pair) {
  if (!pair.rings[0]->is_spared && !pair.rings[1]->is_spared) return;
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
    finish_polygon(*pair.rings[0], *pair.rings[1], first);
  }
}

// Adds a crossing and the vertices of a ring between it and another one.
void OvPlainOverlaps::follow(const Pair& pair, int32_t side, const Crossing& from,
                             const Crossing& to) {
  const std::span<const OvPoint> ring = vertices_.vertices(pair.rings[side]->number);
  outlines_.push_back(from.at);
  std::size_t way = from.way[side];
  if (way == to.way[side] && from.along[side] < to.along[side]) return;
  do {
    outlines_.push_back(ring[way]);
    way = way + 1 < ring.size() ? way + 1 : 1;
  } while (way != to.way[side]);
}

void OvPlainOverlaps::finish_polygon(const Ring& a, const Ring& b, std::size_t first) {
  KN_RecordPool_Count(work_.pools);
  const auto begin = outlines_.begin() + static_cast<std::ptrdiff_t>(first);
  std::rotate(begin, std::max_element(begin, outlines_.end(), ov_point_before), outlines_.end());
  const OvPoint top = outlines_[first];
  outlines_.push_back(top);
  const auto [low, high] = std::minmax(a.area, b.area);
  polygons_.push_back({top, first, outlines_.size(), {low, high}});
}
