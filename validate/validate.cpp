// The validation of a graph: load, integrate, check, and merge the errors found with the host's.

#include "glenvor/validate.h"

#include "host/graph.h"
#include "host/progress.h"
#include "host/shape_dump.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "validate/find_errors.h"
#include "validate/load.h"
#include "validate/merge_errors.h"
#include "validate/report.h"
#include "writers/graph_class.h"

namespace {

using enum KN_ErrorMerge;

// Foretells the progress steps of find_and_merge, so a change there needs one here. With
// KN_NEEDS_STEP_1 alone and no open area class, it is 16 + 5 and the merge steps of areas, lines
// and points.
int32_t steps_of(const KN_Validation& validation) {
  constexpr int32_t kIntegration = 16, kRegions = 2, kLineStep = 5, kCrackedStep = 15;
  const uint32_t needs = validation.rules.needs;
  int32_t steps = kIntegration + KN_Validate_Merge_Steps(areas);
  if (validation.features().kind(KN_FTYPE_AREA).open) steps += kRegions;
  if (needs) steps += KN_Validate_Merge_Steps(lines) + KN_Validate_Merge_Steps(points);
  if (needs & KN_NEEDS_STEP_1) steps += kLineStep;
  if (needs & KN_NEEDS_STEP_2) steps += kCrackedStep;
  if (needs & KN_NEEDS_STEP_3) steps += kCrackedStep;
  if (needs & KN_NEEDS_WHOLE_AREAS) steps += KN_Validate_Merge_Steps(whole_areas);
  return steps;
}

void find_and_merge(KN_Validation& validation) {
  KN_IntegratedGraph integrated;
  KN_Validate_Integrate(validation, integrated);
  KN_Validate_Merge_Errors(validation, areas);
  // Without rules the work ends with the area errors of the integration, and steps_of adds no more
  // for it either.
  if (validation.rules.rules.empty()) return;
  // Uses what KN_Validate_Integrate has put into `integrated`, so the two cannot change places.
  KN_Validate_Second_Phase(validation, integrated);
  KN_Validate_Merge_Errors(validation, lines);
  KN_Validate_Merge_Errors(validation, points);
  if (validation.whole.known) KN_Validate_Merge_Errors(validation, whole_areas);
}

void validate(KN_Validation& validation, const int32_t* area) {
  KN_Graph& graph = validation.graph;
  const KN_ErrorClasses numbers = KN_Validate_Find_Error_Classes(validation);
  KN_Validate_Load(validation, area, numbers);
  // Comes after loading, because steps_of asks which feature classes are open.
  KN_Progress_Set_Steps(validation.context, &graph, steps_of(validation));
  KN_Progress_Steps_Completed(validation.context, 1);

  // In the order of the error kinds: entry 0 belongs to KN_FTYPE_AREA_ERROR, entry 1 to the kind
  // after it. They must last until merging is over, since the validation is lent pointers to them.
  KN_GraphClass error_classes[] = {KN_GraphClass(graph), KN_GraphClass(graph),
                                   KN_GraphClass(graph)};
  for (int32_t i = 0; i < std::ssize(numbers); ++i) {
    // A class number of 0 means that there is no class for this kind of error.
    if (!numbers[i]) continue;
    error_classes[i].open(numbers[i]);
    KN_Validate_Lend_Error_Class(validation, KN_FTYPE_AREA_ERROR + i, &*error_classes[i]);
  }
  find_and_merge(validation);
  // Reached when merging has succeeded. It also closes entries that were not opened.
  for (KN_GraphClass& cls : error_classes) cls.close();
}

// The limit can be reported from two sides: by the engine when KN_Validate_Add_Error counts, or by
// the processor during a run.
bool stops_at_limit(KN_Status status) {
  return status == KN_Status{KN_KIND_ENGINE, KN_STATUS_ERROR_LIMIT} ||
         status == KN_Status{KN_KIND_PROCESSOR, OV_ERROR_LIMIT};
}

void validate_graph(const int32_t* area, KN_Graph& graph, KN_RuleInstance** rules,
                    int32_t error_limit, std::ostream* report) {
  KN_Context& context = *graph.context;
  const KN_OperationSlot slot(context);
  if (KN_Shape_Read_Layout(area).kind != KN_SHAPE_POLYGON) throw KN_STATUS_SHAPE_TYPE;
  if (KN_Log_Enabled()) KN_Shape_Dump(area);
  // The tally lives in the context and outlasts a validation. Errors of an earlier one would
  // otherwise count towards this limit.
  context.validation.errors = 0;
  context.validation.error_limit = error_limit;

  KN_Validation validation{graph, context};
  KN_Validate_Register_Rules(validation.rules, rules,
                             static_cast<int32_t>(KN_Graph_Class_List(graph).size()));
  // The validation is declared outside the block, so its errors can still be read for the report
  // after the failure. The failure itself is passed on.
  try {
    validate(validation, area);
  } catch (...) {
    if (report && stops_at_limit(KN_Exception_Status()))
      KN_Validate_Error_Parentage_Report_Stream(*report, validation);
    throw;
  }
  // After a success nothing goes to `report`; the parentage report is then made for the log alone.
  if (!KN_Log_Enabled()) return;
  KN_Validate_Error_Parentage_Report(validation);
  KN_ProfileClock_Print_Report();
}

}  // namespace

KN_Status KN_Graph_Validate(const int32_t* area, KN_Graph* graph, KN_RuleInstance** rules,
                            int32_t error_limit, std::ostream* report) {
  return KN_Run_Operation(
      [&] {
        KN_Log_Operation_Banner("KN_Graph_Validate");
        validate_graph(area, KN_Required(graph), rules, error_limit, report);
      },
      {.all_of = graph});
}
