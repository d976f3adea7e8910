// Integration of a graph that is too large for one run. A chunk is the plain integration on a
// rectangle. A tile looks a little across its borders, so that it and its neighbours snap what lies
// there alike; of a feature that others see too it keeps only what is its own, and the pieces are
// joined at the end (writers/tiled_integrate.h). Until then the host has such a feature unchanged.
// Of what is huge a tile loads only what lies near, so that its work follows its size.

#include "tiling/integrate.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "glenvor/operations.h"
#include "host/graph.h"
#include "host/progress.h"
#include "operations/integrate.h"
#include "request/polygon_clip.h"
#include "runtime/log.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/integrate_seams.h"
#include "tiling/tile_loop.h"

namespace {

constexpr int32_t kSeamSlot = 2;
constexpr int32_t kTileSteps = 60, kAreaSteps = 2, kSplitSteps = 5;

// In tolerances: where features are cut off, vertices crowd otherwise, and clusters may pass that
// on over some distance.
constexpr double kLeastCutDistance = 100;

constexpr KN_Mbr kEverywhere{-DBL_MAX, -DBL_MAX, DBL_MAX, DBL_MAX};

// ---- Beyond the extent

// The features that reach beyond the extent are written back whole, so the outer tiles stand for
// all that lies behind them. A host may select by true shape: it is asked once which features these
// are, and the tiles then look for them out there.
struct Overhang {
  KN_Mbr reach;  // around the extent and all of them
  std::set<KN_Source> features = {};
  bool is_known = false;  // else a tile takes what the host gives
};

Overhang find_overhang(KN_Graph& graph, const KN_TileTree& tree) {
  Overhang overhang{tree.extent};
  if (tree.bottom_level == 1 || KN_Mbr_Contains(tree.extent, graph.params.extent)) return overhang;
  const KN_OperationSlot slot(*graph.context);
  KN_Load_Graph(
      *KN_New_Image(*graph.context), graph, KN_Search_In(tree.extent), KN_GraphParts::all,
      [&](int32_t class_number, const KN_Feature& feature) {
        const KN_Mbr envelope = KN_Shape_Box(feature.shape);
        if (KN_Mbr_Meets(envelope, tree.extent) && !KN_Mbr_Contains(tree.extent, envelope)) {
          overhang.reach = KN_Mbr_Union(overhang.reach, envelope);
          overhang.features.insert({class_number, feature.id});
        }
        return false;
      });
  overhang.is_known = true;
  return overhang;
}

// A tile's box, with those of its sides that are outer ones of the grid taken from another.
KN_Mbr with_outer_sides(KN_Mbr box, const KN_TileStatus& tile, const KN_Mbr& outer) {
  const int32_t last = 1 << (tile.level - 1);
  if (tile.column == 1) box.xmin = outer.xmin;
  if (tile.row == 1) box.ymin = outer.ymin;
  if (tile.column == last) box.xmax = outer.xmax;
  if (tile.row == last) box.ymax = outer.ymax;
  return box;
}

// ---- A tile

struct Clip {
  KN_FTYPE kind;
  KN_Setup setup;
};

// By KN_IntegrationStep.
constexpr Clip kClips[] = {{KN_FTYPE_AREA, KN_Setup::Integrate_Tiled_Clip_Areas},
                           {KN_FTYPE_LINE, KN_Setup::Integrate_Tiled_Clip_Lines},
                           {KN_FTYPE_POINT, KN_Setup::Integrate_Tiled_Clip_Points},
                           {KN_FTYPE_LINE, KN_Setup::Integrate_Tiled_Clip_Split_Lines}};

class TileWorker {
 public:
  TileWorker(KN_Graph& graph, KN_Tile& tile, KN_IntegrationSeams& seams)
      : graph_(graph), context_(*graph.context), tile_(tile), seams_(seams), slot_(context_) {}

  void run(const KN_Mbr& extent, const Overhang& overhang) {
    const auto image = new_image(KN_FTYPE_LINE);
    KN_ClassImage_Open_Attribute_Channel(*image, false);
    const bool splits_lines = load(*image, extent, overhang);
    KN_Progress_Set_Steps(
        context_, &graph_,
        kTileSteps + kAreaSteps * image->kind(KN_FTYPE_AREA).open + kSplitSteps * splits_lines);
    KN_Progress_Steps_Completed(context_, 1);

    open_stage(KN_FTYPE_AREA);
    KN_Integrate_Image(*image, {.graph = graph_,
                                .first = KN_Setup::Integrate_Tiled,
                                .second = KN_Setup::Integrate_Tiled_Pass2,
                                .sink = sink(),
                                .splits_lines = splits_lines,
                                .after = [&](auto step, KN_ResultWriter&) { end_step(step); }});
  }

