#pragma once

// The services through which a processor run reaches what its operation lends it. Prototypes and
// the objects they work on: glenvor/request.h. Operations that a service does not know change
// nothing and answer 0.

#include "glenvor/request.h"

// Nesting levels of polygons, in the request's NestingMap.
void KN_Service_Nesting_Level(const OvParamBlock* params, int32_t operation, int32_t a, int32_t b,
                              int32_t* level);

// Room for result lists. OV_LENT_ALLOC, OV_LENT_GROW or OV_LENT_FREE when the memory cache refuses.
int32_t KN_Service_List_Storage(KN_MemoryCache* cache, int32_t operation, void* block, void** out,
                                int32_t words);

// What SharedPointTable, a KN_PointTable, counts at a grid point, or 0. It is only read, so all
// tracks look into the same.
void KN_Service_Find_Point(const OvParamBlock* params, const OvCoordConversion* model,
                           int32_t operation, int64_t x, int64_t y, int64_t* id);

// The two values that the input image keeps for a feature; 0 when it keeps none.
int32_t KN_Service_Id_To_XY(const OvParamBlock* params, int32_t operation, int32_t id,
                            double* first, double* second);

// Adds what a buffer run counted to a KN_BufferCounts.
void KN_Service_Add_Run_Stats(void* statistics, const OvWorkArea* work);
