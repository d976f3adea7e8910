// The overlay of areas with areas, tile by tile: in sequence, on tracks, or in chunks.
//
// No tile can tell a gap from the outside, so to fill gaps each stages the ground that its result
// covers. The holes in the union of all that ground are the gaps.

#include <algorithm>
#include <deque>
#include <optional>
#include <set>
#include <span>

#include "glenvor/host_data.h"
#include "glenvor/operations.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "operations/subdivide.h"
#include "runtime/log.h"
#include "runtime/memory_status.h"
#include "tiling/base/parallel_features.h"
#include "tiling/batched_overlay.h"
#include "tiling/dispatch.h"
#include "tiling/heaps.h"
#include "tiling/input_statistics.h"
#include "tiling/plan.h"
#include "tiling/seams.h"
#include "tiling/tile_run.h"
#include "tiling/tracks.h"
#include "writers/chunked_areas.h"
#include "writers/seam_join.h"
#include "writers/shape_readback.h"
#include "writers/subdivide.h"
#include "writers/tiled_areas.h"

namespace {

constexpr int32_t kRunSlot = 1, kSeamSlot = 2, kQueueSlot = 3, kInputSlot = 4;
constexpr int32_t kLeastParallelLevel = 2;
constexpr int32_t kSeamTracks = 4;

using Image = KN_BlockPtr<KN_ClassImage>;

// ---- A call whose classes and options are checked

struct Overlay {
  KN_Class &input, &overlay, &output;
  KN_OverlayOptions options;
  int32_t start_level, bottom_level;

  KN_Graph& graph() const { return *input.graph; }
  KN_Context& context() const { return *graph().context; }
  bool fills_gaps() const { return options.gaps == KN_OPTION_GAPS_FILL; }
  KN_AreaWalk walk() const { return {options.planar(), options.multi_part(), fills_gaps()}; }

