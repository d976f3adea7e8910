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
//
// The functions named ov_yskip_* treat the store as a skip list ordered by Y: one chain of halves,
// with a quick way to any place in it. That is all a phase may rely on. The quick way itself is a
// B+ tree (store_index.h), which finds a place in far fewer cache lines than a skip list would.

#include <cstdint>

#include "ovproc/base/class_list.h"
#include "ovproc/base/geometry.h"
#include "ovproc/base/pools.h"
#include "ovproc/base/recent_halves.h"
#include "ovproc/base/vertex_attrs.h"

struct OvWorkArea;
struct OvArc;
struct OvStrip;
struct OvSweepNode;

struct OvVertex {
  OvPoint at;
  OvVertex* cluster;     // while clustering: chain, ring, then the vertex this one moves to
  OvClassList* classes;  // features that own the point, or absent
  OvAttrList* attrs;     // or absent
  int32_t number;        // 1, 2, ... in the order of making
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
  int32_t uses;                    // segments; 0 while a segment has it unshared
  bool visited;                    // by passes that handle each record once
};

enum OvSegmentKind : uint8_t {
  kPlainSegment = 0,
  kPointSegment = 2,     // stands for a point: it has no length, and is kept all the same
  kLeftOnlySegment = 3,  // its right side is selected only for the sake of the left
};

// What most passes over the store look at comes first, in the cache line of the halves. A large run
// spends much of its time on memory that it takes for the first time, so every byte here counts.
struct OvSegmentRecord {
  uint32_t last_test;  // of the crack pass in which the segment took part
  uint32_t sequence;   // 1, 2, ... in the order of making, at most 2^28 - 1
  uint32_t number;     // 29 bits, given by the reader
  OvSegmentKind kind;
  bool sequence_flag;  // the line runs from the second half to the first
  bool selected_left, selected_right;
  bool tile_mark;        // by the tiled line classifications
  bool restless;         // by the crack pass: lies too close to something to stay as it is
  uint32_t newest_twin;  // by the crack pass, which numbers them from 1
  OvClassRecord* classes;
  OvSweepNode* sweep;       // its place in the sweep at hand; null outside
  OvArc* arc;               // the output record, made by the walks
  OvClassList* own;         // or absent
  OvSegmentRecord* pieces;  // stored segments that the classification dissolved into this one

  bool selected() const { return selected_left || selected_right; }
};

struct OvStoreNode;

// A half-segment. Only the store changes links and vertex. It lies in its segment's block, never
// elsewhere.
struct OvHalfSegment {
  OvVertex* vertex;
  OvStoreNode* leaf;  // where the store's index holds the half
  uint8_t half;       // 1 first, 2 second
  bool end_mark;      // the frame's upper ends: the end of every walk
  bool changed;       // by the crack pass: test the segment again
  bool part_end;      // the part classes change here
  bool end_piece;     // the end of a source line
  uint8_t slot;       // by the store: near where the leaf holds the half

  bool is_first() const { return half == 1; }
  OvHalfSegment* partner() const;
  OvSegmentRecord* segment() const;
  const OvPoint& at() const { return vertex->at; }
  // One of its ends is a vertex of its own, as those of a line among areas are.
  bool has_serial() const { return vertex->serial != 0 || partner()->vertex->serial != 0; }
};

// All of a segment: one pool record.
struct OvSegmentBlock {
  OvHalfSegment halves[2];
  OvSegmentRecord record;
};

inline OvHalfSegment* OvHalfSegment::partner() const {
  return const_cast<OvHalfSegment*>(is_first() ? this + 1 : this - 1);
}
inline OvSegmentRecord* OvHalfSegment::segment() const {
  const OvHalfSegment* first = is_first() ? this : this - 1;
  return &reinterpret_cast<OvSegmentBlock*>(const_cast<OvHalfSegment*>(first))->record;
}

