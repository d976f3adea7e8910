// Splits areas that may overlap, and fills the gaps that lines close between areas.
//
// Every area is split in a run of its own, which sees only the lines near it, and its pieces are
// staged. A last run over all pieces makes neighbours agree, and only its results reach the host.
// Lines and pieces lie in the operation's slot; each area's run has the second slot to itself.

#include <vector>

#include "glenvor/operations.h"
#include "host/box_tree.h"
#include "host/progress.h"
#include "host/ring_directions.h"
#include "operations/split.h"
#include "request/feature_cache.h"
#include "request/nesting_map.h"
#include "request/polygon_clip.h"
#include "runtime/log.h"
#include "writers/created_areas.h"

namespace {

constexpr int32_t kSlotOfAreaRuns = 2;
constexpr int32_t kManyPoints = 500;  // of a line

// ---- Splitting

// All lines of a class, without their rows, under their places in the order of arrival.
class SplittingLines {
 public:
  SplittingLines(KN_Class& cls, int32_t slot) : cache_(cls, slot), boxes_(load()) {}

  KN_ClassImage& image() { return *cache_.image; }

  // Adds those that meet a box to another image. Of long ones only what lies near it: each area
  // would read them whole.
  void copy(const KN_Mbr& box, KN_ClassImage& image) {
    KN_ClassImage_Open_Tables(image, *cache_.cls.graph, KN_FTYPE_LINE);
    boxes_.find(box, found_);
    for (const int32_t place : found_) {
      const KN_Feature* line = knfeaturecache_Get_Feature(cache_, place);
      if (!line) continue;
      KN_Feature near = *line;
      if (KN_Shape_Read_Layout(near.shape).points < kManyPoints || clipper_.keep_near(near, {box}))
        KN_ClassImage_Add_Feature(image, cache_.description, near,
                                  {.attributes = KN_KeptAttributes::none});
    }
  }

 private:
  std::vector<KN_Mbr> load() {
    std::vector<KN_Mbr> boxes;
    KN_Read_Class(cache_.cls, nullptr, [&](KN_Feature line) {
      line.id = std::ssize(boxes);
      line.rows = nullptr;
      knfeaturecache_Add_Feature(cache_, line);
      boxes.push_back(KN_Shape_Get_Envelope(line.shape));
    });
    if (boxes.empty()) throw KN_STATUS_NO_SPLITTING_LINES;
    knfeaturecache_Finish(cache_);
    return boxes;
  }

  knfeaturecache cache_;
  const KN_BoxTree boxes_;
  std::vector<int32_t> found_;
  KN_FeatureClipper clipper_;
};

// What both splits hold for the whole call.
class AreaSplit {
 public:
  AreaSplit(KN_Class& areas, KN_Class& lines)
      : areas_(areas), slot_(*areas.graph->context), pieces_(KN_New_Image(*areas.graph->context)) {
    KN_Require_Kind(areas, KN_FTYPE_AREA, KN_STATUS_NOT_SPLITTABLE);
    KN_Require_Splitting_Lines(lines);
    description_ = KN_Class_Describe(areas);
    KN_Class_Describe(lines);  // the class's own rank enters the graph's list before one is lent
    KN_ClassImage_Open_Attribute_Channel(*pieces_, true);
    KN_ClassImage_Open_Tables(*pieces_, *areas.graph, KN_FTYPE_AREA);
  }

  int32_t slot() const { return slot_.number(); }
  KN_ClassImage& pieces() { return *pieces_; }

  // `method` chooses the values of the vertices at which the area is cut.
  void stage_pieces(const KN_Feature& area, SplittingLines& lines, KN_ADJUSTMENT_METHOD method) {
    KN_Graph& graph = *areas_.graph;
    const KN_OperationSlot slot(*graph.context, kSlotOfAreaRuns);
    const auto image = KN_New_Image(*graph.context);
    KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_AREA);
    KN_ClassImage_Add_Feature(*image, description_, area);
    lines.copy(KN_Reach_Of(area, graph), *image);
    KN_ClassImage_Finish_Tables(*image);

    KN_NestingMap nesting;
    const auto request = KN_New_Request(*graph.context);
    KN_Request_Setup(*request, KN_Setup::Area_Split, {.images = {image.get()}});
    if (KN_Shape_Count_Outer_Rings(area.shape) > 1) request->control.NestingMap = &nesting;
    KN_Run_Request(*request);
    KN_Write_Areas_Split_Stage(*KN_New_Writer(*request, *image), areas_, {*pieces_, description_},
                               method);
  }

