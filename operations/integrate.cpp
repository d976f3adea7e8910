// Makes the classes of a graph agree with each other, and writes them back onto themselves.

#include "writers/integrate.h"

#include <string>

#include "glenvor/operations.h"
#include "host/graph.h"
#include "host/progress.h"
#include "operations/frame.h"
#include "runtime/log.h"
#include "writers/graph_class.h"

namespace {

constexpr int32_t kSplitLines = 4;  // a type of classes: cut where they meet anything

// The open class under its place in the graph's list.
KN_FeatureClass describe(KN_Class& cls, int32_t number) {
  KN_FeatureClass description{.number = number, .kind = 0, .weight = 0, .xy_rank = 0};
  KN_FTYPE kind{};
  KN_Check(KN_Class_Get_FeatureType(&cls, &kind));
  KN_Check(KN_Class_Get_Weight_And_Rank(cls, description.weight, description.xy_rank));
  description.kind = kind;
  return description;
}

// Loads all classes but those of errors. Answers whether any has lines to be split.
bool load_classes(KN_ClassImage& image, KN_Graph& graph, const KN_SearchArea& area) {
  const int32_t classes = static_cast<int32_t>(KN_Graph_Class_List(graph).size());
  if (classes == 0) throw KN_STATUS_NO_CLASSES;
  bool splits = false;
  KN_GraphClass cls(graph);
  for (int32_t number = 1; number <= classes; ++number) {
    cls.open(number);
    splits |= cls->name.type == kSplitLines;
    const KN_FeatureClass description = describe(*cls, number);
    if (description.kind <= KN_FTYPE_POINT) KN_Load_Class(image, *cls, description, area);
  }
  cls.close();
  KN_ClassImage_Finish_Tables(image);
  return splits;
}

// Writes all features back, and answers what the results are named after. `marks` lets a second run
// refer back to the features.
std::string integrate(KN_ClassImage& image, KN_Graph& graph, bool uses_z_method, bool marks) {
  const auto request = KN_New_Request(*graph.context);
  KN_Request_Setup(*request, KN_Setup::Integrate, {.images = {&image}});
  request->control.GraphKindFlag = uses_z_method;
  KN_Run_Request(*request);
  KN_Request_Load_Refs(*request, KN_Refs::Arc_Node);
  const auto writer = KN_New_Writer(*request, image);
  KN_Write_Integrate_Areas(*writer, graph, false);
  KN_Write_Integrate_Lines(*writer, graph, marks);
  KN_Write_Integrate_Points(*writer, graph, marks);
  return request->control.OutputRoot;
}

void split_lines(KN_ClassImage& image, KN_Graph& graph, const std::string& root) {
  const auto request = KN_New_Request(*graph.context);
  KN_Request_Setup(*request, KN_Setup::Integrate_Pass2, {.images = {&image}, .root = root.c_str()});
  KN_Run_Request(*request);
  KN_Request_Load_Integrate_Arc_Refs(*request, graph, image);
  KN_Request_Resolve_Arc_Fids(*request, image);
  const auto writer = KN_New_Writer(*request, image);
  KN_Write_Integrate_Lines_Split(*writer, graph);
}

}  // namespace

KN_Status KN_Graph_Integrate(const KN_Mbr* area, KN_Graph* graph) {
  return KN_Run_Operation([&] {
    if (!graph) throw KN_STATUS_NULL_ITEM;
    KN_Log_Operation_Banner("KN_Graph_Integrate");
    KN_Context& context = *graph->context;
    const bool uses_z_method = context.settings.z_method == KN_ADJUST_SPREAD;
    const KN_OperationSlot slot(context);
    const auto image = KN_New_Image(context);
    const bool splits = load_classes(*image, *graph, KN_Search_In(area, *graph));

    KN_Progress_Set_Steps(context, graph, image->kind(KN_FTYPE_AREA).open ? 16 : 14);
    KN_Progress_Steps_Completed(context, 1);
    const std::string root = integrate(*image, *graph, uses_z_method, splits);
    if (splits) split_lines(*image, *graph, root);
  });
}
