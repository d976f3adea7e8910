#pragma once

// The results of overlays of lines with areas, as new features of an output class. The lines are
// layer 1 and the writer's first image, the areas layer 2 and the second.
//
// A result line carries the row of its source line and one for each area beside it, led by the
// attribute "$SideCode": 1 or 2 for the side of the written line on which the area lies. The
// sources are loaded into the request (KN_Refs::Overlay).

#include "writers/element_overlay.h"

// A feature for every arc, and one for all arcs with the same sources, which must be indexed. Both
// follow the context's methods for Z, M and identifiers.
void KN_Write_Lines_Overlay_Areas_SinglePart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Lines_Overlay_Areas_MultiPart(KN_ResultWriter& writer, KN_Class& output);

// Either of them into a sink. Follows KN_Write_Start for the output class.
void KN_Write_Lines_Overlay_Areas(KN_ResultWriter& writer, bool multi_part,
                                  const KN_ElementSink& sink);

// Adds the row of an area that a reference names with its side, led by that side. `reversed` says
// that the feature runs against the arc.
void KN_Write_Load_Side_Row(KN_ResultWriter& writer, const KN_ClassImage& areas,
                            const KN_RefRecord& ref, bool reversed);
