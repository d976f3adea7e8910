/*
 * Drives an overlay from request to finished results. run_request sets up the work area under the
 * guard and hands over to process, which takes the phases in order: input, planar core with
 * classification, structure and output by result kind, then coverage and regions. The phases pass
 * data on through the work area and its parameters, and several of them change the parameters for
 * those that follow, so their order cannot be altered freely. Failures are thrown as statuses and
 * leave through the guard.
 */
#include "ovproc/run/run.h"

#include "ovproc/base/exchange.h"
#include "ovproc/classify/area_borders.h"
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

// Bundles what each phase needs. It holds references only, so it must not outlive the guarded call
// that owns the work area.
struct Run {
  OvWorkArea& work;
  OvParamBlock& params;
  int32_t track;  // 0: it has standard output and the engine log to itself
};

// Wraps a plain phase function for the clock, which hands over a work area where the phases want
// the Run.
void timed(Run& run, const char* clock, void (*phase)(Run& run)) {
  ov_run_timed(run.work, clock, [&run, phase](OvWorkArea&) { phase(run); });
}

void report_step(Run& run) {
  ov_run_report_steps(run.work, 1);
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
void open_only_sinks(const Run& run) {
  const OvParamBlock& params = run.params;
  // With several kinds the names differ by kind, so start_kind opens the sinks later, one kind at
  // a time.
  if (params.result_kinds != 1) return;
  if (params.area_result) return ov_output_open_areas(run.work);
  return params.line_result ? ov_output_open_lines(run.work) : ov_output_open_points(run.work);
}

// Route sections are written while they are read.
bool ends_with_input(const OvParamBlock& params) {
  return params.markers.coverage_pass2 && params.line_result && params.result_kinds == 1;
}

void read_input(Run& run) {
  ov_input_run(run.work);
  // Skipped for route sections, which are already written when the input returns.
  if (!ends_with_input(run.params)) open_only_sinks(run);
  report_step(run);
}

// ---- The planar core

constexpr int32_t kPlanarSteps = 10;  // however many iterations it takes

void make_planar(Run& run) {
  // Operations that do not crack go on to classification with the store as it was read.
  if (!run.params.cracks()) return;
  ov_run_timed(run.work, "ov_crack/clust", [&run](OvWorkArea& work) {
    ov_crack_cluster(work, {.refines_grid = run.track != 0, .progress = ov_run_report_steps});
  });
}

void classify(Run& run) {
  const OvParamBlock& params = run.params;
  ov_classify_run(run.work);
  // Heights are clustered at nodes, so this waits until the classification is done.
  if (params.integrates() && params.has_z && params.z_tolerance > 0) ov_zcluster_nodes(run.work);
  report_step(run);
}

void validate(Run& run) {
  ov_validate_run(run.work);
  report_step(run);
}

bool validates(const OvParamBlock& params) {
  return params.code_is(OV_OP_VALIDATE) || params.checks_lines_in_areas();
}

void overlay(Run& run) {
  make_planar(run);
  timed(run, "ov_classify", classify);
  if (validates(run.params)) timed(run, "ov_validate", validate);
}

// ---- Output

// Runs with several result kinds write each under a name of its own.
void start_kind(Run& run, OvKind kind, void (*open_sinks)(OvWorkArea&)) {
  // Set even for a single kind, because the writers depend on it; only the suffix and the opening
  // are left out then, as read_input has already opened those sinks.
  run.params.current = kind;
  if (run.params.result_kinds == 1) return;
  ov_output_suffix_root(run.params);
  open_sinks(run.work);
}

void structure(Run& run) {
  // The structure step is given the writer of node references as a callback, so the sinks must be
  // open before it starts.
  ov_structure_run(run.work, ov_output_node_references);
  if (run.params.asked == OvAsked::borders) ov_classify_merged_borders(run.work);
  if (run.params.reports_nesting()) ov_structure_report_polygon_pairs(run.work);
  report_step(run);
}

void write_polygons(Run& run) {
  try {
    ov_output_write_areas(run.work);
  } catch (const OvprocStatEnum status) {
    // The caller divides the area, and must learn so even where the files cannot be closed.
    if (status == OV_OUTPUT_SPLIT) {
      OvAttempts().take([&run] { ov_output_close_areas(run.work); });
      if (KN_Log_Enabled()) KN_Log_Print(run.work.log, "Status %d\n", status);
    }
    throw;
  }
}

void write_areas(Run& run) {
  const OvParamBlock& params = run.params;
  OvWorkArea& work = run.work;
  if (!params.no_features) write_polygons(run);
  ov_output_close_areas(work);
  // Labels are points that belong to the area result. Their sinks are opened only after those of
  // the areas are closed, and the current kind stays that of the areas.
  if (!params.has_labels()) return;
  ov_output_open_points(work);
  if (!params.no_features) ov_output_write_points(work);
  ov_output_close_points(work);
}

// Lines that are written together with points stay open until those are done.
bool writes_points_with_lines(const OvParamBlock& params) {
  return params.keeps_upright_lines && params.line_result && params.point_result;
}

void write_lines(Run& run) {
  start_kind(run, OvKind::line, ov_output_open_lines);
  if (!run.params.no_features) ov_output_write_lines(run.work);
  // When both are written together, write_points closes these sinks, which works because
  // write_kinds takes lines before points.
  if (!writes_points_with_lines(run.params)) ov_output_close_lines(run.work);
}

void write_points(Run& run) {
  start_kind(run, OvKind::point, ov_output_open_points);
  if (!run.params.no_features) ov_output_write_points(run.work);
  ov_output_close_points(run.work);
  if (writes_points_with_lines(run.params)) ov_output_close_lines(run.work);
}

void write_kinds(Run& run) {
  const OvParamBlock& params = run.params;
  if (params.area_result) write_areas(run);
  if (params.line_result) write_lines(run);
  if (params.point_result) write_points(run);
}

// Structure is built for area results only, after their sinks are open and before the output
// phase. With no features both structure and rows are left out, but sinks are still opened and
// closed, which leaves empty results.
void write_results(Run& run) {
  if (run.params.area_result) {
    start_kind(run, OvKind::area, ov_output_open_areas);
    if (!run.params.no_features) timed(run, "ov_structure", structure);
  }
  timed(run, "ov_output", write_kinds);
}

// ---- Coverages and regions

// The lines of a coverage that is built go to the result channels, for a second run over them.
// Regions and report are the coverage's afterwards.
void write_coverage_lines(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  // Channels and coverage exclude each other here: turning one on turns the other off, along with
  // the node references.
  const auto switch_to_channels = [&](bool channels, OvOpCode code) {
    params.outputs.channels = channels;
    params.outputs.coverage = params.outputs.node_refs = !channels;
    params.code = code;
  };
  switch_to_channels(true, OV_OP_COVERAGE_LINES);
  work.store.rules.filter = false;
  ov_output_open_lines(work);
  ov_output_write_lines(work);
  ov_output_close_lines(work);
  // Switching back matters to build_regions, which then builds in the coverage and not in the
  // channels, and picks the build by class from the operation code.
  switch_to_channels(false, OV_OP_COVERAGE);
}

void complete_coverage(Run& run) {
  const OvParamBlock& params = run.params;
  if (params.code_is(OV_OP_COVERAGE)) return write_coverage_lines(run.work);
  if (params.code_is(OV_OP_LABEL_COVERAGE)) return ov_exchange.Coverage_Transfer_Labels(run.work);
  // Labels go over by id only in the second coverage pass, with a point result and areas as the
  // highest layer type.
  const bool by_id = params.markers.coverage_pass2 && params.point_result &&
                     params.highest_layer_type == OvKind::area;
  if (by_id) ov_exchange.Coverage_Transfer_Labels_By_Id(run.work);
}

void print_store(Run& run) {
  if (!ov_logging(run.work)) return;
  print_blank_line(run);
  KN_Log_Section(run.work.log, "Y-BONE");
  ov_yskip_print_stats(run.work);
}

// Coverage and channels are handled independently and report one step each. report_skipped_phases
// counts on that.
void merge_regions(Run& run) {
  const OvParamBlock& params = run.params;
  if (params.outputs.coverage) {
    const auto build = params.code_is(OV_OP_COVERAGE) ? ov_exchange.Coverage_Build_Regions_By_Class
                                                      : ov_exchange.Coverage_Build_Regions;
    build(run.work);
    report_step(run);
  }
  if (!params.outputs.channels) return;
  ov_regbuild_cache(run.work);
  report_step(run);
}

bool has_regions(const OvParamBlock& params) {
  return params.area_result && params.builds_regions();
}

void build_regions(Run& run) {
  if (has_regions(run.params)) timed(run, "ov_regbuild", merge_regions);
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

void finish(Run& run) {
  const OverlayControlData& request = run.params.request;
  OvWorkArea& work = run.work;
  ov_run_conclude(work);
  print_end(run);
  // The work area is handed out last, once the run is concluded, and only if the caller gave both
  // a hook and a context.
  if (request.SaveWorkAreaHook && request.HookContext)
    request.SaveWorkAreaHook(request.HookContext, &work);
}

// Whoever counts steps expects those of the phases that a run without features passes over.
void report_skipped_phases(Run& run) {
  const OvParamBlock& params = run.params;
  // Must agree with the steps that the phases report themselves. An area run that cracks, neither
  // validates nor builds regions, gives 1 + 10 + 1 = 12: classification, planar core and
  // structure. The input has already reported its own step.
  int32_t steps = 1 + validates(params);  // with the classification
  if (params.cracks()) steps += kPlanarSteps;
  if (params.area_result) ++steps;
  if (has_regions(params)) steps += params.outputs.coverage + params.outputs.channels;
  ov_run_report_steps(run.work, steps);
}

// The input decides the course: it may complete the run by itself, or find no features. The store
// is printed and the regions are built only after complete_coverage, which may change the outputs
// they look at.
void process(Run& run) {
  timed(run, "ov_input", read_input);
  if (ends_with_input(run.params)) return;
  // Without features there is no store; the results are there, and empty.
  if (run.params.no_features) {
    report_skipped_phases(run);
    write_results(run);
  } else {
    overlay(run);
    write_results(run);
    complete_coverage(run);
    print_store(run);
    build_regions(run);
  }
  finish(run);
}

// ---- The start

// Some operations of the engine leave nothing but records in channels.
void check_outputs(const OvParamBlock& params) {
  // Thrown before any layer is read. A run without a result kind is allowed only if channels are
  // its sole output.
  if (params.result_kinds == 0 && !params.outputs.only_channels()) throw OV_OUTPUT_TYPE;
}

// What the input stage's run over the layers' boxes needs.
constexpr OvPhases kPhases = {
    .open_areas = ov_output_open_areas,
    .make_planar = ov_crack_cluster_boxes,
    .classify_areas = ov_classify_areas,
    .structure = [](OvWorkArea& work) { ov_structure_run(work, nullptr); },
    .write_areas = ov_output_write_areas,
    .close_areas = ov_output_close_areas,
};

void print_start(const OvWorkArea& work) {
  KN_Log_Print(work.log, "\n");
  KN_Log_Section(work.log, "START OVERLAY PROCESSOR");
}

// Runs one request from start to end. The empty group is noted in a local, because the parameters
// are out of reach once the guard returns.
KN_Status run_request(const OverlayControlData& request, int32_t track) {
  bool is_empty = false;
  const KN_Status status = ov_run_guarded(request, track, [&](OvWorkArea& work) {
    Run run{work, *work.params, track};
    // Tracks announce themselves before the control is loaded, so the request's own switch is
    // asked; track 0 does so after its control has been printed.
    if (track && request.LogSwitch && KN_Log_Enabled()) print_start(work);
    Ovproc_Load_Control(&request, run.params);
    check_outputs(run.params);
    if (request.LoadWorkAreaHook && request.HookContext)
      request.LoadWorkAreaHook(request.HookContext, &work);
    Ovproc_Print_Control(work);
    if (!track && ov_logging(work)) print_start(work);

    // The input stage calls back into later phases through this table, so it is set before
    // processing starts.
    work.phases = &kPhases;
    ov_yskip_init_levels(work);
    ov_exchange.SpatialDb_Connect(work);
    timed(run, "overlay", process);
    is_empty = run.params.dissolve_mode == kGroupEmpty;
  });
  // A failure takes precedence: the empty group is reported only if the run itself went well.
  return status.ok() && is_empty ? KN_Status{KN_KIND_PROCESSOR, OV_GROUP_EMPTY} : status;
}

}  // namespace

KN_Status Ovproc_Run(const OverlayControlData& request) {
  return run_request(request, 0);
}

KN_Status Ovproc_Run_Track(const OverlayControlData& request, int32_t track) {
  return run_request(request, track);
}
