#include "buffer/passes/line_pass.h"

#include <algorithm>
#include <cinttypes>
#include <map>
#include <set>
#include <utility>

#include "buffer/log.h"
#include "buffer/passes/line_recovery.h"
#include "host/progress.h"
#include "runtime/log.h"
#include "tiling/tracks.h"

namespace {

constexpr int32_t kStepsPerReport = 500;

// What both passes do with the lines of a zone. On tracks it is used under the action lock.
class Zone {
 public:
  Zone(const KN_LineRun& run, KN_BufferPass& pass)
      : run(run), op(run.op), pass(pass), input(op.zone_input()), given_(op.values) {
    KN_Buffer_Adjust_Chord_Height(op.graph, op.context, given_);
    knfeaturecache_Finish(input);
    KN_Progress_Set_Steps(op.context, &op.graph, input.features);
  }

  KN_BufferLine take(KN_Feature& feature) {
    KN_ClassImage_Poll(*input.image);
    return KN_Buffer_Take_Line(run, feature, given_);
  }

  // A line that has been taken before. It is valid until the input is read again.
  KN_Feature& again(int64_t id) { return *knfeaturecache_Get_Feature(input, id); }

  void hand_over(KN_LineResult& result, const KN_Feature* line) {
    pass.least_tolerance = std::min(pass.least_tolerance, result.tolerance);
    if (line && result.buffers.empty() && result.outlines.empty()) dropped.push_back(line->id);
    KN_Buffer_Hand_Over(op, result, line);
  }

  const KN_LineRun& run;
  KN_BufferOperation& op;
  KN_BufferPass& pass;
  knfeaturecache& input;
  std::vector<int64_t> dropped;

 private:
  KN_BufferValues given_;
};

// ---- Line after line

class LinePass : Zone {
 public:
  using Zone::Zone;

  std::vector<int64_t> run_all() {
    int32_t done = 0;
    while (KN_Feature* feature = knfeaturecache_Next_Feature(input)) {
      buffer(*feature, run.green_first());
      if (pile_.full()) empty_pile();
      if (++done % kStepsPerReport == 0) KN_Progress_Steps_Completed(op.context, kStepsPerReport);
    }
    if (!pile_.empty())
      pile_.is_small() && op.buffers->features == 0 ? finish_pile() : empty_pile();
    KN_Progress_Steps_Completed(op.context, input.features - (done - done % kStepsPerReport));
    knfeaturecache_Release_Feature(input);
    if (piles_up_ && !pass.zone.last && !pass.direct) KN_Buffer_Dissolve_Zone(op);
    return std::move(dropped);
  }

 private:
  void buffer(KN_Feature& feature, bool green) {
    KN_BufferLine line = take(feature);
    std::optional<KN_LineResult> result = KN_Buffer_Line_With_Recovery(
        run, op.context, pass.zone, line, green,
        [&](KN_Status failure) { KN_BufferLog_Report_Failure(op.context, feature, failure); });
    if (!result) {
      dropped.push_back(line.id);
      return;
    }
    const bool waits = !op.to_lines && !result->outlines.empty();
    const bool in_pieces = !result->polygons.empty();
    if (waits) {
      pile_tolerance_ = std::min(pile_tolerance_, result->tolerance);
      for (KN_LineOutline& outline : result->outlines) {
        outline.line = line.id;
        pile_.add(std::move(outline));
      }
    } else {
      if (in_pieces) result->buffers = std::move(result->polygons);
      keep(*result, &feature, !in_pieces);
    }
    piles_up_ |= waits || in_pieces;
  }

  // What one dissolve has given in the form that the host wants needs no other, while it is alone.
  void keep(KN_LineResult& result, const KN_Feature* line, bool by_parts) {
    if (!result.buffers.empty()) pass.direct = by_parts && op.buffers->features == 0;
    hand_over(result, line);
  }

  void empty_pile() {
    pile_.each_group(op.graph.params.extent,
                     [&](std::span<KN_LineOutline> group) { dissolve(group, kGroupDissolve); });
    pile_tolerance_ = DBL_MAX;
  }