  int32_t output_number() const {
    int32_t number = 0;
    KN_Check(KN_Graph_Get_Class_Number(*output.graph, output, number));
    return number;
  }
};

// Areas that a merge joins can lie anywhere, so it takes as few tiles as there can be.
Overlay check(const KN_TiledCall& call, const KN_OverlayOptions& given, int32_t least_level) {
  for (KN_Class* cls : {call.input, call.overlay, call.output})
    KN_Require_Kind(KN_Required(cls), KN_FTYPE_AREA);
  const KN_OverlayOptions options = KN_Choose_Overlay_Options(given, true);
  const auto level = [&](int32_t wanted) {
    return options.type == KN_OPTION_MERGE ? least_level : std::max(wanted, least_level);
  };
  return {*call.input, *call.overlay,           *call.output,
          options,     level(call.start_level), level(call.bottom_level)};
}

Overlay check_tiled(const KN_TiledCall& call, int32_t least_level) {
  KN_OverlayOptions given = call.options;
  if (given.type == KN_OPTION_INTERSECTION_QUEUED) given.type = KN_OPTION_INTERSECTION;
  return check(call, given, least_level);
}

// A driver answers the status of the batched clip that has done its work, whose failure closes no
// class.
template <class Driver>
KN_Status run_tiled(const KN_TiledCall& call, Driver&& driver) {
  KN_Status of_batches = KN_OK;
  const auto body = [&] {
    const KN_CountedOperation counted;
    const KN_BusyContext busy(*KN_Required(call.input).graph->context);
    of_batches = driver();
  };
  const KN_Status status = KN_Run_Operation(body, call.closed_on_failure());
  return status.ok() ? of_batches : status;
}

void limit_feature_size(KN_Context& context) {
  constexpr int32_t kWithLittleMemory = 650'000, kWithMuchMemory = 1'000'000;  // segments
  KN_Tiling_Max_Segs_Per_Feature(context, kWithLittleMemory, kWithMuchMemory,
                                 KN_Memory_Query_Status().available);
}

// ---- Gaps

Image new_area_image(const Overlay& job) {
  Image image = KN_New_Image(job.context());
  KN_ClassImage_Open_Tables(*image, job.graph(), KN_FTYPE_AREA);
  return image;
}

// Null unless gaps are filled.
Image new_ground_image(const Overlay& job) {
  return job.fills_gaps() ? new_area_image(job) : nullptr;
}

bool holds_areas(const KN_ClassImage* image) {
  return image && image->kind(KN_FTYPE_AREA).ids.count() > 0;
}

void write_gaps(KN_ClassImage* ground, KN_Class& output) {
  if (!holds_areas(ground)) return;
  KN_ClassImage_Finish_Tables(*ground);
  const auto request = KN_Run_Setup(KN_Setup::Areas_NoGaps, {.images = {ground}});
  KN_Request_Load_Refs(*request, KN_Refs::All);
  KN_Write_Areas_Overlay_Final(*KN_New_Writer(*request, *ground), output);
}

// ---- Tiles and their seams. The queue is that of the tracks; null in sequence.

KN_FeatureSink sink_of(const Overlay& job, knfeaturecache* queue) {
  return queue && job.options.multi_part() ? KN_Sink_Add_PRL(job.output, queue)
                                           : KN_Sink_Add(job.output);
}

KN_FeatureSink tile_sink(const Overlay& job, const KN_FeatureSink& add, knfeaturecache* queue) {
  if (!job.options.planar() || !job.options.multi_part()) return add;
  KN_Subdivider subdivide = KN_Areas_Subdivide_For_Size_DoArea;
  if (queue) {
    subdivide = [queue](auto... arguments) {
      return KN_Areas_Subdivide_For_Size_DoArea_PRL(arguments..., queue);
    };
  }
  return [&job, add, subdivide](KN_ResultWriter& writer) {
    KN_Write_Add_Or_Subdivide(writer, job.output, add, subdivide);
  };
}

// The results of track n go to sink n - 1, those of a sequential run to the only one.
KN_TileRun describe_tiles(const Overlay& job, KN_ClassImage& seams, KN_ClassImage* ground,
                          std::span<const KN_FeatureSink> sinks, knfeaturecache* queue) {
  const bool planar = job.options.planar();
  std::vector<KN_TiledAreas> by_track;
  for (const KN_FeatureSink& add : sinks)
    by_track.push_back({job.output, job.output_number(), job.options.type, job.walk(),
                        queue != nullptr, tile_sink(job, add, queue)});
  const auto write = [by_track = std::move(by_track)](KN_ResultWriter& writer, int32_t track) {
    const KN_TiledAreas& areas = by_track[std::max(track - 1, 0)];
    if (areas.walk.planar && areas.walk.multi_part) KN_Request_Index_Polygon_Refs(*writer.request);
    KN_Write_Areas_Overlay_Tiled(writer, areas);
  };
  return {.input = job.input,
          .overlay = job.overlay,
          .options = job.options,
          .loader = KN_TileLoader::Areas,
          .setup = planar ? KN_Setup::Areas_Overlay_Planar_Tiled
                          : KN_Setup::Areas_Overlay_NonPlanar_Tiled,
          .refs = planar ? std::optional(KN_Refs::Overlay) : std::nullopt,
          .write = write,
          .seams = &seams,
          .gaps = ground,
          .memory_cache = job.context().memory.cache};
}

// Without a memory cache, so nothing that is joined is too large.
KN_SeamDissolve describe_seams(const Overlay& job, KN_ClassImage& seams, knfeaturecache* queue) {
  const auto write = [&job, queue](KN_ResultWriter& writer, int32_t track) {
    KN_Write_Areas_Seams(writer, job.output, job.options.multi_part(), track, sink_of(job, queue));
  };
  return {
      .seam = seams, .kind = KN_FTYPE_AREA, .setup = KN_Setup::Area_Seam_Dissolve, .write = write};
}

// ---- Clips of heaps, in batches

// The batches refuse a clip that finds nothing to do. Here it gives nothing, as it does with tiles.
template <class Batches>
KN_Status clip_in_batches(const Overlay& job, const KN_Mbr* extent, Batches&& run) {
  const KN_RefusalWatch watch;
  const KN_Status status =
      run(extent, job.input, job.overlay, job.output, job.options.parts).status;
  const bool finds_nothing = status == KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_CLIP_AREAS} ||
                             status == KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_AREAS_TO_CLIP};
  return finds_nothing && !watch.host_refused() ? KN_OK : status;
}

