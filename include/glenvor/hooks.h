#pragma once

// Services that a run of the overlay processor calls, through its OverlayControlData. A host-built
// request may leave any of them null. Statuses are 0 for success; `image` is ProgressImage,
// `context` is HookContext.
//
// Four are of use to a host; the others serve the engine's own operations. Any answer but 0 ends
// the run, and comes back with kind 3.
//
//   StepsHook      after each phase, with the steps that it has added; only with a HookContext
//   InterruptHook  a few times a second
//   DistressHook   when memory runs short, with the status that tells why
//   AbortHook      when one of these or a broken limit has ended the run, and all is released

#include <cstdio>

#include "glenvor/records.h"

struct OvParamBlock;
struct OvWorkArea;
struct OvCoordConversion;
struct OvClassList;
struct OvTripleSet;
struct KN_NestingMap;
struct KN_RegionMerge;

using KN_StepsHook = int32_t (*)(void* context, int32_t steps);
using KN_SetRuleSwitchHook = int32_t (*)(void* context, int32_t value);
using KN_GetRuleSwitchHook = int32_t (*)(void* context);
using KN_AbortHook = void (*)(int32_t code);
using KN_DistressHook = int32_t (*)(int32_t code, void* image);
using KN_InterruptHook = int32_t (*)(void* image);
using KN_StepProgressHook = int32_t (*)(void* image, int32_t step, int32_t steps, int32_t processed,
                                        int32_t total);
using KN_StepProgressStreamHook = int32_t (*)(FILE* log, void* image, int32_t step, int32_t steps,
                                              int32_t processed, int32_t total);
using KN_RecordIdentityHook = int32_t (*)(void* image, int32_t record, int32_t kind, int64_t* fid,
                                          int32_t* class_number, const KN_ClassName** class_name,
                                          int32_t* class_type);
using KN_RecordRankHook = int32_t (*)(void* image, int32_t record, int32_t kind, int32_t* rank);
using KN_GraphPrecisionHook = int32_t (*)(void* image, double* xy_scale, double* false_x,
                                          double* false_y, double* z_scale, double* false_z,
                                          double* m_scale, double* false_m);
using KN_StoreCoordModelHook = int32_t (*)(void* context, const OvCoordConversion* model);
using KN_LoadCoordModelHook = void (*)(void* context, OvWorkArea* work);
using KN_StoreBaselineHook = void (*)(const double* baseline);  // three doubles
using KN_LoadBaselineHook = void (*)(double* baseline);
using KN_AddRunStatsHook = void (*)(void* statistics, const OvWorkArea* work);
using KN_WorkAreaHook = void (*)(void* context, OvWorkArea* work);
using KN_CountProcessedHook = int32_t (*)(void* image, int32_t count);
using KN_RuleCheckHook = int32_t (*)(OvWorkArea* work, int32_t rule, int32_t operation,
                                     OvClassList* a, OvClassList* out, OvClassList* b,
                                     OvTripleSet* pairs);
using KN_PrecisionKindHook = int32_t (*)(void* context);
using KN_DecrementCounterHook = int32_t (*)(void* context);
using KN_NestingLevelHook = void (*)(const OvParamBlock* params, int32_t operation, int32_t a,
                                     int32_t b, int32_t* level);
using KN_ListStorageHook = int32_t (*)(KN_MemoryCache* cache, int32_t operation, void* block,
                                       void** out, int32_t words);
using KN_PointIdHook = void (*)(const OvParamBlock* params, const OvCoordConversion* model,
                                int32_t operation, int64_t x, int64_t y, int64_t* id);
using KN_RegionMergeHook = void (*)(const OvParamBlock* params, void* edge, int64_t key);
using KN_RelatePairHook = int32_t (*)(const OvParamBlock* params, int32_t operation, int32_t layer,
                                      int32_t key);
using KN_IdLookupHook = int32_t (*)(const OvParamBlock* params, int32_t id, int32_t* first,
                                    int32_t* second);
using KN_IdTableHook = int32_t (*)(void* image, int32_t operation, uint32_t id, uint32_t* first,
                                   uint32_t* second);
using KN_IdToXYHook = int32_t (*)(const OvParamBlock* params, int32_t operation, int32_t id,
                                  double* first, double* second);

// The `operation` of NestingLevelHook, of ListStorageHook, and the only one of the other hooks.
enum OvNestingOperation : int32_t {
  OV_NESTING_NOTE_PAIR = 1,  // the polygons on both sides of an edge
  OV_NESTING_GET_LEVEL = 2,  // of polygon `a`
  OV_NESTING_PROPAGATE = 3,  // raises all polygons to their levels
};
enum OvStorageOperation : int32_t { OV_STORAGE_LEND = 1, OV_STORAGE_RESIZE, OV_STORAGE_TAKE_BACK };
constexpr int32_t OV_HOOK_OPERATION = 1;
