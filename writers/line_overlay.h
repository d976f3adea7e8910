#pragma once

// The results of overlays of lines with areas, as new features of an output class. The lines are
// layer 1 and the writer's first image, the areas layer 2 and the second.
//
// A result line carries the row of its source line and one for each area beside it, led by the
// attribute "$SideCode": 1 or 2 for the side of the written line on which the area lies. The
// sources are loaded into the request (KN_Refs::Overlay).

#include "writers/result_features.h"

// A feature for every arc, and one for all arcs with the same sources, which must be indexed. Both
// follow the context's methods for Z, M and identifiers.
void KN_Write_Lines_Overlay_Areas_SinglePart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Lines_Overlay_Areas_MultiPart(KN_ResultWriter& writer, KN_Class& output);

// Add the rows of an arc's sources, or of an indexed arc's, to the output feature. `reversed` says
// that the feature runs against the arc.
void KN_Write_Set_SideCode_Attributes(KN_ResultWriter& writer, int32_t arc, bool reversed);
void KN_Write_Set_SideCode_Run_Attributes(KN_ResultWriter& writer, const KN_Run& run,
                                          bool reversed);
