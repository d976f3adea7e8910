#include "tiling/tile_run.h"

#include <algorithm>
#include <vector>

#include "host/progress.h"
#include "ovproc/base/class_list.h"
#include "ovproc/input/near_ways.h"
#include "request/runs.h"
#include "tiling/base/tile_boxes.h"

namespace {

constexpr int32_t kRunSlot = 1;
constexpr int32_t kSteps = 16;  // of which the processor reports all but two
constexpr int32_t kSmallRunSegments = 100;
constexpr KN_FeatureClass kFrameClass{kTileLayer, KN_FTYPE_AREA, 1, 63};

using Image = KN_BlockPtr<KN_ClassImage>;

// ---- Images

Image open_image(const KN_TileRun& run, KN_Class& cls, KN_Context& context, KN_TileStatus& tile) {
  Image image = KN_New_Image(context);
  image->keeps_boxes = image->headers_extent = true;
  image->tile_status = &tile;
  if (run.seams) std::ranges::copy(run.seams->seam_stores, image->seam_stores);
  KN_FTYPE kind{};
  KN_Check(KN_Class_Get_FeatureType(&cls, &kind));
  KN_ClassImage_Open_Tables(*image, *cls.graph, kind);
  return image;
}

bool is_empty(const KN_ClassImage& image) {
  return std::ranges::none_of(image.kinds,
                              [](const KN_ImageKind& kind) { return kind.geometry.records > 1; });
}

bool gives_nothing(const KN_TileRun& run, bool no_input, bool no_overlay) {
  switch (run.options.type) {
    case KN_OPTION_INTERSECTION:
    case KN_OPTION_CLIP:
      return no_input || no_overlay;
    case KN_OPTION_IDENTITY:
    case KN_OPTION_ERASE:
      return no_input;
    case KN_OPTION_UNION:
      return no_input && (no_overlay || run.union_needs_input);
    default:
      return no_input && no_overlay;
  }
}

// ---- The frame

// The borders between a tile's neighbours, as far as they lie in a wider rectangle: areas without
// width that start at its corners.
std::vector<KN_Mbr> borders_around(const KN_Mbr& tile, const KN_Mbr& wide) {
  std::vector<KN_Mbr> borders;
  for (const double x : {tile.xmin, tile.xmax})
    borders.insert(borders.end(), {{x, wide.ymin, x, tile.ymin}, {x, tile.ymax, x, wide.ymax}});
  for (const double y : {tile.ymin, tile.ymax})
    borders.insert(borders.end(), {{wide.xmin, y, tile.xmin, y}, {tile.xmax, y, wide.xmax, y}});
  std::erase_if(borders,
                [](const KN_Mbr& one) { return one.xmin == one.xmax && one.ymin == one.ymax; });
  return borders;
}

void add_area(KN_ClassImage& image, const KN_Mbr& area, int64_t id) {
  const KN_Mbr grid = KN_Grid_Ground(image.graph->params);
  if (!KN_Mbr_Meets(area, grid)) return;
  const KN_SearchArea rectangle = KN_Search_In(KN_Mbr_Intersection(area, grid));
  KN_Feature feature;
  feature.id = id;
  feature.shape = rectangle.get();
  KN_ClassImage_Add_Feature(image, kFrameClass, feature);
}

// The frame of a tile that looks across its borders. Where its neighbours' own borders lie within
// what is seen, they are in the image too, so that all tiles at a corner snap alike.
Image new_frame(KN_Context& context, KN_Graph& graph, const KN_Mbr& frame, const KN_Mbr& seen) {
  Image image = KN_New_Image(context);
  image->headers_extent = true;
  KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_AREA);
  int64_t id = 0;
  add_area(*image, frame, ++id);
  for (const KN_Mbr& border : borders_around(frame, seen)) add_area(*image, border, ++id);
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

// ---- The run

void overlay_images(const KN_TileRun& run, KN_ClassImage& input, KN_ClassImage& overlay,
                    KN_ClassImage& frame, int32_t track) {
  const auto request = KN_New_Request(*input.context);
  request->memory_cache = run.memory_cache;
  request->control.DistressHook = track ? KN_Service_Track_Status : KN_Service_Chunk_Status;
  KN_Request_Setup(*request, run.setup,
                   {.images = {&input, &overlay, &frame},
                    .option = run.options.type,
                    .gaps = run.options.gaps,
                    .tile = input.tile_status});
  if (run.adjust) run.adjust(request->control);
  if (input.tile_status->gives_spares) {  // reads what lies near the border, and is no step
    request->control.PreOverlay = 0;
    request->control.TileLayer = kTileLayer;
    request->control.ClipToTileLayer = OV_CLIP_TO_TILE;
    // Fails where segments crowd, also in a tile that was divided for them and has no limit.
    request->control.UFGridOverload = 0;
    request->control.CrackRetryMode = OV_RETRY_NEVER;
    request->control.StepsHook = nullptr;
    request->control.DistressHook = nullptr;
  }
  KN_Check(track ? KN_Request_Run_Track(*request, track) : KN_Request_Run(*request));
  if (run.refs) KN_Request_Load_Refs(*request, *run.refs, run.options.type);

  const auto writer = KN_New_Writer(*request, input, &overlay, run.seams);
  writer->output_image = run.gaps;
  if (!track || run.options.planar()) writer->memory_cache = run.memory_cache;
  run.write(*writer, track);
}

// Where both classes run along the border, a tile may rightly have left out a line beside the other
// class, and a spare would bring it back; but a type that keeps all lines leaves out none.
bool needs_spares(const KN_TileRun& run, const KN_TileStatus::Alongside& border) {
  const bool keeps_all =
      run.options.type == KN_OPTION_UNION || run.options.type == KN_OPTION_IDENTITY;
  const bool has_line =
      border.input || (border.overlay && KN_Class_Describe(run.overlay).kind == KN_FTYPE_LINE);
  return has_line && (keeps_all || border.input != border.overlay);
}

// Of a line that runs along a border, each of two tiles may find that it lies on the other's side.
// So one of them also looks at a strip across that border, and hands over as spare what it finds
// there. Seldom does anything depend on it: a spot too dense for this run is left to the tiles.
void overlay_border(const KN_TileRun& run, KN_ClassImage& input, KN_ClassImage& overlay,
                    const KN_Mbr& border, int32_t track) {
  KN_TileStatus& tile = *input.tile_status;
  const KN_Mbr strip = KN_Mbr_Widened(border, KN_Tile_Margin(tile, *input.graph, kSpareReach));
  const Image frame = KN_Tile_Frame_Image(*input.context, *input.graph, strip);
  tile.gives_spares = true;
  try {
    overlay_images(run, input, overlay, *frame, track);
  } catch (const KN_Status& status) {
    const bool is_dense = status.code == OV_STORE_CONTRADICTION || status.code == OV_CRACK_OVERFLOW;
    if (status.kind != KN_KIND_PROCESSOR || !is_dense) throw;
  }
  tile.gives_spares = false;
}

// In the context's current channel cache. Answers the rectangle to which the run was confined.
template <class Fetch>
KN_Mbr process(const KN_TileRun& run, KN_Context& context, KN_TileStatus& tile, int32_t track,
               Fetch&& fetch) {
  KN_Graph& graph = *run.input.graph;
  const Image input = open_image(run, run.input, context, tile);
  const Image overlay = open_image(run, run.overlay, context, tile);
  tile.west = tile.south = {};
  tile.gives_spares = false;
  KN_Progress_Set_Steps(context, &graph, kSteps);
  KN_Progress_Reset_Counters(context);
  const bool numbers_segments =
      !run.options.planar() && KN_Class_Describe(run.input).kind == KN_FTYPE_LINE;
  fetch(KN_TileInput{run.input, run.overlay, *input, *overlay, numbers_segments});

  const bool takes_all =
      run.small_runs_take_all && tile.whole_extent && tile.segments < kSmallRunSegments;
  const KN_Mbr rectangle = takes_all ? KN_Tiled_Ground(graph, graph.params.extent) : tile.extent;
  // Where the neighbours' borders end, lines are cut that pass there: those of a fan around the
  // tile's corner all would be, and then each other. So they end where lines have parted.
  const KN_Mbr framed = run.frames_neighbours ? KN_ClassImage_Expand_Tile_Mbr(
                                                    *input, rectangle, tile.level, tile.column,
                                                    tile.row, KN_Tile_Outer_Margin(tile))
                                              : rectangle;
  const Image frame = new_frame(context, graph, rectangle, framed);
  for (KN_ClassImage* image : {input.get(), overlay.get()}) {
    KN_ClassImage_Finish_Tables(*image);
    KN_Progress_Steps_Completed(context, 1);
  }
  if (gives_nothing(run, is_empty(*input), is_empty(*overlay))) return rectangle;
  overlay_images(run, *input, *overlay, *frame, track);
  const auto [xmin, ymin, xmax, ymax] = tile.extent;
  if (needs_spares(run, tile.west))
    overlay_border(run, *input, *overlay, {xmin, ymin, xmin, ymax}, track);
  if (needs_spares(run, tile.south))
    overlay_border(run, *input, *overlay, {xmin, ymin, xmax, ymin}, track);
  return rectangle;
}

const char* action_name(const KN_TileRun& run) {
  return run.loader == KN_TileLoader::Areas       ? "Area Input"
         : run.input.name.type >= KN_CLASS_POINTS ? "Point Input"
                                                  : "Input";
}

}  // namespace

