// A row says what makes a driver; all of them run the same tile, on the caller's thread or on
// tracks, and join the seams afterwards.

#include "tiling/line_point_tiles.h"

#include <array>
#include <deque>
#include <optional>

#include "glenvor/host_data.h"
#include "host/progress.h"
#include "ovproc/base/class_list.h"
#include "ovproc/input/near_ways.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/base/parallel_features.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/element_seams.h"
#include "tiling/plan.h"
#include "tiling/tile_run.h"
#include "tiling/tracks.h"
#include "writers/line_overlay.h"
#include "writers/tiled_elements.h"

namespace {

// Overlays lines or points with another class one tile at a time, then dissolves the features that
// tile borders cut apart. A constant Driver row picks kinds, set-ups and tile rules; checked_call
// binds it to the caller's arguments in a Call, and describe_run turns that Call into the
// callbacks of a tile run. Finished features go to the host or to a track's sink, while a seam
// image shared by the whole run collects the rest. Seams may be dissolved only after the last
// tile, and on tracks the waiting output is drained after that.
constexpr int32_t kSeamSlot = 2, kOutputSlot = 3, kInputSlot = 4;
constexpr std::size_t kMostOutputs = 2;

// ---- The drivers

struct Planarity {
  KN_Setup setup;
  KN_Refs references;
  KN_VertexMethods point_methods = KN_METHODS_FROM_SOURCE;
  bool drops_missing_output = false;  // the run leaves out what has no output class
  // False makes write_output skip lines altogether. A planar run of points with paths borrows such
  // a row, so its tiles write points only.
  bool writes_lines = true;
};

// The initial tiling of a run on tracks.
struct Plan {
  int32_t level_limit;
  double factor;
};

// A Call and the callbacks made from it refer to their row, so a row has to outlive the run. Those
// below are constants at namespace scope.
struct Driver {
  KN_FTYPE input, overlay;
  KN_FTYPE outputs[kMostOutputs];  // in the order of the seam stores; of two, one is enough
  KN_TiledOperation tree;
  KN_TileRules rules;
  // Floors under the levels that the caller asks for, applied in new_tree.
  int32_t least_start = 1, least_bottom = 1;
  bool union_needs_input = true;
  bool small_runs_take_all = false;
  KN_ZRule z_rule = KN_ZRule::ignores;
  Planarity planar, non_planar;
  // Read only by run_on_tracks; the rows for sequential runs leave it at zero.
  Plan plan = {};

