/*
 * Overlays one batch of features after another with all areas and passes the results on. A worker
 * loads the areas once; each run then loads its batch, runs a request over both images and gives
 * the writer a sink, which either offers a feature to the host at once or stages it in the shared
 * output. Staged features reach the host in drain, which has to wait until all runs are over.
 * Outside a sequence each worker has a context of its own, reads the shared caches under
 * KN_ActionLock and takes the host's turn to touch the output.
 */
#include "tiling/batch_run.h"

#include "glenvor/host_data.h"
#include "request/runs.h"
#include "runtime/channel_scope.h"
#include "runtime/log.h"
#include "tiling/base/parallel_features.h"
#include "writers/area_overlay.h"
#include "writers/element_overlay.h"
#include "writers/line_overlay.h"

namespace {

int32_t kind_of(const KN_BatchedWork& work) {
  return work.input.description.kind;
}

// ---- Input

KN_BlockPtr<KN_ClassImage> open_image(KN_Context& context, const knfeaturecache& source) {
  KN_BlockPtr<KN_ClassImage> image = KN_New_Image(context);
  image->keeps_boxes = image->headers_extent = true;
  KN_ClassImage_Open_Tables(*image, *source.cls.graph, source.description.kind);
  return image;
}

void log_batch(const KN_BatchJob& job) {
  constexpr const char* kRule = "-----------------------------------------\n";
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(job.track), "\n%s   Batch: %d, Track: %d\n%s", kRule,
                 job.batch.number, job.track, kRule);
  KN_BatchTrack_Log_Action(job, "Input");
}

// ---- The run

KN_Setup setup_of(const KN_BatchedWork& work) {
  if (kind_of(work) == KN_FTYPE_AREA) return KN_Setup::Areas_Clip_Areas_Batched;
  if (kind_of(work) == KN_FTYPE_POINT) return KN_Setup::Points_Overlay_Areas_NonPlanar;
  return work.type == KN_OPTION_CLIP ? KN_Setup::Lines_Clip_Areas_Batched
                                     : KN_Setup::Lines_Overlay_Areas_NonPlanar;
}

void describe_run(KN_OverlayRequest& request, const KN_BatchedWork& work, KN_ClassImage& batch,
                  KN_ClassImage& areas) {
  KN_Request_Setup(request, setup_of(work), {.images = {&batch, &areas}, .option = work.type});
  OverlayControlData& control = request.control;
  control.DistressHook =
      work.loop == KN_BatchLoopKind::waves ? KN_Service_Batch_Status : KN_Service_Chunk_Status;
  if (work.loop == KN_BatchLoopKind::tracks) control.LogSwitch = 0;

  const bool clips = work.type == KN_OPTION_CLIP;
  // Set only for a clip of lines under KN_ADJUST_SPREAD; an intersection clears it whatever the
  // method is.
  if (kind_of(work) == KN_FTYPE_LINE)
    control.GraphKindFlag = clips && request.context->settings.z_method == KN_ADJUST_SPREAD;
  if (kind_of(work) == KN_FTYPE_POINT) {
    control.PreOverlay = clips;
    control.CrackRetryMode = clips ? OV_RETRY_ON_FINER_GRID : OV_RETRY_NEVER;
  }
}

// Regions name their sources themselves.
void load_references(KN_OverlayRequest& request, const KN_BatchedWork& work) {
  if (kind_of(work) == KN_FTYPE_AREA) return;
  const bool lines = kind_of(work) == KN_FTYPE_LINE;
  KN_Request_Load_Refs(request, lines ? KN_Refs::Overlay : KN_Refs::Node, work.type);
  if (work.multi_part)
    lines ? KN_Request_Index_Arc_Refs(request) : KN_Request_Index_Node_Refs(request);
}

// ---- Results

bool goes_to_host_at_once(const KN_BatchedWork& work, const KN_Feature& feature) {
  // In a sequence or in waves everything is staged. On tracks, points go at once if they are
  // single-part, and other kinds only if they are multi-part and KN_Track_Queues_Feature does not
  // hold them back.
  if (work.loop != KN_BatchLoopKind::tracks) return false;
  if (kind_of(work) == KN_FTYPE_POINT) return !work.multi_part;
  return work.multi_part && !KN_Track_Queues_Feature(work.output.cls(), feature);
}

void write_results(KN_ResultWriter& writer, const KN_BatchedWork& work, const KN_Batch& batch) {
  const KN_FeatureSink sink = [&](KN_ResultWriter&) {
    if (goes_to_host_at_once(work, writer.feature))
      work.output.add_at_once(writer.feature);
    else
      work.output.stage(batch, writer.feature);
    // Both ways are done with the feature by now, so it is released once here, before the writer
    // fills it again.
    KN_ResultWriter_Release_Feature(writer);
  };
  KN_Write_Start(writer, work.output.cls());
  if (kind_of(work) == KN_FTYPE_AREA)
    KN_Write_Areas_Overlay_NonPlanar(writer, work.multi_part, sink);
  else if (kind_of(work) == KN_FTYPE_LINE)
    KN_Write_Lines_Overlay_Areas(writer, work.multi_part, {sink});
  else
    KN_Write_Elements(writer,
                      {.kind = KN_FTYPE_POINT,
                       .multi_part = work.multi_part,
                       .methods = KN_METHODS_FROM_SOURCE,
                       .layers = {{KN_FTYPE_POINT, KN_FTYPE_AREA}}},
                      {sink});
}

}  // namespace

