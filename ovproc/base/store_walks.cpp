// Walks through the segment store in its order.

#include "ovproc/base/store_parts.h"
#include "ovproc/base/work_area.h"

namespace {

// Null where it lies beyond the next leaf.
const OvHalfSegment* half_from(const OvStoreNode& leaf, int32_t slot) {
  if (slot < leaf.count) return leaf.items[slot].half;
  slot -= leaf.count;
  return leaf.next && slot < leaf.next->count ? leaf.next->items[slot].half : nullptr;
}

// A walk reads each half, its segment record and its vertices, which lie anywhere in memory. While
// the caller works on one half, those of the next ones are on their way.
[[gnu::always_inline]] inline void fetch_ahead(const OvStoreNode& leaf, int32_t slot) {
  constexpr int32_t kHalvesAhead = 10, kVerticesAhead = 4;
  if (slot == 0 && leaf.next) {
    __builtin_prefetch(leaf.next);
    ov_fetch(leaf.next->items, sizeof leaf.items);
  }
  if (const OvHalfSegment* half = half_from(leaf, slot + kHalvesAhead)) {
    ov_fetch(half, sizeof(OvSegmentBlock));
  }
  if (const OvHalfSegment* half = half_from(leaf, slot + kVerticesAhead)) {
    __builtin_prefetch(half->vertex);
    if (half->is_first()) __builtin_prefetch(half->partner()->vertex);
  }
}

template <class Passes>
OvHalfSegment* next_passing(OvWorkArea& work, const OvHalfSegment* half, Passes passes) {
  OvHalfSegment* next = ov_yskip_next(work, half);
  while (next && !passes(*next)) next = ov_yskip_next(work, next);
  return next;
}

OvHalfSegment* with_new_arc(OvWorkArea& work, OvHalfSegment* half) {
  if (half && half->is_first()) {
    half->segment()->arc = ov_take<OvArc>(work.pools, OV_POOL_ARC);
    *half->segment()->arc = {};
  }
  return half;
}

// The entries of layer 2 that stand there with both signs: the two sides of a collapsed area. An
// outline of another layer is no such side, even if its feature has the same number.
OvClassList sponge_pairs(KN_PoolSet& pools, const OvClassList& self) {
  OvClassList pairs{};
  for (const OvClassKey key : ov_classlist_twins(self)) {
    if (ov_key_layer(key) != 2) continue;
    ov_classlist_insert(pools, pairs, -key);
    ov_classlist_insert(pools, pairs, key);
  }
  return pairs;
}

// Vertices from the first one inside the frame up to its upper ends.
template <class Visit>
void for_each_vertex(OvWorkArea& work, Visit visit) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    visit(*half->vertex);
  }
}

}  // namespace

OvHalfSegment* ov_yskip_next(OvWorkArea& work, const OvHalfSegment* half) {
  OvStorePlace place = ov_index_place(half);
  ++place.slot;
  if (!ov_index_stand(place)) return nullptr;
  constexpr int32_t kCachedLeaves = 300;  // with all that hangs on them
  if (work.store.leaves > kCachedLeaves) fetch_ahead(*place.leaf, place.slot);
  OvHalfSegment* next = place.half();
  next->slot = static_cast<uint8_t>(place.slot);
  return next;
}

OvHalfSegment* ov_yskip_prev(OvWorkArea&, const OvHalfSegment* half) {
  OvStorePlace place = ov_index_place(half);
  return ov_index_back(place) ? place.half() : nullptr;
}

OvHalfSegment* ov_yskip_first(OvWorkArea& work) {
  if (!work.store.root) KN_Abnormal_Exit(OV_STORE_EMPTY);
  return const_cast<OvHalfSegment*>(ov_index_first(work.store.root));
}

OvHalfSegment* ov_yskip_first_inside(OvWorkArea& work) {
  return ov_yskip_next(work, ov_yskip_next(work, ov_yskip_first(work)));
}

OvHalfSegment* ov_yskip_next_selected(OvWorkArea& work, OvHalfSegment* half, bool make_arcs) {
  OvHalfSegment* next = next_passing(work, half, [](const OvHalfSegment& at) {
    return at.segment()->selected() && at.vertex->serial == 0;
  });
  return make_arcs ? with_new_arc(work, next) : next;
}

OvHalfSegment* ov_yskip_next_filtered(OvWorkArea& work, OvHalfSegment* half) {
  const OvStoreRules& rules = work.store.rules;
  return with_new_arc(work, next_passing(work, half, [&](const OvHalfSegment& at) {
                        OvSegmentRecord& segment = *at.segment();
                        segment.selected_left |= rules.select_all;
                        if (at.end_mark) return true;
                        if (!segment.selected() || segment.kind == kPointSegment) return false;
                        if (!rules.filter) return at.vertex->serial != 0;
                        return at.vertex->serial == 0 &&
                               (!rules.filter_self || segment.classes->self);
                      }));
}

OvHalfSegment* ov_yskip_next_flagged(OvWorkArea& work, OvHalfSegment* half) {
  return next_passing(work, half, [&](const OvHalfSegment& at) {
    OvSegmentRecord& segment = *at.segment();
    segment.selected_left |= work.store.rules.select_all;
    return at.end_mark || (segment.selected() && segment.kind == kPointSegment);
  });
}

OvHalfSegment* ov_yskip_next_node_vertex(OvWorkArea& work, OvHalfSegment* half) {
  return next_passing(work, half,
                      [](const OvHalfSegment& at) { return at.end_mark || at.vertex->node; });
}

OvHalfSegment* ov_yskip_next_paired(OvWorkArea& work, OvHalfSegment* half) {
  OvClassList pairs{};
  OvHalfSegment* next = next_passing(work, half, [&](const OvHalfSegment& at) {
    const OvClassList* self = at.segment()->classes->self;
    if (self) pairs = sponge_pairs(work.pools, *self);
    return at.end_mark || !pairs.empty();
  });
  // Neighbours that share the record would replace the list in the same way.
  if (next && next->is_first() && !pairs.empty()) {
    std::swap(*next->segment()->classes->self, pairs);
  }
  ov_classlist_clear(work.pools, pairs);
  return with_new_arc(work, next);
}

void ov_store_equalize_vertices(OvWorkArea& work) {
  for_each_vertex(work, [](OvVertex& vertex) {
    vertex.weight = 0;
    vertex.rank = 2;
  });
  work.store.rank_bias = false;
}

void ov_store_clear_vertex_weights(OvWorkArea& work) {
  for_each_vertex(work, [](OvVertex& vertex) { vertex.weight = 0; });
}
