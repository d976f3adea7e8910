// The overlay of areas with areas in chunks. A chunk takes each area whole, with all that lies
// around it, and so its results need no joining.

#include <set>

#include "glenvor/operations.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "runtime/log.h"
#include "tiling/area_overlay.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/tile_input.h"
#include "tiling/tile_loop.h"
#include "writers/chunked_areas.h"
#include "writers/shape_readback.h"

namespace {

constexpr int32_t kRunSlot = 1, kGroundSlot = 2;

using Image = KN_BlockPtr<KN_ClassImage>;

// What the chunks of one call share.
struct Chunks {
  const KN_AreaOverlay& job;
  const KN_Mbr& extent;
  const Image ground;  // that the chunks' own results cover; null unless gaps are filled
  KN_TileOutputStore store;
  std::set<KN_Source> finished;  // features all of whose results are written

  Chunks(const KN_AreaOverlay& job, const KN_Mbr& extent)
      : job(job), extent(extent), ground(KN_New_Ground_Image(job)) {}
};

class ChunkRun {
 public:
  ChunkRun(Chunks& chunks, KN_Tile& chunk)
      : chunks_(chunks),
        job_(chunks.job),
        chunk_(chunk),
        slot_(job_.context(), kRunSlot),
        input_(new_input_image(job_.input)),
        overlay_(new_input_image(job_.overlay)) {}

  KN_TileOutlines run() {
    constexpr int32_t kSteps = 16;  // of which the processor reports all but two
    KN_TileOutputStore_Reset_Features(chunks_.store);
    KN_Progress_Set_Steps(job_.context(), &job_.graph(), kSteps);
    KN_Progress_Reset_Counters(job_.context());
    const bool is_needed = load();
    KN_ShapeWords mask;
    if (!KN_Mbr_Is_Empty(KN_Mbr_Union(met_[0], met_[1]))) {
      mask = make_mask();
      for (KN_ClassImage* image : {input_.get(), overlay_.get()}) {
        // A run refuses an extent of few tolerances, which a lone speck of an area would give it.
        if (KN_Holds_Areas(image)) image->extent = KN_Mbr_Union(image->extent, on_grid());
        KN_ClassImage_Finish_Tables(*image);
        KN_Progress_Steps_Completed(job_.context(), 1);
      }
    }
    if (!is_needed) {
      if (KN_Log_Enabled()) KN_Log_Print_Both("Status 2/%d\n", 0);
      return {chunk_.extent, std::move(mask)};
    }
    overlay_images();
    note_finished();
    return {chunk_.extent, std::move(mask)};
  }

 private:
  // What a run can take of the chunk.
  KN_Mbr on_grid() const {
    return KN_Mbr_Intersection(chunk_.extent, KN_Grid_Ground(job_.graph().params));
  }

  // Takes what meets the chunk and is not finished, then all that lies around that. False when
  // there is nothing to do.
  bool load() {
    const KN_TileInput classes{job_.input, job_.overlay, *input_, *overlay_};
    KN_Chunk_Fetch_Input(classes, chunk_, chunk_.extent, [&](KN_Source area, const KN_Mbr& box) {
      KN_Mbr& met = met_[area.layer - 1];
      met = KN_Mbr_Union(met, box);
      return !chunks_.finished.contains(area);
    });
    const KN_Mbr complete = KN_Mbr_Union(input_->extent, overlay_->extent);
    if (KN_Mbr_Is_Empty(complete)) return false;
    if (KN_Chunk_Split_In_Vain(chunk_, KN_Mbr_Area(complete))) throw KN_STATUS_SPLIT_IN_VAIN;

    // What lies in there has all its neighbours too, and no other chunk needs to run for it. But an
    // area that reaches beyond the extent may not even meet it.
    const KN_Mbr own = KN_Mbr_Intersection(complete, chunks_.extent);
    KN_Chunk_Fetch_Input(classes, chunk_, complete, [&](KN_Source area, const KN_Mbr& box) {
      if (!KN_Mbr_Contains(own, box))
        KN_TileOutputStore_Add_Feature(chunks_.store, area.layer, area.id);
      return true;
    });
    return true;
  }

  void note_finished() {
    for (int32_t layer = 1; const KN_ClassImage* image : {input_.get(), overlay_.get()}) {
      for (const KN_IdEntry& entry : image->kind(KN_FTYPE_AREA).ids.entries)
        if (const KN_Source area{layer, entry.id}; !chunks_.store.seen.contains(area))
          chunks_.finished.insert(area);
      ++layer;
    }
  }

  Image new_input_image(KN_Class& cls) {
    Image image = KN_New_Image(job_.context());
    image->keeps_boxes = image->headers_extent = true;
    image->tile_status = &chunk_;
    image->seam_stores[0] = &chunks_.store;
    KN_ClassImage_Open_Tables(*image, *cls.graph, KN_FTYPE_AREA);
    return image;
  }

