#include "buffer/passes/side_split.h"

#include <algorithm>
#include <cmath>

#include "buffer/outline/geodesic.h"
#include "buffer/outline/line_end.h"
#include "host/box_tree.h"
#include "host/mbr.h"
#include "host/shape_measures.h"
#include "operations/split.h"

namespace {

constexpr double kMostShift = 4;  // of a vertex by the dissolves, in tolerances

// Of a way out, in degrees towards the other side.
constexpr double kTurns[] = {0, 90, 75, 60, 45, 30, 15, -15, -30, -45, -60, -75, -90};

constexpr double kMostLongitudes = 5;  // of a way out that may be drawn straight

// The stretch of an outline between its tags. The buffer lies on its right.
class Cut {
 public:
  Cut(const KN_BufferOperation& op, KN_LineOutline& outline)
      : op_(op),
        tags_(outline.tags),
        shape_(outline.shape.feature().shape),
        distance_(outline.drawn.distance) {
    const bool left = op.options.side == KN_OPTION_SIDE_LEFT;
    const OvBufferCaps& caps = outline.drawn.caps;
    const int32_t first = (left ? caps.end : caps.start) ? behind_cap(0) : tags_[0];
    const int32_t last = (left ? caps.start : caps.end) ? behind_cap(1) : tags_[1];
    for (int32_t number = first; number <= last; ++number) line.push_back(vertex(number));
    const bool is_far = op.globe && distance_ > kFarDistance * op.globe->axis;
    if (line.size() < 2 || is_far) throw KN_STATUS_SIDE_PIECES;
    if (line.front() == line.back()) {  // closed, and in need of no way out
      tags_[0] = first;
      tags_[1] = last;
      return;
    }
    lead_out(0, first);
    std::ranges::reverse(line);
    lead_out(1, last);
  }

  std::vector<OvCoord> line;  // without the ways out, in either direction

 private:
  static int32_t inwards(int32_t end) { return end == 0 ? 1 : -1; }

  OvCoord vertex(int32_t number) const {
    const auto [x, y] = KN_Shape_Vertex(shape_, layout_, number - 1);
    return {x, y};
  }

  // The number of the line's end. On a globe the cap's edge has several segments.
  int32_t behind_cap(int32_t end) const {
    int32_t number = tags_[end] + inwards(end);
    if (!op_.globe) return number;
    const auto miss = [&](int32_t at) {
      return std::abs(ov_geodesic_distance(*op_.globe, vertex(tags_[end]), vertex(at)) - distance_);
    };
    while (number != tags_[1 - end] && miss(number + inwards(end)) < miss(number))
      number += inwards(end);
    return number;
  }

  // The vertex beside the end becomes the tip, unless the cap's edge is the way out. The line
  // starts with that end.
  void lead_out(int32_t end, int32_t number) {
    const OvLineEnd around(op_.globe, line, distance_);
    for (const double away : kTurns) {
      const double turn = -inwards(end) * away;
      const bool has_cap = number != tags_[end];
      if (away < 0 && has_cap) break;  // which would lose some of it
      if (!around.is_free(turn)) continue;
      if (turn == 0 && has_cap) return;
      const OvCoord tip = around.place(turn, distance_);
      if (op_.globe && std::abs(tip.x - line.front().x) > kMostLongitudes) continue;
      tags_[end] = number - inwards(end);
      store<OvCoord>(shape_ + layout_.xy + int64_t{4} * (tags_[end] - 1), tip);
      store<KN_Mbr>(shape_ + layout_.box,
                    KN_Mbr_Union(KN_Shape_Box(shape_), {tip.x, tip.y, tip.x, tip.y}));
      return;
    }
    throw KN_STATUS_SIDE_PIECES;
  }

  const KN_BufferOperation& op_;
  int32_t (&tags_)[2];
  int32_t* const shape_;
  const KN_ShapeLayout layout_ = KN_Shape_Read_Layout(shape_);
  const double distance_;
};

// Whether a polygon has a vertex near each of a line's.
bool runs_along(const int32_t* polygon, std::span<const OvCoord> line, double reach) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(polygon);
  std::vector<KN_Mbr> corners;
  for (int32_t i = 0; i < layout.points; ++i) {
    const auto [x, y] = KN_Shape_Vertex(polygon, layout, i);
    corners.push_back({x, y, x, y});
  }
  const KN_BoxTree tree(corners);
  std::vector<int32_t> found;
  return std::ranges::all_of(line, [&](const OvCoord& at) {
    tree.find(KN_Mbr_Widened({at.x, at.y, at.x, at.y}, reach), found);
    return !found.empty();
  });
}

}  // namespace

KN_KeptShapes KN_Buffer_OneSided_Split_Run(const KN_BufferOperation& op, KN_Context& context,
                                           KN_LineOutline outline, KN_KeptShapes& polygons,
                                           double tolerance) {
  const Cut cut(op, outline);
  KN_WorkImage line(context, op.graph);
  KN_Buffer_Stage_Outline(op, line, outline);
  line.finish();  // a run finds both its layers in the current slot
  const auto areas = KN_New_Image(context);
  KN_ClassImage_Open_Tables(*areas, op.graph, KN_FTYPE_AREA);
  for (KN_KeptShape& polygon : polygons)
    KN_ClassImage_Add_Feature(*areas, op.staged, polygon.feature(),
                              {.attributes = KN_KeptAttributes::none});

  KN_KeptShapes pieces;
  const KN_OneSidedSplit split{.lines = *line,
                               .polygons = *areas,
                               .side = KN_OPTION_SIDE_RIGHT,
                               .lines_are_areas = true,
                               .ends = op.options.end};
  KN_Polygons_Split_OneSided_Run(split, [&](KN_ResultWriter& writer) {
    const KN_WritingMethods methods(writer, kLeastValues);
    KN_Write_Buffer_Areas(writer, op.target, {.one_feature = false, .host_numbers = false},
                          [&](KN_Feature& piece) { pieces.emplace_back(piece); });
  });

  // Land that touches the line from both sides is dropped, and what is left may be a mere pocket.
  const double reach = kMostShift * std::max(tolerance, op.graph.params.xy_tolerance);
  if (pieces.size() != 1 || !runs_along(pieces[0].feature().shape, cut.line, reach))
    throw KN_STATUS_SIDE_PIECES;
  return pieces;
}
