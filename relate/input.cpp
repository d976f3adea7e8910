#include "relate/input.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <vector>

#include "host/graph.h"
#include "host/mbr.h"
#include "request/polygon_clip.h"
#include "runtime/log.h"
#include "tiling/base/tile_tree.h"
#include "tiling/tile_input.h"
#include "writers/graph_class.h"

namespace {

constexpr double kMarginTolerances = 10;

// How far around a chunk and its queried features an area is kept, also in tolerances.
constexpr double kKeptMargin = 1000;

// A first child whose features cover more than this many times its area has gained nothing.
constexpr double kMostOverhang = 8;

KN_RelateInput open_input(const KN_RelateCall& call, KN_FTYPE kind) {
  KN_RelateInput input{kind, KN_New_Image(call.context())};
  KN_ClassImage_Open_Tables(*input.image, call.graph(), kind);
  if (kind == KN_FTYPE_LINE) KN_ClassImage_Open_Tables(*input.image, call.graph(), KN_FTYPE_POINT);
  return input;
}

std::vector<int64_t> selected_ids(int64_t** selection) {
  std::vector<int64_t> ids;
  for (; selection && *selection; ++selection) ids.push_back(**selection);
  std::ranges::sort(ids);
  return ids;
}

// The steps that the whole graph and a chunk have in common.
class Fetch {
 public:
  Fetch(const KN_RelateCall& call, KN_Tile* chunk)
      : inputs{open_input(call, call.pairing.first), open_input(call, call.pairing.second)},
        call_(call),
        chunk_(chunk),
        own_(KN_Class_Describe(call.cls)),
        selected_(selected_ids(call.selection)) {
    inputs.first.parts.numbers_parts = call.pairing.has_lines();
    inputs.first.image->widens_extent = true;
    inputs.first.image->tile_status = inputs.second.image->tile_status = chunk;
  }

  // Those that reach into a box, or all.
  void selected_features(const KN_Mbr* box) {
    const bool checks = chunk_ || call_.pairing.of_one_kind();
    void* iterator = nullptr;
    KN_Check(KN_Set_Get_Feature_Iterator(&call_.context(), call_.selection, call_.cls.handle,
                                         &iterator));
    KN_For_Each_Feature(call_.context(), iterator, [&](const KN_Feature& feature) {
      if (checks && !is_selected(feature)) throw KN_STATUS_NOT_SELECTED;
      const KN_Mbr place = KN_Shape_Box(feature.shape);
      selection_ = KN_Mbr_Union(selection_, place);
      if (!box || KN_Mbr_Meets(place, *box)) add(inputs.first, own_, feature);
    });
  }

  // Without a selection they are the queried ones.
  void unselected_features(const KN_SearchArea& area) {
    KN_RelateInput& input = call_.selects() ? inputs.second : inputs.first;
    KN_Read_Class(call_.cls, area, [&](const KN_Feature& feature) {
      if (!is_selected(feature)) add(input, own_, feature);
    });
  }

  // Without an area the classes are only looked at.
  void other_classes(const KN_SearchArea& area, int32_t excluded = 0) {
    const bool of_areas = call_.pairing.second == KN_FTYPE_AREA && !call_.pairing.of_one_kind();
    // The window takes in the chunk's own ground, for what vanishes there is reported too.
    if (chunk_ && !chunk_->whole_extent && of_areas && !call_.asks_disjoint())
      around_queried_ = {KN_Mbr_Union(inputs.first.image->extent, KN_Shape_Box(area.get())),
                         kKeptMargin * call_.graph().params.xy_tolerance};
    const bool checks_all = !chunk_ && call_.pairing.first != KN_FTYPE_POINT;
    KN_GraphClass cls(call_.graph());
    for (int32_t number = 1; number <= std::ssize(KN_Graph_Class_List(call_.graph())); ++number) {
      if (number == own_.number || number == excluded) continue;
      cls.open(number);
      KN_FTYPE kind{};
      KN_Check(KN_Class_Get_FeatureType(&*cls, &kind));
      const bool wanted = kind == call_.pairing.second;
      if (!wanted && !checks_all) continue;
      const KN_FeatureClass described = KN_Class_Describe(*cls, number);
      if (wanted && area)
        KN_Read_Class(*cls, area, [&](const KN_Feature& f) { add(inputs.second, described, f); });
    }
    cls.close();
  }

  // What lies near the selected features, or everything, within limits. Features that are disjoint
  // need not share a chunk, so there those that have not come count too.
  KN_Mbr surroundings(const KN_Mbr& limits, bool of_selection) const {
    const double margin = kMarginTolerances * call_.graph().params.xy_tolerance;
    if (margin < 0) throw KN_STATUS_SEARCH_MARGIN;
    if (!of_selection) return limits;
    const KN_Mbr& selected = call_.asks_disjoint() ? selection_ : inputs.first.image->extent;
    return KN_Mbr_Intersection(KN_Mbr_Widened(selected, margin), limits);
  }

  KN_RelateInputs finish() {
    KN_ClassImage_Finish_Tables(*inputs.first.image);
    KN_ClassImage_Finish_Tables(*inputs.second.image);
    return std::move(inputs);
  }

  KN_RelateInputs inputs;

 private:
  bool is_selected(const KN_Feature& feature) const {
    return std::ranges::binary_search(selected_, feature.id);
  }

