#include "tiling/integrate_seams.h"

#include <algorithm>

#include "host/progress.h"
#include "tiling/base/border_stretches.h"
#include "tiling/base/reach.h"
#include "tiling/element_seams.h"
#include "writers/graph_class.h"

namespace {

constexpr int32_t kStepsOfSeam = 2, kSteps = 9;
constexpr int32_t kReportEvery = 500;  // deletions

struct SeamStage {
  KN_IntegratedPieces KN_IntegrationSeams::*pieces;
  KN_FTYPE kind;
  KN_Setup setup;
  void (*write)(KN_ResultWriter& writer, KN_IntegratedPieces& pieces, KN_PairSet& unwritten);
};

constexpr SeamStage kStages[] = {
    {&KN_IntegrationSeams::areas, KN_FTYPE_AREA, KN_Setup::Area_Tile_Dissolve,
     KN_Write_Integrate_Areas_Seams},
    {&KN_IntegrationSeams::lines, KN_FTYPE_LINE, KN_Setup::Line_Seam_Dissolve_NonPlanar,
     KN_Write_Integrate_Lines_Seams},
    {&KN_IntegrationSeams::points, KN_FTYPE_POINT, KN_Setup::Point_Seam_Dissolve_NonPlanar,
     KN_Write_Integrate_Points_Seams},
    {&KN_IntegrationSeams::split_lines, KN_FTYPE_LINE, KN_Setup::Line_Seam_Dissolve_NonPlanar,
     KN_Write_Integrate_Lines_Split_Seams},
};

// Each source is joined by itself, and must not move away from its neighbours. So there is no more
// tolerance than the pieces of areas need.
void join_pieces(const SeamStage& stage, KN_IntegrationSeams& seams) {
  KN_IntegratedPieces& pieces = seams.*stage.pieces;
  KN_ClassImage& seam = pieces.seam;
  if (!KN_Seams_Finish(seam)) return;
  const KN_GraphParams& params = seam.graph->params;
  const bool of_lines = stage.kind == KN_FTYPE_LINE;
  if (of_lines) KN_TileOutputStore_Group_Pieces(*seam.seam_stores[0], seam);
  if (stage.kind == KN_FTYPE_POINT) KN_ClassImage_PreIntegrate_Points(seam, 1);
  const auto adjust = [&](OverlayControlData& control) {
    const double drift = kCornerDrift / params.xy_scale;
    control.Tolerance =
        stage.kind == KN_FTYPE_AREA ? std::min(drift, params.xy_tolerance / kClusterReach) : 0;
    control.GraphKindFlag = of_lines && seam.context->settings.z_method == KN_ADJUST_SPREAD;
  };
  const auto write = [&](KN_ResultWriter& writer, int32_t) {
    stage.write(writer, pieces, seams.unwritten);
  };
  KN_Interrupt_Allow(*seam.context);  // each kind is joined by itself
  KN_Seams_Dissolve(
      {.seam = seam, .kind = stage.kind, .setup = stage.setup, .adjust = adjust, .write = write});
}

void KN_Graph_Integrate_Tiled_Delete_Features(const KN_ClassImage& image,
                                              const KN_PairSet& unwritten) {
  const auto total = static_cast<int32_t>(unwritten.size());
  if (total == 0) return KN_Progress_Report_Step(image, 1, 1, 0, 0);
  KN_GraphClass cls(*image.graph);
  for (int32_t count = 0; const auto& [class_number, second_id] : unwritten) {
    if (++count % kReportEvery == 0 || count == total)
      KN_Progress_Report_Step(image, 1, 1, count, total);
    cls.open(class_number);
    KN_Check(KN_Class_Delete_Feature(&*cls, second_id));
  }
  cls.close();
}

}  // namespace

KN_IntegrationSeams::KN_IntegrationSeams(KN_Graph& graph)
    : images{{graph, {KN_FTYPE_AREA}},
             {graph, {KN_FTYPE_LINE}},
             {graph, {KN_FTYPE_POINT}},
             {graph, {KN_FTYPE_LINE}}},
      areas{*images[0].image},
      lines{*images[1].image},
      points{*images[2].image},
      split_lines{*images[3].image} {}

void KN_Graph_Integrate_Tiled_Seams(KN_IntegrationSeams& seams) {
  KN_Context& context = *seams.points.seam.context;
  int32_t done = 0;
  for (const SeamStage& stage : kStages) {
    KN_Progress_Place_Steps(context, done, kSteps - kStepsOfSeam);
    join_pieces(stage, seams);
    done += kStepsOfSeam;
  }
  KN_Progress_Place_Steps(context, done, kSteps - 1);
  KN_Graph_Integrate_Tiled_Delete_Features(seams.points.seam, seams.unwritten);
}
