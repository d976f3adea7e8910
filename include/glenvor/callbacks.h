#pragma once

// The callbacks through which a host supplies its data and receives the results.
//
// Each callback has two forms. The plain form takes the arguments listed here; the _Ex form takes
// the user pointer of KN_Context_Open_Ex first. Where both are registered only the plain one is
// called. A callback answers KN_OK, or a status that ends the operation and reaches its caller; its
// kind may become 3 on the way (glenvor/status.h). It may also throw one; anything else that it
// throws arrives as KN_STATUS_OUT_OF_MEMORY or, while graphs and classes are opened and closed, as
// KN_STATUS_BOOKKEEPING_MEMORY. `graph`, `cls` and `iterator` are the host's own handles; that of a
// class must not be null, or the class is never closed.
//
// Interrupt_Call lets the host stop an operation. It is not asked while features that the host had
// before are changed, since half of the changes would leave its class without the ground of the
// others: a stop comes before the first update or deletion, or when all that belong together are
// stored. Only among error features may it leave half of them, since the next validation finds the
// rest. New features come one by one, and those of a stopped operation stand beside the old ones.
// Any other callback that fails while results are stored does leave half of them. So a host to
// which that can happen should put each call that changes its classes into a transaction.
//
// A host that stops an operation may find its classes closed, as the operation's contract tells.
// What is closed is never read again: every function that is handed it answers
// KN_STATUS_NOT_IN_LIST. So open the classes anew before the next call. An old pointer stands for a
// new class when that happens to get its place in memory.
//
// Those of progress, distress, interrupts, tiles and drop-outs, Transform_Feature and
// Area_Delete_Feature_Iterator are optional. An operation that needs any other and finds none fails
// with KN_STATUS_NO_CALLBACK, for Class_Open with KN_STATUS_NO_CLASS_OPEN_CALLBACK.
//
// Threads. A parallel operation may call from the thread of any of its tracks, but never makes two
// calls at once, so the host needs no lock for one operation. Operations on different contexts may
// call at the same time. A callback must not start a parallel operation, nor wait for one. Nor may
// it close a graph or class that the operation uses. Inside a parallel operation it may start
// operations of glenvor/operations.h on another context, but no tiled or chunked ones and no
// buffers: the two would wait for each other for ever.
//
// Tiled, chunked and batched operations take some codes, of whatever kind, as a wish to divide
// their work and try again, or as "nothing to do here": 2, 148, 150, 166, 167, 227, 232, 239, 241,
// 243, 244, 254, 272, 285 to 288, 296 and 310. A host should not answer with these.

#include "glenvor/records.h"

