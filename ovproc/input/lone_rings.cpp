#include "ovproc/input/lone_rings.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "ovproc/base/coords.h"
#include "ovproc/base/store_parts.h"
#include "ovproc/input/ring_tests.h"

namespace {

// Each line that comes by looks at all of a ring's segments. A run takes longer than so many looks
// for each segment that it reads, so that nothing is lost where the search gives up.
constexpr std::size_t kMostVertices = 300;
constexpr int64_t kLooksPerSegment = 25;
constexpr int32_t kMostCells = 64;  // of a ring

OvBox box_of(const OvPoint& a, const OvPoint& b) {
  return {std::min(a.x, b.x), std::max(a.x, b.x), std::min(a.y, b.y), std::max(a.y, b.y)};
}

// In the plane, seen from A.
OvCoord between(const OvPoint& a, const OvPoint& b) {
  return {static_cast<double>(b.x - a.x), static_cast<double>(b.y - a.y)};
}

// The share of the way from A to B that lies before a place beside it.
double share_before(const OvPoint& at, const OvPoint& a, const OvPoint& b) {
  const OvCoord way = between(a, b), to_place = between(a, at);
  return (to_place.x * way.x + to_place.y * way.y) / (way.x * way.x + way.y * way.y);
}

// The same for the place where the way crosses that from C to D.
double share_before_crossing(const OvPoint& a, const OvPoint& b, const OvPoint& c,
                             const OvPoint& d) {
  const OvCoord way = between(a, b), across = between(c, d), to_c = between(a, c);
  return (to_c.x * across.y - to_c.y * across.x) / (way.x * across.y - way.y * across.x);
}

}  // namespace

// What lies in the cells of a grid that has about one for each ring.
class OvLoneRings::Cells {
 public:
  Cells(const std::vector<Ring>& rings, int64_t margin) : margin_(static_cast<double>(margin)) {
    OvBox all = rings.front().box;
    for (const Ring& ring : rings) all = all.united(ring.box);
    const auto side = std::min(static_cast<int32_t>(std::sqrt(rings.size())) + 1, 4000);
    grid_.columns = grid_.rows = side;
    grid_.x_spacing = std::max((all.xmax - all.xmin) / side, 4 * margin) + 1;
    grid_.y_spacing = std::max((all.ymax - all.ymin) / side, 4 * margin) + 1;
    grid_.x_offset = grid_.x_spacing - all.xmin;
    grid_.y_offset = grid_.y_spacing - all.ymin;
    newest_ring_.assign(static_cast<std::size_t>(side) * side, kNone);
    newest_line_ = newest_ring_;
  }

  std::size_t at(const OvPoint& point) const { return number(ov_ugrid_cell(grid_, point)); }

  // Empty for a box that meets too many.
  const std::vector<std::size_t>& in(const OvBox& box) {
    found_.clear();
    const OvCell low = ov_ugrid_cell(grid_, {box.xmin, box.ymin});
    const OvCell high = ov_ugrid_cell(grid_, {box.xmax, box.ymax});
    if ((high.row - low.row + 1) * (high.column - low.column + 1) > kMostCells) return found_;
    for (uint16_t row = low.row; row <= high.row; ++row)
      for (uint16_t column = low.column; column <= high.column; ++column)
        found_.push_back(number({column, row}));
    return found_;
  }
  const std::vector<std::size_t>& along(const Line& line) {
    ov_ugrid_corridor(grid_, line.from, line.to, margin_, corridor_);
    found_.clear();
    for (const OvCell& cell : corridor_) found_.push_back(number(cell));
    return found_;
  }

  void add_ring(std::size_t cell, int32_t ring) { add(newest_ring_[cell], ring); }
  void add_line(std::size_t cell, int32_t line) { add(newest_line_[cell], line); }