  // A feature that comes again, as from a selection that names it twice, would have its parts
  // twice.
  void add(KN_RelateInput& input, const KN_FeatureClass& cls, KN_Feature feature) {
    if (KN_IdMap_Find_Key(input.features(), cls.number, feature.id)) return;
    if (around_queried_ && !keep_near(feature)) return;
    if (input.kind == KN_FTYPE_AREA) KN_ClassImage_Add_Feature(*input.image, cls, feature);
    if (input.kind == KN_FTYPE_LINE)
      KN_ClassImage_Add_Line_Parts(*input.image, cls, feature, input.parts);
    if (input.kind == KN_FTYPE_POINT)
      KN_ClassImage_Add_Point_Parts(*input.image, cls, feature, input.parts);
    const int32_t segments = count_segments(feature);
    input.segments += segments;
    if (chunk_) guard_memory(segments);
  }

  static int32_t count_segments(const KN_Feature& feature) {
    int32_t segments = 0;
    KN_Check(KN_Shape_Count_Segments(feature.shape, segments));
    return segments;
  }

  // What points and lines have to do with an area is decided around them. But a mere corner of it
  // would vanish there, and the area would seem to have dropped out.
  bool keep_near(KN_Feature& area) {
    KN_Feature near = area;
    if (!clipper_.keep_near(near, *around_queried_)) return false;
    const KN_Mbr box = KN_Shape_Box(near.shape);
    const double size = std::max(box.xmax - box.xmin, box.ymax - box.ymin);
    if (size > kMarginTolerances * call_.graph().params.xy_tolerance) area = near;
    return true;
  }

  void guard_memory(int32_t segments) const {
    KN_Tile_Count_Segments(call_.context(), segments);
    const KN_Status status = KN_Tile_Memory_Guard(*inputs.first.image);
    if (status.code == KN_STATUS_MEMORY_ESTIMATE) {
      const double loaded =
          KN_Mbr_Area(inputs.first.image->extent) + KN_Mbr_Area(inputs.second.image->extent);
      if (KN_Chunk_Split_In_Vain(*chunk_, loaded, kMostOverhang)) throw KN_STATUS_SPLIT_IN_VAIN;
    }
    KN_Check(status);
  }

  const KN_RelateCall& call_;
  KN_Tile* chunk_;  // null for the whole graph
  KN_FeatureClass own_;
  std::vector<int64_t> selected_;
  KN_Mbr selection_ = KN_EMPTY_MBR;              // around all selected features
  std::optional<KN_ClipWindow> around_queried_;  // while areas are clipped to it
  KN_FeatureClipper clipper_;
};

// 0 for none, and for a class of another graph.
int32_t number_in(const KN_Graph& graph, const KN_Class* cls) {
  int32_t number = 0;
  return cls && KN_Graph_Get_Class_Number(graph, *cls, number).ok() ? number : 0;
}

void log_counts(const KN_RelateInputs& inputs) {
  if (!KN_Log_Enabled()) return;
  const int32_t partners = inputs.second.features().count();
  KN_Log_Print_Both(" --Query features fetched: %d\n", inputs.queried());
  KN_Log_Print(stdout, " --Graph features fetched: %d\n", partners);
  KN_Log_Print(KN_Log_Stream(), " --Relate features fetched: %d\n", partners);
}

}  // namespace

KN_RelateInputs KN_Relate_Fetch_Input(const KN_RelateCall& call) {
  Fetch fetch(call, nullptr);
  const bool of_one_kind = call.pairing.of_one_kind();
  if (call.selects()) fetch.selected_features(nullptr);
  if (!call.selects() && !of_one_kind) fetch.unselected_features(nullptr);

  const KN_Mbr near = fetch.surroundings(call.graph().params.extent, call.selects());
  const KN_SearchArea area = call.selects() && KN_Mbr_Is_Empty(near) ? nullptr : KN_Search_In(near);
  if (of_one_kind && area) fetch.unselected_features(area);
  fetch.other_classes(area);
  return fetch.finish();
}

KN_RelateInputs KN_Chunk_Fetch_Relate_Input(const KN_RelateCall& call, KN_Tile& chunk,
                                            const KN_Class* excluded, KN_Mbr& searched) {
  Fetch fetch(call, &chunk);
  const KN_Mbr widened =
      KN_ClassImage_Expand_Tile_Mbr(*fetch.inputs.first.image, chunk.extent, chunk.level,
                                    chunk.column, chunk.row, kMarginTolerances);
  if (call.selects()) fetch.selected_features(&widened);

  const bool of_selection = call.selects() && (call.asks_disjoint() || fetch.inputs.queried() > 0);
  const KN_Mbr near = fetch.surroundings(widened, of_selection);
  searched = KN_Mbr_Is_Empty(near) ? widened : near;
  if (!KN_Mbr_Is_Empty(near)) {
    const KN_SearchArea area = KN_Search_In(near);
    if (call.pairing.of_one_kind() || !call.selects()) fetch.unselected_features(area);
    // What lies in a chunk alone is disjoint from everything that is queried in the others.
    if (fetch.inputs.queried() > 0 || call.asks_disjoint())
      fetch.other_classes(area, number_in(call.graph(), excluded));
  }
  log_counts(fetch.inputs);
  return fetch.finish();
}