 private:
  // The ground that the tile stands for, moved outwards by so many tolerances.
  KN_Mbr ground(double tolerances) const {
    return with_outer_sides(KN_Mbr_Widened(tile_.extent, tolerances * graph_.params.xy_tolerance),
                            tile_, kEverywhere);
  }

  KN_BlockPtr<KN_ClassImage> new_image(KN_FTYPE kind) {
    auto image = KN_New_Image(context_);
    image->tile_status = &tile_;
    KN_ClassImage_Open_Tables(*image, graph_, kind);
    return image;
  }

  // What the tile needs of a feature: beyond its reach an outline may run elsewhere, and a line may
  // end. A tile too narrow for such a margin takes everything.
  KN_ClipWindow near_ground() const {
    const double margin = KN_Tile_Outer_Box(tile_, graph_).margin;
    if (margin < kLeastCutDistance * graph_.params.xy_tolerance) return {kEverywhere};
    return {ground(0), margin};
  }

  // Answers whether the graph has lines to be split.
  bool load(KN_ClassImage& image, const KN_Mbr& extent, const Overhang& overhang) {
    const KN_Mbr fetched =
        with_outer_sides(KN_ClassImage_Expand_Tile_Mbr(image, tile_.extent, tile_.level,
                                                       tile_.column, tile_.row, kTileReach),
                         tile_, overhang.reach);
    const KN_Mbr own = ground(0), inner = ground(-kClearance);
    const KN_ClipWindow window = near_ground();
    KN_FeatureClipper clipper;
    const auto admits = [&](int32_t class_number, KN_Feature& feature) {
      const KN_Mbr envelope = KN_Shape_Box(feature.shape);
      if (overhang.is_known && !KN_Mbr_Contains(extent, envelope) &&
          !overhang.features.contains({class_number, feature.id}))
        return false;
      feature.part = KN_Mbr_Contains(inner, envelope) ? KN_MARK_CLEAR
                     : KN_Mbr_Meets(own, envelope)    ? KN_MARK_CROSSING
                                                      : KN_MARK_NEIGHBOUR;
      loaded_ = KN_Mbr_Union(loaded_, envelope);
      if (!clipper.keep_near(feature, window)) return false;
      note_rest(image, class_number, feature);
      return true;
    };
    return KN_Load_Graph(image, graph_, KN_Search_In(fetched), KN_GraphParts::all, admits);
  }

  // An update replaces all that the host has of a feature, but the image keeps no more than its
  // first row.
  void note_rest(KN_ClassImage& image, int32_t class_number, const KN_Feature& feature) {
    const bool has_more_rows = feature.rows && feature.rows[0] && feature.rows[1];
    if (!has_more_rows && feature.related_id == 0) return;
    Rest& rest = rests_[{class_number, feature.id}];
    rest.related_id = feature.related_id;
    if (!has_more_rows) return;
    const KN_AttributeRows all = KN_ClassImage_Write_Attribute_Rows(image, feature);
    rest.rows = {all.first + 1, all.count - 1};
  }

  void add_rest(KN_ResultWriter& writer, int32_t source) const {
    const KN_IdEntry& entry = KN_Write_Find_Source(writer, stage_->kind, source);
    const auto found = rests_.find({entry.class_number, entry.id});
    const Rest rest = found == rests_.end() ? Rest{} : found->second;
    KN_ResultWriter_Load_Attribute_Rows(writer, rest.rows);
    writer.feature.related_id = rest.related_id;
  }

