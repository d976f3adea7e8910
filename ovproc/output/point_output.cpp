/*
 * Writes the points of a run by one of three ways and logs how many there were. Points made in
 * polygons come first in the choice, then points taken from vertices of the store, and last the
 * loaded points of the layers. The number of points is kept in the work area, while the count of
 * shapes is handed down by reference from ov_output_write_points.
 */
#include "ovproc/output/layer_points.h"
#include "ovproc/output/point_writers.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/output/writers.h"
#include "runtime/log.h"

namespace {

void write_points(OvWorkArea& work, int32_t& shapes) {
  const OvParamBlock& params = *work.params;
  if (params.has_labels()) {
    ov_output_make_points_in_polygons(work);
    return ov_output_write_layer_points(work, shapes);
  }
  if (const OvVertexPoints* taken = ov_output_vertex_points(params))
    return ov_output_write_vertex_points(work, *taken, shapes);

  ov_output_load_points(work);
  // Thins out what was just loaded, so it has to stand between loading and writing.
  ov_output_keep_points_by_sides(work);
  if (params.markers.merges_point_errors)
    ov_output_write_layer_pairs(work);
  else
    ov_output_write_layer_points(work, shapes);
}

void log_counts(const OvWorkArea& work, int32_t shapes) {
  if (!ov_logging(work)) return;
  const OvSinkPlan& plan = ov_output_plan(work);
  const int32_t points = work.numbers.points;
  if (plan.coverage) KN_Log_Print(work.log, "  Points: %d\n", points);
  if (plan.point_shapefile || plan.multipoint_shapefile)
    KN_Log_Print(work.log, "  Points: %d, Shapes: %d\n", points, shapes);
}

}  // namespace

void ov_output_write_points(OvWorkArea& work) {
  ov_output_log_banner(work);
  work.numbers.points = 0;
  int32_t shapes = 0;
  OvAttempts writing;  // the log has the counts of a failed run, too
  // The counts are logged between take and conclude, so a failure in writing does not pass them
  // by.
  writing.take([&] { write_points(work, shapes); });
  log_counts(work, shapes);
  writing.conclude();
  ov_output_layer_points(work) = {};
}
