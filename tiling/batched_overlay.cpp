// One driver for all batched overlays; a row says what makes a form.

#include "tiling/batched_overlay.h"

#include <cinttypes>

#include "host/graph.h"
#include "host/mbr.h"
#include "operations/dissolve.h"
#include "operations/options.h"
#include "runtime/lent_value.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/base/tile_tree.h"
#include "tiling/batch_run.h"
#include "tiling/heaps.h"
#include "tiling/merge.h"
#include "tiling/tile_run.h"
#include "writers/area_overlay.h"

namespace {

// ---- The forms

struct InputKind {
  // Asked of the input class and of the output class alike.
  KN_FTYPE kind;
  // Thrown when the search finds no areas, or no features to overlay with them.
  KN_STATUS no_areas, no_input;
};
constexpr InputKind kAreas{KN_FTYPE_AREA, KN_STATUS_NO_CLIP_AREAS, KN_STATUS_NO_AREAS_TO_CLIP};
constexpr InputKind kLines{KN_FTYPE_LINE, KN_STATUS_NO_BATCH_AREAS, KN_STATUS_NO_SPLITTING_LINES};
constexpr InputKind kPoints{KN_FTYPE_POINT, KN_STATUS_NO_BATCH_AREAS, KN_STATUS_NO_BATCH_POINTS};

// Divisors for the target, not fixed counts: heavy areas raise the target and so lead to fewer
// batches.
constexpr int32_t kLineBatches = 1000, kPointBatches = 100;

// What sets one overlay apart from the others; the driver asks the form instead of having a
// variant for each. A limit that is left out lets areas of any size pass, and a further overload
// of 0 adds no code to those that divide a batch.
struct Form {
  const char* name = nullptr;  // in the banner
  InputKind input;
  KN_BatchLoopKind loop;
  int32_t input_slot, output_slot;  // tracks read the one while they write the other
  int64_t most_area_segments = INT64_MAX;
  int32_t further_overload = 0;
  // Takes the place of the host's failure while staged results are drained, unless the call stands
  // for tiles.
  KN_STATUS refused_result;
};

using enum KN_BatchLoopKind;

// In a sequence nothing is read while results are written, so one slot holds both. Running out of
// memory also divides a batch here.
constexpr Form kAreaClip{.input = kAreas,
                         .loop = sequence,
                         .input_slot = 3,
                         .output_slot = 3,
                         .further_overload = OV_OUT_OF_MEMORY,
                         .refused_result = KN_STATUS_AREA_DRAIN};

// Differs from the sequence in its loop and in the slot of its output, since runs of one wave may
// load their batches while others stage results.
constexpr Form kAreaClipInWaves{.input = kAreas,
                                .loop = waves,
                                .input_slot = 3,
                                .output_slot = 4,
                                .further_overload = OV_OUT_OF_MEMORY,
                                .refused_result = KN_STATUS_AREA_DRAIN};

constexpr Form kLineClip{.name = "KN_Lines_Clip_With_Areas_Batched",
                         .input = kLines,
                         .loop = sequence,
                         .input_slot = 2,
                         .output_slot = 2,
                         .refused_result = KN_STATUS_LINE_CLIP_DRAIN};

// Unlike the clip of lines it has a limit, for its areas are not dissolved first and every run
// carries them as they were fetched.
constexpr Form kLineIntersection{.input = kLines,
                                 .loop = sequence,
                                 .input_slot = 2,
                                 .output_slot = 2,
                                 .most_area_segments = 1'000'000,
                                 .refused_result = KN_STATUS_LINE_BATCH_DRAIN};

// Serves clip and intersection alike, as the caller chooses the type. The limit applies to the
// areas as the runs get them, so for a clip it is checked after the dissolve.
constexpr Form kLinesOnTracks{.name = "KN_Lines_Overlay_With_Areas_Batched",
                              .input = kLines,
                              .loop = tracks,
                              .input_slot = 3,
                              .output_slot = 4,
                              .most_area_segments = 350'000,
                              .further_overload = OV_STORE_CONTRADICTION,
                              .refused_result = KN_STATUS_LINE_TRACK_DRAIN};

constexpr Form kPointsOnTracks{.input = kPoints,
                               .loop = tracks,
                               .input_slot = 3,
                               .output_slot = 4,
                               .most_area_segments = 500'000,
                               .refused_result = KN_STATUS_POINT_TRACK_DRAIN};

// Holds references only, so the classes must outlive the call; the forms are constants and always
// do.
struct Call {
  const Form& form;
  // Dereferenced only if the call stands for tiles, so those callers have to give one.
  const KN_Mbr* area;
  KN_Class &input, &areas, &output;
  KN_OPTION type, parts;
  // Counts only for a loop on tracks and for the division of points; the other forms leave it at
  // 1.
  int32_t track_count = 1;
  // The results then have to end at the extent, so areas that reach beyond it are cut there, and a
  // failure of the host is passed on as it is.
  bool stands_for_tiles = false;

