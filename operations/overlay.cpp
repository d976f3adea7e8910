// Overlays of two classes into a third. A row says what makes an operation of the family.

#include "glenvor/operations.h"

#include <algorithm>
#include <array>
#include <cfenv>
#include <optional>

#include "host/progress.h"
#include "operations/frame.h"
#include "operations/options.h"
#include "runtime/log.h"
#include "writers/area_overlay.h"
#include "writers/element_overlay.h"
#include "writers/line_overlay.h"

namespace {

// ---- The operations

using Writer = void (*)(KN_ResultWriter& writer, KN_Class& output);

// Where the vertices of points and lines get their Z, M and identifiers from.
enum Values { kMerged, kOfSource, kAsContextSays };

// How an output class is written: by a writer of its own, by the element writer, or not at all.
struct Writing {
  // When both this and `elements` are empty, write_results passes over the output. If both were
  // set, this one would win.
  Writer writer = nullptr;
  std::optional<Values> elements;

  constexpr Writing() = default;
  // Both converting constructors are implicit, so that a row can name a writer or a Values
  // directly: {kOfSource, kAsContextSays} makes two Writings, one for each output.
  constexpr Writing(Writer writer) : writer(writer) {}
  constexpr Writing(Values values) : elements(values) {}
};

constexpr std::size_t kMostOutputs = 2;

// How an overlay runs and writes for one planarity. The arrays go by the place of the output in
// Overlay::outputs; places that a row leaves out are default Writings and are not written.
struct Planarity {
  KN_Setup setup;
  std::optional<KN_Refs> references;  // without, the writers find the sources themselves
  Writing single_part[kMostOutputs], multi_part[kMostOutputs];
  bool drops_missing_output = false;  // the run leaves out what has no output class
  bool has_upright_lines = false;     // among the single points; they go to the first output
};

// The constant part of an operation. run_overlay and its helpers take every difference between the
// family's members from here, so a new member needs a row and an entry point, not a new path
// through the code.
struct Overlay {
  const char* name;  // in the banner, if any
  KN_FTYPE input, overlay;
  KN_FTYPE outputs[kMostOutputs];  // in the order of writing; of two, one is enough
  bool counted = false;            // silences the operations inside
  KN_ZRule z_rule = KN_ZRule::ignores;
  bool restores_floats = false;  // a failure leaves the default floating-point environment
  bool headers_extent = true;    // the run's extent is that of the features, not of the graph
  int32_t steps = 15;            // of which the processor reports all but two
  Planarity planar, non_planar;