  bool with_areas() const { return overlay == KN_FTYPE_AREA; }
  bool of_points_with_areas() const { return input == KN_FTYPE_POINT && with_areas(); }
  // A row that names one output leaves the second at KN_FTYPE{}, so that value cannot serve as a
  // real second output.
  bool has_two_outputs() const { return outputs[1] != KN_FTYPE{}; }
  // Whatever is not the first output counts as the second. Ask only in rows with two outputs, and
  // only for a kind they have.
  std::size_t output_of(KN_FTYPE kind) const { return outputs[0] == kind ? 0 : 1; }
};

// Kinds, set-ups and z rule carry over from the sequential row. The floors are overwritten, not
// raised: points with areas drop from a least bottom of 15 to 2.
constexpr Driver on_tracks(Driver driver, KN_TileRules rules, Plan plan) {
  driver.rules = rules;
  driver.plan = plan;
  driver.least_start = driver.least_bottom = 2;
  driver.small_runs_take_all = false;
  return driver;
}

constexpr Driver kLinesWithAreas = {
    .input = KN_FTYPE_LINE,
    .overlay = KN_FTYPE_AREA,
    .outputs = {KN_FTYPE_LINE},
    .tree = KN_TiledOperation::Lines_Overlay_Areas,
    .rules = KN_TileRules::Lines_Overlay_Areas,
    .z_rule = KN_ZRule::resets_all,
    .planar = {KN_Setup::Lines_Overlay_Areas_Planar_Tiled, KN_Refs::Overlay},
    .non_planar = {KN_Setup::Lines_Overlay_Areas_NonPlanar_Tiled, KN_Refs::Overlay},
};

constexpr Driver kLinesWithAreasOnTracks =
    on_tracks(kLinesWithAreas, KN_TileRules::Area_And_Line_Tracks, {.level_limit = 5, .factor = 1});

constexpr Driver kLinesWithLines = {
    .input = KN_FTYPE_LINE,
    .overlay = KN_FTYPE_LINE,
    .outputs = {KN_FTYPE_LINE, KN_FTYPE_POINT},
    .tree = KN_TiledOperation::Unnamed,
    .rules = KN_TileRules::Lines_Overlay_Lines,
    .union_needs_input = false,
    .z_rule = KN_ZRule::resets_all,
    .planar = {.setup = KN_Setup::Lines_Overlay_Lines_Planar_Tiled,
               .references = KN_Refs::Line_Overlay,
               .drops_missing_output = true},
    .non_planar = {.setup = KN_Setup::Lines_Overlay_Lines_NonPlanar_Tiled,
                   .references = KN_Refs::Line_Overlay,
                   .drops_missing_output = true},
};

constexpr Driver kPointsWithAreas = {
    .input = KN_FTYPE_POINT,
    .overlay = KN_FTYPE_AREA,
    .outputs = {KN_FTYPE_POINT},
    .tree = KN_TiledOperation::Points_Overlay_Areas,
    .rules = KN_TileRules::Points_Overlay_Areas,
    .least_bottom = 15,
    .small_runs_take_all = true,
    .planar = {KN_Setup::Points_Overlay_Areas_Planar_Tiled_SEQ, KN_Refs::Node},
    .non_planar = {KN_Setup::Points_Overlay_Areas_NonPlanar_Tiled_SEQ, KN_Refs::Node},
};

// Points need more than on_tracks changes, because their set-ups have variants for tracks. Lines
// with areas use the same set-ups either way.
constexpr Driver kPointsWithAreasOnTracks = [] {
  Driver driver =
      on_tracks(kPointsWithAreas, KN_TileRules::Point_Tracks, {.level_limit = 6, .factor = 3});
  driver.planar.setup = KN_Setup::Points_Overlay_Areas_Planar_Tiled_PRL;
  driver.non_planar.setup = KN_Setup::Points_Overlay_Areas_NonPlanar_Tiled_PRL;
  return driver;
}();

// Only the planar half empties the point methods and turns lines off. This row has no line output,
// so the latter takes effect only in kPointsWithPaths, which copies that half.
constexpr Driver kPointsWithLines = {
    .input = KN_FTYPE_POINT,
    .overlay = KN_FTYPE_LINE,
    .outputs = {KN_FTYPE_POINT},
    .tree = KN_TiledOperation::Points_Overlay_Lines,
    .rules = KN_TileRules::Chunks,
    .planar = {.setup = KN_Setup::Points_Overlay_Lines_Planar_Tiled,
               .references = KN_Refs::Node,
               .point_methods = {},
               .writes_lines = false},
    .non_planar = {KN_Setup::Points_Overlay_Lines_NonPlanar_Tiled, KN_Refs::Node},
};

// Points stand first here and lines second, the reverse of lines with lines. Store numbers follow:
// points go to store 1, lines to store 2.
constexpr Driver kPointsWithPaths = {
    .input = KN_FTYPE_POINT,
    .overlay = KN_FTYPE_LINE,
    .outputs = {KN_FTYPE_POINT, KN_FTYPE_LINE},
    .tree = KN_TiledOperation::Unnamed,
    .rules = KN_TileRules::Chunks,
    .z_rule = KN_ZRule::resets_z,
    .planar = kPointsWithLines.planar,
    .non_planar = {.setup = KN_Setup::Points_Overlay_3DPathLines_NonPlanar_Tiled,
                   .references = KN_Refs::Arc_Node_Option,
                   .drops_missing_output = true},
};

// In the order of KN_ElementOverlay.
constexpr const Driver* kDrivers[] = {&kLinesWithAreas, &kLinesWithLines, &kPointsWithAreas,
                                      &kPointsWithLines, &kPointsWithPaths};

// ---- One call

// The arguments once they are checked. It holds the context for the tiles.
struct Call {
  const Driver& driver;
  // Refers to the caller's arguments, as extent does, so both must stay alive as long as the Call.
  const KN_TiledCall& given;
  KN_Class &input, &overlay;
  // Indexed like driver.outputs; an entry is null where the caller wants no such output.
  const std::array<KN_Class*, kMostOutputs> outputs;
  const KN_OverlayOptions options;
  const KN_Mbr& extent;
  // Members are initialised in the order they are declared, and from here on each builds on
  // earlier ones: context on graph, busy on context, keeps_uprights on context and options. Moving
  // one up would read a member that is not set yet.
  KN_Graph& graph = *input.graph;
  KN_Context& context = *graph.context;
  const KN_BusyContext busy{context};
  const bool keeps_uprights =
      KN_Settle_Z_Method(context.settings, driver.z_rule, options.planarity);

