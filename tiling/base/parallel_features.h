#pragma once

// How tracks hand finished features over. The exported _PRL functions (glenvor/host_data.h) do the
// work, under KN_HostLock; here is what the engine's own writers call. Failures are thrown. A
// writer on a tile calls KN_Tile_Note_Output first.

#include "glenvor/host_data.h"
#include "request/result_writer.h"
#include "tiling/base/feature_copies.h"

KN_ClassRunInfo KN_Class_Get_Run_Info(KN_Class& cls);

// Whether an area or line is queued: on the context's wish, and with parentage.
bool KN_Track_Queues_Feature(const KN_Class& cls, const KN_Feature& feature);

// Numbers an area or line, and adds or queues it with all its rows.
void KN_Track_Add_Feature(KN_Class& cls, KN_Feature& feature, knfeaturecache* queue);

// The areas or lines that one track has finished and not handed over yet. Tracks that stopped at
// every feature would mostly wait for each other. So a track gathers some, and goes on while the
// host is busy with another's, until it has too many.
class KN_TrackOutput {
 public:
  KN_TrackOutput(KN_Class& cls, knfeaturecache* queue);

  // Takes the writer's feature, and releases it.
  void take(KN_ResultWriter& writer);

  // Adds or queues what has gathered, in the order in which it came. After a failure nothing of it
  // comes again.
  void hand_over();

 private:
  KN_Class& cls_;
  knfeaturecache* const queue_;
  KN_FeatureCopies gathered_;
};

// Numbers a point or multipoint and keeps it in the store.
void KN_Track_Add_Point(KN_Feature& feature, KN_TileFeatureCache& store,
                        const KN_ClassRunInfo& output);

// Raises the running counter of the class's context, and answers it.
int32_t KN_Track_Next_Number(const KN_Class& cls, int32_t features = 1);