  bool between_areas() const { return input == KN_FTYPE_AREA && overlay == KN_FTYPE_AREA; }
  // A row with one output leaves the second kind at its zero value, which therefore cannot serve
  // as the kind of a second output.
  bool has_two_outputs() const { return outputs[1] != KN_FTYPE{}; }
};

// The only row that counts itself. Its non-planar run names no references, so write_results
// neither loads nor indexes any and leaves that to the two writers.
constexpr Overlay kAreasWithAreas = {
    .name = "KN_Areas_Overlay_With_Areas",
    .input = KN_FTYPE_AREA,
    .overlay = KN_FTYPE_AREA,
    .outputs = {KN_FTYPE_AREA},
    .counted = true,
    .steps = 16,
    .planar = {KN_Setup::Areas_Overlay_Planar,
               KN_Refs::Overlay,
               {KN_Write_Areas_Overlay_Planar_SinglePart},
               {KN_Write_Areas_Overlay_Planar_MultiPart}},
    .non_planar = {KN_Setup::Areas_Overlay_NonPlanar,
                   std::nullopt,
                   {KN_Write_Areas_Overlay_NonPlanar_SinglePart},
                   {KN_Write_Areas_Overlay_NonPlanar_MultiPart}},
};

// Both planarities use the same writers and references; only the set-up tells them apart. Giving
// KN_OPTION_PLANAR while the Z method is KN_ADJUST_SPREAD resets the M and identifier methods as
// well.
constexpr Overlay kLinesWithAreas = {
    .name = "KN_Lines_Overlay_With_Areas",
    .input = KN_FTYPE_LINE,
    .overlay = KN_FTYPE_AREA,
    .outputs = {KN_FTYPE_LINE},
    .z_rule = KN_ZRule::resets_all,
    .restores_floats = true,
    .planar = {KN_Setup::Lines_Overlay_Areas_Planar,
               KN_Refs::Overlay,
               {KN_Write_Lines_Overlay_Areas_SinglePart},
               {KN_Write_Lines_Overlay_Areas_MultiPart}},
    .non_planar = {KN_Setup::Lines_Overlay_Areas_NonPlanar,
                   KN_Refs::Overlay,
                   {KN_Write_Lines_Overlay_Areas_SinglePart},
                   {KN_Write_Lines_Overlay_Areas_MultiPart}},
};

// Lines are output 0 and points output 1, and either class may be missing. The order also serves
// the upright lines: they turn up while the points are written, when the pass for the lines is
// already over.
constexpr Overlay kLinesWithLines = {
    .name = "KN_Lines_Overlay_With_Lines",
    .input = KN_FTYPE_LINE,
    .overlay = KN_FTYPE_LINE,
    .outputs = {KN_FTYPE_LINE, KN_FTYPE_POINT},
    .z_rule = KN_ZRule::resets_all,
    .headers_extent = false,
    .planar = {.setup = KN_Setup::Lines_Overlay_Lines_Planar,
               .references = KN_Refs::Line_Overlay,
               .single_part = {kOfSource, kOfSource},
               .multi_part = {kOfSource, kOfSource},
               .drops_missing_output = true},
    .non_planar = {.setup = KN_Setup::Lines_Overlay_Lines_NonPlanar,
                   .references = KN_Refs::Line_Overlay,
                   .single_part = {kAsContextSays, kAsContextSays},
                   .multi_part = {kAsContextSays, kOfSource},
                   .drops_missing_output = true,
                   .has_upright_lines = true},
};

// Point overlays have one output and write single and multi-part results with the same vertex
// values, so one value fills both arrays at place 0.
constexpr Planarity points_by(KN_Setup setup, Values values) {
  return {setup, KN_Refs::Node, {values}, {values}};
}

constexpr Overlay kPointsWithAreas = {
    .name = "KN_Points_Overlay_With_Areas",
    .input = KN_FTYPE_POINT,
    .overlay = KN_FTYPE_AREA,
    .outputs = {KN_FTYPE_POINT},
    .planar = points_by(KN_Setup::Points_Overlay_Areas_Planar, kOfSource),
    .non_planar = points_by(KN_Setup::Points_Overlay_Areas_NonPlanar, kOfSource),
};

constexpr Overlay kPointsWithLines = {
    .name = "KN_Points_Overlay_With_Lines",
    .input = KN_FTYPE_POINT,
    .overlay = KN_FTYPE_LINE,
    .outputs = {KN_FTYPE_POINT},
    .planar = points_by(KN_Setup::Points_Overlay_Lines_Planar, kMerged),
    .non_planar = points_by(KN_Setup::Points_Overlay_Lines_NonPlanar, kOfSource),
};

// Here the points come first and the lines second, the reverse of kLinesWithLines. The planar row
// is that of kPointsWithLines and writes output 0 only. The lines come from the non-planar run,
// which is also the one that drops what has no class.
constexpr Overlay kPointsWithPaths = {
    .name = nullptr,
    .input = KN_FTYPE_POINT,
    .overlay = KN_FTYPE_LINE,
    .outputs = {KN_FTYPE_POINT, KN_FTYPE_LINE},
    .z_rule = KN_ZRule::resets_z,
    .planar = kPointsWithLines.planar,
    .non_planar = {.setup = KN_Setup::Points_Overlay_3DPathLines_NonPlanar,
                   .references = KN_Refs::Arc_Node_Option,
                   .single_part = {kOfSource, kAsContextSays},
                   .multi_part = {kOfSource, kAsContextSays},
                   .drops_missing_output = true},
};

constexpr Overlay kPointsWithPoints = {
    .name = "KN_Points_Overlay_With_Points",
    .input = KN_FTYPE_POINT,
    .overlay = KN_FTYPE_POINT,
    .outputs = {KN_FTYPE_POINT},
    .planar = points_by(KN_Setup::Points_Overlay_Points_Planar, kMerged),
    .non_planar = points_by(KN_Setup::Points_Overlay_Points_NonPlanar, kOfSource),
};

// ---- One call

using Outputs = std::array<KN_Class*, kMostOutputs>;

// What one call runs with: the row, the options after their defaults are settled, and the output
// classes. The row is held by reference, which is fine for the constants above but not for a
// temporary.
struct Call {
  const Overlay& operation;
  KN_OverlayOptions options;
  Outputs outputs;

