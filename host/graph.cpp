/*
 * Opens and closes graphs and classes through the host's callbacks, and reads class numbers,
 * weights and ranks from a graph's class list. Records are made before the host is asked, so a
 * refused graph or class still has a record to close. Closing goes to the host first and drops the
 * record only when the host agrees. A graph closed before its classes moves to the closed graphs
 * until the last of them is gone. Copies of graphs share the host's handle but have a class list
 * of the engine's, and closing them does not call the host.
 */
#include "host/graph.h"

#include <algorithm>
#include <cfenv>
#include <memory>
#include <utility>

#include "host/callbacks.h"
#include "ovproc/base/coords.h"
#include "ovproc/base/tolerances.h"
#include "runtime/open_records.h"

namespace {

constexpr KN_Status engine_status(KN_STATUS code) {
  return {KN_KIND_ENGINE, code};
}

// A rank of 0 means that none was given, and is read as 1.
constexpr uint32_t kHighestRank = 63;
// Weights run from 1 to this, and 0 again stands for 1.
constexpr double kGreatestWeight = 10;

// Opening and closing run host code that may change the floating-point environment before it
// throws.
template <class Body>
KN_Status host_session(Body&& body) noexcept {
  try {
    return body();
  } catch (...) {
    std::fesetenv(FE_DFL_ENV);
    return KN_Exception_Status(KN_STATUS_BOOKKEEPING_MEMORY);
  }
}

template <class Item>
Item* append_new(KN_PtrList<Item>& list, std::unique_ptr<Item> item) {
  // The item is released only once the list has it, so it is freed if appending throws.
  KN_PtrList_Append(list, item.get());
  return item.release();
}

// The engine's own class list that a graph copy shows; null for a graph whose list is the host's.
KN_PtrList<KN_ClassName>* own_class_list(const KN_Graph& graph) {
  // The address of the array is the only mark of such a list, so a graph has to follow its list
  // whenever the array moves.
  for (KN_PtrList<KN_ClassName>* list : graph.context->class_arrays)
    if (list->items == graph.classes) return list;
  return nullptr;
}

bool has_open_class(const KN_Context& context, const KN_Graph* graph) {
  return std::any_of(context.classes.begin(), context.classes.end(),
                     [graph](const KN_Class* cls) { return cls->graph == graph; });
}

// What the host never gave out is not handed back to it: a graph may have been refused half-way. A
// host that gave a class list has opened the graph, though its handle may be null.
KN_Status return_to_host(const KN_Graph& graph) {
  const KN_Context& context = *graph.context;
  KN_Status status = KN_OK;
  if (graph.handle || graph.classes)
    status = KN_Host_Call(context, KN_Callback::Graph_Close, graph.handle);
  // Freed only after a successful close. On any failure the caller keeps the graph's record.
  if (status.ok() && graph.classes)
    status = KN_Host_Call(context, KN_Callback::Graph_Free_Classes, graph.classes);
  return status;
}

void free_graph(KN_Context& context, KN_PtrList<KN_Graph>& list, KN_Graph* graph) {
  // Progress must not go on pointing to a graph that is about to be freed.
  if (context.progress.graph == graph) context.progress.graph = nullptr;
  KN_PtrList_Remove(list, graph);
}

// The record stays for as long as classes point to it, without what the host has taken back.
void end_graph(KN_Context& context, KN_Graph* graph) {
  graph->classes = nullptr;
  graph->handle = nullptr;
  const bool kept = has_open_class(context, graph);
  // Goes into the closed graphs before it leaves the open ones, so that one of the lists holds it
  // throughout.
  if (kept) KN_PtrList_Append(context.closed_graphs, graph);
  KN_OpenRecords_Remove(graph);
  if (kept)
    KN_PtrList_Detach(context.graphs, graph);
  else
    free_graph(context, context.graphs, graph);
}

// Tiles reach some tolerances beyond their borders. A tolerance that is lost in the rounding of
// coordinates would not take them there, so it is raised as runs raise it: they work on the finest
// grid that the extent allows where the graph's is too coarse for the tolerance.
void raise_tolerance(KN_GraphParams& params) {
  // Stays 0 when no grid is found, and then raises nothing.
  double least = 0;
  try {
    ov_tol_for_extent(params.extent, ov_precision_kind(KN_OPTION_PRECISION_FULL), least);
  } catch (const OvprocStatEnum) {  // no grid suits the extent; the runs will tell
  }
  // The smaller bound counts. If the extent gives 0.002 and the graph's grid 0.001, a tolerance of
  // 0.0005 becomes 0.001 and one of 0.01 stays. A tolerance of 0 or less is left as it is.
  least = std::min(least, kMinXYGridTolerance / params.xy_scale);
  if (params.xy_tolerance > 0) params.xy_tolerance = std::max(params.xy_tolerance, least);
}

}  // namespace

