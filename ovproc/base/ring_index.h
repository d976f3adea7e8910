#pragma once

// Rings by the places where they lie. Tells what comes near a ring or a way, and how often a ring
// runs around a place, for searches that spare a run what coordinates show at once.

#include <utility>
#include <vector>

#include "ovproc/base/box_tree.h"
#include "runtime/record_pool.h"

// What a search may cost, in looks at a box. A run takes longer than kPerVertex looks for each
// vertex that it reads, so that nothing is lost where a search gives up.
class OvLooks {
 public:
  static constexpr int64_t kPerVertex = 100;
  static constexpr int64_t kOfTwoWays = 8;

  explicit OvLooks(KN_PoolSet& pools) : pools_(pools) {}

  void allow(std::size_t vertices) { left_ += kPerVertex * static_cast<int64_t>(vertices); }
  bool are_left() const { return left_ >= 0; }
  int64_t left() const { return left_; }

  // Asks the host in time whether to go on, and throws where it says no.
  void take(int64_t count = 1) {
    left_ -= count;
    until_poll_ -= count;
    if (until_poll_ < 0) [[unlikely]]
      poll();
  }

 private:
  static constexpr int64_t kPollEvery = 100'000;

  void poll() {
    until_poll_ = kPollEvery;
    KN_RecordPool_Poll(pools_);
  }

  KN_PoolSet& pools_;
  int64_t left_ = kPollEvery, until_poll_ = kPollEvery;
};

// Appends the stretches of a ring, whose last vertex repeats the first.
void ov_divide_ring(std::span<const OvPoint> ring, std::vector<OvNode>& stretches);

// What a stretch adds to the number of times that its ring runs clockwise around a place outside
// its box: it counts as the way from its start to its end.
inline int32_t ov_turns_beside(const OvNode& stretch, std::span<const OvPoint> ring,
                               const OvPoint& at) {
  return at.x > stretch.box.xmax ? ov_passes(at, ring[stretch.first], ring[stretch.last]) : 0;
}

// Once no looks are left, whatever is asked ends early, and its answer means nothing.
class OvRingIndex {
 public:
  // Nearer than the margin is near.
  OvRingIndex(KN_PoolSet& pools, int64_t margin) : looks(pools), margin_(margin) {}

  // Makes room for all that will be added, which saves copying it.
  void reserve(std::size_t rings, std::size_t vertices);

  // Rings count from 0. Sorted they must be before the first question.
  void add(std::span<const OvPoint> ring);
  void sort();
  void clear();

  std::span<const OvPoint> vertices(int32_t ring) const {
    return part(vertices_, starts_[ring].vertex, starts_[ring + 1].vertex);
  }

  // All rings. Neighbours follow each other, so that questions about them are fast.
  std::span<const int32_t> rings() const { return tree_.order; }

  // Visits the rings whose boxes come near another ring, or a way.
  template <class Visit>
  void each_near(int32_t ring, Visit visit) {
    each_in(boxes_[ring], visit);
  }
  template <class Visit>
  void each_near(const OvWay& way, Visit visit) {
    each_in(OvCorridor(way, 0), visit);
  }

  // Visits the ways of a ring that may come near one, by their numbers, until one answers false;
  // answers whether none did.
  template <class Visit>
  bool each_way_near(int32_t ring, const OvWay& way, Visit visit) {
    return each_way_in(ring, OvCorridor(way, margin_), 0, visit);
  }

  // The same for the ways of two rings, or each two ways of one. Rings with long ways that all meet
  // take more looks than a run takes time: they count as near.
  template <class Visit>
  bool each_near_pair(int32_t a, int32_t b, Visit visit) {
    const auto ways = static_cast<int64_t>(vertices(a).size() + vertices(b).size());
    const int64_t least = looks.left() - OvLooks::kPerVertex / 2 * ways;
    return each_way_in(a, boxes_[b], 0, [&](int32_t i, const OvWay& way) {
      const int32_t last_seen = a == b ? i : 0;
      return each_way_in(b, OvCorridor(way, margin_), last_seen,
                         [&](int32_t k, const OvWay& other) {
                           looks.take(OvLooks::kOfTwoWays);
                           return looks.left() >= least && visit(i, way, k, other);
                         });
    });
  }

  bool keep_apart(int32_t a, int32_t b);
  bool stand_apart(int32_t a, int32_t b);  // neither lies in the other, either
  bool comes_near_itself(int32_t ring);
  bool comes_near_itself(int32_t ring, int32_t way);  // with that way

  // How often a ring runs clockwise around a place that it does not touch.
  int32_t turns_around(int32_t ring, const OvPoint& at);

  OvLooks looks;

 private:
  struct Start {
    std::size_t vertex, stretch;
  };

  template <class T>
  static std::span<const T> part(const std::vector<T>& all, std::size_t first, std::size_t end) {
    return {&all[first], end - first};
  }
  std::span<const OvNode> stretches(int32_t ring) const {
    return part(stretches_, starts_[ring].stretch, starts_[ring + 1].stretch);
  }

  template <class Reach, class Visit>
  void each_in(const Reach& reach, Visit visit) {
    int64_t passed = 0;
    const auto visit_each = [&](const OvNode& node) {
      looks.take(std::exchange(passed, 0) + node.last - node.first);
      for (int32_t i = node.first; i < node.last; ++i)
        if (const int32_t ring = tree_.order[i]; reach.meets(boxes_[ring])) visit(ring);
      return looks.are_left();
    };
    ov_walk(tree_.nodes, reach, visit_each, [&](const OvNode&) { return ++passed; });
    looks.take(passed);
  }

  // Of the ways behind one of that number.
  template <class Reach, class Visit>
  bool each_way_in(int32_t ring, const Reach& reach, int32_t behind, Visit visit) {
    const std::span<const OvPoint> points = vertices(ring);
    int64_t passed = 0;
    const auto visit_each = [&](const OvNode& stretch) {
      looks.take(std::exchange(passed, 0) + stretch.last - stretch.first);
      for (int32_t i = std::max(stretch.first, behind) + 1; i <= stretch.last; ++i) {
        const OvWay way = ov_way(points, i);
        if (reach.meets(way.box()) && !visit(i, way)) return false;
      }
      return looks.are_left();
    };
    const bool all =
        ov_walk(stretches(ring), reach, visit_each, [&](const OvNode&) { return ++passed; });
    looks.take(passed);
    return all;
  }

  const int64_t margin_;
  std::vector<Start> starts_{{0, 0}};  // of each ring, and of the next one
  std::vector<OvPoint> vertices_;
  std::vector<OvNode> stretches_;
  std::vector<OvBox> boxes_;
  OvBoxTree tree_;  // of the rings
};
