// The overlay of areas with areas, tile by tile: in sequence or on tracks. Clips of heaps are
// worked off in batches instead.

#include "tiling/area_overlay.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <span>

#include "glenvor/host_data.h"
#include "glenvor/operations.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "runtime/log.h"
#include "runtime/memory_status.h"
#include "tiling/base/parallel_features.h"
#include "tiling/batched_overlay.h"
#include "tiling/heaps.h"
#include "tiling/input_statistics.h"
#include "tiling/plan.h"
#include "tiling/seams.h"
#include "tiling/tile_run.h"
#include "tiling/tracks.h"
#include "writers/seam_join.h"
#include "writers/subdivide.h"
#include "writers/tiled_areas.h"

namespace {

// The slots differ because run_tracks holds all three at once, each for its own store: the seams
// and ground, the queue of results, and the input fetched up front. A sequential run takes only
// the seam slot.
constexpr int32_t kSeamSlot = 2, kQueueSlot = 3, kInputSlot = 4;
constexpr int32_t kLeastParallelLevel = 2;
constexpr int32_t kSeamTracks = 4;

using Image = KN_BlockPtr<KN_ClassImage>;

// The queued intersection differs from the plain one only in how results are added, so it becomes
// the plain type here and later code tests for one type. The call itself keeps the queued type,
// which overlay_on_tracks reads for itself.
KN_AreaOverlay check_tiled(const KN_TiledCall& call, int32_t least_level) {
  KN_OverlayOptions given = call.options;
  if (given.type == KN_OPTION_INTERSECTION_QUEUED) given.type = KN_OPTION_INTERSECTION;
  return KN_Check_Area_Overlay(call, given, least_level);
}

// What a driver throws closes the classes, as every failure of an operation does. That of a clip in
// batches must not, so the driver answers it.
template <class Driver>
KN_Status run_tiled(const KN_TiledCall& call, Driver&& driver) {
  // A status that the driver returns travels through this variable, so KN_Run_Operation sees a
  // normal end and leaves the classes open. When the driver throws instead, this still holds KN_OK
  // and the status of the operation is returned.
  KN_Status of_batches = KN_OK;
  const auto body = [&] {
    const KN_CountedOperation counted;
    const KN_BusyContext busy(*KN_Required(call.input).graph->context);
    of_batches = driver();
  };
  const KN_Status status = KN_Run_Operation(body, call.closed_on_failure());
  return status.ok() ? of_batches : status;
}

// The limit depends on the memory available at this moment. Both ways of tiling call this first,
// before they create a cache, a seam image or a tile tree.
void limit_feature_size(KN_Context& context) {
  constexpr int32_t kWithLittleMemory = 650'000, kWithMuchMemory = 1'000'000;  // segments
  KN_Tiling_Max_Segs_Per_Feature(context, kWithLittleMemory, kWithMuchMemory,
                                 KN_Memory_Query_Status().available);
}

// ---- Tiles and their seams. The queue is that of the tracks; null in sequence.

KN_FeatureSink sink_of(const KN_AreaOverlay& job, knfeaturecache* queue) {
  // Only multi-part results go through the queue. Single parts are added directly even when there
  // is a queue, and so is everything in sequence, where the queue is null.
  return queue && job.options.multi_part() ? KN_Sink_Add_PRL(job.output, queue)
                                           : KN_Sink_Add(job.output);
}

KN_FeatureSink tile_sink(const KN_AreaOverlay& job, const KN_FeatureSink& add,
                         knfeaturecache* queue) {
  // Only planar multi-part results may be subdivided for size. All others keep the plain sink.
  if (!job.options.planar() || !job.options.multi_part()) return add;
  KN_Subdivider subdivide = KN_Areas_Subdivide_For_Size_DoArea;
  if (queue) {
    // The pointer is copied into the closure, so the queue must outlive each sink made here.
    // run_tracks declares it ahead of the sinks for that reason.
    subdivide = [queue](auto... arguments) {
      return KN_Areas_Subdivide_For_Size_DoArea_PRL(arguments..., queue);
    };
  }
  // The job is held by reference and must outlive the sink, while add and subdivide are copied. A
  // caller may therefore pass a sink that lives only for a short while.
  return [&job, add, subdivide](KN_ResultWriter& writer) {
    KN_Write_Add_Or_Subdivide(writer, job.output, add, subdivide);
  };
}

// The results of track n go to sink n - 1, those of a sequential run to the only one.
KN_TileRun describe_tiles(const KN_AreaOverlay& job, KN_ClassImage& seams, KN_ClassImage* ground,
                          std::span<const KN_FeatureSink> sinks, knfeaturecache* queue) {
  const bool planar = job.options.planar();
  std::vector<KN_TiledAreas> by_track;
  for (const KN_FeatureSink& add : sinks)
    by_track.push_back({job.output, job.output_number(), job.options.type, job.walk(),
                        queue != nullptr, tile_sink(job, add, queue)});
  const auto write = [by_track = std::move(by_track)](KN_ResultWriter& writer, int32_t track) {
    // Tracks count from 1 and entries from 0, so track 3 takes entry 2. The lower bound sends a
    // track number of 0 to entry 0 as well, which is the only entry of a sequential run.
    const KN_TiledAreas& areas = by_track[std::max(track - 1, 0)];
    // The index is built before the writer starts, and under the same condition under which
    // tile_sink lets results be subdivided.
    if (areas.walk.planar && areas.walk.multi_part) KN_Request_Index_Polygon_Refs(*writer.request);
    KN_Write_Areas_Overlay_Tiled(writer, areas);
  };
  // The run refers to the classes, the seams and the ground without owning them, but its write
  // step owns its copies of the sinks. The cache is read from the context now, so call this while
  // the KN_OperationMemory of the tiles is in place.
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
KN_SeamDissolve describe_seams(const KN_AreaOverlay& job, KN_ClassImage& seams,
                               knfeaturecache* queue) {
  // Seam results get a sink of their own, made at each write, and pass by the subdivision that
  // tile_sink adds. With a queue, multi-part results land in it, so it has to be drained after the
  // seams are dissolved.
  const auto write = [&job, queue](KN_ResultWriter& writer, int32_t track) {
    KN_Write_Areas_Seams(writer, job.output, job.options.multi_part(), track, sink_of(job, queue));
  };
  return {
      .seam = seams, .kind = KN_FTYPE_AREA, .setup = KN_Setup::Area_Seam_Dissolve, .write = write};
}

// ---- Clips of heaps, in batches

// The batches refuse a clip that finds nothing to do. Here it gives nothing, as it does with tiles.
template <class Batches>
KN_Status clip_in_batches(const KN_AreaOverlay& job, const KN_Mbr* extent, Batches&& run) {
  // The watch has to exist before the batches start, so that it covers the whole of their run.
  const KN_RefusalWatch watch;
  const KN_Status status =
      run(extent, job.input, job.overlay, job.output, job.options.parts).status;
  // Either side of the clip may be the empty one, and each has its own status. Both become KN_OK,
  // unless the host refused something during the run: then the status is passed on unchanged.
  const bool finds_nothing = status == KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_CLIP_AREAS} ||
                             status == KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_AREAS_TO_CLIP};
  return finds_nothing && !watch.host_refused() ? KN_OK : status;
}