// ---- Graphs

KN_Status KN_Graph_Open(void* handle, const KN_GraphName& name, KN_Graph** graph) {
  return host_session([&] {
    KN_Context& context = KN_Required_Context(handle);
    if (!graph) return engine_status(KN_STATUS_NULL_ITEM);
    // The caller gets the record even if the host refuses a later step, and closes it as usual.
    // What was not obtained is still null then, which tells the closing what to hand back.
    KN_Graph& opened = *(*graph = KN_Context_Add_Graph(context));
    opened.context = &context;
    opened.name = name;

    // The later calls need the handle that this one fills in, and each is made only if those
    // before it succeeded.
    KN_Status status = KN_Host_Call(context, KN_Callback::Graph_Open, name, &opened.handle);
    if (status.ok())
      status = KN_Host_Call(context, KN_Callback::Graph_Get_Params, opened.handle, &opened.params);
    raise_tolerance(opened.params);
    if (status.ok())
      status =
          KN_Host_Call(context, KN_Callback::Graph_Get_Classes, opened.handle, &opened.classes);
    return status;
  });
}

KN_Status KN_Graph_Close(KN_Graph* graph) {
  return host_session([&] {
    if (!graph) return engine_status(KN_STATUS_NULL_ITEM);
    // The pointer is looked up before anything is read through it, since the graph may be closed
    // already.
    KN_Context* context = KN_OpenRecords_Find(graph);
    if (!context) return engine_status(KN_STATUS_NOT_IN_LIST);
    // Has to be found now, because ending the graph clears the pointer by which the list is
    // recognised.
    KN_PtrList<KN_ClassName>* const own_list = own_class_list(*graph);
    if (!own_list) {
      const KN_Status status = return_to_host(*graph);
      // The graph stays open and recorded when the host refuses.
      if (!status.ok()) return status;
    }
    end_graph(*context, graph);
    // The list goes last, when no record of this graph shows it any more.
    if (own_list) KN_PtrList_Remove(context->class_arrays, own_list);
    return KN_OK;
  });
}

KN_Status KN_Graph_Copy_With_Empty_Class_Array(KN_Graph* graph, KN_Graph** copy) {
  return KN_Guarded([&] {
    KN_Context& context = *KN_Required(graph).context;
    if (!copy) return engine_status(KN_STATUS_NULL_ITEM);
    const auto* list =
        append_new(context.class_arrays, std::make_unique<KN_PtrList<KN_ClassName>>());
    KN_Graph& made = *(*copy = KN_Context_Add_Graph(context));
    // Takes over everything, the host's handle included, so the class list must be replaced after
    // this and not before.
    made = *graph;
    made.classes = list->items;
    return KN_OK;
  });
}

KN_Status KN_Graph_Add_ClassName(KN_Graph* graph, KN_ClassName* name) {
  return KN_Guarded([&] {
    KN_PtrList<KN_ClassName>* const list = own_class_list(KN_Required(graph));
    if (!name) return engine_status(KN_STATUS_NULL_ITEM);
    // For a graph that shows the host's list nothing is added, and the answer is still success.
    if (list) {
      append_new(*list, std::make_unique<KN_ClassName>(*name));
      // Appending may move the array. With the old address the graph would show a stale list and
      // no longer be known as a copy.
      graph->classes = list->items;
    }
    return KN_OK;
  });
}

// ---- Classes

KN_Status KN_Class_Open(KN_Graph* graph, const KN_ClassName& name, KN_Class** cls) {
  return host_session([&] {
    // The class is listed before the host is asked. If the host refuses, it stays there, and
    // closing it skips the host as long as its handle is null.
    KN_Context& context = *KN_Required(graph).context;
    if (!cls) return engine_status(KN_STATUS_NULL_ITEM);
    *cls = KN_OpenRecords_Append(context, context.classes,
                                 std::make_unique<KN_Class>(KN_Class{graph, name, {}}));
    return KN_Host_Call_Or(engine_status(KN_STATUS_NO_CLASS_OPEN_CALLBACK), context,
                           KN_Callback::Class_Open, graph->handle, name, &(*cls)->handle);
  });
}