  // Rectangles as far as the tile has data, for it may reach beyond the host's grid or the first
  // run's.
  KN_BlockPtr<KN_ClassImage> new_frame(std::initializer_list<KN_Mbr> boxes) {
    const KN_GraphParams& params = graph_.params;
    const OvCoordXY& grid = context_.model.xy;
    const KN_Mbr data = KN_Mbr_Intersection(
        KN_Mbr_Widened(loaded_, kClearance * params.xy_tolerance), KN_Grid_Ground(params));
    const auto beyond_classes = static_cast<int32_t>(KN_Graph_Class_List(graph_).size()) + 1;
    constexpr int32_t kLowestRank = 63;
    auto frame = new_image(KN_FTYPE_AREA);
    KN_Feature feature;
    for (const KN_Mbr& box : boxes) {
      const KN_Mbr with_data{std::max({box.xmin, data.xmin, grid.x_origin}),
                             std::max({box.ymin, data.ymin, grid.y_origin}),
                             std::min(box.xmax, data.xmax), std::min(box.ymax, data.ymax)};
      if (KN_Mbr_Area(with_data) == 0) continue;
      const KN_SearchArea rectangle = KN_Search_In(with_data);
      ++feature.id;
      feature.shape = rectangle.get();
      KN_ClassImage_Add_Feature(*frame, {beyond_classes, KN_FTYPE_AREA, 1, kLowestRank}, feature,
                                {.attributes = KN_KeptAttributes::none});
    }
    KN_ClassImage_Finish_Tables(*frame);
    return frame;
  }

  // What lies close behind the tile's borders.
  KN_BlockPtr<KN_ClassImage> new_border_frame() {
    const KN_Mbr own = ground(0), outer = ground(kTileDrift);
    return new_frame({{outer.xmin, outer.ymin, own.xmin, outer.ymax},
                      {own.xmax, outer.ymin, outer.xmax, outer.ymax},
                      {own.xmin, outer.ymin, own.xmax, own.ymin},
                      {own.xmin, own.ymax, own.xmax, outer.ymax}});
  }

  void open_stage(KN_FTYPE kind) {
    stage_image_ = new_image(kind);
    KN_ClassImage_Open_Attribute_Channel(*stage_image_, true);
    stage_.emplace(KN_TileStage{*stage_image_, kind, ground(0), ground(kTileReach)});
  }

  KN_IntegrationSink sink() {
    return {.update =
                [this](KN_ResultWriter& writer, KN_Class& cls, int32_t, int32_t source) {
                  add_rest(writer, source);
                  KN_Write_Integrate_Tiled_Update(writer, cls, source, *stage_);
                },
            .add =
                [this](KN_ResultWriter& writer, KN_Class& cls, int32_t line) {
                  add_rest(writer, line);
                  KN_Write_Integrate_Tiled_Add(writer, cls, line, *stage_);
                },
            .remove =
                [this](KN_Graph& graph, KN_IdMap& map, bool keeps_split_lines) {
                  KN_Write_Integrate_Tiled_Remove(graph, map, keeps_split_lines, seams_.unwritten);
                }};
  }

  void end_step(KN_IntegrationStep step) {
    const auto index = static_cast<std::size_t>(step);
    const KN_Setup setup = kClips[index].setup;
    KN_Progress_Reset_Counters(context_);
    KN_ClassImage_Finish_Tables(*stage_image_);
    KN_Progress_Steps_Completed(context_, 1);
    if (stage_->kind != KN_FTYPE_POINT) KN_Progress_Steps_Completed(context_, 1);
    if (!frame_) frame_ = new_frame({ground(0)});
    clip_stage(setup, *frame_, false);
    if (stage_->has_spares) clip_stage(setup, *new_border_frame(), true);
    if (index + 1 < std::size(kClips)) open_stage(kClips[index + 1].kind);
  }

  // What follows works on the first run's grid. A clip may choose another, or one without Z, so it
  // leaves nothing of its own in the context.
  void clip_stage(KN_Setup setup, KN_ClassImage& frame, bool for_spares) {
    const OvCoordConversion model = context_.model;
    const KN_TileStage& stage = *stage_;
    KN_Interrupt_Allow(context_);  // what the tile has of a kind is stored, or staged for the seams
    const auto request = KN_New_Request(context_);
    KN_Request_Setup(*request, setup, {.images = {&stage.image, &frame}});
    request->control.GraphKindFlag = setup == KN_Setup::Integrate_Tiled_Clip_Lines &&
                                     context_.settings.z_method == KN_ADJUST_SPREAD;
    request->control.SaveWorkAreaHook = nullptr;
    if (for_spares) request->control.StepsHook = nullptr;  // seldom needed, so no step counts it
    KN_Run_Request(*request);
    const auto writer = KN_New_Writer(*request, stage.image, &frame);
    if (stage.kind == KN_FTYPE_AREA) {
      KN_Write_Integrate_Areas_Tiled(*writer, stage, seams_.areas);
    } else if (stage.kind == KN_FTYPE_LINE) {
      KN_Request_Load_Refs(*request, KN_Refs::Overlay, KN_OPTION_CLIP);
      KN_Request_Index_Arc_Refs(*request);
      KN_Write_Integrate_Lines_Tiled(*writer, stage, for_spares, seams_.lines, seams_.split_lines);
    } else {
      KN_Request_Load_Refs(*request, KN_Refs::Node, KN_OPTION_CLIP);
      KN_Request_Index_Node_Refs(*request);
      KN_Write_Integrate_Points_Tiled(*writer, stage, seams_.points);
    }
    context_.model = model;
  }

