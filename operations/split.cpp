// Polygons that are cut and go back into their own class.

#include "operations/split.h"

#include <optional>

#include "glenvor/operations.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "host/true_header.h"
#include "runtime/log.h"
#include "writers/labels.h"
#include "writers/split.h"

namespace {

void require_split_classes(const KN_Class& polygons, const KN_Class& lines) {
  if (polygons.name.type != KN_CLASS_POLYGONS) throw KN_STATUS_NOT_POLYGONS;
  KN_Require_Splitting_Lines(lines);
}

void load_lines(KN_ClassImage& image, KN_Class& lines, const KN_FeatureClass& description) {
  if (KN_Load_Class(image, lines, description, nullptr) == 0) throw KN_STATUS_NO_SPLITTING_LINES;
}

// The polygons of image 1 as the run has cut them.
void write_polygons(KN_OverlayRequest& request, KN_ClassImage& image, KN_Class& polygons) {
  KN_Request_Resolve_Polygon_Fids(request, image, &polygons);
  KN_Write_Polygons_Split(*KN_New_Writer(request, image), polygons);
}

// `labels` may be null. Polygons yield to lines, and both to labels.
void split_with_lines(const KN_Mbr* area, KN_Class& polygons, KN_Class& lines, KN_Class* labels,
                      KN_Class& output, KN_OPTION option) {
  KN_Context& context = *polygons.graph->context;
  const KN_OperationSlot slot(context);
  require_split_classes(polygons, lines);
  if (labels && labels->name.type != KN_CLASS_POINTS) throw KN_STATUS_NOT_LABELS;

  const auto image = KN_New_Image(context), line_image = KN_New_Image(context);
  const KN_FeatureClass polygon_description = KN_Class_Describe(polygons);
  const KN_FeatureClass line_description = KN_Class_Describe(lines);
  const KN_FeatureClass label_description = labels ? KN_Class_Describe(*labels) : KN_FeatureClass{};
  const KN_LentRank polygon_rank(polygons, labels ? 3 : 2), line_rank(lines, labels ? 2 : 1);
  std::optional<KN_LentRank> label_rank;
  if (labels) label_rank.emplace(*labels, 1);

  load_lines(*line_image, lines, line_description);
  const KN_SearchArea searched = KN_Search_In(area, *polygons.graph);
  KN_Load_Class(*image, polygons, polygon_description, searched);
  if (labels) KN_Load_Labels(*image, *labels, label_description, searched);
  KN_ClassImage_Finish_Tables(*image);
  KN_ClassImage_Finish_Tables(*line_image);

  const auto request =
      KN_Run_Setup(labels ? KN_Setup::Labeled_Polygons_Split : KN_Setup::Polygons_Split,
                   {.images = {image.get(), line_image.get()}, .option = option});
  KN_Request_Load_Refs(*request, labels ? KN_Refs::Labeled : KN_Refs::Split);
  write_polygons(*request, *image, polygons);
  if (labels) KN_Write_Labels_Replace(*KN_New_Writer(*request, *image), *labels);
  KN_Write_Polygons_Split_Lines(*KN_New_Writer(*request, *line_image), output);
}

}  // namespace

void KN_Require_Splitting_Lines(const KN_Class& lines) {
  if (lines.name.type != KN_CLASS_LINES) throw KN_STATUS_NOT_SPLITTING_LINES;
}

KN_Mbr KN_Reach_Of(const KN_Feature& feature, const KN_Graph& graph) {
  constexpr double kMarginInTolerances = 10;
  const double margin = kMarginInTolerances * graph.params.xy_tolerance;
  if (margin < 0) throw KN_STATUS_SEARCH_MARGIN;
  return KN_Mbr_Widened(KN_Shape_Box(feature.shape), margin);
}