// clang-format off
#define KN_HOST_CALLBACKS(X)                                                                        \
  /* Opens a graph and gives the handle by which the host knows it from then on. */                 \
  X(Graph_Open, const KN_GraphName& name, void** graph)                                             \
  /* Fills extent, tolerances, origins and scales. */                                               \
  X(Graph_Get_Params, void* graph, KN_GraphParams* params)                                          \
  /* Likewise for a class; it may be opened several times. */                                       \
  X(Class_Open, void* graph, const KN_ClassName& name, void** cls)                                  \
  /* When it fails, the class stays open. */                                                        \
  X(Class_Close, void* cls)                                                                         \
  /* Writes out what the host holds back of the class. */                                           \
  X(Class_Flush, void* cls)                                                                         \
  /* Gives a null-terminated array of writable class names, freed by Graph_Free_Classes. */         \
  X(Graph_Get_Classes, void* graph, KN_ClassName*** classes)                                        \
  X(Graph_Close, void* graph)                                                                       \
  X(Graph_Free_Classes, KN_ClassName** classes)                                                     \
  /* Frees a feature that Get_Next_Feature gave out. */                                             \
  X(Feature_Free, KN_Feature* feature)                                                              \
  /* Iterates over the features that a shape selects. The iterator is released by the host when it  \
     has answered null, or by Area_Delete_Feature_Iterator when it is abandoned. One that is null   \
     is asked for features like any other. */                                                       \
  X(Area_Get_Feature_Iterator, int32_t* shape, void* cls, KN_RETRIEVAL_TYPE how, void** iterator)   \
  X(Area_Delete_Feature_Iterator, void* iterator)                                                   \
  /* Gives the next feature, or null at the end. The engine may change the record. A feature without\
     a shape ends most calls with KN_STATUS_NO_SHAPE: leave it out. */                              \
  X(Get_Next_Feature, void* iterator, KN_Feature** feature)                                         \
  /* Iterates over all features of the class. */                                                    \
  X(Table_Get_Feature_Iterator, void* cls, void** iterator)                                         \
  /* The selection is a null-terminated array of pointers to identifiers. */                        \
  X(Set_Get_Feature_Iterator, int64_t** selection, void* cls, void** iterator)                      \
  /* Gives an identifier that no feature of the class has and no earlier call has given: several    \
     may be asked for before the first is used. */                                                  \
  X(Fid_Get_New, void* graph, void* cls, int64_t* fid)                                              \
  /* The identifiers of an error feature, and what one stands for: glenvor/host_data.h. */          \
  X(ErrorFid_Get, KN_Class* error_class, int32_t class1, int64_t id1, int32_t class2, int64_t id2,  \
    int32_t rule, int64_t* fid, int64_t* second_id)                                                 \
  X(ErrorInfo_Get, KN_Class* error_class, int64_t fid, int64_t second_id, int32_t* rule,            \
    int32_t* class1, int64_t* id1, int32_t* class2, int64_t* id2, int32_t* flag)                    \
  /* Stores a copy of the feature; the record is used again for the next one. Some operations       \
     number their features themselves: where the class has that one, the host gives another. */     \
  X(Class_Add_Feature, void* cls, KN_Feature* feature)                                              \
  /* Replaces the feature of that identifier by a copy, but for its `part`, which stays. */         \
  X(Class_Update_Feature, void* cls, KN_Feature* feature)                                           \
  /* Is given the second identifier that the feature was lent with (KN_Feature::second_id). */      \
  X(Class_Delete_Feature, void* cls, int64_t fid)                                                   \
  /* Whether the class's features carry Z and M values: 0 or not 0. */                              \
  X(Class_HasZM, void* cls, int32_t* has_z, int32_t* has_m)                                         \
  /* So many steps of the operation are done. Tiled operations mostly begin anew with each tile.    \
     Relates never call this, nor do tiled overlays on tracks, unless they clip areas in batches:   \
     each batch is a step. Graph_Output_Tile_Info tells how far tiled work has come:                \
     examples/tiled.cpp shows it. */                                                                \
  X(Process_Steps_Completed, void* graph, int32_t done, int32_t total)                              \
  /* A buffer counts its steps several times, and begins anew. No other operation calls this. */    \
  X(Start_Sequence, void* graph, int32_t number, int32_t total)                                     \
  /* Called with input set before a feature is buffered, without it before a result is stored. */   \
  X(Transform_Feature, void* cls, bool input, KN_Feature* feature)                                  \
  /* Memory runs short: KN_OK lets the run go on. */                                                \
  X(Distress_Report, KN_Status status, void* graph, int32_t done, int32_t total)                    \
  /* Asked a few times a second, but not amid changes (see above): any failure stops the call. */   \
  X(Interrupt_Call, void* graph)                                                                    \
  /* So many features of a step are processed. Only the joining of what tiles have cut is told. */  \
  X(Progress_Call, void* graph, int32_t step, int32_t steps, int32_t processed, int32_t total)      \
  /* The pairs that a relate has found, and the features that it had to drop: glenvor/relate.h. */  \
  X(Graph_Output_Binary_Relation, KN_RelationTupleBuffer* buffer)                                   \
  X(Graph_Output_DropOut_List, KN_RelationTupleBuffer* buffer)                                      \
  /* What happens to the tiles of an operation's quadtree. */                                       \
  X(Graph_Output_Tile_Info, void* graph, KN_TILELIST_ACTIONCODE action, int32_t id, int32_t level,  \
    int32_t tiles_per_side, int32_t column, int32_t row, int32_t parent_id, double xmin,            \
    double ymin, double xmax, double ymax)
// clang-format on

// For each callback its two types and its two registration functions:
//   KN_CB_<name>, KN_Engine_Register_CB_<name>(context, callback)
//   KN_CB_<name>_Ex, KN_Engine_Register_CB_<name>_Ex(context, callback)
// A null callback takes the form back. KN_STATUS_NULL_CONTEXT without a context.
#define KN_DECLARE_CALLBACK(name, ...)                                                 \
  using KN_CB_##name = KN_Status (*)(__VA_ARGS__);                                     \
  using KN_CB_##name##_Ex = KN_Status (*)(void* user, __VA_ARGS__);                    \
  KN_API KN_Status KN_Engine_Register_CB_##name(void* context, KN_CB_##name callback); \
  KN_API KN_Status KN_Engine_Register_CB_##name##_Ex(void* context, KN_CB_##name##_Ex callback);
KN_HOST_CALLBACKS(KN_DECLARE_CALLBACK)
#undef KN_DECLARE_CALLBACK

// Takes all callbacks of a context back. The user pointer stays.
KN_API KN_Status KN_Engine_UnRegister_Callbacks(void* context);
