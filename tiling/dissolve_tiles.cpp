// The tile stage of a dissolve. A tile first dissolves all areas that come near it. What then lies
// in its inner box is finished. The rest is clipped to the tile in a second run, and the pieces
// wait until the region merge has found which of them to join.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <vector>

#include "glenvor/host_data.h"
#include "host/progress.h"
#include "operations/feature_tally.h"
#include "operations/subdivide.h"
#include "platform/base_library.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "runtime/memory_status.h"
#include "tiling/base/region_merge.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/dissolve.h"
#include "tiling/plan.h"
#include "tiling/seams.h"
#include "tiling/tile_run.h"
#include "writers/dissolve.h"
#include "writers/seam_join.h"
#include "writers/subdivide.h"

namespace {

// A caller that asks for a bottom level of 3 gets 15.
constexpr int32_t kLeastBottomLevel = 15;
constexpr int32_t kRoomFactor = 2;  // a top tile is to have room for so many times its segments
constexpr int32_t kSeamSteps = 2;

// ---- How large a result may be

constexpr int32_t kLargeFeatures = 1, kSmallFeatures = 2;  // the models

// The large model is the answer for a variable that is unset, longer than 259 characters or not a
// number. Only the leading digits count, so "2x" still selects the small one.
int32_t read_feature_size_model() {
  constexpr std::size_t kLongestValue = 259;
  const char* value = DOVREL_getenv("FEATURESIZEMODEL");
  const bool is_set = value && std::strlen(value) <= kLongestValue;
  return is_set && std::strtol(value, nullptr, 10) == kSmallFeatures ? kSmallFeatures
                                                                     : kLargeFeatures;
}

void limit_feature_size(KN_Context& context) {
  // An upper limit that the context has already is kept, and neither environment nor memory is
  // looked at.
  if (context.output.upper_segments) return;
  // A reference into the context: the environment is read only while the model there is 0, and
  // later calls find the answer.
  int32_t& model = context.feature_size_model;
  if (!model) model = read_feature_size_model();
  if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "\nFeatureSizeModel: %d\n", model);

  struct Segments {
    int32_t low, high;
  };
  constexpr Segments kLarge{500'000, 16'000'000};
  constexpr Segments kSmall{-500'000, 3'500'000}, kSmallInLittleMemory{200'000, 1'000'000};
  constexpr double kLittleMemory = 1.712e9;  // bytes
  const double available = KN_Memory_Query_Status().available;
  // The memory at hand matters to this choice only in the small model: 1.5e9 available bytes
  // select the pair 200,000 and 1,000,000, while 2e9 bytes select -500,000 and 3,500,000.
  const Segments limits = model == kLargeFeatures     ? kLarge
                          : available < kLittleMemory ? kSmallInLittleMemory
                                                      : kSmall;
  KN_Tiling_Max_Segs_Per_Feature(context, limits.low, limits.high, available);
}

// ---- Where finished polygons go

void add_to_cache(knfeaturecache& cache, KN_Feature feature) {
  // The feature is a copy, so the new number does not reach the one that the caller holds. If the
  // highest identifier is 41, it is stored as 42.
  feature.id = cache.largest_id + 1;
  feature.second_id = 0;
  knfeaturecache_Add_Feature(cache, feature);
}

// Its reader may hold geometry in the memory cache, which is the first to go.
using ReaderGuard = std::unique_ptr<knfeaturecache, void (*)(knfeaturecache*)>;
// The pointer does not own the cache: its deleter drops just the reader, on a throw as well. The
// cache must be finished again before the next reading.
ReaderGuard guard_reader(knfeaturecache& cache) {
  return {&cache, [](knfeaturecache* read) { read->reader.reset(); }};
}

// Finished polygons take one of three ways. In a multi-part dissolve they gather in parts_ until
// finish() joins them; otherwise they go straight to the queue if there is one, and to the output
// class if not. The sources are named before a polygon is handed on, since what receives it keeps
// or cuts the feature as it is then.
class Output {
 public:
  Output(const KN_TiledDissolve& dissolve, int32_t slot) : dissolve_(dissolve) {
    // Any option but single counts as multi-part. Only then is the slot used.
    if (dissolve.parts != KN_OPTION_PARTS_SINGLE) parts_.emplace(dissolve.output, slot);
  }

