/*
 * Puts segments into the store, cuts them and takes them out, keeping index, vertices, class
 * records and counters in step. A new segment is turned so that its lower end comes first, draws
 * the next number, and then merges into an equal stored one or has its two halves linked into the
 * index. The number must be drawn before a block is set up, because the block reads it from the
 * store. A segment taken out leaves its lists with the caller until ov_store_drop_taken.
 */
#include "ovproc/base/segment_store.h"

#include <algorithm>

#include "ovproc/base/store_order.h"
#include "ovproc/base/store_parts.h"
#include "ovproc/base/work_area.h"

namespace {

// Two halves for each segment: 2 * 268435455 = 536870910. Halves of segments that are only looked
// up count too, so this limit can be reached before that of the segments.
constexpr int32_t kMaxHalves = 536870910;
constexpr int32_t kMaxSegments = 268435455;
constexpr int32_t kMaxVertices = 268435455;
constexpr int32_t kProgressStep = 1000;
constexpr float kMaxSummedWeight = 1e7f;

void count_segment(OvWorkArea& work) {
  OvStore& store = work.store;
  ov_store_count_halves(work);
  if (++store.sequence > kMaxSegments) ov_end_at_limit(work.pools, OV_TOO_MANY_SEGMENTS);

  const int32_t made = store.sequence - store.progress_mark;
  const OverlayControlData& request = work.params->request;
  if (made < kProgressStep || !request.CountProcessedHook) return;
  store.progress_mark = store.sequence;
  request.CountProcessedHook(request.ProgressImage, made);
}

void read_stored_vertex(OvEnd& end) {
  if (!end.vertex) return;
  end.at = end.vertex->at;
  end.serial = end.vertex->serial;
}

// The self list of a segment that runs against the store order; released with the guard.
class TurnedSides {
 public:
  TurnedSides(KN_PoolSet& pools, const OvSides& sides, bool turn) : pools_(pools), sides_(sides) {
    if (!turn) return;
    std::swap(sides_.left, sides_.right);
    std::swap(sides_.left_mask, sides_.right_mask);
    sides_.sequence_flag ^= !sides_.sequence_fixed;
    if (!sides.self) return;
    // The caller's list is const, so the signs change in a copy. sides() points to it: whoever
    // reads the sides must be done before the guard goes.
    turned_self_ = ov_classlist_clone(pools, sides.self);
    ov_classlist_reverse_negate(*turned_self_);
    sides_.self = turned_self_;
  }
  ~TurnedSides() { ov_classlist_free(pools_, turned_self_); }
  TurnedSides(const TurnedSides&) = delete;
  TurnedSides& operator=(const TurnedSides&) = delete;

  const OvSides& sides() const { return sides_; }