  const Planarity& planarity() const {
    return options.planar() ? operation.planar : operation.non_planar;
  }
  // Two choices, then the place: a planar call with multi-part results asks for output 1 at
  // operation.planar.multi_part[1].
  const Writing& writing(std::size_t output) const {
    return (options.multi_part() ? planarity().multi_part : planarity().single_part)[output];
  }
  // Looks for the class at place 0 if the row's first kind matches, otherwise at place 1. For
  // kLinesWithLines a point is at 1, for kPointsWithPaths at 0. It tells nothing useful for a kind
  // that the row does not have.
  bool lacks_output(KN_FTYPE kind) const { return !outputs[operation.outputs[0] == kind ? 0 : 1]; }
};

void check_outputs(const Overlay& operation, const Outputs& outputs) {
  // A sole output must be there. Of two, each may be null, and a class that is given must be of
  // the kind at its place; the last line refuses a call with neither.
  if (!operation.has_two_outputs()) KN_Required(outputs[0]);
  for (std::size_t i = 0; i < kMostOutputs; ++i)
    if (KN_Optional(outputs[i])) KN_Require_Kind(*outputs[i], operation.outputs[i]);
  if (outputs == Outputs{}) throw KN_STATUS_NO_OUTPUT_CLASS;
}

// ---- Extents

double size_of(const KN_Mbr& extent) {
  // Bounds turned inside out at infinity, as an empty extent has them, give (-inf) * (-inf) =
  // +inf.
  return (extent.xmax - extent.xmin) * (extent.ymax - extent.ymin);
}

// Whether one class is so much smaller than the other that the grid must fit the data. An empty
// extent is infinitely large, and two of them are alike.
bool are_disparate(const KN_Mbr& a, const KN_Mbr& b) {
  constexpr double kLeastRatio = 1e-6;
  // The braces pick the form of minmax that returns values. With two plain arguments it would
  // return references to temporaries that are gone after this line.
  const auto [smaller, larger] = std::minmax({size_of(a), size_of(b)});
  const double ratio = smaller / larger;
  // A 1 by 1 extent against 2000 by 2000 gives 1 / 4000000 = 2.5e-7 and is disparate; against 100
  // by 100 it gives 1e-4 and is not. Two empty extents give inf / inf, which is NaN, and a
  // comparison with NaN is false. One empty extent against a finite one gives 0, so that pair is
  // disparate.
  const bool disparate = ratio < kLeastRatio;
  if (KN_Log_Enabled()) {
    FILE* log = KN_Log_Stream();
    KN_Log_Print(log, "\n -- ClassMbrRatio %20.13f\n", ratio);
    KN_Log_Print(log, " -- 1.0/ClassMbrRatio %f\n", 1.0 / ratio);
    KN_Log_Print(log, " -- Limit %f ClassMbrDisparity %d\n", kLeastRatio, disparate);
  }
  return disparate;
}

// Data that do not fit are refused by the run. A grid stretched to hold one stray coordinate would
// instead be too coarse for all the rest.
bool fits_grid(const KN_ClassImage& image) {
  const KN_GraphParams& grid = image.graph->params;
  // Tests one axis in grid units. The low end is rounded before it is compared with 0; the high
  // end is not and may equal the limit. With origin 100 and scale 10, a high end of 250 lies at
  // (250 - 100) * 10 = 1500.
  const auto fits = [&](double low, double high, double origin) {
    return ov_round((low - origin) * grid.xy_scale) >= 0 &&
           (high - origin) * grid.xy_scale <= static_cast<double>(OV_GRID_LIMIT);
  };
  const KN_Mbr& extent = image.extent;
  // Inverted X bounds mark an empty extent. It fits any grid, and its bounds never reach the
  // arithmetic.
  return extent.xmin > extent.xmax || (fits(extent.xmin, extent.xmax, grid.x_origin) &&
                                       fits(extent.ymin, extent.ymax, grid.y_origin));
}

// ---- The run

KN_BlockPtr<KN_ClassImage> load(const Overlay& operation, KN_Context& context, KN_Class& cls,
                                const KN_SearchArea& area) {
  KN_BlockPtr<KN_ClassImage> image = KN_New_Image(context);
  // Both flags are set while the image is still empty, ahead of the load that fills it.
  image->keeps_boxes = true;
  image->headers_extent = operation.headers_extent;
  KN_Load_Class(*image, cls, KN_Class_Describe(cls), area);
  KN_ClassImage_Finish_Tables(*image);
  // One step for each of the two classes. These are the two that the processor does not report: of
  // 15 steps, 13 are left to it.
  KN_Progress_Steps_Completed(context, 1);
  return image;
}

// Sets the request up and then adjusts its control block, all before the run. The input is the
// first image and the overlay the second, the order that the writer is given too.
void describe_run(KN_OverlayRequest& request, const Call& call, KN_ClassImage& input,
                  KN_ClassImage& overlay) {
  const KN_OverlayOptions& options = call.options;
  KN_Request_Setup(request, call.planarity().setup,
                   {.images = {&input, &overlay}, .option = options.type, .gaps = options.gaps});
  // Saves the run from making results that nobody takes. For kLinesWithLines with a points class
  // only, NoLineResults is set and NoPointResults is not.
  if (call.planarity().drops_missing_output) {
    request.control.NoLineResults = call.lacks_output(KN_FTYPE_LINE);
    request.control.NoPointResults = call.lacks_output(KN_FTYPE_POINT);
  }
  // are_disparate also writes to the log, so the order of the tests shows there: a non-planar
  // intersection of areas still logs its ratio. The grid is tested last, and both images have to
  // fit it.
  if (call.operation.between_areas() && options.type == KN_OPTION_INTERSECTION &&
      are_disparate(input.extent, overlay.extent) && options.planar() && fits_grid(input) &&
      fits_grid(overlay)) {
    request.control.Tolerance = 0;
    request.control.ZeroTolerance = 1;
  }
}

// ---- Writing

KN_VertexMethods methods_for(Values values, const KN_Context& context) {
  // Empty methods stand for kMerged. For kAsContextSays the context's settings are read now, after
  // KN_Settle_Z_Method may have reset them.
  if (values == kMerged) return {};
  return values == kOfSource ? KN_METHODS_FROM_SOURCE : KN_Write_Context_Methods(context);
}

// Writes one output with the element writer. The caller has made sure that the class is there and
// that the row has a Values for it, as both are dereferenced unchecked.
void write_elements(KN_ResultWriter& writer, const Call& call, std::size_t output) {
  const KN_ElementOutput elements{
      .kind = call.operation.outputs[output],
      .multi_part = call.options.multi_part(),
      .methods = methods_for(*call.writing(output).elements, *writer.context),
      .layers = {{call.operation.input, call.operation.overlay}}};
  // Lines standing upright are looked for only among single points of a row that expects them;
  // multi-part points stay points.
  const bool may_be_upright =
      call.planarity().has_upright_lines && elements.kind == KN_FTYPE_POINT && !elements.multi_part;
  const auto add = [&](KN_ResultWriter&) {
    const bool upright = may_be_upright && KN_Write_Point_As_Upright_Line(writer);
    // An upright line goes to output 0, the lines, though this pass is for the points. That class
    // may be null when the host asked for points alone, and then the feature is released instead
    // of added.
    KN_Class* const cls = call.outputs[upright ? 0 : output];
    cls ? KN_Write_Add_Feature(writer, *cls) : KN_ResultWriter_Release_Feature(writer);
  };
  // Starts this pass's own class only. An upright line's class was started in the pass before, as
  // the lines hold place 0.
  KN_Write_Start(writer, *call.outputs[output]);
  KN_Write_Elements(writer, elements, {add});
}

// Builds the index that fits the kind of the output: polygons for areas, arcs for lines, nodes for
// points. write_results asks for it only when references were loaded and the results are
// multi-part.
void index_references(KN_OverlayRequest& request, KN_FTYPE kind) {
  if (kind == KN_FTYPE_AREA) KN_Request_Index_Polygon_Refs(request);
  if (kind == KN_FTYPE_LINE) KN_Request_Index_Arc_Refs(request);
  if (kind == KN_FTYPE_POINT) KN_Request_Index_Node_Refs(request);
}

void write_results(const Call& call, KN_OverlayRequest& request, KN_ClassImage& input,
                   KN_ClassImage& overlay) {
  const std::optional<KN_Refs> references = call.planarity().references;
  // References are loaded once, ahead of the writer, and serve both outputs.
  if (references) KN_Request_Load_Refs(request, *references, call.options.type);
  const auto writer = KN_New_Writer(request, input, &overlay);
  for (std::size_t output = 0; output < kMostOutputs; ++output) {
    const Writing& writing = call.writing(output);
    // Skips an output without a class, and one for which the row has no way of writing.
    if (!call.outputs[output] || (!writing.writer && !writing.elements)) continue;
    if (references && call.options.multi_part())
      index_references(request, call.operation.outputs[output]);
    if (writing.writer)
      writing.writer(*writer, *call.outputs[output]);
    else
      write_elements(*writer, call, output);
  }
}

// ---- The frame

void run_overlay(const Overlay& operation, const KN_Mbr* area, KN_Class& input, KN_Class& overlay,
                 const Outputs& outputs, const KN_OverlayOptions& given) {
  // The order up to the slot is deliberate in effect: kinds, outputs and options are refused
  // before the context is taken or its settings are touched. The graph, and with it the extent
  // searched when no area is given, is that of the input class.
  KN_Log_Operation_Banner(operation.name);
  KN_Require_Kind(input, operation.input);
  KN_Require_Kind(overlay, operation.overlay);
  check_outputs(operation, outputs);
  KN_Graph& graph = *input.graph;
  KN_Context& context = *graph.context;
  const Call call{operation, KN_Choose_Overlay_Options(given, operation.between_areas()), outputs};

  // Declared ahead of the images, the request and the search area, so it is destroyed after them.
  // Their cache must not go first.
  const KN_OperationSlot slot(context);
  // Takes the planarity as given, not as chosen. The chosen one is planar for KN_OPTION_DEFAULT
  // too, and would then reset the context's methods although the host did not ask for that.
  const bool uses_z_method =
      KN_Settle_Z_Method(context.settings, operation.z_rule, given.planarity);
  const KN_SearchArea searched = KN_Search_In(area, graph);
  KN_Progress_Set_Steps(context, &graph, operation.steps);
  const auto input_image = load(operation, context, input, searched);
  const auto overlay_image = load(operation, context, overlay, searched);

  const auto request = KN_New_Request(context);
  describe_run(*request, call, *input_image, *overlay_image);
  // The second test is needed for KN_OPTION_DEFAULT: with KN_ADJUST_SPREAD and a rule that resets,
  // uses_z_method is true, yet the options come out planar and the flag has to stay off.
  request->control.GraphKindFlag = uses_z_method && !call.options.planar();
  KN_Run_Request(*request);
  write_results(call, *request, *input_image, *overlay_image);
}

KN_Status overlay_classes(const Overlay& operation, const KN_Mbr* area, KN_Class* input,
                          KN_Class* overlay, const Outputs& outputs,
                          const KN_OverlayOptions& options) {
  // The input and overlay classes may be closed by a failure, the outputs not. They are tested for
  // being closed before the body checks them for null.
  const KN_Status status = KN_Run_Operation(
      [&] {
        // Lives inside the body, so the count is taken back on a throw as well, before the failure
        // is handled. It has to precede the banner in run_overlay.
        std::optional<KN_CountedOperation> counted;
        if (operation.counted) counted.emplace();
        run_overlay(operation, area, KN_Required(input), KN_Required(overlay), outputs, options);
      },
      {input, overlay});
  // Follows KN_Run_Operation, which lets no exception out, so every failure gets here, a refused
  // argument included. Success leaves the environment as the run left it.
  if (!status.ok() && operation.restores_floats) std::fesetenv(FE_DFL_ENV);
  return status;
}

}  // namespace

