/*
 * Repeats the attempt at a line's buffer with changed settings until one succeeds or none is left.
 * Each failure leaves its status in Recovery, which decides from it whether another try is
 * worthwhile and what to change. A line that shares its dissolve moves from the red to the green
 * pass first, and then the retries of a table follow in order. At the end the line is dropped by
 * answering nothing, or the last failure is thrown.
 */
#include "buffer/passes/line_recovery.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>

#include "host/mbr.h"
#include "runtime/log.h"

namespace {

constexpr double kTinyLine = 4;  // tolerances

struct Retry {
  const char *ordinal, *change;  // for the log
  bool mirrored = false, no_clean = false;
  double tolerance_factor = 1;
};

constexpr Retry kRetries[] = {{"First", "mirror feature", true},
                              {"Second", "smaller tolerance", false, false, 0.5},
                              {"Third", "larger tolerance", false, false, 2},
                              {"Fourth", "no buffer clean", false, true}};
// The second and last retry on a track halves the tolerance and leaves out the clean together.
constexpr Retry kTrackRetries[] = {{"First", "mirror image", true},
                                   {"Second", "smaller tolerance", false, true, 0.5}};

// KN_Buffer_Line_May_Recover reads this list for the groups of the pile as well, so a code added
// here also sends the lines of a failed group back to be buffered singly.
constexpr int32_t kRetried[] = {OV_FACE_SIDES, OV_NO_SUCH_RECORD, KN_STATUS_EMPTY_BUFFER,
                                KN_STATUS_EMPTY_CIRCLE};
constexpr int32_t kRetriedOnTracks[] = {OV_FACE_SIDES, OV_STORE_CONTRADICTION,
                                        KN_STATUS_EMPTY_BUFFER, KN_STATUS_EMPTY_CIRCLE};

class Recovery {
 public:
  Recovery(const KN_LineRun& run, KN_Context& context, const KN_BufferZone& zone,
           KN_BufferLine& line)
      : run_(run), op_(run.op), context_(context), zone_(zone), line_(line) {
    if (!op_.host_transforms) return;
    // The host may have moved the line anywhere.
    const double reach = std::abs(line.values.distance) * zone.ratio + KN_Buffer_Margin(op_.graph);
    // Kept in a member, so that the extent stays lent for all attempts. The reach is the zone's
    // share of the distance and a margin: distance -10 at ratio 0.5 gives 5 plus the margin.
    transformed_.emplace(op_.graph, KN_Buffer_Extent_Around(context, box(), reach));
  }

  std::optional<KN_LineResult> run(bool green, const std::function<void(KN_Status)>& report) {
    how_ = {.green = green, .splits = may_split()};
    for (;;) {
      // Made anew for each attempt, so that a refusal is judged together with the failure of the
      // same attempt.
      const KN_RefusalWatch watch;
      try {
        return attempt();
      } catch (...) {
        status_ = KN_Exception_Status();
      }
      log_status();
      if (watch.host_refused() || !is_mendable()) {
        log_no_recovery();
        report(status_);
        throw status_;
      }
      if (!prepare_retry()) return give_up();
    }
  }

 private:
  KN_Mbr box() { return KN_Shape_Get_Envelope(line_.shape.feature().shape); }

  // Where a line meets itself it has no two sides to tell apart. Other lines are tested only for
  // the statistics.
  bool may_split() {
    const bool splits = op_.options.one_sided() && !op_.to_lines;
    const bool counts = KN_Log_Enabled() && (on_track_ || run_.green_first());
    if (!splits && !counts) return false;
    KN_WorkImage image(context_, op_.graph, KN_FTYPE_LINE);
    KN_Buffer_Load_Feature(image, op_.source, line_.shape.feature());
    const bool meets_itself = KN_Overlay_Check_Single_Input(*image);
    context_.buffer.stats.self_intersecting += meets_itself;
    return splits && !meets_itself;
  }

