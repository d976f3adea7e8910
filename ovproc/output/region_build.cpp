// The region of a source feature is all that the overlay has left of it, as one feature. The area
// output has noted which polygons lie in which source feature, feature by feature. One polygon
// alone is its feature's region as it stands. Of several it has written the outline that they have
// together, which is loaded as one layer and overlaid once more. It is planar already.

#include "ovproc/output/region_build.h"

#include <cstring>
#include <new>
#include <vector>

#include "ovproc/classify/classify.h"
#include "ovproc/input/input.h"
#include "ovproc/input/readers.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/writers.h"
#include "ovproc/structure/structure.h"
#include "runtime/channels.h"
#include "runtime/context.h"
#include "runtime/log.h"
#include "runtime/status.h"

namespace {

// Emptying the pools costs more than a small union, so it is done for many at once. This many
// blocks still go to the block cache, where the next unions find them.
constexpr int32_t kMostPoolBlocks = 50;

int32_t count_blocks(const KN_PoolSet& pools) {
  int32_t blocks = 0;
  for (const KN_RecordPool& pool : pools.pools) blocks += pool.block_count;
  return blocks;
}

struct PolygonReference {
  int32_t layer, feature;
  int32_t polygon;  // 0: the next outline

  bool same_source(const PolygonReference& other) const {
    return layer == other.layer && feature == other.feature;
  }
};

// The run's services and what they work on.
void copy_services(const OverlayControlData& request, OverlayControlData& copy) {
  using C = OverlayControlData;
  const auto take = [&](auto... fields) { ((copy.*fields = request.*fields), ...); };
  take(&C::StepsHook, &C::HookContext, &C::CounterData, &C::SetRuleSwitchHook,
       &C::GetRuleSwitchHook, &C::AbortHook, &C::DistressHook, &C::InterruptHook,
       &C::StepProgressHook, &C::StepProgressStreamHook, &C::ProcessorOption,
       &C::RecordIdentityHook, &C::RecordRankHook, &C::GraphPrecisionHook, &C::StoreCoordModelHook,
       &C::StoreBaselineHook, &C::AddRunStatsHook, &C::LoadBaselineHook, &C::SaveWorkAreaHook,
       &C::LoadWorkAreaHook, &C::CountProcessedHook, &C::RuleCheckHook, &C::PrecisionKindHook,
       &C::DecrementCounterHook, &C::NestingLevelHook, &C::ListStorageHook, &C::FindPointHook,
       &C::RelatePairHook, &C::IdLookupHook, &C::IdToXYHook);
  take(&C::ProgressImage, &C::ValidationObject, &C::NestingMap, &C::ListStorageCache,
       &C::SharedPointTable, &C::RelationSet, &C::IdMap);
}

void set_up_parameters(const OvParamBlock& run, OvParamBlock& params) {
  copy_services(run.request, params.request);
  params.layer_count = 1;
  params.layers[0] = {.source = "",
                      .weight = 1,
                      .rank = 1,
                      .type = OvKind::area,
                      .no_outside = false,
                      .extent = run.extent,
                      .features = 0};
  params.feature_one_layers = ov_layer_bit(1);
  params.xy_requested = run.xy_requested;
  params.xy_used = run.xy_used;
  params.extent = run.extent;
  params.precision_kind = run.precision_kind;

  params.code = OV_OP_UNITE;
  using M = OvMarkers;
  for (bool M::*kept : {&M::per_feature, &M::points_carry_feature, &M::points_after_areas,
                        &M::coverage_pass2, &M::checks_elements, &M::merges_area_errors,
                        &M::merges_line_errors, &M::merges_point_errors, &M::matches_area_errors,
                        &M::matches_line_errors, &M::matches_point_errors,
                        &M::merges_whole_area_errors, &M::update_nonplanar, &M::feature_overlay})
    params.markers.*kept = run.markers.*kept;
  params.dissolve_mode = run.dissolve_mode;
  params.current = OvKind::area;
  params.result_kinds = run.result_kinds;
  params.highest_layer_type = run.highest_layer_type;
  params.outputs.channels = true;
  params.rings_needed = true;
  params.has_part_classes = run.has_part_classes;
  params.has_z = run.has_z;
  params.has_vertex_attrs = run.has_vertex_attrs;

  std::strcpy(params.selection, "{SEL 1; IDL 1}");
  std::memcpy(params.output_root, run.output_root, sizeof params.output_root);
  std::memcpy(params.base_root, run.base_root, sizeof params.base_root);
}

class RegionBuild {
 public:
  RegionBuild(OvWorkArea& work, bool only_first_layer)
      : work_(work),
        cache_(*ov_context(work)->channels.current),
        only_first_layer_(only_first_layer),
        unions_(work) {}

  void open();
  void build();

