/*
 * Unites areas that grow by one distance into a new cache, which the caller gets. Where there is
 * an inlet mouth to close, the united areas are closed and then united once more. The areas as
 * they came, less some holes, are then searched for slivers, whose edges join the result as marked
 * features.
 */
#include "buffer/input_dissolve.h"

#include <algorithm>

#include "buffer/inlets.h"
#include "buffer/slivers.h"

namespace {

constexpr double kOfGraph = -1;                         // as a tolerance
constexpr double kSliverWidth = 4, kSliverLength = 12;  // tolerances

}  // namespace

std::unique_ptr<knfeaturecache> KN_Buffer_Dissolve_Input(KN_BufferOperation& op,
                                                         knfeaturecache& input) {
  const bool closes_holes = op.profile.many_rings && !op.globe && !op.host_transforms;
  const auto fewer_holes = closes_holes ? KN_Buffer_Close_Holes(op, input) : nullptr;
  knfeaturecache& areas = fewer_holes ? *fewer_holes : input;
  auto dissolved = KN_Buffer_Unite(op, areas, kOfGraph, true);
  if (const double mouth = KN_Buffer_Inlet_Mouth(op)) {
    const auto closed = KN_Buffer_Close_Inlets(op, *dissolved, mouth);
    KN_Buffer_Discard(*dissolved);
    // Closing may leave rings that cross, so a second dissolve has to follow.
    dissolved = KN_Buffer_Unite(op, *closed, kOfGraph, true);
    KN_Buffer_Discard(*closed);
  }

  // A tip that is shorter than the tolerance of the buffer would not show in that.
  KN_BufferValues values = op.values;
  const double tolerance = op.graph.params.xy_tolerance;
  const double length = std::max(kSliverLength * tolerance,
                                 KN_Buffer_Adjust_Chord_Height(op.graph, op.context, values));
  const auto add_slivers = [&](const KN_Feature& area) {
    // Read from the undissolved areas, since the dissolve may leave nothing of a sliver. At a
    // tolerance of 0.001 the width is 0.004 and the length at least 0.012.
    std::vector<int32_t> edges = KN_Buffer_Slivers(area.shape, kSliverWidth * tolerance, length);
    if (edges.empty()) return;
    KN_Feature slivers;
    slivers.id = dissolved->largest_id + 1;
    slivers.second_id = kSliverMark;
    slivers.shape = op.target.has_z || op.target.has_m ? area.shape : edges.data();
    knfeaturecache_Add_Feature(*dissolved, slivers);
  };
  const bool is_narrow_itself = 2 * values.distance < kSliverWidth * tolerance;
  if (!is_narrow_itself) KN_Buffer_Each_Feature(areas, add_slivers);
  // The areas may be this very cache, so it goes only after the slivers are read.
  if (fewer_holes) KN_Buffer_Discard(*fewer_holes);
  return dissolved;
}
