/*
 * Forwards the requests of a processor run to the objects lent to it: nesting map, memory cache,
 * point table, image values and buffer counters. In all but the last an operation code picks the
 * action, and answers go back through out parameters or the return value.
 */
#include "request/services.h"

#include "host/class_image.h"
#include "ovproc/base/work_area.h"
#include "request/nesting_map.h"
#include "runtime/buffer_counts.h"
#include "runtime/memory_cache.h"

void KN_Service_Nesting_Level(const OvParamBlock* params, int32_t operation, int32_t a, int32_t b,
                              int32_t* level) {
  // The map is dereferenced whatever the operation, so the request must carry one. `level` is
  // written for OV_NESTING_GET_LEVEL alone.
  KN_NestingMap& map = *params->request.NestingMap;
  if (operation == OV_NESTING_NOTE_PAIR) KN_NestingMap_Add_Pair(map, a, b);
  if (operation == OV_NESTING_GET_LEVEL) *level = KN_NestingMap_Get_Level(map, a);
  if (operation == OV_NESTING_PROPAGATE) KN_NestingMap_Propagate(map);
}

int32_t KN_Service_List_Storage(KN_MemoryCache* cache, int32_t operation, void* block, void** out,
                                int32_t words) {
  constexpr int32_t kTakenTag = 1001, kResizedTag = 1002;
  // A refused loan or resize also leaves null in `*out`; taking a block back does not touch it.
  switch (operation) {
    case OV_STORAGE_LEND:
      *out = KN_MemoryCache_Alloc(*cache, words, kTakenTag);
      return *out ? 0 : OV_LENT_ALLOC;
    case OV_STORAGE_RESIZE:
      *out = KN_MemoryCache_Realloc(*cache, block, words, kResizedTag);
      return *out ? 0 : OV_LENT_GROW;
    case OV_STORAGE_TAKE_BACK:
      return KN_MemoryCache_Free(*cache, block) ? 0 : OV_LENT_FREE;
    default:
      return 0;
  }
}

void KN_Service_Find_Point(const OvParamBlock* params, const OvCoordConversion* model,
                           int32_t operation, int64_t x, int64_t y, int64_t* id) {
  if (operation != OV_HOOK_OPERATION) return;
  // The pointer is untyped, so nothing but a KN_PointTable may be entered in the request here.
  const auto* table = static_cast<const KN_PointTable*>(params->request.SharedPointTable);
  *id = KN_PointTable_Find_XY(*table, *model, x, y);
}

int32_t KN_Service_Id_To_XY(const OvParamBlock* params, int32_t operation, int32_t id,
                            double* first, double* second) {
  // Other operations stop at the first test and answer 0 without a lookup.
  return operation == OV_HOOK_OPERATION &&
         KN_IdPointMap_Find(params->request.ProgressImage->values, id, *first, *second);
}

void KN_Service_Add_Run_Stats(void* statistics, const OvWorkArea* work) {
  *static_cast<KN_BufferCounts*>(statistics) += work->buffer_counts;
}
