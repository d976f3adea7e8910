#pragma once

// One run of the overlay processor, from its description to what is read back of it. An operation
// makes a request for its context, lets a set-up (setups.h) describe the run, runs it, loads the
// references that its result writer reads (reference_loader.h), and drops the request.
//
// A further run on the same request starts with KN_OverlayRequest_Set_Defaults. One thread at a
// time uses a request.

#include <memory>

#include "glenvor/request.h"
#include "runtime/context.h"
#include "runtime/keyed_tables.h"
#include "runtime/ref_table.h"

struct KN_OverlayRequest {
  KN_Context* context;  // null only for requests that are never run

  // Which source features the output elements come from. Null until a loader fills them.
  std::unique_ptr<KN_RefTable> polygon_refs, arc_refs, node_refs, label_refs;
  std::unique_ptr<SkipListHandle> polygon_numbers;  // of a labelled run: record number to polygon

  // The same references by output element, once they are indexed. They point into the tables.
  std::unique_ptr<KN_RunIndex> polygon_runs, arc_runs, node_runs;

  // The largest group number written to the seam files, and how often it grew.
  uint32_t seam_group_max = 0, seam_group_count = 0;

  KN_MemoryCache* memory_cache = nullptr;  // lent to the run by a tiled operation

  // The context's mapping to the grid when the request was made. A run sets up its own, which the
  // context then holds.
  OvCoordConversion model;

  OverlayControlData control{};  // what the processor reads

  // Holds the defaults and the engine's services. Reports no steps for a context that suppresses
  // its progress.
  explicit KN_OverlayRequest(KN_Context* context);
};

// Describes a run without layers that writes result channels, with all services installed. Keeps
// the output root, and whatever was loaded.
void KN_OverlayRequest_Set_Defaults(KN_OverlayRequest& request);