  KN_Graph& graph_;
  KN_Context& context_;
  KN_Tile& tile_;
  KN_IntegrationSeams& seams_;
  const KN_OperationSlot slot_;

  struct Rest {
    KN_AttributeRows rows = {};
    int64_t related_id = 0;
  };

  KN_Mbr loaded_ = KN_EMPTY_MBR;
  std::map<KN_Source, Rest> rests_;  // of the features that have one
  KN_BlockPtr<KN_ClassImage> frame_, stage_image_;
  std::optional<KN_TileStage> stage_;  // of the writer at work
};

// ---- The drivers

// Calls work(tree) between its top tiles and its summary.
template <class Work>
void with_tree(KN_Graph& graph, const KN_IntegrationTiling& tiling, Work&& work) {
  KN_TileTree tree(graph, std::max(tiling.start_level, 1), std::max(tiling.bottom_level, 1),
                   tiling.log, KN_TiledOperation::Unnamed);
  KN_TileTree_Create_Top_Tiles(tree, tiling.extent ? *tiling.extent : graph.params.extent);
  work(tree);
  KN_TileTree_Print_Summary(tree);
}

void integrate_chunks(KN_Graph& graph, const KN_IntegrationTiling& tiling) {
  KN_Log_Operation_Banner("KN_Graph_Integrate_Chunked");
  const KN_BusyContext busy(*graph.context);
  const auto run = [&](KN_Tile& chunk) {
    KN_Integrate_Area(&chunk.extent,
                      {graph, KN_Setup::Integrate_Chunked, KN_Setup::Integrate_Chunked_Pass2},
                      &chunk);
    return KN_TileOutlines{chunk.extent};
  };
  with_tree(graph, tiling, [&](KN_TileTree& tree) {
    KN_Tiles_Run(tree, KN_TileRules::Chunks, {.run = run, .tile_class = tiling.tile_class});
  });
}

}  // namespace

void KN_Graph_Integrate_Tiled_Core(KN_Graph& graph, const KN_IntegrationTiling& tiling) {
  const KN_CountedOperation counted;
  KN_Log_Operation_Banner("KN_Graph_Integrate_Tiled");
  const KN_BusyContext busy(*graph.context);
  const KN_OperationSlot slot(*graph.context, kSeamSlot);
  KN_IntegrationSeams seams(graph);
  with_tree(graph, tiling, [&](KN_TileTree& tree) {
    const Overhang overhang = find_overhang(graph, tree);
    const auto run = [&](KN_Tile& tile) {
      TileWorker(graph, tile, seams).run(tree.extent, overhang);
      return KN_TileOutlines{tile.extent};
    };
    KN_Tiles_Run(tree, KN_TileRules::Chunks, {.run = run, .tile_class = tiling.tile_class});
    KN_Graph_Integrate_Tiled_Seams(seams);
  });
}

KN_Status KN_Graph_Integrate_Chunked(const KN_Mbr* extent, KN_Graph* graph, KN_Class* tile_class,
                                     int32_t start_level, int32_t bottom_level, FILE* log) {
  return KN_Run_Operation([&] {
    integrate_chunks(KN_Required(graph),
                     {extent, KN_Optional(tile_class), start_level, bottom_level, log});
  });
}

KN_Status KN_Graph_Integrate_Tiled(const KN_Mbr* extent, KN_Graph* graph, KN_Class* tile_class,
                                   int32_t start_level, int32_t bottom_level, FILE* log) {
  return KN_Run_Operation([&] {
    KN_Graph_Integrate_Tiled_Core(
        KN_Required(graph), {extent, KN_Optional(tile_class), start_level, bottom_level, log});
  });
}
