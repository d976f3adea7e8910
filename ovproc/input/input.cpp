/*
 * Takes a run from its parameters to a filled segment store. ov_input_run first sets the
 * coordinate mapping or keeps that of an earlier run, then starts the pools, checks the kinds of
 * source against the layer types, and loads each layer through a reader chosen by source kind and
 * layer type. The steps pass everything on through the parameter block and the work area, so their
 * order counts. Without features the loading is skipped, while the sources are still checked and
 * the output still gets its name.
 */
#include "ovproc/input/input.h"

#include <algorithm>
#include <iterator>

#include "ovproc/base/exchange.h"
#include "ovproc/base/tolerances.h"
#include "ovproc/input/extents.h"
#include "ovproc/input/pre_overlay.h"
#include "ovproc/input/readers.h"
#include "ovproc/input/universe_frame.h"
#include "runtime/log.h"

namespace {

// Runs that continue an earlier one work on its grid: the mapping came with the work area.
bool keeps_mapping(const OvParamBlock& params) {
  const OvMarkers& markers = params.markers;
  return markers.no_crack_cluster || markers.checks_elements || markers.second_phase() ||
         params.keeps_mapping || params.dissolve_mode;
}

// With the switch for it, only what lies near the window layer is read.
void use_layer_window(const OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  const int32_t layer = params.request.TileLayer;
  // TileLayer counts from 1. A number outside the layers leaves the run unfiltered, just as the
  // switch turned off does.
  if (!params.request.ClipToTileLayer || layer < 1 || layer > params.layer_count) return;
  params.window = params.layers[layer - 1].extent.grown(ov_input_window_margin(work));
  // This also makes coverage_area_reader choose polygons over arcs, so it must be set before
  // read_layers picks its readers.
  params.filtering = true;
}

// ---- The reader of a layer

void read_channel_areas(OvWorkArea& work, int32_t layer) {
  const OvParamBlock& params = *work.params;
  const bool grid = params.dissolve_mode || params.markers.checks_elements ||
                    (params.markers.matches_area_errors && layer == 1);
  if (grid) return ov_input_read_areas_grid(work, layer);
  // RawDissolve counts only for layers that are not in grid form, since that case has returned
  // above.
  if (params.request.RawDissolve)
    ov_input_read_areas_ranked(work, layer);
  else
    ov_input_read_areas(work, layer);
}

void read_channel_points(OvWorkArea& work, int32_t layer) {
  const OvParamBlock& params = *work.params;
  const OvMarkers& markers = params.markers;
  // Matching point errors puts layer 1 alone in grid form: layer 2 of the same run goes to the
  // ordinary reader, unless one of the other two markers is set.
  const bool grid = markers.no_crack_cluster || markers.checks_elements ||
                    (markers.matches_point_errors && layer == 1);
  if (!grid) return ov_input_read_points(work, layer);
  if (params.checks_lines_in_areas())
    ov_input_read_single_points_grid(work, layer);
  else
    ov_input_read_points_grid(work, layer);
}

// Lines of one vertex are left out by the line readers, which set the flag for it; some runs take
// them as points.
void read_channel_lines(OvWorkArea& work, int32_t layer) {
  const OvParamBlock& params = *work.params;
  const OvMarkers& markers = params.markers;
  // Asks for the flag that ov_input_report_left_out hands to the host, so it means something only
  // after the line reader has gone through this layer. A host without the hook gets no second
  // reading for points.
  const auto left_points_out = [&] {
    const OverlayControlData& request = params.request;
    return request.GetRuleSwitchHook && request.GetRuleSwitchHook(request.HookContext);
  };
  if (markers.no_crack_cluster || markers.checks_elements ||
      (markers.matches_line_errors && layer == 1)) {
    ov_input_read_lines_grid(work, layer);
    const bool takes_points =
        markers.no_crack_cluster || (markers.checks_elements && !params.checks_lines_in_areas());
    if (takes_points && left_points_out()) ov_input_read_single_points_grid(work, layer);
    return;
  }
  // The first case that fits wins: coverage_pass2 goes before the operation code, and only layers
  // that get as far as ov_input_read_lines can have their lines of one vertex read as points here.
  if (markers.coverage_pass2) return ov_exchange.Coverage_Build_Route_Sections(work, layer);
  if (params.code_is(OV_OP_COVERAGE)) return ov_input_read_lines_with_areas(work, layer);
  if (params.splits_one_side()) return ov_input_read_line_stretches(work, layer);
  ov_input_read_lines(work, layer);
  if ((params.names_sides() || params.code_is(OV_OP_ARCS)) && left_points_out())
    ov_input_read_line_points(work, layer);
}

OvExchange::Layer coverage_area_reader(const OvParamBlock& params, OvSourceKind kind) {
  if (params.code_is(OV_OP_COVERAGE_RINGS)) return ov_exchange.Input_Read_Coverage_Rings;
  // Any one of these calls for whole polygons; arcs are read only when none of them holds.
  const bool by_polygon = kind == OvSourceKind::coverage_regions || params.filtering ||
                          params.rings_needed || params.code_is(OV_OP_INTEGRATE);
  return by_polygon ? ov_exchange.Input_Read_Coverage_Polygons
                    : ov_exchange.Input_Read_Coverage_Arcs;
}

// Null for a type that is none. The source check has refused what a kind of source cannot hold.
OvExchange::Layer reader_of(const OvParamBlock& params, OvSourceKind kind, OvKind type) {
  const auto by_type = [type](auto points, auto lines, auto areas) -> OvExchange::Layer {
    return type == OvKind::point  ? points
           : type == OvKind::line ? lines
           : type == OvKind::area ? areas
                                  : nullptr;
  };
  switch (kind) {
    case OvSourceKind::shapefile:
      return by_type(ov_exchange.Input_Read_Shapefile_Points,
                     ov_exchange.Input_Read_Shapefile_Lines,
                     ov_exchange.Input_Read_Shapefile_Areas);
    // This kind and the two tables have one reader each, whatever the layer's type, so a type that
    // is none gives no null here.
    case OvSourceKind::text_segments:
      return ov_exchange.Input_Read_Text_Segments;
    case OvSourceKind::chain_table:
      return ov_exchange.Input_Read_Table_CX;
    case OvSourceKind::point_table:
      return ov_exchange.Input_Read_Table_PX;
    case OvSourceKind::channel:
      return by_type(read_channel_points, read_channel_lines, read_channel_areas);
    default:
      return by_type(ov_exchange.Input_Read_Coverage_Points, ov_exchange.Input_Read_Coverage_Lines,
                     coverage_area_reader(params, kind));
  }
}

void read_layers(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    const OvLayer& layer = params.layers[k];
    const OvSource source = ov_input_parse_source(layer.source);
    if (ov_logging(work)) {
      KN_Log_Section(work.log, "INPUT");
      KN_Log_Print(work.log, "\n  File: %s\n  Layer type: %d\n", source.name,
                   static_cast<int32_t>(layer.type));
    }
    const OvExchange::Layer read = reader_of(params, source.kind, layer.type);
    if (!read) throw OV_SOURCE_KIND;
    read(work, k);
    if (!ov_logging(work)) continue;
    KN_Log_Print(work.log, "\n  %d vertices input\n  %d line segments input\n", work.store.halves,
                 work.store.sequence);
    if (work.counts.skipped) KN_Log_Print(work.log, "  %d outlines skipped\n", work.counts.skipped);
    KN_Log_Print(work.log, "\n");
  }
}

