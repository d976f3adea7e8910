// What the processor calls of this subsystem.

#include "exchange/coverage/labels.h"
#include "exchange/coverage/regions.h"
#include "exchange/coverage/routes.h"
#include "exchange/coverage/sink.h"
#include "exchange/coverage/sources.h"
#include "exchange/shapefile/shapefile_output.h"
#include "exchange/shapefile/shapefile_sources.h"
#include "exchange/spatialdb/connection.h"
#include "exchange/spatialdb/layer_output.h"
#include "exchange/text/text_sources.h"
#include "ovproc/base/exchange.h"

namespace {

template <KN_CoverageResult result>
void create_coverage(OvWorkArea& work) {
  KN_Coverage_Create_Output(work, result);
}

}  // namespace

constinit OvExchange ov_exchange = {
    .Shapefile_Get_Extent = KN_Shapefile_Get_Extent,
    .Coverage_Get_Extent = KN_Coverage_Get_Extent,
    .Coverage_Get_Precision = KN_Coverage_Get_Precision,
    .Coverage_Exists = [](const char* name) { return feskar_coverage_exists(name); },

    .Input_Read_Text_Segments = KN_Input_Read_Text_Segments,
    .Input_Read_Table_CX = KN_Input_Read_Table_CX,
    .Input_Read_Table_PX = KN_Input_Read_Table_PX,
    .Input_Read_Shapefile_Areas = KN_Input_Read_Shapefile_Areas,
    .Input_Read_Shapefile_Lines = KN_Input_Read_Shapefile_Lines,
    .Input_Read_Shapefile_Points = KN_Input_Read_Shapefile_Points,
    .Input_Read_Coverage_Arcs = KN_Input_Read_Coverage_Arcs,
    .Input_Read_Coverage_Polygons = KN_Input_Read_Coverage_Polygons,
    .Input_Read_Coverage_Rings = KN_Input_Read_Coverage_Rings,
    .Input_Read_Coverage_Lines = KN_Input_Read_Coverage_Lines,
    .Input_Read_Coverage_Points = KN_Input_Read_Coverage_Points,
    .Coverage_Build_Route_Sections = KN_Coverage_Build_Route_Sections,

    .Shapefile_Load_Points = ov_output_load_points_shapefile,
    .Coverage_Load_Points = ov_output_load_points_coverage,

    .Coverage_Transfer_Labels = KN_Coverage_Transfer_Labels,
    .Coverage_Transfer_Labels_By_Id = KN_Coverage_Transfer_Labels_By_Id,
    .Coverage_Build_Regions = KN_Coverage_Build_Regions,
    .Coverage_Build_Regions_By_Class = KN_Coverage_Build_Regions_By_Class,

    .SpatialDb_Connect = KN_SpatialDb_Connect,
    .SpatialDb_Disconnect = KN_SpatialDb_Disconnect,

    .Shapefile_Create_Area_Output = KN_Shapefile_Create_Area_Output,
    .Shapefile_Create_Line_Output = KN_Shapefile_Create_Line_Output,
    .Shapefile_Create_Point_Output = KN_Shapefile_Create_Point_Output,
    .Shapefile_Polygon_Add_Vertex = KN_Shapefile_Polygon_Add_Vertex,
    .Shapefile_Line_Add_Vertex = KN_Shapefile_Line_Add_Vertex,
    .Shapefile_Point_Add_Vertex = KN_Shapefile_Point_Add_Vertex,
    .Shapefile_Write_Polygon = KN_Shapefile_Write_Polygon,
    .Shapefile_Write_Line = KN_Shapefile_Write_Line,
    .Shapefile_Write_Point = KN_Shapefile_Write_Point,
    .Shapefile_Close_Output = KN_Shapefile_Close_Output,
    .Shapefile_Save = KN_Shapefile_Save,
    .Shapefile_Put_In_Place = KN_Shapefile_Put_In_Place,

    .Coverage_Create_Area_Output = create_coverage<KN_CoverageResult::areas>,
    .Coverage_Create_Line_Output = create_coverage<KN_CoverageResult::lines>,
    .Coverage_Create_Point_Output = create_coverage<KN_CoverageResult::points>,
    .Coverage_Create_Label_Output = create_coverage<KN_CoverageResult::labels>,
    .Coverage_Create_Line_Label_Output = create_coverage<KN_CoverageResult::line_labels>,
    .Coverage_Close_Output = KN_Coverage_Close_Output,
    .Coverage_Commit = KN_Coverage_Commit,
    .Coverage_Arc_Add_Vertex = KN_Coverage_Arc_Add_Vertex,
    .Coverage_Write_Arc = KN_Coverage_Write_Arc,
    .Coverage_Write_Arc_Attributes = KN_Coverage_Write_Arc_Attributes,
    .Coverage_Write_Node_Attributes = KN_Coverage_Write_Node_Attributes,
    .Coverage_Polygon_Add_Vertex = KN_Coverage_Polygon_Add_Vertex,
    .Coverage_Pal_Add_Entry = KN_Coverage_Pal_Add_Entry,
    .Coverage_Write_Polygon = KN_Coverage_Write_Polygon,
    .Coverage_Write_Label = KN_Coverage_Write_Label,
    .Coverage_Write_Polygon_Parentage = KN_Coverage_Write_Polygon_Parentage,
    .Coverage_Write_Region_Parentage = KN_Coverage_Write_Region_Parentage,
    .Coverage_Write_Line_Parentage = KN_Coverage_Write_Line_Parentage,
    .Coverage_Write_Line_Sides = KN_Coverage_Write_Line_Sides,
    .Coverage_Write_Node_Parentage = KN_Coverage_Write_Node_Parentage,

    .SpatialDb_Open_Area_Output = KN_SpatialDb_Open_Area_Output,
    .SpatialDb_Open_Line_Output = KN_SpatialDb_Open_Line_Output,
    .SpatialDb_Open_Point_Output = KN_SpatialDb_Open_Point_Output,
    .SpatialDb_Close_Output = KN_SpatialDb_Close_Output,
    .SpatialDb_Start_Line = KN_SpatialDb_Start_Line,
    .SpatialDb_Add_Vertex = KN_SpatialDb_Add_Vertex,
    .SpatialDb_Write_Line = KN_SpatialDb_Write_Line,
    .SpatialDb_Polygon_Add_Vertex = KN_SpatialDb_Polygon_Add_Vertex,
    .SpatialDb_Write_Polygon = KN_SpatialDb_Write_Polygon,
    .SpatialDb_Write_Point = KN_SpatialDb_Write_Point,
};
