#include "ovproc/crack/cutting.h"

#include <span>

#include "ovproc/base/store_parts.h"

namespace {

// The features to which new vertices on a segment belong: its own, without points.
void find_vertex_classes(OvWorkArea& work, const OvClassList& self, OvClassList& classes) {
  ov_classlist_copy_abs(work.pools, self, classes);
  uint32_t points = 0;
  for (int32_t k = 0; k < work.params->layer_count; ++k) {
    if (work.params->layers[k].type != OvKind::point) continue;
    points |= ov_layer_bit(k + 1) | ov_layer_bit(k + 1 + kFoldedLayers);
  }
  if (points) ov_classlist_remove_layers(work.pools, classes, points);
}

// The ends that a segment gets at the points inside it; answers how many. The class record is only
// looked at where it counts, for it lies elsewhere in memory.
int32_t make_ends(OvWorkArea& work, const OvHalfSegment& first, const OvSplitList& points,
                  const OvClassList* classes, OvEnd* ends) {
  const OvVertex &from = *first.vertex, &to = *first.partner()->vertex;
  int32_t count = 0;
  for (const OvSplitPoint& point : points) {
    // A crossing can fall on an end, which stays as it is.
    if (point.at == from.at || point.at == to.at) continue;
    OvEnd& end = ends[count++];
    end = {.at = point.at,
           .serial = point.serial,
           .weight = point.weight,
           .rank = static_cast<int32_t>(point.rank),
           .classes = classes};
    if (!from.attrs || !to.attrs) continue;
    const OvSides sides = ov_class_record_sides(*first.segment()->classes);
    end.attrs = ov_vattr_interpolate(work, from.attrs, to.attrs, sides, point.fraction);
  }
  return count;
}

void replace(OvWorkArea& work, OvHalfSegment* first, std::span<OvEnd> ends, OvCrackWalk& walk) {
  OvTakenSegment taken = ov_store_take_segment(work, first);
  OvEnd start{.end_piece = taken.end_piece[0], .vertex = taken.vertex[0]};
  const auto put_piece = [&](OvEnd& end) {
    OvHalfSegment* half = ov_store_put_segment(work, start, end, taken.sides);
    if (half) walk.expect(half->is_first() ? half : half->partner());
    start = end;
  };
  for (OvEnd& end : ends) put_piece(end);
  OvEnd last{.end_piece = taken.end_piece[1], .vertex = taken.vertex[1]};
  put_piece(last);
  ov_store_drop_taken(work, taken);
}

}  // namespace

void ov_crack_split_segment(OvWorkArea& work, OvHalfSegment* half, const OvSplitList& points,
                            OvCrackWalk& walk) {
  OvHalfSegment* first = half->is_first() ? half : half->partner();
  walk.make_way(first);
  OvClassList classes{};
  const bool classed = work.params->markers.per_feature && first->segment()->classes->self;
  if (classed) find_vertex_classes(work, *first->segment()->classes->self, classes);

  OvEnd ends[OvSplitList::kRoom];
  const int32_t count = make_ends(work, *first, points, classed ? &classes : nullptr, ends);
  if (OvHalfSegment* upper = count == 1 ? ov_store_cut_segment(work, first, ends[0]) : nullptr) {
    walk.expect(first);
    walk.expect(upper);
  } else {
    replace(work, first, {ends, static_cast<std::size_t>(count)}, walk);
  }
  ov_classlist_clear(work.pools, classes);
}