  const Planarity& planarity() const {
    return options.planar() ? driver.planar : driver.non_planar;
  }

  // For points with areas a requested bottom level of 10 becomes 15 in sequence but stays 10 on
  // tracks, where the floor is 2.
  KN_TileTree new_tree() const {
    return {graph, std::max(given.start_level, driver.least_start),
            std::max(given.bottom_level, driver.least_bottom), given.log, driver.tree};
  }
};

Call checked_call(const Driver& driver, const KN_TiledCall& given, KN_Class* second_output) {
  KN_Class &input = KN_Required(given.input), &overlay = KN_Required(given.overlay);
  KN_Require_Kind(input, driver.input);
  KN_Require_Kind(overlay, driver.overlay);
  const std::array outputs{given.output, second_output};
  if (!driver.has_two_outputs()) KN_Required(given.output);
  for (std::size_t i = 0; i < kMostOutputs; ++i)
    if (KN_Optional(outputs[i])) KN_Require_Kind(*outputs[i], driver.outputs[i]);
  // Matters to rows with two outputs, where either class may be missing but not both.
  if (!given.output && !second_output) throw KN_STATUS_NO_OUTPUT_CLASS;

  KN_OverlayOptions options = given.options;
  // Has to come before the options are chosen, so that the choice is made for the type that the
  // tiles will run.
  if (driver.with_areas() && options.type == KN_OPTION_INTERSECTION_QUEUED)
    options.type = KN_OPTION_INTERSECTION;
  options = KN_Choose_Overlay_Options(options, false);
  // Builds the Call in place at the caller, so its hold on the context is not copied or moved on
  // the way.
  return {driver, given, input, overlay, outputs, options, KN_Required_Extent(given.extent)};
}

// ---- One tile

// What a track's log says before and after its writer; either may be null.
struct AssemblyLog {
  const char *before, *after;
};

// Multipart is tested before planar alone, so the singlepart texts are left to planar points.
// Non-planar multipart lines get a heading without a closing line, and the remaining cases get two
// nulls, which print nothing.
AssemblyLog assembly_log(const Call& call) {
  const bool of_points = call.driver.input == KN_FTYPE_POINT;
  if (call.options.multi_part() && call.options.planar())
    return {"\n-- Planar multipart assembly ------------------\n",
            "\n-- End planar multipart assembly --------------\n"};
  if (call.options.multi_part())
    return {"\n-- Non-planar multipart assembly ------------------\n",
            of_points ? "\n-- End non-planar multipart assembly ------------------\n" : nullptr};
  if (of_points && call.options.planar())
    return {"\n-- Planar singlepart assembly ------------------\n",
            "\n-- End planar singlepart assembly ------------------\n"};
  return {};
}

// Track 0 stands for the sequential run, which stays silent here.
void log_on_track(int32_t track, const char* text) {
  if (track && text && KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(track), "%s", text);
}

void write_output(KN_ResultWriter& writer, const Call& call, std::size_t output,
                  const KN_FeatureSink& add) {
  const Driver& driver = call.driver;
  const KN_FTYPE kind = driver.outputs[output];
  const bool lines = kind == KN_FTYPE_LINE, multi_part = call.options.multi_part();
  if (lines && !call.planarity().writes_lines) return;
  // Optional, so that the clock can start on a condition and still run to the end of the function.
  std::optional<KN_ProfileScope> clock;
  if (driver.of_points_with_areas() && multi_part && call.options.planar())
    clock.emplace("pl-mp-assembly");
  if (multi_part) (lines ? KN_Request_Index_Arc_Refs : KN_Request_Index_Node_Refs)(*writer.request);

  // The store is the output's index plus one, the same number under which dissolve_seams finishes
  // it later. Tags are left unturned only in non-planar runs with areas.
  const KN_TileOutput tile{.cls = *call.outputs[output],
                           .kind = kind,
                           .multi_part = multi_part,
                           .layers = {driver.input, driver.overlay},
                           .store = static_cast<int32_t>(output) + 1,
                           .turns_tags = call.options.planar() || !driver.with_areas(),
                           .add = add};
  // The element writers get the sink that this call supplies, not add itself, so each element
  // passes through it on the way to the output or a seam.
  KN_Write_Tile_Elements(writer, tile, [&](const KN_ElementSink& sink) {
    if (lines && driver.with_areas()) return KN_Write_Lines_Overlay_Areas(writer, multi_part, sink);
    const KN_VertexMethods methods =
        lines ? KN_Write_Context_Methods(*writer.context) : call.planarity().point_methods;
    KN_Write_Elements(writer, {kind, multi_part, methods, tile.layers}, sink);
  });
}

// The final features of track n go to sink n - 1, those of a sequential run to the host.
KN_TileRun describe_run(const Call& call, KN_ClassImage& seam,
                        std::vector<KN_FeatureSink> sinks = {}) {
  const Driver& driver = call.driver;
  // Outlives this function although it captures by reference: call and driver are references to
  // objects that last as long as the run. A plain local used in here would dangle.
  const auto adjust = [&](OverlayControlData& control) {
    control.GraphKindFlag = call.keeps_uprights;
    // The set-ups confine the other overlays of lines with areas to their tile.
    const bool is_line_union = driver.input == KN_FTYPE_LINE && call.options.planar() &&
                               call.options.type == KN_OPTION_UNION;
    // True for every overlay without areas and for the planar union of lines with areas. Points
    // with areas never get here.
    if (!driver.with_areas() || is_line_union) {
      control.TileLayer = kTileLayer;
      control.ClipToTileLayer = OV_CLIP_WITH_CUTTING;
    }
    // Rows with this flag have both a line and a point output, which output_of relies on below.
    if (!call.planarity().drops_missing_output) return;
    // If lines with lines are given only a second output, entry 0 is null: NoLineResults becomes
    // true and NoPointResults false.
    control.NoLineResults = !call.outputs[driver.output_of(KN_FTYPE_LINE)];
    control.NoPointResults = !call.outputs[driver.output_of(KN_FTYPE_POINT)];
  };
  // Owns the sinks but only refers to the Call, which must stay in place until the last tile is
  // written.
  const auto write = [&call, sinks = std::move(sinks)](KN_ResultWriter& writer, int32_t track) {
    const AssemblyLog log = assembly_log(call);
    log_on_track(track, log.before);
    // Sinks are kept per track, not per output. That suffices because run_on_tracks passes no
    // second output, so on tracks only index 0 is written.
    for (std::size_t i = 0; i < kMostOutputs; ++i)
      if (KN_Class* output = call.outputs[i])
        write_output(writer, call, i, track ? sinks[track - 1] : KN_Sink_Add(*output));
    log_on_track(track, log.after);
  };
  return {.input = call.input,
          .overlay = call.overlay,
          .options = call.options,
          .loader = KN_TileLoader::Widened,
          .union_needs_input = driver.union_needs_input,
          .frames_neighbours = driver.input == KN_FTYPE_LINE && driver.with_areas(),
          .small_runs_take_all = driver.small_runs_take_all,
          .setup = call.planarity().setup,
          .adjust = adjust,
          .refs = call.planarity().references,
          .write = write,
          .seams = &seam};
}

// The tiles of points with areas have a profile clock.
template <class Steps>
Steps timed(const Driver& driver, Steps steps) {
  // Only run is wrapped, and the old one moves into the new. A template lets the same wrapper
  // serve sequential steps and those for tracks, whatever arguments their run takes.
  if (driver.of_points_with_areas())
    steps.run = [run = std::move(steps.run)](auto&&... arguments) {
      const KN_ProfileScope clock("tile");
      return run(arguments...);
    };
  return steps;
}

// ---- In sequence

void dissolve_seams(const Call& call, KN_ClassImage& seam, std::size_t output) {
  const auto store = static_cast<int32_t>(output) + 1;
  // Finishes the store before the dissolve reads it; on false there is no dissolve.
  if (!KN_Seams_Finish(seam, store)) return;
  const auto dissolve = call.driver.outputs[output] == KN_FTYPE_LINE ? KN_Dissolve_Line_Seams_SEQ
                                                                     : KN_Dissolve_Point_Seams_SEQ;
  dissolve(seam, *call.outputs[output], call.options, store);
}

// The host sees the steps of both dissolves as one series.
void dissolve_both_seams(const Call& call, KN_ClassImage& seam) {
  // The second placement starts at 2, behind the two steps of the first. Lines go first whichever
  // store holds them: 1 for lines with lines, 2 for points with paths.
  constexpr int32_t kDissolveSteps = 2;
  KN_Progress_Place_Steps(call.context, 0, kDissolveSteps);
  dissolve_seams(call, seam, call.driver.output_of(KN_FTYPE_LINE));
  KN_Progress_Place_Steps(call.context, kDissolveSteps, kDissolveSteps);
  dissolve_seams(call, seam, call.driver.output_of(KN_FTYPE_POINT));
}

// ---- On tracks

// Where lines wait for the caller's thread, if they do.
class QueuedLines {
 public:
  explicit QueuedLines(const Call& call) : call_(call), queue_(*call.outputs[0], kOutputSlot) {}

