#include "buffer/passes/area_pass.h"

#include "buffer/holes.h"
#include "buffer/log.h"
#include "buffer/passes/dissolve_run.h"
#include "buffer/passes/red_pass.h"
#include "host/progress.h"
#include "runtime/lent_value.h"
#include "runtime/log.h"
#include "validate/shape/simplify.h"

namespace {

constexpr int32_t kRetryLevel = 2;
constexpr int32_t kStepsPerReport = 500;

void log_line(const char* text) {
  if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "%s\n", text);
}

// Planar results of the red pass have no rows, so own distances would not reach a second zone.
bool only_grows(const KN_BufferOperation& op, const KN_BufferZone& zone) {
  return op.options.overlay == KN_OPTION_UNION && op.profile.all_positive && !op.host_transforms &&
         (op.profile.uniform || (zone.first() && zone.last));
}

void start_statistics(KN_BufferRunStats& stats, const KN_BufferZone& zone) {
  stats.output_holes = 0;
  stats.checks_widow_peaks = zone.first() && zone.last;
  stats.checks_output_holes = zone.last;
}

KN_ContextParams grid_of(const KN_GraphParams& graph) {
  KN_ContextParams params{};
  params.extent = KN_EMPTY_MBR;
  KN_Copy_Grid(graph, params);
  return params;
}

class AreaPass {
 public:
  AreaPass(KN_BufferOperation& op, KN_BufferPass& pass)
      : op_(op), pass_(pass), images_(op), red_(op, pass, images_), given_(op.values) {
    KN_Buffer_Adjust_Chord_Height(op.graph, op.context, given_, {.prints = true});
  }

  void buffer(KN_Feature& area) {
    // Long straight walls make no loops worth looking for.
    const bool no_clean = !op_.globe && pass_.zone.first() &&
                          KN_Buffer_Is_Angular(op_.profile.angularity) &&
                          op_.profile.segment_ratio > kLongSegments;
    pass_.is_retry = false;
    if (attempt(area, no_clean)) return;

    // The group may hold the work of other areas, which a planar pass cannot make again.
    if (!(is_red_ && op_.options.planar())) {
      start_retry("First retry -- no buffer clean");
      if (attempt(area, true)) return;
      start_retry("Second retry -- input simplification");
      if (attempt_simplified(area)) return;
    }
    give_up();
  }

  void finish() {
    if (is_red_ && !run([&] { red_.finish(); }, nullptr)) give_up();
    if (KN_Log_Enabled())
      KN_Log_Print(KN_Log_Stream(), "    Raw buffer dissolves: %d\n    Group dissolves: %d\n",
                   red_.raw_dissolves, red_.group_dissolves);
  }

 private:
  [[noreturn]] void give_up() {
    log_line("No output - recovery failed");
    throw KN_STATUS_BUFFER_FAILED;
  }

  void start_retry(const char* announcement) {
    pass_.is_retry = true;
    images_.outlines.renew();
    images_.group.renew();
    log_line(announcement);
  }

  // An area of which simplifying leaves nothing would vanish without a word, so that fails too.
  bool attempt_simplified(KN_Feature area) {
    KN_Buffer_Unmark_Holes(area.shape);
    // Only here: the host's callbacks may simplify shapes too, on the grid that it has chosen.
    const KN_LentValue grid(op_.context.settings.params, grid_of(op_.graph.params));
    KN_SimplifiedShape simple;
    try {
      simple = KN_Shape_Simplify_Run(op_.context, area.shape, area.parentage, KN_STYPE_AREAS,
                                     KN_OPTION_DEFAULT, op_.graph.params.xy_tolerance);
    } catch (...) {
      KN_BufferLog_Report_Failure(op_.context, area, KN_Exception_Status());
      throw;
    }
    area.shape = simple.shape.data();
    area.parentage = simple.parentage_or_null();
    return simple.parts() > 0 && attempt(area, true);
  }

  bool attempt(KN_Feature& area, bool no_clean) {
    return run(
        [&] {
          // A chord height that was adjusted to the operation's distance would not suit an own one.
          const KN_BufferValues given =
              KN_Buffer_Get_Feature_Params(op_.graph, op_.context, area, op_.values)
                  .value_or(given_);
          if (is_red_)
            red_.buffer(area, given, no_clean);
          else
            KN_Buffer_Dissolve_Run(op_, pass_, images_, area, given, no_clean);
        },
        &area);
  }

  // Works on one area, or on what has piled up of all. False when it failed in a way that asks for
  // another attempt in this zone.
  template <class Work>
  bool run(Work work, const KN_Feature* area) {
    const KN_RefusalWatch watch;
    const KN_Status status = KN_Run_Operation(work);
    switch (status.code) {
      case 0:
        return true;
      case OV_FACE_SIDES:
      case KN_STATUS_EMPTY_BUFFER:
        if (pass_.zone.level >= kRetryLevel && !watch.host_refused()) return false;
        break;
      case OV_STORE_EQUAL_SEGMENT:
      case OV_STORE_CONTRADICTION:
        break;
      default:
        if (area) KN_BufferLog_Report_Failure(op_.context, *area, status);
    }
    throw status;
  }

  KN_BufferOperation& op_;
  KN_BufferPass& pass_;
  KN_WorkImages images_;
  KN_AreaRedPass red_;
  KN_BufferValues given_;
  const bool is_red_ = only_grows(op_, pass_.zone);
};

}  // namespace

void KN_Buffer_Areas_DoFeature(KN_BufferOperation& op, KN_BufferPass& pass) {
  KN_Context& context = op.context;
  start_statistics(context.buffer.stats, pass.zone);
  AreaPass areas(op, pass);
  knfeaturecache& input = op.zone_input();
  KN_Progress_Set_Steps(context, &op.graph, input.features);

  int32_t done = 0, reported = 0;
  KN_Buffer_Each_Feature(input, [&](KN_Feature& area) {
    KN_ClassImage_Poll(*input.image);
    KN_Check(KN_Class_Transform_Feature(&op.input, true, &area));
    areas.buffer(area);
    ++done;
    if (done - reported < kStepsPerReport) return;
    KN_Progress_Steps_Completed(context, kStepsPerReport);
    reported = done;
  });
  if (reported < input.features) KN_Progress_Steps_Completed(context, input.features - reported);
  areas.finish();
}