  // Visit those of a cell until one answers true; answer whether it did.
  template <class Visit>
  bool any_ring(std::size_t cell, Visit visit) const {
    return any(newest_ring_[cell], visit);
  }
  template <class Visit>
  bool any_line(std::size_t cell, Visit visit) const {
    return any(newest_line_[cell], visit);
  }

 private:
  struct Entry {
    int32_t item, older;
  };

  std::size_t number(const OvCell& cell) const {
    return (cell.row - std::size_t{1}) * grid_.columns + cell.column - 1;
  }
  void add(int32_t& newest, int32_t item) {
    entries_.push_back({item, newest});
    newest = static_cast<int32_t>(entries_.size()) - 1;
  }
  template <class Visit>
  bool any(int32_t newest, Visit visit) const {
    for (int32_t k = newest; k != kNone; k = entries_[k].older)
      if (visit(entries_[k].item)) return true;
    return false;
  }

  const double margin_;
  OvUniformGrid grid_{};
  std::vector<int32_t> newest_ring_, newest_line_;
  std::vector<Entry> entries_;
  std::vector<OvCell> corridor_;
  std::vector<std::size_t> found_;
};

OvLoneRings::OvLoneRings(OvWorkArea& work)
    : work_(work), margin_(4 * ov_input_clear_distance(work)) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    if (!half->is_first()) continue;
    lines_.push_back({half, half->at(), half->partner()->at()});
    half->segment()->number = static_cast<uint32_t>(lines_.size());
  }
}

void OvLoneRings::show(const OvFeatureRecord& record) {
  const std::vector<OvPoint>& ring = record.points;
  is_readable_ &= !ring.empty() && std::ranges::all_of(ring, [&](const OvPoint& at) {
    return !ov_coord_check_range(record.work.frame, at);
  });
  if (!is_readable_) return;

  OvBox box = box_of(ring[0], ring[0]);
  for (const OvPoint& at : ring) box = box.united(box_of(at, at));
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
  Cells cells(rings_, margin_);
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
      cells.any_ring(cell, [&](int32_t other) { return part(ring, rings_[other]); });
      cells.add_ring(cell, k);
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
  for (std::size_t i = a.first + 1; i <= a.last; ++i) {
    const Line own{nullptr, vertices_[i - 1], vertices_[i]};
    const OvBox near = box_of(own.from, own.to).grown(margin_);
    if (!near.meets(b.box)) continue;
    look((b.last - b.first) / 4);
    for (std::size_t k = b.first + 1; k <= b.last; ++k)
      if (near.meets(box_of(vertices_[k - 1], vertices_[k])) &&
          !keeps_away(own, vertices_[k - 1], vertices_[k]))
        return false;
  }
  return !count_turns(a, vertices_[b.first]) && !count_turns(b, vertices_[a.first]);
}

void OvLoneRings::cross_rings(Cells& cells) {
  std::vector<int32_t> last_line(rings_.size(), kNone);
  for (int32_t k = 0; k < std::ssize(lines_) && looks_left_ >= 0; ++k) {
    const OvBox box = box_of(lines_[k].from, lines_[k].to);
    for (const std::size_t cell : cells.along(lines_[k])) {
      cells.any_ring(cell, [&](int32_t ring) {
        look();
        const bool is_new = std::exchange(last_line[ring], k) != k;
        if (is_new && rings_[ring].is_lone && rings_[ring].box.meets(box)) cross(k, ring);
        return looks_left_ < 0;
      });
      cells.add_line(cell, k);
    }
  }
}

