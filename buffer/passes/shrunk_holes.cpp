/*
 * Small holes of an area are shrunk apart from it: each is outlined as a shape of its own, and the
 * outlines are piled up and dissolved in groups inside a frame. Whatever the dissolve leaves
 * uncovered there comes back as rings. These join the rings that were passed over, and together
 * they make the new shape, while the holes dealt with are marked in the caller's shape.
 */
#include "buffer/passes/shrunk_holes.h"

#include <algorithm>
#include <iterator>

#include "buffer/passes/outline_pile.h"
#include "buffer/rings.h"
#include "host/mbr.h"
#include "host/shape_measures.h"

namespace {

constexpr double kFrameMargin = 10;  // tolerances

using Outlines = std::vector<KN_LineOutline>;

KN_KeptShape keep(const std::vector<KN_Ring>& rings) {
  std::vector<int32_t> shape = KN_Rings_Make_Shape(rings);
  KN_Feature feature;
  feature.shape = shape.data();
  return KN_KeptShape(feature);
}

// The outlines run around their holes backwards, and once more for each stretch of the ring that is
// near. In a frame that makes up for the first, only what is left of the holes is not covered.
std::vector<KN_Ring> left_of_holes(const KN_BufferOperation& op, KN_Context& context,
                                   Outlines& outlines, double tolerance) {
  // Taken before the frame joins the outlines, because it later serves to tell the frame's polygon
  // from the others.
  KN_Mbr box = KN_EMPTY_MBR;
  for (KN_LineOutline& outline : outlines)
    box = KN_Mbr_Union(box, KN_Shape_Get_Envelope(outline.shape.feature().shape));
  const KN_Mbr frame = KN_Mbr_Widened(box, kFrameMargin * op.graph.params.xy_tolerance);
  // The ring runs clockwise and counts 1 everywhere inside. In the middle of a hole the backward
  // outline takes that to 0, which leaves the place uncovered; near one stretch it is 1 - 1 + 1 =
  // 1, which covers it.
  outlines.push_back({keep({{{frame.xmin, frame.ymin},
                             {frame.xmin, frame.ymax},
                             {frame.xmax, frame.ymax},
                             {frame.xmax, frame.ymin},
                             {frame.xmin, frame.ymin}}})});
  std::vector<KN_Ring> rings;
  for (KN_KeptShape& polygon :
       KN_Buffer_Dissolve_Outlines(op, context, outlines, KN_Group_Dissolve(tolerance))) {
    const int32_t* shape = polygon.feature().shape;
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
    // The polygon that contains the whole box has the frame as its part 0, so its parts are read
    // from 1. Of other polygons all parts are taken.
    const bool is_frame = KN_Mbr_Contains(KN_Shape_Box(shape, layout), box);
    for (int32_t part = is_frame; part < layout.parts; ++part)
      rings.push_back(KN_Ring_Of(shape, layout, part));
  }
  return rings;
}

}  // namespace

std::vector<int32_t> KN_Buffer_Shrink_Holes(KN_BufferOperation& op, KN_WorkImage& image,
                                            KN_AreaOutlining how, int32_t* area) {
  how.outer_side_only = true;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(area, KN_PartStarts::marked);
  std::vector<KN_Ring> rings;
  KN_OutlinePile pile;
  const auto empty_pile = [&] {
    std::vector<Outlines> groups = pile.take_groups();
    std::vector<std::vector<KN_Ring>> left(groups.size());
    KN_Buffer_Share_Work(op, groups.size(), [&](KN_Context& context, std::size_t group) {
      // Each group writes to its own slot, so tracks share no vector and the order of the rings
      // does not depend on which one finishes first.
      left[group] = left_of_holes(op, context, groups[group], how.values.tolerance);
    });
    for (std::vector<KN_Ring>& of_group : left)
      std::ranges::move(of_group, std::back_inserter(rings));
  };

  for (int32_t part = 0; part < layout.parts; ++part) {
    int32_t& start = area[layout.starts + part];
    // A ring that is already marked is left out of the result altogether.
    if (start < 0) continue;
    KN_Ring ring = KN_Ring_Of(area, layout, part);
    // Rings with too many vertices, and those whose area is not negative, pass through unmarked.
    if (std::ssize(ring) > kStretchVertices || KN_Shape_Ring_Area(area, layout, part) >= 0) {
      rings.push_back(std::move(ring));
      continue;
    }
    // The ring has been read by now, so marking its start cannot disturb that.
    start = -start;
    KN_KeptShape hole = keep({std::move(ring)});
    KN_Buffer_Load_Feature(image, op.source, hole.feature());
    for (const KN_Stretch& stretch : KN_StretchTable_Fill_Rings(*image))
      KN_Buffer_Draw_Area_Stretch(
          op, how, stretch, image, [&](KN_Feature& outline) { pile.add({KN_KeptShape(outline)}); },
          false);
    // Tested between holes only, so the outlines of one hole are never spread over two emptyings.
    if (pile.full()) empty_pile();
  }
  if (!pile.empty()) empty_pile();
  return KN_Rings_Make_Shape(rings);
}
