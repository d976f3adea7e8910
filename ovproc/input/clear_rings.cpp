#include "ovproc/input/clear_rings.h"

#include <algorithm>
#include <cmath>

#include "ovproc/base/coords.h"

namespace {

// In the store a vertex costs about as much time as so many points here. So a ring with more of
// them in its box is better off there.
constexpr std::size_t kPointsPerVertex = 32;

OvBox box_of(const OvPoint& at) {
  return {at.x, at.x, at.y, at.y};
}

// Tells how a ring lies to the places that it is asked about.
class Surroundings {
 public:
  Surroundings(const std::vector<OvPoint>& ring, int64_t clear_distance)
      : ring_(ring), clear_distance_(clear_distance) {
    ov_divide_ring(ring, stretches_);
  }

  // Around all that lies in the ring or near it.
  OvBox box() const { return stretches_.front().box.grown(clear_distance_); }

  // How often the ring runs clockwise around a place; false when it comes near.
  bool count_turns(const OvPoint& at, int32_t& turns) const {
    turns = 0;
    const auto whole = [&](const OvNode& stretch) {
      for (int32_t i = stretch.first; i < stretch.last; ++i) {
        const OvPoint &a = ring_[i], &b = ring_[i + 1];
        if (ov_lies_near(at, a, b, clear_distance_)) return false;
        turns += ov_turns_of(at, a, b);
      }
      return true;
    };
    const auto beside = [&](const OvNode& stretch) {
      turns += ov_turns_beside(stretch, ring_, at);
      return true;
    };
    return ov_walk(stretches_, box_of(at).grown(clear_distance_), whole, beside);
  }

 private:
  const std::vector<OvPoint>& ring_;
  const int64_t clear_distance_;
  std::vector<OvNode> stretches_;
};

// Whether a ring is so wide that no run can make it vanish by moving vertices this far.
bool is_wide(const std::vector<OvPoint>& ring, int64_t distance) {
  double area = 0, outline = 0;
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const auto x = static_cast<double>(ring[i].x - ring[i - 1].x);
    const auto y = static_cast<double>(ring[i].y - ring[i - 1].y);
    area += static_cast<double>(ring[i].x - ring[0].x) * y -
            static_cast<double>(ring[i].y - ring[0].y) * x;
    outline += std::hypot(x, y);
  }
  return std::abs(area) / 2 > outline * static_cast<double>(distance);
}

}  // namespace

OvClearRings::OvClearRings(OvWorkArea& work, int64_t clear_distance)
    : clear_distance_(clear_distance), looks_(work.pools) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half))
    if (half->is_first()) points_.push_back({half->at(), 0});
  // The store has them by Y. In bands as wide as they are many, few have to be looked at.
  const auto size = static_cast<std::size_t>(std::sqrt(points_.size())) + 1;
  for (std::size_t begin = 0; begin < points_.size(); begin += size) {
    const std::size_t end = std::min(begin + size, points_.size());
    bands_.push_back({points_[begin].at.y, points_[end - 1].at.y, begin, end});
    std::sort(points_.begin() + begin, points_.begin() + end,
              [](const Point& a, const Point& b) { return a.at.x < b.at.x; });
  }
}

// Calls `visit` with the number of each point in a box, until it answers false.
template <class Visit>
bool OvClearRings::each_point_in(const OvBox& box, Visit visit) const {
  auto band = std::ranges::lower_bound(bands_, box.ymin, {}, &Band::ymax);
  for (; band != bands_.end() && band->ymin <= box.ymax; ++band) {
    const auto end = points_.begin() + band->end;
    auto point = std::lower_bound(points_.begin() + band->begin, end, box.xmin,
                                  [](const Point& p, int64_t x) { return p.at.x < x; });
    for (; point != end && point->at.x <= box.xmax; ++point)
      if (point->at.y >= box.ymin && point->at.y <= box.ymax &&
          !visit(static_cast<std::size_t>(point - points_.begin())))
        return false;
  }
  return true;
}

bool OvClearRings::take(const OvFeatureRecord& record) {
  const std::vector<OvPoint>& ring = record.points;
  const auto is_valid = [&](const OvPoint& at) { return ov_coord_in_range(record.work.frame, at); };
  // Whoever adds a ring to the store says what is wrong with it.
  if (ring.front() != ring.back() || !std::ranges::all_of(ring, is_valid)) return false;

  // A relate may want to hear which areas the run has left.
  const OvParamBlock& params = *record.work.params;
  const OverlayControlData& request = params.request;
  const bool reports = request.RelationSet && request.RelatePairHook;
  if (reports && !is_wide(ring, clear_distance_)) return false;

  const Surroundings surroundings(ring, clear_distance_);
  looks_.take(std::ssize(ring));
  std::size_t tests_left = kPointsPerVertex * ring.size();
  inside_.clear();
  const bool clear = each_point_in(surroundings.box(), [&](std::size_t point) {
    looks_.take();
    int32_t turns;
    if (tests_left-- == 0 || !surroundings.count_turns(points_[point].at, turns)) return false;
    if (turns) inside_.push_back({point, turns});
    return true;
  });
  if (!clear) return false;
  if (reports) request.RelatePairHook(&params, OV_HOOK_OPERATION, record.layer, record.feature);

  const OvClassKey area = ov_input_feature_key(record);
  for (const auto& [point, turns] : inside_) {
    answers_.push_back({points_[point].last_answer, area, turns});
    points_[point].last_answer = answers_.size();
  }
  return true;
}

// The vertex may have moved and others merged with it. But no ring that was taken comes near any of
// them, so all lie in the same areas as the point that is nearest now.
void OvClearRings::add_areas_around(KN_PoolSet& pools, const OvPoint& at, int32_t lists,
                                    OvClassList& around) const {
  if (answers_.empty()) return;
  std::size_t answer = 0;
  double least = HUGE_VAL;
  each_point_in(box_of(at).grown(clear_distance_), [&](std::size_t number) {
    const Point& point = points_[number];
    const double distance = std::hypot(point.at.x - at.x, point.at.y - at.y);
    if (distance < least) {
      least = distance;
      answer = point.last_answer;
    }
    return true;
  });
  for (; answer; answer = answers_[answer - 1].before) {
    const auto& [before, area, turns] = answers_[answer - 1];
    ov_classlist_add(pools, around, area, lists * turns);
  }
}
