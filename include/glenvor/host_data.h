#pragma once

// Graphs, classes and features, as the host and the engine's operations see them.
//
// The engine stores no data. These functions ask the host through the callbacks of callbacks.h and
// pass its answer on: a status whose code is not 0 comes back unchanged. Where the host registered
// neither form of the callback that is needed the answer is KN_STATUS_NO_CALLBACK, unless it is
// said otherwise. A null pointer where a result is to go gives KN_STATUS_NULL_ITEM, a context,
// graph or class that is closed KN_STATUS_NOT_IN_LIST.

#include "glenvor/records.h"

// ---- Graphs

// Opens a graph: asks the host for its handle, its parameters and its classes. `*graph` is set as
// soon as the record exists, also when the host refuses; close it in either case.
// KN_STATUS_NULL_CONTEXT without a context.
KN_API KN_Status KN_Graph_Open(void* context, const KN_GraphName& name, KN_Graph** graph);

// Hands the graph and its class names back to the host and ends the record. Classes of the graph
// that are still open can be closed afterwards, but operations no longer take them
// (KN_STATUS_CLASS_NOT_IN_GRAPH).
KN_API KN_Status KN_Graph_Close(KN_Graph* graph);

// A graph that shares the host's handle and parameters but has a class list of its own, empty at
// first. Closing it does not reach the host.
KN_API KN_Status KN_Graph_Copy_With_Empty_Class_Array(KN_Graph* graph, KN_Graph** copy);

// Appends a copy of the class name to the list of such a graph. A list that the host made is left
// as it is.
KN_API KN_Status KN_Graph_Add_ClassName(KN_Graph* graph, KN_ClassName* name);

// ---- Classes

// Opens a class for use in operations. `*cls` is set as soon as the record exists, also when the
// host refuses; close it in either case. KN_STATUS_NO_CLASS_OPEN_CALLBACK when no Class_Open
// callback is registered.
KN_API KN_Status KN_Class_Open(KN_Graph* graph, const KN_ClassName& name, KN_Class** cls);

// KN_STATUS_NULL_CLASS for a null class.
KN_API KN_Status KN_Class_Close(KN_Class* cls);

// Closes every class of the graph's context, whichever graph it belongs to; the others close those
// of one kind. They stop at the first failure.
KN_API KN_Status KN_Graph_CloseAllClasses(KN_Graph* graph);
KN_API KN_Status KN_Graph_CloseAreaClasses(KN_Graph* graph);
KN_API KN_Status KN_Graph_CloseLineClasses(KN_Graph* graph);
KN_API KN_Status KN_Graph_ClosePointClasses(KN_Graph* graph);

// The kind that follows from the class's type code; KN_STATUS_NO_FEATURE_KIND when the code names
// none.
KN_API KN_Status KN_Class_Get_FeatureType(KN_Class* cls, KN_FTYPE* kind);

// The open classes of the graph's context, ending with a null pointer. The array is the engine's
// and is only valid until the next class is opened or closed.
KN_API KN_Status KN_Context_Get_OpenClassArray(KN_Graph* graph, KN_Class*** classes);

// Whether the class's features carry Z and M values: 0 or not 0.
KN_API KN_Status KN_Class_HasZM(KN_Class* cls, int32_t* has_z, int32_t* has_m);

// Asks the host to write out what it holds back of the class.
KN_API KN_Status KN_Class_Flush(KN_Class* cls);

// ---- Reading features

// Iterators over the features that a shape selects, over a whole class and over the host's own
// selection, a null-terminated array of pointers to identifiers. `cls` is the host's handle. An
// iterator is released by reading it to its end or by KN_Area_Delete_Feature_Iterator.
KN_API KN_Status KN_Area_Get_Feature_Iterator(void* context, int32_t* shape, void* cls,
                                              KN_RETRIEVAL_TYPE how, void** iterator);