  void add(KN_ResultWriter& writer) {
    name_sources(writer.feature);
    hand_over(writer);
  }

  // The pieces of an oversized polygon go to the host, whatever the parts option.
  void add_or_subdivide(KN_ResultWriter& writer, bool cell_by_cell) {
    name_sources(writer.feature);
    // A queue gets the polygon uncut, however large it is.
    if (dissolve_.queue) return hand_over(writer);
    // Called back for a polygon that is too large. The slot is looked up only at that moment, when
    // the tile's or the seams' own slots are in use. Cell by cell is dropped for a shape with
    // vertex identifiers, even if the caller asked for it.
    const auto subdivide = [&](KN_Feature* area, int32_t most_segments, KN_Class* output,
                               KN_OPTION option, KN_MemoryCache* cache, int32_t columns,
                               int32_t rows) {
      const KN_CountedOperation counted;
      KN_Context& context = *output->graph->context;
      KN_Subdivide_Area({context, *output, KN_Sink_Add(*output), most_segments, cache, option,
                         KN_ChannelCache_First_Free_Slot(context),
                         cell_by_cell && !KN_Shape_Read_Layout(area->shape).has_ids},
                        area, columns, rows);
      return KN_OK;
    };
    // A polygon within the limit takes the usual way through hand_over and may wait in parts_. The
    // pieces of a larger one bypass parts_ and are added to the output at once.
    KN_Write_Add_Or_Subdivide(
        writer, dissolve_.output, [this](KN_ResultWriter& small) { hand_over(small); }, subdivide,
        KN_OPTION_GEOMETRY_ONLY);
  }

  // Hands the polygons of a multi-part dissolve over as one feature, unless that is too large.
  void finish() {
    if (!parts_) return;
    // In the tiled core the operation's memory is released before this object is destroyed, so the
    // reader must not live on until then.
    const ReaderGuard guard = guard_reader(*parts_);
    knfeaturecache_Finish(*parts_);
    // The limit is asked of the reader, which exists only once the cache is finished. Parentage
    // and z or m values bear on it too.
    const int32_t most_segments = KN_Write_Segment_Limit(*parts_->reader, parts_->has_parentage,
                                                         parts_->has_z || parts_->has_m);
    // One feature comes out if everything fits the limit, and several batches otherwise.
    while (const KN_Feature* whole = knfeaturecache_Next_Area_Batch(*parts_, most_segments)) {
      if (dissolve_.queue)
        add_to_cache(*dissolve_.queue, *whole);
      else
        KN_Write_Add_Feature(*parts_->reader, dissolve_.output);
    }
  }

 private:
  void name_sources(KN_Feature& polygon) const {
    if (dissolve_.numbers) dissolve_.numbers->restore(polygon);
  }

  void hand_over(KN_ResultWriter& writer) {
    // The parts come before the queue: a multi-part dissolve collects here even when there is a
    // queue, which then receives the joined feature in finish().
    knfeaturecache* const cache = parts_ ? &*parts_ : dissolve_.queue;
    if (!cache) return KN_Write_Add_Feature(writer, dissolve_.output);
    add_to_cache(*cache, writer.feature);
    KN_ResultWriter_Release_Feature(writer);
  }

  // Held by reference, so the caller's description has to outlive the output.
  const KN_TiledDissolve& dissolve_;
  std::optional<knfeaturecache> parts_;
};

// ---- A tile

// What the tiles of one call share.
struct Stage {
  // Tiles add their pieces to the seam image and what they know of their borders to the merge.
  // Neither can be evaluated before the last tile is done.
  const KN_TiledDissolve& dissolve;
  Output& output;
  KN_ClassImage& seam;
  const KN_FeatureClass cls;  // of the output
  KN_RegionMerge merge = {};
  // Remembers the areas that some tile has loaded, so that progress counts an area once.
  KN_FeatureTally tally = {};

