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

// ---- Steps that other writers share

struct KN_OutputPolygon {
  int32_t source;  // number of its source in the first image, 0 for none
  bool added;      // a new feature; else the source itself
};

// Gives the output feature the identifier of a polygon. One without sources gets a new one, which
// the request remembers.
KN_OutputPolygon KN_Write_Resolve_Output_Fid(KN_ResultWriter& writer, KN_Class& cls,
                                             int32_t polygon);

// Adds the rows of a polygon's sources and labels of layer 1. The last source gives the second
// identifier.
void KN_Write_Load_Polygon_Split_Attributes(KN_ResultWriter& writer, int32_t polygon);
