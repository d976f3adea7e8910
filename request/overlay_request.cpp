/*
 * Fills the control block that the overlay processor reads, first with plain values and then with
 * the table of service functions. The constructor and any later reset go through the same routine,
 * which clears the block and builds it anew. Whatever a caller adjusts for one run therefore has
 * to be set after that routine.
 */
#include "request/overlay_request.h"

#include <algorithm>
#include <cstring>

#include "host/service_hooks.h"
#include "request/services.h"
#include "runtime/engine_state.h"

namespace {

void install_services(OverlayControlData& c) {
  c.StepsHook = KN_Service_Steps_Completed;
  c.SetRuleSwitchHook = KN_Service_Set_Rule_Switch;
  c.GetRuleSwitchHook = KN_Service_Get_Rule_Switch;
  c.AbortHook = KN_Service_Abort;
  c.DistressHook = KN_Service_Distress;
  c.InterruptHook = KN_Service_Interrupt;
  c.StepProgressHook = KN_Service_Step_Progress;
  c.StepProgressStreamHook = KN_Service_Step_Progress_To_Stream;
  c.RecordIdentityHook = KN_Service_Record_Identity;
  c.RecordRankHook = KN_Service_Record_Rank;
  c.GraphPrecisionHook = KN_Service_Graph_Precision;
  c.StoreCoordModelHook = KN_Service_Store_Coord_Model;
  c.StoreBaselineHook = KN_EngineState_Store_Memory_Baseline;
  c.AddRunStatsHook = KN_Service_Add_Run_Stats;
  c.LoadBaselineHook = KN_EngineState_Load_Memory_Baseline;
  c.SaveWorkAreaHook = KN_Service_Save_WorkArea;
  c.LoadWorkAreaHook = KN_Service_Load_WorkArea_Defaults;
  c.CountProcessedHook = KN_Service_Count_Processed;
  c.PrecisionKindHook = KN_Service_Precision_Kind;
  c.DecrementCounterHook = KN_Service_Decrement_Counter;
  c.NestingLevelHook = KN_Service_Nesting_Level;
  c.ListStorageHook = KN_Service_List_Storage;
  c.FindPointHook = KN_Service_Find_Point;
  c.IdToXYHook = KN_Service_Id_To_XY;
}

}  // namespace

KN_OverlayRequest::KN_OverlayRequest(KN_Context* context) : context(context) {
  KN_OverlayRequest_Set_Defaults(*this);
  // A request without a context still gets the full defaults, with a null hook context.
  if (!context) return;
  // This has to follow the defaults, which install the hook.
  if (context->progress.suppressed) control.StepsHook = nullptr;
  model = context->model;
}

// Only the control block is touched: the reference tables, seam counters, lent memory cache and
// model stay as they are.
void KN_OverlayRequest_Set_Defaults(KN_OverlayRequest& request) {
  OverlayControlData& c = request.control;
  // The copy is taken before the clearing, because both arrays that survive lie inside the block
  // that is wiped.
  const OverlayControlData kept = c;
  c = {};
  std::memcpy(c.OutputRoot, kept.OutputRoot, sizeof c.OutputRoot);
  std::memcpy(c.RuleType, kept.RuleType, sizeof c.RuleType);

  // Fields that are not set from here on stay as the clearing left them.
  c.DangleDistance = -1;
  std::ranges::fill(c.Weight, 1.0);
  std::ranges::fill(c.Rank, 1);
  std::ranges::fill(c.FeatureType, KN_OUTPUT_NONE);
  c.ChannelOutput = c.ArcRefsOutput = c.NodeRefsOutput = 1;
  c.LogSwitch = 1;
  c.CrackRetryMode = OV_RETRY_WITH_TOLERANCE;
  c.ProcessorOption = -1;
  c.PointPreference = OV_PREFER_NONE;
  c.Reserved = 2;
  c.HookContext = request.context;
  install_services(c);
}
