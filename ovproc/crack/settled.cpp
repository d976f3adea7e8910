// A first crack pass compares all segments with each other. After it a few vertices merge, and all
// else stays where it is. So later passes have little or nothing to do, and where, can be told from
// the segments made since: only what comes too near to one of them can be cut, and only what lies
// near those that are cut can follow.

#include "ovproc/crack/settled.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "ovproc/crack/cell_chain.h"
#include "ovproc/crack/split_points.h"

namespace {

class SettledTest {
 public:
  explicit SettledTest(OvWorkArea& work)
      : work_(work), tolerance_(work.params->cluster_tolerance), unsettled_(work) {
    ov_chain_start_pool(work.pools);
  }
  ~SettledTest() { ov_pools_release_work(work_.pools); }
  SettledTest(const SettledTest&) = delete;
  SettledTest& operator=(const SettledTest&) = delete;

  OvUnsettled run() {
    if (!all_segments([this](OvHalfSegment* half) { return take(half); })) return {};
    if (unsettled_.is_nowhere()) return unsettled_;
    std::vector<OvBox> moving;
    all_segments([&](const OvHalfSegment* half) {
      const OvBox box = ov_segment_box(*half);
      if (unsettled_.touch(box) && !is_left_alone(half)) moving.push_back(box);
      return true;
    });
    if (moving.empty()) return OvUnsettled(work_);
    for (const OvBox& box : moving) unsettled_.add(box);
    return unsettled_;
  }

 private:
  // Goes through the first halves from bottom to top.
  template <class Condition>
  bool all_segments(Condition holds) {
    OvHalfSegment* half = ov_yskip_first_inside(work_);
    for (; !half->end_mark && (!half->is_first() || holds(half)); half = ov_yskip_next(work_, half))
      KN_RecordPool_Count(work_.pools);
    return half->end_mark;
  }

  // Collects the new segments; false when all others have to be looked at again.
  bool take(OvHalfSegment* half) {
    if (half->segment()->restless) return false;
    if (half->segment()->last_test >= work_.store.last_whole_pass) return true;
    OvCrackSegment ends;
    ov_store_segment_ends(work_, half, ends);
    if (ov_crack_collapses(ends, tolerance_)) return false;
    ov_chain_add(work_.pools, new_ones_, half);
    unsettled_.add(ov_segment_box(*half));
    return !unsettled_.is_everywhere();
  }

  // By the new segments.
  bool is_left_alone(const OvHalfSegment* half) {
    OvCrackSegment ends;
    ov_store_segment_ends(work_, half, ends);
    search_.start(ends.p1, ends.p2, static_cast<int64_t>(tolerance_));
    int32_t passed = 0;
    return ov_chain_visit(work_.pools, new_ones_, search_, passed, [&](const OvHalfSegment* other) {
      if (other == half) return true;
      OvCrackSegment other_ends;
      ov_store_segment_ends(work_, other, other_ends);
      return ov_crack_stay_apart(ends, other_ends, tolerance_);
    });
  }

  OvWorkArea& work_;
  double tolerance_;
  OvCellChain new_ones_{};
  OvChainSearch search_;
  OvUnsettled unsettled_;
};

}  // namespace

OvUnsettled::OvUnsettled(const OvWorkArea& work) {
  constexpr int64_t kRounding = 4;  // of the tolerance, and of a cut beside its segment
  reach_ = static_cast<int64_t>(work.params->cluster_tolerance) + kRounding;
  const OvBox& extent = work.grid.extent;
  if (extent.xmin <= extent.xmax) extent_ = extent;  // else there is no segment

  // About as many squares as segments.
  const int64_t width = extent_.xmax - extent_.xmin, height = extent_.ymax - extent_.ymin;
  const double w = static_cast<double>(width), h = static_cast<double>(height),
               count = std::max(work.store.sequence, 1);
  const double side = std::max({std::sqrt(w * h / count), w / count, h / count});
  shift_ = std::bit_width(static_cast<uint64_t>(side));
  columns_ = (width >> shift_) + 1;
  squares_.resize(static_cast<std::size_t>(columns_ * ((height >> shift_) + 1)));
}

OvUnsettled::Range OvUnsettled::squares_of(const OvBox& box) const {
  const auto stripe = [this](int64_t at, int64_t low, int64_t high) {
    return (std::clamp(at, low, high) - low) >> shift_;
  };
  const OvBox& all = extent_;
  return {stripe(box.xmin, all.xmin, all.xmax), stripe(box.xmax, all.xmin, all.xmax),
          stripe(box.ymin, all.ymin, all.ymax), stripe(box.ymax, all.ymin, all.ymax)};
}

template <class Condition>
bool OvUnsettled::all_of(const Range& range, Condition holds) const {
  for (int64_t row = range.first_row; row <= range.last_row; ++row)
    for (int64_t column = range.first_column; column <= range.last_column; ++column)
      if (!holds(static_cast<std::size_t>(row * columns_ + column))) return false;
  return true;
}

void OvUnsettled::add(const OvBox& segment) {
  constexpr int64_t kMostAtOnce = 1000, kMostOfAll = 8;  // an eighth
  if (is_everywhere()) return;
  const Range range = squares_of(segment.grown(reach_));
  marked_ += range.size();
  if (range.size() > kMostAtOnce || marked_ > std::ssize(squares_) / kMostOfAll + kMostAtOnce) {
    *this = {};
    return;
  }
  all_of(range, [this](std::size_t square) { return squares_[square] = true; });
}

bool OvUnsettled::touch(const OvBox& segment) const {
  constexpr int64_t kMany = 32;  // squares: so long a segment is not worth the search
  if (is_everywhere()) return true;
  const Range range = squares_of(segment);
  return range.size() > kMany ||
         !all_of(range, [this](std::size_t square) { return !squares_[square]; });
}

bool OvUnsettled::include(const OvBox& segment) const {
  return is_everywhere() || all_of(squares_of(segment.grown(reach_)),
                                   [this](std::size_t square) { return squares_[square]; });
}

OvUnsettled ov_crack_unsettled(OvWorkArea& work) {
  const OvStore& store = work.store;
  if (store.last_whole_pass == 0) return {};
  return store.settled == store.sequence ? OvUnsettled(work) : SettledTest(work).run();
}
