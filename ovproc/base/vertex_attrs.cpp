#include "ovproc/base/vertex_attrs.h"

#include <cmath>
#include <utility>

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

// A feature may pass both vertices several times: the two visits that follow each other are those
// whose positions lie nearest.
Visits nearest_visits(const OvVertexAttr* a, const OvVertexAttr* b) {
  const OvVertexAttr *end_a = end_of_key(a), *end_b = end_of_key(b);
  Visits nearest{a, b};
  for (; a != end_a; a = a->next) {
    for (const OvVertexAttr* other = b; other != end_b; other = other->next) {
      if (std::fabs(a->sequence - other->sequence) <
          std::fabs(nearest.a->sequence - nearest.b->sequence)) {
        nearest = {a, other};
      }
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

bool is_point_feature(const OvParamBlock& params, OvClassKey key) {
  const int32_t layer = ov_key_folded_layer(key);
  return layer <= params.layer_count && params.layers[layer - 1].type == OvKind::point;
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
                                 double t) {
  OvAttrList* result = nullptr;
  const OvVertexAttr* at_a = a ? a->first : nullptr;
  const OvVertexAttr* at_b = b ? b->first : nullptr;
  while (at_a && at_b) {
    if (at_a->key != at_b->key) {
      const OvVertexAttr*& behind = at_a->key < at_b->key ? at_a : at_b;
      behind = behind->next;
      continue;
    }
    if (!work.params->markers.point_overlay || !is_point_feature(*work.params, at_a->key)) {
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
    }
    at_a = end_of_key(at_a);
    at_b = end_of_key(at_b);
  }
  return result;
}
