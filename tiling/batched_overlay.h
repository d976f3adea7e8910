#pragma once

// Overlays that are not planar, for input that lies in heaps and that tiles therefore cannot thin
// out. The input is cut into batches of features, and each is overlaid with all areas in a run of
// its own. The tiled operations come here; no host does.
//
// The areas are those in `area`, or in the extent of the input's graph without one; a clip
// dissolves them first. The input is what lies in or beside the box of those areas, and nothing is
// cut at `area`. Results get new identifiers and come in the order of the batches, whatever the
// number of tracks is. On tracks, single points, and multi-part lines that are not queued, go to
// the host at once instead, under the context's running number.
//
// The channel caches of slots 1 to 4 must be free, and are so afterwards. No class is closed, and
// the context's runs report no steps from then on. Failures:
//
//   KN_STATUS_NOT_AREAS, KN_STATUS_NOT_LINES, KN_STATUS_NOT_POINTS: a class of the wrong kind
//   KN_STATUS_PARTS, KN_STATUS_BATCH_OVERLAY_TYPE: another option
//   KN_STATUS_NO_CLIP_AREAS, KN_STATUS_NO_BATCH_AREAS: no areas, for an input of areas and another
//   KN_STATUS_NO_AREAS_TO_CLIP, KN_STATUS_NO_SPLITTING_LINES, KN_STATUS_NO_BATCH_POINTS: no input
//   KN_STATUS_TOO_MANY_BATCH_AREAS: the areas have more segments than the form takes
//   KN_STATUS_..._DRAIN: the host refused a staged result
//
// A run that fails passes its own status on, and so does the host elsewhere.

#include "glenvor/records.h"
#include "glenvor/status.h"

struct KN_BatchedResult {
  KN_Status status;

  // The host was offered a feature, even if it refused. The work must not be done again then.
  bool reached_host = false;
};

// The second form runs four batches at a time.
KN_BatchedResult KN_Areas_Clip_With_Areas_Batched_SEQ(const KN_Mbr* area, KN_Class& input,
                                                      KN_Class& areas, KN_Class& output,
                                                      KN_OPTION parts);
KN_BatchedResult KN_Areas_Clip_With_Areas_Batched_PRL(const KN_Mbr* area, KN_Class& input,
                                                      KN_Class& areas, KN_Class& output,
                                                      KN_OPTION parts);

// The same with what a host expects of tiles: results are cut at the extent, and the host's refusal
// of a result is passed on. Areas that reach beyond the extent must not have Z, M or identifiers.
KN_BatchedResult KN_Areas_Clip_In_Extent_Batched_SEQ(const KN_Mbr* extent, KN_Class& input,
                                                     KN_Class& areas, KN_Class& output,
                                                     KN_OPTION parts);
KN_BatchedResult KN_Areas_Clip_In_Extent_Batched_PRL(const KN_Mbr* extent, KN_Class& input,
                                                     KN_Class& areas, KN_Class& output,
                                                     KN_OPTION parts);

// Runs without tolerance, so lines do not snap to the outline.
KN_BatchedResult KN_Lines_Clip_With_Areas_Batched(const KN_Mbr* area, KN_Class& lines,
                                                  KN_Class& areas, KN_Class& output,
                                                  KN_OPTION parts);

// The intersection, with areas of up to 1,000,000 segments.
KN_BatchedResult KN_Lines_Overlay_With_Areas_Batched_SEQ(const KN_Mbr* area, KN_Class& lines,
                                                         KN_Class& areas, KN_Class& output,
                                                         KN_OPTION parts);

// Clip or intersection on 1, 4, 8 or 10 tracks (else {-1, -1}), with areas of up to 350,000
// segments for lines and 500,000 for points.
KN_BatchedResult KN_Lines_Overlay_With_Areas_Batched_PRL(int32_t tracks, const KN_Mbr* area,
                                                         KN_Class& lines, KN_Class& areas,
                                                         KN_Class& output, KN_OPTION type,
                                                         KN_OPTION parts);
KN_BatchedResult KN_Points_Overlay_With_Areas_Batched_PRL(int32_t tracks, const KN_Mbr* area,
                                                          KN_Class& points, KN_Class& areas,
                                                          KN_Class& output, KN_OPTION type,
                                                          KN_OPTION parts);