  KN_FeatureSink new_sink() {
    // The sink below keeps a reference to this entry. A deque leaves its elements in place as it
    // grows at the end; a vector would not.
    KN_TrackOutput& output = of_tracks_.emplace_back(queue_.cls, &queue_);
    // Only multipart lines wait in the queue. The others go straight to the class, but their track
    // still has its entry, which end_track looks up.
    if (!call_.options.multi_part()) return KN_Sink_Add(queue_.cls);
    return [&output](KN_ResultWriter& writer) {
      KN_ResultWriter_Poll(writer);
      output.take(writer);
    };
  }
  void end_track(int32_t track) { of_tracks_[track - 1].hand_over(); }
  void dissolve(KN_ClassImage& seam, int32_t tracks) {
    KN_DissolveLineTileBoundaries_PRL(seam, queue_.cls, call_.options, queue_, tracks);
  }
  // Comes after dissolve, which is given the same queue.
  void drain() { KN_Tracks_Drain(queue_, false, KN_STATUS_ELEMENT_DRAIN); }

 private:
  const Call& call_;
  knfeaturecache queue_;
  std::deque<KN_TrackOutput> of_tracks_;
};

// Where all points do. Keeping a point takes longer than tracks can afford to wait for each other,
// so each has a store of its own. The few points of the seams share one.
class DelayedPoints {
 public:
  explicit DelayedPoints(const Call& call)
      : call_(call), output_(*call.outputs[0]), of_seams_(*output_.graph, kOutputSlot) {}

