#include "ovproc/input/lone_rings.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "ovproc/base/coords.h"
#include "ovproc/base/store_parts.h"
#include "ovproc/input/ring_cells.h"

namespace {

// Each line that comes by looks at all of a ring's segments. A run takes longer than so many looks
// for each segment that it reads, so that nothing is lost where the search gives up.
constexpr std::size_t kMostVertices = 300;
constexpr int64_t kLooksPerSegment = 25;

// In the plane, seen from A.
OvCoord between(const OvPoint& a, const OvPoint& b) {
  return {static_cast<double>(b.x - a.x), static_cast<double>(b.y - a.y)};
}

// The share of the way from A to B that lies before a place beside it.
double share_before(const OvPoint& at, const OvPoint& a, const OvPoint& b) {
  const OvCoord way = between(a, b), to_place = between(a, at);
  return (to_place.x * way.x + to_place.y * way.y) / (way.x * way.x + way.y * way.y);
}

}  // namespace

struct OvLoneRings::Cells : OvRingCells {
  using OvRingCells::OvRingCells;
  OvCellItems rings{count()}, lines{count()};
};

OvLoneRings::OvLoneRings(OvWorkArea& work)
    : work_(work), margin_(4 * ov_input_clear_distance(work)) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    if (!half->is_first()) continue;
    lines_.push_back({half, {half->at(), half->partner()->at()}});
    half->segment()->number = static_cast<uint32_t>(lines_.size());
  }
}

void OvLoneRings::show(const OvFeatureRecord& record) {
  const std::vector<OvPoint>& ring = record.points;
  is_readable_ &= !ring.empty() && std::ranges::all_of(ring, [&](const OvPoint& at) {
    return !ov_coord_check_range(record.work.frame, at);
  });
  if (!is_readable_) return;

  OvBox box = OvWay{ring[0], ring[0]}.box();
  for (const OvPoint& at : ring) box = box.united(OvWay{at, at}.box());
  // What its vertices or parts carry would have to go to the lines.
  const bool is_bare = record.attr_items == 0 && record.part_entries == 0;
  rings_.push_back(
      {.first = vertices_.size(),
       .last = vertices_.size() + ring.size() - 1,
       .box = box.grown(margin_),
       .area = ov_input_feature_key(record),
       .weight = 2 * ov_input_vertex_weight(record),
       .rank = ov_input_vertex_rank(record),
       .is_lone = is_bare && ring.size() <= kMostVertices && ring.front() == ring.back()});
  vertices_.insert(vertices_.end(), ring.begin(), ring.end());
}

void OvLoneRings::judge() {
  if (!is_readable_ || rings_.empty() || lines_.empty()) return give_up();
  crossed_.resize(vertices_.size());
  looks_left_ = kLooksPerSegment * std::ssize(vertices_);
  OvBox extent = rings_.front().box;
  for (const Ring& ring : rings_) extent = extent.united(ring.box);
  Cells cells(extent, rings_.size(), margin_);
  part_rings(cells);
  cross_rings(cells);
  for (const Crossing& crossing : crossings_) {
    bool& is_lone = rings_[crossing.ring].is_lone;
    is_lone = is_lone && !comes_near_another(cells, crossing);
  }
  for (Ring& ring : rings_) ring.is_lone = ring.is_lone && !comes_near_itself(ring);
  if (looks_left_ < 0 || !follow_lines()) return give_up();
  cut_lines();
  vertices_ = {};
}

// All rings enter the store then.
void OvLoneRings::give_up() {
  lines_.clear();
  rings_.clear();
}

void OvLoneRings::look(std::size_t count) {
  looks_left_ -= static_cast<int64_t>(count);
  ov_count_tests(work_.pools, static_cast<int64_t>(count));
}

// What comes near another ring does not stand alone, nor what lies in one.
void OvLoneRings::part_rings(Cells& cells) {
  const auto part = [this](Ring& a, Ring& b) {
    look();
    if ((a.is_lone || b.is_lone) && !lie_apart(a, b)) a.is_lone = b.is_lone = false;
    return looks_left_ < 0;
  };
  for (int32_t k = 0; k < std::ssize(rings_) && looks_left_ >= 0; ++k) {
    Ring& ring = rings_[k];
    const std::vector<std::size_t>& own = cells.in(ring.box);
    for (const std::size_t cell : own) {
      cells.rings.any(cell, [&](int32_t other) { return part(ring, rings_[other]); });
      cells.rings.add(cell, k);
    }
    if (!own.empty()) continue;
    for (int32_t other = 0; other < std::ssize(rings_) && looks_left_ >= 0; ++other)
      if (other != k) part(ring, rings_[other]);
    ring.is_lone = false;  // the lines would not find it
  }
}

