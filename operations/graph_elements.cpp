// Takes a graph apart into arcs and nodes, and leaves it as it is.

#include <cfenv>

#include "glenvor/operations.h"
#include "operations/frame.h"
#include "runtime/log.h"
#include "writers/arcs.h"

namespace {

// One row for each entry point. extract() counts from first_kind up to last_kind, so the first
// must not be the greater one, or no table would be opened.
struct Extraction {
  const char* name;
  KN_GraphParts parts;
  KN_FTYPE first_kind, last_kind;  // the tables that the run reads, empty or not
  KN_Setup setup;
  KN_Refs refs;
};

constexpr Extraction kArcs{"KN_Graph_Get_Arcs",  KN_GraphParts::lines_and_outlines,
                           KN_FTYPE_LINE,        KN_FTYPE_LINE,
                           KN_Setup::Graph_Arcs, KN_Refs::All};
constexpr Extraction kArcsWithSides{"KN_Graph_Get_Arcs_With_LeftRights",
                                    KN_GraphParts::without_points,
                                    KN_FTYPE_AREA,
                                    KN_FTYPE_LINE,
                                    KN_Setup::Graph_Arcs_With_Sides,
                                    KN_Refs::Overlay};
constexpr Extraction kElements{
    "KN_Graph_Get_Topo_Elements", KN_GraphParts::all,     KN_FTYPE_AREA, KN_FTYPE_POINT,
    KN_Setup::Graph_Elements,     KN_Refs::Arc_Node_Sided};

// Loads the graph, runs it and hands the results to `write`, which knows the output classes. The
// slot is taken first and so released last, after the image, request and writer that lie in its
// cache.
template <class Write>
void extract(const Extraction& extraction, const KN_Mbr* area, KN_Graph& graph, int32_t* integrated,
             Write&& write) {
  KN_Log_Operation_Banner(extraction.name);
  const KN_OperationSlot slot(*graph.context);
  const auto image = KN_New_Image(*graph.context);
  KN_Load_Graph(*image, graph, KN_Search_In(area, graph), extraction.parts);
  // A graph of lines alone still needs tables of areas and points for kElements, so the whole
  // range is opened here. KN_Load_Graph has finished its tables already; these make it necessary
  // to finish once more.
  for (int32_t kind = extraction.first_kind; kind <= extraction.last_kind; ++kind)
    KN_ClassImage_Open_Tables(*image, graph, kind);
  KN_ClassImage_Finish_Tables(*image);

  const auto request = KN_Run_Setup(extraction.setup, {.images = {image.get()}});
  const OvRunCounts report = KN_Request_Read_Report(*request);
  // 1 when the run reported no split, 0 when it did. A failure before this line leaves the
  // caller's value untouched, one in the writing does not.
  if (integrated) *integrated = !report.split;
  KN_Request_Load_Refs(*request, extraction.refs, KN_OPTION_UNION);
  write(*KN_New_Writer(*request, *image));
}

}  // namespace

KN_Status KN_Graph_Get_Arcs(const KN_Mbr* area, KN_Graph* graph, KN_Class* output,
                            int32_t* integrated) {
  return KN_Run_Operation([&] {
    // Null arguments are refused before extract() reads the graph's context. No classes are named
    // for closing, so a failure here takes none from the host.
    KN_Graph& read = KN_Required(graph);
    KN_Class& arcs = KN_Required(output);
    extract(kArcs, area, read, integrated,
            [&](KN_ResultWriter& writer) { KN_Write_Arcs(writer, arcs); });
  });
}

KN_Status KN_Graph_Get_Arcs_With_LeftRights(const KN_Mbr* area, KN_Graph* graph, KN_Class* output,
                                            int32_t* integrated) {
  return KN_Run_Operation([&] {
    KN_Graph& read = KN_Required(graph);
    KN_Class& arcs = KN_Required(output);
    extract(kArcsWithSides, area, read, integrated, [&](KN_ResultWriter& writer) {
      KN_Write_Arcs_With_LeftRights(writer, arcs, KN_Sink_Add(arcs));
    });
  });
}

KN_Status KN_Graph_Get_Topo_Elements(const KN_Mbr* area, KN_Graph* graph, KN_Class* arcs,
                                     KN_Class* nodes, int32_t* integrated) {
  const auto body = [&] {
    KN_Graph& read = KN_Required(graph);
    KN_Class& arc_class = KN_Required(arcs);
    KN_Class& node_class = KN_Required(nodes);
    extract(kElements, area, read, integrated, [&](KN_ResultWriter& writer) {
      // One run serves both classes, through the same writer: arcs first, then nodes.
      KN_Write_Arcs_With_LeftRights(writer, arc_class, KN_Sink_Add(arc_class));
      KN_Write_Topo_Elements_Nodes(writer, node_class);
    });
  };
  // Unlike in the two calls above, a failure may close every class of the graph's context. The
  // graph can still be null here; the body refuses it.
  const KN_Status status = KN_Run_Operation(body, {.all_of = graph});
  if (!status.ok()) std::fesetenv(FE_DFL_ENV);  // a callback may have changed it before it threw
  return status;
}