  Image image_of(std::initializer_list<KN_Mbr> rectangles, int32_t class_number) const {
    Image image = KN_New_Area_Image(job_);
    image->headers_extent = true;
    for (KN_Feature feature; const KN_Mbr& rectangle : rectangles) {
      if (KN_Mbr_Is_Empty(rectangle)) continue;
      const KN_SearchArea shape = KN_Search_In(rectangle);
      ++feature.id;
      feature.shape = shape.get();
      KN_ClassImage_Add_Feature(*image, {class_number, KN_FTYPE_AREA, 1, 1}, feature,
                                {.attributes = KN_KeptAttributes::none});
    }
    KN_ClassImage_Finish_Tables(*image);
    return image;
  }

  // What lies outside the chunk, of the extents of what meets it.
  KN_ShapeWords make_mask() const {
    const Image extents = image_of({met_[0], met_[1]}, 1);
    const Image frame = image_of({on_grid()}, 2);
    const auto request =
        KN_Run_Setup(KN_Setup::Chunk_Mask, {.images = {extents.get(), frame.get()}});
    return KN_ResultWriter_Read_Polygon_Shape(*KN_New_Writer(*request, *extents, frame.get()),
                                              ".poly", KN_SHAPE_POLYGON);
  }

  void overlay_images() {
    const KN_OverlayOptions& options = job_.options;
    const auto request = KN_New_Request(job_.context());
    request->control.DistressHook = KN_Service_Chunk_Status;
    KN_Request_Setup(
        *request,
        options.planar() ? KN_Setup::Areas_Overlay_Planar_Chunked
                         : KN_Setup::Areas_Overlay_NonPlanar_Chunked,
        {.images = {input_.get(), overlay_.get()}, .option = options.type, .gaps = options.gaps});
    KN_Run_Request(*request);
    if (options.planar()) {
      KN_Request_Load_Refs(*request, KN_Refs::Overlay, options.type);
      KN_Request_Index_Polygon_Refs(*request);
    }

    const bool carries = chunks_.ground && !chunk_.whole_extent;
    const Image covered = carries ? KN_New_Area_Image(job_) : nullptr;
    const Image foreign = carries ? KN_New_Area_Image(job_) : nullptr;
    const int32_t number = options.planar() ? job_.output_number() : 0;
    KN_Write_Areas_Overlay_Chunked(
        *KN_New_Writer(*request, *input_, overlay_.get()),
        {job_.output, number, options.type, job_.walk(), covered.get(), foreign.get()});
    if (KN_Holds_Areas(covered.get())) carry(*covered, *foreign, number);
  }

  // At the rim of the mask the run has lacked features, so only its own results are to be trusted.
  void carry(KN_ClassImage& covered, KN_ClassImage& foreign, int32_t class_number) {
    KN_ClassImage_Finish_Tables(covered);
    KN_ClassImage_Finish_Tables(foreign);
    const auto request = KN_Run_Setup(KN_Setup::Chunk_Carry, {.images = {&covered, &foreign}});
    KN_Tile_Note_Output(*input_);
    KN_Write_Areas_Overlay_Chunked_Carry(
        *KN_New_Writer(*request, covered, &foreign, chunks_.ground.get()), job_.output,
        class_number);
  }

  Chunks& chunks_;
  const KN_AreaOverlay& job_;
  KN_Tile& chunk_;
  KN_Mbr met_[2] = {KN_EMPTY_MBR, KN_EMPTY_MBR};  // by layer, also of what is finished
  const KN_OperationSlot slot_;
  const Image input_, overlay_;
};

void overlay_in_chunks(const KN_TiledCall& call) {
  const KN_AreaOverlay job = KN_Check_Area_Overlay(call, call.options, 1);
  const KN_Mbr& extent = KN_Required_Extent(call.extent);
  const KN_BusyContext busy(job.context());
  const KN_OperationSlot slot(job.context(), kGroundSlot);
  Chunks chunks(job, extent);
  KN_TileTree tree(job.graph(), job.start_level, job.bottom_level, call.log,
                   KN_TiledOperation::Areas_Overlay_Chunked);
  KN_TileTree_Create_Top_Tiles(tree, extent);
  const auto run = [&](KN_Tile& chunk) { return ChunkRun(chunks, chunk).run(); };
  KN_Tiles_Run(tree, KN_TileRules::Chunks, {.run = run, .tile_class = call.tile_class});
  KN_Write_Gaps(job, chunks.ground.get());
  KN_TileTree_Print_Summary(tree);
}

}  // namespace

KN_Status KN_Areas_Overlay_With_Areas_Chunked(const KN_Mbr* extent, KN_Class* input,
                                              KN_Class* overlay, KN_Class* output,
                                              KN_Class* tile_class, KN_OPTION type,
                                              KN_OPTION planarity, KN_OPTION gaps,
                                              int32_t start_level, int32_t bottom_level,
                                              FILE* log) {
  const KN_OverlayOptions options{type, planarity, gaps, KN_OPTION_PARTS_MULTI};
  const KN_TiledCall call{extent,  input,       overlay,      output, tile_class,
                          options, start_level, bottom_level, log};
  return KN_Run_Operation([&] { overlay_in_chunks(call); }, call.closed_on_failure());
}