KN_BlockPtr<KN_ClassImage> KN_Batch_Load(KN_Context& context, knfeaturecache& input,
                                         const KN_BatchList& list, const KN_Batch& batch) {
  KN_BlockPtr<KN_ClassImage> image = open_image(context, input);
  for (int32_t entry = batch.first; entry <= batch.last; ++entry)
    if (const KN_Feature* feature = knfeaturecache_Get_Feature(input, list.entries[entry].id))
      KN_ClassImage_Add_Feature(*image, input.description, *feature);
  knfeaturecache_Release_Feature(input);
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

// ---- KN_BatchOutput

void KN_BatchOutput::number(KN_Feature& feature) const {
  feature.id = KN_Track_Next_Number(cls());
  feature.second_id = 0;
}

void KN_BatchOutput::stage(const KN_Batch& batch, KN_Feature& feature) {
  // The turn is held to the end, since tracks share the running number, the cache and the map of
  // staged identifiers.
  const auto turn = KN_Host_Turn();
  number(feature);
  knfeaturecache_Add_Feature(cache_, feature, KN_CACHE_ALL_ROWS);
  // The key is the batch's first entry and not its number, so the order in drain does not depend
  // on which track finished first.
  staged_[batch.first].push_back(feature.id);
}

void KN_BatchOutput::add_at_once(KN_Feature& feature) {
  const auto turn = KN_Host_Turn();
  number(feature);
  // Set before the call, so that a feature the host refuses counts as well.
  reached_host_ = true;
  KN_Check(KN_Class_Add_Feature(&cls(), &feature));
}

void KN_BatchOutput::drain(KN_STATUS refusal) {
  // A refusal of 0 lets the host's own failure through; any other value is thrown in its place.
  const auto check = [refusal](const KN_Status& answer) {
    if (!answer.ok() && refusal) throw refusal;
    KN_Check(answer);
  };
  knfeaturecache_Finish(cache_);
  for (const auto& [first_entry, ids] : staged_) {
    for (const int64_t id : ids) {
      KN_Feature* const feature = knfeaturecache_Get_Feature(cache_, id);
      if (!feature) continue;
      // The running number has served to find the feature in the cache; the host sees only the
      // identifier drawn here.
      check(KN_Fid_Get_New(cls().graph->context, &cls(), &feature->id));
      feature->second_id = 0;
      reached_host_ = true;
      check(KN_Class_Add_Feature(&cls(), feature));
    }
  }
}

// ---- KN_BatchWorker

KN_BatchWorker::KN_BatchWorker(const KN_BatchedWork& work)
    : work_(work), context_(work.input.cls.graph->context) {
  // Either the slot or the private context has to exist before the areas are loaded, because their
  // image is built in it. The choice also settles whether turn_to_read takes the lock.
  if (work.loop == KN_BatchLoopKind::sequence)
    slot_.emplace(*context_, kBatchSlot);
  else
    context_ = &*private_.emplace(*context_);
  const auto turn = turn_to_read();
  areas_ = load_areas();
}

// A worker on the operation's context gets an empty lock, which owns nothing and unlocks nothing.
std::unique_lock<KN_Lock> KN_BatchWorker::turn_to_read() const {
  return private_ ? std::unique_lock(KN_ActionLock) : std::unique_lock<KN_Lock>();
}

KN_BlockPtr<KN_ClassImage> KN_BatchWorker::load_areas() const {
  knfeaturecache& cache = work_.areas;
  // An intersection keeps the first row of each area, while a clip needs the shape alone.
  const KN_AddOptions kept{.attributes = work_.type == KN_OPTION_CLIP
                                             ? KN_KeptAttributes::none
                                             : KN_KeptAttributes::first_row};
  KN_BlockPtr<KN_ClassImage> image = open_image(*context_, cache);
  knfeaturecache_Finish(cache);
  while (const KN_Feature* area = knfeaturecache_Next_Feature(cache))
    KN_ClassImage_Add_Feature(*image, cache.description, *area, kept);
  knfeaturecache_Release_Feature(cache);
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

void KN_BatchWorker::run(KN_BatchJob& job) {
  // The areas were loaded by the constructor, before this scope opens, so they outlast the
  // channels of the batch.
  const KN_ChannelScope channels_of_batch(*context_->channels.current);
  // The lambda ends the turn as soon as the batch is loaded. Were the lock held further, the
  // tracks would do their overlays one after the other.
  const KN_BlockPtr<KN_ClassImage> batch = [&] {
    const auto turn = turn_to_read();
    if (work_.loop == KN_BatchLoopKind::tracks) log_batch(job);
    return KN_Batch_Load(*context_, work_.input, work_.list, job.batch);
  }();

  // Nothing can come of it, and a run would refuse a batch that is only a few tolerances wide.
  if (work_.areas.features == 0) return;

  const auto request = KN_New_Request(*context_);
  describe_run(*request, work_, *batch, *areas_);
  KN_Check(KN_Request_Run_Track(*request, job.track));
  load_references(*request, work_);

  const auto writer = KN_New_Writer(*request, *batch, areas_.get());
  // Up to here nothing has been staged or offered to the host, so the halves of a failed batch can
  // start afresh. From here on they would repeat results.
  job.writing = true;
  write_results(*writer, work_, job.batch);
}
