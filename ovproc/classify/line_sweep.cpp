// Lines: a sweep like that of areas, but by points, since the ends of lines that meet are different
// vertices. Segments that lie on each other share what lies beside them.

#include "ovproc/classify/classifiers.h"
#include "ovproc/classify/classify.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/selection.h"
#include "ovproc/classify/sides.h"
#include "ovproc/classify/sweep.h"
#include "ovproc/input/lone_rings.h"

namespace {

void join_sides(KN_PoolSet& pools, OvClassRecord& classes, const OvClassRecord& other) {
  classes.left_mask |= other.left_mask;
  classes.right_mask |= other.right_mask;
  ov_classlist_merge(pools, classes.left, other.left);
  ov_classlist_merge(pools, classes.right, other.right);
}

struct Pass {
  KN_PoolSet& pools;
  OvSelection selection;
  uint32_t area_layers;
};

// A segment and its left neighbour, which may lie on it.
struct Pair {
  OvSegmentRecord &segment, &left;
  bool coincident;
};

using ClassifySegment = void (*)(const Pass& pass, const Pair& pair);

void by_masks(const Pass& pass, const Pair& pair) {
  OvClassRecord& classes = *pair.segment.classes;
  const OvClassRecord& left = *pair.left.classes;
  if (pair.coincident) join_sides(pass.pools, classes, left);
  const uint32_t layers = ov_classify_segment_mask(pass.selection, classes);
  if (!pair.coincident) {
    ov_classify_spread_features(pass.pools, classes, left, pass.area_layers);
    ov_classify_spread_area_masks(classes, left, pass.area_layers);
  }
  ov_classify_eval_area(pass.selection, pair.left, pair.segment, layers);
}

using Evaluate = void (*)(const OvSelection&, OvSegmentRecord&, uint32_t layers);

template <Evaluate evaluate>
void by_features(const Pass& pass, const Pair& pair) {
  OvClassRecord& classes = *pair.segment.classes;
  const OvClassRecord& left = *pair.left.classes;
  const uint32_t layers = ov_classify_segment_mask(pass.selection, classes);
  if (pair.coincident) {
    join_sides(pass.pools, classes, left);
  } else {
    ov_classify_spread_features(pass.pools, classes, left, pass.area_layers);
    classes.left_mask = ov_classify_layers(&classes.left);
    classes.right_mask = ov_classify_layers(&classes.right);
  }
  evaluate(pass.selection, pair.segment, layers);
}

// The segment that entered before the one at hand, with what led to its result. Where the same
// meets again, as along a line, so does the result.
struct Previous {
  const OvHalfSegment* half = nullptr;
  const OvClassRecord* own = nullptr;  // before it was classified
  const OvClassRecord* left = nullptr;
  bool coincident = false;
};

struct Classifier {
  ClassifySegment classify;
  bool sets_tile_mark = false;  // in place of the selected sides
};

struct LineSweep {
  OvWorkArea& work;
  Pass pass;
  Classifier classifier;
  OvSweep sweep{work};
  Previous previous{};

  void visit(OvHalfSegment& half) {
    if (OvSweep::holds(half)) {
      sweep.leave(half);
    } else {
      enter(half);
    }
  }

  void enter(OvHalfSegment& half) {
    const OvSweepNode& node = sweep.enter(half);
    const OvSweepNode& left = *ov_sweep_left(&node);
    const Pair pair{*half.segment(), *left.half->segment(),
                    node.from == left.from && node.to == left.to};
    const Previous now{&half, pair.segment.classes, pair.left.classes, pair.coincident};
    if (previous.half && now.own == previous.own && now.left == previous.left &&
        now.coincident == previous.coincident) {
      follow(half, *previous.half);
    } else {
      ov_store_unshare_class_record(work, &half);
      classifier.classify(pass, pair);
      ov_store_share_class_record(work, &half);
    }
    previous = now;
  }

  void follow(OvHalfSegment& half, const OvHalfSegment& other) {
    ov_store_join_class_record(work, &half, &other);
    OvSegmentRecord& segment = *half.segment();
    if (classifier.sets_tile_mark) {
      segment.tile_mark = other.segment()->tile_mark;
      return;
    }
    segment.selected_left = other.segment()->selected_left;
    segment.selected_right = other.segment()->selected_right;
  }
};

void strip_all(OvWorkArea& work, const OvSelection& selection) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    if (!half->is_first() || half->vertex->serial == 0) continue;
    ov_classify_strip_lists(work.pools, selection, *half->segment()->classes);
  }
}

void classify_lines(OvWorkArea& work, const Classifier& classifier, bool folds_layers) {
  ov_classify_begin(work);
  Pass pass{work.pools, ov_classify_selection(work), ov_classify_area_layers(*work.params)};
  pass.selection.both_sides = true;
  pass.selection.folds_layers = folds_layers;

  // What ends at a point leaves before anything else enters there.
  LineSweep sweep{work, pass, classifier};
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) {
    for (OvHalfSegment* half : halves) {
      if (!half->is_first()) sweep.visit(*half);
    }
    for (OvHalfSegment* half : halves) {
      if (half->is_first()) sweep.visit(*half);
    }
  });
  if (pass.selection.dissolves) strip_all(work, pass.selection);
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

void ov_classify_lines(OvWorkArea& work) {
  classify_lines(work, {by_masks}, false);
}

void ov_classify_lines_features(OvWorkArea& work) {
  classify_lines(work, {by_features<ov_classify_eval_line_features>},
                 work.params->markers.checks_self_overlap);
  if (work.lone_rings) add_lone_areas(work);
}

void ov_classify_lines_tiled(OvWorkArea& work) {
  classify_lines(work, {by_features<ov_classify_eval_line_tiled>, true},
                 work.params->markers.checks_self_overlap);
}
