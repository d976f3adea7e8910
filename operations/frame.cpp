/*
 * Holds what operations share: claiming a context, loading classes into images, running a request
 * and cleaning up after a failure. A context is claimed by its busy mark and by channel slot 1,
 * and either one keeps other operations out. Slot, memory cache, rank and busy mark are held by
 * objects whose destructors put the former state back, so leaving by an exception restores it too.
 * Loading opens the tables of an image, adds the features that are read and, in the complete
 * loaders, finishes the tables before a run uses them.
 */
#include "operations/frame.h"

#include <algorithm>

#include "glenvor/shapes.h"
#include "host/graph.h"
#include "host/progress.h"
#include "request/runs.h"
#include "runtime/channels.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"
#include "runtime/poll_interval.h"
#include "writers/graph_class.h"

namespace {

// Slots count from 1 but are stored from 0, so slot 1 is slots[0]. A number below 1 means that
// there is no slot.
constexpr int32_t kFirstSlot = 1;

// A nested call must not free the classes that the running operation works on. Work on one feature
// marks no context, but holds a slot.
bool is_idle(const KN_Context& context) {
  return !context.busy && !context.channels.slots[kFirstSlot - 1];
}

// Those that are closed already are gone: only the open records tell the context of one.
bool can_close(KN_OpenRecord record) {
  const KN_Context* context = KN_OpenRecords_Find(record);
  return context && is_idle(*context);
}

void close_classes(const KN_ClosedClasses& closed) {
  for (KN_Class* const& cls : closed.classes) {
    // The search finds the first entry with the same class. In {A, B, A} the third entry finds the
    // first one, so A is closed once.
    const bool repeated = std::find(closed.classes, &cls, cls) != &cls;
    if (!repeated && can_close(cls)) KN_Ignore(KN_Class_Close(cls));
  }
  // Looked up only after the single classes are closed, and results are ignored, so the status of
  // the failure itself is the one that stays.
  if (can_close(closed.all_of)) KN_Ignore(KN_Graph_CloseAllClasses(closed.all_of));
}

// Null when the calling thread's operation has it already.
KN_Context* take(KN_Context& context) {
  if (KN_ThisThread.operation == &context) return nullptr;
  // The exchange tests and marks in one step, so of two threads only one gets the context.
  if (context.busy.exchange(true)) throw KN_STATUS_BUSY;
  // Work on a single feature holds slot 1 without the mark. The context is marked before the slot
  // is looked at, and the mark is taken back when the slot turns out to be in use.
  if (!context.channels.slots[kFirstSlot - 1]) return &context;
  context.busy = false;
  throw KN_STATUS_BUSY;
}

}  // namespace

void KN_Require_Open(const KN_ClosedClasses& closed) {
  for (KN_Class* cls : closed.classes) KN_Optional(cls);
  if (closed.all_of) KN_Required(closed.all_of);
}

KN_Status KN_Operation_Failed(KN_Status status, const KN_ClosedClasses& closed) noexcept {
  // Closing comes first, and the status is passed on unchanged.
  close_classes(closed);
  if (KN_Log_Enabled()) KN_Log_Print_Both("Status %d/%d\n", status.kind, status.code);
  return status;
}

KN_CountedOperation::KN_CountedOperation() {
  ++KN_EngineState_Get().active_operations;
}

KN_CountedOperation::~KN_CountedOperation() {
  --KN_EngineState_Get().active_operations;
}

// For a nested call take answers null, and then neither the rest of this constructor nor the
// destructor changes the context. If take throws, the destructor does not run, so the mark of
// another operation stays.
KN_BusyContext::KN_BusyContext(KN_Context& context)
    : marked_(take(context)),
      role_(KN_ThisThread.operation, &context),
      upper_segments_(context.output.upper_segments),
      lower_segments_(context.output.lower_segments),
      last_poll_(KN_LastPoll) {
  if (!marked_) return;
  KN_Context_Forget_Grid(context);
  KN_LastPoll = clock_milliseconds();
}