bool OvLoneRings::lie_apart(const Ring& a, const Ring& b) {
  if (!a.box.meets(b.box)) return true;
  if (std::max(a.last - a.first, b.last - b.first) > kMostVertices) return false;
  look((a.last - a.first + b.last - b.first) / 4);  // a look at a box is a short one
  const std::span<const OvPoint> ring = vertices_of(a), other = vertices_of(b);
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const OvWay own = ov_way(ring, i);
    const OvBox near = own.box().grown(margin_);
    if (!near.meets(b.box)) continue;
    look((b.last - b.first) / 4);
    for (std::size_t k = 1; k < other.size(); ++k)
      if (near.meets(ov_way(other, k).box()) && !ov_keep_apart(own, ov_way(other, k), margin_))
        return false;
  }
  return !count_turns(a, other[0]) && !count_turns(b, ring[0]);
}

void OvLoneRings::cross_rings(Cells& cells) {
  std::vector<int32_t> last_line(rings_.size(), kNone);
  for (int32_t k = 0; k < std::ssize(lines_) && looks_left_ >= 0; ++k) {
    const OvWay way = lines_[k].way;
    for (const std::size_t cell : cells.along(way)) {
      cells.rings.any(cell, [&](int32_t ring) {
        look();
        const bool is_new = std::exchange(last_line[ring], k) != k;
        if (is_new && rings_[ring].is_lone && rings_[ring].box.meets(way.box())) cross(k, ring);
        return looks_left_ < 0;
      });
      cells.lines.add(cell, k);
    }
  }
}

// Notes where a line crosses a ring. One that comes near it otherwise leaves it to the run.
void OvLoneRings::cross(int32_t line_number, int32_t ring_number) {
  Line& line = lines_[line_number];
  Ring& ring = rings_[ring_number];
  look(ring.last - ring.first);
  const OvBox near = line.way.box().grown(margin_);
  for (std::size_t i = ring.first + 1; i <= ring.last; ++i) {
    const OvWay way{vertices_[i - 1], vertices_[i]};
    if (!near.meets(way.box())) continue;
    ring.is_lone = ov_meet_plainly(line.way, way, margin_);
    if (!ring.is_lone) return;
    if (!ov_cross(line.way, way)) continue;
    const double along = ov_share_before_crossing(line.way, way);
    crossings_.push_back({line_number, ring_number, i, ov_point_along(line.way, along), along,
                          -ov_orientation(line.way.to, way.from, way.to)});
    crossed_[i] = true;
  }
  if (const int32_t turns = count_turns(ring, line.way.from)) {
    line.ring = ring_number;
    line.turns = turns;
  }
}

// Where other lines come near a crossing, vertices may merge, and short pieces lie between them.
bool OvLoneRings::comes_near_another(const Cells& cells, const Crossing& crossing) const {
  return cells.lines.any(cells.at(crossing.at), [&](int32_t line) {
    return line != crossing.line && lines_[line].way.comes_near(crossing.at, margin_);
  });
}

// Whether other segments of a ring come near one that is crossed, and so could move it.
bool OvLoneRings::comes_near_itself(const Ring& ring) {
  for (std::size_t i = ring.first + 1; i <= ring.last; ++i) {
    if (!crossed_[i]) continue;
    look(ring.last - ring.first);
    const std::span<const OvPoint> points = vertices_of(ring);
    const OvWay own = ov_way(points, i - ring.first);
    const OvBox near = own.box().grown(margin_);
    for (std::size_t k = 1; k < points.size(); ++k) {
      const OvWay other = ov_way(points, k);
      if (k != i - ring.first && near.meets(other.box()) &&
          !ov_parts_keep_apart(own, other, margin_))
        return true;
    }
  }
  return false;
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
    if (ring != kNone && count_turns(rings_[ring], line.way.to) != turns) return false;
  }
  return true;
}

void OvLoneRings::cut_lines() {
  crossed_.assign(crossed_.size(), false);
  for (const Crossing& crossing : crossings_)
    if (!cut(lines_[crossing.line], crossing)) crossed_[crossing.vertex] = true;
}

// As the crack pass would, had it met the ring. False where the pieces would have other places in
// the store.
bool OvLoneRings::cut(Line& line, const Crossing& crossing) {
  look();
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

int32_t OvLoneRings::count_turns(const Ring& ring, const OvPoint& at) const {
  return ring.box.holds(at) ? ov_turns_around(vertices_of(ring), at) : 0;
}

std::span<const OvPoint> OvLoneRings::vertices_of(const Ring& ring) const {
  return {&vertices_[ring.first], ring.last - ring.first + 1};
}

bool OvLoneRings::next_is_lone(std::vector<int32_t>& needed) {
  if (rings_.empty()) return false;
  const Ring& ring = rings_[next_++];
  for (std::size_t i = ring.first + 1; ring.is_lone && i <= ring.last; ++i)
    if (crossed_[i]) needed.push_back(static_cast<int32_t>(i - ring.first));
  return ring.is_lone;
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