  int32_t copies() const { return copies_; }
  int32_t unions() const { return unions_.count(); }

 private:
  void read_reference();
  void copy(int32_t polygon);

  OvWorkArea& work_;
  KN_ChannelCache& cache_;
  const bool only_first_layer_;
  int32_t references_ = 0, polygons_ = 0, outlines_ = 0, regions_ = 0;  // channels
  int32_t last_reference_ = 0, last_outline_ = 0;
  PolygonReference next_{};  // layer 0 behind the last one
  int32_t copies_ = 0;
  OvUnionRuns unions_;
};

void RegionBuild::open() {
  references_ = ov_output_open_channel(work_, ".prf", OV_REGION_SOURCES_CHANNEL);
  ov_output_open_areas(work_);
  polygons_ = ov_output_open_channel(work_, ".poly", OV_POLYGON_CHANNEL);
  outlines_ = ov_output_open_channel(work_, ".outline", OV_REGION_CHANNEL);
  regions_ = ov_output_open_channel(work_, ".reg", OV_REGION_CHANNEL);
  work_.labels.region = work_.labels.regions = 0;
}

void RegionBuild::read_reference() {
  next_ = {};
  int32_t words;
  if (KN_Channel_Seek_Record(cache_, references_, ++last_reference_, words) != 1) return;
  if (KN_Channel_Read(cache_, 1, 3, &next_) != 1) throw OV_REGION_SOURCES;
  if (only_first_layer_ && next_.layer > 1) next_ = {};
}

void RegionBuild::build() {
  read_reference();
  while (next_.layer) {
    const PolygonReference first = next_;
    read_reference();
    ++work_.labels.region;
    if (first.polygon && !next_.same_source(first)) {
      copy(first.polygon);
      continue;
    }
    while (next_.same_source(first)) read_reference();
    unions_.begin();
    ov_input_read_region(work_, outlines_, ++last_outline_);
    unions_.unite();
  }
}

// The first word of a polygon's record is the region that it is, once it is one. The region's
// record then is the polygon's own; a further region takes a copy with its number.
void RegionBuild::copy(int32_t polygon) {
  ++copies_;
  const int32_t region = work_.labels.region;
  const int32_t record = ++work_.labels.regions;
  int32_t words, label;
  if (KN_Channel_Seek_Record(cache_, polygons_, polygon, words) != 1 ||
      KN_Channel_Read(cache_, 1, 1, &label) != 1)
    throw OV_RESULT_CHANNEL;
  if (label == 0) {
    const bool done = KN_Channel_Write(cache_, 1, 1, &region) == 1 &&
                      KN_Channel_Alias_Record(cache_, polygons_, polygon, regions_, record) == 1;
    if (!done) throw OV_REGION_RECORD;
    return;
  }
  std::vector<int32_t> copied(words);
  if (KN_Channel_Read(cache_, 1, words, copied.data()) != 1) throw OV_RESULT_CHANNEL;
  copied[0] = region;
  const bool done = KN_Channel_Begin_Record(cache_, regions_, record, words) == 1 &&
                    KN_Channel_Write(cache_, 1, words, copied.data()) == 1;
  if (!done) throw OV_REGION_RECORD;
}

void print_to_both(const OvWorkArea& work, const char* text, int32_t count) {
  for (FILE* stream : {stdout, work.log}) KN_Log_Print(stream, "%s%d\n", text, count);
}

}  // namespace

OvUnionRuns::OvUnionRuns(OvWorkArea& work)
    : work_(work), run_(work.params), params_(new (std::nothrow) OvParamBlock{}) {
  if (!params_) KN_Abnormal_Exit(OV_NO_PARAMS);
  set_up_parameters(*run_, *params_);
  work.params = params_.get();
  KN_PoolSet_Release(work.pools);
}

void OvUnionRuns::begin() {
  if (count_blocks(work_.pools) > kMostPoolBlocks) KN_PoolSet_Release(work_.pools);
  ov_input_init_store(work_);
}

void OvUnionRuns::unite() {
  ++count_;
  ov_classify_areas(work_);
  ov_structure_run(work_, nullptr);
  ov_output_write_areas(work_);
}

void ov_regbuild_cache(OvWorkArea& work) {
  const bool logs = ov_logging(work);
  if (logs) {
    KN_Log_Section(work.log, "REGION-BUILDING");
    for (FILE* stream : {stdout, work.log}) KN_Log_Print(stream, "\n");
  }
  RegionBuild regions(work, work.params->code_is(OV_OP_CLIP_AREAS_NONPLANAR));
  regions.open();
  regions.build();
  ov_output_close_areas(work);
  if (!logs) return;
  print_to_both(work, "  Direct copy regions: ", regions.copies());
  print_to_both(work, "  Union regions:       ", regions.unions());
}