KN_BusyContext::~KN_BusyContext() {
  if (!marked_) return;
  KN_Progress_End_Steps(*marked_);
  KN_Progress_Place_Steps(*marked_, 0, 0);
  KN_Interrupt_Allow(*marked_);
  marked_->output.upper_segments = upper_segments_;
  marked_->output.lower_segments = lower_segments_;
  KN_LastPoll = last_poll_;
  // Must be last: from here on another thread can claim the context, and everything before still
  // writes to it.
  marked_->busy = false;
}

// ---- Arguments

void KN_Require_Kind(KN_Class& cls, KN_FTYPE kind) {
  KN_Require_Kind(cls, kind,
                  kind == KN_FTYPE_AREA   ? KN_STATUS_NOT_AREAS
                  : kind == KN_FTYPE_LINE ? KN_STATUS_NOT_LINES
                                          : KN_STATUS_NOT_POINTS);
}

void KN_Require_Kind(KN_Class& cls, KN_FTYPE kind, KN_STATUS refusal) {
  KN_FTYPE found{};
  // A class whose type cannot be read gets the same refusal as one of the wrong kind.
  if (!KN_Class_Get_FeatureType(&cls, &found).ok() || found != kind) throw refusal;
}

// ---- Input

KN_OperationSlot::KN_OperationSlot(KN_Context& context)
    : busy_(std::in_place, context), context_(context), slot_(kFirstSlot) {
  open();
}

KN_OperationSlot::KN_OperationSlot(KN_Context& context, int32_t slot)
    : context_(context), slot_(slot) {
  open();
}

void KN_OperationSlot::open() {
  // Read before the new slot is created, so that the destructor can select it again.
  former_ = KN_ChannelCache_Current_Slot(context_);
  if (slot_ < kFirstSlot || KN_ChannelCache_Create(context_, slot_) < 0) throw KN_STATUS_BUSY;
}

KN_OperationSlot::~KN_OperationSlot() {
  if (busy_) KN_Progress_End_Steps(context_);  // a run inside an operation may find slot 1 free
  // The busy mark is a member and goes only after this body, so the context is still claimed while
  // its slot is destroyed.
  KN_ChannelCache_Destroy(context_, slot_);
  if (former_ >= kFirstSlot) KN_ChannelCache_Select(context_, former_);
}

KN_OperationMemory::KN_OperationMemory(KN_Context& context)
    : cache_(context.memory.cache), former_(cache_) {
  try {
    // If this throws, nothing has been assigned and the context keeps its former cache.
    cache_ = KN_MemoryCache_Create();
  } catch (const std::bad_alloc&) {
    throw KN_STATUS_NO_MEMORY_CACHE;
  }
}

KN_OperationMemory::~KN_OperationMemory() {
  KN_MemoryCache_Delete(cache_);
  cache_ = former_;
}

KN_LentRank::KN_LentRank(KN_Graph& graph, KN_Class& cls, uint32_t rank) : graph_(graph), cls_(cls) {
  KN_Check(KN_Graph_Swap_Class_Rank(graph, cls, rank, old_));
}

KN_LentRank::~KN_LentRank() {
  uint32_t lent;
  // Swaps the old rank back in; the lent one that comes out is of no use, and a destructor has no
  // way to report a failure.
  KN_Ignore(KN_Graph_Swap_Class_Rank(graph_, cls_, old_, lent));
}

KN_SearchArea KN_Search_In(const KN_Mbr& area) {
  int32_t* shape = nullptr;
  KN_Check(KN_Shape_Generate_Rectangle(area, &shape));
  // The search area takes over the generated shape.
  return KN_SearchArea(shape);
}

KN_SearchArea KN_Search_In(const KN_Mbr* area, const KN_Graph& graph) {
  return KN_Search_In(area ? *area : graph.params.extent);
}

