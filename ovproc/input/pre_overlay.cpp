#include "ovproc/input/pre_overlay.h"

#include <algorithm>
#include <memory>

#include "ovproc/base/coords.h"
#include "ovproc/base/tolerances.h"
#include "ovproc/input/input.h"
#include "ovproc/input/readers.h"
#include "runtime/log.h"

namespace {

// In grid units: farther than crack and cluster passes without a tolerance move a vertex.
constexpr int64_t kDrift = 4;

// A window that covers more of the run's extent than this saves nothing.
constexpr double kWorthwhileShare = 0.8;

// An overlay of areas by the run's selection, without tolerance, outputs and markers.
void set_up_parameters(OvParamBlock& params) {
  params.log_run = false;
  params.filtering = true;
  params.outputs = {};
  params.outputs.cx = true;  // opens no file in this pass; its rows make the window
  params.markers = {};
  params.code = OV_OP_SELECT;
  params.asked = OvAsked::everything;
  params.point_result = params.line_result = false;
  params.area_result = true;
  params.result_kinds = 1;
  params.current = OvKind::area;
  params.xy_requested = params.xy_used = 0;
  params.point_preference = OV_PREFER_NONE;
  params.merge_repel_switch = params.tiled_run = params.pre_overlay = false;
  params.pre_overlay_pass = true;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    OvLayer& layer = params.layers[k];
    layer.weight = 1;
    layer.rank = 1;
    layer.no_outside = false;
    layer.type = OvKind::area;
    params.feature_one_layers |= ov_layer_bit(k + 1);
  }
}

// Adds a layer's box, grown by the margin as far as the grid reaches, as its feature 1.
void read_layer_box(OvWorkArea& work, int32_t layer, int64_t margin) {
  const OvCoordFrame& frame = work.frame;
  const OvBox& box = work.params->layers[layer].extent;
  if (box == OV_EMPTY_BOX) return;
  ov_coord_check_range(frame, {box.xmin, box.ymin});
  ov_coord_check_range(frame, {box.xmax, box.ymax});
  const OvBox grown = box.grown(margin);
  const int64_t xmin = std::max(grown.xmin, frame.xy_low);
  const int64_t ymin = std::max(grown.ymin, frame.xy_low);
  const int64_t xmax = std::min(grown.xmax, frame.xy_high);
  const int64_t ymax = std::min(grown.ymax, frame.xy_high);

  OvClassList inside{};
  ov_classlist_insert(work.pools, inside, ov_make_key(work.pools, layer + 1, 1));
  const OvSides sides{.right_mask = ov_layer_bit(layer + 1), .right = &inside};
  const OvPoint ring[] = {{xmin, ymin}, {xmin, ymax}, {xmax, ymax}, {xmax, ymin}, {xmin, ymin}};
  for (int32_t i = 1; i < 5; ++i) {
    OvEnd from{.at = ring[i - 1]}, to{.at = ring[i]};
    ov_store_add_segment(work, from, to, sides);
  }
  ov_classlist_clear(work.pools, inside);
}

void overlay_boxes(OvWorkArea& work, int64_t margin) {
  ov_input_init_store(work);
  for (int32_t k = 0; k < work.params->layer_count; ++k) read_layer_box(work, k, margin);
  ov_ugrid_size(work);
  const OvPhases& phases = *work.phases;
  for (const OvPhases::Phase phase : {phases.open_areas, phases.make_planar, phases.classify_areas,
                                      phases.structure, phases.write_areas, phases.close_areas})
    phase(work);
}

double area(const OvBox& box) {
  return (static_cast<double>(box.ymax) - static_cast<double>(box.ymin)) *
         (static_cast<double>(box.xmax) - static_cast<double>(box.xmin));
}

void print_window(const OvWorkArea& work) {
  const OvBox& window = work.params->window;
  const OvCoordConversion& c = work.frame.mapping;
  KN_Log_Print(work.log, "  X-Min, Y-Min: %f %f\n", ov_coord_x_from_grid(c, window.xmin),
               ov_coord_y_from_grid(c, window.ymin));
  KN_Log_Print(work.log, "  X-Max, Y-Max: %f %f\n", ov_coord_x_from_grid(c, window.xmax),
               ov_coord_y_from_grid(c, window.ymax));
  KN_Log_Print(work.log, "  Filtering: %d\n", work.params->filtering);
}

}  // namespace

int64_t ov_input_window_margin(const OvWorkArea& work) {
  const double influence = kInfluence * work.params->xy_used * work.frame.mapping.xy.scale;
  return kDrift + std::clamp<int64_t>(ov_round(influence), 0, work.frame.xy_high);
}

void ov_input_pre_overlay(OvWorkArea& work) {
  if (!work.phases) throw OV_STORE_EMPTY;
  if (ov_logging(work)) {
    KN_Log_Print(work.log, "\n");
    KN_Log_Section(work.log, "PRE-OVERLAY");
    KN_Log_Print(work.log, "\n");
  }
  OvParamBlock& params = *work.params;
  const auto saved = std::make_unique<OvParamBlock>(params);
  const OvLabels labels = work.labels;
  const int64_t margin = ov_input_window_margin(work);
  set_up_parameters(params);
  overlay_boxes(work, margin);
  const bool filtering = params.filtering;  // a selection with NOT clears it
  const OvBox window = params.window.grown(kDrift);

  // An empty selection leaves an inverted window, whose product is large: everything is read.
  params = *saved;
  params.window = window;
  params.filtering = filtering && area(window) / area(params.extent) <= kWorthwhileShare;
  work.counts = {};
  work.numbers = {};
  work.labels = labels;
  if (ov_logging(work)) print_window(work);
  KN_PoolSet_Release(work.pools);
}
