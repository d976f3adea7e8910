#pragma once

// What the files of the segment store share.

#include <utility>

#include "ovproc/base/segment_store.h"
#include "ovproc/base/store_index.h"

// The ends and sides of a new segment in store order.
struct OvNewSegment {
  OvEnd &first, &second;
  OvSides sides;
};

OvSides ov_class_record_sides(const OvClassRecord& record);

// A class record with copies of the sides' lists and masks, not used yet.
OvClassRecord* ov_class_record_new(KN_PoolSet& pools, const OvSides& sides);

// Gives a stored segment the record of a neighbour, if that carries the same as the sides; else its
// own one, which carries just that, or a new one when it has none.
void ov_class_record_attach(KN_PoolSet& pools, OvHalfSegment* first, const OvSides& sides,
                            OvClassRecord* own);

// Ends one use. The last user releases the record.
void ov_class_record_drop(KN_PoolSet& pools, OvClassRecord* record);

// Gives a vertex what an end at its place brings: weight and rank, owners and attributes.
void ov_vertex_join(KN_PoolSet& pools, OvVertex& vertex, OvEnd& end);

// Merges a new segment into an equal stored one.
void ov_store_merge(OvWorkArea& work, OvHalfSegment* stored, OvNewSegment& segment);