  bool has_points() const { return form.input.kind == KN_FTYPE_POINT; }
  bool multi_part() const { return parts != KN_OPTION_PARTS_SINGLE; }
};

// ---- Input

void check_arguments(const Call& call) {
  // All arguments are checked before a slot is opened or a feature is read, so a bad call costs
  // nothing and leaves the output alone.
  KN_Require_Kind(call.input, call.form.input.kind);
  KN_Require_Kind(call.areas, KN_FTYPE_AREA);
  KN_Require_Kind(call.output, call.form.input.kind);
  if (call.type != KN_OPTION_CLIP && call.type != KN_OPTION_INTERSECTION)
    throw KN_STATUS_BATCH_OVERLAY_TYPE;
  KN_Choose_Option(call.parts, {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}, KN_STATUS_PARTS);
  KN_Tracks_Require_Count(call.track_count);
}

// One pass fills both the cache, which the dissolve or the runs read, and the index, whose boxes
// tell whether the areas lie in heaps.
KN_FeatureBoxIndex fetch_areas(const Call& call, knfeaturecache& cache) {
  KN_FeatureBoxIndex index;
  KN_Read_Class(call.areas, KN_Search_In(call.area, *call.input.graph),
                [&](const KN_Feature& area) {
                  knfeaturecache_Add_Feature(cache, area);
                  KN_FeatureBoxIndex_Add_Feature(index, area);
                });
  // The extent stays empty if no area was added, and without areas there is nothing to overlay.
  if (KN_Mbr_Is_Empty(cache.image->extent)) throw call.form.input.no_areas;
  return index;
}

// One run over areas that lie in heaps would meet every crossing inside them, so neighbours are
// merged before it.
void dissolve_areas(const Call& call, knfeaturecache& areas, const KN_FeatureBoxIndex& index,
                    knfeaturecache& dissolved) {
  // Areas that do not lie in heaps are dissolved in a single run, with no cache in between.
  if (!KN_Areas_Lie_In_Heaps(KN_Boxes_Of(index)))
    return KN_Check(KN_Areas_Dissolve_FeatureCache(call.areas, areas, dissolved));
  KN_Graph& graph = *call.areas.graph;
  const KN_BufferTarget target{call.areas, areas.has_z, areas.has_m};
  knfeaturecache merged(call.areas, call.form.input_slot);
  KN_Areas_Dissolve_Batches({*graph.context, graph, areas.description, target},
                            {.areas = areas, .index = index}, [&](KN_Feature& area) {
                              // Polygons come from several batches, so each gets the number after
                              // the largest one so far, which keeps them apart in the merged
                              // cache.
                              area.id = merged.largest_id + 1;
                              knfeaturecache_Add_Feature(merged, area);
                            });
  // The batches only thin out the heaps; this run joins what still touches across them.
  KN_Check(KN_Areas_Dissolve_FeatureCache(call.areas, merged, dissolved));
}

// What has been dissolved is one area.
void cut_at_extent(const Call& call, knfeaturecache& dissolved, knfeaturecache& cut) {
  KN_Graph& graph = *call.areas.graph;
  KN_Context& context = *graph.context;
  const KN_OperationSlot slot(context, kBatchSlot);
  KN_BatchList whole;
  // The largest identifier names the one area there is. The segment count of 1 is a filler, as
  // KN_Batch_Load reads identifiers only and no target is taken from this list.
  KN_BatchList_Add(whole, dissolved.largest_id, 1);
  knfeaturecache_Finish(dissolved);
  const auto image = KN_Batch_Load(context, dissolved, whole, {0, 0});
  // The extent becomes an area image of its own, so the cut is an ordinary clip with the frame in
  // the place of the clip areas.
  const auto frame = KN_Tile_Frame_Image(context, graph, KN_Tiled_Ground(graph, *call.area));
  const auto request = KN_Run_Setup(KN_Setup::Areas_Clip_Areas_Batched,
                                    {.images = {image.get(), frame.get()}, .option = call.type});
  const auto writer = KN_New_Writer(*request, *image, frame.get());
  KN_Write_Start(*writer, call.areas);
  KN_Write_Areas_Overlay_NonPlanar(*writer, true, [&](KN_ResultWriter&) {
    // The cut cache numbers its areas itself, one above the largest so far.
    writer->feature.id = cut.largest_id + 1;
    knfeaturecache_Add_Feature(cut, writer->feature);
    KN_ResultWriter_Release_Feature(*writer);
  });
}

void check_size(const Call& call, const knfeaturecache& areas) {
  // The limit itself still passes: with 350,000 allowed, 350,001 segments are the first to be
  // refused.
  if (areas.segments <= call.form.most_area_segments) return;
  if (call.has_points() && KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), "NumAreaSegs %" PRId64 " > %" PRId64 "\n", areas.segments,
                 call.form.most_area_segments);
  throw KN_STATUS_TOO_MANY_BATCH_AREAS;
}

