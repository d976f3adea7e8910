// The arcs of a large graph, chunk by chunk. The features are fetched once. A chunk answers for its
// members and for whatever else lies in the rectangle around them, and runs these together with
// their neighbours. So an arc whose sources are all answered for comes out as it would from one run
// over the whole graph, and the first chunk that finds it writes it. A huge member makes that
// rectangle huge, but then the later chunks whose members lie in it have nothing left to do.

#include <algorithm>
#include <set>

#include "glenvor/operations.h"
#include "host/progress.h"
#include "operations/integrate.h"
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

constexpr int32_t kInputSlot = 2, kWrittenSlot = 3;
constexpr int32_t kSteps = 15;
constexpr int32_t kMemoryFactor = 4;  // a chunk loads more than its share
constexpr int32_t kWrittenClass = 0;  // the output class need not have a number in the graph

struct Call {
  const KN_Mbr* area;
  KN_Graph& graph;
  KN_Class &output, *outlines;
  int32_t top_level, bottom_level;
  FILE* log;
};

// What lives as long as the call.
struct Chunks {
  const Call& call;
  KN_CachedInput& cached;
  KN_TileTree& tree;
  KN_TileFeatureCache& written;  // the arcs that are told apart by their geometry
  KN_TileOutputStore store = KN_TileOutputStore();
  std::set<KN_Source> added = {};     // pieces of split lines, which have no second identifier
  std::vector<KN_Mbr> answered = {};  // the rectangles of the chunks that are done
  bool fits_at_once = false;          // as far as is known

  bool is_neighbour(const KN_IdEntry& feature) const {
    return store.seen.contains({feature.class_number, feature.id});
  }
};

// ---- Which arcs a chunk writes

// The chunk that has written one arc of some sources has written all of theirs. That holds however
// each chunk rounds their crossings.
KN_ArcVerdict new_by_sources(KN_TileOutputStore& store, int32_t chunk) {
  return [&store, chunk](KN_Feature&, const KN_SourceGroup& sources) {
    if (!KN_TileOutputStore_None_Seen(store, sources) ||
        KN_TileOutputStore_Has_Group(store, sources, chunk))
      return false;
    KN_TileOutputStore_Store_Group(store, sources, chunk);
    return true;
  };
}

// For lines that are split: their pieces are other sources than they were. The geometry alone would
// not do, since a later chunk may move a node by more than the tolerance.
KN_ArcVerdict new_by_sources_and_geometry(Chunks& chunks, int32_t chunk) {
  return [&chunks, is_new = new_by_sources(chunks.store, chunk)](KN_Feature& arc,
                                                                 const KN_SourceGroup& sources) {
    return is_new(arc, sources) &&
           !KN_ShapeBoxStore_Check_Duplicate(chunks.store, chunks.written, kWrittenClass, arc);
  };
}

// ---- Writing a chunk's members back. Later chunks find them in the cache as the host has them.

void update_member(Chunks& chunks, KN_ResultWriter& writer, KN_Class& cls, int32_t kind,
                   int32_t number) {
  KN_ClassImage& image = *writer.images[0];
  const KN_IdEntry& source = KN_Write_Find_Source(writer, kind, number);
  writer.feature.id = source.id;
  if (!chunks.is_neighbour(source) && KN_ResultWriter_Shape_Changed(writer, cls, number, image)) {
    KN_TileFeatureCache_Replace_Feature(
        chunks.cached.cache, KN_Class_Describe(cls, source.class_number), writer.feature);
    KN_Check(KN_Class_Update_Feature(&cls, &writer.feature));
  }
  if (source.has_key) KN_IdMap_Remove(image.kind(kind).ids, source.class_number, source.id);
  KN_ResultWriter_Release_Feature(writer);
}

void add_piece(Chunks& chunks, KN_ResultWriter& writer, KN_Class& cls, int32_t line) {
  const KN_IdEntry& source = KN_Write_Find_Source(writer, KN_FTYPE_LINE, line);
  if (chunks.is_neighbour(source)) return KN_ResultWriter_Release_Feature(writer);
  KN_Feature& piece = writer.feature;
  KN_Check(KN_Fid_Get_New(writer.context, &cls, &piece.id));
  piece.second_id = 0;
  KN_TileFeatureCache_Add_Feature(chunks.cached.cache, KN_Class_Describe(cls, source.class_number),
                                  piece);
  KN_TileFeatureIndex_Add_Split_Feature(chunks.cached.index, chunks.tree, source.class_number,
                                        piece);
  chunks.added.insert({source.class_number, piece.id});
  // Its own arcs are written by this chunk, as those of the line.
  KN_TileOutputStore_Store_Group(chunks.store, {{source.class_number, piece.id}},
                                 writer.images[0]->tile_status->id);
  KN_Write_Add_Numbered_Feature(writer, cls);
}

