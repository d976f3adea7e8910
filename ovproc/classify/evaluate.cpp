/*
 * Runs the loaded selection program over layer masks and writes the outcome into segments, or
 * answers it for points. One small stack machine does the evaluation, with the left and right side
 * carried together in each value, so a single pass settles both. A segment that a dissolve
 * statement stops gets no selected side, and an area segment is linked to its left neighbour
 * besides. Lines first add their own layers to both side masks, while points use the left side
 * alone.
 */
#include "ovproc/classify/evaluate.h"

#include <algorithm>
#include <utility>

#include "ovproc/classify/classify.h"
#include "ovproc/classify/selection.h"

namespace {

// A value holds a bit for each side of a segment.
constexpr uint8_t kNone = 0, kLeft = 1, kRight = 2, kBoth = 3;

// Runs the program and answers its last value. `at_dissolve` is told of every IDL and XDL statement
// with the value that it meets, and ends the run by answering true. An empty program selects
// nothing.
template <class AtDissolve>
uint8_t run(const OvStatement* program, uint32_t left, uint32_t right, AtDissolve at_dissolve) {
  // The extra slot at the bottom holds kNone, the answer of an empty program. A program must never
  // have more than kSelectionValues pushed values at once.
  uint8_t values[1 + kSelectionValues];
  uint8_t* top = values;
  *top = kNone;
  for (const OvStatement* at = program;; ++at) {
    switch (at->operation) {
      case OV_SEL: {
        const uint32_t layer = ov_layer_bit(at->layer);
        *++top =
            static_cast<uint8_t>((left & layer ? kLeft : kNone) | (right & layer ? kRight : kNone));
        break;
      }
      case OV_AND:
        // With layer 1 on both sides and layer 2 on the right only, the two pushed values are 3
        // and 2, and AND leaves 3 & 2 = 2, the right side.
        --top;
        *top &= top[1];
        break;
      case OV_OR:
        --top;
        *top |= top[1];
        break;
      case OV_NOT:
        *top ^= kBoth;
        break;
      case OV_IDL:
      case OV_XDL:
        // The value is not popped, so a segment that does not dissolve carries it on to the next
        // statement.
        if (at_dissolve(*at, *top)) return kNone;
        break;
      default:
        return *top;
    }
  }
}

struct Layers {
  uint32_t left, right;    // on the segment's sides
  uint32_t inner, border;  // its own, as IDL and XDL see them
};

struct Verdict {
  uint8_t sides;
  bool dissolved;
};

// IDL looks at segments between selected sides, XDL at those between a selected side and another.
Verdict judge(const OvSelection& selection, const Layers& layers) {
  // With mask 0b0111, own layers 0b0110 pass and 0b1010 do not, for 0b1000 is left over. An empty
  // mask never passes.
  const auto all_in = [](uint32_t own, uint32_t mask) { return mask && !(own & ~mask); };
  bool dissolved = false;
  const uint8_t sides =
      run(selection.program, layers.left, layers.right, [&](const OvStatement& at, uint8_t value) {
        if (value == kBoth) dissolved = all_in(layers.inner, at.idl_mask);
        if (value == kLeft || value == kRight) dissolved = all_in(layers.border, at.xdl_mask);
        return dissolved;
      });
  return {sides, dissolved};
}

void select(const OvSelection& selection, OvSegmentRecord& segment, uint8_t sides) {
  // Widening leaves kNone alone, so a dissolved segment stays unselected here too.
  if (selection.both_sides && sides != kNone) sides = kBoth;
  segment.selected_left = sides & kLeft;
  segment.selected_right = sides & kRight;
}

void select_by_features(const OvSelection& selection, OvSegmentRecord& segment, uint8_t sides) {
  if (selection.both_sides && sides == kLeft) segment.kind = kLeftOnlySegment;
  select(selection, segment, sides);
}

Verdict judge_area(const OvSelection& selection, OvSegmentRecord& left, OvSegmentRecord& segment,
                   uint32_t layers) {
  const OvClassRecord& classes = *segment.classes;
  const Verdict verdict = judge(selection, {classes.left_mask, classes.right_mask, layers, layers});
  if (verdict.dissolved) ov_classify_hang_piece(left, segment);
  return verdict;
}

uint32_t own_layers(const OvSelection& selection, const OvClassRecord& classes) {
  const OvClassList* self = classes.self;
  if (!selection.folds_layers) return ov_classify_layers(self);
  uint32_t mask = 0;
  for (const OvClassEntry* entry = self ? self->first : nullptr; entry; entry = entry->next)
    mask |= ov_layer_bit(ov_key_folded_layer(entry->key));
  return mask;
}

// A line lies within its own layers on either side, so selecting its layer gives both sides even
// where no area covers it. IDL is judged by the layers handed in, XDL by the line's own.
Verdict judge_line(const OvSelection& selection, const OvSegmentRecord& segment, uint32_t layers,
                   uint32_t within = 0) {
  const OvClassRecord& classes = *segment.classes;
  const uint32_t own = own_layers(selection, classes);
  return judge(selection,
               {classes.left_mask | own | within, classes.right_mask | own | within, layers, own});
}

bool eval_point(const OvWorkArea& work, uint32_t layers) {
  ov_classify_check_for_points(work.program);
  return ov_classify_eval_layers(work.program, layers);
}

}  // namespace