  std::optional<KN_LineResult> attempt() {
    // Each attempt starts from the line's unchanged values, so nothing adjusted for an earlier one
    // carries over.
    KN_BufferValues values = line_.values;
    if (line_.has_own_values) KN_Buffer_Adjust_Chord_Height(op_.graph, context_, values);
    KN_BufferPass pass{.zone = zone_, .only_grows = true};
    // The factor is applied to a copy of the zone, so retries do not add up: with a zone factor of
    // 1, the factors 0.5 and 2 give 0.5 and then 2, not 1.
    pass.zone.tolerance_factor *= how_.tolerance_factor;
    values = KN_Buffer_Set_Up_Feature(op_.graph, context_, pass, line_.shape.feature(), values,
                                      !how_.green);
    // Stored before the attempt can throw, because give_up measures the line against it.
    tolerance_ = values.tolerance;
    std::optional<KN_LineResult> result = run_.attempt(run_, context_, line_, values, how_);
    if (result) result->tolerance = tolerance_;
    return result;
  }

  bool is_mendable() const {
    return on_track_ ? std::ranges::count(kRetriedOnTracks, status_.code)
                     : KN_Buffer_Line_May_Recover(status_);
  }

  // False when no way is left.
  bool prepare_retry() {
    if (on_track_)
      KN_Log_Print(KN_Log_Stream_If_Enabled(), "Recovery for feature/run %" PRId64 " Status %d\n",
                   line_.id, status_.code);
    // Changing to the green pass uses up no retry. Lines that are finished by themselves skip this
    // step and go straight to the table.
    if (!how_.green && !run_.finishes_each()) {
      how_.green = true;
    } else if (retries_.empty()) {
      return false;
    } else {
      log_retry(retries_.front());
      take(retries_.front());
      retries_ = retries_.subspan(1);
    }
    return true;
  }

  // Mirror and tolerance are changed for one attempt.
  void take(const Retry& retry) {
    how_.mirrored = retry.mirrored;
    how_.tolerance_factor = retry.tolerance_factor;
    // Once set, this stays set for the attempts that follow.
    how_.no_clean |= retry.no_clean;
  }

  std::nullopt_t give_up() {
    log_no_recovery();
    if (on_track_) return std::nullopt;
    const KN_Mbr extent = box();
    const double size = std::max(extent.xmax - extent.xmin, extent.ymax - extent.ymin);
    if (!run_.no_split && size >= kTinyLine * tolerance_) throw status_;
    KN_Log_Print(KN_Log_Stream_If_Enabled(), "%s Dropout Feature %" PRId64 "\n",
                 run_.no_split ? "SingleZone" : " General", line_.id);
    return std::nullopt;
  }

  void log_status() const {
    if (on_track_)
      KN_Log_Print(KN_Log_Stream_If_Enabled(), "Status %d/%d\n", status_.kind, status_.code);
    else
      KN_Ignore(KN_Operation_Failed(status_, {}));
  }

  void log_retry(const Retry& retry) const {
    if (on_track_)
      KN_Log_Print(KN_Log_Stream_If_Enabled(), "%s retry -- %s\n", retry.ordinal, retry.change);
    else
      KN_Log_Print(KN_Log_Stream_If_Enabled(), "%s retry feature %" PRId64 " -- %s\n",
                   retry.ordinal, line_.id, retry.change);
  }

  void log_no_recovery() const {
    if (on_track_)
      KN_Log_Print(KN_Log_Stream_If_Enabled(), "No Recovery for %" PRId64 "\n", line_.id);
  }

  const KN_LineRun& run_;
  KN_BufferOperation& op_;
  KN_Context& context_;
  const KN_BufferZone& zone_;
  KN_BufferLine& line_;
  // Has to be declared before retries_, whose initializer reads it, and after op_ and context_,
  // from which it is set.
  const bool on_track_ = &context_ != &op_.context;
  std::optional<KN_LentExtent> transformed_;

  // A view of the constant table that shrinks from the front as retries are used.
  std::span<const Retry> retries_ =  // that are left
      on_track_ ? std::span<const Retry>(kTrackRetries) : kRetries;
  KN_LineTry how_{};
  KN_Status status_ = KN_OK;  // of the last attempt
  double tolerance_ = 0;
};

}  // namespace

bool KN_Buffer_Line_May_Recover(KN_Status status) {
  return std::ranges::count(kRetried, status.code);
}

std::optional<KN_LineResult> KN_Buffer_Line_With_Recovery(
    const KN_LineRun& run, KN_Context& context, const KN_BufferZone& zone, KN_BufferLine& line,
    bool green, const std::function<void(KN_Status failure)>& report) {
  return Recovery(run, context, zone, line).run(green, report);
}