void delete_members(Chunks& chunks, KN_Graph& graph, KN_IdMap& unwritten, bool spares_split_lines) {
  for (const KN_IdEntry& entry : unwritten.entries) {
    if (!entry.has_key) continue;
    if (chunks.added.contains({entry.class_number, entry.id}) || chunks.is_neighbour(entry))
      KN_IdMap_Remove(unwritten, entry.class_number, entry.id);
  }
  KN_Write_Delete_Unwritten_Features_Chunked(graph, unwritten, spares_split_lines,
                                             chunks.cached.cache);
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
                                        new_by_sources(chunks.store, image.tile_status->id));
  KN_Progress_Steps_Completed(*image.context, 1);
}

void KN_Graph_Integrate_And_Get_Arcs_Chunk(Chunks& chunks, KN_ClassImage& image) {
  const auto write_arcs = [&](KN_ResultWriter& writer) {
    KN_Write_Arcs_Chunked(writer, chunks.call.output,
                          new_by_sources_and_geometry(chunks, image.tile_status->id));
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

using Worker = std::function<void(Chunks& chunks, KN_ClassImage& image)>;

void run_features(Chunks& chunks, KN_Tile& chunk, const KN_Mbr& answered, const Worker& work) {
  KN_Graph& graph = chunks.call.graph;
  KN_Context& context = *graph.context;
  const KN_OperationSlot slot(context);
  const auto image = KN_New_Image(context);
  image->keeps_boxes = image->headers_extent = true;
  image->tile_status = &chunk;
  KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_AREA);
  KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_LINE);
  KN_TileOutputStore_Reset_Features(chunks.store);

  KN_Progress_Reset_Counters(context);
  KN_Progress_Set_Steps(context, &graph, kSteps);
  KN_Chunk_Load_Cached_Features(chunks.cached, chunks.tree, answered, *image, chunks.store);
  KN_ClassImage_Finish_Tables(*image);
  KN_Progress_Steps_Completed(context, 1);
  work(chunks, *image);
}

// The rectangle for whose features a chunk answers. It is a little wider than the members, which an
// integration may have moved. One that takes in most of the extent costs hardly less than all.
KN_Mbr rectangle_around(const Chunks& chunks, const KN_Mbr& members) {
  constexpr KN_Mbr kEverything{-DBL_MAX, -DBL_MAX, DBL_MAX, DBL_MAX};
  if (chunks.fits_at_once && KN_Mbr_Area(members) > KN_Mbr_Area(chunks.tree.extent) / 2)
    return kEverything;
  return KN_Mbr_Widened(members, chunks.cached.index.margin);
}

KN_TileOutlines run_chunk(Chunks& chunks, KN_Tile& chunk, const Worker& work) {
  const KN_Mbr members = KN_TileFeatureIndex_Print_Tile_Ratio(chunks.cached.index, chunk);
  if (KN_Mbr_Is_Empty(members)) return {};
  const auto holds_members = [&](const KN_Mbr& done) { return KN_Mbr_Contains(done, members); };
  if (std::ranges::none_of(chunks.answered, holds_members)) {
    const KN_Mbr answered = rectangle_around(chunks, members);
    run_features(chunks, chunk, answered, work);
    chunks.answered.push_back(answered);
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
  KN_Tiling_Fetch_Graph_Features(cached, area, &call.output);
  const bool fits_at_once = KN_Memory_Estimate_Fits(context);

  const int32_t bottom_level = std::max(call.bottom_level, 1);
  const int32_t top_level = KN_Tiling_Choose_Top_Level(
      context, cached.cache.segments, std::max(call.top_level, 1), bottom_level, kMemoryFactor);
  KN_TileTree tree(call.graph, top_level, bottom_level, call.log, operation);
  const KN_OperationSlot written_slot(context, kWrittenSlot);
  KN_TileFeatureCache written(call.graph, kWrittenSlot);
  KN_TileTree_Create_Top_Tiles(tree, area);

  // Features that meet only within the tolerance must have a chunk in common.
  cached.index.margin = kTileReach * call.graph.params.xy_tolerance;
  KN_TileFeatureIndex_Assign_Tiles(cached.index, tree);

  Chunks chunks{call, cached, tree, written};
  chunks.fits_at_once = fits_at_once;
  KN_Tiles_Run(tree, rules,
               {.run = [&](KN_Tile& chunk) { return run_chunk(chunks, chunk, work); },
                .after_split =
                    [&](KN_Tile& chunk) {
                      chunks.fits_at_once = false;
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
    run_chunks(
        {area, KN_Required(graph), KN_Required(output), outlines, top_level, bottom_level, log},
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
    run_chunks(
        {area, KN_Required(graph), KN_Required(output), outlines, top_level, bottom_level, log},
        KN_TiledOperation::Integrate_And_Get_Arcs, KN_TileRules::Integrate_And_Get_Arcs,
        KN_Graph_Integrate_And_Get_Arcs_Chunk);
  });
}
