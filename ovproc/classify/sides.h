#pragma once

// What a sweep tells about the sides of a segment, given its left neighbour.

#include "ovproc/base/param_block.h"
#include "ovproc/base/segment_store.h"

// The layers on the left are those right of the neighbour; the segment's own boundaries then change
// them for its right side.
inline void ov_classify_spread_masks(OvClassRecord& classes, const OvClassRecord& left) {
  classes.right_mask |= left.right_mask ^ classes.left_mask;
  classes.left_mask = left.right_mask;
}

// The layers whose keys all stand for areas, none for what lies outside them or beside a line.
inline uint32_t ov_classify_area_layers(const OvParamBlock& params) {
  constexpr int32_t kNoOutside = 2;
  uint32_t layers = 0;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    const OvLayer& layer = params.layers[k];
    if (layer.type == OvKind::area && layer.outside_mode == kNoOutside)
      layers |= ov_layer_bit(k + 1);
  }
  return layers;
}

// The same for the features.
inline void ov_classify_spread_features(KN_PoolSet& pools, OvClassRecord& classes,
                                        const OvClassRecord& left, uint32_t area_layers) {
  OvClassList through{};
  ov_classlist_copy(pools, classes.left, through);
  ov_classlist_cross(pools, through, left.right, area_layers);
  ov_classlist_merge(pools, classes.right, through);
  ov_classlist_clear(pools, through);
  ov_classlist_remove_layers(pools, classes.left, area_layers);
  ov_classlist_merge(pools, classes.left, left.right);
}
