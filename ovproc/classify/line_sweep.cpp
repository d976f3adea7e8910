// Lines among areas. The sweep knows which areas lie beside each segment, but names them only where
// the output will ask: hundreds may lie over each other, and most segments are their outlines. It
// goes by points, since the ends of lines that meet are different vertices.

#include <optional>

#include "ovproc/classify/classifiers.h"
#include "ovproc/classify/cover_sweep.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/selection.h"
#include "ovproc/input/lone_rings.h"

namespace {

// Whether nothing is read afterwards but the lines that are selected.
bool writes_lines_alone(const OvParamBlock& params) {
  return params.current == OvKind::line && !params.markers.checks_elements &&
         params.code_is(OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR);
}

struct Place {
  OvCover areas;    // right of the segment
  OvCover on_left;  // of it
};

class LineSweep {
 public:
  // Sets the tile marks of the segments, or else their selected sides.
  LineSweep(OvWorkArea& work, bool sets_tile_marks)
      : work_(work),
        sets_tile_marks_(sets_tile_marks),
        writes_lines_alone_(writes_lines_alone(*work.params)),
        frame_(work.params->tiled_run ? ov_layer_bit(work.params->layer_count) : 0),
        selection_(ov_classify_selection(work)),
        sweep_(work, bare_place(work)) {
    selection_.both_sides = true;
    selection_.folds_layers = work.params->markers.checks_self_overlap;
  }

  void run();

 private:
  static Place bare_place(OvWorkArea& work);
  void enter(OvHalfSegment& half, const OvHalfSegment* ended);
  bool is_read(const OvHalfSegment& half) const;
  bool is_written(const OvSegmentRecord& segment) const;
  void classify(OvHalfSegment& half, const Place& place);
  void judge(const OvHalfSegment& half, const Place& place);
  void follow(OvHalfSegment& half, const OvHalfSegment& ended);

  OvWorkArea& work_;
  const bool sets_tile_marks_;
  const bool writes_lines_alone_;
  const uint32_t frame_;  // the layer of the tile, beyond which lines may go on
  OvSelection selection_;
  OvCoverSweep<Place> sweep_;

  // The segment that was judged last, with what led to its result. Copies of a line or a point come
  // one after the other.
  struct Judged {
    const OvHalfSegment* half;
    const OvClassRecord* own;  // before it was judged
    Place place;
  };
  std::optional<Judged> last_;
};

void LineSweep::run() {
  ov_for_each_point(work_, [this](const OvHalvesAtPoint& halves) {
    const OvHalfSegment* ended = nullptr;
    ov_ends_first(halves, [&](OvHalfSegment& half) {
      if (OvSweep::holds(half)) {
        sweep_.leave(half);
        ended = &half;
      } else {
        enter(half, halves.size() == 2 ? ended : nullptr);
      }
    });
  });
}

// The frame names what lies outside the features of a layer.
Place LineSweep::bare_place(OvWorkArea& work) {
  Place bare{OvCover(work.pools), OvCover(work.pools)};
  const OvClassList& outside = ov_yskip_first(work)->segment()->classes->right;
  for (const OvClassEntry* entry = outside.first; entry; entry = entry->next) {
    const OvCoverChange area{entry->key, ov_entry_count(*entry)};
    bare.areas.add({&area, 1});
  }
  return bare;
}

// `ended` is the end of another segment, if nothing but these two meets there.
void LineSweep::enter(OvHalfSegment& half, const OvHalfSegment* ended) {
  if (ended && ov_classlist_equal(ended->segment()->classes->self, half.segment()->classes->self)) {
    const Place& place = sweep_.go_on(half);
    if (is_read(half)) is_read(*ended) ? follow(half, *ended) : classify(half, place);
    return;
  }
  const auto [node, neighbour, left, right] = sweep_.enter(half);
  // Segments that lie on each other share what lies beside them.
  const bool lies_on_neighbour = node.from == neighbour.from && node.to == neighbour.to;
  if (!lies_on_neighbour) right.on_left = left.areas;
  if (is_read(half)) classify(half, right);
}

bool LineSweep::is_read(const OvHalfSegment& half) const {
  return !writes_lines_alone_ || half.has_serial() || half.segment()->classes->self;
}

// By this tile or by its neighbour.
bool LineSweep::is_written(const OvSegmentRecord& segment) const {
  return !writes_lines_alone_ || ov_classify_selects_line_within(selection_, segment, frame_);
}

void LineSweep::classify(OvHalfSegment& half, const Place& place) {
  const OvClassRecord* own = half.segment()->classes;
  if (last_ && own == last_->own && place.areas.is_copy_of(last_->place.areas) &&
      place.on_left.is_copy_of(last_->place.on_left))
    return follow(half, *last_->half);
  ov_store_unshare_class_record(work_, &half);
  judge(half, place);
  ov_store_share_class_record(work_, &half);
  last_.emplace(&half, own, place);
}

void LineSweep::judge(const OvHalfSegment& half, const Place& place) {
  OvSegmentRecord& segment = *half.segment();
  OvClassRecord& classes = *segment.classes;
  const uint32_t layers = ov_classify_segment_mask(selection_, classes);
  classes.left_mask = place.on_left.layers();
  classes.right_mask = place.areas.layers();
  const auto evaluate =
      sets_tile_marks_ ? ov_classify_eval_line_tiled : ov_classify_eval_line_features;
  evaluate(selection_, segment, layers);

  const OvCover none(work_.pools);
  const bool names_areas = is_written(segment);
  (names_areas ? place.on_left : none).name(classes.left);
  (names_areas ? place.areas : none).name(classes.right);
  if (selection_.dissolves && half.has_serial())
    ov_classify_strip_lists(work_.pools, selection_, classes);
}

void LineSweep::follow(OvHalfSegment& half, const OvHalfSegment& ended) {
  ov_store_join_class_record(work_, &half, &ended);
  OvSegmentRecord& segment = *half.segment();
  if (sets_tile_marks_) {
    segment.tile_mark = ended.segment()->tile_mark;
    return;
  }
  segment.selected_left = ended.segment()->selected_left;
  segment.selected_right = ended.segment()->selected_right;
}

// The areas that are not in the store lie around whole pieces of lines.
void add_lone_areas(OvWorkArea& work) {
  OvSelection selection = ov_classify_selection(work);
  selection.both_sides = true;
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    if (!half->is_first()) continue;
    OvSegmentRecord& segment = *half->segment();
    const OvClassKey area = work.lone_rings->area_around(*half);
    segment.number = 0;
    if (!area) continue;
    ov_store_unshare_class_record(work, half);
    OvClassRecord& classes = *segment.classes;
    ov_classlist_insert(work.pools, classes.left, area);
    ov_classlist_insert(work.pools, classes.right, area);
    classes.left_mask = ov_classify_layers(&classes.left);
    classes.right_mask = ov_classify_layers(&classes.right);
    ov_classify_eval_line_features(selection, segment, 0);
    ov_store_share_class_record(work, half);
  }
}

}  // namespace

void ov_classify_lines_features(OvWorkArea& work) {
  ov_classify_begin(work);
  LineSweep(work, false).run();
  if (work.lone_rings) add_lone_areas(work);
}

void ov_classify_lines_tiled(OvWorkArea& work) {
  ov_classify_begin(work);
  LineSweep(work, true).run();
}
