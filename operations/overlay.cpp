// Overlays of two classes into a third. A row says what makes an operation of the family.

#include "glenvor/operations.h"

#include <algorithm>
#include <cfenv>

#include "host/progress.h"
#include "operations/frame.h"
#include "runtime/log.h"
#include "writers/area_overlay.h"
#include "writers/line_overlay.h"

namespace {

// ---- The operations

using Writer = void (*)(KN_ResultWriter& writer, KN_Class& output);

struct Planarity {
  KN_Setup setup;
  bool has_references;                // else the writers find the sources themselves
  void (*index)(KN_OverlayRequest&);  // for multi-part features; may be null
  Writer single_part, multi_part;
};

struct Overlay {
  const char* name;
  KN_FTYPE input, overlay, output;
  bool counted;           // silences the operations inside
  bool follows_z_method;  // Z method 8 is for results that are not planar
  bool restores_floats;   // a failure leaves the default floating-point environment
  int32_t steps;          // of which the processor reports all but two
  Planarity planar, non_planar;

  bool between_areas() const { return input == KN_FTYPE_AREA && overlay == KN_FTYPE_AREA; }
};

constexpr Overlay kAreasWithAreas = {
    .name = "KN_Areas_Overlay_With_Areas",
    .input = KN_FTYPE_AREA,
    .overlay = KN_FTYPE_AREA,
    .output = KN_FTYPE_AREA,
    .counted = true,
    .follows_z_method = false,
    .restores_floats = false,
    .steps = 16,
    .planar = {KN_Setup::Areas_Overlay_Planar, true, KN_Request_Index_Polygon_Refs,
               KN_Write_Areas_Overlay_Planar_SinglePart, KN_Write_Areas_Overlay_Planar_MultiPart},
    .non_planar = {KN_Setup::Areas_Overlay_NonPlanar, false, nullptr,
                   KN_Write_Areas_Overlay_NonPlanar_SinglePart,
                   KN_Write_Areas_Overlay_NonPlanar_MultiPart},
};

constexpr Overlay kLinesWithAreas = {
    .name = "KN_Lines_Overlay_With_Areas",
    .input = KN_FTYPE_LINE,
    .overlay = KN_FTYPE_AREA,
    .output = KN_FTYPE_LINE,
    .counted = false,
    .follows_z_method = true,
    .restores_floats = true,
    .steps = 15,
    .planar = {KN_Setup::Lines_Overlay_Areas_Planar, true, KN_Request_Index_Arc_Refs,
               KN_Write_Lines_Overlay_Areas_SinglePart, KN_Write_Lines_Overlay_Areas_MultiPart},
    .non_planar = {KN_Setup::Lines_Overlay_Areas_NonPlanar, true, KN_Request_Index_Arc_Refs,
                   KN_Write_Lines_Overlay_Areas_SinglePart, KN_Write_Lines_Overlay_Areas_MultiPart},
};

// ---- Options

struct Options {
  KN_OPTION type, planarity, gaps, parts;
};

KN_OPTION choose(KN_OPTION option, std::initializer_list<KN_OPTION> accepted, KN_STATUS refusal) {
  if (option == KN_OPTION_DEFAULT) return *accepted.begin();
  if (std::ranges::find(accepted, option) == accepted.end()) throw refusal;
  return option;
}

Options choose_options(const Overlay& operation, const Options& given) {
  Options chosen = given;
  const bool only_for_areas = given.type == KN_OPTION_UPDATE || given.type == KN_OPTION_MERGE;
  if (!only_for_areas || !operation.between_areas())
    chosen.type = choose(given.type,
                         {KN_OPTION_UNION, KN_OPTION_INTERSECTION, KN_OPTION_CLIP,
                          KN_OPTION_IDENTITY, KN_OPTION_ERASE, KN_OPTION_SYMMETRIC_DIFFERENCE},
                         KN_STATUS_OVERLAY_TYPE);
  chosen.planarity =
      choose(given.planarity, {KN_OPTION_PLANAR, KN_OPTION_NON_PLANAR}, KN_STATUS_PLANARITY);
  chosen.gaps = choose(given.gaps, {KN_OPTION_GAPS_KEEP, KN_OPTION_GAPS_FILL}, KN_STATUS_GAPS);
  if (chosen.planarity == KN_OPTION_NON_PLANAR) chosen.gaps = KN_OPTION_GAPS_KEEP;
  chosen.parts =
      choose(given.parts, {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}, KN_STATUS_PARTS);
  return chosen;
}

// Whether the run uses Z method 8. A host that asks for planar results by name gives it up, for
// later operations too.
bool settle_z_method(KN_ContextSettings& settings, KN_OPTION planarity) {
  if (settings.z_method != KN_ADJUST_SPREAD) return false;
  if (planarity != KN_OPTION_PLANAR) return true;
  settings.z_method = settings.m_method = settings.point_id_method = KN_ADJUST_DEFAULT;
  return false;
}

// ---- Extents

double size_of(const KN_Mbr& extent) {
  return (extent.xmax - extent.xmin) * (extent.ymax - extent.ymin);
}

// Whether one class is so much smaller than the other that the grid must fit the data. An empty
// extent is infinitely large, and two of them are alike.
bool are_disparate(const KN_Mbr& a, const KN_Mbr& b) {
  constexpr double kLeastRatio = 1e-6;
  const auto [smaller, larger] = std::minmax({size_of(a), size_of(b)});
  const double ratio = smaller / larger;
  const bool disparate = ratio < kLeastRatio;
  if (KN_Log_Enabled()) {
    FILE* log = KN_Log_Stream();
    KN_Log_Print(log, "\n -- ClassMbrRatio %20.13f\n", ratio);
    KN_Log_Print(log, " -- 1.0/ClassMbrRatio %f\n", 1.0 / ratio);
    KN_Log_Print(log, " -- Limit %f ClassMbrDisparity %d\n", kLeastRatio, disparate);
  }
  return disparate;
}

// ---- The frame

KN_BlockPtr<KN_ClassImage> load(KN_Context& context, KN_Class& cls, const KN_SearchArea& area) {
  KN_BlockPtr<KN_ClassImage> image = KN_New_Image(context);
  image->keeps_boxes = image->headers_extent = true;
  KN_Load_Class(*image, cls, KN_Class_Describe(cls), area);
  KN_ClassImage_Finish_Tables(*image);
  KN_Progress_Steps_Completed(context, 1);
  return image;
}

void describe_run(KN_OverlayRequest& request, const Planarity& planarity, const Options& options,
                  KN_ClassImage& input, KN_ClassImage& overlay) {
  KN_Request_Setup(request, planarity.setup,
                   {.images = {&input, &overlay}, .option = options.type, .gaps = options.gaps});
  const bool of_areas = input.kind(KN_FTYPE_AREA).open;
  if (of_areas && options.type == KN_OPTION_INTERSECTION &&
      are_disparate(input.extent, overlay.extent) && options.planarity == KN_OPTION_PLANAR) {
    request.control.Tolerance = 0;
    request.control.ZeroTolerance = 1;
  }
}

void write_results(const Planarity& planarity, const Options& options, KN_OverlayRequest& request,
                   KN_ClassImage& input, KN_ClassImage& overlay, KN_Class& output) {
  const bool multi_part = options.parts == KN_OPTION_PARTS_MULTI;
  if (planarity.has_references) KN_Request_Load_Refs(request, KN_Refs::Overlay, options.type);
  if (planarity.index && multi_part) planarity.index(request);
  const auto writer = KN_New_Writer(request, input, &overlay);
  (multi_part ? planarity.multi_part : planarity.single_part)(*writer, output);
}

void run_overlay(const Overlay& operation, const KN_Mbr* area, KN_Class& input, KN_Class& overlay,
                 KN_Class& output, const Options& given) {
  KN_Log_Operation_Banner(operation.name);
  KN_Require_Kind(input, operation.input);
  KN_Require_Kind(overlay, operation.overlay);
  KN_Require_Kind(output, operation.output);
  KN_Graph& graph = *input.graph;
  KN_Context& context = *graph.context;
  const bool uses_z_method =
      operation.follows_z_method && settle_z_method(context.settings, given.planarity);
  const Options options = choose_options(operation, given);
  const bool planar = options.planarity == KN_OPTION_PLANAR;
  const Planarity& planarity = planar ? operation.planar : operation.non_planar;

  const KN_OperationSlot slot(context);
  const KN_SearchArea searched = KN_Search_In(area, graph);
  KN_Progress_Set_Steps(context, &graph, operation.steps);
  const auto input_image = load(context, input, searched);
  const auto overlay_image = load(context, overlay, searched);

  const auto request = KN_New_Request(context);
  describe_run(*request, planarity, options, *input_image, *overlay_image);
  request->control.GraphKindFlag = uses_z_method && !planar;
  KN_Run_Request(*request);
  write_results(planarity, options, *request, *input_image, *overlay_image, output);
}

KN_Status overlay_classes(const Overlay& operation, const KN_Mbr* area, KN_Class* input,
                          KN_Class* overlay, KN_Class* output, const Options& options) {
  const KN_Status status = KN_Run_Operation(
      [&] {
        std::optional<KN_CountedOperation> counted;
        if (operation.counted) counted.emplace();
        run_overlay(operation, area, KN_Required(input), KN_Required(overlay), KN_Required(output),
                    options);
      },
      {input, overlay});
  if (!status.ok() && operation.restores_floats) std::fesetenv(FE_DFL_ENV);
  return status;
}

}  // namespace

