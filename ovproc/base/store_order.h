#pragma once

// The order of half-segments, and the search for the place of a new one.

#include "ovproc/base/segment_store.h"
#include "ovproc/base/store_index.h"

// What decides the place of a half-segment: its end, the segment's other end, and its number.
struct OvHalfOrder {
  struct End {
    OvPoint at;
    int32_t serial;
    const OvVertex* vertex;  // null on an end that has none yet
  };
  End near, far;
  uint8_t half;
  uint32_t sequence;
};

inline OvHalfOrder::End ov_half_end(const OvVertex& vertex) {
  return {vertex.at, vertex.serial, &vertex};
}

// Behind all halves that precede it. Not from the root where a half has come lately to its point.
OvStorePlace ov_store_find_place(const OvStore& store, const OvHalfOrder& half);

// Whether a stored half would keep its place if its segment led elsewhere.
bool ov_store_keeps_place(const OvStorePlace& place, const OvHalfOrder& half);

// The first half at a point or behind it. The frame sees to it that there is one.
OvStorePlace ov_store_first_from(const OvStore& store, OvStoreKey point);

// The stored half of an equal segment, given the place of a new first half; or null. Segments are
// equal between the same two points when no serial keeps them apart. A stored segment with a vertex
// that is about to move is only equal to one that ends where it moves to.
OvHalfSegment* ov_store_find_equal(OvStorePlace place, const OvHalfOrder& half);

// The vertex that halves beside the place have at this point with this serial; or null.
OvVertex* ov_store_find_vertex(OvStorePlace place, const OvHalfOrder::End& end);
