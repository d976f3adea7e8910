#pragma once

// Layers from shapefiles. A feature's number is that of its record, from 1; Z, M and the attribute
// table are not read. Each call opens the file and closes it again.
//
// All throw OV_SHAPEFILE_OPEN for a file that cannot be opened, OV_SHAPEFILE_READ for a record that
// cannot be read or a polygon that is not closed, OV_SHAPEFILE_RECORDS and OV_SHAPEFILE_PARTS for
// too many records or parts, OV_X_OUT_OF_RANGE or OV_Y_OUT_OF_RANGE.

#include "ovproc/base/work_area.h"

// What the shapes reach, whatever the header says; KN_EMPTY_MBR without any. The name is without
// ".shp".
void KN_Shapefile_Get_Extent(const char* name, KN_Mbr& extent);

// These take a layer's index. Areas come from files of polygons, else OV_SHAPEFILE_TYPE; where
// polygons are built from lines also from files of lines, else OV_SOURCE_TEXT.
void KN_Input_Read_Shapefile_Areas(OvWorkArea& work, int32_t layer);
void KN_Input_Read_Shapefile_Lines(OvWorkArea& work, int32_t layer);

// Every vertex of any kind of shape is a point. The first puts them into the store, the second
// hands the same points in the same order to the point output.
void KN_Input_Read_Shapefile_Points(OvWorkArea& work, int32_t layer);
void ov_output_load_points_shapefile(OvWorkArea& work, int32_t layer);
