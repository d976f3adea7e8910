// The arcs of a large graph, chunk by chunk. The features are fetched once. A chunk answers for its
// members and for whatever else lies in the rectangle around them, and runs these together with
// their neighbours. So an arc whose sources are all answered for comes out as it would from one run
// over the whole graph, but for rounding, and the first chunk that answers for them writes it. A
// huge member makes that rectangle huge, but then the later chunks whose members lie in it have
// nothing left to do.
//
// What one chunk writes must meet what another does. So all chunks see the features as the host had
// them, on one grid and in cells of one size, and an arc ends where those written before it do.

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "glenvor/operations.h"
#include "host/progress.h"
#include "host/service_hooks.h"
#include "host/shape_measures.h"
#include "operations/integrate.h"
#include "ovproc/base/tolerances.h"
#include "request/shape_changed.h"
#include "runtime/memory_status.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/dispatch.h"
#include "tiling/plan.h"
#include "tiling/tile_input.h"
#include "tiling/tile_loop.h"
#include "writers/arcs.h"
#include "writers/delete_features.h"

namespace {

constexpr int32_t kInputSlot = 2;
constexpr int32_t kSteps = 15;
constexpr int32_t kMemoryFactor = 4;  // a chunk loads more than its share
constexpr KN_Mbr kEverything{-DBL_MAX, -DBL_MAX, DBL_MAX, DBL_MAX};

struct Call {
  const KN_Mbr* area;
  KN_Graph& graph;
  KN_Class &output, *outlines;
  int32_t top_level, bottom_level;
  FILE* log;
};

// Where the arcs that were written end. Each chunk may round a node to another place, since it
// finds the crossings around it in another order. But two nodes of one run are never as near to
// each other as vertices that it joins.
class Nodes {
 public:
  explicit Nodes(double tolerance) : reach_(kClusterReach * tolerance) {}

  // The place of the node where an arc is to end.
  KN_ShapeVertex settle(const KN_ShapeVertex& end) {
    const auto square = [this](double coordinate) {
      return static_cast<int64_t>(std::floor(coordinate / (2 * reach_)));
    };
    const KN_ShapeVertex* nearest = nullptr;
    double distance = reach_;
    for (int64_t row = square(end.y - reach_); row <= square(end.y + reach_); ++row) {
      for (int64_t column = square(end.x - reach_); column <= square(end.x + reach_); ++column) {
        const auto [first, last] = places_.equal_range(key(column, row));
        for (auto it = first; it != last; ++it) {
          const double apart = std::hypot(it->second.x - end.x, it->second.y - end.y);
          if (apart >= distance) continue;
          nearest = &it->second;
          distance = apart;
        }
      }
    }
    if (nearest) return *nearest;
    places_.emplace(key(square(end.x), square(end.y)), end);
    return end;
  }

 private:
  static uint64_t key(int64_t column, int64_t row) {
    return static_cast<uint64_t>(row) * 0x9E3779B97F4A7C15 + static_cast<uint64_t>(column);
  }

  double reach_;
  std::unordered_multimap<uint64_t, KN_ShapeVertex> places_;  // by squares of twice the reach
};

// What lives as long as the call.
struct Chunks {
  const Call& call;
  KN_CachedInput& cached;
  KN_TileTree& tree;
  double cell_width;
  Nodes nodes;
  KN_Mbr current = {};                // the rectangle for which the chunk at hand answers
  std::vector<KN_Mbr> answered = {};  // those of the chunks that are done
  std::vector<KN_Mbr> earlier = {};   // of these, what the current one meets
  bool fits_at_once = false;          // as far as is known
  bool bears_crowds = false;          // the chunk at hand runs however crowded a cell is

  KN_Mbr envelope(int32_t class_number, int64_t id) const {
    return KN_TileFeatureIndex_Envelope(cached.index, class_number, id);
  }

