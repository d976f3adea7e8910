/*
 * Gathers a class list and a layer mask in one pass over the layers and hands both to a single
 * frame.
 */
#include "ovproc/input/universe_frame.h"

void ov_input_add_universe_frame(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  OvClassList outside{};
  uint32_t mask = 0;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    const OvLayer& layer = params.layers[k];
    if (layer.has_outside())
      ov_classlist_insert(work.pools, outside, ov_make_key(work.pools, k + 1, 1));
    if (layer.type == OvKind::point || layer.type == OvKind::line) mask |= ov_layer_bit(k + 1);
  }
  // The mask goes on both sides, the outside's classes only on the right, which is the side marked
  // as selected.
  ov_store_add_frame(
      work, {.left_mask = mask, .right_mask = mask, .right = &outside, .selected_right = true});
  ov_classlist_clear(work.pools, outside);
}
