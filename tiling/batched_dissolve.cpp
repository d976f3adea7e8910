/*
 * Dissolves the areas of each batch by themselves, one batch after the other, and gathers the
 * polygons in a cache and a box index for a later stage. The list is given a target and cut, and
 * each batch is loaded, run and written. After that its gain is judged, and the whole operation is
 * given up if too few segments have disappeared.
 */
#include "tiling/batched_dissolve.h"

#include "host/graph.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"
#include "tiling/base/parallel_features.h"
#include "tiling/batch_run.h"
#include "writers/dissolve.h"

namespace {

constexpr double kLargestUsefulRatio = 0.9;  // of the segments that a batch keeps

struct Dissolve {
  const KN_Mbr& limit;
  KN_Class& cls;
  knfeaturecache &input, &output;
  KN_FeatureBoxIndex& index;
  const KN_BatchList& list;
  int64_t first_cut;  // the number of batches before any was divided
};

void keep_polygon(const Dissolve& dissolve, KN_ResultWriter& writer) {
  KN_Feature& feature = writer.feature;
  feature.id = KN_Track_Next_Number(dissolve.cls);
  feature.second_id = 0;
  knfeaturecache_Add_Feature(dissolve.output, feature);
  // The box is widened by 10 tolerances, so a search also finds polygons that lie just beside each
  // other.
  KN_FeatureBoxIndex_Add_Buffered(dissolve.index, dissolve.limit, feature,
                                  kDissolveBoxReach * dissolve.cls.graph->params.xy_tolerance);
  KN_ResultWriter_Release_Feature(writer);
}

void judge_gain(const Dissolve& dissolve, const KN_Batch& batch, int64_t kept) {
  int64_t loaded = 0;
  for (int32_t entry = batch.first; entry <= batch.last; ++entry)
    loaded += dissolve.list.entries[entry].segments;
  const double ratio = loaded ? static_cast<double>(kept) / static_cast<double>(loaded) : 0;

  // By the switch alone: the run counts as a second operation, which would write nothing.
  if (KN_EngineState_Get().logging)
    KN_Log_Print(KN_Log_Stream(),
                 "  NumInputSegs:  %lld\n  NumOutputSegs: %lld\n  Output/input segment ratio: %f\n",
                 static_cast<long long>(loaded), static_cast<long long>(kept), ratio);
  // With 30 batches cut, number 1 is tested and 2 to 30 are not; a number from 31 on exists only
  // because some batch was divided. If a tested batch keeps 950 of 1000 segments, its ratio of
  // 0.95 ends the operation.
  const bool tested = batch.number == 1 || batch.number > dissolve.first_cut;
  if (tested && ratio > kLargestUsefulRatio) throw KN_STATUS_BATCHES_IN_VAIN;
}

void dissolve_batch(const Dissolve& dissolve, KN_BatchJob& job) {
  KN_Context& context = *dissolve.cls.graph->context;
  const KN_OperationSlot slot(context, kBatchSlot);
  const auto image = KN_Batch_Load(context, dissolve.input, dissolve.list, job.batch);
  const auto request = KN_New_Request(context);
  request->control.DistressHook = KN_Service_Chunk_Status;
  KN_Request_Setup(*request, KN_Setup::Areas_Dissolve_Batch, {.images = {image.get()}});
  KN_Run_Request(*request);

  const auto writer = KN_New_Writer(*request, *image);
  // The output grows over all batches, so only the difference to this count belongs to the present
  // one.
  const int64_t before = dissolve.output.segments;
  job.writing = true;
  KN_Write_Areas_Dissolve_Batch(*writer, dissolve.cls,
                                [&](KN_ResultWriter&) { keep_polygon(dissolve, *writer); });
  // The flag for writing is set by now, so a verdict thrown here does not lead to a division of
  // the batch.
  judge_gain(dissolve, job.batch, dissolve.output.segments - before);
}

}  // namespace

KN_Status KN_Areas_Dissolve_Batches(const KN_Mbr& limit, KN_Class& cls, knfeaturecache& input,
                                    knfeaturecache& output, KN_FeatureBoxIndex& index,
                                    KN_BatchList& list) {
  return KN_Run_Operation([&] {
    // Comes before the cut, as it may switch off the shuffle that the cut would do.
    const int32_t target = KN_BatchList_Area_Target(list);
    if (KN_Log_Enabled()) KN_Log_Print_Both("  BatchSize: %d\n", target);
    KN_BatchTable table = KN_BatchList_Cut_Batches(list, target);
    knfeaturecache_Finish(input);

    // The table is counted while it is still whole; the loop takes batches out and puts halves
    // back.
    const Dissolve dissolve{limit, cls, input, output, index, list, std::ssize(table.untaken)};
    KN_Batches_Run_In_Sequence(
        {*cls.graph, table, [&](KN_BatchJob& job) { dissolve_batch(dissolve, job); }});

    KN_Context& context = *cls.graph->context;
    context.counts.no_report = false;
    KN_Context_Report_Feature_Counts(context);
  });
}