  // Whether the chunk at hand is the first to answer for all that lies in a rectangle.
  bool owns(const KN_Mbr& extent) const {
    const auto holds = [&](const KN_Mbr& chunk) { return KN_Mbr_Contains(chunk, extent); };
    return holds(current) && std::ranges::none_of(earlier, holds);
  }
  bool owns(const KN_IdEntry& feature) const {
    return owns(envelope(feature.class_number, feature.id));
  }
};

// ---- Which arcs a chunk writes

// Moves the ends of an arc to their nodes. False for one that has lost its length by that.
bool settle_ends(Nodes& nodes, KN_Feature& arc) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(arc.shape);
  const int32_t last = layout.points - 1;
  const auto at = [&](int32_t vertex) { return KN_Shape_Vertex(arc.shape, layout, vertex); };
  const auto is_closed = [&] { return at(0).x == at(last).x && at(0).y == at(last).y; };
  const bool was_closed = is_closed();
  KN_Mbr box = KN_Shape_Box(arc.shape, layout);
  for (const int32_t end : {0, last}) {
    const KN_ShapeVertex node = nodes.settle(at(end));
    store<KN_ShapeVertex>(arc.shape + layout.xy + int64_t{4} * end, node);
    box = KN_Mbr_Union(box, {node.x, node.y, node.x, node.y});
  }
  store<KN_Mbr>(arc.shape + layout.box, box);
  return was_closed || layout.points > 2 || !is_closed();
}

// An arc belongs to the first chunk that answers for all of its sources, whatever that chunk has
// made of them: where outlines run along each other at a flat angle, two chunks may part them at
// places far from each other.
KN_ArcVerdict arcs_of_chunk(Chunks& chunks) {
  return [&chunks](KN_Feature& arc, const KN_SourceGroup& sources) {
    KN_Mbr extent = KN_EMPTY_MBR;
    for (const KN_Source& source : sources)
      extent = KN_Mbr_Union(extent, chunks.envelope(source.layer, source.id));
    return chunks.owns(extent) && settle_ends(chunks.nodes, arc);
  };
}

// ---- Writing a chunk's members back. Other chunks find them in the cache as they were, so that
// all of them integrate the same.

void update_member(Chunks& chunks, KN_ResultWriter& writer, KN_Class& cls, int32_t kind,
                   int32_t number) {
  KN_ClassImage& image = *writer.images[0];
  const KN_IdEntry& source = KN_Write_Find_Source(writer, kind, number);
  writer.feature.id = source.id;
  if (chunks.owns(source) && KN_ResultWriter_Shape_Changed(writer, cls, number, image))
    KN_Check(KN_Class_Update_Feature(&cls, &writer.feature));
  if (source.has_key) KN_IdMap_Remove(image.kind(kind).ids, source.class_number, source.id);
  KN_ResultWriter_Release_Feature(writer);
}

void add_piece(const Chunks& chunks, KN_ResultWriter& writer, KN_Class& cls, int32_t line) {
  if (!chunks.owns(KN_Write_Find_Source(writer, KN_FTYPE_LINE, line)))
    return KN_ResultWriter_Release_Feature(writer);
  KN_Write_Add_Feature(writer, cls);
}

void delete_members(const Chunks& chunks, KN_Graph& graph, KN_IdMap& unwritten,
                    bool keeps_split_lines) {
  for (const KN_IdEntry& entry : unwritten.entries)
    if (entry.has_key && !chunks.owns(entry))
      KN_IdMap_Remove(unwritten, entry.class_number, entry.id);
  KN_Write_Delete_Unwritten_Features(graph, unwritten, keeps_split_lines);
}

// ---- The two workers. The image holds the chunk's members and their neighbours.

void KN_Graph_Get_Arcs_With_LeftRights_Chunk(Chunks& chunks, KN_ClassImage& image,
                                             int32_t* integrated) {
  const auto request = KN_New_Request(*image.context);
  KN_Request_Setup(*request, KN_Setup::Graph_Arcs_With_Sides_Chunked,
                   {.images = {&image}, .tile = image.tile_status});
  request->control.DistressHook = KN_Service_Chunk_Status;
  KN_Run_Request(*request);
  if (KN_Request_Read_Report(*request).split && integrated) *integrated = 0;
  KN_Request_Load_Refs(*request, KN_Refs::Overlay, KN_OPTION_UNION);
  KN_Write_Arcs_With_LeftRights_Chunked(*KN_New_Writer(*request, image), chunks.call.output,
                                        arcs_of_chunk(chunks));
  KN_Progress_Steps_Completed(*image.context, 1);
}