// Reads the overlay areas whose envelopes meet the extent and stops at the first that does not
// suit, as the callback's result says whether to read on. An overlay with nothing there suits.
bool suits_batches(const KN_AreaOverlay& job, const KN_Mbr& extent) {
  bool suits = true;
  KN_Read_Class_While(
      job.overlay, KN_Search_In(extent).get(), KN_RETRIEVAL_ENVELOPE, [&](const KN_Feature& area) {
        const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape);
        const bool has_values = layout.has_z || layout.has_m || layout.has_ids;
        // An area with z, m or ids suits only if it lies wholly in the extent. With an extent from
        // 0 to 100, one from 90 to 110 fails if it has z, but passes if it has plain coordinates.
        // Parentage rules an area out wherever it lies.
        suits = !area.parentage &&
                (!has_values || KN_Mbr_Contains(extent, KN_Shape_Box(area.shape, layout)));
        return suits;
      });
  return suits;
}

// The value also decides how a failure ends. For alike, the drivers return the status of the
// batches, and the classes stay open. For scattered, they pass it to KN_Check, so a failure closes
// the classes as one with tiles would. With none, the tiles do the work.
enum class Heaps { none, alike, scattered };

// Whether a clip runs in batches: all tests, in their order. Areas that are alike in size, or that
// follow each other as copies of one, have to. Scattered heaps are only faster there, so a host
// must not see the difference: that takes areas that are wanted whole, which is not planar, and
// whose overlay has nothing that batches would drop.
template <class ReadBoxes>
Heaps find_heaps(const KN_AreaOverlay& job, const KN_Mbr& extent, bool shows_tiles,
                 KN_OverlapStatus of_input, std::vector<KN_Mbr> input, ReadBoxes&& read_overlay) {
  // This comes before the tests of planarity and tile class, so such areas go to batches even if
  // the clip is planar or a tile class is given.
  if (of_input == KN_OVERLAP_HEAVY || of_input == KN_OVERLAP_ALIKE) return Heaps::alike;
  if (job.options.planar() || shows_tiles) return Heaps::none;
  // The overlay's boxes are fetched only if the input does not lie in heaps, and suits_batches
  // reads the overlay only once heaps are found. In sequence this order saves whole reads of a
  // class.
  const bool found = KN_Areas_Lie_Mostly_In_Heaps(std::move(input)) ||
                     KN_Areas_Lie_Mostly_In_Heaps(read_overlay());
  return found && suits_batches(job, extent) ? Heaps::scattered : Heaps::none;
}