void KN_Polygons_Split_OneSided_Run(const KN_OneSidedSplit& split,
                                    const std::function<void(KN_ResultWriter&)>& write) {
  KN_ClassImage_Finish_Tables(split.lines);
  KN_ClassImage_Finish_Tables(split.polygons);
  const KN_Setup setup = split.lines_are_areas ? KN_Setup::Polygons_Split_OneSided_By_Areas
                                               : KN_Setup::Polygons_Split_OneSided;
  const auto request = KN_Run_Setup(
      setup, {.images = {&split.lines, &split.polygons}, .option = split.side, .ends = split.ends});
  KN_Request_Load_Refs(*request, KN_Refs::Split);
  if (split.cls) KN_Request_Resolve_Polygon_Fids(*request, split.polygons, split.cls);
  write(*KN_New_Writer(*request, split.polygons));
}

KN_Status KN_Polygons_Create_From_Area(KN_Class* polygons, KN_Feature* area, KN_OPTION type) {
  return KN_Run_Operation([&] {
    KN_Class& cls = KN_Required(polygons);
    if (!area || !area->shape) throw KN_STATUS_NO_SHAPE;
    KN_Log_Operation_Banner("KN_Polygons_Create_From_Area");
    KN_Context& context = *cls.graph->context;
    const KN_OperationSlot slot(context);
    const auto image = KN_New_Image(context), area_image = KN_New_Image(context);
    KN_TrueHeader header;
    const KN_Feature& added = header.of(*area);
    const KN_SearchArea searched = KN_Search_In(KN_Reach_Of(added, *cls.graph));

    // The new area is a feature of the class too, and yields to those that are there.
    const KN_FeatureClass description = KN_Class_Describe(cls);
    KN_Load_Class(*image, cls, description, searched);
    KN_ClassImage_Open_Tables(*area_image, *cls.graph, description.kind);
    KN_ClassImage_Add_Feature(*area_image, {description.number, description.kind, 0, 1}, added);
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
    split_with_lines(area, polygon_class, line_class, nullptr, output_class, option);
  });
}

KN_Status KN_Labeled_Polygons_Split_With_Lines(const KN_Mbr* area, KN_Class* polygons,
                                               KN_Class* lines, KN_Class* labels, KN_Class* output,
                                               KN_OPTION option) {
  return KN_Run_Operation([&] {
    KN_Class& polygon_class = KN_Required(polygons);
    KN_Class& line_class = KN_Required(lines);
    KN_Class& label_class = KN_Required(labels);
    KN_Class& output_class = KN_Required(output);
    KN_Log_Operation_Banner("KN_Labeled_Polygons_Split_With_Lines");
    split_with_lines(area, polygon_class, line_class, &label_class, output_class, option);
  });
}

KN_Status KN_Polygons_Split_With_Lines_OneSided(const KN_Mbr* area, KN_Class* polygons,
                                                KN_Class* lines, KN_OPTION side) {
  return KN_Run_Operation([&] {
    KN_Class& polygon_class = KN_Required(polygons);
    KN_Class& line_class = KN_Required(lines);
    KN_Log_Operation_Banner("KN_Polygons_Split_With_Lines_OneSided");
    KN_Graph& graph = *polygon_class.graph;
    const KN_OperationSlot slot(*graph.context);
    require_split_classes(polygon_class, line_class);
    if (side != KN_OPTION_SIDE_LEFT && side != KN_OPTION_SIDE_RIGHT) throw KN_STATUS_SIDE;

    const auto line_image = KN_New_Image(*graph.context), image = KN_New_Image(*graph.context);
    const KN_FeatureClass polygon_description = KN_Class_Describe(polygon_class);
    KN_FeatureClass line_description = KN_Class_Describe(line_class);
    KN_Check(KN_Graph_Get_Class_Number(graph, line_class, line_description.number));
    load_lines(*line_image, line_class, line_description);
    KN_Load_Class(*image, polygon_class, polygon_description, KN_Search_In(area, graph));
    KN_Polygons_Split_OneSided_Run(
        {*line_image, *image, side, &polygon_class},
        [&](KN_ResultWriter& writer) { KN_Write_Polygons_Split(writer, polygon_class); });
  });
}
