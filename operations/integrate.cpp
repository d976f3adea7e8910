// Makes the classes of a graph agree with each other, and writes them back onto themselves. The
// arcs or the polygons that they then form can go to an output class.

#include "operations/integrate.h"

#include <string>

#include "glenvor/operations.h"
#include "host/progress.h"
#include "runtime/log.h"
#include "writers/arcs.h"

namespace {

constexpr int32_t kSteps = 14, kAreaSteps = 2;  // more where there are areas

// After the points the graph is whole again. What is made of it can be had by another call, so the
// host may stop that.
void end_step(const KN_Integration& integration, KN_IntegrationStep step, KN_ResultWriter& writer) {
  // Leans on the order of KN_IntegrationStep: points and split_lines allow the stop, areas and
  // lines do not. It precedes `after`, so that the work done there can be stopped too.
  if (step >= KN_IntegrationStep::points) KN_Interrupt_Allow(*writer.context);
  if (integration.after) integration.after(step, writer);
}

// Answers what the results are named after.
std::string integrate(KN_ClassImage& image, const KN_Integration& integration) {
  KN_Graph& graph = integration.graph;
  const auto request = KN_New_Request(*graph.context);
  KN_Request_Setup(*request, integration.first, {.images = {&image}, .tile = image.tile_status});
  request->control.GraphKindFlag = graph.context->settings.z_method == KN_ADJUST_SPREAD;
  if (image.tile_status) request->control.DistressHook = KN_Service_Chunk_Status;
  // Only who wants the polygons reads in which areas each of them lies.
  if (integration.refs != KN_Refs::Topology) request->control.FeatureType[0] = KN_OUTPUT_REGION;
  KN_Run_Request(*request);
  KN_Request_Load_Refs(*request, integration.refs);

  KN_Tile_Note_Output(image);
  const auto writer = KN_New_Writer(*request, image);
  // True exactly when KN_Integrate_Image makes a second run. The condition stands there again, and
  // the two must change together.
  const bool marks = integration.splits_lines || integration.arcs;
  KN_Write_Integrate_Areas(*writer, graph, integration.arcs != nullptr, integration.sink);
  end_step(integration, KN_IntegrationStep::areas, *writer);
  KN_Write_Integrate_Lines(*writer, graph, marks, integration.sink);
  end_step(integration, KN_IntegrationStep::lines, *writer);
  KN_Write_Integrate_Points(*writer, graph, marks, integration.sink);
  end_step(integration, KN_IntegrationStep::points, *writer);
  // Answered as a string of its own, because the request ends with this function and the second
  // run still needs the name.
  return request->control.OutputRoot;
}

// The second run, over the same image and under the root of the first. The request gets a bare
// pointer to the root, so the string has to outlive it; KN_Integrate_Image holds it.
void split_lines(KN_ClassImage& image, const KN_Integration& integration, const std::string& root) {
  const auto request = KN_Run_Setup(
      integration.second, {.images = {&image}, .tile = image.tile_status, .root = root.c_str()});
  KN_Request_Load_Integrate_Arc_Refs(*request, integration.graph, image);
  KN_Request_Resolve_Arc_Fids(*request, image);
  const auto writer = KN_New_Writer(*request, image);
  KN_Write_Integrate_Lines_Split(*writer, integration.graph, integration.sink);
  end_step(integration, KN_IntegrationStep::split_lines, *writer);
  if (!integration.arcs) return;
  // The references read for splitting are dropped before the full set is loaded, which the arcs
  // writer is promised. Request and writer stay the same.
  request->arc_refs.reset();
  KN_Request_Load_Refs(*request, KN_Refs::All);
  integration.arcs(*writer);
}

void integrate_graph(const char* name, const KN_Mbr* area, const KN_Integration& integration) {
  KN_Log_Operation_Banner(name);
  KN_Integrate_Area(area, integration);
}

}  // namespace

// The first run writes the classes back. Without lines to split or an arcs writer that is all, and
// the root goes unused.
void KN_Integrate_Image(KN_ClassImage& image, const KN_Integration& integration) {
  const std::string root = integrate(image, integration);
  if (integration.splits_lines || integration.arcs) split_lines(image, integration, root);
}

void KN_Integrate_Area(const KN_Mbr* area, KN_Integration integration, KN_TileStatus* chunk) {
  KN_Graph& graph = integration.graph;
  KN_Context& context = *graph.context;
  const KN_OperationSlot slot(context);
  const auto image = KN_New_Image(context);
  image->tile_status = chunk;
  // Replaces whatever the caller had set, in this function's own copy of the integration.
  integration.splits_lines = KN_Load_Graph(*image, graph, KN_Search_In(area, graph));
  // Has to follow the load, which opens the tables of areas if there are any: 14 + 2 * 1 = 16
  // steps with them, 14 without.
  KN_Progress_Set_Steps(context, &graph, kSteps + kAreaSteps * image->kind(KN_FTYPE_AREA).open);
  KN_Progress_Steps_Completed(context, 1);
  KN_Integrate_Image(*image, integration);
}

KN_Status KN_Graph_Integrate(const KN_Mbr* area, KN_Graph* graph) {
  // KN_Required stands inside the body, so that a null graph comes back as a status.
  return KN_Run_Operation(
      [&] { integrate_graph("KN_Graph_Integrate", area, {KN_Required(graph)}); });
}

KN_Status KN_Graph_Integrate_And_Get_Arcs(const KN_Mbr* area, KN_Graph* graph, KN_Class* output) {
  return KN_Run_Operation([&] {
    KN_Integration integration{KN_Required(graph)};
    // The capture checks the output as soon as the function is made, before anything is loaded or
    // written. Setting `arcs` brings on the second run even when no lines are to be split.
    integration.arcs = [&arcs = KN_Required(output)](KN_ResultWriter& writer) {
      KN_Write_Arcs(writer, arcs);
    };
    integrate_graph("KN_Graph_Integrate_And_Get_Arcs", area, integration);
  });
}

KN_Status KN_Graph_Integrate_And_Get_Polygons(const KN_Mbr* area, KN_Graph* graph,
                                              KN_Class* output) {
  return KN_Run_Operation([&] {
    KN_Integration integration{.graph = KN_Required(graph), .refs = KN_Refs::Topology};
    KN_Class& polygons = KN_Required(output);
    integration.after = [&](KN_IntegrationStep step, KN_ResultWriter& writer) {
      // Called after each step but acts at one only, on the results of the first run. Where lines
      // are split, the polygons are written before that second run starts.
      if (step == KN_IntegrationStep::points) KN_Write_Integrate_Polygons(writer, polygons);
    };
    integrate_graph("KN_Graph_Integrate_And_Get_Polygons", area, integration);
  });
}
