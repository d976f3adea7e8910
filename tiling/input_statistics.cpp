/*
 * Samples the areas of a class and judges from their measures whether they overlap so much that
 * tiles would not help. take_sample reads features and passes each to measure, which collects
 * area, width, their ratio, a common envelope and runs of alike features; condition_of turns these
 * into the first condition that holds. The public tests share this path and differ in sample size
 * and in what a sample that is not full is worth. They also write the figures to the engine log,
 * as do two separate functions for the overlay options and the tolerance.
 */
#include "tiling/input_statistics.h"

#include <algorithm>
#include <cmath>

#include "host/feature_loop.h"
#include "host/mbr.h"
#include "host/shape_measures.h"
#include "operations/frame.h"
#include "runtime/log.h"
#include "tiling/base/feature_cache.h"

namespace {

// The limit for all features is one that a class hardly reaches, so take_sample then reads to the
// end.
constexpr int32_t kDispatchSample = 1000, kTrackSample = 500, kAllFeatures = INT32_MAX;
constexpr int32_t kMostUntestedFeatures = 500;

// ---- Measuring

struct Moments {
  int32_t count = 0;
  double total = 0, squares = 0;

  void add(double value) {
    ++count;
    total += value;
    squares += value * value;
  }
  double mean() const { return total / count; }
  // The mean of the squares less the square of the mean: 2 and 4 give 20 / 2 - 9 = 1, a deviation
  // of 1. For nearly equal values rounding can push the difference just below zero, and the
  // maximum keeps the root from becoming NaN.
  double deviation() const { return std::sqrt(std::max(0.0, squares / count - mean() * mean())); }
};

struct Sample {
  int32_t taken = 0;  // the feature that fills a sample is not measured, nor is one without width
  Moments area, width, ratio;
  KN_Mbr envelope = KN_EMPTY_MBR;
  KN_AlikeRuns alike;
};

void measure(Sample& sample, const int32_t* shape) {
  double width = 0;
  KN_Check(KN_Shape_Average_Ring_Size(shape, width));
  // Has to come before the ratio, which divides by the square of the width. Such a feature still
  // counts in sample.taken, so taken may exceed the number of measured areas.
  if (width == 0) return;  // collapsed, as a simplification leaves small areas
  const double area = KN_Shape_Area(shape);
  sample.area.add(area);
  sample.width.add(width);
  sample.ratio.add(area / (width * width));

  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  const KN_Mbr envelope = KN_Shape_Box(shape, layout);
  sample.envelope = KN_Mbr_Union(sample.envelope, envelope);
  KN_AlikeRuns_Add(sample.alike, KN_Shape_Segments(layout), envelope);
}

Sample take_sample(KN_Class& cls, const KN_Mbr* extent, int32_t size,
                   std::vector<KN_Mbr>* boxes = nullptr) {
  const KN_SearchArea area = KN_Search_In(extent, *cls.graph);
  Sample sample;
  KN_Read_Class_While(cls, area.get(), KN_RETRIEVAL_TILE, [&](const KN_Feature& feature) {
    // Boxes are stored before the count and the width test, so they also include collapsed areas
    // and the feature that ends the sample. Past the limit, features are still measured but their
    // boxes are no longer kept.
    if (boxes && boxes->size() < kMostSampledBoxes) boxes->push_back(KN_Shape_Box(feature.shape));
    // Returning false ends the reading. A full sample of 500 therefore holds at most 499 measured
    // features.
    if (++sample.taken == size) return false;
    measure(sample, feature.shape);
    return true;
  });
  return sample;
}

// The numbers stand in the log.
enum Condition { kNoOverlap, kCoversMore, kAlikeAreas, kAlikeWidths, kAlikeShapes };

// The tests run from shape to width to area, and the first that holds decides the number in the
// log, even if others hold too. Widths with a mean of 10 and a deviation of 1.5 are alike, since
// 10 * 0.2 = 2 is more than 1.5.
Condition condition_of(const Sample& sample) {
  const auto varies_less = [](const Moments& values, double share_of_mean) {
    return values.mean() * share_of_mean > values.deviation();
  };
  if (varies_less(sample.ratio, 0.3)) return kAlikeShapes;
  if (varies_less(sample.width, 0.2)) return kAlikeWidths;
  if (varies_less(sample.area, 0.3)) return kAlikeAreas;
  // Areas that sum to more than the envelope around them cannot all lie side by side, so some must
  // overlap.
  return sample.area.total > KN_Mbr_Area(sample.envelope) ? kCoversMore : kNoOverlap;
}

// ---- The log

void print_heading(const char* role) {
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "\n--%s STATS----------------------------------\n\n",
               role);
}