KN_Status KN_Areas_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                      KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                      KN_OPTION gaps, KN_OPTION parts) {
  // One class fills place 0 of the outputs and place 1 stays null. This is the only overlay whose
  // host chooses the gaps.
  return overlay_classes(kAreasWithAreas, area, input, overlay, {output},
                         {type, planarity, gaps, parts});
}

KN_Status KN_Lines_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                      KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                      KN_OPTION parts) {
  // The overlays without an argument for gaps pass the default, which becomes KN_OPTION_GAPS_KEEP.
  return overlay_classes(kLinesWithAreas, area, input, overlay, {output},
                         {type, planarity, KN_OPTION_DEFAULT, parts});
}

KN_Status KN_Lines_Overlay_With_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                      KN_Class* lines, KN_Class* points, KN_OPTION type,
                                      KN_OPTION planarity, KN_OPTION parts) {
  // The classes must stand in the order of the row's outputs, lines and then points; check_outputs
  // would refuse them the other way round.
  return overlay_classes(kLinesWithLines, area, input, overlay, {lines, points},
                         {type, planarity, KN_OPTION_DEFAULT, parts});
}

KN_Status KN_Points_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                       KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                       KN_OPTION parts) {
  return overlay_classes(kPointsWithAreas, area, input, overlay, {output},
                         {type, planarity, KN_OPTION_DEFAULT, parts});
}

