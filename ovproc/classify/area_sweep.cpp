// Areas: one sweep from bottom to top carries the layers and features of each piece of the plane
// from its left boundary to its right one. A segment that only continues another takes what that
// one got.

#include "ovproc/classify/classifiers.h"
#include "ovproc/classify/classify.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/selection.h"
#include "ovproc/classify/sides.h"
#include "ovproc/classify/sweep.h"

namespace {

struct Pass {
  KN_PoolSet& pools;
  OvSelection selection;
  uint32_t area_layers;
};

using ClassifySegment = void (*)(const Pass& pass, OvSegmentRecord& segment, OvSegmentRecord& left);

void by_masks(const Pass& pass, OvSegmentRecord& segment, OvSegmentRecord& left, uint32_t layers) {
  ov_classify_spread_area_masks(*segment.classes, *left.classes, pass.area_layers);
  ov_classify_eval_area(pass.selection, left, segment, layers);
}

void by_masks_with_right_features(const Pass& pass, OvSegmentRecord& segment,
                                  OvSegmentRecord& left) {
  OvClassRecord& classes = *segment.classes;
  const uint32_t layers = ov_classify_segment_mask(pass.selection, classes);
  ov_classlist_cross(pass.pools, classes.left, left.classes->right, pass.area_layers);
  ov_classlist_merge(pass.pools, classes.right, classes.left);
  by_masks(pass, segment, left, layers);
}

void by_masks_with_features(const Pass& pass, OvSegmentRecord& segment, OvSegmentRecord& left) {
  const uint32_t layers = ov_classify_segment_mask(pass.selection, *segment.classes);
  ov_classify_spread_features(pass.pools, *segment.classes, *left.classes, pass.area_layers);
  by_masks(pass, segment, left, layers);
}

void by_features(const Pass& pass, OvSegmentRecord& segment, OvSegmentRecord& left) {
  OvClassRecord& classes = *segment.classes;
  const uint32_t layers = ov_classify_segment_mask(pass.selection, classes);
  ov_classify_spread_features(pass.pools, classes, *left.classes, pass.area_layers);
  classes.left_mask = ov_classify_layers(&classes.left);
  classes.right_mask = ov_classify_layers(&classes.right);
  ov_classify_eval_area_features(pass.selection, left, segment, layers);
}

// A segment with the same areas on both sides bounds nothing: an area has collapsed into it, or
// covers one side more often than the other.
template <ClassifySegment classify>
void between_unlike_areas(const Pass& pass, OvSegmentRecord& segment, OvSegmentRecord& left) {
  classify(pass, segment, left);
  if (!segment.selected() || !ov_classlist_same_keys(left.classes->right, segment.classes->right))
    return;
  segment.selected_left = segment.selected_right = false;
  ov_classify_hang_piece(left, segment);  // with what will hang on it
}

// The masks count how often outlines run clockwise around each side. Only the border of what they
// run around at all is a boundary. A count may fall below 0, in a loop that runs backwards; it
// must be carried on as it is, or all that lies to the right would be counted once too often.
void by_depth(const Pass&, OvSegmentRecord& segment, OvSegmentRecord& left) {
  OvClassRecord& classes = *segment.classes;
  const uint32_t depth = left.classes->right_mask;
  classes.right_mask += depth - classes.left_mask;
  classes.left_mask = depth;
  const bool covers_left = static_cast<int32_t>(classes.left_mask) > 0;
  const bool covers_right = static_cast<int32_t>(classes.right_mask) > 0;
  if (covers_left && covers_right) return;
  segment.selected_left = covers_left;
  segment.selected_right = covers_right;
}

struct Classifier {
  ClassifySegment classify;
  bool evaluates = true;    // else the program only has to load
  bool takes_lines = true;  // segments of lines, whose vertices have serials
  bool keeps_kind = false;  // kinds tell which sides are selected
};

void follow(OvWorkArea& work, OvHalfSegment& half, const OvHalfSegment& previous) {
  OvSegmentRecord& segment = *half.segment();
  ov_store_join_class_record(work, &half, &previous);
  segment.selected_left = previous.segment()->selected_left;
  segment.selected_right = previous.segment()->selected_right;
}

void sweep(OvWorkArea& work, const Classifier& classifier) {
  ov_classify_begin(work);
  Pass pass{work.pools, ov_classify_selection(work), ov_classify_area_layers(*work.params)};
  pass.selection.dissolves &= classifier.evaluates;
  pass.selection.both_sides = !work.params->rings_needed;

  OvSweep sweep(work);
  const OvHalfSegment* ended = nullptr;  // by the half before this one
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    if (OvSweep::holds(*half)) {
      sweep.leave(*half);
      ended = half;
      continue;
    }
    if (!classifier.takes_lines && half->has_serial()) continue;

    OvSegmentRecord& segment = *half->segment();
    OvSegmentRecord& left = *ov_sweep_left(&sweep.enter(*half))->half->segment();
    if (ov_continues(*half, ended)) {
      follow(work, *half, *ended);
      if (classifier.keeps_kind) segment.kind = ended->segment()->kind;
      const bool selected = segment.selected();
      if (pass.selection.dissolves && !selected) ov_classify_hang_piece(left, segment);
    } else {
      ov_store_unshare_class_record(work, half);
      classifier.classify(pass, segment, left);
      ov_store_share_class_record(work, half);
    }
    ended = nullptr;
  }
}

}  // namespace

void ov_classify_areas(OvWorkArea& work) {
  sweep(work, {.classify = by_masks_with_right_features, .takes_lines = false});
}

void ov_classify_areas_relate(OvWorkArea& work) {
  sweep(work, {.classify = by_masks_with_features});
}

void ov_classify_areas_features(OvWorkArea& work) {
  sweep(work, {.classify = by_features, .keeps_kind = true});
}

void ov_classify_areas_overlaid(OvWorkArea& work) {
  sweep(work, {.classify = between_unlike_areas<by_features>, .keeps_kind = true});
}

void ov_classify_areas_integrated(OvWorkArea& work) {
  sweep(work,
        {.classify = between_unlike_areas<by_masks_with_right_features>, .takes_lines = false});
}

void ov_classify_areas_validated(OvWorkArea& work) {
  sweep(work, {.classify = between_unlike_areas<by_masks_with_features>, .takes_lines = false});
}

void ov_classify_areas_depth(OvWorkArea& work) {
  sweep(work, {.classify = by_depth, .evaluates = false, .takes_lines = false});
}
