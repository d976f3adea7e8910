#include "ovproc/output/line_assembly.h"

#include <utility>

#include "ovproc/output/store_vertices.h"

// An unfinished line is a chain of pieces, each a segment. Only its two outermost pieces matter to
// the sweep; they know each other, so that two lines meet in constant time, and whether the line
// ends there or still goes on above. Once both ends are known the line is complete, and its pieces
// are used again.

namespace {

struct Piece {
  OvHalfSegment* entry;  // where the line enters the segment
  int32_t next;          // in the line; behind its last piece in the list of unused ones
  int32_t other_end;     // of an outermost piece: the one at the other end
  bool starts, ends;     // the line does so with this piece
};

// Whether the line comes out of the half's vertex here, or arrives at it.
bool leaves_vertex(const OvHalfSegment& half) {
  return half.is_first() != half.segment->sequence_flag;
}

class LineAssembly {
 public:
  LineAssembly(OvWorkArea& work, OvLineWriter& writer) : work_(work), writer_(writer) {}

  int32_t pass_vertex(const OvVertex& vertex, OvHalves halves) {
    for (OvHalfSegment* half : halves)
      if (half->is_first()) half->segment->arc->number = new_piece(half);
    if (halves.size() == 2 && vertex.serial <= 0 &&
        leaves_vertex(*halves[0]) != leaves_vertex(*halves[1]) &&
        ov_output_lines_may_join(work_, *halves[0], *halves[1])) {
      const bool first_leaves = leaves_vertex(*halves[0]);
      return join(piece_of(halves[first_leaves]), piece_of(halves[!first_leaves]));
    }
    for (const OvHalfSegment* half : halves)
      if (const int32_t status = end_line(*half)) return status;
    return 0;
  }

 private:
  static int32_t piece_of(const OvHalfSegment* half) { return half->segment->arc->number; }

  int32_t new_piece(OvHalfSegment* half) {
    int32_t piece = unused_;
    if (piece == kNone) {
      piece = static_cast<int32_t>(pieces_.size());
      pieces_.emplace_back();
    } else {
      unused_ = pieces_[piece].next;
    }
    pieces_[piece] = {leaves_vertex(*half) ? half : half->partner, kNone, piece, false, false};
    return piece;
  }

  int32_t join(int32_t arriving, int32_t leaving) {
    const int32_t first = pieces_[arriving].other_end, last = pieces_[leaving].other_end;
    if (first == leaving) return write(leaving);  // a ring
    pieces_[arriving].next = leaving;
    pieces_[first].other_end = last;
    pieces_[last].other_end = first;
    return write_if_complete(first);
  }

  int32_t end_line(const OvHalfSegment& half) {
    const int32_t piece = piece_of(&half);
    if (leaves_vertex(half)) {
      pieces_[piece].starts = true;
      return write_if_complete(piece);
    }
    pieces_[piece].ends = true;
    return write_if_complete(pieces_[piece].other_end);
  }

  int32_t write_if_complete(int32_t first) {
    return pieces_[first].starts && pieces_[pieces_[first].other_end].ends ? write(first) : 0;
  }

  int32_t write(int32_t first) {
    const int32_t last = pieces_[first].other_end;
    line_.clear();
    for (int32_t piece = first; piece != last; piece = pieces_[piece].next)
      line_.push_back(pieces_[piece].entry);
    line_.push_back(pieces_[last].entry);
    pieces_[last].next = std::exchange(unused_, first);
    return writer_.write(line_);
  }

  static constexpr int32_t kNone = -1;

  OvWorkArea& work_;
  OvLineWriter& writer_;
  std::vector<Piece> pieces_;
  int32_t unused_ = kNone;
  std::vector<OvHalfSegment*> line_;
};

bool same_keys(const OvClassList& a, const OvClassList& b) {
  const OvClassEntry *at_a = a.first, *at_b = b.first;
  while (at_a && at_b && at_a->key == at_b->key) {
    at_a = at_a->next;
    at_b = at_b->next;
  }
  return !at_a && !at_b;
}

// Seen along one direction through their common vertex.
bool same_sides(const OvHalfSegment& a, const OvHalfSegment& b) {
  const OvClassRecord &of_a = *a.segment->classes, &of_b = *b.segment->classes;
  const bool turned = a.half == b.half;
  return same_keys(of_a.left, turned ? of_b.right : of_b.left) &&
         same_keys(of_a.right, turned ? of_b.left : of_b.right);
}

bool holds_features_of(const OvClassList* list, const OvClassList* other) {
  for (const OvClassEntry* entry = other ? other->first : nullptr; entry; entry = entry->next) {
    const OvClassEntry* found = list ? list->first : nullptr;
    while (found && ov_key_abs(found->key) != ov_key_abs(entry->key)) found = found->next;
    if (!found) return false;
  }
  return true;
}

// Whichever way the features run.
bool same_features(const OvClassList* a, const OvClassList* b) {
  return a == b || (holds_features_of(a, b) && holds_features_of(b, a));
}

}  // namespace

int32_t ov_output_assemble_lines(OvWorkArea& work, OvLineWriter& writer) {
  LineAssembly assembly(work, writer);
  const OvWalk walk =
      work.params->markers.merges_area_errors ? ov_yskip_next_paired : ov_yskip_next_filtered;
  return ov_output_each_vertex(work, walk, [&](const OvVertex& vertex, OvHalves halves) {
    return assembly.pass_vertex(vertex, halves);
  });
}

bool ov_output_lines_may_join(const OvWorkArea& work, const OvHalfSegment& a,
                              const OvHalfSegment& b) {
  const OvParamBlock& params = *work.params;
  const OvMarkers& markers = params.markers;
  const OvClassList *self_a = a.segment->classes->self, *self_b = b.segment->classes->self;
  if (params.code_is(OV_OP_INTEGRATE) ||
      (params.code_is(OV_OP_VALIDATE) && !markers.checks_elements))
    return true;
  if ((markers.checks_elements || markers.matches_line_errors) && !params.checks_lines_in_areas())
    return ov_classlist_equal(self_a, self_b);

  // What is written of a line's areas and sources is taken from its first segment.
  const bool with_areas = markers.lines_with_areas || markers.lines_with_areas_split;
  if (params.code_is(OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR, OV_OP_LINES_LINES)) {
    if (a.end_piece || b.end_piece) return false;
    if (with_areas && !same_sides(a, b)) return false;
    if (!markers.line_seams && !same_features(self_a, self_b)) return false;
  }
  if (params.code_is(OV_OP_LINES_LINES_NONPLANAR)) return true;
  if (params.code_is(OV_OP_LINES_LINES)) return !a.vertex->node;
  return (with_areas && !params.builds_arcs()) || !a.vertex->classes;
}
