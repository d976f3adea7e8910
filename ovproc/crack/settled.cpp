// A first crack pass compares all segments with each other. After it a few vertices merge, and all
// else stays where it is. So later passes mostly have nothing to do, and that can be told from the
// segments made since: while none of them comes near another one, nothing has changed.

#include "ovproc/crack/settled.h"

#include <algorithm>
#include <vector>

#include "ovproc/crack/cell_chain.h"
#include "ovproc/crack/split_points.h"

namespace {

class SettledTest {
 public:
  explicit SettledTest(OvWorkArea& work) : work_(work), tolerance_(work.params->cluster_tolerance) {
    ov_chain_start_pool(work.pools);
  }
  ~SettledTest() { KN_PoolSet_Reset_Work_Pools(work_.pools); }
  SettledTest(const SettledTest&) = delete;
  SettledTest& operator=(const SettledTest&) = delete;

  bool passes() {
    return all_segments([this](OvHalfSegment* half) { return take(half); }) &&
           (bands_.empty() ||
            all_segments([this](OvHalfSegment* half) { return is_left_alone(half); }));
  }

 private:
  struct Band {
    int64_t low, high;
  };

  // Goes through the first halves from bottom to top.
  template <class Condition>
  bool all_segments(Condition holds) {
    OvHalfSegment* half = ov_yskip_first_inside(work_);
    while (!half->end_mark && (!half->is_first() || holds(half))) half = ov_yskip_next(work_, half);
    return half->end_mark;
  }

  // Collects the new segments and their heights; false when others have to be looked at again.
  bool take(OvHalfSegment* half) {
    if (half->segment->restless) return false;
    if (half->segment->last_test >= work_.store.last_whole_pass) return true;
    OvCrackSegment ends;
    ov_store_segment_ends(work_, half, ends);
    if (ov_crack_collapses(ends, tolerance_)) return false;
    ov_chain_add(work_.pools, new_ones_, half);
    const auto reach = static_cast<int64_t>(tolerance_) + 1;
    const Band band{ends.p1.y - reach, ends.p2.y + reach};
    if (bands_.empty() || bands_.back().high < band.low) bands_.push_back(band);
    bands_.back().high = std::max(bands_.back().high, band.high);
    return true;
  }

  // By the new segments.
  bool is_left_alone(const OvHalfSegment* half) {
    while (band_ < bands_.size() && bands_[band_].high < half->at().y) ++band_;
    if (band_ == bands_.size() || half->partner->at().y < bands_[band_].low) return true;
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
  std::vector<Band> bands_;  // of heights, from bottom to top
  std::size_t band_ = 0;     // those before it lie below the segment at hand
};

}  // namespace

bool ov_crack_has_settled(OvWorkArea& work) {
  return work.store.last_whole_pass != 0 && SettledTest(work).passes();
}
