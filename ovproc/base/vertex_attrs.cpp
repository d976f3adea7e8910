#include "ovproc/base/vertex_attrs.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "ovproc/base/pools.h"
#include "ovproc/base/work_area.h"

namespace {

bool sorts_before(const OvVertexAttr& a, const OvVertexAttr& b) {
  return a.key != b.key ? a.key < b.key : a.sequence < b.sequence;
}

bool same_visit(const OvVertexAttr& a, const OvVertexAttr& b) {
  return a.key == b.key && a.sequence == b.sequence;
}

OvAttrList* new_list(KN_PoolSet& pools) {
  OvAttrList* list = ov_take<OvAttrList>(pools, OV_POOL_LIST_HEADER);
  *list = {};
  return list;
}

void append(OvAttrList& list, OvVertexAttr* entry) {
  entry->next = nullptr;
  (list.last ? list.last->next : list.first) = entry;
  list.last = entry;
}

const OvVertexAttr* end_of_key(const OvVertexAttr* entry) {
  const OvClassKey key = entry->key;
  while (entry && entry->key == key) entry = entry->next;
  return entry;
}

struct Visits {
  const OvVertexAttr* a;
  const OvVertexAttr* b;
};

// How far a feature goes from one visit to the other: whether past a vertex of its own, which is
// where positions are whole numbers, and then the distance between the positions.
std::pair<bool, double> way_between(const OvVertexAttr& a, const OvVertexAttr& b) {
  const auto [low, high] = std::minmax(a.sequence, b.sequence);
  return {high > std::floor(low) + 1, high - low};
}

// A feature may pass both vertices several times: the two visits that follow each other are those
// with the shortest way between them.
Visits nearest_visits(const OvVertexAttr* a, const OvVertexAttr* b) {
  const OvVertexAttr *end_a = end_of_key(a), *end_b = end_of_key(b);
  Visits nearest{a, b};
  for (; a != end_a; a = a->next) {
    for (const OvVertexAttr* other = b; other != end_b; other = other->next) {
      if (way_between(*a, *other) < way_between(*nearest.a, *nearest.b)) nearest = {a, other};
    }
  }
  return nearest;
}

int64_t between(int64_t a, int64_t b, double t) {
  return ov_round(static_cast<double>(a) * (1 - t) + static_cast<double>(b) * t);
}

// The negated null value marks vertices that the engine has added at line ends; it spreads.
int64_t z_between(int64_t a, int64_t b, double t) {
  if (a == OV_GRID_NULL || b == OV_GRID_NULL) return OV_GRID_NULL;
  if (a == -OV_GRID_NULL || b == -OV_GRID_NULL) return -OV_GRID_NULL;
  return between(a, b, t);
}

int64_t m_between(int64_t a, int64_t b, double t) {
  return a == OV_GRID_NULL || b == OV_GRID_NULL ? OV_GRID_NULL : between(a, b, t);
}

bool is_of_kind(const OvParamBlock& params, OvClassKey key, OvKind kind) {
  const int32_t layer = ov_key_folded_layer(key);
  return layer <= params.layer_count && params.layers[layer - 1].type == kind;
}

// Calls visit(a, b) with the first entries of every feature that both lists have.
template <class Visit>
void each_common_feature(const OvVertexAttr* a, const OvVertexAttr* b, Visit visit) {
  while (a && b) {
    const OvClassKey key = std::min(a->key, b->key);
    if (a->key == b->key) visit(a, b);
    if (a->key == key) a = end_of_key(a);
    if (b->key == key) b = end_of_key(b);
  }
}

// Whether sides that name no feature of the values mean that the segment's own have none. Other
// runs may number features in another way there.
bool overlays_classes(const OvParamBlock& params) {
  return params.layer_count > 1 && !params.dissolve_mode && !params.markers.no_crack_cluster &&
         params.code_is(OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR, OV_OP_CLIP_AREAS_NONPLANAR);
}

// The features that run along a segment, sorted; none where that is not known or does not matter.
std::vector<OvClassKey> features_along(const OvWorkArea& work, const OvAttrList& a,
                                       const OvAttrList& b, const OvSides& sides) {
  const OvStoreRules& rules = work.store.rules;
  const bool sides_are_sure = overlays_classes(*work.params);
  const bool has_no_choice = a.first == a.last || b.first == b.last;
  if ((has_no_choice && !sides_are_sure) || rules.depth_count || rules.pair_features ||
      work.params->code_is(OV_OP_COVERAGE))
    return {};
  std::vector<OvClassKey> along;
  for (const OvClassList* list : {sides.left, sides.right, sides.self})
    for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next)
      along.push_back(ov_key_abs(entry->key));
  std::ranges::sort(along);
  // Where the lines that split an area have no heights, its own are better than none.
  const bool needs_z = work.params->code_is(OV_OP_SPLIT_AREA) && work.params->has_z;
  bool names_any = false;
  each_common_feature(a.first, b.first, [&](const OvVertexAttr* at_a, const OvVertexAttr* at_b) {
    const bool has_z = at_a->z != OV_GRID_NULL && at_b->z != OV_GRID_NULL;
    names_any |= (has_z || !needs_z) && std::ranges::binary_search(along, at_a->key);
  });
  if (!names_any && !sides_are_sure) along.clear();
  return along;
}

