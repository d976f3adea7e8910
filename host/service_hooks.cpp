#include "host/service_hooks.h"

#include "host/callbacks.h"
#include "host/class_image.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "ovproc/base/coords.h"
#include "ovproc/base/work_area.h"
#include "runtime/locks.h"

namespace {

constexpr int32_t kMostProcessed = 2'147'482'647;  // leaves room for one more batch of 1,000

KN_Context& context_of(void* context) {
  if (!context) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_NULL_CONTEXT};
  return *static_cast<KN_Context*>(context);
}

const KN_ClassImage& image_of(void* image) {
  if (!image) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_NULL_CLASS_IMAGE};
  return *static_cast<KN_ClassImage*>(image);
}

// 0, or why the feature has no entry.
int32_t find_record(void* image, int32_t record, int32_t kind, const KN_IdEntry*& entry) {
  if (kind != KN_FTYPE_AREA && kind != KN_FTYPE_LINE && kind != KN_FTYPE_POINT)
    return OV_NO_SUCH_KIND;
  entry = KN_IdMap_Find_Record(image_of(image).kind(kind).ids, record);
  return entry ? 0 : OV_NO_SUCH_FEATURE;
}

const KN_ClassName* class_entry(void* image, const KN_IdEntry& entry) {
  const KN_Graph* graph = image_of(image).graph;
  return graph ? KN_Graph_Class_Entry(*graph, entry.class_number) : nullptr;
}

}  // namespace

// ---- The host

int32_t KN_Service_Steps_Completed(void* context, int32_t steps) {
  return KN_Progress_Advance(context_of(context), steps, true).code;
}

void KN_Service_Abort(int32_t code) {
  throw KN_Status{KN_KIND_PROCESSOR, code};
}

int32_t KN_Service_Distress(int32_t code, void* image) {
  KN_Context& context = *image_of(image).context;
  const KN_ContextProgress reported = context.progress;
  if (reported.steps_done >= reported.steps_total) KN_Progress_End_Steps(context);
  const KN_Status answer = KN_Host_Call_Or(
      KN_OK, context, KN_Callback::Distress_Report, KN_Status{KN_KIND_PROCESSOR, code},
      KN_Graph_Handle(image_of(image).graph), reported.steps_done, reported.steps_total);
  if (!answer.ok()) return answer.code;
  return code == OV_OUT_OF_MEMORY ? code : 0;
}

int32_t KN_Service_Interrupt(void* image) {
  return KN_Interrupt_Ask(image_of(image)).code;
}

int32_t KN_Service_Step_Progress(void* image, int32_t step, int32_t steps, int32_t processed,
                                 int32_t total) {
  return KN_Service_Step_Progress_To_Stream(KN_Log_Stream(), image, step, steps, processed, total);
}

int32_t KN_Service_Step_Progress_To_Stream(FILE* log, void* image, int32_t step, int32_t steps,
                                           int32_t processed, int32_t total) {
  return KN_Progress_Step(log, image_of(image), step, steps, processed, total).code;
}

// ---- The input

int32_t KN_Service_Record_Identity(void* image, int32_t record, int32_t kind, int64_t* fid,
                                   int32_t* class_number, const KN_ClassName** class_name,
                                   int32_t* class_type) {
  const KN_IdEntry* entry = nullptr;
  if (const int32_t status = find_record(image, record, kind, entry)) return status;
  const KN_ClassName* name = class_entry(image, *entry);
  if (!name) return OV_NO_SUCH_FEATURE;
  *fid = entry->id;
  *class_number =
      kind == KN_FTYPE_AREA && name->type == KN_CLASS_POLYGONS ? 0 : entry->class_number;
  *class_name = name;
  *class_type = name->type;
  return 0;
}

int32_t KN_Service_Record_Rank(void* image, int32_t record, int32_t kind, int32_t* rank) {
  const KN_IdEntry* entry = nullptr;
  if (const int32_t status = find_record(image, record, kind, entry)) return status;
  const KN_Graph* graph = image_of(image).graph;
  *rank = graph ? KN_Graph_Class_Rank(*graph, entry->class_number) : 1;
  return 0;
}

int32_t KN_Service_Graph_Precision(void* image, double* xy_scale, double* false_x, double* false_y,
                                   double* z_scale, double* false_z, double* m_scale,
                                   double* false_m) {
  const KN_ClassImage& input = image_of(image);
  if (!input.graph) return OV_GRAPH_NO_PARAMS;
  const KN_GraphParams& params = input.graph->params;
  if (KN_Mbr_Is_Empty(params.extent)) return OV_GRAPH_EXTENT_EMPTY;
  if (params.xy_tolerance <= 0) return OV_GRAPH_TOLERANCE;
  if (params.xy_scale == 0) return OV_GRAPH_XY_SCALE;
  if (!input.z.empty() && params.z_scale == 0) return OV_GRAPH_Z_SCALE;
  if (!input.m.empty() && params.m_scale == 0) return OV_GRAPH_M_SCALE;
  *xy_scale = params.xy_scale;
  *false_x = params.x_origin;
  *false_y = params.y_origin;
  *z_scale = params.z_scale;
  *false_z = params.z_origin;
  *m_scale = params.m_scale;
  *false_m = params.m_origin;
  return 0;
}

// ---- The context

int32_t KN_Service_Set_Rule_Switch(void* context, int32_t value) {
  return context_of(context).validation.rule_switch = value != 0;
}

int32_t KN_Service_Get_Rule_Switch(void* context) {
  return context_of(context).validation.rule_switch;
}

int32_t KN_Service_Store_Coord_Model(void* context, const OvCoordConversion* model) {
  context_of(context).model = *model;
  return 0;
}

void KN_Service_Save_WorkArea(void* context, OvWorkArea* work) {
  KN_Context& kept = context_of(context);
  if (!kept.run_settings) {
    kept.run_settings = new OvRunSettings;
    kept.free_run_settings = [](void* settings) { delete static_cast<OvRunSettings*>(settings); };
  }
  *static_cast<OvRunSettings*>(kept.run_settings) = {work->frame, work->grid, work->labels};
}

void KN_Service_Load_WorkArea_Defaults(void* context, OvWorkArea* work) {
  const void* settings = context_of(context).run_settings;
  if (!settings) return;
  const auto& kept = *static_cast<const OvRunSettings*>(settings);
  work->frame = kept.frame;
  work->grid = kept.grid;
  work->labels = kept.labels;
}

int32_t KN_Service_Count_Processed(void* image, int32_t count) {
  int32_t& processed = image_of(image).context->counts.processed;
  if (processed < kMostProcessed) processed += count;
  return 0;
}

int32_t KN_Service_Precision_Kind(void* context) {
  const bool single = context_of(context).settings.precision == KN_OPTION_PRECISION_SINGLE;
  return ov_precision_kind(single ? KN_OPTION_PRECISION_SINGLE : KN_OPTION_PRECISION_DOUBLE);
}

int32_t KN_Service_Decrement_Counter(void* context) {
  const KN_LockGuard counter(KN_CounterLock);
  int32_t& last = context_of(context).buffer.circle_counter;
  if (last == INT32_MIN) last = 0;  // the numbers begin anew
  return --last;
}
