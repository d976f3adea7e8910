/*
 * Creates and destroys the record that the engine keeps for a host, and holds the exported
 * functions that read and change its settings. The accessors that use the context pass through
 * with_context, which turns the untyped pointer into a KN_Context and runs a small change inside
 * KN_Guarded. Functions with a status hand the outcome back, the others drop it. Graphs, classes
 * and the context itself are also entered as open records, and the destructor withdraws them
 * before their memory goes.
 */
#include "runtime/context.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

#include "runtime/open_records.h"

namespace {

// Hands the context to `change`; KN_STATUS_NULL_ITEM when the host gave none.
template <class Change>
KN_Status with_context(void* context, Change&& change) {
  // A null context is answered here, before KN_Required_Context is asked to look at it.
  if (!context) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  return KN_Guarded([&] {
    change(KN_Required_Context(context));
    return KN_OK;
  });
}

// For calls without an answer.
template <class Change>
void with_context_if_any(void* context, Change&& change) {
  // The callers return nothing, so a failure shows merely as a call without effect.
  KN_Ignore(with_context(context, change));
}

// Those of M values and identifiers.
constexpr std::initializer_list<int32_t> kMethodsWithoutMeans = {
    KN_ADJUST_MAXIMUM, KN_ADJUST_SOURCE, KN_ADJUST_NONE,
    KN_ADJUST_OTHERS,  KN_ADJUST_SPREAD, KN_ADJUST_DEFAULT};

// Stores an adjustment method if it is one of the allowed.
KN_Status set_method(void* context, int32_t KN_ContextSettings::*field, int32_t method,
                     std::initializer_list<int32_t> allowed, KN_STATUS refusal) {
  // The method is checked before the context, so a method outside the list gets `refusal` even
  // with a null context, and the stored method stays as it was.
  if (std::find(allowed.begin(), allowed.end(), method) == allowed.end()) {
    return {KN_KIND_ENGINE, refusal};
  }
  return with_context(context, [&](KN_Context& c) { c.settings.*field = method; });
}

}  // namespace

KN_Context::KN_Context() {
  settings.params.extent = KN_EMPTY_MBR;
  KN_Context_Forget_Grid(*this);
  // Entered last, so that an exception from the steps above leaves no record of a context that was
  // never finished.
  KN_OpenRecords_Add(this, *this);
}

// The body runs before the members are destroyed, so the graph and class pointers are still valid
// when their records are withdrawn. The run settings are an untyped pointer that no member
// destructor frees, hence the last call.
KN_Context::~KN_Context() {
  KN_OpenRecords_Remove(this);
  for (const KN_Graph* graph : graphs) KN_OpenRecords_Remove(graph);
  for (const KN_Class* cls : classes) KN_OpenRecords_Remove(cls);
  KN_Context_Forget_Grid(*this);
}

void KN_Context_Forget_Grid(KN_Context& context) {
  context.model = {};
  // A default mapping has scale 0; -1 is the mark for no run yet.
  context.model.xy.scale = -1;
  // The pointer is cleared before its block is freed, so a second call, such as the destructor's,
  // finds null and frees nothing twice.
  if (context.run_settings) context.free_run_settings(std::exchange(context.run_settings, nullptr));
}

KN_Graph* KN_Context_Add_Graph(KN_Context& context) {
  auto graph = std::make_unique<KN_Graph>();
  graph->context = &context;
  graph->params.extent = KN_EMPTY_MBR;
  return KN_OpenRecords_Append(context, context.graphs, std::move(graph));
}

void KN_Context_Set_Precision(void* context, KN_OPTION precision) {
  with_context_if_any(context, [=](KN_Context& c) { c.settings.precision = precision; });
}

KN_Status KN_Context_Set_ClusterPointTypePreference(void* context, KN_OPTION preference) {
  return with_context(context, [=](KN_Context& c) { c.settings.point_preference = preference; });
}

void KN_Context_Set_ContextMbr(void* context, const KN_Mbr* extent) {
  if (extent)
    with_context_if_any(context, [=](KN_Context& c) { c.settings.params.extent = *extent; });
}