bool suits_batches(const Overlay& job, const KN_Mbr& extent) {
  bool suits = true;
  KN_Read_Class_While(
      job.overlay, KN_Search_In(extent).get(), KN_RETRIEVAL_ENVELOPE, [&](const KN_Feature& area) {
        const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape);
        const bool has_values = layout.has_z || layout.has_m || layout.has_ids;
        suits = !area.parentage &&
                (!has_values || KN_Mbr_Contains(extent, KN_Shape_Box(area.shape, layout)));
        return suits;
      });
  return suits;
}

enum class Heaps { none, alike, scattered };

// Whether a clip runs in batches: all tests, in their order. Areas that are alike in size, or that
// follow each other as copies of one, have to. Scattered heaps are only faster there, so a host
// must not see the difference: that takes areas that are wanted whole, which is not planar, and
// whose overlay has nothing that batches would drop.
template <class ReadBoxes>
Heaps find_heaps(const Overlay& job, const KN_Mbr& extent, bool shows_tiles,
                 KN_OverlapStatus of_input, std::vector<KN_Mbr> input, ReadBoxes&& read_overlay) {
  if (of_input == KN_OVERLAP_HEAVY || of_input == KN_OVERLAP_ALIKE) return Heaps::alike;
  if (job.options.planar() || shows_tiles) return Heaps::none;
  const bool found = KN_Areas_Lie_Mostly_In_Heaps(std::move(input)) ||
                     KN_Areas_Lie_Mostly_In_Heaps(read_overlay());
  return found && suits_batches(job, extent) ? Heaps::scattered : Heaps::none;
}

// ---- In sequence

void run_tiles(const Overlay& job, const KN_Mbr& extent, const KN_TiledCall& call) {
  limit_feature_size(job.context());
  const KN_OperationSlot slot(job.context(), kSeamSlot);
  KN_SeamImage seams(job.graph(), {KN_FTYPE_AREA});
  const Image ground = new_ground_image(job);
  KN_TileTree tree(job.graph(), job.start_level, job.bottom_level, call.log,
                   KN_TiledOperation::Areas_Overlay);
  KN_TileTree_Create_Top_Tiles(tree, extent);
  {
    const KN_OperationMemory memory(job.context());
    const KN_FeatureSink add = KN_Sink_Add(job.output);
    const KN_TileRun run = describe_tiles(job, *seams.image, ground.get(), {&add, 1}, nullptr);
    KN_Tiles_Run(tree, KN_TileRules::Areas_Overlay, KN_Tile_Run_Steps(run, call.tile_class));
  }
  if (KN_Seams_Finish(*seams.image)) KN_Seams_Dissolve(describe_seams(job, *seams.image, nullptr));
  write_gaps(ground.get(), job.output);
  KN_TileTree_Print_Summary(tree);
}

std::vector<KN_Mbr> read_boxes(KN_Class& cls, const KN_Mbr& extent) {
  std::vector<KN_Mbr> boxes;
  KN_Read_Class_While(cls, KN_Search_In(extent).get(), KN_RETRIEVAL_ENVELOPE,
                      [&](const KN_Feature& area) {
                        boxes.push_back(KN_Shape_Box(area.shape));
                        return boxes.size() < kMostSampledBoxes;
                      });
  return boxes;
}