void print_measures(const Sample& sample) {
  const std::pair<const char*, double> lines[] = {
      {"Total Area", sample.area.total},       {"Mbr Area", KN_Mbr_Area(sample.envelope)},
      {"Ave Area", sample.area.mean()},        {"Std Area", sample.area.deviation()},
      {"Total Width", sample.width.total},     {"Ave Width", sample.width.mean()},
      {"Std Width", sample.width.deviation()}, {"Total HW Ratio", sample.ratio.total},
      {"Ave HW Ratio", sample.ratio.mean()},   {"Std HW Ratio", sample.ratio.deviation()}};
  for (const auto& [name, value] : lines)
    KN_Log_Print(KN_Log_Stream_If_Enabled(), "  %-15s:  %20.2f\n", name, value);
}

void print_sample(const char* role, const Sample& sample, int32_t size) {
  print_heading(role);
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "  Features tested:       %d/%d\n", sample.taken, size);
  print_measures(sample);
}

void print_option(const char* title, KN_OPTION option,
                  std::initializer_list<std::pair<KN_OPTION, const char*>> names) {
  // The first matching name ends the function; an option that is not listed is logged as its
  // number.
  for (const auto& [named, name] : names)
    if (named == option) return KN_Log_Print(KN_Log_Stream_If_Enabled(), "%s: %s\n", title, name);
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "%s: %d\n", title, option);
}

// ---- Verdicts

KN_OverlapStatus judge_layer(KN_Class& cls, const KN_Mbr* extent, const char* heading,
                             const char* layer) {
  const Sample sample = take_sample(cls, extent, kDispatchSample);
  // Tests the measured areas and not taken, because the means printed next would divide by zero if
  // all areas had collapsed.
  if (!sample.area.count) throw KN_STATUS_NOTHING_TO_MEASURE;
  print_sample(heading, sample, kDispatchSample);
  const Condition condition = condition_of(sample);
  // A single feature has no deviation, so condition_of would take it for alike; the count rules
  // that out.
  if (condition == kNoOverlap || sample.taken == 1) return KN_OVERLAP_NONE;
  // The same condition counts as heavy only if the class filled the sample: 1000 features read
  // give heavy, 999 give a small sample.
  const bool full = sample.taken == kDispatchSample;
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "  %s overlap in %s layer %d\n",
               full ? "Heavy" : "Small sample", layer, condition);
  return full ? KN_OVERLAP_HEAVY : KN_OVERLAP_SMALL_SAMPLE;
}

bool overlaps_heavily(const Sample& sample) {
  const Condition condition = condition_of(sample);
  if (condition == kNoOverlap) return false;
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "  Heavy overlap condition %d\n", condition);
  return true;
}

}  // namespace

KN_OverlapStatus KN_Input_Stats_Heavy_Overlap_Test(KN_Class& input, KN_Class& overlay,
                                                   const KN_Mbr* extent) {
  const KN_OverlapStatus of_input = judge_layer(input, extent, "INPUT", "input");
  // A heavy input settles the answer, so the overlay is neither read nor logged, and an overlay
  // with nothing to measure does not throw.
  if (of_input == KN_OVERLAP_HEAVY) return of_input;
  // The maximum goes by the numeric order of the KN_OVERLAP values, so changing that order changes
  // the verdict. The worse layer decides.
  return std::max(of_input, judge_layer(overlay, extent, "OVERLAY", "overlay"));
}

