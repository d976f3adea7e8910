#include "ovproc/output/sinks.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <utility>

#include "ovproc/base/exchange.h"
#include "ovproc/output/output_state.h"
#include "runtime/log.h"

namespace {

// --- The plan ---

// The request's switches as far as results of this kind have a use for them.
OvOutputs outputs_for(const OvParamBlock& params, OvKind kind) {
  OvOutputs out = params.outputs;
  if (kind == OvKind::area && params.code_is(OV_OP_LABEL_COVERAGE))
    out.par = false;
  else if (kind == OvKind::area && params.markers.merges_area_errors)
    out.arc_refs = false;
  if (kind != OvKind::area) out.pc = out.px = false;
  if (kind == OvKind::point) {
    out.cx = out.ct = out.lpr = false;
    if (params.code_is(OV_OP_LABEL_COVERAGE)) out.npr = out.node_refs = false;
    if (params.keeps_all_kinds()) out.par = false;
  }
  const bool shapefiles =
      out.point_shapefile || out.line_shapefile || out.area_shapefile || out.multipoint_shapefile;
  if (params.result_kinds > 1 && shapefiles) {
    out.point_shapefile = kind == OvKind::point;
    out.line_shapefile = kind == OvKind::line;
    out.area_shapefile = kind == OvKind::area;
    out.multipoint_shapefile = false;
  }
  return out;
}

bool makes_database_arcs(const OvParamBlock& params) {
  return std::ranges::any_of(params.request.FeatureType, [](int32_t type) {
    return type == KN_OUTPUT_ARC || type == KN_OUTPUT_ROUTE;
  });
}

OvSinkPlan make_plan(const OvParamBlock& params, OvKind kind) {
  const OvOutputs out = outputs_for(params, kind);
  const OvMarkers& markers = params.markers;
  const bool database_arcs = out.database && makes_database_arcs(params);
  const bool arcs_as_lines = params.splits_polygons();
  const bool tile_borders = params.request.TileBoundaryRefs != 0;
  const bool regions = params.code_is(OV_OP_UNITE) || params.dissolve_mode == kGroupUnited;
  const bool checks_sources = arcs_as_lines || params.code_is(OV_OP_AUTO_COMPLETE);
  const bool borders_alone = params.asked == OvAsked::borders;
  return {
      .point_shapefile = out.point_shapefile,
      .line_shapefile = out.line_shapefile,
      .area_shapefile = out.area_shapefile,
      .multipoint_shapefile = out.multipoint_shapefile,
      .coverage = out.coverage,
      .database = out.database,
      .channels = out.channels,
      .cx = out.cx,
      .pc = out.pc,
      .px = out.px,
      .ct = out.ct,
      .par = out.par,
      .lpr = out.lpr,
      .npr = out.npr,
      .arc_refs = out.arc_refs,
      .coverage_arcs = out.coverage_arcs,
      .node_refs = out.node_refs,
      .coverage_nodes = out.coverage_nodes,

      .arcs = out.cx || out.line_shapefile || out.coverage || database_arcs || arcs_as_lines,
      .rings = out.px || out.area_shapefile || out.coverage || out.database ||
               (out.channels && !params.code_is(OV_OP_RELATE)),
      .polygons = out.pc || out.coverage || database_arcs || out.channels,
      .arc_references = out.lpr || out.arc_refs,
      .chain_sources = out.lpr || (out.arc_refs && (checks_sources || !regions || !out.channels)),
      .node_references = (out.npr || out.node_refs) && !params.integrates() &&
                         !params.code_is(OV_OP_ELEMENTS) && !params.overlays_lines_with_lines() &&
                         !markers.matches_line_errors,
      .database_arcs = database_arcs,
      .region_references = params.builds_regions() && !borders_alone,
      .region_borders = borders_alone,
      .region_mode = regions,
      .polygon_arcs_as_lines = arcs_as_lines,
      .counted_polygons = params.code_is(OV_OP_AUTO_COMPLETE),
      .dissolve = params.dissolve_mode != 0,
      .grid_region_references = markers.merges_area_errors || markers.update_nonplanar ||
                                params.tiled_run || params.reports_nesting(),
      .tile_borders = tile_borders,
      .tile_borders_of_overlay = tile_borders && params.code_is(OV_OP_OVERLAY),
      .separate_universe = (params.merge_repel_switch || params.tiled_run) && params.rings_wanted,
      .area_source_check = checks_sources,
      .one_sided = params.splits_one_side(),
  };
}

// --- Files and databases ---

// They take one result kind at a time.
void close_files(OvWorkArea& work) {
  OvOutputState& state = ov_output_state(work);
  ov_tables_close(work);
  ov_exchange.Shapefile_Close_Output(work);
  if (std::exchange(state.coverage_open, false)) ov_exchange.Coverage_Close_Output(work);
  if (std::exchange(state.database_open, false)) ov_exchange.SpatialDb_Close_Output(work);
}

template <class Create>
void open_shapefile(OvWorkArea& work, const char* suffix, Create&& create) {
  const std::string name = work.params->output_root + std::string(suffix);
  if (ov_output_keeps(*work.params, name + ".shp")) throw OV_SHAPEFILE_OPEN;
  create(work, name.c_str());
  if (ov_logging(work)) KN_Log_Print(work.log, "  %s.shp\n", name.c_str());
}

void open_area_shapefiles(OvWorkArea& work) {
  const OvSinkPlan& plan = ov_output_plan(work);
  if (plan.line_shapefile) {
    const char* suffix = plan.area_shapefile ? "_l" : "";
    open_shapefile(work, suffix, ov_exchange.Shapefile_Create_Line_Output);
  }
  if (!plan.area_shapefile) return;
  open_shapefile(work, "", ov_exchange.Shapefile_Create_Area_Output);
}

void open_line_shapefile(OvWorkArea& work) {
  if (!ov_output_plan(work).line_shapefile) return;
  open_shapefile(work, "", ov_exchange.Shapefile_Create_Line_Output);
}

void open_point_shapefiles(OvWorkArea& work) {
  const OvSinkPlan& plan = ov_output_plan(work);
  // Labels come after their polygons under the same root, and must not replace them.
  const char* suffix = plan.area_shapefile && work.params->area_result ? "_p" : "";
  for (const bool multipoint : {false, true}) {
    if (!(multipoint ? plan.multipoint_shapefile : plan.point_shapefile)) continue;
    const auto create = [=](OvWorkArea& run, const char* name) {
      ov_exchange.Shapefile_Create_Point_Output(run, name, multipoint);
    };
    open_shapefile(work, suffix, create);
  }
}

OvExchange::Run point_coverage(const OvParamBlock& params) {
  if (params.code_is(OV_OP_LABEL_COVERAGE)) return ov_exchange.Coverage_Create_Label_Output;
  if (params.markers.coverage_pass2) {
    if (params.highest_layer_type == OvKind::area) return ov_exchange.Coverage_Create_Label_Output;
    if (params.highest_layer_type == OvKind::line)
      return ov_exchange.Coverage_Create_Line_Label_Output;
  }
  return ov_exchange.Coverage_Create_Point_Output;
}

// A run whose selected group turned out empty opens both kinds of polygons and writes neither.
void open_area_channels(OvWorkArea& work) {
  const OvSinkPlan& plan = ov_output_plan(work);
  if (plan.region_mode || work.params->dissolve_mode == kGroupEmpty)
    ov_output_open_region_channel(work);
  if (!plan.region_mode) ov_output_open_polygon_channels(work);
  if (plan.polygon_arcs_as_lines) ov_output_open_line_channels(work);
}

// --- One kind of results ---

struct SinkOpeners {
  OvExchange::Run shapefiles;  // those of the plan
  OvExchange::Run coverage, database, channels;
};

void open_sinks(OvWorkArea& work, OvKind kind, const SinkOpeners& open) {
  close_files(work);
  OvOutputState& state = ov_output_state(work);
  const OvSinkPlan& plan = state.plan = make_plan(*work.params, kind);
  // The run over the layers' boxes wants the vertices of ".cx", but no file.
  if (work.params->pre_overlay_pass) return;

  using enum OvTable;
  ov_tables_open(work, kind, {cx, pc, px, ct});
  open.shapefiles(work);
  if (plan.coverage) {
    open.coverage(work);
    state.coverage_open = true;
    if (ov_logging(work))
      KN_Log_Print(work.log, "  coverage:%s %s\n", kind == OvKind::area ? " " : "",
                   work.params->output_root);
  }
  if (plan.database) {
    open.database(work);
    state.database_open = true;
  }
  if (plan.channels) open.channels(work);
  ov_tables_open(work, kind, {par, lpr, npr});
}

void close_sinks(OvWorkArea& work, std::initializer_list<OvSlot> slots) {
  close_files(work);
  for (const OvSlot slot : slots) ov_output_close_slot(work, slot);
}

// Whether a layer reads that file. A coverage is named without its suffix.
bool reads(const OvLayer& layer, const std::string& file) {
  std::error_code missing;
  if (std::filesystem::equivalent(layer.source, file, missing)) return true;
  try {
    const OvSource source = ov_input_parse_source(layer.source);
    return std::filesystem::equivalent(source.name, file, missing);
  } catch (const OvprocStatEnum) {  // the input stage says so
    return false;
  }
}

}  // namespace

