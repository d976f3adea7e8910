/*
 * Writes the kept points of point layers to the coverage, the shapefile, the text tables and the
 * channels. Neighbouring points with the same source form a multipoint, and its number ties
 * together what the sinks are told about it. ov_output_write_layer_points sends each kept point
 * through a LayerPointWriter, which also refers to the areas or lines around it, and finish closes
 * the last multipoint. ov_output_write_layer_pairs numbers in the same way but writes just point
 * records and node references, for a choice of points that depends on their layer.
 */
#include <utility>

#include "ovproc/base/exchange.h"
#include "ovproc/output/layer_points.h"
#include "ovproc/output/point_writers.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/output/text_tables.h"

namespace {

// Numbers points as they come. Sources A, A, B get the numbers 1, 1, 2 and the parts 1, 2, 1. A
// source that returns after another starts a new multipoint, so the points of one source must be
// neighbours.
class Multipoints {
 public:
  // Answers whether the point starts a multipoint.
  bool add(OvClassKey source) {
    const bool starts = std::exchange(source_, source) != source;
    number_ += starts;
    part_ = starts ? 1 : part_ + 1;
    return starts;
  }
  int32_t number() const { return number_; }
  int32_t part() const { return part_; }  // the last point's number in its multipoint

 private:
  // No source may have the key 0: as the first point it would not count as a start, and its number
  // would stay 0.
  OvClassKey source_ = 0;
  int32_t number_ = 0, part_ = 0;
};

bool lies_in_something(const OvLayerPoint& point) {
  return point.around && !point.around->empty();
}

// Compares the two ends of the list instead of counting: with a single entry they are the same.
// The check for an empty list must come first, as around may be null.
bool lies_in_several(const OvLayerPoint& point) {
  return lies_in_something(point) && point.around->first != point.around->last;
}

class LayerPointWriter {
 public:
  LayerPointWriter(OvWorkArea& work, int32_t& shapes)
      : work_(work), params_(*work.params), plan_(ov_output_plan(work)), shapes_(shapes) {}

  void write(const OvLayerPoint& point) {
    const bool starts = multipoints_.add(point.source);
    // The former multipoint is closed before the new point's vertex is added, or the vertex would
    // end up in the wrong shape. At number 1 there is nothing to close.
    if (starts && multipoints_.number() > 1) end_multipoint();
    ++work_.numbers.points;
    if (plan_.coverage) write_label(point);
    if (has_shapefile()) ov_exchange.Shapefile_Point_Add_Vertex(work_, point.at);
    ov_table_npr(work_, multipoints_.number(), ov_key_layer(point.source),
                 ov_key_feature(point.source));
    if (plan_.channels) write_record(point);
    write_surroundings(point);
  }

  // A multipoint is otherwise closed by the start of the next, which the last one lacks. Without
  // points nothing is written.
  void finish() {
    if (multipoints_.number()) end_multipoint();
  }

 private:
  bool has_shapefile() const { return plan_.point_shapefile || plan_.multipoint_shapefile; }

  void end_multipoint() {
    if (!has_shapefile()) return;
    // The count belongs to the caller and goes on from the value it had.
    ++shapes_;
    ov_exchange.Shapefile_Write_Point(work_);
  }

  // Labels of polygons must lie in one.
  void write_label(const OvLayerPoint& point) {
    const bool labels_polygons =
        params_.code_is(OV_OP_LABEL_COVERAGE) ||
        (params_.markers.coverage_pass2 && params_.highest_layer_type == OvKind::area);
    // Just the label is left out for a point in several polygons; its node parentage below is
    // still written.
    if (!labels_polygons || !lies_in_several(point))
      ov_exchange.Coverage_Write_Label(work_, multipoints_.number(), point.at);
    if (!plan_.node_refs) return;
    ov_exchange.Coverage_Write_Node_Parentage(
        work_, multipoints_.number(), ov_key_layer(point.source), ov_key_feature(point.source));
  }

  // Relate runs only ask what the points lie in.
  void write_record(const OvLayerPoint& point) {
    if (!params_.code_is(OV_OP_RELATE)) ov_output_write_point_record(work_, point.at, point.values);
    if (!plan_.node_refs) return;
    ov_output_write_nrf(work_, multipoints_.number(), ov_key_layer(point.source),
                        ov_key_feature(point.source));
  }

  void write_surroundings(const OvLayerPoint& point) {
    // Where a point needs a single surrounding, one on the border of polygons 4 and 5 gets no
    // reference rather than two. Tiled runs are exempt and write both.
    const bool needs_one = (params_.markers.points_after_areas || params_.markers.coverage_pass2) &&
                           !params_.tiled_run;
    if (!lies_in_something(point) || (needs_one && lies_in_several(point))) return;
    for (const OvClassEntry* entry = point.around->first; entry; entry = entry->next) {
      const bool counts = ov_key_is(work_, entry->key, OvKind::area) ||
                          (params_.code_is(OV_OP_LABEL_COVERAGE, OV_OP_AREAS_FROM_LINES) &&
                           ov_key_is(work_, entry->key, OvKind::line));
      // Feature 0 is the outside of all polygons, not something to refer to.
      if (!counts || ov_key_feature(entry->key) == 0) continue;
      refer_to(point, entry->key);
    }
  }

  void refer_to(const OvLayerPoint& point, OvClassKey around) {
    const int32_t number = multipoints_.number(), part = multipoints_.part();
    const int32_t layer = ov_key_layer(around), feature = ov_key_feature(around);
    ov_table_par(work_, number, part, layer, feature);
    if (plan_.coverage) ov_exchange.Coverage_Write_Polygon_Parentage(work_, number, layer, feature);
    if (!plan_.channels) return;
    if (params_.markers.points_after_areas)
      return ov_output_write_xprf(work_, number, part, layer, feature);
    // Multipoints are numbered as they come, so an empty feature would shift all behind it.
    const bool by_feature = params_.request.RelatePointMode != 0 || params_.code_is(OV_OP_RELATE);
    // If feature 7 is the third multipoint, its references name 7 where features count and 3
    // otherwise.
    ov_output_write_prf_point(work_, by_feature ? ov_key_feature(point.source) : number, part,
                              layer, feature);
  }

  OvWorkArea& work_;
  const OvParamBlock& params_;
  const OvSinkPlan& plan_;
  int32_t& shapes_;
  Multipoints multipoints_;
};

}  // namespace

void ov_output_write_layer_points(OvWorkArea& work, int32_t& shapes) {
  LayerPointWriter writer(work, shapes);
  // Points that are not kept never reach the numbering, so they leave no gap in the parts: of
  // three points of a feature with the middle one dropped, the others are parts 1 and 2.
  for (const OvLayerPoint& point : ov_output_layer_points(work))
    if (point.kept) writer.write(point);
  writer.finish();
}

void ov_output_write_layer_pairs(OvWorkArea& work) {
  const OvSinkPlan& plan = ov_output_plan(work);
  Multipoints multipoints;
  for (const OvLayerPoint& point : ov_output_layer_points(work)) {
    const int32_t layer = ov_key_layer(point.source);
    // Takes points of layer 2 that have something around them and points of layer 1 that have
    // nothing. The rest is passed over before it can use up a number.
    if (!point.kept || layer != (lies_in_something(point) ? 2 : 1)) continue;
    multipoints.add(point.source);
    ++work.numbers.points;
    if (!plan.channels) continue;
    ov_output_write_point_record(work, point.at, point.values);
    if (!plan.node_refs) continue;
    ov_output_write_nrf(work, multipoints.number(), layer, ov_key_feature(point.source));
  }
}
