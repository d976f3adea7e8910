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
#include "tiling/heaps.h"
#include "tiling/merge.h"

namespace {

// The slot that dissolve_class claims and the cache of every Areas are given this same number, so
// they have to change together.
constexpr int32_t kInputSlot = 2;
// With an xy tolerance of 0.001 a box reaches 0.01 beyond its area.
constexpr double kBoxReach = 10;       // tolerances
constexpr double kTilingMargin = 150;  // tolerances, so that a single tile has no seams
// With a mean size of 100, a spread below 20 counts as alike.
constexpr double kAlikeSpread = 0.2;   // of the mean size

// With a box for each that is a little larger than the area, and kept within the limit.
class Areas {
 public:
  // The limit is kept by reference, so the box must outlive this object. In dissolve_class it is
  // the caller's extent or that of the graph, and both do.
  Areas(KN_Class& cls, const KN_Mbr& limit) : cache(cls, kInputSlot), limit_(limit) {}

  // Cache and index are filled together, because the tile stage needs a box for every area of its
  // input.
  void add(const KN_Feature& area) {
    const double reach = kBoxReach * cache.cls.graph->params.xy_tolerance;
    knfeaturecache_Add_Feature(cache, area);
    KN_FeatureBoxIndex_Add_Buffered(index, limit_, area, reach);
  }

  knfeaturecache cache;
  KN_FeatureBoxIndex index;

 private:
  const KN_Mbr& limit_;
};

// Sum and squares are enough to get mean and spread without reading the class again. Sizes 2 and 4
// give 6 and 20, hence a mean of 3 and a spread of sqrt(20 / 2 - 9) = 1.
struct Survey {
  KN_Mbr envelope = KN_EMPTY_MBR;
  double sum = 0, squares = 0;  // of the sizes
};

Survey fetch(KN_Class& input, const KN_Mbr& limit, Areas& areas) {
  Survey survey;
  KN_Read_Class(input, KN_Search_In(limit), [&](const KN_Feature& area) {
    areas.add(area);
    KN_Mbr_Expand_By_Shape(survey.envelope, area);
    const double size = KN_Shape_Area(area.shape);
    survey.sum += size;
    survey.squares += size * size;
  });
  return survey;
}

// Areas overlap heavily when there is more of them than ground, and may when all are of one size.
// Scattered heaps show only in a closer look.
bool takes_two_stages(const Areas& areas, const Survey& survey, const KN_Mbr& extent) {
  // The caller has returned already when nothing was fetched, so the divisions by the count are
  // defined.
  const int32_t count = areas.cache.features;
  const double ground = KN_Mbr_Area(extent), mean = survey.sum / count;
  // For areas of equal size, rounding can push the difference slightly below zero. Its root would
  // be NaN, and the comparison with the mean would then fail for the very case that it is to find.
  const double spread = std::sqrt(std::max(0.0, survey.squares / count - mean * mean));
  // The sums decide first, and the boxes are searched for heaps only when both comparisons fail.
  // Sizes 90, 100 and 110 have a spread of about 8, which is less than 20, so they take two stages
  // even on ample ground.
  const bool two_stages = survey.sum > ground || kAlikeSpread * mean > spread ||
                          KN_Areas_Lie_In_Heaps(KN_Boxes_Of(areas.index));
  if (KN_Log_Enabled()) {
    constexpr char kRule[] = "--------------------------------------\n";
    KN_Log_Print_Both(
        "%s First Stage Dissolve Statistics      \n%s   Mbr area: %f\n   Total area %f\n"
        "   Total area / Mbr area : %f\n   Ave area: %f\n   Std area: %f\n   AveArea * 0.2: %f\n"
        "   Total segments: %lld\n   Input Features: %d\n   TwoStageDissolve: %d\n%s",
        kRule, kRule, ground, survey.sum, survey.sum / ground, mean, spread, kAlikeSpread * mean,
        static_cast<long long>(areas.cache.segments), count, two_stages, kRule);
  }
  return two_stages;
}

// Fills a second cache and index and leaves the given ones in place, since the batches read from
// them meanwhile. The numbers must be kept for as long as the merged areas are used: they lead
// from these back to the sources.
std::unique_ptr<Areas> merge_neighbours(Areas& areas, const KN_Mbr& limit,
                                        KN_ParentageNumbers& numbers) {
  KN_Class& cls = areas.cache.cls;
  auto fewer = std::make_unique<Areas>(cls, limit);
  const KN_BufferTarget target{cls, areas.cache.has_z, areas.cache.has_m};
  KN_Areas_Dissolve_Batches(
      {*cls.graph->context, *cls.graph, areas.cache.description, target},
      {.areas = areas.cache, .index = areas.index, .numbers = &numbers, .reports = true},
      [&](KN_Feature& area) {
        // A merged area has to be numbered before it is added, following the highest identifier in
        // the new cache.
        area.id = fewer->cache.largest_id + 1;
        fewer->add(area);
      });
  return fewer;
}

// One area has no neighbour to dissolve with, so it goes to the output as it was fetched, without
// tiles. The cache must be finished before it can be read.
void copy_only_area(knfeaturecache& cache, KN_Class& output) {
  knfeaturecache_Finish(cache);
  if (KN_Feature* area = knfeaturecache_Next_Feature(cache))
    KN_Check(KN_Class_Add_Feature(&output, area));
}

// Input and output are references because the entry point has refused null for them by then. The
// extent may be null, and the graph's own is taken instead.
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
  // Claimed before the first cache is made and, being declared earlier, given back only after the
  // last one is gone.
  const KN_OperationSlot slot(*call.input.graph->context, kInputSlot);
  auto areas = std::make_unique<Areas>(call.input, limit);
  const Survey survey = fetch(call.input, limit, *areas);
  if (areas->index.boxes.empty()) return;

