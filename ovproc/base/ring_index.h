#pragma once

// Rings by the places where they lie. Tells what comes near a ring or a way, and how often a ring
// runs around a place, for searches that tell what a run can skip.

#include <ranges>
#include <utility>
#include <vector>

#include "ovproc/base/box_tree.h"
#include "ovproc/base/ring_tests.h"
#include "runtime/array_room.h"
#include "runtime/record_pool.h"

// What a search may cost, in looks at a box. A run takes longer than kPerVertex looks for each
// vertex that it reads, so that nothing is lost where a search gives up.
class OvLooks {
 public:
  static constexpr int64_t kPerVertex = 100;
  static constexpr int64_t kOfTwoWays = 8;
  static constexpr std::size_t kAnyNumber = std::size_t{1} << 50;  // of vertices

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

using OvNode = OvBoxNode<OvBox>;

// Once no looks are left, whatever is asked ends early, and its answer means nothing.
class OvRingIndex {
 public:
  // Nearer than the margin is near.
  OvRingIndex(KN_PoolSet& pools, int64_t margin) : looks(pools), margin_(margin) {}

  // Rings count from 0, and repeat their first vertex at the end. Sorted they must be before it is
  // asked which of them lie near something.
  void add(std::span<const OvPoint> ring);
  void sort() { tree_.sort(); }
  void clear();

  std::span<const OvPoint> vertices(int32_t ring) const { return rings_[ring].vertices; }

  // All rings, once sorted. Neighbours follow each other, so that questions about them are fast.
  auto rings() const {
    return tree_.items | std::views::transform(&OvBoxTree<OvBox>::Item::number);
  }

  // With the margin.
  OvBox box(int32_t ring) const { return rings_[ring].stretches.front().box.grown(margin_); }

  // Visits the rings whose boxes come near another ring, or a way.
  template <class Visit>
  void each_near(int32_t ring, Visit visit) {
    each_in(box(ring), visit);
  }
  template <class Visit>
  void each_near(const OvWay& way, Visit visit) {
    each_in(OvCorridor(way, 0), visit);
  }

  // Visits the rings whose boxes, with the margin, meet a box or corridor.
  template <class Reach, class Visit>
  void each_in(const Reach& reach, Visit visit) {
    looks.take(tree_.each_in(reach, [&](const auto& item) {
      visit(item.number);
      return looks.are_left();
    }));
  }

  // Visits each two rings whose boxes come near each other.
  template <class Visit>
  void each_two_near(Visit visit) {
    const auto& items = tree_.items;
    for (int32_t i = 0; i < std::ssize(tree_.nodes) && looks.are_left(); ++i) {
      const OvNode& few = tree_.nodes[i];
      if (few.behind != i + 1) continue;
      const auto meet_each = [&](const auto& other) {
        looks.take(few.last - few.first);
        for (int32_t k = few.first; k < few.last && &items[k] < &other; ++k)
          if (items[k].box.meets(other.box)) visit(items[k].number, other.number);
        return looks.are_left();
      };
      looks.take(tree_.each_in(few.box, meet_each, i));
    }
  }

  // Visits the ways of a ring that may come near one, by their numbers, until one answers false;
  // answers whether none did.
  template <class Visit>
  bool each_way_near(int32_t ring, const OvWay& way, Visit visit) {
    return each_way_in(ring, OvCorridor(way, margin_), visit);
  }

  // The same for those that meet a box or corridor, behind the one of a number.
  template <class Reach, class Visit>
  bool each_way_in(int32_t ring, const Reach& reach, Visit visit, int32_t behind = 0) {
    const std::span<const OvPoint> points = vertices(ring);
    int64_t seen = 0;
    const auto visit_each = [&](const OvNode& stretch) {
      seen += stretch.last - stretch.first;
      for (int32_t i = std::max(stretch.first, behind) + 1; i <= stretch.last; ++i) {
        const OvWay way = ov_way(points, i);
        if (reach.meets(way.box()) && !visit(i, way)) return false;
      }
      return looks.are_left();
    };
    const bool all =
        ov_walk(rings_[ring].stretches, reach, visit_each, [&](const OvNode&) { return ++seen; });
    looks.take(seen);
    return all;
  }

  // The same for the ways of two rings, or each two ways of one. Rings with long ways that all meet
  // take more looks than a run takes time: they count as near.
  template <class Visit>
  bool each_near_pair(int32_t a, int32_t b, Visit visit) {
    const auto ways = static_cast<int64_t>(vertices(a).size() + vertices(b).size());
    const int64_t least = looks.left() - OvLooks::kPerVertex / 2 * ways;
    return each_way_in(a, box(b), [&](int32_t i, const OvWay& way) {
      const auto visit_both = [&](int32_t k, const OvWay& other) {
        looks.take(OvLooks::kOfTwoWays);
        return looks.left() >= least && visit(i, way, k, other);
      };
      return each_way_in(b, OvCorridor(way, margin_), visit_both, a == b ? i : 0);
    });
  }

  bool keep_apart(int32_t a, int32_t b);
  bool stand_apart(int32_t a, int32_t b);  // neither lies in the other, either
  bool comes_near_itself(int32_t ring);
  bool comes_near_itself(int32_t ring, int32_t way);  // with that way

  // Whether a ring comes near a place. It may also say so of a box that it only passes closely.
  bool comes_near(int32_t ring, const OvPoint& at);
  bool comes_near(int32_t ring, const OvBox& box);

  // How often a ring runs clockwise around a place that it does not touch.
  int32_t turns_around(int32_t ring, const OvPoint& at);

  OvLooks looks;

 private:
  struct Ring {
    std::span<const OvPoint> vertices;
    std::span<const OvNode> stretches;
  };

  const int64_t margin_;
  std::vector<Ring> rings_;
  KN_ArrayRoom room_;              // for their vertices and stretches
  std::vector<OvNode> stretches_;  // scratch
  OvBoxTree<OvBox> tree_;          // of the rings, with the margin
};