void KN_Context_Set_Params(void* context, const KN_ContextParams* params) {
  if (!params) return;
  with_context_if_any(context, [=](KN_Context& c) {
    // Replaces the whole block, including an extent set earlier through KN_Context_Set_ContextMbr.
    // The host's text may fill its array without an end, so the last character is overwritten.
    c.settings.params = *params;
    *std::rbegin(c.settings.params.text) = '\0';
  });
}

void KN_Context_Get_Params(void* context, KN_ContextParams* params) {
  if (params) with_context_if_any(context, [=](KN_Context& c) { *params = c.settings.params; });
}

void KN_Context_Get_Process_Stats(void* context, KN_ProcessStats** stats) {
  if (!stats) return;
  *stats = nullptr;
  // The answer points into the context: it is lost when the context closes, and the next call
  // overwrites it. With a null context the host keeps the null stored above.
  with_context_if_any(context, [=](KN_Context& c) {
    c.stats = {c.progress.steps_total,    c.progress.steps_done,    c.counts.features_loaded,
               c.counts.features_updated, c.counts.features_added,  c.counts.features_deleted,
               c.counts.processed,        c.counts.segment_estimate};
    *stats = &c.stats;
  });
}

void KN_Context_Set_FastFunctionStartup(void* context) {
  with_context_if_any(context, [](KN_Context& c) { c.settings.fast_start = true; });
}

KN_Status KN_Context_Set_Z_AdjustmentMethod(void* context, int32_t method) {
  // Z accepts the two mean methods that M and point identifiers refuse, but not KN_ADJUST_NONE,
  // which those accept.
  return set_method(context, &KN_ContextSettings::z_method, method,
                    {KN_ADJUST_RANKED_MEAN, KN_ADJUST_MAXIMUM, KN_ADJUST_MEAN, KN_ADJUST_SOURCE,
                     KN_ADJUST_OTHERS, KN_ADJUST_SPREAD, KN_ADJUST_DEFAULT},
                    KN_STATUS_Z_METHOD);
}

KN_Status KN_Context_Set_M_AdjustmentMethod(void* context, int32_t method) {
  return set_method(context, &KN_ContextSettings::m_method, method, kMethodsWithoutMeans,
                    KN_STATUS_M_METHOD);
}

KN_Status KN_Context_Set_PID_AdjustmentMethod(void* context, int32_t method) {
  return set_method(context, &KN_ContextSettings::point_id_method, method, kMethodsWithoutMeans,
                    KN_STATUS_POINT_ID_METHOD);
}

void KN_Context_Set_ForceValidateRegionUpdate(void* context, bool force) {
  with_context_if_any(context, [=](KN_Context& c) { c.settings.force_region_update = force; });
}

// Does not look at the context, so the answer is the same for null.
KN_GEOMETRY_STATUS KN_Context_Get_GeometryStatus(void*) {
  return KN_GEOMETRY_UNKNOWN;
}

KN_Status KN_Set_ParallelProcessingFactor(void* context, int32_t factor) {
  return with_context(context, [=](KN_Context& c) { c.settings.parallel_factor = factor; });
}

KN_Status KN_Get_ParallelProcessingFactor(void* context, int32_t* factor) {
  // Checked before the context; if the context is then refused, *factor keeps its old value.
  if (!factor) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  return with_context(context, [=](KN_Context& c) { *factor = c.settings.parallel_factor; });
}

// This function and those after it keep no state: sizes and graph are ignored, even when null, and
// coordinates come back unchanged.
KN_Status KN_Context_Set_OverlayAllocSize(void*, int32_t) {
  return KN_OK;
}
KN_Status KN_Context_Set_OverlayPhysicalAllocSize(void*, int32_t) {
  return KN_OK;
}
KN_Status KN_Initialize_Coordinate_Adaptation(KN_Graph*) {
  return KN_OK;
}
double KN_X_Adapt(double x) {
  return x;
}
double KN_Y_Adapt(double y) {
  return y;
}