  KN_Graph& graph() const { return *dissolve.output.graph; }
  KN_Context& context() const { return *graph().context; }
};

// Takes one tile through both runs. Members are initialised in the order in which they are
// declared: the images come last because new_image() uses the stage, the context and the tile, and
// they are gone before the slot is given back. A tile that is the whole extent has no neighbours,
// so its inner box is not shrunk.
class TileRun {
 public:
  TileRun(Stage& stage, KN_Tile& tile)
      : stage_(stage),
        context_(stage.context()),
        tile_(tile),
        inner_(tile.whole_extent ? tile.extent : KN_Tile_Inner_Box(tile, stage.graph())),
        slot_(context_, KN_ChannelCache_First_Free_Slot(context_)),
        input_(new_image()),
        border_areas_(new_image()) {}

  // Nothing leaves the tile before both runs have succeeded, since either may ask for a split.
  void run() {
    // If the clip takes place, ten new areas are reported as 3, 3 and 4. With two of them a third
    // is 0, and both are reported at the end.
    const int32_t steps = load(), third = steps / 3;
    report(third);
    const auto dissolve = run_on(*input_, KN_Setup::Areas_Dissolve_In_Tile, nullptr);
    // The clip puts a model of its own into the context, but the finished polygons are still to be
    // read with that of the first run. Hence the copy.
    const OvCoordConversion dissolve_model = context_.model;
    const std::vector<int32_t> finished = sort_polygons(*dissolve);
    // Without polygons at the border there is nothing to clip, and the context still has the model
    // that the finished ones need.
    if (border_areas_->kind(KN_FTYPE_AREA).ids.count() == 0)
      return write_finished(*dissolve, finished);

    const auto frame = KN_Tile_Frame_Image(context_, stage_.graph(), tile_.extent);
    const auto clip = run_on(*border_areas_, KN_Setup::Areas_Clip_Tile, frame.get());
    // Loaded ahead of any writing, because a failure here must still find the tile without
    // results.
    const std::vector<KN_TileStretch> stretches = KN_Request_Load_Tile_Boundary_Refs(*clip);
    report(third);

    // The models change places for the finished polygons and back again for the clipped ones.
    // Results written under the wrong one would get wrong coordinates.
    const OvCoordConversion clip_model = std::exchange(context_.model, dissolve_model);
    write_finished(*dissolve, finished);
    context_.model = clip_model;
    KN_RegionMerge_Add_Stretches(stage_.merge, tile_, stretches, clip_model);
    write_clipped(*clip, *frame);
    report(steps - 2 * third);
  }

 private:
  KN_BlockPtr<KN_ClassImage> new_image() {
    auto image = KN_New_Image(context_);
    image->keeps_boxes = image->headers_extent = true;
    image->tile_status = &tile_;
    KN_ClassImage_Open_Tables(*image, stage_.graph(), KN_FTYPE_AREA);
    return image;
  }

  // Answers how many of the tile's areas no tile has had before.
  int32_t load() {
    // Areas are fetched by way of the index, which knows those that come near the tile. The
    // input's reader is dropped after each tile.
    const KN_TiledDissolve& dissolve = stage_.dissolve;
    KN_Progress_Reset_Counters(context_);
    const ReaderGuard guard = guard_reader(dissolve.input);
    KN_Tile_Fetch_Dissolve_Input(dissolve.input, dissolve.index, stage_.cls, *input_,
                                 dissolve.most_tile_segments);
    // An area that reaches into three tiles is counted in the first of them and adds nothing to
    // the steps of the other two.
    for (const KN_IdEntry& area : input_->kind(KN_FTYPE_AREA).ids.entries)
      stage_.tally.add(area.id);
    return stage_.tally.count_new();
  }

  void report(int32_t steps) {
    if (steps > 0) KN_Progress_Steps_Completed(context_, steps);
  }

  // Closes the image's tables, so every area has to be added before. The frame is null for the
  // first run and the tile's outline for the clip.
  KN_BlockPtr<KN_OverlayRequest> run_on(KN_ClassImage& image, KN_Setup setup,
                                        KN_ClassImage* frame) {
    // A run refuses an extent of few tolerances, which is all that a shrunk area may have.
    image.extent = KN_Mbr_Union(image.extent, tile_.extent);
    KN_ClassImage_Finish_Tables(image);
    return KN_Tile_Run_Setup(setup, image, frame, KN_Service_Tiled_Status, context_.memory.cache);
  }