  void finish_pile() {
    pile_.each_group(op.graph.params.extent, [&](std::span<KN_LineOutline> group) {
      dissolve(group, {KN_Setup::Buffer_Dissolve, true, KN_BufferPieces::by_parts});
    });
  }

  // When that fails, each of their lines is buffered by itself.
  void dissolve(std::span<KN_LineOutline> outlines, const KN_OutlineDissolve& how) {
    op.context.buffer.tolerance_override = pile_tolerance_;
    KN_LineResult result{.tolerance = pile_tolerance_};
    const KN_RefusalWatch watch;
    const KN_Status status = KN_Run_Operation(
        [&] { result.buffers = KN_Buffer_Dissolve_Outlines(op, op.context, outlines, how); });
    if (status.ok()) return keep(result, nullptr, how.pieces == KN_BufferPieces::by_parts);
    if (watch.host_refused() || !KN_Buffer_Line_May_Recover(status)) throw status;
    std::set<int64_t> lines;
    for (const KN_LineOutline& outline : outlines) lines.insert(outline.line);
    for (const int64_t id : lines) buffer(again(id), true);
  }

  KN_OutlinePile pile_;
  double pile_tolerance_ = DBL_MAX;
  bool piles_up_ = false;  // buffers that overlap each other
};

// ---- On tracks

class GreenZone : Zone {
 public:
  using Zone::Zone;

  std::vector<int64_t> run_all() {
    const int32_t tracks = std::clamp(input.features, 1, op.tracks);
    KN_Tracks_Run(tracks, KN_TrackReport::Stretches, [&](int32_t track) {
      try {
        run_track(track);
      } catch (...) {
        const KN_LockGuard action(KN_ActionLock);
        failed_ = true;
        throw;
      }
    });
    knfeaturecache_Release_Feature(input);
    return std::move(dropped);
  }

 private:
  struct Finished {
    int64_t id;
    std::optional<KN_LineResult> result;
  };

  void run_track(int32_t track) {
    const KN_TrackContext context(op.context);
    for (int32_t number = 0; std::optional<KN_BufferLine> line = take_next(number);) {
      if (KN_Log_Enabled())
        KN_Log_Print(KN_Log_Stream(track), "FeatureID %" PRId64 " NumParts %d\n", line->id,
                     KN_Shape_Read_Layout(line->shape.feature().shape).parts);
      const auto report = [&](KN_Status failure) {
        const KN_LockGuard action(KN_ActionLock);
        KN_BufferLog_Report_Failure(op.context, again(line->id), failure);
      };
      finish(number, {line->id,
                      KN_Buffer_Line_With_Recovery(run, *context, pass.zone, *line, true, report)});
    }
    const KN_LockGuard action(KN_ActionLock);
    op.context.buffer.counts += context->buffer.counts;
    op.context.buffer.stats.self_intersecting += context->buffer.stats.self_intersecting;
  }

  std::optional<KN_BufferLine> take_next(int32_t& number) {
    const KN_LockGuard action(KN_ActionLock);
    KN_Feature* const feature = failed_ ? nullptr : knfeaturecache_Next_Feature(input);
    if (!feature) return std::nullopt;
    number = taken_++;
    return take(*feature);
  }

  // Whoever finishes the line that is due also hands over those that have waited for it.
  void finish(int32_t number, Finished line) {
    const KN_LockGuard action(KN_ActionLock);
    waiting_.emplace(number, std::move(line));
    while (auto due = waiting_.extract(handed_over_)) {
      auto& [id, result] = due.mapped();
      if (result)
        hand_over(*result, &again(id));
      else
        dropped.push_back(id);
      ++handed_over_;
    }
  }

  bool failed_ = false;
  int32_t taken_ = 0, handed_over_ = 0;
  std::map<int32_t, Finished> waiting_;
};

}  // namespace

std::vector<int64_t> KN_Buffer_Lines_DoFeature(const KN_LineRun& run, KN_BufferPass& pass) {
  return LinePass(run, pass).run_all();
}

std::vector<int64_t> KN_Buffer_Lines_DoGreenZone(const KN_LineRun& run, KN_BufferPass& pass) {
  return GreenZone(run, pass).run_all();
}