KN_API KN_Status KN_Table_Get_Feature_Iterator(void* context, void* cls, void** iterator);
KN_API KN_Status KN_Set_Get_Feature_Iterator(void* context, int64_t** selection, void* cls,
                                             void** iterator);

// Gives up an iterator before its end. Success when the host registered no callback for it.
KN_API KN_Status KN_Area_Delete_Feature_Iterator(void* context, void* iterator);

// The next feature, to be given back with KN_Feature_Free; null at the end. KN_STATUS_NO_SHAPE for
// a feature without a shape, which is given out all the same.
KN_API KN_Status KN_Get_Next_Feature(void* context, void* iterator, KN_Feature** feature);
KN_API KN_Status KN_Feature_Free(void* context, KN_Feature* feature);

// ---- Changing features

// An identifier that no feature of the class has.
KN_API KN_Status KN_Fid_Get_New(void* context, KN_Class* cls, int64_t* fid);

KN_API KN_Status KN_Class_Add_Feature(KN_Class* cls, KN_Feature* feature);
KN_API KN_Status KN_Class_Update_Feature(KN_Class* cls, KN_Feature* feature);
KN_API KN_Status KN_Class_Delete_Feature(KN_Class* cls, int64_t fid);

// Lets the host change a feature before the engine loads it (`input` set) or before a result is
// stored. Success when the host registered no callback for it.
KN_API KN_Status KN_Class_Transform_Feature(KN_Class* cls, bool input, KN_Feature* feature);

// ---- Adding features from parallel tracks
//
// Any number of threads may call these at once; they reach the host one at a time. A feature gets
// the next number of its context's running counter as identifier. The counter goes on from call to
// call, begins anew after 2,147,483,647, and the host is not asked, so the class may have that
// identifier already. KN_STATUS_NULL_CLASS for a null class, KN_STATUS_NULL_ITEM for another
// argument that is needed and null.

KN_API KN_Status KN_Fid_Get_New_PRL(KN_Class* cls, int64_t* fid);

// The track's context keeps the flags too; KN_STATUS_NULL_CONTEXT without one.
KN_API KN_Status KN_Class_HasZM_PRL(void* track_context, KN_Class* cls, int32_t* has_z,
                                    int32_t* has_m);

// Add the feature. They keep it in the queue instead when it has parentage, or when the context's
// last parallel overlay of areas or lines was of type KN_OPTION_INTERSECTION_QUEUED.
KN_API KN_Status KN_Class_Add_Area_Feature_PRL(KN_Class* cls, KN_Feature* feature,
                                               knfeaturecache* queue);
KN_API KN_Status KN_Class_Add_Line_Feature_PRL(KN_Class* cls, KN_Feature* feature,
                                               knfeaturecache* queue);

// The first keeps the point in the store and never calls the host; the second adds it.
KN_API KN_Status KN_Class_Add_Point_Feature_PRL(KN_Class* cls, KN_Feature* feature,
                                                KN_TileFeatureCache* store,
                                                const KN_ClassRunInfo* info);
KN_API KN_Status KN_Class_Add_Point_Feature_NoDelay_PRL(KN_Class* cls, KN_Feature* feature);

// ---- Error features of a validation

// The identifiers of the error that a rule finds between two features. A class number of 0 and an
// identifier of 0 stand for a side that the rule does not have.
KN_API KN_Status KN_ErrorFid_Get(void* context, KN_Class* error_class, int32_t class1, int64_t id1,
                                 int32_t class2, int64_t id2, int32_t rule, int64_t* fid,
                                 int64_t* second_id);

// The same backwards: what an existing error stands for. `flag` is 0 when an error of areas is
// found again by its vertices, else by the ground that it covers.
KN_API KN_Status KN_ErrorInfo_Get(void* context, KN_Class* error_class, int64_t fid,
                                  int64_t second_id, int32_t* rule, int32_t* class1, int64_t* id1,
                                  int32_t* class2, int64_t* id2, int32_t* flag);
