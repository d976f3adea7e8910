// The dissolve of a whole class: its areas are fetched once, thinned out in batches where that
// promises to pay, and handed to the tile stage.

#include "tiling/dissolve.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "glenvor/host_data.h"
#include "glenvor/operations.h"
#include "host/mbr.h"
#include "host/shape_measures.h"
#include "operations/frame.h"
#include "operations/options.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/batched_dissolve.h"

namespace {

constexpr int32_t kInputSlot = 2;
constexpr double kTilingMargin = 150;  // tolerances, so that a single tile has no seams
constexpr double kAlikeSpread = 0.2;   // of the mean size

struct Areas {
  knfeaturecache cache;
  KN_FeatureBoxIndex index;

  explicit Areas(KN_Class& cls) : cache(cls, kInputSlot) {}
};

struct Survey {
  KN_BatchList list;
  KN_Mbr envelope = KN_EMPTY_MBR;
  double sum = 0, squares = 0;  // of the sizes
};

Survey fetch(KN_Class& input, const KN_Mbr& limit, Areas& areas) {
  const double reach = kDissolveBoxReach * input.graph->params.xy_tolerance;
  Survey survey;
  KN_Read_Class(input, KN_Search_In(limit), [&](const KN_Feature& area) {
    knfeaturecache_Add_Feature(areas.cache, area);
    KN_FeatureBoxIndex_Add_Buffered(areas.index, limit, area, reach);
    KN_BatchList_Add(survey.list, area.id, KN_Shape_Segments(KN_Shape_Read_Layout(area.shape)));
    KN_Mbr_Expand_By_Shape(survey.envelope, area);
    const double size = KN_Shape_Area(area.shape);
    survey.sum += size;
    survey.squares += size * size;
  });
  return survey;
}

// The grid has no coordinates below its origin.
KN_Mbr tiling_extent(const KN_Mbr& envelope, const KN_GraphParams& params) {
  KN_Mbr extent = KN_Mbr_Widened(envelope, kTilingMargin * params.xy_tolerance);
  if (envelope.xmin >= params.x_origin) extent.xmin = std::max(extent.xmin, params.x_origin);
  if (envelope.ymin >= params.y_origin) extent.ymin = std::max(extent.ymin, params.y_origin);
  return extent;
}

// Areas overlap heavily when there is more of them than ground, and may when all are of one size.
bool takes_two_stages(const Survey& survey, const KN_Mbr& extent) {
  const auto count = static_cast<int32_t>(survey.list.entries.size());
  const double ground = KN_Mbr_Area(extent), mean = survey.sum / count;
  const double spread = std::sqrt(std::max(0.0, survey.squares / count - mean * mean));
  const bool two_stages = survey.sum > ground || kAlikeSpread * mean > spread;
  if (KN_Log_Enabled()) {
    constexpr char kRule[] = "--------------------------------------\n";
    KN_Log_Print_Both(
        "%s First Stage Dissolve Statistics      \n%s   Mbr area: %f\n   Total area %f\n"
        "   Total area / Mbr area : %f\n   Ave area: %f\n   Std area: %f\n   AveArea * 0.2: %f\n"
        "   Total segments: %lld\n   Input Features: %d\n   TwoStageDissolve: %d\n%s",
        kRule, kRule, ground, survey.sum, survey.sum / ground, mean, spread, kAlikeSpread * mean,
        static_cast<long long>(survey.list.segments), count, two_stages, kRule);
  }
  return two_stages;
}

void copy_only_area(knfeaturecache& cache, KN_Class& output) {
  knfeaturecache_Finish(cache);
  if (KN_Feature* area = knfeaturecache_Next_Feature(cache))
    KN_Check(KN_Class_Add_Feature(&output, area));
}

struct Call {
  const KN_Mbr* extent;
  KN_Class &input, &output;
  KN_Class* tile_class;
  KN_OPTION parts;
  int32_t start_level, bottom_level;
  FILE* log;
};

void dissolve_class(const Call& call) {
  const KN_GraphParams& params = call.input.graph->params;
  const KN_Mbr& limit = call.extent ? *call.extent : params.extent;
  const KN_OperationSlot slot(*call.input.graph->context, kInputSlot);
  auto areas = std::make_unique<Areas>(call.input);
  Survey survey = fetch(call.input, limit, *areas);
  if (areas->index.boxes.empty()) return;

  const KN_Mbr extent = tiling_extent(survey.envelope, params);
  const bool two_stages = takes_two_stages(survey, extent);
  if (areas->cache.features == 1) return copy_only_area(areas->cache, call.output);
  if (two_stages) {
    auto fewer = std::make_unique<Areas>(call.input);
    const KN_Status status = KN_Areas_Dissolve_Batches(limit, call.input, areas->cache,
                                                       fewer->cache, fewer->index, survey.list);
    if (status.ok()) areas = std::move(fewer);
  }
  KN_Areas_Dissolve_Tiled_Core({extent, areas->cache, areas->index, call.output, call.parts,
                                call.tile_class, call.start_level, call.bottom_level, call.log});
}

}  // namespace

KN_Status KN_Areas_Dissolve_Tiled(const KN_Mbr* extent, KN_Class* input, KN_Class* output,
                                  KN_Class* tile_class, KN_OPTION parts, KN_OPTION,
                                  int32_t start_level, int32_t bottom_level, FILE* log) {
  const auto body = [&] {
    const KN_CountedOperation counted;
    KN_Require_Kind(KN_Required(input), KN_FTYPE_AREA);
    KN_Require_Kind(KN_Required(output), KN_FTYPE_AREA);
    const KN_OPTION chosen =
        KN_Choose_Option(parts, {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}, KN_STATUS_PARTS);
    const KN_BusyContext busy(*input->graph->context);
    {
      const KN_ProfileScope clock("function");
      dissolve_class({extent, *input, *output, tile_class, chosen, start_level, bottom_level, log});
    }
    KN_ProfileClock_End_Report();
  };
  return KN_Run_Operation(body, {input, output, tile_class});
}
