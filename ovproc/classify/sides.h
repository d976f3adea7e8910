#pragma once

// What a sweep tells about the sides of a segment, given its left neighbour.

#include "ovproc/base/segment_store.h"

// The layers on the left are those right of the neighbour; the segment's own boundaries then change
// them for its right side.
inline void ov_classify_spread_masks(OvClassRecord& classes, const OvClassRecord& left) {
  classes.right_mask |= left.right_mask ^ classes.left_mask;
  classes.left_mask = left.right_mask;
}

// The same for the features. Those on the left that do not end at the segment also lie on its
// right.
inline void ov_classify_spread_features(KN_PoolSet& pools, OvClassRecord& classes,
                                        const OvClassRecord& left) {
  OvClassList through{};
  ov_classlist_copy(pools, classes.left, through);
  ov_classlist_cross(pools, through, left.right);
  ov_classlist_merge(pools, classes.right, through);
  ov_classlist_merge(pools, classes.left, left.right);
  ov_classlist_clear(pools, through);
}
