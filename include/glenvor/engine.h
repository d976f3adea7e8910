#pragma once

// Starting the engine, contexts and their settings, logs.

#include <cstdio>

#include "glenvor/records.h"

// Starts are counted. The last stop closes every context that is still open, or answers
// KN_STATUS_BUSY when one of them is at work; a stop without a start does nothing. Where the user
// has switched logging on, a first start that cannot open the log fails with KN_STATUS_LOG_FILE,
// KN_STATUS_PATH_TOO_LONG or KN_STATUS_NO_TEMPORARY_FOLDER; it counts all the same.
KN_API KN_Status KN_Engine_Start();
KN_API KN_Status KN_Engine_Stop();

// A context holds all that the engine keeps for one host: callbacks, open graphs, settings. One
// thread uses it at a time. KN_STATUS_NOT_STARTED before the engine is started; the out pointer is
// then null. A function that is handed a closed context answers KN_STATUS_NOT_IN_LIST, or does
// nothing when it answers no status.
KN_API KN_Status KN_Context_Open(void** context);
KN_API KN_Status KN_Context_Open_Ex(void** context, void* user);

// Frees the context with its graphs, classes and shapes, but calls no callback: close graphs and
// classes first where the host must learn of it. KN_STATUS_NOT_IN_LIST when the context is not
// open, KN_STATUS_BUSY while an operation or one of its callbacks runs.
KN_API KN_Status KN_Context_Close(void* context);

// Precision of computed coordinates: KN_OPTION_PRECISION_DOUBLE (the default), _SINGLE or _FULL.
KN_API void KN_Context_Set_Precision(void* context, KN_OPTION precision);

// Which of the points of one rank keeps its place when they fall together. The option is not
// checked, and others count as the first.
//
//   KN_OPTION_POINT_PREFERENCE_1  none, but for the ends of lines where a run merges once more
//   KN_OPTION_POINT_PREFERENCE_2  a vertex of the input, before a computed crossing
//   KN_OPTION_POINT_PREFERENCE_3  a computed crossing, before a vertex of the input
KN_API KN_Status KN_Context_Set_ClusterPointTypePreference(void* context, KN_OPTION preference);

// The frame and precision of operations on single shapes.
KN_API void KN_Context_Set_ContextMbr(void* context, const KN_Mbr* extent);
KN_API void KN_Context_Set_Params(void* context, const KN_ContextParams* params);
KN_API void KN_Context_Get_Params(void* context, KN_ContextParams* params);

// The record stays valid, and is refreshed by each call, until the context is closed.
KN_API void KN_Context_Get_Process_Stats(void* context, KN_ProcessStats** stats);

// Smaller tables at the start: for hosts that run many small operations.
KN_API void KN_Context_Set_FastFunctionStartup(void* context);

// How the value of a vertex follows from those of its sources. Sources without a value do not
// count.
enum KN_ADJUSTMENT_METHOD : int32_t {
  KN_ADJUST_RANKED_MEAN = 1,  // of Z in the classes that rank highest; else the maximum
  KN_ADJUST_MINIMUM = 2,
  KN_ADJUST_MAXIMUM = 3,
  KN_ADJUST_MEAN = 4,     // of Z, else the maximum
  KN_ADJUST_SOURCE = 5,   // what the feature's own source has
  KN_ADJUST_NONE = 6,     // no M and no identifiers, and the mean of Z
  KN_ADJUST_OTHERS = 7,   // what another layer has, else what the source has
  KN_ADJUST_SPREAD = 8,   // every entry its own; M and identifiers as SOURCE unless Z spreads too
  KN_ADJUST_DEFAULT = 9,  // the mean of Z, else the maximum
};

// Which source gives an output vertex its Z, M or identifier. Z takes all methods but
// KN_ADJUST_MINIMUM and _NONE, M and identifiers all but _RANKED_MEAN, _MINIMUM and _MEAN; others
// are refused with KN_STATUS_Z_METHOD, KN_STATUS_M_METHOD or KN_STATUS_POINT_ID_METHOD. Until one
// is set, KN_ADJUST_DEFAULT holds.
KN_API KN_Status KN_Context_Set_Z_AdjustmentMethod(void* context, int32_t method);
KN_API KN_Status KN_Context_Set_M_AdjustmentMethod(void* context, int32_t method);
KN_API KN_Status KN_Context_Set_PID_AdjustmentMethod(void* context, int32_t method);

// Whether a validation updates every area that it has integrated, or only those that changed.
KN_API void KN_Context_Set_ForceValidateRegionUpdate(void* context, bool force);

// Always KN_GEOMETRY_UNKNOWN: no operation leaves a verdict in the context.
KN_API KN_GEOMETRY_STATUS KN_Context_Get_GeometryStatus(void* context);

// The share of the processors, in per cent, that tiled overlays and buffers may take. Only all of
// them makes a difference: it has the effect of the user's setting "Parallel". At first it is -1.
constexpr int32_t KN_ALL_PROCESSORS = 100;
KN_API KN_Status KN_Set_ParallelProcessingFactor(void* context, int32_t factor);
KN_API KN_Status KN_Get_ParallelProcessingFactor(void* context, int32_t* factor);

// Kept for hosts that call them; they change nothing.
KN_API KN_Status KN_Context_Set_OverlayAllocSize(void* context, int32_t size);
KN_API KN_Status KN_Context_Set_OverlayPhysicalAllocSize(void* context, int32_t size);
KN_API KN_Status KN_Initialize_Coordinate_Adaptation(KN_Graph* graph);
KN_API double KN_X_Adapt(double x);
KN_API double KN_Y_Adapt(double y);

// Opens the engine log in the temporary folder, emptying it first when `truncate` is set. The
// stream belongs to the engine.
KN_API KN_Status KN_LogFile_Open(bool truncate, FILE** stream);
KN_API void KN_LogFile_Close();
