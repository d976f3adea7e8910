// Areas from lines and label points, tile by tile. A tile's frame closes the faces that reach its
// border, those of the outside too: only the region merge can tell them apart.

#include <algorithm>
#include <deque>

#include "glenvor/host_data.h"
#include "glenvor/operations.h"
#include "host/callbacks.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "operations/options.h"
#include "runtime/log.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/dispatch.h"
#include "tiling/integrate.h"
#include "tiling/seams.h"
#include "tiling/tile_run.h"
#include "writers/tiled_labels.h"

namespace {

constexpr int32_t kRunSlot = 1, kSeamSlot = 2;
constexpr int32_t kSteps = 16;     // of which the processor reports all but two
constexpr int32_t kSeamSteps = 2;  // of each of the two seam runs
constexpr double kCrack = 6;       // tolerances

struct Creation {
  KN_Class &areas, &lines, &labels;
  bool replaces;
  KN_IntegrationTiling tiling;

  KN_Graph& graph() const { return *lines.graph; }
  KN_Context& context() const { return *graph().context; }
};

// ---- A tile

void run_tile(const Creation& creation, KN_TiledLabels& tiled, KN_Tile& tile) {
  KN_Context& context = creation.context();
  const KN_OperationSlot slot(context, kRunSlot);
  const auto image = KN_New_Image(context);
  image->keeps_boxes = image->headers_extent = true;
  image->tile_status = &tile;
  KN_ClassImage_Open_Attribute_Channel(*image, true);
  KN_Progress_Set_Steps(context, &creation.graph(), kSteps);
  KN_Progress_Reset_Counters(context);
  KN_Tile_Fetch_Labeled_Areas_Input(creation.lines, creation.labels, KN_Search_In(tile.extent),
                                    *image);
  KN_Progress_Steps_Completed(context, 1);
  const auto frame = KN_Tile_Frame_Image(context, creation.graph(), tile.extent);
  KN_Progress_Steps_Completed(context, 1);

  const auto request =
      KN_Tile_Run_Setup(KN_Setup::Labeled_Areas_From_Lines_Tiled, *image, frame.get(),
                        KN_Service_Chunk_Status, context.memory.cache);
  KN_Request_Load_Refs(*request, KN_Refs::Labeled_Tile);
  const auto writer = KN_New_Writer(*request, *image);
  writer->memory_cache = context.memory.cache;
  KN_Write_Labeled_Areas_Tiled(*writer, tiled);
  KN_Interrupt_Allow(context);
}

// ---- The seams

// The slip is as wide as the band along a border. If it were wider, every piece of a narrow tile
// would count as a speck.
void KN_Labeled_Areas_Dissolve_Seams(KN_TiledLabels& tiled, const KN_TileTree& tree) {
  KN_ClassImage& seam = tiled.area_seams;
  const double tolerance = seam.graph->params.xy_tolerance;
  double slip = kInnerMargin * tolerance;
  for (const KN_Tile& tile : tree.tiles)
    slip = std::min(slip, KN_Tile_Margin(tile, tree.graph, kInnerMargin));
  KN_RegionMerge_Export_Ids(tiled.merge,
                            {.has_outside = true, .slip = slip, .crack = kCrack * tolerance},
                            *seam.seam_stores[0]);
  if (!KN_Seams_Finish_Flattened(seam)) return;
  KN_MemoryCache* const memory = seam.context->memory.cache;
  KN_Seams_Dissolve({.seam = seam,
                     .kind = KN_FTYPE_AREA,
                     .setup = KN_Setup::Area_Tile_Dissolve,
                     .adjust = [&](OverlayControlData& c) { c.ListStorageCache = memory; },
                     .write =
                         [&](KN_ResultWriter& writer, int32_t) {
                           writer.memory_cache = memory;
                           KN_Write_Labeled_Areas_Seams(writer, tiled);
                         }});
}

void KN_Labeled_Areas_Dissolve_Label_Seams(KN_TiledLabels& tiled) {
  if (!KN_Seams_Finish(tiled.label_seams)) return;
  const auto write = [&](KN_ResultWriter& writer, int32_t) {
    KN_Write_Labeled_Areas_Labels_Seams(writer, tiled);
  };
  KN_Interrupt_Allow(*tiled.label_seams.context);  // the areas are there, with the labels on lines
  KN_Seams_Dissolve({.seam = tiled.label_seams,
                     .kind = KN_FTYPE_POINT,
                     .setup = KN_Setup::Point_Seam_Dissolve_Planar,
                     .write = write});
}

// ---- The call

// By their second identifiers, by which hosts delete. May be very many, so nothing else is kept.
std::deque<int64_t> find_old_areas(const Creation& creation) {
  const KN_Mbr& extent = *creation.tiling.extent;
  std::deque<int64_t> found;
  KN_Read_Class(creation.areas, KN_Search_In(extent), [&](const KN_Feature& area) {
    KN_Interrupt_Poll(creation.context(), &creation.graph());
    if (KN_Mbr_Meets(KN_Shape_Box(area.shape), extent)) found.push_back(area.second_id);
  });
  std::ranges::sort(found);
  found.erase(std::ranges::unique(found).begin(), found.end());
  if (KN_Log_Enabled())
    KN_Log_Print_Both(" --Area features fetched: %d\n", static_cast<int32_t>(found.size()));
  return found;
}

void create_areas(const Creation& creation) {
  const KN_IntegrationTiling& tiling = creation.tiling;
  const KN_OperationSlot slot(creation.context(), kSeamSlot);
  KN_SeamImage area_seams(creation.graph(), {KN_FTYPE_AREA});
  KN_SeamImage label_seams(creation.graph(), {KN_FTYPE_POINT});
  KN_TileTree tree(creation.graph(), tiling.start_level, tiling.bottom_level, tiling.log,
                   KN_TiledOperation::Labeled_Areas);
  KN_TileTree_Create_Top_Tiles(tree, *tiling.extent);

  // They stay until all new ones are there, so that a host which stops the call loses no ground.
  const std::deque<int64_t> replaced =
      creation.replaces ? find_old_areas(creation) : std::deque<int64_t>();
  const KN_OperationMemory memory(creation.context());

  KN_TiledLabels tiled{creation.areas, creation.labels, *area_seams.image, *label_seams.image};
  const auto run = [&](KN_Tile& tile) {
    run_tile(creation, tiled, tile);
    return KN_TileOutlines{tile.extent};
  };
  KN_Tiles_Run(tree, KN_TileRules::Labeled_Areas, {.run = run, .tile_class = tiling.tile_class});

  KN_Progress_Place_Steps(creation.context(), 0, kSeamSteps);
  KN_Labeled_Areas_Dissolve_Seams(tiled, tree);
  KN_Progress_Place_Steps(creation.context(), kSeamSteps, kSeamSteps);
  KN_Labeled_Areas_Dissolve_Label_Seams(tiled);
  KN_Write_Delete_Unplaced_Labels(tiled);
  for (const int64_t old : replaced) KN_Check(KN_Class_Delete_Feature(&creation.areas, old));
  KN_Interrupt_Allow(creation.context());
  KN_TileTree_Print_Summary(tree);
}

// Makes the new areas agree with the old ones and the labels, in a graph of these two classes.
void integrate(const Creation& creation) {
  KN_Graph* copy = nullptr;
  KN_Check(KN_Graph_Copy_With_Empty_Class_Array(creation.areas.graph, &copy));
  const std::unique_ptr<KN_Graph, decltype(&KN_Graph_Close)> graph(copy, KN_Graph_Close);
  for (KN_Class* cls : {&creation.areas, &creation.labels})
    KN_Check(KN_Graph_Add_ClassName(copy, &cls->name));
  if (KN_Host_Has(creation.context(), KN_Callback::Class_Flush))
    for (KN_Class* cls : {&creation.areas, &creation.labels}) KN_Check(KN_Class_Flush(cls));

  const KN_CountedOperation silencing;
  const KN_IntegrationTiling& given = creation.tiling;
  KN_Graph_Integrate_Tiled_Core(
      *graph, {given.extent, nullptr, given.start_level, given.bottom_level, nullptr});
}

}  // namespace

KN_Status KN_Labeled_Areas_Create_From_Lines_Tiled(const KN_Mbr* extent, KN_Class* areas,
                                                   KN_Class* lines, KN_Class* labels,
                                                   KN_Class* tile_class, KN_OPTION kind,
                                                   KN_OPTION mode, int32_t start_level,
                                                   int32_t bottom_level, FILE* log) {
  const auto body = [&] {
    KN_Require_Kind(KN_Required(areas), KN_FTYPE_AREA);
    KN_Require_Kind(KN_Required(lines), KN_FTYPE_LINE);
    KN_Require_Kind(KN_Required(labels), KN_FTYPE_POINT);
    const bool replaces = KN_Creation_Replaces(mode);
    if (kind != KN_OPTION_CREATE_AREAS) throw KN_STATUS_CREATION_KIND;
    const Creation creation{*areas,
                            *lines,
                            *labels,
                            replaces,
                            {&KN_Required_Extent(extent), tile_class, std::max(start_level, 1),
                             std::max(bottom_level, 1), log}};
    const KN_BusyContext busy(creation.context());
    create_areas(creation);
    if (!replaces) integrate(creation);
  };
  return KN_Run_Operation(body, {areas, lines, labels, tile_class});
}
