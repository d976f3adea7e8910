#pragma once

// The segment store holds every segment of a run. A segment is two half-segments, one at each end,
// in one global order: by Y, X and serial of the end vertex, halves that end there before halves
// that begin there, each group by angle. Phases walk the store from bottom to top as a sweep. A
// frame around all data lets every walk end without a test for the end.
//
// Hung on the halves are their shared records: OvVertex for all halves that end at one point with
// one serial, OvSegmentRecord for the two halves of a segment, OvClassRecord for neighbours whose
// feature lists are equal. "Left" and "right" lists belong to the segment directed from its first
// (lower) half to its second. Everything comes from the run's pools and is gone with them. What
// breaks a limit ends the run through KN_Abnormal_Exit.

#include <cstdint>

#include "ovproc/base/class_list.h"
#include "ovproc/base/geometry.h"
#include "ovproc/base/pools.h"
#include "ovproc/base/vertex_attrs.h"

struct OvWorkArea;
struct OvArc;

constexpr int32_t kStoreLevels = 12;

struct OvVertex {
  OvPoint at;
  OvVertex* cluster;     // while clustering: chain, ring, then the vertex this one moves to
  OvClassList* classes;  // features that own the point, or absent
  OvAttrList* attrs;     // or absent
  int32_t number;        // 1, 2, ... in the order of making; 0 on a scratch vertex
  int32_t serial;        // not 0 keeps vertices at one point apart
  float weight;
  int32_t uses;   // segment ends here
  uint8_t rank;   // 0 to 127
  bool node;      // set when made, cleared by the classification
  bool released;  // by the cluster moves
};

// Shared by neighbouring segments with equal lists; read only while shared (see unshare below).
struct OvClassRecord {
  OvClassList left, right;
  OvClassList* self;               // features that the segment itself belongs to, or absent
  uint32_t left_mask, right_mask;  // one bit for each layer, or coverage counts
  int32_t uses;
};

struct OvCellEntry;

struct OvSegmentRecord {
  OvClassRecord* classes;
  OvClassList* own;         // or absent
  OvClassList* renumbered;  // line list of validation mode 1, or absent
  union {
    OvCellEntry* cells;  // while cracking and clustering: grid cells near the segment
    OvArc* arc;          // afterwards: the output record, made by the walks
  };
  OvSegmentRecord* pieces;  // further records hung here, each with its own list
  uint32_t sequence;        // 1, 2, ... in the order of making, at most 2^28 - 1
  uint32_t number;          // 29 bits, given by the reader
  uint8_t kind;             // 0 to 7; 2 is a point
  bool sequence_flag;       // the line runs from the second half to the first
  bool selected_left, selected_right;
};

// A half-segment and its place in the store. Only the store changes links, level and vertex.
struct OvHalfSegment {
  OvHalfSegment* partner;
  OvVertex* vertex;
  OvSegmentRecord* segment;
  uint8_t level;   // 1 to 12
  uint8_t half;    // 1 first, 2 second
  bool head;       // of a band's list
  bool end_mark;   // the frame's upper ends: the end of every walk
  bool changed;    // by the crack pass: test the segment again
  bool end_piece;  // the end of a source line

  bool is_first() const { return half == 1; }
  const OvPoint& at() const { return vertex->at; }
};

// One arc of the planar result, hung on its segment during output.
struct OvArc {
  int32_t left_polygon, right_polygon;
  int32_t start_node, end_node;
  int32_t number;
};

// How equal segments merge and which halves the walks pass; set once a run from its working code.
struct OvStoreRules {
  bool cancel_common;  // keys on both sides cancel each other
  bool xor_left;       // left lists form their symmetric difference
  bool keep_masks;     // masks are not rebuilt from the lists
  uint32_t feature_one_layers;
  bool filter;         // walks pass selected areas' segments, else lines' own
  bool filter_self;    // ... and only those with a self list
  bool select_all;     // walks select what they visit
  bool pair_features;  // self lists join features of layers n and n + 10
  bool depth_count;
};

struct OvStore {
  OvVertex* scratch[2];    // the ends of the segment under construction, first and second half
  OvClassRecord* current;  // what the next new segment takes
  int32_t sequence;        // last segment number
  int32_t halves;          // halves set up in the run
  int32_t vertices;        // last vertex number
  int32_t serial;          // runs -1, -2, ... for serials and numbered ends
  int32_t progress_mark;
  bool rank_bias;
  double attr_sequence;  // last position given to a vertex attribute

  // Bands of equal height, each with a list of its own.
  void* bones;
  int64_t y_origin, bone_height;
  int32_t highest_bone, lowest_used, highest_used;
  int32_t lists;
  uint32_t seed;  // of the level generator
  int32_t top_level;
  OvStoreRules rules;
};

