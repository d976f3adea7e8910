#pragma once

// Results into shapefiles: of polygons, of lines and of points, one of each at a time. Vertices
// gather in a working shape until it is written, as the record with the next "ID", from 1.
//
// The files belong to the run. Until they are put in place, a file that they replace stays, also
// where it is a source; a run that ends before that leaves none. Names are without ".shp". Failures
// are OV_SHAPEFILE_OPEN and OV_SHAPEFILE_COLUMNS for a file that cannot be made, OV_SHAPEFILE_VALUE
// for a value that does not fit its column, OV_SHAPEFILE_WRITE for a write that fails.

#include "ovproc/base/work_area.h"

void KN_Shapefile_Create_Area_Output(OvWorkArea& work, const char* name);
void KN_Shapefile_Create_Line_Output(OvWorkArea& work, const char* name);
void KN_Shapefile_Create_Point_Output(OvWorkArea& work, const char* name, bool multipoint);

// The first vertex of a shape begins a part in any case.
void KN_Shapefile_Polygon_Add_Vertex(OvWorkArea& work, bool new_ring, const OvPoint& at);
void KN_Shapefile_Line_Add_Vertex(OvWorkArea& work, bool new_part, const OvPoint& at);
void KN_Shapefile_Point_Add_Vertex(OvWorkArea& work, const OvPoint& at);

void KN_Shapefile_Write_Polygon(OvWorkArea& work);
void KN_Shapefile_Write_Line(OvWorkArea& work);

// A file of single points gets a record for each point, all with one "ID".
void KN_Shapefile_Write_Point(OvWorkArea& work);

void KN_Shapefile_Close_Output(OvWorkArea& work);

// All that the run has closed.
void KN_Shapefile_Save(OvWorkArea& work);
void KN_Shapefile_Put_In_Place(OvWorkArea& work);