// ---- In sequence

void run_tiles(const KN_AreaOverlay& job, const KN_Mbr& extent, const KN_TiledCall& call) {
  limit_feature_size(job.context());
  // The slot is taken before the seam and ground images are made and is released after them, since
  // locals are destroyed in reverse order.
  const KN_OperationSlot slot(job.context(), kSeamSlot);
  KN_SeamImage seams(job.graph(), {KN_FTYPE_AREA});
  const Image ground = KN_New_Ground_Image(job);
  KN_TileTree tree(job.graph(), job.start_level, job.bottom_level, call.log,
                   KN_TiledOperation::Areas_Overlay);
  KN_TileTree_Create_Top_Tiles(tree, extent);
  {
    // This memory is for the tiles alone. The block ends it before the seams are dissolved, which
    // is done without a memory cache.
    const KN_OperationMemory memory(job.context());
    const KN_FeatureSink add = KN_Sink_Add(job.output);
    const KN_TileRun run = describe_tiles(job, *seams.image, ground.get(), {&add, 1}, nullptr);
    KN_Tiles_Run(tree, KN_TileRules::Areas_Overlay, KN_Tile_Run_Steps(run, call.tile_class));
  }
  if (KN_Seams_Finish(*seams.image)) KN_Seams_Dissolve(describe_seams(job, *seams.image, nullptr));
  // Gaps can be told only when each tile has staged its ground. Before that, a hole might just be
  // a tile that is still to come.
  KN_Write_Gaps(job, ground.get());
  KN_TileTree_Print_Summary(tree);
}

// A sample for the heaps test, not a full list: reading stops once kMostSampledBoxes are taken.
// The boxes are whole and may reach beyond the extent.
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
    const KN_AreaOverlay job = check_tiled(call, 1);
    const KN_Mbr& extent = KN_Required_Extent(call.extent);
    if (job.options.type == KN_OPTION_CLIP) {
      std::vector<KN_Mbr> boxes;
      // The test also hands over the boxes it read, which then serve find_heaps, so the input is
      // not read a second time for them.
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
  // A tile of 100,000 segments is thus given room for 250,000 when no overlap was found, and for
  // 100,000 after too small a sample. Any other verdict is an error here: a clip with heavy
  // overlap or no input has left before this point.
  constexpr double kWithoutOverlap = 2.5;
  if (overlap == KN_OVERLAP_NONE) return kWithoutOverlap;
  if (overlap != KN_OVERLAP_SMALL_SAMPLE) throw KN_STATUS_OVERLAP_VERDICT;
  return 1;
}

// The index holds the features of both classes, told apart by class number. Unlike read_boxes,
// this takes all of them, as they are in memory already.
std::vector<KN_Mbr> boxes_of(const KN_TileFeatureIndex& index, int32_t class_number) {
  std::vector<KN_Mbr> boxes;
  for (const KN_IndexedFeature& feature : index.features)
    if (feature.class_number == class_number) boxes.push_back(feature.envelope);
  return boxes;
}

