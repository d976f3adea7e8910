// Polygons that are cut and go back into their own class.

#include "writers/split.h"

#include "glenvor/operations.h"
#include "host/graph.h"
#include "operations/frame.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kPolygons = 2, kSplittingLines = 3;  // types of classes

// Ranks a class anew in its graph's list for as long as it lives.
class LentRank {
 public:
  LentRank(KN_Class& cls, uint32_t rank) : cls_(cls) {
    KN_Check(KN_Graph_Swap_Class_Rank(*cls.graph, cls, rank, old_));
  }
  ~LentRank() {
    uint32_t lent;
    KN_Graph_Swap_Class_Rank(*cls_.graph, cls_, old_, lent);
  }
  LentRank(const LentRank&) = delete;
  LentRank& operator=(const LentRank&) = delete;

 private:
  KN_Class& cls_;
  uint32_t old_ = 0;
};

// Where a new area can meet polygons: its envelope with a margin.
KN_SearchArea around(const KN_Feature& area, const KN_Graph& graph) {
  constexpr double kMarginInTolerances = 10;
  const double margin = kMarginInTolerances * graph.params.xy_tolerance;
  if (margin < 0) throw KN_STATUS_SEARCH_MARGIN;
  const KN_Mbr box = KN_Shape_Box(area.shape, KN_Shape_Read_Layout(area.shape));
  return KN_Search_In(
      KN_Mbr{box.xmin - margin, box.ymin - margin, box.xmax + margin, box.ymax + margin});
}

// The polygons of image 1 as the run has cut them.
void write_polygons(KN_OverlayRequest& request, KN_ClassImage& image, KN_Class& polygons) {
  KN_Request_Resolve_Polygon_Fids(request, image, &polygons);
  KN_Write_Polygons_Split(*KN_New_Writer(request, image), polygons);
}

}  // namespace

KN_Status KN_Polygons_Create_From_Area(KN_Class* polygons, KN_Feature* area, KN_OPTION type) {
  return KN_Run_Operation([&] {
    KN_Class& cls = KN_Required(polygons);
    if (!area || !area->shape) throw KN_STATUS_NO_SHAPE;
    KN_Log_Operation_Banner("KN_Polygons_Create_From_Area");
    KN_Context& context = *cls.graph->context;
    const KN_OperationSlot slot(context);
    const auto image = KN_New_Image(context), area_image = KN_New_Image(context);
    const KN_SearchArea searched = around(*area, *cls.graph);

    // The new area is a feature of the class too, and yields to those that are there.
    const KN_FeatureClass description = KN_Class_Describe(cls);
    KN_Load_Class(*image, cls, description, searched);
    KN_ClassImage_Open_Tables(*area_image, *cls.graph, description.kind);
    KN_ClassImage_Add_Feature(*area_image, {description.number, description.kind, 0, 1}, *area);
    KN_ClassImage_Finish_Tables(*image);
    KN_ClassImage_Finish_Tables(*area_image);

    if (type != KN_OPTION_UPDATE && type != KN_OPTION_UNION) throw KN_STATUS_CREATION_OPTION;
    const auto request = KN_New_Request(context);
    KN_Request_Setup(*request, KN_Setup::Polygons_Create_From_Area,
                     {.images = {image.get(), area_image.get()}, .option = type});
    KN_Run_Request(*request);
    KN_Request_Load_Refs(*request, KN_Refs::All);
    write_polygons(*request, *image, cls);
  });
}

KN_Status KN_Polygons_Split_With_Lines(const KN_Mbr* area, KN_Class* polygons, KN_Class* lines,
                                       KN_Class* output, KN_OPTION option) {
  return KN_Run_Operation([&] {
    KN_Class& polygon_class = KN_Required(polygons);
    KN_Class& line_class = KN_Required(lines);
    KN_Class& output_class = KN_Required(output);
    KN_Log_Operation_Banner("KN_Polygons_Split_With_Lines");
    KN_Context& context = *polygon_class.graph->context;
    const KN_OperationSlot slot(context);
    if (polygon_class.name.type != kPolygons) throw KN_STATUS_NOT_POLYGONS;
    if (line_class.name.type != kSplittingLines) throw KN_STATUS_NOT_SPLITTING_LINES;

    const auto polygon_image = KN_New_Image(context), line_image = KN_New_Image(context);
    const KN_FeatureClass polygon_description = KN_Class_Describe(polygon_class);
    const KN_FeatureClass line_description = KN_Class_Describe(line_class);
    const LentRank polygon_rank(polygon_class, 2), line_rank(line_class, 1);
    if (KN_Load_Class(*line_image, line_class, line_description, nullptr) == 0)
      throw KN_STATUS_NO_SPLITTING_LINES;
    KN_Load_Class(*polygon_image, polygon_class, polygon_description,
                  KN_Search_In(area, *polygon_class.graph));
    KN_ClassImage_Finish_Tables(*polygon_image);
    KN_ClassImage_Finish_Tables(*line_image);

    const auto request = KN_New_Request(context);
    KN_Request_Setup(*request, KN_Setup::Polygons_Split,
                     {.images = {polygon_image.get(), line_image.get()}, .option = option});
    KN_Run_Request(*request);
    KN_Request_Load_Refs(*request, KN_Refs::Split);
    write_polygons(*request, *polygon_image, polygon_class);
    KN_Write_Polygons_Split_Lines(*KN_New_Writer(*request, *line_image), output_class);
  });
}