// One end of a segment to be added.
struct OvEnd {
  OvPoint at;
  int32_t serial = 0;
  double weight = 1;
  int32_t rank = 2;
  OvClassKey key = 0;           // 0: no class list
  bool key_flag = false;        // the flag of the key's entry
  OvAttrList* attrs = nullptr;  // taken over
  bool end_piece = false;
};

// What a segment carries, seen along its direction of travel from the first OvEnd to the second.
// The store turns it where the segment runs against the store order. Lists are copied.
struct OvSides {
  uint32_t left_mask = 0, right_mask = 0;
  const OvClassList* left = nullptr;
  const OvClassList* right = nullptr;
  const OvClassList* self = nullptr;
  const OvClassList* own = nullptr;
  uint32_t number = 0;
  uint8_t kind = 0;
  bool sequence_flag = false;
  bool selected_right = false;
};

void ov_yskip_init_levels(OvWorkArea& work);  // at the start of every run
void ov_yskip_init_bones(OvWorkArea& work);   // once the run's extent is known

OvHalfSegment* ov_yskip_next(OvWorkArea& work, const OvHalfSegment* half);  // null past the end
OvHalfSegment* ov_yskip_prev(OvWorkArea& work, const OvHalfSegment* half);

// The first half of the store: the frame's lower left one. Ends the run with 168 on an empty store.
OvHalfSegment* ov_yskip_first(OvWorkArea& work);

// Store order of two halves that are not both in the store.
bool ov_yskip_precedes(const OvHalfSegment* a, const OvHalfSegment* b);

// Takes one half in. False when its segment equals a stored one: it is then merged into that one
// and both new halves and their record are gone.
bool ov_yskip_insert(OvWorkArea& work, OvHalfSegment* half);
void ov_yskip_remove(OvWorkArea& work, OvHalfSegment* half);

// Walks: the next half after the given one that passes. They stop at the end mark.
OvHalfSegment* ov_yskip_next_selected(OvWorkArea& work, OvHalfSegment* half, bool make_arcs);
OvHalfSegment* ov_yskip_next_filtered(OvWorkArea& work, OvHalfSegment* half);
OvHalfSegment* ov_yskip_next_flagged(OvWorkArea& work, OvHalfSegment* half);
OvHalfSegment* ov_yskip_next_node_vertex(OvWorkArea& work, OvHalfSegment* half);
OvHalfSegment* ov_yskip_next_paired(OvWorkArea& work, OvHalfSegment* half);

void ov_yskip_count_vertex_uses(OvWorkArea& work);
void ov_yskip_print_stats(OvWorkArea& work);

// Adds a segment from a to b. Null when it merged into an equal one; else its half at a. The vertex
// of the far end keeps the attributes that the next segment of a line starts with.
OvHalfSegment* ov_store_add_segment(OvWorkArea& work, const OvEnd& a, const OvEnd& b,
                                    const OvSides& sides);

// The steps of the above, for phases that build segments from stored ones.
OvHalfSegment* ov_store_new_half(OvWorkArea& work);
OvSegmentRecord* ov_store_new_record(OvWorkArea& work);
void ov_store_set_half_segment(OvWorkArea& work, OvHalfSegment* half, OvHalfSegment* partner,
                               int32_t which, OvSegmentRecord* segment, const OvEnd& end);
void ov_store_new_segment(OvWorkArea& work, OvSegmentRecord* segment, const OvSides& sides);
bool ov_store_insert_segment(OvWorkArea& work, OvHalfSegment* first, OvHalfSegment* second);

void ov_store_new_class_record(OvWorkArea& work);
void ov_store_reset_class_record(OvWorkArea& work);
bool ov_store_class_records_equal(const OvClassRecord& a, const OvClassRecord& b);

// Before the lists of a stored segment change: gives it a record of its own. Share again
// afterwards.
void ov_store_unshare_class_record(OvWorkArea& work, OvHalfSegment* half);
void ov_store_share_class_record(OvWorkArea& work, OvHalfSegment* half);

void ov_store_delete_segment(OvWorkArea& work, OvHalfSegment* half);
void ov_store_dump_segment(OvWorkArea& work, const OvHalfSegment* half);
void ov_store_equalize_vertices(OvWorkArea& work);
void ov_store_clear_vertex_weights(OvWorkArea& work);

// The geometry of a segment as the crack pass and the sweeps compare it.
struct OvCrackSegment {
  OvPoint p1, p2;
  int32_t serial1, serial2;
  double weight1, weight2;
  double length;  // -1 until first needed
  uint32_t rank;
};
void ov_store_segment_ends(const OvWorkArea& work, const OvHalfSegment* half, OvCrackSegment& ends);