 private:
  KN_PoolSet& pools_;
  OvSides sides_;
  OvClassList* turned_self_ = nullptr;
};

OvVertex* new_vertex(OvWorkArea& work, OvEnd& end) {
  if (++work.store.vertices > kMaxVertices) KN_Abnormal_Exit(OV_TOO_MANY_VERTICES);
  OvVertex* vertex = ov_take<OvVertex>(work.pools, OV_POOL_VERTEX);
  *vertex = {};
  vertex->at = end.at;
  vertex->number = work.store.vertices;
  vertex->serial = end.serial;
  work.store.has_serials |= end.serial != 0;
  vertex->node = true;
  ov_vertex_join(work.pools, *vertex, end);
  return vertex;
}

// Links a half at its place and gives it its vertex: the given one, that of a neighbour at the same
// point, or a new one.
void link_half(OvWorkArea& work, OvStorePlace place, OvHalfSegment& half, OvEnd& end) {
  // A given vertex has counted this end already; only one that is found or made here gains a use
  // and joins the end's values.
  half.vertex = end.vertex;
  if (!half.vertex) {
    half.vertex = ov_store_find_vertex(place, {end.at, end.serial, nullptr});
    if (half.vertex) {
      ov_vertex_join(work.pools, *half.vertex, end);
    } else {
      half.vertex = new_vertex(work, end);
    }
    ++half.vertex->uses;
  }
  half.part_end = end.part_end;
  half.end_piece = end.end_piece;
  ov_index_insert(work.pools, work.store, place, end.at, &half);
  work.store.recent.at(end.at) = &half;
}

// Makes a record that of the newest segment, which has no ends and lists yet.
void start_block(const OvWorkArea& work, OvSegmentBlock& block, const OvSides& sides) {
  block = {};
  block.halves[0].half = 1;
  block.halves[1].half = 2;
  block.record.sequence = static_cast<uint32_t>(work.store.sequence);
  block.record.number = sides.number;
  block.record.kind = sides.kind;
  block.record.sequence_flag = sides.sequence_flag;
  block.record.selected_right = sides.selected_right;
}

OvSegmentBlock* new_block(OvWorkArea& work, const OvSides& sides) {
  OvSegmentBlock* block = ov_take<OvSegmentBlock>(work.pools, OV_POOL_HALF_SEGMENT);
  start_block(work, *block, sides);
  block->record.own = ov_classlist_clone(work.pools, sides.own);
  return block;
}

OvHalfSegment* insert(OvWorkArea& work, OvNewSegment segment) {
  const OvHalfOrder::End first{segment.first.at, segment.first.serial, segment.first.vertex};
  const OvHalfOrder::End second{segment.second.at, segment.second.serial, segment.second.vertex};
  const uint32_t sequence = static_cast<uint32_t>(work.store.sequence);

  const OvHalfOrder first_order{first, second, 1, sequence};
  const OvHalfOrder second_order{second, first, 2, sequence};
  const OvStorePlace first_place = ov_store_find_place(work.store, first_order);
  // The order holds both ends, so the first half alone can show an equal segment. The number drawn
  // for the newcomer is then used up without a segment of its own.
  if (OvHalfSegment* stored = ov_store_find_equal(first_place, first_order)) {
    ov_store_merge(work, stored, segment);
    return nullptr;
  }
  OvSegmentBlock* block = new_block(work, segment.sides);
  link_half(work, first_place, block->halves[0], segment.first);
  // Searched only now, since linking the first half may have shifted items or split a leaf of the
  // index.
  link_half(work, ov_store_find_place(work.store, second_order), block->halves[1], segment.second);

  ov_class_record_attach(work.pools, &block->halves[0], segment.sides, nullptr);
  return &block->halves[0];
}

// Puts a half at the place of another one, with all that it knows of its end.
void take_place(OvHalfSegment& half, const OvStorePlace& place, const OvHalfSegment& from) {
  // The uses of the vertex stay as they are, since its end only passes from one half to another.
  half.vertex = from.vertex;
  half.end_piece = from.end_piece;
  half.leaf = place.leaf;
  half.slot = static_cast<uint8_t>(place.slot);
  place.leaf->items[place.slot].half = &half;
}

// Whoever takes a segment mostly puts others back between its ends.
void remove_half(OvWorkArea& work, const OvHalfSegment& half) {
  OvHalfSegment*& recent = work.store.recent.at(half.at());
  // Asked while the half is still in the index. Without a neighbour the slot is emptied only if it
  // names this half, which would dangle once the block is given back.
  if (OvHalfSegment* neighbour = ov_index_neighbour(&half)) {
    recent = neighbour;
  } else if (recent == &half) {
    recent = nullptr;
  }
  ov_index_remove(work.pools, work.store, &half);
}

}  // namespace

void ov_vertex_join(KN_PoolSet& pools, OvVertex& vertex, OvEnd& end) {
  const float weight = static_cast<float>(end.weight);
  const uint8_t rank = static_cast<uint8_t>(end.rank & 127);
  // The highest rank sets the weight. A lower one that comes later changes neither; an equal one
  // adds its weight, 4 and 3 making 7, but replaces the old weight once either has reached 1e7.
  if (rank > vertex.rank) {
    vertex.rank = rank;
    vertex.weight = weight;
  } else if (rank == vertex.rank) {
    const bool sums = vertex.weight < kMaxSummedWeight && weight < kMaxSummedWeight;
    vertex.weight = sums ? vertex.weight + weight : weight;
  }
  if (end.key != 0) {
    // A single key becomes a list of one entry on the stack, with the flag in bit 31; it lasts
    // only for the merge.
    OvClassEntry entry{nullptr, end.key, 1u | static_cast<uint32_t>(end.key_flag) << 31};
    const OvClassList owner{&entry, &entry};
    ov_classlist_merge(pools, vertex.classes, &owner);
  } else {
    ov_classlist_merge(pools, vertex.classes, end.classes);
  }
  ov_vattr_list_merge(pools, vertex.attrs, end.attrs);
}

