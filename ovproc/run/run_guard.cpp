/*
 * Wraps a run body in one owner of its parameters and work area, and turns what the body throws
 * into an answer or a last word to the host. An OvprocStatEnum becomes the return value; a
 * KN_RunEnd is kept until the owner is gone and then goes to the abort hook. The other functions
 * are for bodies to call while their run is still alive.
 */
#include "ovproc/run/run_guard.h"

#include <memory>
#include <new>

#include "ovproc/base/exchange.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"

namespace {

struct RunOwner {
  // Stands before the work area and so is destroyed after it, because the work area points to
  // these parameters.
  std::unique_ptr<OvParamBlock> params;
  std::unique_ptr<OvWorkArea> work;

  ~RunOwner() {
    if (!work) return;
    // The run has its outcome by now: a service that fails while it is released cannot change it.
    try {
      ov_output_free_result_lists(*work);
    } catch (...) {
    }
  }
};

void run_owned(int32_t track, const OvRunBody& body) {
  RunOwner owner;
  owner.params.reset(new (std::nothrow) OvParamBlock{});
  if (!owner.params) throw OV_NO_PARAMS;
  owner.work.reset(new (std::nothrow) OvWorkArea);
  if (!owner.work) throw OV_NO_WORK_AREA;
  owner.work->params = owner.params.get();
  owner.work->log = KN_Log_Stream(track);
  body(*owner.work);
}

// Stops the clock also when the phase throws.
struct RunningClock {
  const char* name;
  ~RunningClock() { KN_ProfileClock_Stop(name); }
};

}  // namespace

KN_Status ov_run_guarded(const OverlayControlData& request, int32_t track, const OvRunBody& body) {
  KN_RunEnd end{};
  try {
    // The owner lives inside this call, so each handler below runs with everything released
    // already.
    run_owned(track, body);
    return KN_OK;
  } catch (const OvprocStatEnum failure) {
    if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "Status %d\n", failure);
    return {KN_KIND_PROCESSOR, failure};
  } catch (const KN_RunEnd& thrown) {
    end = thrown;
  }
  if (request.AbortHook) request.AbortHook(end.status);
  throw KN_Status{KN_KIND_PROCESSOR, end.status};
}

void ov_run_report_steps(OvWorkArea& work, int32_t steps) {
  const OverlayControlData& request = work.params->request;
  if (!request.StepsHook || !request.HookContext) return;
  if (const int32_t refusal = request.StepsHook(request.HookContext, steps))
    KN_Abnormal_Exit(refusal);
}

void ov_run_conclude(OvWorkArea& work) {
  const OvOutputs& outputs = work.params->outputs;
  KN_PoolSet_Release(work.pools);
  ov_exchange.SpatialDb_Disconnect(work);
  ov_output_put_in_place(work);
  if (outputs.channels) ov_output_write_report(work);
  ov_run_report_steps(work, 1);
}

void ov_run_timed(OvWorkArea& work, const char* clock, const OvRunBody& phase) {
  if (!ov_logging(work)) return phase(work);
  if (!KN_ProfileClock_Start(clock)) throw OV_CLOCK;
  // Made only once the clock has started, so a failed start stops nothing.
  const RunningClock running{clock};
  phase(work);
}