OvSelection ov_classify_selection(const OvWorkArea& work) {
  return {.program = work.program,
          .dissolves = std::ranges::any_of(work.program, [](const OvStatement& statement) {
            return statement.idl_mask || statement.xdl_mask;
          })};
}

uint32_t ov_classify_layers(const OvClassList* list) {
  uint32_t mask = 0;
  for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next) {
    mask |= ov_layer_bit(ov_key_layer(entry->key));
  }
  return mask;
}

uint32_t ov_classify_segment_mask(const OvSelection& selection, const OvClassRecord& classes) {
  // Zero is enough here: all dissolve masks of the program are then empty, and judge answers no
  // whatever the layers are.
  if (!selection.dissolves) return 0;
  return ov_classify_layers(&classes.left) | ov_classify_layers(&classes.right) |
         ov_classify_layers(classes.self);
}

void ov_classify_hang_piece(OvSegmentRecord& left, OvSegmentRecord& segment) {
  // The field is head and link in one. If A hangs on L and S is hung there next, the chain is L,
  // S, A; T hung on S then gives L, S, T, A. The old link of the hung segment is overwritten, so S
  // must be hung before T.
  segment.pieces = std::exchange(left.pieces, &segment);
}

void ov_classify_eval_area(const OvSelection& selection, OvSegmentRecord& left,
                           OvSegmentRecord& segment, uint32_t layers) {
  select(selection, segment, judge_area(selection, left, segment, layers).sides);
}

void ov_classify_eval_area_features(const OvSelection& selection, OvSegmentRecord& left,
                                    OvSegmentRecord& segment, uint32_t layers) {
  select_by_features(selection, segment, judge_area(selection, left, segment, layers).sides);
}

void ov_classify_eval_line_features(const OvSelection& selection, OvSegmentRecord& segment,
                                    uint32_t layers) {
  select_by_features(selection, segment, judge_line(selection, segment, layers).sides);
}

void ov_classify_eval_line_tiled(const OvSelection& selection, OvSegmentRecord& segment,
                                 uint32_t layers) {
  segment.tile_mark = judge_line(selection, segment, layers).sides != kNone;
}

bool ov_classify_selects_line_within(const OvSelection& selection, const OvSegmentRecord& segment,
                                     uint32_t within) {
  const uint32_t layers = ov_classify_segment_mask(selection, *segment.classes);
  return judge_line(selection, segment, layers, within).sides != kNone;
}

bool ov_classify_dissolves(const OvSelection& selection, uint32_t left, uint32_t right,
                           uint32_t layers) {
  return judge(selection, {left, right, layers, layers}).dissolved;
}

void ov_classify_strip_lists(KN_PoolSet& pools, const OvSelection& selection,
                             OvClassRecord& classes) {
  uint32_t stripped = 0;
  // Answering false keeps the run going, so the IDL masks of all statements that meet a value of
  // both sides are gathered. The side masks of the record stay as they were.
  run(selection.program, classes.left_mask, classes.right_mask,
      [&](const OvStatement& at, uint8_t value) {
        if (value == kBoth) stripped |= at.idl_mask;
        return false;
      });
  if (!stripped) return;
  ov_classlist_remove_layers(pools, classes.left, stripped);
  ov_classlist_remove_layers(pools, classes.right, stripped);
}

// Stops at the first operation numbered OV_IDL or above, so an operation that points may use must
// be numbered below it.
void ov_classify_check_for_points(const OvStatement* program) {
  while (program->operation != OV_END && program->operation < OV_IDL) ++program;
  if (program->operation != OV_END) throw OV_DISSOLVE_POINT;
}

bool ov_classify_eval_layers(const OvStatement* program, uint32_t layers) {
  // Only the left bit counts, as the right side is empty. For a program that negates layer 1, a
  // point in layer 1 gives 1 ^ 3 = 2, and 2 & 1 = 0: not selected.
  return run(program, layers, 0, [](const OvStatement&, uint8_t) { return false; }) & kLeft;
}

bool ov_classify_eval_point(const OvWorkArea& work, const OvClassList* list) {
  const bool owned = list && !list->empty();
  return eval_point(work, ov_layer_bit(1) | (owned ? ov_layer_bit(2) : 0));
}

bool ov_classify_eval_point_list(const OvWorkArea& work, const OvClassList* list) {
  return eval_point(work, ov_layer_bit(1) | ov_classify_layers(list));
}