KN_Status KN_Areas_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                      KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                      KN_OPTION gaps, KN_OPTION parts) {
  return overlay_classes(kAreasWithAreas, area, input, overlay, output,
                         {type, planarity, gaps, parts});
}

KN_Status KN_Lines_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                      KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                      KN_OPTION parts) {
  return overlay_classes(kLinesWithAreas, area, input, overlay, output,
                         {type, planarity, KN_OPTION_DEFAULT, parts});
}

KN_Status KN_Areas_Clip_With_MBR(KN_Class* cls, KN_ClassImage* input, KN_ClassImage* overlay,
                                 KN_ClassImage* output, KN_OPTION type, KN_OPTION, KN_OPTION gaps,
                                 int32_t class_number, double weight, uint32_t rank) {
  return KN_Run_Operation([&] {
    KN_Context& context = *KN_Required(cls).graph->context;
    if (!input || !overlay || !output) throw KN_STATUS_NULL_CLASS_IMAGE;
    const auto request = KN_New_Request(context);
    request->control.DistressHook = KN_Service_Tiled_Status;
    KN_Request_Setup(*request, KN_Setup::Areas_Overlay_Planar,
                     {.images = {input, overlay}, .option = type, .gaps = gaps});
    KN_Run_Request(*request);
    KN_Request_Load_Refs(*request, KN_Refs::Overlay, type);
    const auto writer = KN_New_Writer(*request, *input, overlay, output);
    KN_Write_Areas_Clip_With_MBR(*writer, *cls,
                                 {class_number, KN_FTYPE_AREA, weight, static_cast<int32_t>(rank)});
  });
}
