/*
 * Buffers the lines of a zone, one after the other or shared among tracks, and sorts what each
 * gives. Finished buffers go to the operation, outlines wait in a pile, and lines without a result
 * are listed as dropped. A full pile is dissolved before more lines are taken, and the lines of a
 * group that fails in a mendable way are buffered again singly. Both ways end in finish(), which
 * empties the pile and, where buffers may overlap, dissolves the zone. A LinePass serves for one
 * run, as that gives its list of dropped lines away.
 */
#include "buffer/passes/line_pass.h"

#include <algorithm>
#include <cinttypes>
#include <set>
#include <utility>

#include "buffer/log.h"
#include "buffer/passes/line_recovery.h"
#include "buffer/passes/outline_pile.h"
#include "buffer/passes/tracks.h"
#include "host/progress.h"
#include "runtime/log.h"
#include "tiling/tracks.h"

namespace {

constexpr int32_t kStepsPerReport = 500;

// Buffers the lines of a zone. Buffers go to the operation, outlines to a pile that is dissolved
// group by group. Tracks that share the lines use all of it under the action lock.
class LinePass {
 public:
  LinePass(const KN_LineRun& run, KN_BufferPass& pass)
      : run_(run), op_(run.op), pass_(pass), input_(op_.zone_input()), given_(op_.values) {
    KN_Buffer_Adjust_Chord_Height(op_.graph, op_.context, given_);
    knfeaturecache_Finish(input_);
    KN_Progress_Set_Steps(op_.context, &op_.graph, input_.features);
  }

  std::vector<int64_t> run_in_sequence() {
    int32_t done = 0;
    while (KN_Feature* feature = knfeaturecache_Next_Feature(input_)) {
      buffer(*feature, run_.green_first());
      // Emptying the pile may read earlier lines again, after which the feature from this turn is
      // no longer valid.
      if (pile_.full()) empty_pile();
      if (++done % kStepsPerReport == 0) KN_Progress_Steps_Completed(op_.context, kStepsPerReport);
    }
    finish();
    // Reports the steps left over from the full batches. After 1234 lines, 1000 have been reported
    // and 234 follow here.
    KN_Progress_Steps_Completed(op_.context, input_.features - (done - done % kStepsPerReport));
    return std::move(dropped_);
  }

  std::vector<int64_t> run_on_tracks() {
    // share_lines returns early when the pile is full. Once it returns with room in the pile, no
    // line is left.
    for (share_lines(); pile_.full(); share_lines()) empty_pile();
    finish();
    return std::move(dropped_);
  }

 private:
  struct Finished {
    int64_t id;
    std::optional<KN_LineResult> result;
    // The track's arc counter after this line, which settle_due passes to KN_Buffer_Number_Arcs.
    int32_t last_arc = kFirstArcOfTrack;
  };

  KN_BufferLine take(KN_Feature& feature) {
    KN_ClassImage_Poll(*input_.image);
    return KN_Buffer_Take_Line(run_, feature, given_);
  }

  // A line that has been taken before. It is valid until the input is read again.
  KN_Feature& again(int64_t id) { return *knfeaturecache_Get_Feature(input_, id); }

  void buffer(KN_Feature& feature, bool green) {
    KN_BufferLine line = take(feature);
    settle({line.id, KN_Buffer_Line_With_Recovery(run_, op_.context, pass_.zone, line, green,
                                                  [&](KN_Status failure) {
                                                    KN_BufferLog_Report_Failure(op_.context,
                                                                                feature, failure);
                                                  })},
           feature);
  }

  void settle(Finished line, const KN_Feature& feature) {
    if (!line.result) {
      dropped_.push_back(line.id);
      return;
    }
    KN_LineResult& result = *line.result;
    const bool waits = !op_.to_lines && !result.outlines.empty();
    const bool in_pieces = !result.polygons.empty();
    if (waits) {
      // One dissolve serves many lines, so the pile takes the smallest tolerance among them: 0.02
      // and 0.01 give 0.01.
      pile_tolerance_ = std::min(pile_tolerance_, result.tolerance);
      for (KN_LineOutline& outline : result.outlines) {
        // Lets empty_pile find the lines of a group again when its dissolve fails.
        outline.line = line.id;
        pile_.add(std::move(outline));
      }
    } else {
      // Polygons from tracks are handed over like buffers but not as final ones, since they still
      // have to be dissolved with their neighbours.
      if (in_pieces) result.buffers = std::move(result.polygons);
      keep(result, &feature, !in_pieces);
    }
    piles_up_ |= waits || in_pieces;
  }

  // What one dissolve has given in the form that the host wants needs no other, while it is alone.
  void keep(KN_LineResult& result, const KN_Feature* line, bool by_parts) {
    // Must be set before the hand-over adds to op_.buffers. The first final result makes it true,
    // and later buffers make it false again because others are already there. A result without
    // buffers leaves it alone.
    if (!result.buffers.empty()) pass_.direct = by_parts && op_.buffers->features == 0;
    pass_.least_tolerance = std::min(pass_.least_tolerance, result.tolerance);
    if (line && result.buffers.empty() && result.outlines.empty()) dropped_.push_back(line->id);
    KN_Buffer_Hand_Over(op_, result, line);
  }

  void finish() {
    // A small pile with no buffers before it is all there is, so one dissolve can give the final
    // form.
    if (!pile_.empty()) empty_pile(pile_.is_small() && op_.buffers->features == 0);
    // Released only now, because emptying the pile may read lines again.
    knfeaturecache_Release_Feature(input_);
    if (piles_up_ && !pass_.zone.last && !pass_.direct)
      KN_Buffer_Dissolve_Zone(op_, pass_.least_tolerance);
  }

