// A sweep compares what is left of the areas on both sides of each segment: the difference is all
// that the segment has to say. Where the selection merges areas, a polygon belongs to all that
// something is left of anywhere in it. So a second sweep gathers these, once there are polygons,
// and the segments tell how the polygons beside them differ.

#include "ovproc/classify/area_borders.h"

#include <algorithm>
#include <unordered_map>
#include <utility>
#include <vector>

#include "ovproc/classify/cover_sweep.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/selection.h"

namespace {

constexpr uint32_t kAllLayers = ~0u;

struct Place {
  OvCover areas;
  uint32_t kept = 0;    // the layers of which something is left here
  int32_t polygon = 0;  // that it lies in, when there are any; 0 for none

  bool selected() const { return kept != 0; }
};

class AreaBorders {
 public:
  explicit AreaBorders(OvWorkArea& work)
      : work_(work),
        selection_(ov_classify_selection(work)),
        merges_(std::ranges::any_of(work.program, &OvStatement::xdl_mask)),
        everywhere_(ov_yskip_first(work)->segment()->classes->right_mask) {}

  bool merges() const { return merges_; }
  void select();
  void tell_polygons_apart();

 private:
  template <class Begin, class Follow>
  void sweep(Begin begin, Follow follow);
  void judge(Place& place) const;
  void select(OvHalfSegment& half, const Place& left, const Place& right);
  bool dissolves(const OvSegmentRecord& segment, const Place& left, const Place& right) const;
  std::vector<OvCover> areas_of_polygons();

  void name_borders(OvHalfSegment& half);
  void share_borders(OvHalfSegment& half, const OvHalfSegment& before);

  OvWorkArea& work_;
  const OvSelection selection_;
  const bool merges_;
  const uint32_t everywhere_;                   // layers of lines and points, as the frame says
  std::vector<OvClassKey> ending_, beginning_;  // the areas of the segment at hand
};

template <class Begin, class Follow>
void AreaBorders::sweep(Begin begin, Follow follow) {
  Place bare{OvCover(work_.pools)};
  judge(bare);
  const auto judge_and_begin = [&](OvHalfSegment& half, const Place& left, Place& right) {
    judge(right);
    begin(half, left, right);
  };
  OvCoverSweep(work_, std::move(bare)).run(judge_and_begin, follow);
}

void AreaBorders::judge(Place& place) const {
  const uint32_t layers = everywhere_ | place.areas.layers();
  const OvMarkers& markers = work_.params->markers;
  const bool is_shared = markers.covered_once && !place.areas.is_one_area();
  if (is_shared || !ov_classify_eval_layers(work_.program, layers))
    place.kept = 0;
  else if (markers.merges_area_errors)  // the found errors in the window, the known ones around it
    place.kept = ov_layer_bit(layers & ov_layer_bit(3) ? 2 : 1);
  else
    place.kept =
        markers.update_nonplanar && layers & ov_layer_bit(2) ? ~ov_layer_bit(1) : kAllLayers;
}

// ---- What is selected

void AreaBorders::select() {
  sweep([this](OvHalfSegment& half, const Place& left,
               const Place& right) { select(half, left, right); },
        [this](OvHalfSegment& half, const OvHalfSegment& before) {
          share_borders(half, before);
          half.segment()->kind = before.segment()->kind;
          half.segment()->selected_left = before.segment()->selected_left;
          half.segment()->selected_right = before.segment()->selected_right;
        });
}

void AreaBorders::select(OvHalfSegment& half, const Place& left, const Place& right) {
  OvSegmentRecord& segment = *half.segment();
  // What is left of areas that merge shows only once there are polygons.
  const uint32_t on_left = merges_ ? kAllLayers : left.kept;
  const uint32_t on_right = merges_ ? kAllLayers : right.kept;
  left.areas.find_lone(on_left, right.areas, on_right, ending_);
  right.areas.find_lone(on_right, left.areas, on_left, beginning_);
  // With the same areas on both sides it bounds nothing: an area has collapsed into it, or covers
  // one side more often than the other. But bare ground may be a gap, and all that is drawn there
  // bounds it.
  const bool is_bare = work_.params->code_is(OV_OP_AUTO_COMPLETE) && !right.areas.layers();
  if (is_bare) segment.kind = kLeftOnlySegment;
  const bool is_border =
      !ending_.empty() || !beginning_.empty() || (is_bare && !left.areas.layers());
  const bool stays = is_border && !(merges_ && dissolves(segment, left, right));
  segment.selected_left = stays && left.selected();
  segment.selected_right = stays && right.selected();
  if (!merges_) name_borders(half);
}

bool AreaBorders::dissolves(const OvSegmentRecord& segment, const Place& left,
                            const Place& right) const {
  return ov_classify_dissolves(selection_, left.areas.layers(), right.areas.layers(),
                               ov_classify_segment_mask(selection_, *segment.classes));
}

// ---- What merged areas consist of

void AreaBorders::tell_polygons_apart() {
  const std::vector<OvCover> areas = areas_of_polygons();
  std::unordered_map<uint64_t, const OvHalfSegment*> borders;  // one between each two polygons
  for (OvHalfSegment* half = ov_yskip_first_inside(work_); !half->end_mark;
       half = ov_yskip_next(work_, half)) {
    KN_RecordPool_Count(work_.pools);
    const OvSegmentRecord& segment = *half->segment();
    if (!half->is_first() || !segment.selected()) continue;
    const uint32_t left = segment.selected_left ? segment.arc->left_polygon : 0;
    const uint32_t right = segment.selected_right ? segment.arc->right_polygon : 0;
    const auto [border, is_first] = borders.try_emplace(uint64_t{left} << 32 | right, half);
    if (!is_first) {
      share_borders(*half, *border->second);
      continue;
    }
    areas[left].find_lone(kAllLayers, areas[right], kAllLayers, ending_);
    areas[right].find_lone(kAllLayers, areas[left], kAllLayers, beginning_);
    name_borders(*half);
  }
}

// By the polygons' numbers.
std::vector<OvCover> AreaBorders::areas_of_polygons() {
  std::vector<OvCover> areas(std::size_t{1} + work_.polygons.count, OvCover(work_.pools));
  sweep(
      [&](const OvHalfSegment& half, const Place&, Place& right) {
        const OvSegmentRecord& segment = *half.segment();
        if (segment.selected())
          right.polygon = segment.selected_right ? segment.arc->right_polygon : 0;
        if (right.polygon) areas[right.polygon].unite(right.areas, right.kept);
      },
      [](const OvHalfSegment&, const OvHalfSegment&) {});
  return areas;
}

// ---- What a segment says

// Mostly the store's own lists say so already.
void AreaBorders::name_borders(OvHalfSegment& half) {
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

void AreaBorders::share_borders(OvHalfSegment& half, const OvHalfSegment& before) {
  if (half.segment()->classes != before.segment()->classes)
    ov_store_join_class_record(work_, &half, &before);
}

}  // namespace

void ov_classify_area_borders(OvWorkArea& work) {
  ov_classify_begin(work);
  AreaBorders(work).select();
}

void ov_classify_merged_borders(OvWorkArea& work) {
  if (AreaBorders borders(work); borders.merges()) borders.tell_polygons_apart();
}
