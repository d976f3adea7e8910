#include "ovproc/output/line_assembly.h"

#include <functional>
#include <utility>

#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/same_features.h"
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
  return half.is_first() != half.segment()->sequence_flag;
}

// Of the only two halves of lines at a vertex, whatever their directions are.
bool may_run_through(const OvWorkArea& work, const OvHalfSegment& a, const OvHalfSegment& b) {
  return a.vertex->serial <= 0 && ov_output_lines_may_join(work, a, b);
}

// A seam run joins the ends of a planar tile's lines unless their tags forbid it, and it sees
// neither the sides nor the sources. So the tile marks every place where a line would end in a run
// without tiles, judging by the segments beyond its border too.
void mark_line_ends(OvWorkArea& work) {
  const OvSelection selection = ov_classify_selection(work);
  const uint32_t frame = ov_layer_bit(work.params->layer_count);
  const bool of_areas = work.params->code_is(OV_OP_OVERLAY);
  const auto is_line = [&](const OvHalfSegment* half) {
    const OvClassList* self = half->segment()->classes->self;
    const OvClassEntry* source = self ? self->first : nullptr;
    while (source && !ov_key_is(work, source->key, OvKind::line)) source = source->next;
    return source &&
           (!of_areas || ov_classify_selects_line_within(selection, *half->segment(), frame));
  };
  ov_for_each_point(work, [&](OvHalvesAtPoint& halves) {
    std::erase_if(halves, std::not_fn(is_line));
    if (halves.size() != 2) return;
    // Among lines alone, the frame may have given its own direction to a segment on the border.
    const bool opposed = of_areas && leaves_vertex(*halves[0]) == leaves_vertex(*halves[1]);
    if (opposed || !may_run_through(work, *halves[0], *halves[1]))
      halves[0]->end_piece = halves[1]->end_piece = true;
  });
}

class LineAssembly {
 public:
  LineAssembly(OvWorkArea& work, OvLineWriter& writer) : work_(work), writer_(writer) {}

  void pass_vertex(OvHalves halves) {
    for (OvHalfSegment* half : halves)
      if (half->is_first()) half->segment()->arc->number = new_piece(half);
    if (halves.size() == 2 && leaves_vertex(*halves[0]) != leaves_vertex(*halves[1]) &&
        may_run_through(work_, *halves[0], *halves[1])) {
      const bool first_leaves = leaves_vertex(*halves[0]);
      return join(piece_of(halves[first_leaves]), piece_of(halves[!first_leaves]));
    }
    for (const OvHalfSegment* half : halves) end_line(*half);
  }

 private:
  static int32_t piece_of(const OvHalfSegment* half) { return half->segment()->arc->number; }

  int32_t new_piece(OvHalfSegment* half) {
    int32_t piece = unused_;
    if (piece == kNone) {
      piece = static_cast<int32_t>(pieces_.size());
      pieces_.emplace_back();
    } else {
      unused_ = pieces_[piece].next;
    }
    pieces_[piece] = {leaves_vertex(*half) ? half : half->partner(), kNone, piece, false, false};
    return piece;
  }

  void join(int32_t arriving, int32_t leaving) {
    const int32_t first = pieces_[arriving].other_end, last = pieces_[leaving].other_end;
    if (first == leaving) return write(leaving);  // a ring
    pieces_[arriving].next = leaving;
    pieces_[first].other_end = last;
    pieces_[last].other_end = first;
    write_if_complete(first);
  }

  void end_line(const OvHalfSegment& half) {
    const int32_t piece = piece_of(&half);
    if (leaves_vertex(half)) {
      pieces_[piece].starts = true;
      return write_if_complete(piece);
    }
    pieces_[piece].ends = true;
    write_if_complete(pieces_[piece].other_end);
  }

  void write_if_complete(int32_t first) {
    if (pieces_[first].starts && pieces_[pieces_[first].other_end].ends) write(first);
  }

  void write(int32_t first) {
    const int32_t last = pieces_[first].other_end;
    line_.clear();
    for (int32_t piece = first; piece != last; piece = pieces_[piece].next)
      line_.push_back(pieces_[piece].entry);
    line_.push_back(pieces_[last].entry);
    pieces_[last].next = std::exchange(unused_, first);
    writer_.write(line_);
  }

  static constexpr int32_t kNone = -1;

  OvWorkArea& work_;
  OvLineWriter& writer_;
  std::vector<Piece> pieces_;
  int32_t unused_ = kNone;
  std::vector<OvHalfSegment*> line_;
};

// Seen along one direction through their common vertex.
bool same_sides(const OvHalfSegment& a, const OvHalfSegment& b) {
  const OvClassRecord &of_a = *a.segment()->classes, &of_b = *b.segment()->classes;
  const bool turned = a.half == b.half;
  return ov_classlist_same_keys(of_a.left, turned ? of_b.right : of_b.left) &&
         ov_classlist_same_keys(of_a.right, turned ? of_b.left : of_b.right);
}

}  // namespace

void ov_output_assemble_lines(OvWorkArea& work, OvLineWriter& writer) {
  const OvParamBlock& params = *work.params;
  if (params.tiled_run && params.markers.names_all_sources &&
      params.code_is(OV_OP_OVERLAY, OV_OP_LINES_LINES))
    mark_line_ends(work);
  LineAssembly assembly(work, writer);
  const OvWalk walk =
      params.markers.merges_area_errors ? ov_yskip_next_paired : ov_yskip_next_filtered;
  ov_output_each_vertex(
      work, walk, [&](const OvVertex&, OvHalves halves) { return assembly.pass_vertex(halves); });
}

bool ov_output_lines_may_join(const OvWorkArea& work, const OvHalfSegment& a,
                              const OvHalfSegment& b) {
  const OvParamBlock& params = *work.params;
  const OvMarkers& markers = params.markers;
  if (params.code_is(OV_OP_INTEGRATE) ||
      (params.code_is(OV_OP_VALIDATE) && !markers.checks_elements))
    return true;
  if ((markers.checks_elements || markers.matches_line_errors) && !params.checks_lines_in_areas())
    return ov_classlist_equal(a.segment()->classes->self, b.segment()->classes->self);

  // What is written of a line's areas and sources is taken from its first segment.
  const bool names_several = markers.names_all_sources || markers.names_areas_beside;
  if (params.code_is(OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR, OV_OP_LINES_LINES)) {
    if (a.end_piece || b.end_piece) return false;
    if (names_several && !same_sides(a, b)) return false;
    if (!markers.line_seams && !ov_same_features(a, b)) return false;
  }
  // An arc names a source once for each direction. A line that turns back on a feature, or on
  // itself, leaves no end and no third segment there.
  const bool arcs_keep_sources = params.builds_arcs() && !params.unnumbered_line_ends;
  if (arcs_keep_sources && !ov_same_features(a, b, true)) return false;
  if (params.code_is(OV_OP_LINES_LINES_NONPLANAR)) return true;
  if (params.code_is(OV_OP_LINES_LINES)) return !a.vertex->node;
  return (names_several && !params.builds_arcs()) || !a.vertex->classes;
}