// Each layer's count becomes that of all layers up to it.
void sum_feature_counts(OvParamBlock& params) {
  // Layers with 10, 5 and 3 features end up with 10, 15 and 18.
  for (int32_t k = 1; k < params.layer_count; ++k)
    params.layers[k].features += params.layers[k - 1].features;
  // Done after the summing, so the layer's own features stay in the later totals: 10, 15 and 18
  // become 0, 15 and 18.
  if (params.markers.merges_area_errors) params.layers[0].features = 0;
  if (params.markers.merges_whole_area_errors) params.layers[1].features = 0;
}

// A run without a name for its output names it after its last layer.
void name_output(OvParamBlock& params) {
  // The test for layers also guards the index layer_count - 1 below.
  if (params.output_root[0] || !params.layer_count) return;
  const OvSource source = ov_input_parse_source(params.layers[params.layer_count - 1].source);
  // The whole array is copied, not just the text up to its terminator, so output_root must be at
  // least as long as source.name.
  std::copy(std::begin(source.name), std::end(source.name), params.output_root);
  // Channels go by the base, and would replace those of the source.
  if (!params.outputs.channels) std::ranges::copy(source.name, params.base_root);
}

// The window has to be known before a reader is chosen, and the store has to be set up before the
// first reader adds to it. The sums need the counts of all layers, and the grid is sized last,
// when everything has been read.
void load(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  if (params.pre_overlay) ov_input_pre_overlay(work);
  use_layer_window(work);
  ov_input_init_store(work);
  read_layers(work);
  sum_feature_counts(params);
  ov_ugrid_size(work);
}

