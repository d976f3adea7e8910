// One sweep from bottom to top carries what covers the place to the right of each segment that it
// crosses. What changes from the left neighbour's cover to a segment's own is all that the segment
// has to say.

#include "ovproc/classify/area_borders.h"

#include <unordered_map>
#include <utility>
#include <vector>

#include "ovproc/base/cover.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/selection.h"
#include "ovproc/classify/sides.h"
#include "ovproc/classify/sweep.h"

namespace {

struct Place {
  OvCover areas;
  uint32_t kept = 0;  // the layers of which something is left here

  bool selected() const { return kept != 0; }
};

class BorderSweep {
 public:
  explicit BorderSweep(OvWorkArea& work)
      : work_(work),
        sweep_(work),
        everywhere_(ov_yskip_first(work)->segment()->classes->right_mask),
        bare_{OvCover(work.pools)} {
    judge(bare_);
  }

  void run();

 private:
  using Places = std::unordered_map<const OvSegmentRecord*, Place>;

  void judge(Place& place) const;
  void begin(OvHalfSegment& half);
  bool goes_on(const OvHalfSegment& half) const;
  void follow(OvHalfSegment& half);
  Place& new_place(const OvSegmentRecord& segment, const OvCover& areas);
  void keep_borders(OvHalfSegment& half);

  OvWorkArea& work_;
  OvSweep sweep_;
  const uint32_t everywhere_;  // layers of lines and points, as the frame says
  Place bare_;                 // without areas

  Places places_;                         // right of the segments in the sweep; none for the frame
  const OvHalfSegment* ended_ = nullptr;  // by the half before this one
  Places::node_type ended_place_;         // of the last segment that ended
  std::vector<OvClassKey> ending_, beginning_;  // the areas of the segment at hand
};

void BorderSweep::judge(Place& place) const {
  const uint32_t layers = everywhere_ | place.areas.layers();
  const OvMarkers& markers = work_.params->markers;
  if (!ov_classify_eval_layers(work_.program, layers))
    place.kept = 0;
  else if (markers.merges_area_errors)  // the found errors in the window, the known ones around it
    place.kept = ov_layer_bit(layers & ov_layer_bit(3) ? 2 : 1);
  else
    place.kept = markers.update_nonplanar && layers & ov_layer_bit(2) ? ~ov_layer_bit(1) : ~0u;
}

void BorderSweep::run() {
  for (OvHalfSegment* half = ov_yskip_first_inside(work_); !half->end_mark;
       half = ov_yskip_next(work_, half)) {
    KN_RecordPool_Count(work_.pools);
    if (OvSweep::holds(*half)) {
      sweep_.leave(*half);
      ended_ = half;
      ended_place_ = places_.extract(half->segment());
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
  const auto beside = places_.find(ov_sweep_left(&node)->half->segment());
  const Place& left = beside == places_.end() ? bare_ : beside->second;
  Place& right = new_place(segment, left.areas);
  for (const OvClassEntry* ends = segment.classes->left.first; ends; ends = ends->next)
    right.areas.add(ends->key, -ov_entry_count(*ends));
  for (const OvClassEntry* begins = segment.classes->right.first; begins; begins = begins->next)
    right.areas.add(begins->key, ov_entry_count(*begins));
  judge(right);
  left.areas.find_lone(left.kept, right.areas, right.kept, ending_);
  right.areas.find_lone(right.kept, left.areas, left.kept, beginning_);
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
  ended_place_.key() = &segment;
  places_.insert(std::move(ended_place_));
}

Place& BorderSweep::new_place(const OvSegmentRecord& segment, const OvCover& areas) {
  if (!ended_place_) return places_.try_emplace(&segment, areas).first->second;
  ended_place_.key() = &segment;
  Place& place = places_.insert(std::move(ended_place_)).position->second;
  place.areas = areas;
  return place;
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

void ov_classify_area_borders(OvWorkArea& work) {
  ov_classify_begin(work);
  BorderSweep(work).run();
}
