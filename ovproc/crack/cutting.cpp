#include "ovproc/crack/cutting.h"

namespace {

// The features to which new vertices on a segment belong: its own, without points.
void find_vertex_classes(OvWorkArea& work, const OvSides& sides, OvClassList& classes) {
  ov_classlist_copy_abs(work.pools, *sides.self, classes);
  uint32_t points = 0;
  for (int32_t k = 0; k < work.params->layer_count; ++k) {
    if (work.params->layers[k].type != OvKind::point) continue;
    points |= ov_layer_bit(k + 1) | ov_layer_bit(k + 1 + kFoldedLayers);
  }
  if (points) ov_classlist_remove_layers(work.pools, classes, points);
}

void put_piece(OvWorkArea& work, OvEnd& from, OvEnd& to, const OvSides& sides, OvCrackWalk& walk) {
  OvHalfSegment* half = ov_store_put_segment(work, from, to, sides);
  if (half) walk.expect(half->is_first() ? half : half->partner);
}

}  // namespace

void ov_crack_split_segment(OvWorkArea& work, OvHalfSegment* half, const OvSplitList& points,
                            OvCrackWalk& walk) {
  walk.make_way(half);
  OvTakenSegment taken = ov_store_take_segment(work, half);
  const OvVertex& first = *taken.vertex[0];
  OvVertex& last = *taken.vertex[1];
  OvClassList classes{};
  const bool classed = work.params->markers.per_feature && taken.sides.self;
  if (classed) find_vertex_classes(work, taken.sides, classes);

  OvEnd start{.end_piece = taken.end_piece[0], .vertex = taken.vertex[0]};
  for (const OvSplitPoint& point : points) {
    // A crossing can fall on an end, which stays as it is.
    if (point.at == first.at || point.at == last.at) continue;
    OvEnd end{
        .at = point.at,
        .serial = point.serial,
        .weight = point.weight,
        .rank = static_cast<int32_t>(point.rank),
        .classes = classed ? &classes : nullptr,
        .attrs = ov_vattr_interpolate(work, first.attrs, last.attrs, taken.sides, point.fraction)};
    put_piece(work, start, end, taken.sides, walk);
    start = end;
  }
  OvEnd end{.end_piece = taken.end_piece[1], .vertex = &last};
  put_piece(work, start, end, taken.sides, walk);
  ov_classlist_clear(work.pools, classes);
  ov_store_drop_taken(work, taken);
}
