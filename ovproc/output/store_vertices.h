#pragma once

// What the line and point output share: the walk over the store's vertices, and what their class
// lists say.

#include <algorithm>
#include <span>
#include <vector>

#include "ovproc/base/work_area.h"

using OvHalves = std::span<OvHalfSegment* const>;

// Gives the next half behind the given one that is wanted; the end mark or null at the end.
using OvWalk = OvHalfSegment* (*)(OvWorkArea& work, OvHalfSegment* half);

// Hands each vertex to `visit`, once and from bottom to top, with the wanted halves at it: first
// those that end there.
template <class Visit>
void ov_output_each_vertex(OvWorkArea& work, OvWalk next, Visit visit) {
  std::vector<OvHalfSegment*> halves;
  OvHalfSegment* half = next(work, ov_yskip_next(work, ov_yskip_first(work)));
  while (half && !half->end_mark) {
    KN_RecordPool_Count(work.pools);
    OvVertex* const vertex = half->vertex;
    halves.clear();
    for (; half && half->vertex == vertex; half = next(work, half)) halves.push_back(half);
    visit(*vertex, OvHalves(halves));
  }
}

inline OvHalfSegment* ov_walk_all(OvWorkArea& work, OvHalfSegment* half) {
  return ov_yskip_next(work, half);
}
inline OvHalfSegment* ov_walk_selected(OvWorkArea& work, OvHalfSegment* half) {
  return ov_yskip_next_selected(work, half, false);
}

// Adds what lies on both sides of these segments. Answers how many lists that took.
int32_t ov_output_merge_sides(KN_PoolSet& pools, OvHalves halves, OvClassList& around);

// Adds what lies around a vertex with these segments, also where the store does not have it.
void ov_output_merge_surroundings(OvWorkArea& work, const OvVertex& vertex, OvHalves halves,
                                  OvClassList& around);

// Whether a key names a feature of a layer of this kind.
inline bool ov_key_is(const OvWorkArea& work, OvClassKey key, OvKind kind) {
  return work.params->layers[ov_key_layer(key) - 1].type == kind;
}

// The flag marks points that a layer of lines has brought.
inline bool ov_entry_is_flagged(const OvClassEntry& entry) {
  return entry.count_word >> 31;
}

// The end of a line may name it a second time at a vertex, with a negative key.
class OvLineRepeats {
 public:
  OvLineRepeats() = default;
  explicit OvLineRepeats(const OvClassList& features) : named_(ov_classlist_twins(features)) {}

  bool has(OvClassKey key) const { return key < 0 && std::ranges::binary_search(named_, -key); }

 private:
  std::vector<OvClassKey> named_;
};

// Finds the values of one feature after the other. Asked for in order, they take one pass.
class OvValueSearch {
 public:
  explicit OvValueSearch(const OvVertex& vertex)
      : first_(vertex.attrs ? vertex.attrs->first : nullptr), at_(first_) {}

  // The first one, which the others follow; or null.
  const OvVertexAttr* find(OvClassKey feature) {
    if (at_ && at_->key >= feature) at_ = first_;
    while (at_ && at_->key < feature && at_->next) at_ = at_->next;
    return at_ && at_->key == feature ? at_ : nullptr;
  }

 private:
  const OvVertexAttr *first_, *at_;
};

// Whether a value has a Z of the data: neither none, nor the mark of a stub at the end of a line.
inline bool ov_is_height(const OvVertexAttr& value) {
  return value.z != OV_GRID_NULL && value.z != -OV_GRID_NULL;
}

// Makes a list of copied values, which live in the vector.
OvAttrList ov_link_values(std::vector<OvVertexAttr>& values);

void ov_output_log_banner(const OvWorkArea& work);
