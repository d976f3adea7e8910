// The buffer of points. The circles of each feature are drawn and dissolved by themselves, so that
// the last dissolve of a planar buffer meets one area for each.

#include <algorithm>
#include <cmath>
#include <optional>

#include "buffer/clear_outline.h"
#include "buffer/log.h"
#include "buffer/passes/outline_pile.h"
#include "glenvor/buffers.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "tiling/tracks.h"

namespace {

constexpr KN_BufferKind kPoints{"KN_Buffer_Points", KN_FTYPE_POINT, true};
constexpr KN_BufferZone kWholeDistance{.start = 0, .ratio = 1};

// A run refuses an extent of five tolerances, which a small circle alone would give it.
double room_around(const KN_BufferOperation& op, double distance) {
  // With a tolerance of 0.001, a circle of radius 0.002 is only four tolerances wide. The room
  // becomes 0.003 on each side, which makes six; a distance of 5 stays 5.
  constexpr double kLeastRoom = 3;  // tolerances
  return std::max(std::abs(distance), kLeastRoom * KN_Buffer_Tolerance(op.graph));
}

bool load(KN_BufferOperation& op) {
  return KN_Buffer_Load(op, [&](const KN_Feature& points) {
    // The reach ends as the largest distance without its sign: -4 and 7 give 7. Distances that are
    // not finite are passed over here, to keep the reach usable, and meet their check in
    // KN_Buffer_Set_Up_Feature.
    const double distance = KN_Buffer_Own_Values(points, op.values).value_or(op.values).distance;
    if (std::isfinite(distance)) op.reach = std::max(op.reach, std::abs(distance));
  });
}

// Nothing is dissolved here, so circles that overlap reach the sink as they were drawn. The image
// must be finished.
void draw_circles(KN_BufferOperation& op, KN_ClassImage& points, const KN_BufferValues& values,
                  const KN_BufferWriting& writing, const KN_BufferSink& sink) {
  const auto request = KN_New_Request(op.context);
  KN_Request_Setup(*request, KN_Setup::Buffer_Points_Raw, {.images = {&points}});
  KN_Check(Ovproc_Buffer_Points(request->control, values));
  KN_Write_Buffer_Outlines(*KN_New_Writer(*request, points), op.target, writing,
                           KN_Write_Context_Methods(op.context), sink);
}

// A feature takes one of four ways. KN_Buffer_Keep_Clear may settle it at once if the output is
// not planar; for line output the outlines are added directly; planar circles that the host need
// not transform are kept raw; all others are piled, dissolved and only then transformed and kept.
void buffer_feature(KN_BufferOperation& op, KN_WorkImage& image, KN_WorkImage& circles,
                    const KN_Feature& points, KN_BufferPass& pass) {
  const KN_BufferValues values =
      KN_Buffer_Set_Up_Feature(op.graph, op.context, pass, points, op.values);
  if (!op.options.planar() && KN_Buffer_Keep_Clear(op, points, values, nullptr)) return;
  KN_Mbr box = KN_EMPTY_MBR;
  KN_Mbr_Expand_By_Shape(box, points);
  // Set before the two images are renewed, since they open anew from the graph and should work
  // within the feature's surroundings. It is optional so that it can end before the function does.
  std::optional<KN_LentExtent> extent(
      std::in_place, op.graph,
      KN_Buffer_Extent_Around(op.context, box, room_around(op, values.distance)));
  circles.renew();
  KN_Buffer_Load_Feature(image, op.source, points);
  if (op.to_lines)
    return draw_circles(op, *image, values, {.rows = points.rows}, [&](KN_Feature& line) {
      KN_Check(KN_Class_Transform_Feature(&op.output, false, &line));
      KN_Buffer_Add(op, line);
    });

  // These circles need no dissolve of their own, because buffer_points unites all planar buffers
  // at the end.
  if (op.options.planar() && !op.host_transforms) {
    const int32_t before = op.buffers->features;
    draw_circles(op, *image, values, {.one_feature = false, .host_numbers = false},
                 [&](KN_Feature& circle) { KN_Buffer_Keep(op, circle, nullptr); });
    // The writer was told not to make one feature, so it does not report an empty result itself.
    // An unchanged count shows that no circle was kept.
    if (op.buffers->features == before && op.options.multi_part()) throw KN_STATUS_EMPTY_CIRCLE;
    return;
  }

  KN_OutlinePile pile;
  draw_circles(op, *image, values, {.one_feature = false, .host_numbers = false},
               [&](KN_Feature& circle) { pile.add({KN_KeptShape(circle)}); });
  if (pile.empty() && op.options.multi_part()) throw KN_STATUS_EMPTY_CIRCLE;
  KN_Buffer_Stage_Pile(op, pile, values.tolerance, circles);
  const KN_BufferRun run =
      KN_Buffer_Dissolve_Image(circles, KN_Setup::Buffer_Dissolve, values.tolerance);
  // The run is over and its results lie in the slot, so the extent can go before the buffers are
  // transformed and written.
  extent.reset();
  // A planar buffer takes no row, since the last dissolve may merge it with those of other
  // features.
  const KN_BufferWriting writing{.one_feature = op.options.multi_part(),
                                 .rows = op.options.planar() ? nullptr : points.rows};
  KN_Buffer_Write(op, *run, writing, [&](KN_Feature& buffer) {
    KN_Check(KN_Class_Transform_Feature(&op.output, false, &buffer));
    KN_Buffer_Keep(op, buffer, nullptr);
  });
}

void buffer_each(KN_BufferOperation& op, KN_BufferPass& pass) {
  // Both images serve all features in turn; buffer_feature renews them each time.
  KN_WorkImage circles(op.context, op.graph);
  KN_WorkImage image(op.context, op.graph, KN_FTYPE_POINT);
  KN_Buffer_Each_Feature(op.loaded, [&](KN_Feature& points) {
    KN_ClassImage_Poll(*op.loaded.image);
    KN_Check(KN_Class_Transform_Feature(&op.input, true, &points));
    try {
      buffer_feature(op, image, circles, points, pass);
    } catch (...) {
      // Reported while the feature is at hand, then thrown on, so the first failure ends the loop.
      KN_BufferLog_Report_Failure(op.context, points, KN_Exception_Status());
      throw;
    }
    KN_Progress_Steps_Completed(op.context, 1);
  });
}

void buffer_points(KN_BufferOperation& op) {
  // Declared out here so that the tracks and their logs last until the final dissolve is done.
  std::optional<KN_BufferTrackChoice> tracks;  // for the last dissolve
  if (op.options.planar()) tracks.emplace(op, KN_Tracks_For_Cores);
  if (!load(op)) return;
  // What is passed is the room beyond the reach, never below 0. With a tolerance of 0.001, a reach
  // of 5 gives 0 and one of 0.002 gives 0.001.
  KN_Buffer_Fit_Graph(op, room_around(op, op.reach) - op.reach);
  KN_Progress_Add_Sequences(op.context, &op.graph, 1);
  KN_Progress_Start_Sequence(op.context);
  KN_Progress_Set_Steps(op.context, &op.graph, op.loaded.features);
  KN_BufferPass pass{kWholeDistance};
  buffer_each(op, pass);
  if (op.to_lines) return;
  // KN_Buffer_Dissolve_Few answers true once it has put the union into op.buffers, which then only
  // has to be added, like buffers that are not planar. The empty status keeps it from throwing
  // when nothing is left.
  if (op.options.planar() && !KN_Buffer_Dissolve_Few(op, pass, {}))
    KN_Buffer_Dissolve_All(op, pass.least_tolerance);
  else
    KN_Buffer_Add_All(op);
}

}  // namespace

KN_Status KN_Buffer_Points(const KN_Mbr* area, KN_Class* input, KN_Class* output, double distance,
                           double chord_height, KN_OPTION planarity, KN_OPTION parts,
                           KN_OPTION integrate) {
  const KN_BufferCall call{
      area, input, output, {distance, chord_height}, {planarity, parts, integrate}};
  return KN_Buffer_Run(kPoints, call, buffer_points);
}

KN_Status KN_Buffer_Points_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                    double distance, double chord_height, double semi_major_axis,
                                    double flattening, double central_meridian, KN_OPTION planarity,
                                    KN_OPTION parts, KN_OPTION integrate) {
  const KN_BufferEllipsoid ellipsoid{semi_major_axis, flattening, central_meridian};
  const KN_BufferCall call{
      area, input, output, {distance, chord_height}, {planarity, parts, integrate}, ellipsoid};
  // The work is the same function as in the plane; only the ellipsoid in the call makes the
  // difference.
  return KN_Buffer_Run(kPoints, call, buffer_points);
}