// The features are numbered anew: a host may give several of them one identifier.
KN_BatchList fetch_input(const Call& call, const KN_Mbr& box, knfeaturecache& cache) {
  KN_BatchList list;
  // The feature is taken by value, so that the new number does not show in the reader's own
  // feature.
  KN_Read_Class(call.input, KN_Search_In(box), [&](KN_Feature feature) {
    // The first feature gets 1, the second 2. The same number goes into the cache and the list,
    // which keeps the two in step when the list is shuffled later.
    feature.id = std::ssize(list.entries) + 1;
    knfeaturecache_Add_Feature(cache, feature);
    KN_BatchList_Add(list, feature.id, KN_Shape_Segments(KN_Shape_Read_Layout(feature.shape)));
  });
  if (list.entries.empty()) throw call.form.input.no_input;
  // Finished here, before any worker exists, as the runs only read from it.
  knfeaturecache_Finish(cache);
  return list;
}

// ---- Batches

KN_BatchTable plan(const Call& call, KN_BatchList& list, int64_t area_segments) {
  // Lines and points count the area segments in, because each run carries all areas; a batch of
  // areas is measured by its own segments alone.
  const int32_t target =
      call.form.input.kind == KN_FTYPE_AREA
          ? KN_BatchList_Area_Target(list)
          : KN_BatchList_Print_Statistics(list, area_segments,
                                          call.has_points() ? kPointBatches : kLineBatches);
  if (call.has_points()) {
    // Has to be set before the cut, which is where the list is shuffled. Single-part points keep
    // the order in which they were read.
    list.shuffles = call.multi_part();
    if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), " -- Knuth shuffle %d", list.shuffles);
  }
  KN_BatchTable table = KN_BatchList_Cut_Batches(list, target);
  // Few points may fit into one batch, which would leave all tracks but one idle. With 4 tracks, a
  // single batch of 8 points becomes four: 0, 1, 2 to 3 and 4 to 7.
  if (call.has_points()) KN_BatchTable_Divide_Up_To(table, call.track_count);
  if (call.form.loop == tracks && KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(),
                 "  Number of Batches: %zu\n=====================================\n\n",
                 table.untaken.size());
  return table;
}