  const KN_Mbr extent = KN_Tiled_Ground(
      *call.input.graph, KN_Mbr_Widened(survey.envelope, kTilingMargin * params.xy_tolerance));
  const bool two_stages = takes_two_stages(*areas, survey, extent);
  if (areas->cache.features == 1) return copy_only_area(areas->cache, call.output);
  KN_ParentageNumbers numbers;
  // The new areas are complete before the assignment destroys the old ones, so the merge can still
  // read from them. From here on cache and index both describe the merged areas.
  if (two_stages) areas = merge_neighbours(*areas, limit, numbers);
  KN_Areas_Dissolve_Tiled_Core({.extent = extent,
                                .input = areas->cache,
                                .index = areas->index,
                                .output = call.output,
                                .parts = call.parts,
                                .tile_class = call.tile_class,
                                .start_level = call.start_level,
                                .bottom_level = call.bottom_level,
                                .log = call.log,
                                .numbers = two_stages ? &numbers : nullptr});
}

}  // namespace

KN_Status KN_Areas_Dissolve_Tiled(const KN_Mbr* extent, KN_Class* input, KN_Class* output,
                                  KN_Class* tile_class, KN_OPTION parts, KN_OPTION,
                                  int32_t start_level, int32_t bottom_level, FILE* log) {
  const auto body = [&] {
    const KN_CountedOperation counted;
    // Both classes are checked before anything is reached through them, as the graph of the input
    // is below.
    KN_Require_Kind(KN_Required(input), KN_FTYPE_AREA);
    KN_Require_Kind(KN_Required(output), KN_FTYPE_AREA);
    const KN_OPTION chosen =
        KN_Choose_Option(parts, {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}, KN_STATUS_PARTS);
    const KN_BusyContext busy(*input->graph->context);
    {
      // The inner block ends the clock before the report is made, so that the report includes this
      // call.
      const KN_ProfileScope clock("function");
      dissolve_class({extent, *input, *output, tile_class, chosen, start_level, bottom_level, log});
    }
    KN_ProfileClock_End_Report();
  };
  return KN_Run_Operation(body, {input, output, tile_class});
}