KN_Status overlay_in_sequence(const KN_TiledCall& call) {
  return run_tiled(call, [&] {
    const Overlay job = check_tiled(call, 1);
    const KN_Mbr& extent = KN_Required_Extent(call.extent);
    if (job.options.type == KN_OPTION_CLIP) {
      std::vector<KN_Mbr> boxes;
      const KN_OverlapStatus overlap = KN_Input_Stats_Overlap_Test_SEQ(job.input, &extent, &boxes);
      if (overlap == KN_OVERLAP_NO_INPUT) return KN_OK;
      const Heaps heaps = find_heaps(job, extent, call.tile_class, overlap, std::move(boxes),
                                     [&] { return read_boxes(job.overlay, extent); });
      if (heaps == Heaps::alike)
        return clip_in_batches(job, &extent, KN_Areas_Clip_With_Areas_Batched_SEQ);
      if (heaps == Heaps::scattered) {
        KN_Check(clip_in_batches(job, &extent, KN_Areas_Clip_In_Extent_Batched_SEQ));
        return KN_OK;
      }
    }
    run_tiles(job, extent, call);
    return KN_OK;
  });
}

// ---- On tracks

void print_values(const char* role, KN_Class& cls) {
  if (!KN_Log_Enabled()) return;
  int32_t has_z = 0, has_m = 0;
  KN_Check(KN_Class_HasZM(&cls, &has_z, &has_m));
  KN_Log_Print(KN_Log_Stream(), "  -- %s ClassHasZ %d ClassHasM %d\n", role, has_z, has_m);
}

// How many times its segments a tile must have room for.
double tiling_factor(KN_OverlapStatus overlap) {
  constexpr double kWithoutOverlap = 2.5;
  if (overlap == KN_OVERLAP_NONE) return kWithoutOverlap;
  if (overlap != KN_OVERLAP_SMALL_SAMPLE) throw KN_STATUS_OVERLAP_VERDICT;
  return 1;
}

std::vector<KN_Mbr> boxes_of(const KN_TileFeatureIndex& index, int32_t class_number) {
  std::vector<KN_Mbr> boxes;
  for (const KN_IndexedFeature& feature : index.features)
    if (feature.class_number == class_number) boxes.push_back(feature.envelope);
  return boxes;
}

// Stops before any output when one of a clip's classes turns out to lie in heaps.
Heaps run_tracks(const Overlay& job, int32_t tracks, const KN_TiledCall& call,
                 KN_OverlapStatus overlap) {
  KN_Context& context = job.context();
  limit_feature_size(context);
  const KN_OperationSlot input_slot(context, kInputSlot), queue_slot(context, kQueueSlot),
      seam_slot(context, kSeamSlot);
  KN_CachedInput cached(job.graph(), kInputSlot);
  const KN_Mbr& extent = KN_Required_Extent(call.extent);
  KN_Tiling_Fetch_Upfront_Input(cached, job.input, job.overlay, extent);

  const int32_t alike = cached.cache.alike.longest;
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), " -- Max sequence duplicated features: %d\n", alike);
  const bool clips = job.options.type == KN_OPTION_CLIP;
  context.memory.parallel_tiling = clips || alike <= kMostAlikeFeatures;
  if (clips) {
    const Heaps heaps = find_heaps(
        job, extent, false, alike > kMostAlikeFeatures ? KN_OVERLAP_ALIKE : KN_OVERLAP_NONE,
        boxes_of(cached.index, cached.index.input_class),
        [&] { return boxes_of(cached.index, cached.index.overlay_class); });
    if (heaps != Heaps::none) return heaps;
  }

  knfeaturecache queue(job.output, context, kQueueSlot);
  KN_SeamImage seams(job.graph(), {KN_FTYPE_AREA});
  const Image ground = new_ground_image(job);
  KN_TileTree tree(job.graph(), job.start_level, job.bottom_level, call.log,
                   KN_TiledOperation::Areas_Overlay);
  KN_Tiling_Start_PRL(tree, cached.index, extent);
  KN_Tiling_Initial_Areas(tree, cached.index, job.options.type, tiling_factor(overlap));
  {
    const KN_OperationMemory memory(context);
    std::deque<KN_TrackOutput> outputs;
    std::vector<KN_FeatureSink> sinks(tracks, KN_Sink_Add(job.output));
    for (KN_FeatureSink& sink : sinks) {
      KN_TrackOutput& output = outputs.emplace_back(job.output, &queue);
      if (job.options.multi_part())
        sink = [&output](KN_ResultWriter& writer) { output.take(writer); };
    }
    const KN_TileRun run = describe_tiles(job, *seams.image, ground.get(), sinks, &queue);
    KN_TrackSteps steps = KN_Tile_Run_Steps_PRL(run, cached);
    steps.at_end = [&](int32_t track) { outputs[track - 1].hand_over(); };
    KN_Tiles_Run_PRL(tracks, tree, KN_TileRules::Area_And_Line_Tracks, steps);
  }
  if (KN_Seams_Finish(*seams.image, 1, &tree))
    KN_Seams_Dissolve_PRL(describe_seams(job, *seams.image, &queue), kSeamTracks);
  write_gaps(ground.get(), job.output);
  KN_Tracks_Drain(queue, true, KN_STATUS_AREA_DRAIN);
  KN_TileTree_Print_Summary(tree);
  return Heaps::none;
}