// Stops before any output when one of a clip's classes turns out to lie in heaps.
Heaps run_tracks(const KN_AreaOverlay& job, int32_t tracks, const KN_TiledCall& call,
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
  // A clip may leave this on whatever the count. If its longest sequence exceeds
  // kMostAlikeFeatures, find_heaps gets KN_OVERLAP_ALIKE just below, and the function returns
  // before any tiling starts.
  context.memory.parallel_tiling = clips || alike <= kMostAlikeFeatures;
  if (clips) {
    const Heaps heaps = find_heaps(
        job, extent, false, alike > kMostAlikeFeatures ? KN_OVERLAP_ALIKE : KN_OVERLAP_NONE,
        boxes_of(cached.index, cached.index.input_class),
        [&] { return boxes_of(cached.index, cached.index.overlay_class); });
    // Returning releases the cached input and the slots, so the batches that the caller then
    // starts do not run beside them.
    if (heaps != Heaps::none) return heaps;
  }

  knfeaturecache queue(job.output, context, kQueueSlot);
  KN_SeamImage seams(job.graph(), {KN_FTYPE_AREA});
  const Image ground = KN_New_Ground_Image(job);
  KN_TileTree tree(job.graph(), job.start_level, job.bottom_level, call.log,
                   KN_TiledOperation::Areas_Overlay);
  KN_Tiling_Start_PRL(tree, cached.index, extent);
  KN_Tiling_Initial_Areas(tree, cached.index, job.options.type, tiling_factor(overlap));
  {
    const KN_OperationMemory memory(context);
    // The sinks below keep references to these outputs. A deque leaves its elements in place as it
    // grows at the end, whereas a vector could move them and leave the earlier sinks dangling.
    std::deque<KN_TrackOutput> outputs;
    std::vector<KN_FeatureSink> sinks(tracks, KN_Sink_Add(job.output));
    for (KN_FeatureSink& sink : sinks) {
      KN_TrackOutput& output = outputs.emplace_back(job.output, &queue);
      if (job.options.multi_part())
        sink = [&output](KN_ResultWriter& writer) { output.take(writer); };
    }
    const KN_TileRun run = describe_tiles(job, *seams.image, ground.get(), sinks, &queue);
    KN_TrackSteps steps = KN_Tile_Run_Steps_PRL(run, cached);
    // What a track has taken but not yet passed on goes to the queue when it ends. Track 1 owns
    // outputs[0], matching the sinks. With single parts nothing was taken, as those sinks add
    // directly.
    steps.at_end = [&](int32_t track) { outputs[track - 1].hand_over(); };
    KN_Tiles_Run_PRL(tracks, tree, KN_TileRules::Area_And_Line_Tracks, steps);
  }
  if (KN_Seams_Finish(*seams.image, 1, &tree))
    KN_Seams_Dissolve_PRL(describe_seams(job, *seams.image, &queue), kSeamTracks);
  KN_Write_Gaps(job, ground.get());
  // The drain follows the seams because their multi-part results go through the same queue as
  // those of the tracks. Drained any sooner, it would leave them behind.
  KN_Tracks_Drain(queue, true, KN_STATUS_AREA_DRAIN);
  KN_TileTree_Print_Summary(tree);
  return Heaps::none;
}

KN_Status overlay_on_tracks(int32_t tracks, const KN_TiledCall& call, KN_OverlapStatus overlap) {
  return run_tiled(call, [&] {
    // This must read the type from the call, as check_tiled turns the queued type into the plain
    // one. It is assigned for every type, so a setting from an earlier call does not linger in the
    // context. run_tiled has already checked that the input is not null.
    call.input->graph->context->output.queue_parallel_adds =
        call.options.type == KN_OPTION_INTERSECTION_QUEUED;
    const KN_AreaOverlay job = check_tiled(call, kLeastParallelLevel);
    KN_Tracks_Require_Count(tracks);
    print_values("Input", job.input);
    print_values("Overlay", job.overlay);

    const bool clips = job.options.type == KN_OPTION_CLIP;
    // For a clip, the verdict that the caller passed is replaced by a fresh test. Other types keep
    // the caller's, which tiling_factor then has to accept.
    if (clips) overlap = KN_Input_Stats_Overlap_Test_PRL(job.input, call.extent);
    if (clips && overlap == KN_OVERLAP_NO_INPUT) return KN_OK;
    const bool heavy = clips && overlap == KN_OVERLAP_HEAVY;
    // Heavy overlap skips run_tracks altogether, so no input is cached in vain. Otherwise
    // run_tracks either writes everything and gives none, or writes nothing and names the batches
    // to use.
    const Heaps heaps = heavy ? Heaps::alike : run_tracks(job, tracks, call, overlap);
    if (heaps == Heaps::alike)
      return clip_in_batches(job, call.extent, KN_Areas_Clip_With_Areas_Batched_PRL);
    if (heaps == Heaps::scattered)
      KN_Check(clip_in_batches(job, call.extent, KN_Areas_Clip_In_Extent_Batched_PRL));
    return KN_OK;
  });
}