KN_Status KN_Points_Overlay_With_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                       KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                       KN_OPTION parts) {
  return overlay_classes(kPointsWithLines, area, input, overlay, {output},
                         {type, planarity, KN_OPTION_DEFAULT, parts});
}

KN_Status KN_Points_Overlay_With_3DPathLines(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                             KN_Class* points, KN_Class* lines, KN_OPTION type,
                                             KN_OPTION planarity, KN_OPTION parts) {
  // Points before lines here, as in the row kPointsWithPaths.
  return overlay_classes(kPointsWithPaths, area, input, overlay, {points, lines},
                         {type, planarity, KN_OPTION_DEFAULT, parts});
}

KN_Status KN_Points_Overlay_With_Points(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                        KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                        KN_OPTION parts) {
  return overlay_classes(kPointsWithPoints, area, input, overlay, {output},
                         {type, planarity, KN_OPTION_DEFAULT, parts});
}

KN_Status KN_Areas_Clip_With_MBR(KN_Class* cls, KN_ClassImage* input, KN_ClassImage* overlay,
                                 KN_ClassImage* output, KN_OPTION type, KN_OPTION, KN_OPTION gaps,
                                 int32_t class_number, double weight, uint32_t rank) {
  // Runs on images that the caller has made and keeps. It takes no slot, loads no class and names
  // none for closing. The planarity argument has no name because the run is planar whatever it
  // says; type and gaps go to the set-up as given, without KN_Choose_Overlay_Options.
  return KN_Run_Operation([&] {
    KN_Context& context = *KN_Required(cls).graph->context;
    // All three images are needed, the third by the writer alone, so a missing one is refused
    // before the request is made.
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