KN_Status overlay_on_tracks(int32_t tracks, const KN_TiledCall& call, KN_OverlapStatus overlap) {
  return run_tiled(call, [&] {
    call.input->graph->context->output.queue_parallel_adds =
        call.options.type == KN_OPTION_INTERSECTION_QUEUED;
    const Overlay job = check_tiled(call, kLeastParallelLevel);
    KN_Tracks_Require_Count(tracks);
    print_values("Input", job.input);
    print_values("Overlay", job.overlay);

    const bool clips = job.options.type == KN_OPTION_CLIP;
    if (clips) overlap = KN_Input_Stats_Overlap_Test_PRL(job.input, call.extent);
    if (clips && overlap == KN_OVERLAP_NO_INPUT) return KN_OK;
    const bool heavy = clips && overlap == KN_OVERLAP_HEAVY;
    const Heaps heaps = heavy ? Heaps::alike : run_tracks(job, tracks, call, overlap);
    if (heaps == Heaps::alike)
      return clip_in_batches(job, call.extent, KN_Areas_Clip_With_Areas_Batched_PRL);
    if (heaps == Heaps::scattered)
      KN_Check(clip_in_batches(job, call.extent, KN_Areas_Clip_In_Extent_Batched_PRL));
    return KN_OK;
  });
}

constexpr KN_Dispatch kDispatch = {.name = "KN_Areas_Overlay_With_Areas_Tiled",
                                   .checks_tolerance = true,
                                   .single_parts_in_sequence = true,
                                   .filled_gaps_in_sequence = true,
                                   .heaps_in_sequence = true,
                                   .sequential = overlay_in_sequence,
                                   .parallel = overlay_on_tracks};

// ---- In chunks

// What the chunks of one call share.
struct Chunks {
  const Overlay& job;
  const KN_Mbr& extent;
  const Image ground;  // that the chunks' own results cover; null unless gaps are filled
  KN_TileOutputStore store;
  std::set<KN_Source> finished;  // features all of whose results are written

  Chunks(const Overlay& job, const KN_Mbr& extent)
      : job(job), extent(extent), ground(new_ground_image(job)) {}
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
        if (holds_areas(image)) image->extent = KN_Mbr_Union(image->extent, chunk_.extent);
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
    Image image = new_area_image(job_);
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
    const Image frame = image_of({chunk_.extent}, 2);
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
    const Image covered = carries ? new_area_image(job_) : nullptr;
    const Image foreign = carries ? new_area_image(job_) : nullptr;
    const int32_t number = options.planar() ? job_.output_number() : 0;
    KN_Write_Areas_Overlay_Chunked(
        *KN_New_Writer(*request, *input_, overlay_.get()),
        {job_.output, number, options.type, job_.walk(), covered.get(), foreign.get()});
    if (holds_areas(covered.get())) carry(*covered, *foreign, number);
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
  const Overlay& job_;
  KN_Tile& chunk_;
  KN_Mbr met_[2] = {KN_EMPTY_MBR, KN_EMPTY_MBR};  // by layer, also of what is finished
  const KN_OperationSlot slot_;
  const Image input_, overlay_;
};

