/*
 * Outlines gather in a pile with a running count of their segments, which decides when the pile is
 * full and whether it is small enough for one run. Emptying it by groups sorts the outlines by
 * place and cuts the sequence into runs of limited size. Each group is dissolved separately, and
 * the polygons of all groups are then merged with their neighbours.
 */
#include "buffer/passes/outline_pile.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "host/shape_measures.h"
#include "tiling/heaps.h"
#include "tiling/merge.h"

namespace {

// Of a group. With 600, like the areas of a merge, streets take 6 % longer. In a heap groups of 125
// to 600 are about as good, and those of 1,000 take up to half as long again.
constexpr int64_t kGroupSegments = 2'000, kHeapSegments = 500;
constexpr int64_t kMostPiledSegments = 1'000'000;  // 16 MB of coordinates
constexpr std::size_t kManyAreas = 100;            // of a heap

int64_t segments_of(KN_LineOutline& outline) {
  return KN_Shape_Segments(KN_Shape_Read_Layout(outline.shape.feature().shape));
}

}  // namespace

void KN_OutlinePile::add(KN_LineOutline outline) {
  // Counted before the move, which may leave nothing in `outline` to measure.
  segments_ += segments_of(outline);
  outlines_.push_back(std::move(outline));
}

bool KN_OutlinePile::full() const {
  return segments_ > kMostPiledSegments;
}

bool KN_OutlinePile::is_small() const {
  // A single outline counts as small whatever its size, since grouping could not divide it.
  return segments_ <= kHeapSegments || outlines_.size() == 1;
}

std::vector<KN_LineOutline> KN_OutlinePile::take() {
  // The count is reset together with the outlines, so the pile can be filled again at once.
  segments_ = 0;
  return std::exchange(outlines_, {});
}

std::vector<std::vector<KN_LineOutline>> KN_OutlinePile::take_groups() {
  std::vector<KN_LineOutline> outlines = take();
  std::vector<KN_Mbr> boxes;
  for (KN_LineOutline& outline : outlines)
    boxes.push_back(KN_Shape_Get_Envelope(outline.shape.feature().shape));
  std::vector<std::vector<KN_LineOutline>> groups;
  KN_Spread spread;
  int64_t segments = 0;
  for (const std::size_t number : KN_Sort_By_Place(boxes)) {
    // The limit is tested before an outline joins, so a group may exceed it. Outside a heap,
    // outlines of 900 segments go three to a group: 1,800 is still below 2,000, and the third
    // makes 2,700. Once the spread turns out to be a heap, a group that already has 600 is closed
    // at the next outline.
    if (groups.empty() || segments >= (spread.is_heap() ? kHeapSegments : kGroupSegments)) {
      groups.emplace_back();
      spread = {};
      segments = 0;
    }
    spread.add(boxes[number]);
    segments += segments_of(outlines[number]);
    groups.back().push_back(std::move(outlines[number]));
  }
  return groups;
}

KN_KeptShapes KN_Buffer_Merge_Pile(const KN_BufferOperation& op, KN_Context& context,
                                   KN_OutlinePile& pile, double tolerance) {
  KN_KeptShapes polygons;
  for (std::vector<KN_LineOutline>& group : pile.take_groups())
    std::ranges::move(KN_Buffer_Dissolve_Outlines(op, context, group, KN_Group_Dissolve(tolerance)),
                      std::back_inserter(polygons));
  return KN_Merge_Neighbours({context, op.graph, op.staged, op.target}, std::move(polygons));
}

void KN_Buffer_Stage_Pile(const KN_BufferOperation& op, KN_OutlinePile& pile, double tolerance,
                          KN_WorkImage& image) {
  if (pile.is_small()) {
    for (KN_LineOutline& outline : pile.take()) image.add(op.staged, outline.shape.feature());
  } else {
    // This merge runs in the operation's own context.
    for (KN_KeptShape& polygon : KN_Buffer_Merge_Pile(op, op.context, pile, tolerance))
      image.add(op.staged, polygon.feature());
  }
}

bool KN_Buffer_Is_Heap(KN_KeptShapes& areas) {
  // Below this number the boxes are not even computed.
  if (areas.size() < kManyAreas) return false;
  std::vector<KN_Mbr> boxes;
  for (KN_KeptShape& area : areas) boxes.push_back(KN_Shape_Get_Envelope(area.feature().shape));
  return KN_Areas_Lie_In_Heaps(boxes);
}

KN_KeptShapes KN_Buffer_Merge_Heap(const KN_BufferOperation& op, KN_Context& context,
                                   KN_KeptShapes areas) {
  if (!KN_Buffer_Is_Heap(areas)) return areas;
  return KN_Merge_Neighbours({context, op.graph, op.staged, op.target}, std::move(areas));
}
