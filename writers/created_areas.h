#pragma once

// Areas that a run has built from lines, cut out of an area, or found where areas overlap. Those
// that are staged reach the host after a second run (write_back.h).

#include "writers/write_back.h"

// ---- From lines

// Gives every polygon of the run to the sink, without rows.
void KN_Write_Areas_Create_From_Lines(KN_ResultWriter& writer, KN_Class& areas,
                                      const KN_FeatureSink& sink);

// The same with the rows of the labels in each polygon (KN_Refs::Labeled), and under the identifier
// that its first reference has been given. KN_STATUS_LABEL_POLYGON for a polygon without
// references.
void KN_Write_Labeled_Areas_Polygons(KN_ResultWriter& writer, KN_Class& areas,
                                     const KN_FeatureSink& sink);

// Adds the polygons that lines have closed and no area covers (KN_Refs::Topology). Answers whether
// there were any.
bool KN_Write_Areas_Auto_Complete_New(KN_ResultWriter& writer, KN_Class& areas);

// ---- From one area, the only one of the writer's first image

// Stages its pieces, each with its row. The first continues the area, the others are new. `method`
// says whose Z, M and identifier a vertex takes where a line cuts.
void KN_Write_Areas_Split_Stage(KN_ResultWriter& writer, KN_Class& areas, const KN_Staging& staging,
                                KN_ADJUSTMENT_METHOD method);

// ---- From the planar overlay of a class with itself, whose polygon references are indexed

// Every area keeps what it covers alone, or is deleted when that is nothing. Each piece that
// several cover is added with the rows of all.
void KN_Write_Areas_Create_From_Areas_Replace(KN_ResultWriter& writer, KN_Class& areas);

// Stages the pieces that several cover as new areas.
void KN_Write_Areas_Create_From_Areas_Stage(KN_ResultWriter& writer, KN_Class& areas,
                                            const KN_Staging& staging);

// Stages what each area covers alone, under its identifiers.
void KN_Write_Areas_Create_From_Areas_Reload(KN_ResultWriter& writer, KN_Class& areas,
                                             const KN_Staging& staging);