void overlay_in_chunks(const KN_TiledCall& call) {
  const Overlay job = check(call, call.options, 1);
  const KN_Mbr& extent = KN_Required_Extent(call.extent);
  const KN_BusyContext busy(job.context());
  const KN_OperationSlot slot(job.context(), kSeamSlot);
  Chunks chunks(job, extent);
  KN_TileTree tree(job.graph(), job.start_level, job.bottom_level, call.log,
                   KN_TiledOperation::Areas_Overlay_Chunked);
  KN_TileTree_Create_Top_Tiles(tree, extent);
  const auto run = [&](KN_Tile& chunk) { return ChunkRun(chunks, chunk).run(); };
  KN_Tiles_Run(tree, KN_TileRules::Chunks, {.run = run, .tile_class = call.tile_class});
  write_gaps(chunks.ground.get(), job.output);
  KN_TileTree_Print_Summary(tree);
}

}  // namespace

KN_Status KN_Areas_Overlay_With_Areas_Tiled_SEQ(const KN_Mbr* extent, KN_Class* input,
                                                KN_Class* overlay, KN_Class* output,
                                                KN_Class* tile_class, KN_OPTION type,
                                                KN_OPTION planarity, KN_OPTION gaps,
                                                KN_OPTION parts, int32_t start_level,
                                                int32_t bottom_level, FILE* log) {
  const KN_OverlayOptions options{type, planarity, gaps, parts};
  return overlay_in_sequence(
      {extent, input, overlay, output, tile_class, options, start_level, bottom_level, log});
}

KN_Status KN_Areas_Overlay_With_Areas_Tiled_PRL(
    int32_t tracks, const KN_Mbr* extent, KN_Class* input, KN_Class* overlay, KN_Class* output,
    KN_Class* tile_class, KN_OPTION type, KN_OPTION planarity, KN_OPTION gaps, KN_OPTION parts,
    int32_t start_level, int32_t bottom_level, KN_OverlapStatus overlap, FILE* log) {
  const KN_OverlayOptions options{type, planarity, gaps, parts};
  return overlay_on_tracks(
      tracks, {extent, input, overlay, output, tile_class, options, start_level, bottom_level, log},
      overlap);
}

KN_Status KN_Areas_Overlay_With_Areas_Tiled(const KN_Mbr* extent, KN_Class* input,
                                            KN_Class* overlay, KN_Class* output,
                                            KN_Class* tile_class, KN_OPTION type,
                                            KN_OPTION planarity, KN_OPTION gaps, KN_OPTION parts,
                                            int32_t start_level, int32_t bottom_level, FILE* log) {
  const KN_OverlayOptions options{type, planarity, gaps, parts};
  return KN_Tiled_Dispatch(kDispatch, {extent, input, overlay, output, tile_class, options,
                                       start_level, bottom_level, log});
}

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

KN_Status KN_Areas_Subdivide_For_Size_DoArea_PRL(KN_Feature* area, int32_t most_segments,
                                                 KN_Class* output, KN_OPTION option,
                                                 KN_MemoryCache* cache, int32_t columns,
                                                 int32_t rows, knfeaturecache* queue) {
  return KN_Run_Operation([&] {
    const KN_CountedOperation counted;
    const KN_RoleChange track(KN_ThisThread.on_track, true);  // the host may call from any thread
    KN_Class& cls = KN_Required(output);
    const KN_TrackContext context(*cls.graph->context);
    KN_Subdivide_Area({.context = *context,
                       .output = cls,
                       .add = KN_Sink_Add_PRL(cls, queue),
                       .most_segments = most_segments,
                       .memory_cache = cache,
                       .option = option,
                       .slot = kRunSlot + 1},
                      area, columns, rows);
  });
}
