#include "relate/narrows.h"

#include <cmath>

namespace {

// An outline with more is left to a run.
constexpr int32_t kMostNarrows = 500;

// Each chain is compared with all others of its outline. A run takes longer than so many looks at a
// box for each edge: an outline in thousands of small parts is left to it, too.
constexpr int64_t kMostLooksPerEdge = 250;

// Of the angle between two edges that follow each other. With a larger one their far ends are soon
// clear of each other.
constexpr double kBluntTangent = 0.6;

// In margins. The edges of a triangle all follow each other, so that none of them make narrows. One
// without narrow tips is at least half as high as it is long.
constexpr double kSmallRing = 4;

bool is_scattered(const KN_Outline& outline) {
  int64_t edges = 0;
  for (const KN_Chain& chain : outline.chains) edges += chain.last - chain.first;
  const int64_t chains = std::ssize(outline.chains);
  return chains * chains / 2 > kMostLooksPerEdge * edges;
}

double length_of(const KN_Outline& outline, const KN_OutlinePart& part) {
  KN_Mbr box = KN_EMPTY_MBR;
  for (int32_t i = part.first; i <= part.last; ++i)
    box = KN_Mbr_Union(box, KN_Mbr_Around(outline.vertices[i]));
  return std::max(box.xmax - box.xmin, box.ymax - box.ymin);
}

// Along a part, or where a ring closes.
bool follows(const KN_Edge& edge, const KN_Edge& next, const KN_Outline& outline) {
  if (next.number == edge.number + 1) return true;
  return next.from.x == edge.to.x && next.from.y == edge.to.y &&
         std::ranges::any_of(outline.parts, [&](const KN_OutlinePart& part) {
           return next.number == part.first && edge.number == part.last - 1;
         });
}

}  // namespace

bool KN_NarrowSearch::meet(const KN_Narrows& narrows, const KN_Mbr& ground) const {
  return std::any_of(boxes_.begin() + narrows.first, boxes_.begin() + narrows.last,
                     [&](const KN_Mbr& box) { return KN_Mbr_Meets(box, ground); });
}

KN_Narrows KN_NarrowSearch::look_through(const KN_Outline& outline) {
  KN_Narrows narrows{.are_known = true, .first = static_cast<int32_t>(boxes_.size())};
  const bool found_all = find_narrows(outline);
  narrows.last = static_cast<int32_t>(boxes_.size());
  const bool is_malformed = outline.is_area && outline.lacks_parts;  // for a run to refuse
  if (!found_all || is_malformed) return narrows;

  int64_t firm = 0;
  for (const KN_OutlinePart& part : outline.parts) {
    const Part judged =
        outline.is_area ? judge_ring(outline, part, narrows) : judge_line(outline, part);
    if (judged == Part::wrong) return narrows;
    firm += judged == Part::firm;
  }
  narrows.has_firm_parts = firm > 0 && firm == std::ssize(outline.parts) && !outline.lacks_parts;
  narrows.is_firm = outline.is_area ? firm > 0 : narrows.has_firm_parts;
  return narrows;
}

// False when there are too many, or would be too many looks, or an area's outline crosses itself.
bool KN_NarrowSearch::find_narrows(const KN_Outline& outline) {
  if (is_scattered(outline)) return false;
  const std::size_t most = boxes_.size() + kMostNarrows;
  bool found_all = true;
  touched_.clear();
  close_.within(outline, [&](const KN_Edge& one, const KN_Edge& other) {
    if (follows(one, other, outline)) {
      add_tip(one, other);
    } else if (follows(other, one, outline)) {
      add_tip(other, one);
    } else if (const KN_Meeting meeting = KN_Edges_Meet(one, other, margin_);
               meeting != KN_Meeting::apart) {
      boxes_.push_back(KN_Edges_Common_Ground(one, other, margin_));
      touched_.insert(touched_.end(), {one.number, other.number});
      found_all = meeting != KN_Meeting::crossing || !outline.is_area;
    }
    found_all = found_all && boxes_.size() <= most;
    return found_all;
  });
  std::ranges::sort(touched_);
  return found_all;
}

void KN_NarrowSearch::add_tip(const KN_Edge& edge, const KN_Edge& next) {
  const double back = -(edge.dx() * next.dx() + edge.dy() * next.dy());
  const double aside = edge.dx() * next.dy() - edge.dy() * next.dx();
  if (std::abs(aside) < kBluntTangent * back)
    boxes_.push_back(KN_Edges_Common_Ground(edge, next, margin_));
}

// A ring is firm where nothing else of the area is near an edge, unless it is tiny. It is wrong
// where an edge does not have the area on its right alone: it runs the wrong way then, or lies over
// another. One edge answers for those that follow it, up to the next narrows.
KN_NarrowSearch::Part KN_NarrowSearch::judge_ring(const KN_Outline& area,
                                                  const KN_OutlinePart& ring,
                                                  const KN_Narrows& narrows) const {
  const bool is_small = length_of(area, ring) <= kSmallRing * margin_;
  Part judged = Part::loose;
  bool is_sure = false;
  for (int32_t i = ring.first; i < ring.last; ++i) {
    const KN_Edge edge = area.edge(i);
    const KN_ShapeVertex middle{(edge.from.x + edge.to.x) / 2, (edge.from.y + edge.to.y) / 2};
    if (meet(narrows, KN_Mbr_Around(middle))) {
      is_sure = false;
      continue;
    }
    const bool is_touched = std::ranges::binary_search(touched_, i);
    if (!is_sure || is_touched) {
      const bool has_area_beside = edge.dy() > 0 || (edge.dy() == 0 && edge.dx() < 0);
      if (area.turns_around(middle, i) != -has_area_beside) return Part::wrong;
    }
    if (!is_small) judged = Part::firm;
    is_sure = !is_touched;
  }
  return judged;
}

KN_NarrowSearch::Part KN_NarrowSearch::judge_line(const KN_Outline& line,
                                                  const KN_OutlinePart& part) const {
  return length_of(line, part) > margin_ ? Part::firm : Part::loose;
}
