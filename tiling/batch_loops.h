#pragma once

// The three ways to work off a table of batches.
//
// A batch whose run is overloaded (KN_RUN_DIVIDE, KN_STATUS_CHANNEL_TOO_LONG, OV_CRACK_OVERFLOW or
// OV_ALLOCATION_LIMIT_LISTS, whatever the kind) is divided, and its halves are run later. Any other
// failure is thrown whole, and so is that of a single entry or of a run that has begun to write:
// its first results would come twice. Every run counts as an operation, and its failure is logged.

#include <functional>

#include "runtime/context.h"
#include "tiling/batch_plan.h"

constexpr int32_t kBatchesInWave = 4;

struct KN_BatchJob {
  KN_Batch batch;
  int32_t track;         // from 1; 0 in sequence. No two runs have the same one at a time.
  bool writing = false;  // set by the run before its writer starts
};

struct KN_BatchLoop {
  KN_Graph& graph;  // for which progress is reported
  KN_BatchTable& table;
  std::function<void(KN_BatchJob& job)> run;  // throws its failure
  int32_t further_overload = 0;               // one more code that divides
};

// Each of them is a cycle of as many steps as the table has batches, and from then on the runs of
// the graph's context report none of their own.

// On the caller's thread, with a step for each batch that is done or divided.
void KN_Batches_Run_In_Sequence(const KN_BatchLoop& loop);

// Four at a time, each on a track; the caller's thread judges them and reports their steps.
void KN_Batches_Run_In_Waves(const KN_BatchLoop& loop);

// Every track takes and divides batches itself until none is left or it fails, which does not stop
// the others. No step is reported. Throws the status of the lowest track that failed.
void KN_Batches_Run_On_Tracks(const KN_BatchLoop& loop, int32_t tracks);

// A line in the track's log.
void KN_BatchTrack_Log_Action(const KN_BatchJob& job, const char* action);