  // The frame must be given for results of the clip, which was run with it.
  KN_BlockPtr<KN_ResultWriter> new_writer(KN_OverlayRequest& request, KN_ClassImage& image,
                                          KN_ClassImage* frame = nullptr) {
    auto writer = KN_New_Writer(request, image, frame);
    writer->memory_cache = context_.memory.cache;
    return writer;
  }

  // Nothing from a neighbouring tile can still join a polygon that lies wholly in the inner box.
  // The test is applied to the results of both runs.
  bool is_finished(const KN_Feature& polygon) const {
    return KN_Mbr_Contains(inner_, KN_Shape_Get_Envelope(polygon.shape));
  }

  // Keeps the polygons for the clip that need it, and answers the numbers of the others. The host
  // is asked for an identifier for each, which a polygon does not keep.
  std::vector<int32_t> sort_polygons(KN_OverlayRequest& dissolve) {
    KN_Class& output = stage_.dissolve.output;
    std::vector<int32_t> finished;
    // Counts from 1 in the order of the batch. write_finished uses the same numbers to find the
    // records again.
    int32_t polygon = 0;
    KN_Write_Areas_Dissolve_Batch(
        *new_writer(dissolve, *input_), output, [&](KN_ResultWriter& writer) {
          KN_Check(KN_Fid_Get_New(&context_, &output, &writer.feature.id));
          // Takes the place of the host's identifier, so that a polygon kept for the clip carries
          // its number from the first run.
          writer.feature.id = ++polygon;
          if (is_finished(writer.feature))
            finished.push_back(polygon);
          else
            KN_ClassImage_Add_Feature(*border_areas_, stage_.cls, writer.feature,
                                      {.attributes = KN_KeptAttributes::none});
          // Finished polygons are released as well. Only their numbers are kept, and
          // write_finished assembles them anew once the clip has succeeded.
          KN_ResultWriter_Release_Feature(writer);
        });
    return finished;
  }

  void write_finished(KN_OverlayRequest& dissolve, const std::vector<int32_t>& polygons) {
    // Set ahead of the first result, so that it holds even if a later one throws.
    tile_.handed_over = true;
    const auto writer = new_writer(dissolve, *input_);
    const int32_t channel = KN_ResultWriter_Open_Channel(*writer, ".poly");
    // If polygons 1 and 3 are finished, just these are read, and 2 comes out of the clip instead.
    for (const int32_t polygon : polygons) {
      KN_ResultWriter_Assemble_Feature(*writer, KN_Write_Read_Record(*writer, channel, polygon));
      KN_Write_Make_Feature(*writer, KN_SHAPE_POLYGON);
      stage_.output.add_or_subdivide(*writer, false);
    }
  }

  void write_clipped(KN_OverlayRequest& clip, KN_ClassImage& frame) {
    int32_t polygon = 0;
    KN_Write_Areas_Dissolve_Batch(*new_writer(clip, *border_areas_, &frame), stage_.dissolve.output,
                                  [&](KN_ResultWriter& writer) {
                                    // Finished polygons are counted too, so that the number given
                                    // to the merge stays the polygon's place among the results of
                                    // the clip.
                                    ++polygon;
                                    if (is_finished(writer.feature))
                                      return stage_.output.add(writer);
                                    // The shape goes to the seam image while the merge notes tile
                                    // and polygon, by which the piece is matched with the
                                    // stretches of its border.
                                    KN_RegionMerge_Add_Piece(stage_.merge, stage_.seam, tile_,
                                                             polygon, stage_.cls.number,
                                                             writer.feature);
                                    KN_ResultWriter_Release_Feature(writer);
                                  });
  }

