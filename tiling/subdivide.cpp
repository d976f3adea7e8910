// Cuts an area along a quadtree over its envelope. A tile whose piece is still too large keeps the
// piece aside and is split, and its children cut that piece instead of the whole area. So a huge
// area is run only where its pieces are about to be small enough.

#include "operations/subdivide.h"

#include <algorithm>

#include "glenvor/host_data.h"
#include "glenvor/operations.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "host/true_header.h"
#include "request/feature_cache.h"
#include "request/polygon_clip.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/tile_run.h"
#include "tiling/tracks.h"
#include "writers/subdivide.h"

namespace {

constexpr int32_t kOversizeSlot = 4;
constexpr int32_t kSlotOnTrack = 2;   // the track's context has taken the first
constexpr int32_t kLevelOfClass = 2;  // at which the areas of a class start

struct Cut {
  int32_t most_segments;
  KN_Class& output;
  KN_Class* tile_class;
  KN_OPTION option;
  int32_t start_level, bottom_level;
  FILE* log;
  KN_MemoryCache* memory_cache;

  KN_Graph& graph() const { return *output.graph; }
  KN_Context& context() const { return *graph().context; }
};

// Whether a run would have to take away half of the segments in a tile to make the piece fit. A
// piece with Z is run all the same: the edges that it gets along the tile have a height in between
// where the next tiles have their corners.
bool is_surely_too_large(const Cut& cut, const KN_Feature& piece, const KN_Mbr& tile) {
  if (KN_Shape_Read_Layout(piece.shape).has_z) return false;
  int32_t inside = 0, all = 0;
  KN_Check(KN_Shape_Count_Segments_In_Rectangle(piece.shape, tile, inside, all));
  return inside / 2 > cut.most_segments;
}

void KN_Tile_Subdivide_Run(const Cut& cut, const KN_Feature& area, knfeaturecache& oversize,
                           KN_Tile& tile) {
  KN_Context& context = cut.context();
  const KN_OperationSlot slot(context, KN_ChannelCache_First_Free_Slot(context));
  KN_Progress_Reset_Counters(context);
  KN_Feature piece = tile.feature ? *knfeaturecache_Get_Feature(oversize, tile.feature) : area;
  KN_FeatureClipper clipper;
  if (!clipper.keep_near(piece, KN_Tile_Outer_Box(tile, cut.graph()))) return;

  const auto set_aside = [&](KN_Feature& large) {
    tile.feature = large.id = oversize.features + 1;
    knfeaturecache_Add_Feature(oversize, large, KN_CACHE_ALL_ROWS);
    throw KN_STATUS_PIECE_TOO_LARGE;
  };
  if (!tile.locked && is_surely_too_large(cut, piece, tile.extent)) set_aside(piece);

  const auto image = KN_Input_Load_Single_Feature(context, piece, cut.output,
                                                  cut.option == KN_OPTION_GEOMETRY_ONLY);
  knfeaturecache_Release_Feature(oversize);
  image->tile_status = &tile;
  const auto frame = KN_Tile_Frame_Image(context, cut.graph(), tile.extent);

  const auto request = KN_Tile_Run_Setup(KN_Setup::Areas_Subdivide_Tile, *image, frame.get(),
                                         KN_Service_Subdivide_Status, cut.memory_cache);
  const auto writer = KN_New_Writer(*request, *image, frame.get());
  writer->memory_cache = cut.memory_cache;
  KN_Write_Areas_Subdivide_With_Tiles(*writer, cut.output,
                                      tile.locked ? INT32_MAX : cut.most_segments,
                                      [&](KN_ResultWriter&) { set_aside(writer->feature); });
}

void cut_area(const Cut& cut, const KN_Feature* lent) {
  if (!lent || !lent->shape) throw KN_STATUS_NO_SHAPE;
  if (KN_Shape_Read_Layout(lent->shape).points == 0) return;
  const KN_InnerRuns inner(cut.context());
  KN_TrueHeader header;
  const KN_Feature& area = header.of(*lent);
  const KN_Mbr envelope = KN_Shape_Get_Envelope(area.shape);
  const KN_OperationSlot slot(cut.context(), kOversizeSlot);
  knfeaturecache oversize(cut.output, kOversizeSlot);
  knfeaturecache_Finish(oversize);

  KN_TileTree tree(cut.graph(), cut.start_level, cut.bottom_level, cut.log,
                   KN_TiledOperation::Subdivide);
  KN_TileTree_Create_Top_Tiles(tree, envelope);
  const auto run = [&](KN_Tile& tile) {
    KN_Tile_Subdivide_Run(cut, area, oversize, tile);
    return KN_TileOutlines{tile.extent};
  };
  KN_Tiles_Run(tree, KN_TileRules::Subdivide, {.run = run, .tile_class = cut.tile_class});
  KN_TileTree_Print_Summary(tree);
}

}  // namespace

KN_Status KN_Areas_Subdivide_With_Tiles_DoArea(KN_Feature* area, int32_t most_segments,
                                               KN_Class* output, KN_Class* tile_class,
                                               KN_OPTION option, int32_t start_level,
                                               int32_t bottom_level, FILE* log,
                                               KN_MemoryCache* cache) {
  const auto body = [&] {
    const KN_CountedOperation counted;
    KN_Require_Kind(KN_Required(output), KN_FTYPE_AREA);
    cut_area({most_segments, *output, tile_class, KN_Choose_Subdivide_Option(option),
              std::max(start_level, 1), std::max(bottom_level, 1), log, cache},
             area);
  };
  return KN_Run_Operation(body, {tile_class});
}

KN_Status KN_Areas_Subdivide_With_Tiles(const KN_Mbr* area, int32_t most_segments, KN_Class* input,
                                        KN_Class* output, KN_Class*, KN_OPTION option, int32_t,
                                        int32_t bottom_level, FILE*) {
  const auto body = [&] {
    const KN_CountedOperation counted;
    KN_Require_Kind(KN_Required(input), KN_FTYPE_AREA);
    KN_Require_Kind(KN_Required(output), KN_FTYPE_AREA);
    const KN_OPTION chosen = KN_Choose_Subdivide_Option(option);
    KN_Subdivide_Class(area, most_segments, *input, *output, [&](KN_Feature& large, int32_t) {
      cut_area(
          {most_segments, *output, nullptr, chosen, kLevelOfClass,
           std::max(bottom_level, kLevelOfClass), nullptr, input->graph->context->memory.cache},
          &large);
    });
  };
  return KN_Run_Operation(body, {input});
}

// With a grid, as its siblings in operations/, but on a context of its own.
KN_Status KN_Areas_Subdivide_For_Size_DoArea_PRL(KN_Feature* area, int32_t most_segments,
                                                 KN_Class* output, KN_OPTION option,
                                                 KN_MemoryCache* cache, int32_t columns,
                                                 int32_t rows, knfeaturecache* queue) {
  return KN_Run_Operation([&] {
    const KN_CountedOperation counted;
    // The host may call from any thread.
    const KN_RoleChange<bool> track(KN_ThisThread.on_track, true);
    KN_Class& cls = KN_Required(output);
    const KN_TrackContext context(*cls.graph->context);
    KN_Subdivide_Area({.context = *context,
                       .output = cls,
                       .add = KN_Sink_Add_PRL(cls, queue),
                       .most_segments = most_segments,
                       .memory_cache = cache,
                       .option = option,
                       .slot = kSlotOnTrack},
                      area, columns, rows);
  });
}