// A piece of a tile's frame can run from one crossing with a feature to the next.
bool is_only_frame(const OvParamBlock& params, const OvSides& sides) {
  const int32_t frame = params.frame_layer();
  if (!frame) return false;
  uint32_t layers = sides.left_mask | sides.right_mask;
  for (const OvClassList* list : {sides.left, sides.right, sides.self})
    for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next)
      layers |= ov_layer_bit(ov_key_layer(entry->key));
  return layers == ov_layer_bit(frame);
}

bool gives_values(const OvParamBlock& params, const std::vector<OvClassKey>& along,
                  OvClassKey feature) {
  if (params.markers.point_overlay && is_of_kind(params, feature, OvKind::point)) return false;
  return along.empty() || std::ranges::binary_search(along, feature) ||
         (!params.names_lines() && is_of_kind(params, feature, OvKind::line));
}

}  // namespace

void ov_vattr_insert(OvAttrList& list, OvVertexAttr* entry) {
  if (!list.last || !sorts_before(*entry, *list.last)) {
    append(list, entry);
    return;
  }
  OvVertexAttr** link = &list.first;
  while (sorts_before(**link, *entry)) link = &(*link)->next;
  entry->next = *link;
  *link = entry;
}

bool ov_vattr_list_equal(const OvAttrList* a, const OvAttrList* b) {
  if (!a || !b || !a->first) return false;
  const OvVertexAttr *at_a = a->first, *at_b = b->first;
  while (at_a && at_b && at_a->z == at_b->z && at_a->m == at_b->m &&
         at_a->point_id == at_b->point_id) {
    at_a = at_a->next;
    at_b = at_b->next;
  }
  return !at_a && !at_b;
}

OvAttrList* ov_vattr_list_copy(KN_PoolSet& pools, const OvAttrList* source) {
  if (!source || !source->first) return nullptr;
  OvAttrList* copy = new_list(pools);
  for (const OvVertexAttr* entry = source->first; entry; entry = entry->next) {
    OvVertexAttr* added = ov_take<OvVertexAttr>(pools, OV_POOL_VERTEX_ATTR);
    *added = *entry;
    append(*copy, added);
  }
  return copy;
}

void ov_vattr_list_free(KN_PoolSet& pools, OvAttrList*& list) {
  if (!list) return;
  for (OvVertexAttr* entry = list->first; entry;) {
    ov_give_back(pools, OV_POOL_VERTEX_ATTR, std::exchange(entry, entry->next));
  }
  ov_give_back(pools, OV_POOL_LIST_HEADER, std::exchange(list, nullptr));
}

void ov_vattr_list_merge(KN_PoolSet& pools, OvAttrList*& a, OvAttrList*& b) {
  OvAttrList* source = std::exchange(b, nullptr);
  if (!source || source == a) return;
  if (!a) {
    a = source;
    return;
  }
  OvAttrList merged{};
  OvVertexAttr *at_a = a->first, *at_b = source->first;
  while (at_a || at_b) {
    const bool take_b = !at_a || (at_b && sorts_before(*at_b, *at_a));
    OvVertexAttr*& from = take_b ? at_b : at_a;
    OvVertexAttr* entry = std::exchange(from, from->next);
    if (take_b && merged.last && same_visit(*merged.last, *entry)) {
      ov_give_back(pools, OV_POOL_VERTEX_ATTR, entry);
    } else {
      append(merged, entry);
    }
  }
  *a = merged;
  ov_give_back(pools, OV_POOL_LIST_HEADER, source);
}

OvAttrList* ov_vattr_interpolate(OvWorkArea& work, const OvAttrList* a, const OvAttrList* b,
                                 const OvSides& sides, double t) {
  if (!a || !b || is_only_frame(*work.params, sides)) return nullptr;
  const std::vector<OvClassKey> along = features_along(work, *a, *b, sides);
  OvAttrList* result = nullptr;
  each_common_feature(a->first, b->first, [&](const OvVertexAttr* at_a, const OvVertexAttr* at_b) {
    if (!gives_values(*work.params, along, at_a->key)) return;
    const Visits visits = nearest_visits(at_a, at_b);
    if (!result) result = new_list(work.pools);
    ++work.store.attr_sequence;
    OvVertexAttr* entry = ov_take<OvVertexAttr>(work.pools, OV_POOL_VERTEX_ATTR);
    *entry = {.next = nullptr,
              .z = z_between(visits.a->z, visits.b->z, t),
              .m = m_between(visits.a->m, visits.b->m, t),
              .sequence = (visits.a->sequence + visits.b->sequence) / 2,
              .key = at_a->key,
              .point_id = 0};
    append(*result, entry);
  });
  return result;
}