// Notes where a line crosses a ring. One that comes near it otherwise leaves it to the run.
void OvLoneRings::cross(int32_t line_number, int32_t ring_number) {
  Line& line = lines_[line_number];
  Ring& ring = rings_[ring_number];
  look(ring.last - ring.first);
  const OvBox near = box_of(line.from, line.to).grown(margin_);
  for (std::size_t i = ring.first + 1; i <= ring.last; ++i) {
    const OvPoint &a = vertices_[i - 1], &b = vertices_[i];
    if (!near.meets(box_of(a, b))) continue;
    ring.is_lone = meets_plainly(line, a, b);
    if (!ring.is_lone) return;
    const int32_t before = ov_orientation(line.from, a, b), behind = ov_orientation(line.to, a, b);
    if (before == behind ||
        ov_orientation(a, line.from, line.to) == ov_orientation(b, line.from, line.to))
      continue;
    const double along = share_before_crossing(line.from, line.to, a, b);
    const OvCoord way = between(line.from, line.to);
    const OvPoint at{line.from.x + std::llround(along * way.x),
                     line.from.y + std::llround(along * way.y)};
    crossings_.push_back({line_number, ring_number, i, at, along, -behind});
    crossed_[i] = true;
  }
  if (const int32_t turns = count_turns(ring, line.from)) {
    line.ring = ring_number;
    line.turns = turns;
  }
}

// Whether a line crosses a segment far from the ends of both, or keeps away from it.
bool OvLoneRings::meets_plainly(const Line& line, const OvPoint& a, const OvPoint& b) const {
  return !ov_lies_near(a, line.from, line.to, margin_) &&
         !ov_lies_near(b, line.from, line.to, margin_) && !ov_lies_near(line.from, a, b, margin_) &&
         !ov_lies_near(line.to, a, b, margin_);
}

bool OvLoneRings::keeps_away(const Line& line, const OvPoint& a, const OvPoint& b) const {
  return meets_plainly(line, a, b) &&
         (ov_orientation(a, line.from, line.to) == ov_orientation(b, line.from, line.to) ||
          ov_orientation(line.from, a, b) == ov_orientation(line.to, a, b));
}

// Where other lines come near a crossing, vertices may merge, and short pieces lie between them.
bool OvLoneRings::comes_near_another(const Cells& cells, const Crossing& crossing) const {
  return cells.any_line(cells.at(crossing.at), [&](int32_t line) {
    return line != crossing.line &&
           ov_lies_near(crossing.at, lines_[line].from, lines_[line].to, margin_);
  });
}

// Whether other segments of a ring come near one that is crossed, and so could move it. Those next
// to it may only lead away.
bool OvLoneRings::comes_near_itself(const Ring& ring) {
  for (std::size_t i = ring.first + 1; i <= ring.last; ++i) {
    if (!crossed_[i]) continue;
    look(ring.last - ring.first);
    const Line own{nullptr, vertices_[i - 1], vertices_[i]};
    const OvBox near = box_of(own.from, own.to).grown(margin_);
    for (std::size_t k = ring.first + 1; k <= ring.last; ++k) {
      const OvPoint &a = vertices_[k - 1], &b = vertices_[k];
      if (k == i || !near.meets(box_of(a, b))) continue;
      const bool leads_away = a == own.to
                                  ? b != own.from && !ov_lies_near(b, own.from, own.to, margin_)
                              : b == own.from ? !ov_lies_near(a, own.from, own.to, margin_)
                                              : keeps_away(own, a, b);
      if (!leads_away) return true;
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
    if (ring != kNone && count_turns(rings_[ring], line.to) != turns) return false;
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

// How often a ring runs clockwise around a place that does not lie on it.
int32_t OvLoneRings::count_turns(const Ring& ring, const OvPoint& at) const {
  if (!ring.box.holds(at)) return 0;
  int32_t turns = 0;
  for (std::size_t i = ring.first + 1; i <= ring.last; ++i)
    turns += ov_turns_of(at, vertices_[i - 1], vertices_[i]);
  return turns;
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
        share_before({a.x + (b.x - a.x) / 2, a.y + (b.y - a.y) / 2}, line.from, line.to);
    const auto next = std::ranges::upper_bound(begin, end, share, {}, &Crossing::along);
    if (next != begin) ring = std::prev(next)->turns ? std::prev(next)->ring : kNone;
  }
  return ring == kNone ? 0 : rings_[ring].area;
}