void KN_Graph_Integrate_And_Get_Arcs_Chunk(Chunks& chunks, KN_ClassImage& image) {
  const auto write_arcs = [&](KN_ResultWriter& writer) {
    KN_Write_Arcs_Chunked(writer, chunks.call.output, arcs_of_chunk(chunks));
  };
  KN_Integrate_Image(image, {.graph = chunks.call.graph,
                             .first = KN_Setup::Integrate_Arcs_Chunked,
                             .second = KN_Setup::Integrate_Arcs_Chunked_Pass2,
                             .sink = {.update = std::bind_front(update_member, std::ref(chunks)),
                                      .add = std::bind_front(add_piece, std::ref(chunks)),
                                      .remove = std::bind_front(delete_members, std::ref(chunks))},
                             .arcs = write_arcs});
}

// ---- The loop

// Runs that come upon the same crossings in the same order round them alike. So all chunks search
// in cells of one grid: about eight for each segment, and not much narrower than segments are long.
void share_cells(const Chunks& chunks) {
  // Units to a tolerance. Below that a run lays a grid of its own.
  constexpr double kCoarseGrid = 6;
  const KN_GraphParams& params = chunks.call.graph.params;
  if (params.xy_tolerance * params.xy_scale < kCoarseGrid) return;
  if (KN_Mbr_Contains(chunks.current, kEverything)) return;  // it is as one run over the graph
  OvWorkArea start;
  start.grid.x_spacing = ov_round(chunks.cell_width * params.xy_scale);
  KN_Service_Save_WorkArea(chunks.call.graph.context, &start);
}

double cell_width(const KN_TileFeatureIndex& index) {
  KN_Mbr extent = KN_EMPTY_MBR;
  double segments = 1, length = 0;
  for (const KN_IndexedFeature& feature : index.features) {
    const KN_Mbr& box = feature.envelope;
    extent = KN_Mbr_Union(extent, box);
    segments += feature.segments;
    length += box.xmax - box.xmin + box.ymax - box.ymin;
  }
  return std::max(length / segments, std::sqrt(KN_Mbr_Area(extent) / (8 * segments)));
}

using Worker = std::function<void(Chunks& chunks, KN_ClassImage& image)>;

void run_features(Chunks& chunks, KN_Tile& chunk, const Worker& work) {
  KN_Graph& graph = chunks.call.graph;
  KN_Context& context = *graph.context;
  const KN_OperationSlot slot(context);
  const auto image = KN_New_Image(context);
  image->keeps_boxes = true;
  image->tile_status = &chunk;
  KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_AREA);
  KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_LINE);
  share_cells(chunks);

  KN_Progress_Reset_Counters(context);
  KN_Progress_Set_Steps(context, &graph, kSteps);
  KN_Chunk_Load_Cached_Features(chunks.cached, chunks.tree, chunks.current, *image);
  KN_ClassImage_Finish_Tables(*image);
  KN_Progress_Steps_Completed(context, 1);
  work(chunks, *image);
}

// The rectangle for whose features a chunk answers. It is a little wider than the members, which an
// integration may have moved. One that takes in most of the extent costs hardly less than all.
KN_Mbr rectangle_around(const Chunks& chunks, const KN_Mbr& members) {
  if (chunks.fits_at_once && KN_Mbr_Area(members) > KN_Mbr_Area(chunks.tree.extent) / 2)
    return kEverything;
  return KN_Mbr_Widened(members, chunks.cached.index.margin);
}

KN_TileOutlines run_chunk(Chunks& chunks, KN_Tile& chunk, const Worker& work) {
  const KN_Mbr members = KN_TileFeatureIndex_Print_Tile_Ratio(chunks.cached.index, chunk);
  if (KN_Mbr_Is_Empty(members)) return {};
  chunks.bears_crowds = chunk.grid_overload;
  const auto holds_members = [&](const KN_Mbr& done) { return KN_Mbr_Contains(done, members); };
  if (std::ranges::none_of(chunks.answered, holds_members)) {
    chunks.current = rectangle_around(chunks, members);
    chunks.earlier.clear();
    std::ranges::copy_if(chunks.answered, std::back_inserter(chunks.earlier),
                         [&](const KN_Mbr& done) { return KN_Mbr_Meets(done, chunks.current); });
    run_features(chunks, chunk, work);
    chunks.answered.push_back(chunks.current);
  }
  const KN_SearchArea mask = KN_Search_In(KN_ClassImage_Expand_Tile_Mbr(
      chunks.cached.cache.image, members, chunk.level, chunk.column, chunk.row, kTileReach));
  return {chunk.extent, {mask.get(), mask.get() + KN_Shape_Read_Layout(mask.get()).words}};
}

