// One sweep from bottom to top carries what covers the place to the right of each segment that it
// crosses. Only those few covers are ever in memory. What changes from the left neighbour's cover
// to a segment's own is all that the segment has to say.

#include "ovproc/classify/area_borders.h"

#include <algorithm>
#include <string_view>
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
struct Cover {
  std::vector<Covering> areas;  // by area
  uint32_t kept = 0;            // the layers of which something is left here

  bool selected() const { return kept != 0; }
  bool keeps(OvClassKey area) const { return kept & ov_layer_bit(ov_key_layer(area)); }
};

class BorderSweep {
 public:
  explicit BorderSweep(OvWorkArea& work)
      : work_(work),
        sweep_(work),
        everywhere_(ov_yskip_first(work)->segment()->classes->right_mask) {
    judge(bare_);
  }

  void run();

 private:
  using Covers = std::unordered_map<const OvSegmentRecord*, Cover>;

  void judge(Cover& cover) const;
  void begin(OvHalfSegment& half);
  bool goes_on(const OvHalfSegment& half) const;
  void follow(OvHalfSegment& half);
  Cover& new_cover(const OvSegmentRecord& segment);
  void cross(const OvClassRecord& classes, const Cover& left, Cover& right);
  void drop_what_ends(const Cover& left, const Cover& right);
  void keep_borders(OvHalfSegment& half);

  OvWorkArea& work_;
  OvSweep sweep_;
  const uint32_t everywhere_;  // layers of lines and points, as the frame says
  Cover bare_;                 // a place without areas

  Covers covers_;                         // right of the segments in the sweep; none for the frame
  const OvHalfSegment* ended_ = nullptr;  // by the half before this one
  Covers::node_type ended_cover_;         // of the last segment that ended
  std::vector<OvClassKey> ending_, beginning_;  // the areas of the segment at hand
};

void BorderSweep::judge(Cover& cover) const {
  uint32_t layers = everywhere_;
  for (const Covering& covering : cover.areas) layers |= ov_layer_bit(ov_key_layer(covering.area));
  const bool selected = ov_classify_eval_layers(work_.program, layers);
  const bool is_updated = work_.params->markers.update_nonplanar && layers & ov_layer_bit(2);
  cover.kept = !selected ? 0 : is_updated ? ~ov_layer_bit(1) : ~0u;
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

  OvSegmentRecord& segment = *half.segment();
  const auto beside = covers_.find(ov_sweep_left(&node)->half->segment());
  const Cover& left = beside == covers_.end() ? bare_ : beside->second;
  Cover& right = new_cover(segment);
  cross(*segment.classes, left, right);
  judge(right);
  if (~(left.kept & right.kept)) drop_what_ends(left, right);
  // With the same areas on both sides it bounds nothing: an area has collapsed into it, or covers
  // one side more often than the other.
  const bool is_border = !ending_.empty() || !beginning_.empty();
  segment.selected_left = is_border && left.selected();
  segment.selected_right = is_border && right.selected();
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
  cover.areas.clear();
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
  auto at = left.areas.begin();
  while (ends || begins) {
    const OvClassKey area = !ends || (begins && begins->key < ends->key) ? begins->key : ends->key;
    const auto from = std::exchange(
        at, std::ranges::lower_bound(at, left.areas.end(), area, {}, &Covering::area));
    right.areas.insert(right.areas.end(), from, at);
    const int32_t before = at != left.areas.end() && at->area == area ? (at++)->times : 0;
    const int32_t behind = before - take(ends, area) + take(begins, area);
    if (behind != 0) right.areas.push_back({area, behind});
    if (before != 0 && behind == 0) ending_.push_back(area);
    if (before == 0 && behind != 0) beginning_.push_back(area);
  }
  right.areas.insert(right.areas.end(), at, left.areas.end());
}

// Where an area is not kept, nothing is left of it.
void BorderSweep::drop_what_ends(const Cover& left, const Cover& right) {
  const auto is_in = [](const Cover& cover, OvClassKey area) {
    const auto found = std::ranges::lower_bound(cover.areas, area, {}, &Covering::area);
    return cover.keeps(area) && found != cover.areas.end() && found->area == area;
  };
  const auto find = [&](const Cover& cover, const Cover& other, std::vector<OvClassKey>& lone) {
    lone.clear();
    for (const Covering& covering : cover.areas)
      if (cover.keeps(covering.area) && !is_in(other, covering.area)) lone.push_back(covering.area);
  };
  find(left, right, ending_);
  find(right, left, beginning_);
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
  // XDL joins areas of both layers. Part classes are told by whole rings alone.
  const bool joins = std::string_view(params.selection).find("XDL") != std::string_view::npos;
  return regions_alone &&
         params.code_is(OV_OP_INTEGRATE, OV_OP_OVERLAY_NONPLANAR, OV_OP_CLIP_AREAS_NONPLANAR) &&
         !joins && params.rings_needed && !params.has_part_classes &&
         ov_classify_area_layers(params) != 0;
}

void ov_classify_area_borders(OvWorkArea& work) {
  ov_classify_begin(work);
  BorderSweep(work).run();
}
