// One sweep from bottom to top carries what covers the place to the right of each segment that it
// crosses. Only those few covers are ever in memory. What changes from the left neighbour's cover
// to a segment's own is all that the segment has to say.

#include "ovproc/classify/area_borders.h"

#include <algorithm>
#include <bit>
#include <unordered_map>
#include <utility>
#include <vector>

#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/selection.h"
#include "ovproc/classify/sides.h"
#include "ovproc/classify/sweep.h"

namespace {

// How often an area covers a place. Where its outline crosses itself that can be a negative number,
// and the area covers the place all the same.
struct Covering {
  OvClassKey area;
  int32_t times;  // not 0
};
using Cover = std::vector<Covering>;  // by area

class BorderSweep {
 public:
  explicit BorderSweep(OvWorkArea& work)
      : work_(work), sweep_(work), selects_bare_(selects(false)), selects_covered_(selects(true)) {}

  void run();

 private:
  using Covers = std::unordered_map<const OvSegmentRecord*, Cover>;

  bool selects(bool covered) const;
  void begin(OvHalfSegment& half);
  bool goes_on(const OvHalfSegment& half) const;
  void follow(OvHalfSegment& half);
  Cover& new_cover(const OvSegmentRecord& segment);
  void cross(const OvClassRecord& classes, const Cover& left, Cover& right);
  void keep_borders(OvHalfSegment& half);

  OvWorkArea& work_;
  OvSweep sweep_;
  const bool selects_bare_, selects_covered_;  // a side without areas, and one with some

  Covers covers_;                         // right of the segments in the sweep; none for the frame
  const OvHalfSegment* ended_ = nullptr;  // by the half before this one
  Covers::node_type ended_cover_;         // of the last segment that ended
  std::vector<OvClassKey> ending_, beginning_;  // the areas of the segment at hand
};

// Layers of lines and points lie everywhere, as the frame says.
bool BorderSweep::selects(bool covered) const {
  const uint32_t everywhere = ov_yskip_first(work_)->segment()->classes->right_mask;
  const uint32_t areas = covered ? ov_classify_area_layers(*work_.params) : 0;
  return ov_classify_eval_layers(work_.program, everywhere | areas);
}

void BorderSweep::run() {
  for (OvHalfSegment* half = ov_yskip_first_inside(work_); !half->end_mark;
       half = ov_yskip_next(work_, half)) {
    KN_RecordPool_Count(work_.pools);
    if (OvSweep::holds(*half)) {
      sweep_.leave(*half);
      ended_ = half;
      ended_cover_ = covers_.extract(half->segment());
    } else if (!half->has_serial()) {  // else it belongs to a line
      begin(*half);
      ended_ = nullptr;
    }
  }
}

void BorderSweep::begin(OvHalfSegment& half) {
  const OvSweepNode& node = sweep_.enter(half);
  if (goes_on(half)) return follow(half);

  static const Cover kNothing;
  OvSegmentRecord& segment = *half.segment();
  const auto beside = covers_.find(ov_sweep_left(&node)->half->segment());
  const Cover& left = beside == covers_.end() ? kNothing : beside->second;
  Cover& right = new_cover(segment);
  cross(*segment.classes, left, right);
  // With the same areas on both sides it bounds nothing: an area has collapsed into it, or covers
  // one side more often than the other.
  const bool is_border = !ending_.empty() || !beginning_.empty();
  segment.selected_left = is_border && (left.empty() ? selects_bare_ : selects_covered_);
  segment.selected_right = is_border && (right.empty() ? selects_bare_ : selects_covered_);
  keep_borders(half);
}

// Whether nothing but these two segments meets where the last one ended.
bool BorderSweep::goes_on(const OvHalfSegment& half) const {
  return ended_ && ended_->vertex == half.vertex && half.vertex->uses == 2 &&
         ov_classlist_equal(ended_->segment()->classes->self, half.segment()->classes->self);
}

void BorderSweep::follow(OvHalfSegment& half) {
  OvSegmentRecord& segment = *half.segment();
  const OvSegmentRecord& before = *ended_->segment();
  if (segment.classes != before.classes) ov_store_join_class_record(work_, &half, ended_);
  segment.selected_left = before.selected_left;
  segment.selected_right = before.selected_right;
  ended_cover_.key() = &segment;
  covers_.insert(std::move(ended_cover_));
}

Cover& BorderSweep::new_cover(const OvSegmentRecord& segment) {
  if (!ended_cover_) return covers_[&segment];
  ended_cover_.key() = &segment;
  Cover& cover = covers_.insert(std::move(ended_cover_)).position->second;
  cover.clear();
  return cover;
}

void BorderSweep::cross(const OvClassRecord& classes, const Cover& left, Cover& right) {
  ending_.clear();
  beginning_.clear();
  const OvClassEntry *ends = classes.left.first, *begins = classes.right.first;
  const auto take = [](const OvClassEntry*& entry, OvClassKey area) {
    if (!entry || entry->key != area) return 0;
    return static_cast<int32_t>(std::exchange(entry, entry->next)->count_word << 1) >> 1;
  };
  auto at = left.begin();
  while (ends || begins) {
    const OvClassKey area = !ends || (begins && begins->key < ends->key) ? begins->key : ends->key;
    const auto from =
        std::exchange(at, std::ranges::lower_bound(at, left.end(), area, {}, &Covering::area));
    right.insert(right.end(), from, at);
    const int32_t before = at != left.end() && at->area == area ? (at++)->times : 0;
    const int32_t behind = before - take(ends, area) + take(begins, area);
    if (behind != 0) right.push_back({area, behind});
    if (before != 0 && behind == 0) ending_.push_back(area);
    if (before == 0 && behind != 0) beginning_.push_back(area);
  }
  right.insert(right.end(), at, left.end());
}

// Mostly the store's own lists say so already.
void BorderSweep::keep_borders(OvHalfSegment& half) {
  const auto names = [](const OvClassList& list, const std::vector<OvClassKey>& areas) {
    const OvClassEntry* entry = list.first;
    for (const OvClassKey area : areas) {
      if (!entry || entry->key != area) return false;
      entry = entry->next;
    }
    return !entry;
  };
  const OvClassRecord& stored = *half.segment()->classes;
  if (names(stored.left, ending_) && names(stored.right, beginning_)) return;
  ov_store_unshare_class_record(work_, &half);
  OvClassRecord& classes = *half.segment()->classes;
  ov_classlist_clear(work_.pools, classes.left);
  ov_classlist_clear(work_.pools, classes.right);
  for (const OvClassKey area : ending_) ov_classlist_insert(work_.pools, classes.left, area);
  for (const OvClassKey area : beginning_) ov_classlist_insert(work_.pools, classes.right, area);
  ov_store_share_class_record(work_, &half);
}

}  // namespace

bool ov_wants_borders_alone(const OvParamBlock& params) {
  const OvOutputs& out = params.outputs;
  const bool regions_alone = out.channels && !out.coverage && !out.database && !out.par &&
                             params.request.FeatureType[0] == KN_OUTPUT_REGION;
  // The masks of a cover would have to tell several layers of areas apart. Part classes are told by
  // whole rings alone.
  return regions_alone && params.code_is(OV_OP_INTEGRATE) && params.rings_needed &&
         !params.has_part_classes && std::has_single_bit(ov_classify_area_layers(params));
}

int32_t ov_classify_area_borders(OvWorkArea& work) {
  if (const int32_t status = ov_classify_begin(work)) return status;
  BorderSweep(work).run();
  return 0;
}