void run_batches(const Call& call, const KN_BatchedWork& work, KN_BatchTable& table) {
  // Index 0 is for the sequence and 1 to kMostTracks are for the tracks. No two runs have the same
  // track at a time, so each element is used by one thread at once and the array needs no lock.
  std::optional<KN_BatchWorker> workers[kMostTracks + 1];  // by track
  const auto run = [&](KN_BatchJob& job) {
    std::optional<KN_BatchWorker>& worker = workers[job.track];
    // Made by the first run on its track and kept for the later ones, so the areas are loaded once
    // per track and not once per batch. If the constructor throws, the element stays empty and the
    // next run on the track tries again.
    if (!worker) worker.emplace(work);
    worker->run(job);
  };
  const KN_BatchLoop loop{*call.input.graph, table, run, call.form.further_overload};
  switch (call.form.loop) {
    case sequence:
      return KN_Batches_Run_In_Sequence(loop);
    case waves:
      return KN_Batches_Run_In_Waves(loop);
    case tracks:
      return KN_Batches_Run_On_Tracks(loop, call.track_count);
  }
}

// ---- The driver

void overlay_in_batches(const Call& call, KN_Context& context, bool& reached_host) {
  const Form& form = call.form;
  const KN_LentValue no_reports_inside(context.counts.no_report, true);
  const KN_OperationSlot input_slot(context, form.input_slot);
  std::optional<KN_OperationSlot> output_slot;
  // A form with a single slot has opened it already and must not open it twice. The slots are
  // declared before the caches, so the caches are destroyed first.
  if (form.output_slot != form.input_slot) output_slot.emplace(context, form.output_slot);
  knfeaturecache input(call.input, form.input_slot), fetched(call.areas, form.input_slot);
  KN_BatchOutput output(call.output, form.output_slot, reached_host);

  const KN_FeatureBoxIndex index = fetch_areas(call, fetched);
  std::optional<knfeaturecache> dissolved;
  // A clip asks only whether a place is covered, so its areas may be merged. An intersection needs
  // them one by one, each with its own row.
  if (call.type == KN_OPTION_CLIP) {
    dissolved.emplace(call.areas, form.input_slot);
    dissolve_areas(call, fetched, index, *dissolved);
  }
  KN_Mbr box = fetched.image->extent;
  std::optional<knfeaturecache> cut;
  // Only clips stand for tiles, so the dissolved cache exists wherever it is asked for here. Areas
  // wholly within the extent are used as they are.
  if (call.stands_for_tiles && dissolved->features && !KN_Mbr_Contains(*call.area, box)) {
    cut.emplace(call.areas, form.input_slot);
    cut_at_extent(call, *dissolved, *cut);
    // The box shrinks with the areas, so that no input is fetched that lies beyond the extent.
    box = KN_Mbr_Intersection(*call.area, box);
  }
  // The last stage that took place counts: cut before dissolved, and dissolved before fetched.
  knfeaturecache& areas = cut ? *cut : dissolved ? *dissolved : fetched;

  // In sequence, missing input is reported first.
  if (form.loop == tracks) check_size(call, areas);

  // What lies within the tolerance of the outermost outline is on it too.
  const double reach = kTileReach * call.input.graph->params.xy_tolerance;
  // The box is that of the areas, so features out of their reach are never loaded or put into a
  // batch.
  KN_BatchList list = fetch_input(call, KN_Mbr_Widened(box, reach), input);
  if (form.loop != tracks) check_size(call, areas);

  KN_BatchTable table = plan(call, list, areas.segments);
  // The caches, the list and the output are locals of this function and outlive the workers, which
  // end with this call.
  run_batches(call, {form.loop, call.type, call.multi_part(), input, areas, list, output}, table);

  std::optional<KN_ProfileScope> clock;
  if (call.has_points()) clock.emplace("finaloutput");
  // Reached only if no batch has failed, so after a failure staged results never get to the host;
  // those that tracks added at once are there already.
  output.drain(call.stands_for_tiles ? KN_STATUS{} : form.refused_result);
}