 private:
  KN_Class& areas_;
  const KN_OperationSlot slot_;
  const KN_BlockPtr<KN_ClassImage> pieces_;
  KN_FeatureClass description_{};
};

// ---- Completing

// Adds the gaps as new areas, and writes back the areas of the image if there was any or `always`.
void auto_complete(KN_Class& areas, KN_ClassImage& area_image, KN_ClassImage& line_image,
                   bool always) {
  KN_ClassImage_Finish_Tables(area_image);
  KN_ClassImage_Finish_Tables(line_image);
  const auto request =
      KN_Run_Setup(KN_Setup::Areas_Auto_Complete, {.images = {&area_image, &line_image}});
  KN_Request_Load_Refs(*request, KN_Refs::Arc_Node);
  const auto writer = KN_New_Writer(*request, area_image);
  if (KN_Write_Areas_Auto_Complete_New(*writer, areas) || always)
    KN_Write_Areas_Update(*writer, areas);
}

}  // namespace

KN_Status KN_Areas_Split_With_Lines(const KN_Mbr* area, KN_Class* areas, KN_Class* lines) {
  return KN_Run_Operation([&] {
    KN_Class& area_class = KN_Required(areas);
    KN_Class& line_class = KN_Required(lines);
    KN_Log_Operation_Banner("KN_Areas_Split_With_Lines");
    AreaSplit split(area_class, line_class);
    {
      // The host's iterator is read to its end before the host is asked for an identifier.
      SplittingLines cuts(line_class, split.slot());
      knfeaturecache whole(area_class, split.slot());
      KN_Read_Class(area_class, KN_Search_In(area, *area_class.graph),
                    [&](const KN_Feature& feature) { knfeaturecache_Add_Feature(whole, feature); });
      knfeaturecache_Finish(whole);
      while (const KN_Feature* feature = knfeaturecache_Next_Feature(whole))
        split.stage_pieces(*feature, cuts, KN_ADJUST_OTHERS);
    }
    KN_ClassImage_Finish_Tables(split.pieces());
    const auto request =
        KN_Run_Setup(KN_Setup::Areas_Self_NonPlanar, {.images = {&split.pieces()}});
    KN_Write_Areas_Update(*KN_New_Writer(*request, split.pieces()), area_class);
  });
}

KN_Status KN_Areas_Split_And_Auto_Complete(const KN_Mbr* area, KN_Class* areas, KN_Class* lines) {
  return KN_Run_Operation([&] {
    KN_Class& area_class = KN_Required(areas);
    KN_Class& line_class = KN_Required(lines);
    KN_Graph& graph = *area_class.graph;
    KN_Log_Operation_Banner("KN_Areas_Split_And_Auto_Complete");
    AreaSplit split(area_class, line_class);
    const KN_LentRank cut_areas(graph, area_class, 2), cutting_lines(graph, line_class, 1);
    SplittingLines cuts(line_class, split.slot());
    KN_Read_Class(area_class, KN_Search_In(area, graph), [&](const KN_Feature& feature) {
      split.stage_pieces(feature, cuts, KN_ADJUST_SOURCE);
    });

    const KN_LentRank fixed_areas(graph, area_class, 1), closing_lines(graph, line_class, 2);
    KN_Log_Operation_Banner("KN_Areas_Auto_Complete");
    auto_complete(area_class, split.pieces(), cuts.image(), true);
    KN_Progress_Steps_Completed(*graph.context, 1);
  });
}

KN_Status KN_Areas_Auto_Complete(const KN_Mbr* area, KN_Class* areas, KN_Class* lines) {
  return KN_Run_Operation([&] {
    KN_Class& area_class = KN_Required(areas);
    KN_Class& line_class = KN_Required(lines);
    KN_Log_Operation_Banner("KN_Areas_Auto_Complete");
    KN_Context& context = *area_class.graph->context;
    const KN_OperationSlot slot(context);
    KN_Require_Kind(area_class, KN_FTYPE_AREA, KN_STATUS_NOT_POLYGONS);
    KN_Require_Splitting_Lines(line_class);

    const auto area_image = KN_New_Image(context), line_image = KN_New_Image(context);
    const KN_FeatureClass area_description = KN_Class_Describe(area_class);
    const KN_FeatureClass line_description = KN_Class_Describe(line_class);
    const KN_LentRank area_rank(area_class, 1), line_rank(line_class, 2);
    KN_Load_Class(*line_image, line_class, line_description, nullptr);
    KN_Load_Class(*area_image, area_class, area_description, KN_Search_In(area, *area_class.graph));
    auto_complete(area_class, *area_image, *line_image, false);
  });
}