void ov_store_count_halves(OvWorkArea& work) {
  work.store.halves += 2;
  if (work.store.halves > kMaxHalves) ov_end_at_limit(work.pools, OV_TOO_MANY_HALF_SEGMENTS);
}

void ov_yskip_init_levels(OvWorkArea& work) {
  work.store.seed = 0xBD8BFE31;
}

void ov_yskip_init_bones(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  const bool checks_elements = params.markers.checks_elements;
  // Only what describes the contents is reset: sequence, vertices and halves run on. The recent
  // halves must go with the root, since they belong to the old contents.
  work.store.root = nullptr;
  work.store.recent = {};
  work.store.levels = work.store.leaves = 0;
  work.store.last_whole_pass = 0;
  work.store.has_serials = false;
  work.store.rules = {
      .cancel_common = !params.lines_bound_faces() && !params.code_is(OV_OP_COVERAGE_RINGS),
      .xor_left = params.code_is(OV_OP_COVERAGE_RINGS),
      .keep_masks = params.splits_polygons() || params.keeps_all_kinds() ||
                    params.code_is(OV_OP_AUTO_COMPLETE, OV_OP_SPLIT_AREA) ||
                    (params.code_is(OV_OP_LABEL_COVERAGE) && !params.tiled_run) ||
                    (params.code_is(OV_OP_SELECT) && params.tiled_run),
      .feature_one_layers = params.feature_one_layers,
      .filter =
          (params.builds_arcs() || params.code_is(OV_OP_RELATE, OV_OP_OVERLAY, OV_OP_LINES_LINES) ||
           checks_elements) &&
          !params.checks_lines_in_areas(),
      .filter_self =
          params.code_is(OV_OP_ARCS, OV_OP_OVERLAY, OV_OP_ARCS_WITH_SIDES) || checks_elements,
      .select_all = params.current == OvKind::several && !params.overlays_lines_with_lines(),
      .pair_features = params.markers.checks_self_overlap,
      .depth_count = params.markers.depth_count};
}

OvHalfSegment* ov_store_put_segment(OvWorkArea& work, OvEnd& a, OvEnd& b, const OvSides& sides) {
  read_stored_vertex(a);
  read_stored_vertex(b);
  count_segment(work);
  const bool turned = ov_point_before(b.at, a.at);
  const TurnedSides stored(work.pools, sides, turned);
  OvHalfSegment* first = insert(work, {turned ? b : a, turned ? a : b, stored.sides()});
  // insert returns the half at the lower end. From (0, 9) to (0, 2) the ends swap, so the half at
  // a, (0, 9), is the partner.
  return first && turned ? first->partner() : first;
}

OvHalfSegment* ov_store_add_segment(OvWorkArea& work, OvEnd& a, OvEnd& b, const OvSides& sides) {
  OvHalfSegment* half = ov_store_put_segment(work, a, b, sides);
  if (half) ov_ugrid_add_segment(work.grid, a.at, b.at);
  return half;
}

void ov_store_add_frame(OvWorkArea& work, const OvSides& sides) {
  for (int64_t x : {-OV_GRID_NULL, OV_GRID_NULL}) {
    OvEnd low{.at = {x, -OV_GRID_NULL}}, high{.at = {x, OV_GRID_NULL}};
    OvHalfSegment* half = ov_store_put_segment(work, low, high, sides);
    if (!half) KN_Abnormal_Exit(OV_STORE_EQUAL_SEGMENT);
    // low lies below high, so the half returned is the lower one and its partner the upper end.
    half->partner()->end_mark = true;
  }
}

OvTakenSegment ov_store_take_segment(OvWorkArea& work, OvHalfSegment* half) {
  KN_PoolSet& pools = work.pools;
  if (!half->is_first()) half = half->partner();
  const OvHalfSegment& second = *half->partner();
  const OvSegmentRecord& record = *half->segment();
  // The lists are handed over, not copied, and the vertices keep their uses, so that pieces can be
  // put back with these vertices given. All is read before the block returns to its pool.
  OvTakenSegment taken{.vertex = {half->vertex, second.vertex},
                       .end_piece = {half->end_piece, second.end_piece},
                       .sides = ov_class_record_sides(*record.classes),
                       .classes = record.classes,
                       .own = record.own};
  taken.sides.own = record.own;
  taken.sides.number = record.number;
  taken.sides.kind = record.kind;
  taken.sides.sequence_flag = record.sequence_flag;

  remove_half(work, *half);
  remove_half(work, second);
  ov_give_back(pools, OV_POOL_HALF_SEGMENT, half);
  return taken;
}

