/*
 * Deals numbered pieces of work out to parallel tracks and gathers what they give in the order of
 * the numbers. For the stretches of a feature, each track loads the feature into an image of its
 * own, then draws and dissolves one stretch at a time, counting arcs from a low base. When all
 * tracks are done, the caller's thread shifts those arcs onto the operation's counter and hands
 * the polygons to the sink. Work without tracks, or of a single piece, can run in the operation's
 * context instead.
 */
#include "buffer/passes/tracks.h"

#include <algorithm>
#include <utility>

#include "host/shape_measures.h"
#include "platform/machine.h"
#include "runtime/log.h"
#include "tiling/dispatch.h"
#include "tiling/tracks.h"

namespace {

// Calls run_track(track, work_off) on the tracks, where work_off(work) calls work(number) for the
// numbers below `count` that the track gets. Answers what that gave, by number.
template <class Result, class RunTrack>
std::vector<Result> share(const KN_BufferOperation& op, std::size_t count, RunTrack&& run_track) {
  std::vector<Result> results;
  // The callbacks change `next` and `results` without a lock and append without looking at the
  // number. They rely on KN_SharedWork to call them one at a time, and the second in the order of
  // the numbers.
  std::size_t next = 0;
  KN_SharedWork<std::size_t, Result> work(
      [&] { return next < count ? std::optional(next++) : std::nullopt; },
      [&](Result& result) { results.push_back(std::move(result)); });
  // No tracks become 1, and 8 tracks for 3 pieces become 3. The count must be at least 1, or the
  // bounds of the clamp would cross; both callers return earlier when there is no work.
  work.run(static_cast<int32_t>(std::clamp<std::size_t>(op.tracks, 1, count)),
           KN_TrackReport::Stretches, run_track);
  return results;
}

}  // namespace

KN_BufferTrackChoice::KN_BufferTrackChoice(KN_BufferOperation& op,
                                           int32_t (*for_cores)(int32_t cores)) {
  if (!KN_Registry_Get_Parallel() && op.context.settings.parallel_factor != KN_ALL_PROCESSORS)
    return;
  const int32_t logical = machine_processors();
  // With hyper-threading, 16 logical processors count as 8 cores.
  const int32_t cores = machine_hyper_threading() ? logical / 2 : logical;
  op.tracks = for_cores(cores);
  if (!KN_Log_Enabled()) return;
  KN_Log_Print(KN_Log_Stream(),
               "\n-- NumLogicalCPUs %d\n-- NumPhysicalCPUs %d\n-- NumStretchTracks %d\n", logical,
               cores, op.tracks);
  KN_Check(KN_LogFile_Open_Tracks(op.tracks));
  logs_ = op.tracks;
}

KN_BufferTrackChoice::~KN_BufferTrackChoice() {
  KN_LogFile_Close_Tracks(logs_);
}

void KN_Buffer_Share_Work(
    KN_BufferOperation& op, std::size_t count,
    const std::function<void(KN_Context& context, std::size_t number)>& work) {
  if (!op.tracks || count < 2) {
    for (std::size_t number = 0; number < count; ++number) work(op.context, number);
    return;
  }
  share<bool>(op, count, [&](int32_t, auto work_off) {
    const KN_TrackContext context(op.context);
    work_off([&](std::size_t number) {
      work(*context, number);
      // The result only fills the place that `share` keeps for each piece; the vector is dropped.
      return true;
    });
  });
}

void KN_Buffer_Number_Arcs(KN_BufferOperation& op, KN_KeptShapes& shapes, int32_t last) {
  int32_t& counter = op.context.buffer.circle_counter;
  if (counter < kFirstArcOfTrack) counter = 0;  // begins anew, with room for any piece's numbers
  for (KN_KeptShape& shape : shapes) {
    int32_t* const parentage = shape.feature().parentage;
    // The first number is the count of entries, each of three numbers, and the source is the last
    // of them, at 3, 6 and so on. Sources at or above the base are not the track's arcs and stay.
    for (int32_t i = 0; parentage && i < parentage[0]; ++i)
      if (int32_t& source = parentage[3 * i + 3]; source < kFirstArcOfTrack)
        source += counter - kFirstArcOfTrack;
  }
  // With the counter at -10 and `last` three below the base, the piece's first arc, one below the
  // base, becomes -11, and the counter ends at -13.
  counter += last - kFirstArcOfTrack;
}

void KN_BufferTracks_Run(KN_BufferOperation& op, const KN_Feature& feature, KN_FTYPE kind,
                         const KN_StretchTable& stretches, double tolerance,
                         const KN_DrawStretch& draw, const KN_BufferSink& sink,
                         const KN_BandCheck* check) {
  if (stretches.empty()) return;
  struct Drawn {
    KN_KeptShapes bands;
    int32_t last_arc;
  };
  KN_BufferWriting writing = KN_Buffer_By_Parts(op);
  writing.host_numbers = false;
  if (kind == KN_FTYPE_AREA) writing.if_empty = {};  // the area itself is left

  const auto run_track = [&](int32_t track, auto work_off) {
    const KN_TrackContext context(op.context);
    KN_WorkImage outlines(*context, op.graph);
    KN_WorkImage image(*context, op.graph, kind);
    KN_Buffer_Load_Feature(image, op.source, feature);
    const auto bands_of = [&](const KN_Stretch& stretch, const KN_DrawStretch& draw) {
      outlines.renew();
      // Set back before a second drawing too, so the arcs of the discarded one leave no gap and
      // the counter fits the bands that are kept.
      context->buffer.circle_counter = kFirstArcOfTrack;
      draw(track, stretch, image, outlines);
      const KN_BufferRun run =
          KN_Buffer_Dissolve_Image(outlines, KN_Setup::Buffer_Dissolve, tolerance);
      KN_KeptShapes bands;
      KN_Buffer_Write(op, *run, writing, [&](KN_Feature& band) { bands.emplace_back(band); });
      return bands;
    };
    const auto passes = [&](KN_KeptShape& band) { return check->passes(track, band.feature()); };
    work_off([&](std::size_t number) {
      KN_KeptShapes bands = bands_of(stretches[number], draw);
      // One failing polygon replaces all bands of its stretch.
      if (check && !std::ranges::all_of(bands, passes))
        bands = bands_of(stretches[number], check->draw_again);
      return Drawn{std::move(bands), context->buffer.circle_counter};
    });
    // Other tracks add to the same sum, so it is changed under the lock, once for each track after
    // its last piece.
    const KN_LockGuard action(KN_ActionLock);
    op.context.buffer.counts += context->buffer.counts;
  };

  for (auto& [bands, last_arc] : share<Drawn>(op, stretches.size(), run_track)) {
    KN_Buffer_Number_Arcs(op, bands, last_arc);
    // Taking the bands out frees a stretch's polygons as soon as the sink has had them, not when
    // all stretches are through.
    for (KN_KeptShape& band : std::exchange(bands, {})) {
      KN_Feature polygon = band.feature();
      sink(polygon);
    }
  }
}