OvInputSwitches input_switches(const OvParamBlock& params) {
  const OvMarkers& markers = params.markers;
  OvInputSwitches switches;
  // With own_numbering, next_serial in the line code draws no numbers and gives vertices the
  // serial 0. A run that checks lines in areas never has it, whichever of the other conditions
  // holds.
  switches.own_numbering =
      (params.lines_bound_faces() || params.builds_arcs() || params.overlays_points_with_areas() ||
       params.overlays_points_with_lines() ||
       params.code_is(OV_OP_RELATE, OV_OP_OVERLAY, OV_OP_LINES_LINES) || markers.coverage_pass2 ||
       markers.checks_elements) &&
      !params.checks_lines_in_areas();
  // For lines this ends up as sequence_fixed in their sides.
  switches.area_result =
      params.splits_polygons() || (params.code_is(OV_OP_COVERAGE) && params.area_result);
  switches.coverage_line =
      params.code_is(OV_OP_COVERAGE, OV_OP_ELEMENTS) || markers.matches_point_errors;
  switches.second_phase = markers.second_phase();
  return switches;
}

}  // namespace

void ov_input_run(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  if (!keeps_mapping(params)) {
    ov_input_coordinate_conversion(work);
    if (params.no_features)
      ov_input_check_no_features(work);
    else
      ov_input_read_extents(work);
  } else if (!(work.frame.mapping.xy.scale > 0)) {
    throw OV_XY_SCALE_NOT_POSITIVE;  // no earlier run has left a mapping
  }
  ov_start_pools(work);
  ov_input_check_sources(params);
  // Asked a second time because the steps above may have set it.
  if (!params.no_features) load(work);
  name_output(params);
}

void ov_input_check_sources(OvParamBlock& params) {
  // Starts from no bits, so the check can be repeated on the same parameters.
  params.feature_one_layers = 0;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    const OvLayer& layer = params.layers[k];
    const OvSource source = ov_input_parse_source(layer.source);
    const OvprocStatEnum refusal =
        layer.type == OvKind::point ? OV_SOURCE_FOR_POINTS : OV_SOURCE_FOR_LAYER;
    const bool area = layer.type == OvKind::area;
    bool ordinary = false;
    switch (source.kind) {
      case OvSourceKind::shapefile:
      case OvSourceKind::channel:
        // Points from these sources pass the check but get no bit.
        ordinary = area || layer.type == OvKind::line;
        break;
      case OvSourceKind::coverage:
        ordinary = !area;
        break;
      case OvSourceKind::coverage_regions:
        if (!area) throw refusal;
        // Regions are accepted for areas alone; reading coverage rings merely keeps the bit from
        // being set.
        ordinary = !params.code_is(OV_OP_COVERAGE_RINGS);
        break;
      case OvSourceKind::coverage_routes:
      case OvSourceKind::coverage_sections:
        throw refusal;
      case OvSourceKind::text_segments:
        if (!params.code_is(OV_OP_POLYGONIZE)) throw OV_SOURCE_TEXT;
        ordinary = true;
        break;
      // Tables are accepted for every layer type and operation, and never get a bit.
      case OvSourceKind::chain_table:
      case OvSourceKind::point_table:
        break;
    }
    // The bits count layers from 1, the loop from 0: k = 0 sets the bit of layer 1.
    if (ordinary) params.feature_one_layers |= ov_layer_bit(k + 1);
  }
}

void ov_input_init_store(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  ov_ugrid_clear(work.grid);
  OvStore store{};
  // The seed is the one value carried over from the old store; all others start afresh when the
  // set-up is repeated.
  store.seed = work.store.seed;
  store.rank_bias = params.point_preference == OV_PREFER_CROSSINGS;
  work.store = store;
  work.clear_rings = nullptr;
  work.lone_rings = nullptr;
  work.plain_overlaps = nullptr;
  ov_tol_setup(work);
  ov_yskip_init_bones(work);
  ov_input_add_universe_frame(work);
  // Comes last, so the frame above goes in while work.input still has its former value. Moving
  // this up would change what the frame's set-up finds there.
  work.input = input_switches(params);
}