  // ---- The pile

  void empty_pile(bool is_all = false) {
    std::vector<std::vector<KN_LineOutline>> groups = pile_.take_groups();
    std::vector<std::optional<KN_KeptShapes>> dissolved(groups.size());
    KN_OutlineDissolve how = KN_Group_Dissolve(pile_tolerance_);
    if (is_all) how = {KN_Setup::Buffer_Dissolve, pile_tolerance_, true, KN_BufferPieces::by_parts};
    // Each group writes to its own slot, sized beforehand, so the shared work needs no lock here.
    // The results are kept afterwards in the order of the groups.
    KN_Buffer_Share_Work(op_, groups.size(), [&](KN_Context& context, std::size_t group) {
      dissolved[group] = dissolve(context, groups[group], how);
    });
    // A set, because a line may have outlines in several places but is to be taken again once.
    std::set<int64_t> left;  // lines
    for (std::size_t group = 0; group < groups.size(); ++group) {
      if (dissolved[group]) {
        KN_LineResult result{.buffers = std::move(*dissolved[group]), .tolerance = pile_tolerance_};
        keep(result, nullptr, is_all);
      } else {
        for (const KN_LineOutline& outline : groups[group]) left.insert(outline.line);
      }
    }
    pile_tolerance_ = DBL_MAX;
    // In the green pass KN_Buffer_Lines_Attempt gives buffers and no outlines, so these lines do
    // not land on the pile again.
    for (const int64_t id : left) buffer(again(id), true);
  }

  // Nothing when that fails in a way that its lines may not, each by itself.
  std::optional<KN_KeptShapes> dissolve(KN_Context& context, std::span<KN_LineOutline> group,
                                        const KN_OutlineDissolve& how) const {
    KN_KeptShapes buffers;
    const KN_RefusalWatch watch;
    const KN_Status status =
        KN_Run_Operation([&] { buffers = KN_Buffer_Dissolve_Outlines(op_, context, group, how); });
    if (status.ok()) return buffers;
    if (watch.host_refused() || !KN_Buffer_Line_May_Recover(status)) throw status;
    return std::nullopt;
  }

  // ---- Tracks

  // Until no line is left, the pile is full or a track has failed.
  void share_lines() {
    const auto take_next = [&]() -> std::optional<KN_BufferLine> {
      KN_Feature* const feature = pile_.full() ? nullptr : knfeaturecache_Next_Feature(input_);
      return feature ? std::optional(take(*feature)) : std::nullopt;
    };
    const auto settle_due = [&](Finished& line) {
      if (line.result) KN_Buffer_Number_Arcs(op_, line.result->buffers, line.last_arc);
      // The input has been read further since this line was taken, so its feature is fetched anew.
      const KN_Feature& feature = again(line.id);
      settle(std::move(line), feature);
    };
    KN_SharedWork<KN_BufferLine, Finished> lines(take_next, settle_due);
    // Three lines on eight tracks use three, and an empty input still uses one. The clamp needs
    // op_.tracks to be at least 1.
    const int32_t tracks = std::clamp(input_.features, 1, op_.tracks);
    lines.run(tracks, KN_TrackReport::Stretches, [&](int32_t track, auto work_off) {
      const KN_TrackContext context(op_.context);
      work_off([&](KN_BufferLine& line) { return buffer_on_track(*context, track, line); });
      // The counts gathered in the track's own context are added once, after its last line, under
      // the lock because all tracks add to the same totals.
      const KN_LockGuard action(KN_ActionLock);
      op_.context.buffer.counts += context->buffer.counts;
      op_.context.buffer.stats.self_intersecting += context->buffer.stats.self_intersecting;
    });
  }

  Finished buffer_on_track(KN_Context& context, int32_t track, KN_BufferLine& line) {
    if (KN_Log_Enabled())
      KN_Log_Print(KN_Log_Stream(track), "FeatureID %" PRId64 " NumParts %d\n", line.id,
                   KN_Shape_Read_Layout(line.shape.feature().shape).parts);
    const auto report = [&](KN_Status failure) {
      // The lock has to cover again() too, since it reads the input that the tracks share.
      const KN_LockGuard action(KN_ActionLock);
      KN_BufferLog_Report_Failure(op_.context, again(line.id), failure);
    };
    const bool green = run_.green_first() || run_.finishes_each();
    // Restarted for each line, so that its arc numbers do not depend on which lines the track had
    // before.
    context.buffer.circle_counter = kFirstArcOfTrack;
    Finished finished{line.id,
                      KN_Buffer_Line_With_Recovery(run_, context, pass_.zone, line, green, report)};
    finished.last_arc = context.buffer.circle_counter;
    return finished;
  }

  const KN_LineRun& run_;
  KN_BufferOperation& op_;
  KN_BufferPass& pass_;
  knfeaturecache& input_;
  KN_BufferValues given_;
  std::vector<int64_t> dropped_;

  KN_OutlinePile pile_;
  double pile_tolerance_ = DBL_MAX;
  bool piles_up_ = false;  // buffers that overlap each other
};

}  // namespace

std::vector<int64_t> KN_Buffer_Lines_DoFeature(const KN_LineRun& run, KN_BufferPass& pass) {
  return LinePass(run, pass).run_in_sequence();
}

std::vector<int64_t> KN_Buffer_Lines_DoGreenZone(const KN_LineRun& run, KN_BufferPass& pass) {
  return LinePass(run, pass).run_on_tracks();
}
