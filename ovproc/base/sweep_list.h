#pragma once

// The segments that cross the current height of a bottom-to-top walk through the store, from left
// to right. A walk inserts a segment at its first half and removes it at its second; the neighbours
// in the list are the segments directly beside it. Vertices stay where they are meanwhile.

#include "ovproc/base/segment_store.h"

struct OvSweepNode {
  OvHalfSegment* half;  // the half by which the segment entered; null on the head
  OvPoint from, to;     // the segment's ends, from that half on
  uint8_t level;
  int32_t place;  // for the walk's own use; 0 at first
};

OvSweepNode* ov_sweep_new_list(OvWorkArea& work);  // the list's head
void ov_sweep_free_list(OvWorkArea& work, OvSweepNode* head);

// Ends the run with OV_STORE_EQUAL_SEGMENT or OV_STORE_CONTRADICTION when the place cannot be told:
// the store is not planar. A segment in the sweep that begins at the same point, but farther left,
// shortens the search.
OvSweepNode* ov_sweep_insert(OvWorkArea& work, OvSweepNode* head, OvHalfSegment* half,
                             OvSweepNode* beside = nullptr);
void ov_sweep_remove(OvWorkArea& work, OvSweepNode* node);

// Gives the place of a segment that ends to one that begins at the same vertex.
inline void ov_sweep_replace(OvSweepNode* node, OvHalfSegment* half) {
  node->half = half;
  node->from = half->at();
  node->to = half->partner()->at();
}

// The same where the place may be another: false, with nothing changed, when the neighbours say so.
bool ov_sweep_try_replace(OvSweepNode* node, OvHalfSegment* half);

// The neighbours, or null past either end. The one right of the head is the list's first.
OvSweepNode* ov_sweep_left(const OvSweepNode* node);
OvSweepNode* ov_sweep_right(const OvSweepNode* node);