KN_BlockPtr<KN_ClassImage> KN_Tile_Frame_Image(KN_Context& context, KN_Graph& graph,
                                               const KN_Mbr& frame) {
  return new_frame(context, graph, frame, frame);
}

KN_BlockPtr<KN_OverlayRequest> KN_Tile_Run_Setup(KN_Setup setup, KN_ClassImage& image,
                                                 KN_ClassImage* frame, KN_DistressHook classify,
                                                 KN_MemoryCache* memory_cache) {
  auto request = KN_New_Request(*image.context);
  request->memory_cache = memory_cache;
  request->control.DistressHook = classify;
  KN_Request_Setup(*request, setup, {.images = {&image, frame}, .tile = image.tile_status});
  KN_Run_Request(*request);
  return request;
}

KN_TileSteps KN_Tile_Run_Steps(const KN_TileRun& run, KN_Class* tile_class) {
  const auto run_tile = [&run](KN_Tile& tile) {
    KN_Context& context = *run.input.graph->context;
    const KN_OperationSlot slot(context, kRunSlot);
    return KN_TileOutlines{process(run, context, tile, 0, [&](const KN_TileInput& classes) {
      KN_Tile_Fetch_Input(classes, run.loader, run.options.type, tile);
    })};
  };
  return {.run = run_tile, .tile_class = tile_class};
}

KN_TrackSteps KN_Tile_Run_Steps_PRL(const KN_TileRun& run, KN_CachedInput& cached) {
  const auto run_tile = [&run, &cached](KN_Context& context, int32_t track, KN_TileStatus& tile) {
    process(run, context, tile, track, [&](const KN_TileInput& classes) {
      KN_Track_Log_Tile_Action(track, action_name(run), tile.id);
      KN_Tile_Fetch_Input_PRL(classes, run.loader, run.options.type, tile, cached, track);
    });
  };
  return {run_tile,
          [&cached](KN_Tile& tile) { KN_TileFeatureIndex_Split_Tile(cached.index, tile); }};
}