KN_Status KN_Class_Close(KN_Class* cls) {
  return host_session([&] {
    if (!cls) return engine_status(KN_STATUS_NULL_CLASS);
    KN_Context* found = KN_OpenRecords_Find(cls);
    if (!found) return engine_status(KN_STATUS_NOT_IN_LIST);
    KN_Context& context = *found;
    // Kept aside because the class is gone by the time its graph is looked at.
    KN_Graph* graph = cls->graph;
    if (cls->handle) {
      const KN_Status status = KN_Host_Call(context, KN_Callback::Class_Close, cls->handle);
      if (!status.ok()) return status;
      // Cleared at once, so that a repeated close cannot hand the same handle back twice.
      cls->handle = nullptr;
    }
    KN_OpenRecords_Remove(cls);
    KN_PtrList_Remove(context.classes, cls);
    // Asked after the class has left the list, or it would count itself and the closed graph would
    // never be freed.
    if (context.closed_graphs.contains(graph) && !has_open_class(context, graph))
      free_graph(context, context.closed_graphs, graph);
    return KN_OK;
  });
}

KN_Status KN_Graph_CloseAllClasses(KN_Graph* graph) {
  return KN_Guarded([&] {
    // These are all classes of the context, those of other graphs too. Each close shortens the
    // list, so the first is taken until none is left; a failure ends the loop with the rest still
    // open.
    const KN_PtrList<KN_Class>& classes = KN_Required(graph).context->classes;
    while (classes.size() > 0) KN_Check(KN_Class_Close(*classes.begin()));
    return KN_OK;
  });
}

// Closes the classes of one kind, the last one first.
static KN_Status close_classes(KN_Graph* graph, KN_FTYPE kind) {
  return KN_Guarded([&] {
    const KN_PtrList<KN_Class>& classes = KN_Required(graph).context->classes;
    // Each close changes the list, so it is searched anew every time. With areas at places 1 and
    // 3, the one at 3 closes first, then the one at 1.
    for (;;) {
      KN_Class* last = nullptr;
      for (KN_Class* cls : classes) {
        KN_FTYPE found;
        // A class whose type has no feature kind makes the whole call fail, whichever kind was
        // asked for.
        KN_Check(KN_Class_Get_FeatureType(cls, &found));
        if (found == kind) last = cls;
      }
      if (!last) return KN_OK;
      KN_Check(KN_Class_Close(last));
    }
  });
}

KN_Status KN_Graph_CloseAreaClasses(KN_Graph* graph) {
  return close_classes(graph, KN_FTYPE_AREA);
}
KN_Status KN_Graph_CloseLineClasses(KN_Graph* graph) {
  return close_classes(graph, KN_FTYPE_LINE);
}
KN_Status KN_Graph_ClosePointClasses(KN_Graph* graph) {
  return close_classes(graph, KN_FTYPE_POINT);
}

KN_FTYPE KN_Class_Kind(int32_t type) {
  switch (type) {
    case KN_CLASS_AREAS:
    case KN_CLASS_POLYGONS:
      return KN_FTYPE_AREA;
    case KN_CLASS_LINES:
    case KN_CLASS_ARCS:
      return KN_FTYPE_LINE;
    case KN_CLASS_POINTS:
    case KN_CLASS_NODES:
      return KN_FTYPE_POINT;
    case KN_CLASS_AREA_ERRORS:
    case KN_CLASS_LINE_ERRORS:
    case KN_CLASS_POINT_ERRORS:
      // The error types have the same values as their feature kinds, so a cast is enough.
      return static_cast<KN_FTYPE>(type);
    default:
      throw KN_STATUS_NO_FEATURE_KIND;
  }
}

KN_Status KN_Context_Get_OpenClassArray(KN_Graph* graph, KN_Class*** classes) {
  return KN_Guarded([&] {
    // Hands out the context's own array and not a copy, with the classes of all its graphs.
    // Opening or closing a class may change it.
    const KN_Context& context = *KN_Required(graph).context;
    if (!classes) return engine_status(KN_STATUS_NULL_ITEM);
    *classes = context.classes.items;
    return KN_OK;
  });
}

// ---- Class numbers, weights and ranks

std::span<KN_ClassName* const> KN_Graph_Class_List(const KN_Graph& graph) {
  // The array ends with a null entry, and a graph without one has an empty list.
  std::size_t count = 0;
  while (graph.classes && graph.classes[count]) ++count;
  return {graph.classes, count};
}

KN_ClassName* KN_Graph_Class_Entry(const KN_Graph& graph, int32_t number) {
  // Numbers start at 1. In a list of three, 3 gives the last entry, while 0, 4 and negative
  // numbers give null.
  const auto list = KN_Graph_Class_List(graph);
  return number >= 1 && static_cast<std::size_t>(number) <= list.size() ? list[number - 1]
                                                                        : nullptr;
}

