#include "operations/frame.h"

#include "glenvor/shapes.h"
#include "host/feature_loop.h"
#include "ovproc/run/run.h"
#include "runtime/channels.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kFirstSlot = 1;

// A nested call, from a callback of the operation that holds the slot, must not free the classes
// that this one works on.
void close_idle(KN_Class* cls) {
  if (cls && !cls->graph->context->channels.slots[kFirstSlot - 1]) KN_Class_Close(cls);
}

}  // namespace

KN_Status KN_Operation_Failed(KN_Status status, const KN_ClosedClasses& closed) noexcept {
  close_idle(closed.first);
  if (closed.second != closed.first) close_idle(closed.second);
  if (KN_Log_Enabled()) KN_Log_Print_Both("Status %d/%d\n", status.kind, status.code);
  return status;
}

KN_CountedOperation::KN_CountedOperation() {
  ++KN_EngineState_Get().active_operations;
}

KN_CountedOperation::~KN_CountedOperation() {
  --KN_EngineState_Get().active_operations;
}

// ---- Arguments

KN_Class& KN_Required(KN_Class* cls) {
  if (!cls) throw KN_STATUS_NULL_CLASS;
  return *cls;
}

void KN_Require_Kind(KN_Class& cls, KN_FTYPE kind) {
  KN_FTYPE found{};
  if (!KN_Class_Get_FeatureType(&cls, &found).ok() || found != kind)
    throw kind == KN_FTYPE_AREA ? KN_STATUS_NOT_AREAS : KN_STATUS_NOT_LINES;
}

// ---- Input

KN_OperationSlot::KN_OperationSlot(KN_Context& context) : context_(context) {
  if (KN_ChannelCache_Create(context, kFirstSlot) < 0) throw KN_STATUS_CHANNEL_OPEN;
}

KN_OperationSlot::~KN_OperationSlot() {
  KN_ChannelCache_Destroy(context_, kFirstSlot);
}

KN_SearchArea KN_Search_In(const KN_Mbr& area) {
  int32_t* shape = nullptr;
  KN_Check(KN_Shape_Generate_Rectangle(area, &shape));
  return KN_SearchArea(shape);
}

KN_SearchArea KN_Search_In(const KN_Mbr* area, const KN_Graph& graph) {
  return KN_Search_In(area ? *area : graph.params.extent);
}

int32_t KN_Load_Class(KN_ClassImage& image, KN_Class& cls, const KN_FeatureClass& description,
                      const KN_SearchArea& area) {
  KN_Context& context = *image.context;
  KN_ClassImage_Open_Tables(image, *cls.graph, description.kind);
  void* iterator = nullptr;
  KN_Check(area ? KN_Area_Get_Feature_Iterator(&context, area.get(), cls.handle,
                                               KN_RETRIEVAL_ENVELOPE, &iterator)
                : KN_Table_Get_Feature_Iterator(&context, cls.handle, &iterator));
  int32_t features = 0;
  KN_For_Each_Feature(context, iterator, [&](const KN_Feature& feature) {
    KN_ClassImage_Add_Feature(image, description, feature);
    ++features;
  });
  return features;
}

// ---- A run and its results

void KN_Run_Request(const KN_OverlayRequest& request) {
  const int32_t status = Ovproc_Run(request.control);
  if (status != 0) throw KN_Status{KN_KIND_PROCESSOR, status};
}
