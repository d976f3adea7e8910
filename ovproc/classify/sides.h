#pragma once

// What a sweep tells about the sides of a segment, given its left neighbour.

#include <utility>

#include "ovproc/base/param_block.h"
#include "ovproc/base/segment_store.h"
#include "ovproc/classify/evaluate.h"

// The layers on the left are those right of the neighbour; the segment's own boundaries then change
// them for its right side.
inline void ov_classify_spread_masks(OvClassRecord& classes, const OvClassRecord& left) {
  classes.right_mask |= left.right_mask ^ classes.left_mask;
  classes.left_mask = left.right_mask;
}

// The layers whose keys all stand for areas, none for what lies outside them or beside a line.
inline uint32_t ov_classify_area_layers(const OvParamBlock& params) {
  uint32_t layers = 0;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    const OvLayer& layer = params.layers[k];
    if (layer.type == OvKind::area && !layer.has_outside()) layers |= ov_layer_bit(k + 1);
  }
  return layers;
}

// Masks cannot tell how many areas of a layer cover a side, and so whether the layer goes on where
// one of them ends. The features on the right can, once they are spread.
inline void ov_classify_spread_area_masks(OvClassRecord& classes, const OvClassRecord& left,
                                          uint32_t area_layers) {
  ov_classify_spread_masks(classes, left);
  classes.right_mask &= ~area_layers;
  classes.right_mask |= ov_classify_layers(&classes.right) & area_layers;
}

// The features on the left are those right of the neighbour; the segment changes them likewise.
inline void ov_classify_spread_features(KN_PoolSet& pools, OvClassRecord& classes,
                                        const OvClassRecord& left, uint32_t area_layers) {
  OvClassList through{};
  ov_classlist_copy(pools, classes.left, through);
  ov_classlist_cross(pools, through, left.right, area_layers);
  std::swap(classes.right, through);  // so that the few are added to the many
  ov_classlist_merge(pools, classes.right, through);
  ov_classlist_clear(pools, through);
  ov_classlist_remove_layers(pools, classes.left, area_layers);
  ov_classlist_merge(pools, classes.left, left.right);
}