// The flag lies in the result and is handed down by reference, so it also tells after a failure
// whether the host has been offered anything.
KN_BatchedResult run_form(const Call& call) {
  KN_BatchedResult result;
  KN_Context& context = *call.input.graph->context;
  result.status = KN_Run_Operation([&] {
    KN_Log_Operation_Banner(call.form.name);
    check_arguments(call);
    const KN_BusyContext busy(context);
    overlay_in_batches(call, context, result.reached_host);
    KN_Context_Report_Feature_Counts(context);
  });
  return result;
}

}  // namespace

KN_BatchedResult KN_Areas_Clip_With_Areas_Batched_SEQ(const KN_Mbr* area, KN_Class& input,
                                                      KN_Class& areas, KN_Class& output,
                                                      KN_OPTION parts) {
  return run_form({kAreaClip, area, input, areas, output, KN_OPTION_CLIP, parts});
}

KN_BatchedResult KN_Areas_Clip_With_Areas_Batched_PRL(const KN_Mbr* area, KN_Class& input,
                                                      KN_Class& areas, KN_Class& output,
                                                      KN_OPTION parts) {
  return run_form({kAreaClipInWaves, area, input, areas, output, KN_OPTION_CLIP, parts});
}

// The trailing 1 and true are the number of tracks, which a sequence does not use, and the mark
// that the call stands for tiles.
KN_BatchedResult KN_Areas_Clip_In_Extent_Batched_SEQ(const KN_Mbr* extent, KN_Class& input,
                                                     KN_Class& areas, KN_Class& output,
                                                     KN_OPTION parts) {
  return run_form({kAreaClip, extent, input, areas, output, KN_OPTION_CLIP, parts, 1, true});
}

KN_BatchedResult KN_Areas_Clip_In_Extent_Batched_PRL(const KN_Mbr* extent, KN_Class& input,
                                                     KN_Class& areas, KN_Class& output,
                                                     KN_OPTION parts) {
  return run_form({kAreaClipInWaves, extent, input, areas, output, KN_OPTION_CLIP, parts, 1, true});
}

KN_BatchedResult KN_Lines_Clip_With_Areas_Batched(const KN_Mbr* area, KN_Class& lines,
                                                  KN_Class& areas, KN_Class& output,
                                                  KN_OPTION parts) {
  return run_form({kLineClip, area, lines, areas, output, KN_OPTION_CLIP, parts});
}

// The type is fixed, as this form has no dissolve in view; a clip in sequence has its own entry
// above.
KN_BatchedResult KN_Lines_Overlay_With_Areas_Batched_SEQ(const KN_Mbr* area, KN_Class& lines,
                                                         KN_Class& areas, KN_Class& output,
                                                         KN_OPTION parts) {
  return run_form({kLineIntersection, area, lines, areas, output, KN_OPTION_INTERSECTION, parts});
}

// Type and number of tracks come from the caller and are checked before any area is read.
KN_BatchedResult KN_Lines_Overlay_With_Areas_Batched_PRL(int32_t tracks, const KN_Mbr* area,
                                                         KN_Class& lines, KN_Class& areas,
                                                         KN_Class& output, KN_OPTION type,
                                                         KN_OPTION parts) {
  return run_form({kLinesOnTracks, area, lines, areas, output, type, parts, tracks});
}

// Single-part points are offered to the host while the runs go on, so their order may differ from
// run to run; multi-part ones wait for the drain.
KN_BatchedResult KN_Points_Overlay_With_Areas_Batched_PRL(int32_t tracks, const KN_Mbr* area,
                                                          KN_Class& points, KN_Class& areas,
                                                          KN_Class& output, KN_OPTION type,
                                                          KN_OPTION parts) {
  return run_form({kPointsOnTracks, area, points, areas, output, type, parts, tracks});
}
