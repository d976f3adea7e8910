#pragma once

// Z, M and point identifiers that the sources give a vertex: one entry for each visit of a feature.

#include <cstdint>

#include "ovproc/base/class_list.h"

struct OvSides;
struct OvWorkArea;

struct OvVertexAttr {
  OvVertexAttr* next;
  int64_t z, m;     // grid values, or OV_GRID_NULL
  double sequence;  // position along the source feature
  OvClassKey key;
  uint32_t point_id;
};

// In ascending order of key, then of sequence.
struct OvAttrList {
  OvVertexAttr* first;
  OvVertexAttr* last;
};

void ov_vattr_insert(OvAttrList& list, OvVertexAttr* entry);
bool ov_vattr_list_equal(const OvAttrList* a,
                         const OvAttrList* b);  // values; false when both empty
OvAttrList* ov_vattr_list_copy(KN_PoolSet& pools, const OvAttrList* source);  // empty: absent
void ov_vattr_list_free(KN_PoolSet& pools, OvAttrList*& list);

// Moves B's entries into A; an entry that A holds already is dropped. B is absent afterwards.
void ov_vattr_list_merge(KN_PoolSet& pools, OvAttrList*& a, OvAttrList*& b);

// The values at fraction t of a segment from a vertex with list A to one with list B; absent when
// no feature is at both ends. Only features count that run along the segment, as its sides tell.
// Where they cannot tell, a feature counts whichever way it takes between the ends: lines in runs
// without self lists, and all features when the sides count depths, number features in another
// way, or, outside an overlay of classes, name none of those at both ends. In the split of an area
// with heights, those without one do not count as named.
OvAttrList* ov_vattr_interpolate(OvWorkArea& work, const OvAttrList* a, const OvAttrList* b,
                                 const OvSides& sides, double t);