int32_t KN_Load_Class(KN_ClassImage& image, KN_Class& cls, const KN_FeatureClass& description,
                      const KN_SearchArea& area, const KN_AddOptions& options) {
  KN_ClassImage_Open_Tables(image, *cls.graph, description.kind);
  return KN_Read_Class(cls, area, [&](const KN_Feature& feature) {
    KN_ClassImage_Add_Feature(image, description, feature, options);
  });
}

void KN_Load_Labels(KN_ClassImage& image, KN_Class& cls, const KN_FeatureClass& description,
                    const KN_SearchArea& area) {
  KN_ClassImage_Open_Tables(image, *cls.graph, description.kind);
  KN_Read_Class(cls, area, [&](const KN_Feature& label) {
    KN_ClassImage_Add_Feature(image, description, label, {.mode = KN_WRITE_IF_CHANGED});
    // Checked as each label arrives, so one with several points stops the whole load.
    if (KN_Shape_Read_Layout(label.shape).points != 1) throw KN_STATUS_NO_SUCH_FEATURE;
  });
}

KN_BlockPtr<KN_ClassImage> KN_Load_Only_Input(KN_Class& cls, const KN_Mbr* area, int32_t steps) {
  KN_Context& context = *cls.graph->context;
  KN_BlockPtr<KN_ClassImage> image = KN_New_Image(context);
  image->keeps_boxes = true;
  // Made before the steps are set, so a bad rectangle fails without starting any progress.
  const KN_SearchArea searched = KN_Search_In(area, *cls.graph);
  KN_Progress_Set_Steps(context, cls.graph, steps);
  KN_Load_Class(*image, cls, KN_Class_Describe(cls, 1), searched);
  KN_ClassImage_Finish_Tables(*image);
  KN_Progress_Steps_Completed(context, 1);
  return image;
}

bool KN_Load_Graph(KN_ClassImage& image, KN_Graph& graph, const KN_SearchArea& area,
                   KN_GraphParts parts, const KN_Admission& admits) {
  const int32_t classes = static_cast<int32_t>(KN_Graph_Class_List(graph).size());
  if (classes == 0) throw KN_STATUS_NO_CLASSES;
  const KN_FTYPE last_kind = parts == KN_GraphParts::all ? KN_FTYPE_POINT : KN_FTYPE_LINE;
  bool splits = false;
  KN_GraphClass cls(graph);
  for (int32_t number = 1; number <= classes; ++number) {
    cls.open(number);
    // Noted before classes are skipped by kind, so the answer covers the whole graph and not just
    // what was loaded.
    splits |= cls->name.type == KN_CLASS_ARCS;
    KN_FeatureClass description = KN_Class_Describe(*cls, number);
    // Relies on the numeric order of the kinds, in which points come after lines.
    if (description.kind > last_kind) continue;
    // Changing the kind in the description makes areas enter the image as lines, by their
    // outlines.
    if (parts == KN_GraphParts::lines_and_outlines) description.kind = KN_FTYPE_LINE;
    KN_ClassImage_Open_Tables(image, graph, description.kind);
    KN_Read_Class(*cls, area, [&](KN_Feature feature) {
      if (admits && !admits(number, feature)) return;
      KN_ClassImage_Add_Feature(image, description, feature, {.mode = KN_WRITE_IF_CHANGED});
    });
  }
  cls.close();
  KN_ClassImage_Finish_Tables(image);
  return splits;
}

// ---- A run and its results

void KN_Run_Request(const KN_OverlayRequest& request) {
  KN_Check(KN_Request_Run(request));
}

KN_BlockPtr<KN_OverlayRequest> KN_Run_Setup(KN_Setup setup, const KN_SetupInput& input) {
  // The context comes from the first image, which therefore must not be null.
  auto request = KN_New_Request(*input.images[0]->context);
  KN_Request_Setup(*request, setup, input);
  KN_Run_Request(*request);
  return request;
}
