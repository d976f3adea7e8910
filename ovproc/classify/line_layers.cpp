// Lines where the run is asked about layers. Every segment names what lies on its sides, and takes
// that from its left neighbour, or from one that it lies on. The sweep goes by points, since the
// ends of lines that meet are different vertices.

#include "ovproc/classify/classify.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/selection.h"
#include "ovproc/classify/sides.h"
#include "ovproc/classify/sweep.h"

namespace {

// The segment that entered before the one at hand, with what led to its result. Where the same
// meets again, as along a line, so does the result.
struct Previous {
  const OvHalfSegment* half = nullptr;
  const OvClassRecord* own = nullptr;  // before it was classified
  const OvClassRecord* left = nullptr;
  bool coincident = false;
};

class LineLayers {
 public:
  explicit LineLayers(OvWorkArea& work)
      : work_(work),
        selection_(ov_classify_selection(work)),
        area_layers_(ov_classify_area_layers(*work.params)),
        sweep_(work) {
    selection_.both_sides = true;
  }

  void visit(OvHalfSegment& half) {
    if (OvSweep::holds(half)) {
      sweep_.leave(half);
    } else {
      enter(half);
    }
  }

  void strip_all();

 private:
  void enter(OvHalfSegment& half);
  void classify(OvSegmentRecord& segment, OvSegmentRecord& left, bool coincident);
  void follow(OvHalfSegment& half, const OvHalfSegment& other);

  OvWorkArea& work_;
  OvSelection selection_;
  const uint32_t area_layers_;
  OvSweep sweep_;
  Previous previous_;
};

void LineLayers::enter(OvHalfSegment& half) {
  const OvSweepNode& node = sweep_.enter(half);
  const OvSweepNode& left = *ov_sweep_left(&node);
  OvSegmentRecord &segment = *half.segment(), &left_segment = *left.half->segment();
  const bool coincident = node.from == left.from && node.to == left.to;
  const Previous now{&half, segment.classes, left_segment.classes, coincident};
  if (previous_.half && now.own == previous_.own && now.left == previous_.left &&
      now.coincident == previous_.coincident) {
    follow(half, *previous_.half);
  } else {
    ov_store_unshare_class_record(work_, &half);
    classify(segment, left_segment, coincident);
    ov_store_share_class_record(work_, &half);
  }
  previous_ = now;
}

void LineLayers::classify(OvSegmentRecord& segment, OvSegmentRecord& left, bool coincident) {
  OvClassRecord& classes = *segment.classes;
  const OvClassRecord& beside = *left.classes;
  if (coincident) {
    classes.left_mask |= beside.left_mask;
    classes.right_mask |= beside.right_mask;
    ov_classlist_merge(work_.pools, classes.left, beside.left);
    ov_classlist_merge(work_.pools, classes.right, beside.right);
  }
  const uint32_t layers = ov_classify_segment_mask(selection_, classes);
  if (!coincident) {
    ov_classify_spread_features(work_.pools, classes, beside, area_layers_);
    ov_classify_spread_area_masks(classes, beside, area_layers_);
  }
  ov_classify_eval_area(selection_, left, segment, layers);
}

void LineLayers::follow(OvHalfSegment& half, const OvHalfSegment& other) {
  ov_store_join_class_record(work_, &half, &other);
  half.segment()->selected_left = other.segment()->selected_left;
  half.segment()->selected_right = other.segment()->selected_right;
}

void LineLayers::strip_all() {
  if (!selection_.dissolves) return;
  for (OvHalfSegment* half = ov_yskip_first_inside(work_); !half->end_mark;
       half = ov_yskip_next(work_, half)) {
    if (!half->is_first() || half->vertex->serial == 0) continue;
    ov_classify_strip_lists(work_.pools, selection_, *half->segment()->classes);
  }
}

}  // namespace

void ov_classify_lines(OvWorkArea& work) {
  ov_classify_begin(work);
  LineLayers sweep(work);
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) {
    ov_ends_first(halves, [&](OvHalfSegment& half) { sweep.visit(half); });
  });
  sweep.strip_all();
}