KN_OverlapStatus KN_Input_Stats_Overlap_Test_PRL(KN_Class& input, const KN_Mbr* extent) {
  const Sample sample = take_sample(input, extent, kTrackSample);
  if (!sample.taken) return KN_OVERLAP_NO_INPUT;
  print_sample("INPUT", sample, kTrackSample);
  // A class with 499 features ends as no overlap without condition_of being asked, whatever its
  // measures say.
  if (sample.taken == kTrackSample)
    return overlaps_heavily(sample) ? KN_OVERLAP_HEAVY : KN_OVERLAP_NONE;
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "  Sample size too small -- no heavy overlap test\n");
  return KN_OVERLAP_NONE;
}

KN_OverlapStatus KN_Input_Stats_Overlap_Test_SEQ(KN_Class& input, const KN_Mbr* extent,
                                                 std::vector<KN_Mbr>* boxes) {
  const Sample sample = take_sample(input, extent, kAllFeatures, boxes);
  if (!sample.taken) return KN_OVERLAP_NO_INPUT;
  print_heading("INPUT");
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "  Features input:       %d\n", sample.taken);
  print_measures(sample);
  KN_Log_Print(KN_Log_Stream_If_Enabled(), "  MaxSeqDupFeats :      %d\n", sample.alike.longest);
  // Exactly 500 features are still too few; 501 is the first count that is tested. The measures
  // are printed before this, so the log has them for small inputs too.
  if (sample.taken <= kMostUntestedFeatures) {
    KN_Log_Print(KN_Log_Stream_If_Enabled(), "  Too few input features -- no heavy overlap test\n");
    return KN_OVERLAP_NONE;
  }
  if (overlaps_heavily(sample)) return KN_OVERLAP_HEAVY;
  // Reached only when the overlap is not heavy, so a class that is both is reported as heavy. A
  // run of 100 alike features passes, one of 101 does not.
  return sample.alike.longest > kMostAlikeFeatures ? KN_OVERLAP_ALIKE : KN_OVERLAP_NONE;
}

void KN_Print_Overlay_Options(KN_OPTION type, KN_OPTION planarity, KN_OPTION parts) {
  print_option("\n-- OverlayOption", type,
               {{KN_OPTION_UPDATE, "Update"},
                {KN_OPTION_UNION, "Union"},
                {KN_OPTION_INTERSECTION, "Intersection"},
                {KN_OPTION_CLIP, "Clip"},
                {KN_OPTION_IDENTITY, "Identity"}});
  print_option("-- PlanarityOption", planarity,
               {{KN_OPTION_PLANAR, "Planar"}, {KN_OPTION_NON_PLANAR, "Non-planar"}});
  print_option("-- PartOption", parts,
               {{KN_OPTION_PARTS_SINGLE, "Single-part"}, {KN_OPTION_PARTS_MULTI, "Multi-part"}});
}

void KN_Tiling_Check_Tolerance_Ratio(const KN_Class& cls) {
  constexpr double kLeastRatio = 6;
  const KN_GraphParams& params = cls.graph->params;
  // The scale is in grid steps per unit, so the product is the tolerance in steps. A tolerance of
  // 0.001 at a scale of 10000 gives 10 and passes; at 5000 it gives 5 and is warned about. The
  // result goes to the log alone and stops nothing.
  const double ratio = params.xy_tolerance * params.xy_scale;
  FILE* log = KN_Log_Stream_If_Enabled();
  KN_Log_Print(log, "\n --Tolerance %f XYUnits %f\n", params.xy_tolerance, params.xy_scale);
  KN_Log_Print(log, " --Tolerance - Resolution ratio %f --\n", ratio);
  if (ratio < kLeastRatio) KN_Log_Print(log, " --WARNING Ratio < %f \n", kLeastRatio);
}
