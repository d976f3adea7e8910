#pragma once

// Results into the layers of the run's spatial database. An output opens a layer for each of the
// request's feature types, and takes rows until it is closed. Then, and all together, the layers
// take the place of old ones and are listed; whatever ends a run before that leaves the old ones.
//
// Opening throws OV_OUTPUT_TYPE for a feature type that the result does not have, and, unless of
// points, OV_EXTENT_X_EMPTY, OV_EXTENT_Y_EMPTY or OV_DATABASE_UNITS for an extent that gives no
// units. After any other failure the database has been given up, and the run must end without
// another call.

#include "ovproc/base/work_area.h"

void KN_SpatialDb_Open_Area_Output(OvWorkArea& work);
void KN_SpatialDb_Open_Line_Output(OvWorkArea& work);
void KN_SpatialDb_Open_Point_Output(OvWorkArea& work);

// Writes the graph's row back, finishes the layers and commits.
void KN_SpatialDb_Close_Output(OvWorkArea& work);

// A line gets the number of the last chain that was begun in it. Adding answers whether the chain
// is full with that vertex.
void KN_SpatialDb_Start_Line(OvWorkArea& work, const OvArc& chain);
bool KN_SpatialDb_Add_Vertex(OvWorkArea& work, const OvPoint& at);

// Where it may, drops a line that has one polygon on both sides and is no longer than the request's
// dangle distance. Says if it wrote the line.
bool KN_SpatialDb_Write_Line(OvWorkArea& work, int32_t end_node, bool may_drop);

void KN_SpatialDb_Polygon_Add_Vertex(OvWorkArea& work, bool new_ring, const OvPoint& at);
void KN_SpatialDb_Write_Polygon(OvWorkArea& work, int32_t polygon);

void KN_SpatialDb_Write_Point(OvWorkArea& work, int32_t number, const OvPoint& at);
