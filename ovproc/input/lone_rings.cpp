#include "ovproc/input/lone_rings.h"

#include <algorithm>
#include <tuple>

#include "ovproc/base/store_parts.h"

namespace {

// The share of the way from A to B that lies before a place beside it.
double share_before(const OvPoint& at, const OvPoint& a, const OvPoint& b) {
  const OvCoord way = ov_from_to(a, b), to_place = ov_from_to(a, at);
  return (to_place.x * way.x + to_place.y * way.y) / (way.x * way.x + way.y * way.y);
}

}  // namespace

OvLoneRings::OvLoneRings(OvWorkArea& work)
    : work_(work), margin_(ov_input_skip_distance(work)), index_(work.pools, margin_) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    if (!half->is_first()) continue;
    lines_.push_back({half, {half->at(), half->partner()->at()}});
    half->segment()->number = static_cast<uint32_t>(lines_.size());
  }
  index_.looks.allow(lines_.size());
}

void OvLoneRings::show(const OvFeatureRecord& record) {
  is_readable_ &= ov_input_has_valid_points(record);
  if (!is_readable_) return;

  // What its vertices or parts carry would have to go to the lines.
  const bool is_bare = record.attr_items == 0 && record.part_entries == 0;
  const std::vector<OvPoint>& ring = record.points;
  index_.add(ring);
  rings_.push_back({.place = OvRecordPlace(record),
                    .area = ov_input_feature_key(record),
                    .weight = 2 * ov_input_vertex_weight(record),
                    .rank = ov_input_vertex_rank(record),
                    .is_lone = is_bare && ring.front() == ring.back()});
}

void OvLoneRings::judge() {
  if (!is_readable_ || rings_.empty() || lines_.empty()) return give_up();
  index_.sort();
  part_rings();
  cross_rings();
  part_crossings();
  if (!index_.looks.are_left() || !follow_lines()) return give_up();
  cut_lines();
  index_.clear();
}

// All rings enter the store then.
void OvLoneRings::give_up() {
  lines_.clear();
  rings_.clear();
  index_.clear();
}

// What comes near another ring does not stand alone, nor what lies in one.
void OvLoneRings::part_rings() {
  index_.each_two_near([this](int32_t a, int32_t b) {
    if ((rings_[a].is_lone || rings_[b].is_lone) && !index_.stand_apart(a, b))
      rings_[a].is_lone = rings_[b].is_lone = false;
  });
}

void OvLoneRings::cross_rings() {
  for (int32_t k = 0; k < std::ssize(lines_) && index_.looks.are_left(); ++k) {
    index_.each_near(lines_[k].way, [&](int32_t ring) {
      if (rings_[ring].is_lone) cross(k, ring);
    });
  }
}

// Notes where a line crosses a ring. One that comes near it otherwise leaves it to the run.
void OvLoneRings::cross(int32_t line_number, int32_t ring_number) {
  Line& line = lines_[line_number];
  Ring& ring = rings_[ring_number];
  ring.is_lone = index_.each_way_near(ring_number, line.way, [&](int32_t i, const OvWay& way) {
    index_.looks.take(OvLooks::kOfTwoWays);
    if (!ov_meet_plainly(line.way, way, margin_)) return false;
    if (!ov_cross(line.way, way)) return true;
    const double along = ov_share_before_crossing(line.way, way);
    crossings_.push_back({line_number, ring_number, i, ov_point_along(line.way, along), along,
                          ov_share_before_crossing(way, line.way),
                          -ov_orientation(line.way.to, way.from, way.to)});
    index_.looks.allow(1);  // a run takes longer for each crossing
    return true;
  });
  if (!ring.is_lone) return;
  if (const int32_t turns = index_.turns_around(ring_number, line.way.from)) {
    line.ring = ring_number;
    line.turns = turns;
  }
}

// Where other lines come near a crossing, vertices may merge, and short pieces lie between them.
// These lines cross the same way of the ring, and the next one comes nearest. Other parts of the
// ring that come near the way could move it.
void OvLoneRings::part_crossings() {
  std::ranges::sort(crossings_, {}, [](const Crossing& at) {
    return std::tuple(at.ring, at.way, at.across, at.line);
  });
  const Crossing* last = nullptr;
  for (const Crossing& at : crossings_) {
    bool& is_lone = rings_[at.ring].is_lone;
    const bool is_on_same_way = last && last->ring == at.ring && last->way == at.way;
    if (is_lone && index_.looks.are_left())
      is_lone = is_on_same_way ? !come_near(*last, at) : !index_.comes_near_itself(at.ring, at.way);
    last = &at;
  }
}