void run_chunks(const Call& call, KN_TiledOperation operation, KN_TileRules rules,
                const Worker& work) {
  KN_Context& context = *call.graph.context;
  const KN_BusyContext busy(context);
  const KN_OperationSlot input_slot(context, kInputSlot);
  KN_CachedInput cached(call.graph, kInputSlot);
  const KN_Mbr& area = KN_Required_Extent(call.area);
  KN_Progress_Reset_Counters(context);  // the estimate counts what is fetched
  KN_Tiling_Fetch_Graph_Features(cached, area, &call.output);
  const bool fits_at_once = KN_Memory_Estimate_Fits(context);

  const int32_t bottom_level = std::max(call.bottom_level, 1);
  const int32_t top_level = KN_Tiling_Choose_Top_Level(
      context, cached.cache.segments, std::max(call.top_level, 1), bottom_level, kMemoryFactor);
  KN_TileTree tree(call.graph, top_level, bottom_level, call.log, operation);
  KN_TileTree_Create_Top_Tiles(tree, area);

  // Features that meet only within the tolerance must have a chunk in common.
  cached.index.margin = kTileReach * call.graph.params.xy_tolerance;
  KN_TileFeatureIndex_Assign_Tiles(cached.index, tree);

  Chunks chunks{call, cached, tree, cell_width(cached.index),
                Nodes(call.graph.params.xy_tolerance)};
  chunks.fits_at_once = fits_at_once;
  KN_Tiles_Run(tree, rules,
               {.run = [&](KN_Tile& chunk) { return run_chunk(chunks, chunk, work); },
                .after_split =
                    [&](KN_Tile& chunk) {
                      // Crowded cells end a run that has not been divided for them yet, and tell
                      // nothing about the memory.
                      const bool only_crowded =
                          !chunks.bears_crowds && chunk.children[0]->grid_overload;
                      chunks.fits_at_once &= only_crowded;
                      KN_TileFeatureIndex_Split_Tile(cached.index, chunk);
                    },
                .tile_class = call.outlines});
  KN_TileTree_Print_Summary(tree);
}

}  // namespace

KN_Status KN_Graph_Get_Arcs_With_LeftRights_Chunked(const KN_Mbr* area, KN_Graph* graph,
                                                    KN_Class* output, KN_Class* outlines,
                                                    int32_t* integrated, int32_t top_level,
                                                    int32_t bottom_level, FILE* log) {
  return KN_Run_Operation([&] {
    if (integrated) *integrated = 1;
    run_chunks({area, KN_Required(graph), KN_Required(output), KN_Optional(outlines), top_level,
                bottom_level, log},
               KN_TiledOperation::Get_Arcs, KN_TileRules::Get_Arcs,
               [&](Chunks& chunks, KN_ClassImage& image) {
                 KN_Graph_Get_Arcs_With_LeftRights_Chunk(chunks, image, integrated);
               });
  });
}

KN_Status KN_Graph_Integrate_And_Get_Arcs_Chunked(const KN_Mbr* area, KN_Graph* graph,
                                                  KN_Class* output, KN_Class* outlines,
                                                  int32_t top_level, int32_t bottom_level,
                                                  FILE* log) {
  return KN_Run_Operation([&] {
    run_chunks({area, KN_Required(graph), KN_Required(output), KN_Optional(outlines), top_level,
                bottom_level, log},
               KN_TiledOperation::Integrate_And_Get_Arcs, KN_TileRules::Integrate_And_Get_Arcs,
               KN_Graph_Integrate_And_Get_Arcs_Chunk);
  });
}