// One arc of the planar result, hung on its segment by the structure.
struct OvArc {
  int32_t left_polygon = 0, right_polygon = 0;
  int32_t start_node = 0, end_node = 0;
  int32_t number = 0;           // 0 until written
  OvHalfSegment* next[2] = {};  // by the structure: where the rings go on behind the first half,
                                // which has its polygon on the right, and behind the second
  OvStrip* strip = nullptr;     // by the structure: what lies right of the segment
};

// How equal segments merge and which halves the walks pass; set once a run from its working code.
struct OvStoreRules {
  bool cancel_common;  // keys on both sides cancel each other
  bool xor_left;       // the lists of each side form their symmetric difference
  bool keep_masks;     // masks are not rebuilt from the lists
  uint32_t feature_one_layers;
  bool filter;         // walks pass selected areas' segments, else lines' own
  bool filter_self;    // ... and only those with a self list
  bool select_all;     // walks select what they visit
  bool pair_features;  // self lists join features of a layer and of its folded twin
  bool depth_count;
};

// The counters and the order index of a store. Readers and phases draw numbers from `serial` and
// `attr_sequence`, the crack pass from `crack_tests`, the cluster pass from `vertices`. The crack
// pass also keeps `last_whole_pass` and `settled`; all else is the store's own.
struct OvStore {
  int32_t sequence;  // last segment number
  int32_t halves;    // halves set up in the run
  int32_t vertices;  // last vertex number
  int32_t serial;    // runs -1, -2, ... for serials and numbered ends
  int32_t progress_mark;
  uint32_t crack_tests;      // made in the run
  uint32_t last_whole_pass;  // its first test; 0 when the last pass did not compare all segments
  int32_t settled;           // the last segment number when a pass had left nothing to do, or 0
  bool rank_bias;
  bool has_serials;      // so vertices may share a point
  double attr_sequence;  // last position given to a vertex attribute

  OvStoreNode* root;  // null on an empty store
  int32_t levels;     // of the index
  int32_t leaves;
  OvRecentHalves recent;
  uint32_t seed;  // of the level generator
  OvStoreRules rules;
};

// One end of a segment to be added: a stored vertex, or the values for one. An end at a point and
// serial that the store knows joins the vertex there.
struct OvEnd {
  OvPoint at{};
  int32_t serial = 0;
  double weight = 1;
  int32_t rank = 2;
  OvClassKey key = 0;                    // 0: none
  bool key_flag = false;                 // the flag of the key's entry
  const OvClassList* classes = nullptr;  // copied; in place of a key
  OvAttrList* attrs = nullptr;           // taken over: null after the call
  bool part_end = false;
  bool end_piece = false;
  OvVertex* vertex = nullptr;  // a stored vertex whose uses count this end; what lies above its
                               // marks is then not read
};

// What a segment carries, seen along its direction of travel from the first OvEnd to the second.
// Where the segment runs against the store order, the store turns it: sides change places, the keys
// of the self list change their signs, and the sequence flag is inverted unless it is fixed. Lists
// are copied.
struct OvSides {
  uint32_t left_mask = 0, right_mask = 0;
  const OvClassList* left = nullptr;
  const OvClassList* right = nullptr;
  const OvClassList* self = nullptr;
  const OvClassList* own = nullptr;
  uint32_t number = 0;
  OvSegmentKind kind = kPlainSegment;
  bool sequence_flag = false;
  bool sequence_fixed = false;
  bool selected_right = false;
};

// Seeds the generator from which the run's true skip lists (sweep lists, triple sets) draw their
// levels, so that equal runs build equal lists. The store itself has no use for it.
void ov_yskip_init_levels(OvWorkArea& work);

// Makes the store empty, without a frame, and takes its rules from the run's parameters. It frees
// nothing: what the store held goes with the pools.
void ov_yskip_init_bones(OvWorkArea& work);

// Adds the frame that every store needs before its first segment: two vertical segments at the left
// and right limits of the grid, both with these sides.
void ov_store_add_frame(OvWorkArea& work, const OvSides& sides);

