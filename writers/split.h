#pragma once

// The results of splitting polygons. The polygons go back into their own class: the first piece of
// a polygon keeps its identifier and is updated when its shape has changed, the others are added,
// and polygons without a piece are deleted.
//
// The identifiers must be resolved (KN_Request_Resolve_Polygon_Fids). What the writers have written
// they remove from the identifier map of the writer's first image, whose features must all be of
// the class that is written.

#include "writers/result_features.h"

void KN_Write_Polygons_Split(KN_ResultWriter& writer, KN_Class& polygons);

// Adds the lines of the run to an output class. The first image holds the splitting lines.
void KN_Write_Polygons_Split_Lines(KN_ResultWriter& writer, KN_Class& output);
