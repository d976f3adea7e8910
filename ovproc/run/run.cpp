#include "ovproc/run/run.h"

#include <initializer_list>

#include "ovproc/base/exchange.h"
#include "ovproc/classify/classify.h"
#include "ovproc/crack/crack.h"
#include "ovproc/crack/z_cluster.h"
#include "ovproc/input/input.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/writers.h"
#include "ovproc/run/run_guard.h"
#include "ovproc/structure/structure.h"
#include "ovproc/validate/validate.h"
#include "runtime/log.h"

namespace {

struct Run {
  OvWorkArea& work;
  OvParamBlock& params;
  int32_t track;  // 0: it has standard output and the engine log to itself
};

using Step = int32_t (*)(Run& run);

int32_t in_order(Run& run, std::initializer_list<Step> steps) {
  for (const Step step : steps)
    if (const int32_t status = step(run)) return status;
  return 0;
}

int32_t timed(Run& run, const char* clock, Step phase) {
  return ov_run_timed(run.work, clock, [&run, phase](OvWorkArea&) { return phase(run); });
}

int32_t report_step(Run& run) {
  return ov_run_report_steps(run.work, 1);
}

void print_blank_line(const Run& run) {
  if (run.track) {
    KN_Log_Print(run.work.log, "\n");
  } else {
    KN_Log_Print_Both("\n");
  }
}

// ---- Input

// The sinks of a run's only result kind are opened before the long phases, so that it fails early.
int32_t open_only_sinks(const Run& run) {
  const OvParamBlock& params = run.params;
  if (params.result_kinds != 1) return 0;
  if (params.area_result) return ov_output_open_areas(run.work);
  return params.line_result ? ov_output_open_lines(run.work) : ov_output_open_points(run.work);
}

// Route sections are written while they are read.
bool ends_with_input(const OvParamBlock& params) {
  return params.markers.coverage_pass2 && params.line_result && params.result_kinds == 1;
}

int32_t read_input(Run& run) {
  if (const int32_t status = ov_input_run(run.work)) return status;
  if (!ends_with_input(run.params))
    if (const int32_t status = open_only_sinks(run)) return status;
  return report_step(run);
}

// ---- The planar core

constexpr int32_t kPlanarSteps = 10;  // however many iterations it takes

int32_t make_planar(Run& run) {
  if (!run.params.cracks()) return 0;
  return ov_run_timed(run.work, "ov_crack/clust", [&run](OvWorkArea& work) {
    return ov_crack_cluster(work,
                            {.refines_grid = run.track != 0, .progress = ov_run_report_steps});
  });
}

int32_t classify(Run& run) {
  const OvParamBlock& params = run.params;
  if (const int32_t status = ov_classify_run(run.work)) return status;
  if (params.integrates() && params.has_z && params.z_tolerance > 0)
    if (const int32_t status = ov_zcluster_nodes(run.work)) return status;
  return report_step(run);
}

int32_t validate(Run& run) {
  if (const int32_t status = ov_validate_run(run.work)) return status;
  return report_step(run);
}

bool validates(const OvParamBlock& params) {
  return params.code_is(OV_OP_VALIDATE) || params.checks_lines_in_areas();
}

int32_t overlay(Run& run) {
  if (const int32_t status = make_planar(run)) return status;
  if (const int32_t status = timed(run, "ov_classify", classify)) return status;
  return validates(run.params) ? timed(run, "ov_validate", validate) : 0;
}

// ---- Output

// Runs with several result kinds write each under a name of its own.
int32_t start_kind(Run& run, OvKind kind, int32_t (*open_sinks)(OvWorkArea&)) {
  run.params.current = kind;
  if (run.params.result_kinds == 1) return 0;
  ov_output_suffix_root(run.params);
  return open_sinks(run.work);
}

int32_t structure(Run& run) {
  if (const int32_t status = ov_structure_run(run.work, ov_output_node_references)) return status;
  if (run.params.reports_nesting())
    if (const int32_t status = ov_structure_report_polygon_pairs(run.work)) return status;
  return report_step(run);
}

int32_t write_polygons(Run& run) {
  const int32_t status = ov_output_write_areas(run.work);
  if (status != OV_OUTPUT_SPLIT) return status;
  // The caller divides the area and keeps what was written.
  ov_output_close_areas(run.work);
  if (KN_Log_Enabled()) KN_Log_Print(run.work.log, "Status %d\n", status);
  return status;
}

int32_t write_areas(Run& run) {
  const OvParamBlock& params = run.params;
  OvWorkArea& work = run.work;
  if (!params.no_features)
    if (const int32_t status = write_polygons(run)) return status;
  if (const int32_t status = ov_output_close_areas(work)) return status;
  if (!params.has_labels()) return 0;
  if (const int32_t status = ov_output_open_points(work)) return status;
  if (!params.no_features)
    if (const int32_t status = ov_output_write_points(work)) return status;
  return ov_output_close_points(work);
}

// Lines that are written together with points stay open until those are done.
bool writes_points_with_lines(const OvParamBlock& params) {
  return params.keeps_upright_lines && params.line_result && params.point_result;
}

int32_t write_lines(Run& run) {
  if (const int32_t status = start_kind(run, OvKind::line, ov_output_open_lines)) return status;
  if (!run.params.no_features)
    if (const int32_t status = ov_output_write_lines(run.work)) return status;
  return writes_points_with_lines(run.params) ? 0 : ov_output_close_lines(run.work);
}

int32_t write_points(Run& run) {
  if (const int32_t status = start_kind(run, OvKind::point, ov_output_open_points)) return status;
  if (!run.params.no_features)
    if (const int32_t status = ov_output_write_points(run.work)) return status;
  if (const int32_t status = ov_output_close_points(run.work)) return status;
  return writes_points_with_lines(run.params) ? ov_output_close_lines(run.work) : 0;
}

int32_t write_kinds(Run& run) {
  const OvParamBlock& params = run.params;
  if (params.area_result)
    if (const int32_t status = write_areas(run)) return status;
  if (params.line_result)
    if (const int32_t status = write_lines(run)) return status;
  return params.point_result ? write_points(run) : 0;
}

int32_t write_results(Run& run) {
  if (run.params.area_result) {
    if (const int32_t status = start_kind(run, OvKind::area, ov_output_open_areas)) return status;
    if (!run.params.no_features)
      if (const int32_t status = timed(run, "ov_structure", structure)) return status;
  }
  return timed(run, "ov_output", write_kinds);
}

// ---- Coverages and regions

// The lines of a coverage that is built go to the result channels, for a second run over them.
// Regions and report are the coverage's afterwards.
int32_t write_coverage_lines(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  const auto switch_to_channels = [&](bool channels, OvOpCode code) {
    params.outputs.channels = channels;
    params.outputs.coverage = params.outputs.node_refs = !channels;
    params.code = code;
  };
  switch_to_channels(true, OV_OP_COVERAGE_LINES);
  work.store.rules.filter = false;
  if (const int32_t status = ov_output_open_lines(work)) return status;
  if (const int32_t status = ov_output_write_lines(work)) return status;
  if (const int32_t status = ov_output_close_lines(work)) return status;
  switch_to_channels(false, OV_OP_COVERAGE);
  return 0;
}

int32_t complete_coverage(Run& run) {
  const OvParamBlock& params = run.params;
  if (params.code_is(OV_OP_COVERAGE)) return write_coverage_lines(run.work);
  if (params.code_is(OV_OP_LABEL_COVERAGE)) return ov_exchange.Coverage_Transfer_Labels(run.work);
  const bool by_id = params.markers.coverage_pass2 && params.point_result &&
                     params.highest_layer_type == OvKind::area;
  return by_id ? ov_exchange.Coverage_Transfer_Labels_By_Id(run.work) : 0;
}

int32_t print_store(Run& run) {
  if (!ov_logging(run.work)) return 0;
  print_blank_line(run);
  KN_Log_Section(run.work.log, "Y-BONE");
  ov_yskip_print_stats(run.work);
  return 0;
}

int32_t merge_regions(Run& run) {
  const OvParamBlock& params = run.params;
  if (params.outputs.coverage) {
    const auto build = params.code_is(OV_OP_COVERAGE) ? ov_exchange.Coverage_Build_Regions_By_Class
                                                      : ov_exchange.Coverage_Build_Regions;
    if (const int32_t status = build(run.work)) return status;
    report_step(run);
  }
  if (!params.outputs.channels) return 0;
  if (const int32_t status = ov_regbuild_cache(run.work)) return status;
  return report_step(run);
}

bool has_regions(const OvParamBlock& params) {
  return params.area_result && params.builds_regions();
}

int32_t build_regions(Run& run) {
  return has_regions(run.params) ? timed(run, "ov_regbuild", merge_regions) : 0;
}

// ---- The end

void print_end(const Run& run) {
  const OvWorkArea& work = run.work;
  if (!ov_logging(work)) return;
  KN_Log_Print(work.log, "\n\n");
  KN_Log_Section(work.log, "MEMORY");
  KN_Log_Print(work.log, "\n");
  KN_Memory_Print_Stats(work.pools);
  if (!run.track) KN_Log_Print(work.log, "  Normal End\n\n");
  KN_Log_Section(work.log, "END OVERLAY PROCESSOR");
}

int32_t finish(Run& run) {
  const OvParamBlock& params = run.params;
  const OverlayControlData& request = params.request;
  OvWorkArea& work = run.work;
  if (const int32_t status = ov_run_conclude(work)) return status;
  print_end(run);
  if (request.SaveWorkAreaHook && request.HookContext)
    request.SaveWorkAreaHook(request.HookContext, &work);
  return params.dissolve_mode == kGroupEmpty ? OV_GROUP_EMPTY : 0;
}

// Whoever counts steps expects those of the phases that a run without features passes over.
int32_t report_skipped_phases(Run& run) {
  const OvParamBlock& params = run.params;
  int32_t steps = 1 + validates(params);  // with the classification
  if (params.cracks()) steps += kPlanarSteps;
  if (params.area_result) ++steps;
  if (has_regions(params)) steps += params.outputs.coverage + params.outputs.channels;
  return ov_run_report_steps(run.work, steps);
}

int32_t process(Run& run) {
  if (const int32_t status = timed(run, "ov_input", read_input)) return status;
  if (ends_with_input(run.params)) return 0;
  // Without features there is no store; the results are there, and empty.
  if (run.params.no_features) return in_order(run, {report_skipped_phases, write_results, finish});
  return in_order(run,
                  {overlay, write_results, complete_coverage, print_store, build_regions, finish});
}

// ---- The start

// Some operations of the engine leave nothing but records in channels.
int32_t check_outputs(const OvParamBlock& params) {
  return params.result_kinds == 0 && !params.outputs.only_channels() ? OV_OUTPUT_TYPE : 0;
}

// What the input stage's run over the layers' boxes needs.
constexpr OvPhases kPhases = {
    .open_areas = ov_output_open_areas,
    .make_planar = ov_crack_cluster_boxes,
    .classify_areas = ov_classify_areas,
    .structure = [](OvWorkArea& work) { return ov_structure_run(work, nullptr); },
    .write_areas = ov_output_write_areas,
    .close_areas = ov_output_close_areas,
};

void print_start(const OvWorkArea& work) {
  KN_Log_Print(work.log, "\n");
  KN_Log_Section(work.log, "START OVERLAY PROCESSOR");
}

int32_t run_request(const OverlayControlData& request, int32_t track) {
  return ov_run_guarded(request, track, [&](OvWorkArea& work) {
    Run run{work, *work.params, track};
    if (track && request.LogSwitch && KN_Log_Enabled()) print_start(work);
    if (const int32_t status = Ovproc_Load_Control(&request, run.params)) return status;
    if (const int32_t status = check_outputs(run.params)) return status;
    if (request.LoadWorkAreaHook && request.HookContext)
      request.LoadWorkAreaHook(request.HookContext, &work);
    Ovproc_Print_Control(work);
    if (!track && ov_logging(work)) print_start(work);

    work.phases = &kPhases;
    ov_yskip_init_levels(work);
    if (const int32_t status = ov_exchange.SpatialDb_Connect(work)) return status;
    return timed(run, "overlay", process);
  });
}

}  // namespace

int32_t Ovproc_Run(const OverlayControlData& request) {
  return run_request(request, 0);
}

int32_t Ovproc_Run_Track(const OverlayControlData& request, int32_t track) {
  return run_request(request, track);
}
