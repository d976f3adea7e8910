#pragma once

// Everything that the processor asks of the exchange subsystem: files, coverages and spatial
// databases as sources and sinks. That subsystem lies above the processor and fills this table when
// the library is loaded. An entry that it does not fill refuses with the status of a file or
// database that cannot be opened, so that no run takes a missing source for an empty one.
//
// The state behind the sinks of one kind is the process's: one run at a time writes to them.
// Statuses are 0 for success. Texts name files as the request gives them.

#include <cstdint>

#include "glenvor/records.h"
#include "ovproc/base/geometry.h"

struct OvWorkArea;
struct OvArc;

struct OvExchange {
  using Run = int32_t (*)(OvWorkArea& work);
  using Layer = int32_t (*)(OvWorkArea& work, int32_t layer);  // index, from 0
  using Vertex = int32_t (*)(OvWorkArea& work, const OvPoint& at);

  // Sources. The extents are in coordinates.
  int32_t (*Shapefile_Get_Extent)(const char* name, KN_Mbr& extent);
  int32_t (*Coverage_Get_Extent)(const char* name, KN_Mbr& extent);
  int32_t (*Coverage_Get_Precision)(const char* name, int32_t& precision);
  bool (*Coverage_Exists)(const char* name);

  Layer Input_Read_Text_Segments, Input_Read_Table_CX, Input_Read_Table_PX;
  Layer Input_Read_Shapefile_Areas, Input_Read_Shapefile_Lines, Input_Read_Shapefile_Points;
  Layer Input_Read_Coverage_Arcs, Input_Read_Coverage_Polygons, Input_Read_Coverage_Rings;
  Layer Input_Read_Coverage_Lines, Input_Read_Coverage_Points;
  Layer Coverage_Build_Route_Sections;

  // Points of a layer for the point output.
  Layer Shapefile_Load_Points, Coverage_Load_Points;

  // Work on coverages after the output.
  Run Coverage_Transfer_Labels, Coverage_Transfer_Labels_By_Id;
  Run Coverage_Build_Regions, Coverage_Build_Regions_By_Class;

  // The database of the whole run. Connecting succeeds while the run's database output is off.
  Run SpatialDb_Connect;
  int32_t (*SpatialDb_Disconnect)();

  // Shapefile sinks. The names are without "_l" and the like; writing empties the working shape.
  int32_t (*Shapefile_Create_Area_Output)(const char* name);
  int32_t (*Shapefile_Create_Line_Output)(const char* name);
  int32_t (*Shapefile_Create_Point_Output)(const char* name, bool multipoint);
  void (*Shapefile_Polygon_Add_Vertex)(OvWorkArea& work, const OvPoint& at, int32_t polygon,
                                       int32_t ring);
  void (*Shapefile_Line_Add_Vertex)(OvWorkArea& work, const OvPoint& at);
  void (*Shapefile_Line_Add_Part_Vertex)(OvWorkArea& work, const OvPoint& at, int32_t number);
  void (*Shapefile_Point_Add_Vertex)(OvWorkArea& work, const OvPoint& at);
  int32_t (*Shapefile_Write_Polygon)();
  int32_t (*Shapefile_Write_Line)();
  int32_t (*Shapefile_Write_Point)();
  void (*Shapefile_Close_Output)();

  // Coverage sinks. Vertex entries answer 1 when the arc is full and must be cut.
  Run Coverage_Create_Area_Output, Coverage_Create_Line_Output, Coverage_Create_Point_Output;
  Run Coverage_Create_Label_Output, Coverage_Create_Line_Label_Output;
  Run Coverage_Close_Output;
  Vertex Coverage_Arc_Add_Vertex;
  int32_t (*Coverage_Write_Arc)(OvWorkArea& work, const OvArc& arc);
  int32_t (*Coverage_Write_Arc_Attributes)(OvWorkArea& work, const OvArc& arc);
  int32_t (*Coverage_Write_Node_Attributes)(OvWorkArea& work, const OvArc& arc);
  void (*Coverage_Polygon_Add_Vertex)(OvWorkArea& work, bool new_ring, const OvPoint& at);
  void (*Coverage_Pal_Add_Entry)(OvWorkArea& work, int32_t chain, int32_t node, int32_t polygon);
  int32_t (*Coverage_Write_Polygon)(OvWorkArea& work, int32_t polygon);
  int32_t (*Coverage_Write_Label)(OvWorkArea& work, int32_t number, const OvPoint& at);
  int32_t (*Coverage_Write_Polygon_Parentage)(OvWorkArea& work, int32_t polygon, int32_t layer,
                                              int32_t feature);
  int32_t (*Coverage_Write_Region_Parentage)(OvWorkArea& work, int32_t layer, int32_t feature,
                                             int32_t polygon);
  int32_t (*Coverage_Write_Line_Parentage)(OvWorkArea& work, int32_t chain, int32_t layer,
                                           int32_t feature);
  int32_t (*Coverage_Write_Line_Sides)(OvWorkArea& work, int32_t chain, int32_t layer, int32_t left,
                                       int32_t right);
  int32_t (*Coverage_Write_Node_Parentage)(OvWorkArea& work, int32_t node, int32_t layer,
                                           int32_t feature);

  // Database sinks. Vertex entries answer 1 when the row is full.
  Run SpatialDb_Open_Area_Output, SpatialDb_Open_Line_Output, SpatialDb_Open_Point_Output;
  Run SpatialDb_Close_Output;  // commits
  int32_t (*SpatialDb_Start_Line)(OvWorkArea& work, const OvArc& arc);
  Vertex SpatialDb_Add_Vertex;
  int32_t (*SpatialDb_Write_Line)(OvWorkArea& work, int32_t end_node, bool turn_back,
                                  bool& dropped);
  Vertex SpatialDb_Polygon_Add_Vertex;
  int32_t (*SpatialDb_Write_Polygon)(OvWorkArea& work, int32_t polygon);
  int32_t (*SpatialDb_Write_Point)(OvWorkArea& work, int32_t number, const OvPoint& at);
};

extern OvExchange ov_exchange;