  KN_FeatureSink new_sink() {
    KN_ChannelCache& channels = channels_.emplace_back();
    return KN_Sink_Keep_Points(output_, of_tracks_.emplace_back(*output_.graph, channels));
  }
  // Nothing to hand over: drain reads the stores of the tracks itself.
  void end_track(int32_t) {}
  void dissolve(KN_ClassImage& seam, int32_t tracks) {
    KN_DissolvePointTileBoundaries_PRL(seam, output_, call_.options, of_seams_, tracks);
  }
  void drain() {
    const KN_ProfileScope clock("delayedoutput");
    std::deque<KN_TileFeatureCache*> unread;
    // Counts the seams first, then each track: 5 points of seams and tracks with 100 and 50 make
    // 155.
    int32_t total = of_seams_.features;
    for (KN_TileFeatureCache& store : of_tracks_) {
      KN_Track_Next_Number(output_, store.features);
      total += store.features;
      unread.push_back(&store);
    }
    // Seams are read last, after the tracks in their order.
    unread.push_back(&of_seams_);
    for (KN_TileFeatureCache* store : unread) KN_TileFeatureCache_Start_Read(*store);
    // Hands out one point per call. A store stays at the front until it has no more, then the next
    // takes its place; null after the last one ends the series.
    KN_Tracks_Drain(output_, total, false, KN_STATUS_ELEMENT_DRAIN, [&]() -> KN_Feature* {
      for (; !unread.empty(); unread.pop_front())
        if (auto* point = KN_TileFeatureCache_Next_Point(*unread.front(), call_.options.parts))
          return point;
      return nullptr;
    });
  }