const OvSinkPlan& ov_output_plan(const OvWorkArea& work) {
  static constexpr OvSinkPlan kNoSinks{};
  return work.output ? work.output->plan : kNoSinks;
}

bool ov_output_keeps(const OvParamBlock& params, const std::string& file) {
  if (params.request.OutputRoot[0]) return false;
  return std::any_of(params.layers, params.layers + params.layer_count,
                     [&](const OvLayer& layer) { return reads(layer, file); });
}

void ov_output_open_areas(OvWorkArea& work) {
  open_sinks(work, OvKind::area,
             {open_area_shapefiles, ov_exchange.Coverage_Create_Area_Output,
              ov_exchange.SpatialDb_Open_Area_Output, open_area_channels});
}

void ov_output_open_lines(OvWorkArea& work) {
  open_sinks(work, OvKind::line,
             {open_line_shapefile, ov_exchange.Coverage_Create_Line_Output,
              ov_exchange.SpatialDb_Open_Line_Output, ov_output_open_line_channels});
}

void ov_output_open_points(OvWorkArea& work) {
  open_sinks(work, OvKind::point,
             {open_point_shapefiles, point_coverage(*work.params),
              ov_exchange.SpatialDb_Open_Point_Output, ov_output_open_point_channels});
}

void ov_output_close_areas(OvWorkArea& work) {
  close_sinks(work, {OvSlot::region, OvSlot::polygon, OvSlot::line});
}

void ov_output_close_lines(OvWorkArea& work) {
  close_sinks(work, {OvSlot::line});
}

void ov_output_close_points(OvWorkArea& work) {
  close_sinks(work, {OvSlot::point});
}

void ov_output_put_in_place(OvWorkArea& work) {
  // What can still fail comes first: a disk that does not keep what it has taken, then coverages,
  // which others may be reading.
  ov_exchange.Shapefile_Save(work);
  if (work.output) ov_tables_save(work);
  ov_exchange.Coverage_Commit(work);
  ov_exchange.Shapefile_Put_In_Place(work);
  if (work.output) ov_tables_put_in_place(work);
}

void ov_output_abandon_sinks(OvWorkArea& work) {
  if (!work.output) return;
  OvOutputState& state = *work.output;
  ov_tables_abandon(work);
  work.shapefiles.reset();
  state.coverage_open = false;
  work.coverage.reset();
  work.coverage_changes.clear();
  if (std::exchange(state.database_open, false)) ov_exchange.SpatialDb_Disconnect(work);
}
