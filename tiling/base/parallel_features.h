#pragma once

// How tracks hand finished features over. The exported _PRL functions (glenvor/host_data.h) do the
// work, under KN_HostLock; here is what the engine's own writers call. Failures are thrown. A
// writer on a tile calls KN_Tile_Note_Output first.

#include "glenvor/host_data.h"

KN_ClassRunInfo KN_Class_Get_Run_Info(KN_Class& cls);

// Whether an area or line is queued: on the context's wish, and with parentage.
bool KN_Track_Queues_Feature(const KN_Class& cls, const KN_Feature& feature);

// Numbers an area or line, and adds or queues it with all its rows.
void KN_Track_Add_Feature(KN_Class& cls, KN_Feature& feature, knfeaturecache* queue);

// Numbers a point or multipoint and keeps it in the store.
void KN_Track_Add_Point(KN_Feature& feature, KN_TileFeatureCache& store,
                        const KN_ClassRunInfo& output);

// Raises the running counter of the class's context, and answers it.
int32_t KN_Track_Next_Number(const KN_Class& cls, int32_t features = 1);
