#pragma once

// Everything that the processor asks of the exchange subsystem: files, coverages and spatial
// databases as sources and sinks. That subsystem lies above the processor and defines this table;
// the contract of an entry stands with its function there.
//
// What a sink keeps between calls hangs on the run's work area, so runs do not meet.
// Failures are thrown. Texts name files as the request gives them.

#include <cstdint>

#include "glenvor/records.h"
#include "ovproc/base/geometry.h"

struct OvWorkArea;
struct OvArc;

struct OvExchange {
  using Run = void (*)(OvWorkArea& work);
  using Layer = void (*)(OvWorkArea& work, int32_t layer);  // index, from 0
  using PartVertex = void (*)(OvWorkArea& work, bool new_part, const OvPoint& at);

  // Sources. The extents are in coordinates; KN_EMPTY_MBR where there are no features.
  void (*Shapefile_Get_Extent)(const char* name, KN_Mbr& extent);
  void (*Coverage_Get_Extent)(const char* name, KN_Mbr& extent);
  int32_t (*Coverage_Get_Precision)(const char* name);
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
  void (*SpatialDb_Disconnect)(OvWorkArea& work);  // rolls back what is not committed

  // Shapefile sinks. The names are without ".shp"; writing empties the working shape.
  void (*Shapefile_Create_Area_Output)(OvWorkArea& work, const char* name);
  void (*Shapefile_Create_Line_Output)(OvWorkArea& work, const char* name);
  void (*Shapefile_Create_Point_Output)(OvWorkArea& work, const char* name, bool multipoint);
  PartVertex Shapefile_Polygon_Add_Vertex, Shapefile_Line_Add_Vertex;
  void (*Shapefile_Point_Add_Vertex)(OvWorkArea& work, const OvPoint& at);
  Run Shapefile_Write_Polygon, Shapefile_Write_Line, Shapefile_Write_Point;
  Run Shapefile_Close_Output;
  Run Shapefile_Save, Shapefile_Put_In_Place;  // all that the run has written

  // Coverage sinks. Adding a vertex answers whether the arc is full and must be cut.
  Run Coverage_Create_Area_Output, Coverage_Create_Line_Output, Coverage_Create_Point_Output;
  Run Coverage_Create_Label_Output, Coverage_Create_Line_Label_Output;
  Run Coverage_Close_Output;
  Run Coverage_Commit;  // all that the run has written
  bool (*Coverage_Arc_Add_Vertex)(OvWorkArea& work, const OvPoint& at);
  void (*Coverage_Write_Arc)(OvWorkArea& work, const OvArc& arc);
  void (*Coverage_Write_Arc_Attributes)(OvWorkArea& work, const OvArc& arc);
  void (*Coverage_Write_Node_Attributes)(OvWorkArea& work, const OvArc& arc);
  PartVertex Coverage_Polygon_Add_Vertex;
  void (*Coverage_Pal_Add_Entry)(OvWorkArea& work, int32_t chain, int32_t node, int32_t polygon);
  void (*Coverage_Write_Polygon)(OvWorkArea& work, int32_t polygon);
  void (*Coverage_Write_Label)(OvWorkArea& work, int32_t number, const OvPoint& at);
  void (*Coverage_Write_Polygon_Parentage)(OvWorkArea& work, int32_t polygon, int32_t layer,
                                           int32_t feature);
  void (*Coverage_Write_Region_Parentage)(OvWorkArea& work, int32_t layer, int32_t feature,
                                          int32_t polygon);
  void (*Coverage_Write_Line_Parentage)(OvWorkArea& work, int32_t chain, int32_t layer,
                                        int32_t feature);
  void (*Coverage_Write_Line_Sides)(OvWorkArea& work, int32_t chain, int32_t layer, int32_t left,
                                    int32_t right);
  void (*Coverage_Write_Node_Parentage)(OvWorkArea& work, int32_t node, int32_t layer,
                                        int32_t feature);

  // Database sinks. Adding a vertex to a line answers whether its chain is full.
  Run SpatialDb_Open_Area_Output, SpatialDb_Open_Line_Output, SpatialDb_Open_Point_Output;
  Run SpatialDb_Close_Output;  // commits
  void (*SpatialDb_Start_Line)(OvWorkArea& work, const OvArc& arc);
  bool (*SpatialDb_Add_Vertex)(OvWorkArea& work, const OvPoint& at);
  bool (*SpatialDb_Write_Line)(OvWorkArea& work, int32_t end_node, bool may_drop);
  PartVertex SpatialDb_Polygon_Add_Vertex;
  void (*SpatialDb_Write_Polygon)(OvWorkArea& work, int32_t polygon);
  void (*SpatialDb_Write_Point)(OvWorkArea& work, int32_t number, const OvPoint& at);
};

extern OvExchange ov_exchange;
