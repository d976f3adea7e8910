/*
 * Fills the exchange table with functions that touch no file, coverage or database. An entry
 * answers with a fixed status, does nothing, or gives a plain reply, such as that no coverage
 * exists. The status goes by the kind of source or sink: coverage sources answer OV_COVERAGE_OPEN,
 * coverage sinks and the work after the output OV_COVERAGE_FILE. The table is a global that can be
 * written to, so other code can put working functions in its entries.
 */
#include "ovproc/base/exchange.h"

#include "ovproc/base/work_area.h"

namespace {

// One template fits entries with different parameters: the status is named, and the argument types
// follow from the entry that is being filled. A work area taken by reference stays a reference
// there, so it is not copied for a call that makes no use of it.
template <int32_t Status, class... Arguments>
int32_t refuse(Arguments...) {
  return Status;
}

// For entries that have no answer to give, such as adding a vertex to a shape. The failure shows
// at the calls around them, as creating the output and writing the shape both refuse.
template <class... Arguments>
void ignore(Arguments...) {}

// Refuses only a run that wants database output, so that others get past this step. It reads the
// outputs, which have to be settled before the call. Disconnecting answers 0 in either case, as
// there is nothing to roll back.
constexpr auto connect = [](OvWorkArea& work) -> int32_t {
  return work.params->outputs.database ? OV_DATABASE : 0;
};

}  // namespace

// Designated initialisers have to stand in the order in which the struct declares its entries, so
// an entry that moves there has to move here too.
OvExchange ov_exchange = {
    .Shapefile_Get_Extent = refuse<OV_SHAPEFILE_OPEN>,
    .Coverage_Get_Extent = refuse<OV_COVERAGE_OPEN>,
    .Coverage_Get_Precision = refuse<OV_COVERAGE_OPEN>,
    .Coverage_Exists = [](const char*) { return false; },

    .Input_Read_Text_Segments = refuse<OV_TEXT_OPEN>,
    .Input_Read_Table_CX = refuse<OV_TEXT_OPEN>,
    .Input_Read_Table_PX = refuse<OV_TEXT_OPEN>,
    .Input_Read_Shapefile_Areas = refuse<OV_SHAPEFILE_OPEN>,
    .Input_Read_Shapefile_Lines = refuse<OV_SHAPEFILE_OPEN>,
    .Input_Read_Shapefile_Points = refuse<OV_SHAPEFILE_OPEN>,
    .Input_Read_Coverage_Arcs = refuse<OV_COVERAGE_OPEN>,
    .Input_Read_Coverage_Polygons = refuse<OV_COVERAGE_OPEN>,
    .Input_Read_Coverage_Rings = refuse<OV_COVERAGE_OPEN>,
    .Input_Read_Coverage_Lines = refuse<OV_COVERAGE_OPEN>,
    .Input_Read_Coverage_Points = refuse<OV_COVERAGE_OPEN>,
    .Coverage_Build_Route_Sections = refuse<OV_COVERAGE_OPEN>,

    .Shapefile_Load_Points = refuse<OV_SHAPEFILE_OPEN>,
    .Coverage_Load_Points = refuse<OV_COVERAGE_OPEN>,

    .Coverage_Transfer_Labels = refuse<OV_COVERAGE_FILE>,
    .Coverage_Transfer_Labels_By_Id = refuse<OV_COVERAGE_FILE>,
    .Coverage_Build_Regions = refuse<OV_COVERAGE_FILE>,
    .Coverage_Build_Regions_By_Class = refuse<OV_COVERAGE_FILE>,

    .SpatialDb_Connect = connect,
    .SpatialDb_Disconnect = refuse<0>,

    .Shapefile_Create_Area_Output = refuse<OV_SHAPEFILE_OPEN>,
    .Shapefile_Create_Line_Output = refuse<OV_SHAPEFILE_OPEN>,
    .Shapefile_Create_Point_Output = refuse<OV_SHAPEFILE_OPEN>,
    .Shapefile_Polygon_Add_Vertex = ignore,
    .Shapefile_Line_Add_Vertex = ignore,
    .Shapefile_Line_Add_Part_Vertex = ignore,
    .Shapefile_Point_Add_Vertex = ignore,
    .Shapefile_Write_Polygon = refuse<OV_SHAPEFILE_OPEN>,
    .Shapefile_Write_Line = refuse<OV_SHAPEFILE_OPEN>,
    .Shapefile_Write_Point = refuse<OV_SHAPEFILE_OPEN>,
    .Shapefile_Close_Output = ignore,

    .Coverage_Create_Area_Output = refuse<OV_COVERAGE_FILE>,
    .Coverage_Create_Line_Output = refuse<OV_COVERAGE_FILE>,
    .Coverage_Create_Point_Output = refuse<OV_COVERAGE_FILE>,
    .Coverage_Create_Label_Output = refuse<OV_COVERAGE_FILE>,
    .Coverage_Create_Line_Label_Output = refuse<OV_COVERAGE_FILE>,
    .Coverage_Close_Output = refuse<OV_COVERAGE_FILE>,
    .Coverage_Arc_Add_Vertex = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Arc = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Arc_Attributes = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Node_Attributes = refuse<OV_COVERAGE_FILE>,
    .Coverage_Polygon_Add_Vertex = ignore,
    .Coverage_Pal_Add_Entry = ignore,
    .Coverage_Write_Polygon = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Label = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Polygon_Parentage = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Region_Parentage = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Line_Parentage = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Line_Sides = refuse<OV_COVERAGE_FILE>,
    .Coverage_Write_Node_Parentage = refuse<OV_COVERAGE_FILE>,

    .SpatialDb_Open_Area_Output = refuse<OV_DATABASE>,
    .SpatialDb_Open_Line_Output = refuse<OV_DATABASE>,
    .SpatialDb_Open_Point_Output = refuse<OV_DATABASE>,
    .SpatialDb_Close_Output = refuse<OV_DATABASE>,
    .SpatialDb_Start_Line = refuse<OV_DATABASE>,
    .SpatialDb_Add_Vertex = refuse<OV_DATABASE>,
    .SpatialDb_Write_Line = refuse<OV_DATABASE>,
    .SpatialDb_Polygon_Add_Vertex = refuse<OV_DATABASE>,
    .SpatialDb_Write_Polygon = refuse<OV_DATABASE>,
    .SpatialDb_Write_Point = refuse<OV_DATABASE>,
};