 private:
  const Call& call_;
  KN_Class& output_;
  // Declared before the stores that are built on these channels, and so destroyed after them.
  std::deque<KN_ChannelCache> channels_;
  std::deque<KN_TileFeatureCache> of_tracks_;
  KN_TileFeatureCache of_seams_;
};

// Output decides how features wait for the caller's thread. It needs new_sink, end_track, dissolve
// and drain, called in that order.
template <class Output>
void run_on_tracks(const Driver& driver, int32_t tracks, const KN_TiledCall& given) {
  const KN_CountedOperation counted;
  const Call call = checked_call(driver, given, nullptr);
  // The slots come before the cached input, the output and the seams that use them, so they are
  // given up only when those are gone.
  const KN_OperationSlot input_slot(call.context, kInputSlot);
  const KN_OperationSlot output_slot(call.context, kOutputSlot);
  const KN_OperationSlot seam_slot(call.context, kSeamSlot);

  KN_CachedInput cached(call.graph, kInputSlot);
  // Has to be set before the fetch, which works with this index.
  cached.index.margin = kTileReach * call.graph.params.xy_tolerance;
  KN_Tiling_Fetch_Upfront_Input(cached, call.input, call.overlay, call.extent);
  call.context.memory.parallel_tiling = true;

  Output output(call);
  const KN_SeamImage seams(call.graph, {driver.outputs[0]});
  KN_TileTree tree = call.new_tree();
  KN_Tiling_Start_PRL(tree, cached.index, call.extent);
  // Splits ahead of the tracks by the row's plan: level limit 5 and factor 1 for lines, 6 and 3
  // for points.
  KN_Tiling_Initial_Lines_Points(tree, cached.index, driver.plan.level_limit, call.options.type,
                                 driver.plan.factor);

  // Made in order and before a track starts: entry n - 1 belongs to track n here and inside
  // output, and no container grows while tracks use it.
  std::vector<KN_FeatureSink> sinks(tracks);
  for (KN_FeatureSink& sink : sinks) sink = output.new_sink();
  const KN_TileRun run = describe_run(call, *seams.image, std::move(sinks));
  KN_TrackSteps steps = timed(driver, KN_Tile_Run_Steps_PRL(run, cached));
  steps.at_end = [&](int32_t track) { output.end_track(track); };
  KN_Tiles_Run_PRL(tracks, tree, driver.rules, steps);
  // Store 1 is the only one, as rows for tracks have a single output.
  if (KN_Seams_Finish(*seams.image, 1, &tree)) output.dissolve(*seams.image, tracks);
  // Needed without seams too, since the tracks' own features may be waiting here.
  output.drain();
  KN_TileTree_Print_Summary(tree);
}

}  // namespace

void KN_Elements_Overlay_Tiles_SEQ(KN_ElementOverlay overlay, const KN_TiledCall& given,
                                   KN_Class* second_output) {
  // The enum's value is the index, so a new overlay needs its row at the same place in kDrivers.
  const Driver& driver = *kDrivers[static_cast<int32_t>(overlay)];
  const Call call = checked_call(driver, given, second_output);
  const KN_OperationSlot slot(call.context, kSeamSlot);
  const KN_SeamImage seams = driver.has_two_outputs()
                                 ? KN_SeamImage(call.graph, {KN_FTYPE_LINE, KN_FTYPE_POINT})
                                 : KN_SeamImage(call.graph, {driver.outputs[0]});
  KN_ClassImage& seam = *seams.image;
  KN_TileTree tree = call.new_tree();
  KN_TileTree_Create_Top_Tiles(tree, call.extent);

  // Without sinks, features go straight to the host's classes, so this run takes no output slot.
  const KN_TileRun run = describe_run(call, seam);
  KN_Tiles_Run(tree, driver.rules, timed(driver, KN_Tile_Run_Steps(run, given.tile_class)));
  // Waits for the last tile, since each one may still add to a seam.
  driver.has_two_outputs() ? dissolve_both_seams(call, seam) : dissolve_seams(call, seam, 0);
  KN_TileTree_Print_Summary(tree);
}

void KN_Lines_Overlay_Tiles_PRL(int32_t tracks, const KN_TiledCall& given) {
  run_on_tracks<QueuedLines>(kLinesWithAreasOnTracks, tracks, given);
}

void KN_Points_Overlay_Tiles_PRL(int32_t tracks, const KN_TiledCall& given) {
  run_on_tracks<DelayedPoints>(kPointsWithAreasOnTracks, tracks, given);
}