int32_t KN_Graph_Class_Rank(const KN_Graph& graph, int32_t number) {
  const KN_ClassName* entry = KN_Graph_Class_Entry(graph, number);
  if (!entry || entry->rank == 0) return 1;
  // Thrown and not returned, so callers need a guard around them.
  if (entry->rank > kHighestRank) throw KN_STATUS_STORED_RANK;
  return static_cast<int32_t>(entry->rank);
}

// The number of the class's first entry that `fits`.
template <class Fits>
static KN_Status class_number(const KN_Graph& graph, const KN_Class& cls, int32_t& number,
                              Fits&& fits) {
  const KN_ClassName& name = cls.name;
  // A class of another graph or dataset is not looked for, even if an entry has its name.
  if (KN_Text(name.graph) == KN_Text(graph.name.graph) &&
      KN_Text(name.dataset) == KN_Text(graph.name.dataset)) {
    const auto list = KN_Graph_Class_List(graph);
    for (std::size_t i = 0; i < list.size(); ++i) {
      // The first match wins, and the number stays untouched if there is none.
      if (KN_Text(list[i]->name) != KN_Text(name.name) || !fits(*list[i])) continue;
      number = static_cast<int32_t>(i) + 1;
      return KN_OK;
    }
  }
  return engine_status(KN_STATUS_CLASS_NOT_IN_GRAPH);
}

KN_Status KN_Graph_Get_Class_Number(const KN_Graph& graph, const KN_Class& cls, int32_t& number) {
  // The name alone decides: if entries 2 and 4 share it, the answer is 2.
  return class_number(graph, cls, number, [](const KN_ClassName&) { return true; });
}

KN_Status KN_Graph_Get_Class_Number_Of_Kind(const KN_Graph& graph, const KN_Class& cls,
                                            int32_t& number) {
  // The type must match too, so if entry 2 is of another type than the class, the answer is 4.
  return class_number(graph, cls, number,
                      [&cls](const KN_ClassName& entry) { return entry.type == cls.name.type; });
}

KN_Status KN_Class_Get_Weight_And_Rank(const KN_Class& cls, double& weight, int32_t& xy_rank) {
  const KN_ClassName& name = cls.name;
  // Written as a negated range so that a weight that is not a number is refused as well.
  if (name.weight != 0 && !(name.weight >= 1 && name.weight <= kGreatestWeight))
    return engine_status(KN_STATUS_WEIGHT);
  if (name.xy_rank > kHighestRank || name.rank > kHighestRank) return engine_status(KN_STATUS_RANK);
  weight = name.weight == 0 ? 1 : name.weight;
  xy_rank = name.xy_rank == 0 ? 1 : static_cast<int32_t>(name.xy_rank);

  int32_t number;
  // Also passes the class's rank on to its graph's entry, but only into an empty one. After a
  // class with rank 5, another with rank 7 leaves the 5 there. A class that is not in the list is
  // no failure here.
  if (cls.graph && name.rank != 0 && KN_Graph_Get_Class_Number(*cls.graph, cls, number).ok()) {
    KN_ClassName& entry = *cls.graph->classes[number - 1];
    if (entry.rank == 0) entry.rank = name.rank;
  }
  return KN_OK;
}

KN_Status KN_Graph_Swap_Class_Rank(KN_Graph& graph, const KN_Class& cls, uint32_t rank,
                                   uint32_t& old_rank) {
  if (rank > kHighestRank) return engine_status(KN_STATUS_RANK);
  int32_t number;
  const KN_Status status = KN_Graph_Get_Class_Number(graph, cls, number);
  // A rank of 0 is allowed and makes the entry unset again. Swapping the old rank back in restores
  // it; for an unknown class the old rank is not written.
  if (status.ok()) old_rank = std::exchange(graph.classes[number - 1]->rank, rank);
  return status;
}

void KN_Context_Report_Feature_Counts(const KN_Context& context) {
  // The counts cover only changes that the host accepted.
  if (context.counts.no_report || !KN_Log_Enabled()) return;
  const KN_ContextCounts& counts = context.counts;
  KN_Log_Print_Both("\n");
  KN_Log_Section(KN_Log_Stream(), "GLENVOR-FEATURE ASSEMBLY");
  KN_Log_Print_Both("\n  Number of Features Added: %d\n", counts.features_added);
  KN_Log_Print_Both("  Number of Features Updated: %d\n", counts.features_updated);
  KN_Log_Print_Both("  Number of Features Deleted: %d\n", counts.features_deleted);
  KN_Log_Print(stdout, "\n");
}
