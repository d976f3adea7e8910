#pragma once

// The result of one chunk of an overlay of areas. The chunk's run holds features with all that lies
// around them. What is only there for that counts as "seen", since its own surroundings may be
// missing. So a result is whole when one of its sources is not just seen, and the first chunk that
// has it whole writes it.
//
// The writer's first image has the chunk's status and the store. The references of a planar run are
// loaded and indexed. Failures are those of writers/result_features.h.

#include "writers/area_overlay.h"

struct KN_ChunkedAreas {
  KN_Class& output;
  int32_t class_number;  // of the output class in its graph
  KN_OPTION type;
  KN_AreaWalk walk;

  // Both or none, with filled gaps. The first takes the ground that the run's result covers, the
  // second the results that the chunk leaves to others. Without them the gaps are written at once.
  KN_ClassImage *ground = nullptr, *foreign = nullptr;
};

void KN_Write_Areas_Overlay_Chunked(KN_ResultWriter& writer, const KN_ChunkedAreas& areas);

// Stages each polygon of a result, without rows, in the writer's third image.
void KN_Write_Areas_Overlay_Chunked_Carry(KN_ResultWriter& writer, KN_Class& output,
                                          int32_t class_number);