// Adds a segment from a to b. Null when it merged into an equal stored one; else its half at a.
// Either way the vertices now hold the ends' attributes, also for the next segment of a line, which
// starts at b without any.
OvHalfSegment* ov_store_add_segment(OvWorkArea& work, OvEnd& a, OvEnd& b, const OvSides& sides);

// The same for segments made of stored ones: the sizing of the grid does not count them.
OvHalfSegment* ov_store_put_segment(OvWorkArea& work, OvEnd& a, OvEnd& b, const OvSides& sides);

// Counts the halves of a segment against the limit of the run, for one that is only looked up.
void ov_store_count_halves(OvWorkArea& work);

// A segment taken out of the store, to be put back in pieces or between other vertices. The sides
// are seen from the first end to the second and stay valid until it is dropped; the vertices keep
// counting its ends.
struct OvTakenSegment {
  OvVertex* vertex[2];  // of the first and of the second half
  bool end_piece[2];
  OvSides sides;
  OvClassRecord* classes;
  OvClassList* own;
};
OvTakenSegment ov_store_take_segment(OvWorkArea& work, OvHalfSegment* half);
void ov_store_drop_taken(OvWorkArea& work, OvTakenSegment& taken);

// Cuts a segment at a point between its ends where it lies, which is faster than to take it and put
// two pieces back, and comes to the same. It is the first piece from then on; the first half of the
// second one is returned. Null, and nothing has changed, where a piece belongs at another place in
// the store or equals a stored segment.
OvHalfSegment* ov_store_cut_segment(OvWorkArea& work, OvHalfSegment* first, OvEnd& at);

// The half beside a half in store order; null past the ends of the store.
OvHalfSegment* ov_yskip_next(OvWorkArea& work, const OvHalfSegment* half);
OvHalfSegment* ov_yskip_prev(OvWorkArea& work, const OvHalfSegment* half);

// The first half of the store, the frame's lower left one, and the first above the frame's lower
// ends, where walks over the data start. They end the run with OV_STORE_EMPTY on an empty store.
OvHalfSegment* ov_yskip_first(OvWorkArea& work);
OvHalfSegment* ov_yskip_first_inside(OvWorkArea& work);

// Whether half a belongs before half b. Second halves that lie on one line may tie.
bool ov_yskip_precedes(const OvHalfSegment* a, const OvHalfSegment* b);

// Walks: the next half after the given one that passes. They stop at the end mark.
OvHalfSegment* ov_yskip_next_selected(OvWorkArea& work, OvHalfSegment* half, bool make_arcs);
OvHalfSegment* ov_yskip_next_filtered(OvWorkArea& work, OvHalfSegment* half);
OvHalfSegment* ov_yskip_next_flagged(OvWorkArea& work, OvHalfSegment* half);
OvHalfSegment* ov_yskip_next_node_vertex(OvWorkArea& work, OvHalfSegment* half);
OvHalfSegment* ov_yskip_next_paired(OvWorkArea& work, OvHalfSegment* half);

void ov_yskip_print_stats(OvWorkArea& work);

// Before the lists or masks of a stored segment change: gives it a record of its own, whose lists
// are the old ones. Share again afterwards: it then takes the record of a neighbour with equal
// lists, or keeps its own.
void ov_store_unshare_class_record(OvWorkArea& work, OvHalfSegment* half);
void ov_store_share_class_record(OvWorkArea& work, OvHalfSegment* half);

// Gives up the segment's class record for another segment's.
void ov_store_join_class_record(OvWorkArea& work, OvHalfSegment* half, const OvHalfSegment* other);

void ov_store_dump_segment(OvWorkArea& work, const OvHalfSegment* half);
void ov_store_equalize_vertices(OvWorkArea& work);
void ov_store_clear_vertex_weights(OvWorkArea& work);

// The geometry of a segment as the crack pass compares it.
struct OvCrackSegment {
  OvPoint p1, p2;
  int32_t serial1;
  double weight1, weight2;
  double length;  // -1 until first needed
  uint32_t rank;
};
void ov_store_segment_ends(const OvWorkArea& work, const OvHalfSegment* half, OvCrackSegment& ends);