  Stage& stage_;
  KN_Context& context_;
  KN_Tile& tile_;
  const KN_Mbr inner_;
  const KN_OperationSlot slot_;
  // The input of the first run and that of the clip. Both must last until the results are written,
  // since the writers refer to them.
  const KN_BlockPtr<KN_ClassImage> input_, border_areas_;
};

// The top tiles have to exist before boxes can be assigned to them, and all boxes must be assigned
// before a tile looks for its areas.
void run_tiles(Stage& stage, KN_TileTree& tree) {
  KN_FeatureBoxIndex& index = stage.dissolve.index;
  KN_TileTree_Create_Top_Tiles(tree, stage.dissolve.extent);
  KN_FeatureBoxIndex_Assign_Tiles(index, tree);
  const auto run = [&](KN_Tile& tile) {
    // A tile marked for splitting is not run. If it has areas, the throw asks for its division; if
    // it is empty, it counts as done.
    if (!tile.split_mark)
      TileRun(stage, tile).run();
    else if (KN_FeatureBoxIndex_Has_Features(index, tile.id))
      throw KN_Status{KN_KIND_ENGINE, KN_RUN_DIVIDE};
    return KN_TileOutlines{tile.extent};
  };
  // After a split the boxes of the tile must be passed on to its children, or these would find no
  // areas.
  KN_Tiles_Run(tree, KN_TileRules::Dissolve,
               {.run = run,
                .after_split = [&](KN_Tile& tile) { KN_FeatureBoxIndex_Split_Tile(index, tile); },
                .tile_class = stage.dissolve.tile_class});
}

// ---- The seams

void KN_Areas_Dissolve_Tiled_Seams(Stage& stage) {
  // Only now are all stretches known, and the merge can tell which pieces belong to one region.
  // The seam image needs these identifiers before it is finished.
  KN_RegionMerge_Export_Ids(stage.merge, {.tolerance = stage.graph().params.xy_tolerance},
                            *stage.seam.seam_stores[0]);
  KN_Progress_Place_Steps(stage.context(), 0, kSeamSteps);
  // False means that no seam is left to dissolve, and the call ends with what the tiles have
  // written.
  if (!KN_Seams_Finish_Flattened(stage.seam)) return;
  // Joined polygons go through the same output as those of the tiles, so they too may wait in
  // parts_, enter the queue or be cut up. Here the cut is asked for cell by cell.
  const auto write = [&](KN_ResultWriter& writer, int32_t) {
    writer.memory_cache = stage.context().memory.cache;
    KN_Write_Areas_Dissolve_Seams(writer, stage.dissolve.output, [&](KN_ResultWriter&) {
      stage.output.add_or_subdivide(writer, true);
    });
  };
  KN_Seams_Dissolve({.seam = stage.seam,
                     .kind = KN_FTYPE_AREA,
                     .setup = KN_Setup::Area_Tile_Dissolve,
                     .write = write});
}

}  // namespace

void KN_Areas_Dissolve_Tiled_Core(const KN_TiledDissolve& dissolve) {
  KN_Graph& graph = *dissolve.output.graph;
  KN_Context& context = *graph.context;
  KN_Progress_Set_Steps(context, &graph, dissolve.input.features);
  limit_feature_size(context);
  const KN_InnerRuns quiet(context);
  const KN_OperationSlot slot(context, KN_ChannelCache_First_Free_Slot(context));
  Output output(dissolve, slot.number());
  KN_SeamImage seams(graph, {KN_FTYPE_AREA});

  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), "NumPointsInFeatureCache %lld\n",
                 static_cast<long long>(dissolve.input.segments));
  const int32_t bottom_level = std::max(dissolve.bottom_level, kLeastBottomLevel);
  // A start level of 0 or less is raised to 1 before the choice.
  const int32_t start_level =
      KN_Tiling_Choose_Top_Level(context, dissolve.input.segments,
                                 std::max(dissolve.start_level, 1), bottom_level, kRoomFactor);
  KN_TileTree tree(graph, start_level, bottom_level, dissolve.log, KN_TiledOperation::Dissolve);
  // Declared after the output, the seams and the tree, and so released before them. What they
  // still hold at that point must not refer to this memory.
  const KN_OperationMemory memory(context);

  Stage stage{dissolve, output, *seams.image, KN_Class_Describe(dissolve.output)};
  run_tiles(stage, tree);
  KN_Areas_Dissolve_Tiled_Seams(stage);
  // Must come last, because the seams add to the collected parts as well. If a step before it
  // throws, the parts are not handed over.
  output.finish();
  KN_TileTree_Print_Summary(tree);
}
