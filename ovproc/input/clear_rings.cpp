#include "ovproc/input/clear_rings.h"

#include <algorithm>
#include <cmath>

namespace {

OvBox box_of(const OvPoint& at) {
  return {at.x, at.x, at.y, at.y};
}

// Boxes that a ring runs through or comes near to. Whatever reaches over its own box counts, too.
struct Outline {
  OvRingIndex& ring;
  OvBox all = ring.box(0);

  bool meets(const OvBox& box) const {
    return all.meets(box) && (!all.holds(box) || ring.comes_near(0, box));
  }
};

// Whether a ring is so wide that no run can make it vanish by moving vertices this far.
bool is_wide(const std::vector<OvPoint>& ring, int64_t distance) {
  double outline = 0;
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const OvCoord way = ov_from_to(ring[i - 1], ring[i]);
    outline += std::hypot(way.x, way.y);
  }
  return std::abs(ov_twice_ground(ring)) / 2 > outline * static_cast<double>(distance);
}

}  // namespace

OvClearRings::OvClearRings(OvWorkArea& work, int64_t clear_distance)
    : ring_(work.pools, clear_distance), clear_distance_(clear_distance) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half))
    if (half->is_first()) points_.push_back(half->at());
  if (points_.empty()) return;
  // The store has them by Y. Once they are halved to narrow bands, those of each go by X.
  constexpr int32_t kFewPoints = 8;
  const auto count = static_cast<int32_t>(points_.size());
  const int32_t band = static_cast<int32_t>(std::sqrt(kFewPoints * points_.size())) | 1;
  const auto halve = [&](int32_t first, int32_t, int32_t last) {
    if (last - first <= band && last - first > band / 2)
      std::sort(points_.begin() + first, points_.begin() + last,
                [](const OvPoint& a, const OvPoint& b) { return a.x < b.x; });
  };
  ov_add_nodes(nodes_, 0, count, kFewPoints, halve, [this](int32_t first, int32_t last) {
    OvBox box = box_of(points_[first]);
    for (int32_t i = first + 1; i < last; ++i) box = box.united(box_of(points_[i]));
    return box;
  });
  last_answers_.resize(points_.size());
  ring_.looks.allow(OvLooks::kAnyNumber);
}

bool OvClearRings::take(const OvFeatureRecord& record) {
  const std::vector<OvPoint>& ring = record.points;
  if (!ov_input_has_valid_points(record) || ring.front() != ring.back()) return false;

  // A relate may want to hear which areas the run has left.
  const OvParamBlock& params = *record.work.params;
  const OverlayControlData& request = params.request;
  const bool reports = request.RelationSet && request.RelatePairHook;
  if (reports && !is_wide(ring, clear_distance_)) return false;

  if (!look_through(ring)) return false;
  if (reports) request.RelatePairHook(&params, OV_HOOK_OPERATION, record.layer, record.feature);

  const OvClassKey area = ov_input_feature_key(record);
  for (const auto& [place, turns] : inside_) {
    if (place >= last_answers_.size()) last_answers_.resize(points_.size() + nodes_.size());
    answers_.push_back({last_answers_[place], area, turns});
    last_answers_[place] = answers_.size();
  }
  return true;
}

// Notes the points inside a ring; false when one lies near it. Where the ring does not come near a
// node, one place tells for all of its points. So only long outlines take many looks, and those
// take a run longer still.
bool OvClearRings::look_through(const std::vector<OvPoint>& ring) {
  ring_.clear();
  ring_.add(ring);
  inside_.clear();
  const Outline outline{ring_};
  const auto note = [&](std::size_t place, const OvPoint& at) {
    const int32_t turns = outline.all.holds(at) ? ring_.turns_around(0, at) : 0;
    if (turns != 0) inside_.push_back({place, turns});
    return true;
  };
  const auto look_at_each = [&](const OvNode& few) {
    for (int32_t i = few.first; i < few.last; ++i) {
      if (outline.all.holds(points_[i]) && ring_.comes_near(0, points_[i])) return false;
      note(i, points_[i]);
    }
    return true;
  };
  const auto look_at_one = [&](const OvNode& node) {
    return note(points_.size() + (&node - nodes_.data()), {node.box.xmin, node.box.ymin});
  };
  return ov_walk<OvBox>(nodes_, outline, look_at_each, look_at_one);
}

// The vertex may have moved and others merged with it. But no ring that was taken comes near any of
// them, so all lie in the same areas as the point that is nearest now.
void OvClearRings::add_areas_around(KN_PoolSet& pools, const OvPoint& at, int32_t lists,
                                    OvClassList& around) {
  if (answers_.empty()) return;
  int32_t nearest = -1;
  double least = std::pow(static_cast<double>(clear_distance_), 2);
  const auto look_at_each = [&](const OvNode& few) {
    for (int32_t i = few.first; i < few.last; ++i) {
      const auto [x, y] = ov_from_to(at, points_[i]);
      if (x * x + y * y >= least) continue;
      least = x * x + y * y;
      nearest = i;
    }
    return true;
  };
  ov_walk<OvBox>(nodes_, box_of(at).grown(clear_distance_), look_at_each,
                 [](const OvNode&) { return true; });
  if (nearest < 0) return;

  found_.clear();
  const auto gather = [this](std::size_t place) {
    for (std::size_t next = last_answers_[place]; next; next = found_.back().before)
      found_.push_back(answers_[next - 1]);
  };
  gather(nearest);
  const std::size_t nodes = last_answers_.size() - points_.size();
  for (std::size_t i = 0; i < nodes && nodes_[i].first <= nearest;) {
    const bool holds_it = nearest < nodes_[i].last;
    if (holds_it) gather(points_.size() + i);
    i = holds_it ? i + 1 : nodes_[i].behind;
  }
  // Lists grow best at their end. That of the vertex may already end in the tile's area.
  std::ranges::sort(found_, {}, &Answer::area);
  OvClassList areas{};
  for (const Answer& answer : found_)
    ov_classlist_add(pools, areas, answer.area, lists * answer.turns);
  ov_classlist_merge(pools, around, areas);
  ov_classlist_clear(pools, areas);
}
