/*
 * Rejects a null overlay request, overwrites its tile clipping and baseline hooks in place, and
 * runs it under the engine's guard.
 */
#include "ovproc/run/run.h"
#include "runtime/engine_state.h"
#include "runtime/status.h"

KN_Status KN_OVPROC_Overlay(OverlayControlData* request) {
  if (!request) return {KN_KIND_PROCESSOR, OV_REQUEST_LAYERS};
  request->ClipToTileLayer = 0;
  request->StoreBaselineHook = KN_EngineState_Store_Memory_Baseline;
  request->LoadBaselineHook = KN_EngineState_Load_Memory_Baseline;
  return KN_Guarded([=] { return Ovproc_Run(*request); });
}
