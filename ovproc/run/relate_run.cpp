/*
 * Runs the input, the planar step and the classification for a relation request, then lets the
 * relation passes write what they find. Control and markers are set up first, because the input
 * and all later phases read them from the shared work area. The whole sequence runs inside the
 * guard; only the opening rule is printed before it.
 */
#include "ovproc/run/relate_run.h"

#include "ovproc/base/exchange.h"
#include "ovproc/classify/classify.h"
#include "ovproc/crack/crack.h"
#include "ovproc/input/input.h"
#include "ovproc/output/relation_passes.h"
#include "ovproc/output/results.h"
#include "ovproc/run/run_guard.h"
#include "runtime/log.h"

namespace {

// Asks the request itself for the log switch, since no parameters are loaded yet.
void print_start(const OverlayControlData& request) {
  constexpr const char* kRule = "_________________________________________________\n";
  if (request.LogSwitch && KN_Log_Enabled()) KN_Log_Print_Both("%s%s", kRule, kRule);
}

void classify(OvWorkArea& work) {
  const OvPlanarOptions options{.repels = false,
                                .merges_unstable = false,
                                .logs_status = false,
                                .progress = ov_run_report_steps};
  ov_crack_cluster(work, options);
  // The current kind must be set by now; every kind but areas takes the line classification.
  if (work.params->current == OvKind::area)
    ov_classify_areas_relate(work);
  else
    ov_classify_lines(work);
  ov_relate_report_pairs(work);
  ov_run_report_steps(work, 1);
}

void print_end(OvWorkArea& work) {
  if (!ov_logging(work)) return;
  KN_Log_Print_Both("\n\n");
  KN_Log_Section(work.log, "MEMORY");
  KN_Log_Print_Both("\n");
  KN_Memory_Print_Stats(work.pools);
  KN_Log_Section(work.log, "Y-BONE");
  ov_yskip_print_stats(work);
}

}  // namespace

KN_Status Ovproc_Run_Relate(const OverlayControlData& request, OvRelateCode code) {
  print_start(request);
  return ov_run_guarded(request, 0, [&](OvWorkArea& work) {
    OvParamBlock& params = *work.params;
    Ovproc_Load_Control(&request, params);
    Ovproc_Print_Control(work);
    ov_relate_set_markers(params, code);
    ov_yskip_init_levels(work);
    ov_exchange.SpatialDb_Connect(work);

    ov_input_run(work);
    ov_run_report_steps(work, 1);
    // Without features there is nothing to classify, but the passes still run.
    if (!params.no_features) classify(work);
    ov_relate_run_passes(work, code);

    ov_run_conclude(work);
    print_end(work);
  });
}