bool OvLoneRings::come_near(const Crossing& a, const Crossing& b) const {
  return lines_[a.line].way.comes_near(b.at, margin_) ||
         lines_[b.line].way.comes_near(a.at, margin_);
}

// Counts for each crossing how often its ring runs around what lies behind it. False where that is
// not what the line's end says.
bool OvLoneRings::follow_lines() {
  std::erase_if(crossings_, [this](const Crossing& at) { return !rings_[at.ring].is_lone; });
  std::ranges::sort(crossings_, {},
                    [](const Crossing& at) { return std::tuple(at.line, at.along); });
  std::size_t next = 0;
  for (int32_t k = 0; k < std::ssize(lines_); ++k) {
    Line& line = lines_[k];
    if (line.ring != kNone && !rings_[line.ring].is_lone) line.ring = kNone;
    line.crossings = next;
    int32_t ring = line.ring, turns = ring == kNone ? 0 : line.turns;
    for (; next < crossings_.size() && crossings_[next].line == k; ++next) {
      Crossing& crossing = crossings_[next];
      if (turns != 0 && ring != crossing.ring) return false;
      ring = crossing.ring;
      turns = crossing.turns += turns;
    }
    if (ring != kNone && index_.turns_around(ring, line.way.to) != turns) return false;
  }
  return true;
}

void OvLoneRings::cut_lines() {
  for (const Crossing& crossing : crossings_)
    if (!cut(lines_[crossing.line], crossing)) rings_[crossing.ring].needed.push_back(crossing.way);
}

// As the crack pass would, had it met the ring. False where the pieces would have other places in
// the store.
bool OvLoneRings::cut(Line& line, const Crossing& crossing) {
  KN_RecordPool_Count(work_.pools);
  OvHalfSegment& piece = *line.piece;
  const Ring& ring = rings_[crossing.ring];
  const double share = share_before(crossing.at, piece.at(), piece.partner()->at());
  OvCrackSegment ends;
  ov_store_segment_ends(work_, &piece, ends);
  const double weight = (1 - share) * ends.weight1 + share * ends.weight2;
  const uint32_t ring_rank = (static_cast<uint32_t>(ring.rank) & ~1u) + work_.store.rank_bias;
  OvEnd end{
      .at = crossing.at,
      .weight = (weight + ring.weight) / 2,
      .rank = static_cast<int32_t>(std::max(ends.rank, ring_rank)),
      .attrs = ov_vattr_interpolate(work_, piece.vertex->attrs, piece.partner()->vertex->attrs,
                                    ov_class_record_sides(*piece.segment()->classes), share)};
  OvHalfSegment* rest = ov_store_cut_segment(work_, &piece, end);
  ov_vattr_list_free(work_.pools, end.attrs);
  if (rest) line.piece = rest;
  return rest;
}

bool OvLoneRings::skips(const OvFeatureRecord& record, std::vector<int32_t>& needed) {
  Ring* ring = ov_input_find_note(rings_, record);
  if (!ring) return false;
  needed.swap(ring->needed);
  std::ranges::sort(needed);
  needed.erase(std::ranges::unique(needed).begin(), needed.end());
  return ring->is_lone;
}

OvClassKey OvLoneRings::area_around(const OvHalfSegment& piece) const {
  const uint32_t number = piece.segment()->number;
  if (number == 0 || number > lines_.size()) return 0;
  const Line& line = lines_[number - 1];
  const auto begin = crossings_.begin() + static_cast<std::ptrdiff_t>(line.crossings);
  const auto end = number == lines_.size()
                       ? crossings_.end()
                       : crossings_.begin() + static_cast<std::ptrdiff_t>(lines_[number].crossings);
  int32_t ring = line.ring;
  if (begin != end) {
    const OvPoint &a = piece.at(), &b = piece.partner()->at();
    const double share =
        share_before({a.x + (b.x - a.x) / 2, a.y + (b.y - a.y) / 2}, line.way.from, line.way.to);
    const auto next = std::ranges::upper_bound(begin, end, share, {}, &Crossing::along);
    if (next != begin) ring = std::prev(next)->turns ? std::prev(next)->ring : kNone;
  }
  return ring == kNone ? 0 : rings_[ring].area;
}