OvHalfSegment* ov_store_cut_segment(OvWorkArea& work, OvHalfSegment* first, OvEnd& at) {
  OvStore& store = work.store;
  // Copies, because the first piece is rebuilt in the memory of both halves.
  const OvHalfSegment old_first = *first, old_second = *first->partner();
  if (!ov_point_before(old_first.at(), at.at) || !ov_point_before(at.at, old_second.at())) {
    return nullptr;
  }
  const OvHalfOrder::End low = ov_half_end(*old_first.vertex),
                         high = ov_half_end(*old_second.vertex), middle{at.at, at.serial, nullptr};
  // The pieces are compared under the numbers that the two count_segment calls below will draw:
  // after 40, the lower piece gets 41 and the upper one 42.
  const uint32_t sequence = static_cast<uint32_t>(store.sequence);  // of the last segment
  const OvHalfOrder lower_first{low, middle, 1, sequence + 1};
  const OvHalfOrder lower_second{middle, low, 2, sequence + 1};
  const OvHalfOrder upper_first{middle, high, 1, sequence + 2};
  const OvHalfOrder upper_second{high, middle, 2, sequence + 2};
  const OvStorePlace first_place = ov_index_place(first),
                     second_place = ov_index_place(first->partner());
  // The outer halves are to stay in their slots, but a point beside the line can change their
  // angles. All tests come before the first change, so that null leaves the store as it was.
  if (!ov_store_keeps_place(first_place, lower_first) ||
      !ov_store_keeps_place(second_place, upper_second) ||
      ov_store_find_equal(first_place, lower_first) ||
      ov_store_find_equal(ov_store_find_place(store, upper_first), upper_first)) {
    return nullptr;
  }

  OvSegmentBlock& lower = *reinterpret_cast<OvSegmentBlock*>(first);
  const OvSegmentRecord record = lower.record;
  const OvSides sides{.own = record.own,
                      .number = record.number,
                      .kind = record.kind,
                      .sequence_flag = record.sequence_flag};
  count_segment(work);
  start_block(work, lower, sides);
  // The lower piece keeps the own list itself and the upper one gets a clone in new_block, so that
  // each can free its own.
  lower.record.own = record.own;
  take_place(lower.halves[0], first_place, old_first);
  count_segment(work);
  OvSegmentBlock& upper = *new_block(work, sides);
  take_place(upper.halves[1], second_place, old_second);
  // The memory of the old second half now serves the middle, so the entry for the upper end needs
  // the new half. The half at the lower end keeps its address.
  store.recent.at(old_second.at()) = &upper.halves[1];
  lower.record.classes = upper.record.classes = record.classes;
  ++record.classes->uses;

  // Read before the links below, which may shift the items that first_place points to.
  const uint16_t tag = first_place.tag();
  // Each place is searched only when its turn comes. The end joins once for each piece: a new
  // vertex from rank 2 and weight 1 ends up with weight 2 and two uses.
  link_half(work, ov_store_find_place(store, lower_second), lower.halves[1], at);
  link_half(work, ov_store_find_place(store, upper_first), upper.halves[0], at);
  ov_index_place(&lower.halves[1]).tag() = ov_index_place(&upper.halves[0]).tag() = tag;
  return &upper.halves[0];
}

void ov_store_drop_taken(OvWorkArea& work, OvTakenSegment& taken) {
  // Only after the pieces are back, since taken.sides points into the class record and the own
  // list.
  ov_class_record_drop(work.pools, taken.classes);
  ov_classlist_free(work.pools, taken.own);
  taken = {};
}

void ov_store_segment_ends(const OvWorkArea& work, const OvHalfSegment* half,
                           OvCrackSegment& ends) {
  const OvVertex &from = *half->vertex, &to = *half->partner()->vertex;
  // The rank is the smaller one rounded down to even, plus a bias of 0 or 1: ranks 5 and 8 give 4,
  // or 5 with the bias. For the partner of a half the two ends change places.
  ends = {.p1 = from.at,
          .p2 = to.at,
          .serial1 = from.serial,
          .weight1 = from.weight,
          .weight2 = to.weight,
          .length = -1,
          .rank = (std::min(from.rank, to.rank) & ~1u) + work.store.rank_bias};
}
