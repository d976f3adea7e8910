#pragma once

// What the drivers of the tiled overlays share: the record of a call, the choice between the
// sequential and the parallel driver, and the last step of the parallel ones.

#include <cstdio>
#include <functional>

#include "glenvor/operations.h"
#include "operations/frame.h"
#include "operations/options.h"
#include "request/feature_cache.h"

// The arguments as the host gave them.
struct KN_TiledCall {
  const KN_Mbr* extent;
  KN_Class *input, *overlay, *output, *tile_class;
  KN_OverlayOptions options;
  int32_t start_level, bottom_level;
  FILE* log;

  KN_ClosedClasses closed_on_failure() const { return {input, overlay, tile_class}; }
};

// Throws KN_STATUS_NO_EXTENT for none.
const KN_Mbr& KN_Required_Extent(const KN_Mbr* extent);

// ---- The dispatcher

struct KN_Dispatch {
  const char* name;               // in the log's header
  bool checks_tolerance = false;  // of the output class, first of all
  bool prints_options = false;    // behind the header

  // What keeps a call from the tracks, although the host wants them.
  bool (*suits_tracks)(const KN_TiledCall& call) = nullptr;  // asked before the header; may be null
  bool single_parts_in_sequence = false;
  bool filled_gaps_in_sequence = false;
  bool heaps_in_sequence = false;  // the overlap test, unless the type is a clip

  // The exported drivers; they let nothing escape. Without the test the verdict is "none".
  KN_Status (*sequential)(const KN_TiledCall& call);
  KN_Status (*parallel)(int32_t tracks, const KN_TiledCall& call, KN_OverlapStatus overlap);
};

// Whether the user's setting "Parallel" is above 0; read anew each time.
bool KN_Registry_Get_Parallel();

// Runs the parallel driver when that setting says so or the context's factor is 100, with the track
// logs open, and reports the profile clocks. Answers the driver's status. A failure of its own,
// such as KN_STATUS_NULL_CLASS for no input, overlay or output class, closes nothing.
KN_Status KN_Tiled_Dispatch(const KN_Dispatch& dispatch, const KN_TiledCall& call) noexcept;

// ---- The drain

// Adds what the tracks have queued (KN_Track_Add_Feature) to the queue's class, in the order of
// arrival, each with a new identifier from the host, or numbered from 1. Throws `refusal` in
// place of what the host answers.
void KN_Tracks_Drain(knfeaturecache& queue, bool asks_identifiers, KN_STATUS refusal);

// The same for `total` features that lie elsewhere; next() gives null behind the last.
void KN_Tracks_Drain(KN_Class& output, int32_t total, bool asks_identifiers, KN_STATUS refusal,
                     const std::function<KN_Feature*()>& next);