// Only the general entry point goes through this table. Those for SEQ and PRL call the same two
// drivers directly, so its conditions do not apply to them.
constexpr KN_Dispatch kDispatch = {.name = "KN_Areas_Overlay_With_Areas_Tiled",
                                   .checks_tolerance = true,
                                   .single_parts_in_sequence = true,
                                   .filled_gaps_in_sequence = true,
                                   .heaps_in_sequence = true,
                                   .sequential = overlay_in_sequence,
                                   .parallel = overlay_on_tracks};

}  // namespace

int32_t KN_AreaOverlay::output_number() const {
  int32_t number = 0;
  KN_Check(KN_Graph_Get_Class_Number(*output.graph, output, number));
  return number;
}

// Areas that a merge joins can lie anywhere, so it takes as few tiles as there can be.
KN_AreaOverlay KN_Check_Area_Overlay(const KN_TiledCall& call, const KN_OverlayOptions& given,
                                     int32_t least_level) {
  // All three classes are checked before the job binds references to them, so code that has a job
  // need not test them for null.
  for (KN_Class* cls : {call.input, call.overlay, call.output})
    KN_Require_Kind(KN_Required(cls), KN_FTYPE_AREA);
  const KN_OverlayOptions options = KN_Choose_Overlay_Options(given, true);
  const auto level = [&](int32_t wanted) {
    // With a least level of 2, a merge wanted at levels 5 to 8 gets 2 for both, while a clip
    // wanted at 1 to 6 gets 2 to 6. The type tested is the one chosen above, not the one given.
    return options.type == KN_OPTION_MERGE ? least_level : std::max(wanted, least_level);
  };
  return {*call.input, *call.overlay,           *call.output,
          options,     level(call.start_level), level(call.bottom_level)};
}

// The tables stay open so that results can be staged in the image. Whoever reads it in a run must
// call KN_ClassImage_Finish_Tables first. As it opens in the current cache, take the operation
// slot before calling this.
KN_BlockPtr<KN_ClassImage> KN_New_Area_Image(const KN_AreaOverlay& job) {
  Image image = KN_New_Image(job.context());
  KN_ClassImage_Open_Tables(*image, job.graph(), KN_FTYPE_AREA);
  return image;
}

// The count can be asked while the tables are still open, which KN_Write_Gaps relies on: it tests
// the ground before finishing it.
bool KN_Holds_Areas(const KN_ClassImage* image) {
  return image && image->kind(KN_FTYPE_AREA).ids.count() > 0;
}

KN_BlockPtr<KN_ClassImage> KN_New_Ground_Image(const KN_AreaOverlay& job) {
  return job.fills_gaps() ? KN_New_Area_Image(job) : nullptr;
}

// A null ground means that gaps are not filled, and an empty one that no result covered anything.
// Both return at once, so callers need no test. The gaps are added straight to the output class,
// also after a run on tracks.
void KN_Write_Gaps(const KN_AreaOverlay& job, KN_ClassImage* ground) {
  if (!KN_Holds_Areas(ground)) return;
  KN_ClassImage_Finish_Tables(*ground);
  const auto request = KN_Run_Setup(KN_Setup::Areas_NoGaps, {.images = {ground}});
  KN_Request_Load_Refs(*request, KN_Refs::All);
  KN_Write_Areas_Overlay_Final(*KN_New_Writer(*request, *ground), job.output);
}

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

// The overlap verdict matters only for types other than clip, as a clip makes its own test.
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
