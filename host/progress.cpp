/*
 * Keeps the counts of steps and sequences in the context and passes them to the host's callbacks.
 * A cycle is opened with its total, advanced as steps complete, and closed by the advance that
 * reaches the total. Reports on a single class and requests to stop go through an image, whose
 * context and graph decide which callback and which counts are used. The functions that return a
 * status do the work, and thin wrappers throw it through KN_Check.
 */
#include "host/progress.h"

#include "host/callbacks.h"
#include "host/class_image.h"
#include "runtime/poll_interval.h"

void KN_Progress_Set_Steps(KN_Context& context, KN_Graph* graph, int32_t steps) {
  // Offsets outlive the end of a cycle and are cleared here, so KN_Progress_Place_Steps has to be
  // called after this.
  KN_Progress_Place_Steps(context, 0, 0);
  context.progress.graph = graph;
  context.progress.steps_total = steps;
  context.progress.steps_done = 0;
}

void KN_Progress_Steps_Completed(KN_Context& context, int32_t steps) {
  KN_Check(KN_Progress_Advance(context, steps));
}

void KN_Progress_End_Steps(KN_Context& context) {
  context.progress.steps_done = context.progress.steps_total = 0;
}

KN_Status KN_Progress_Advance(KN_Context& context, int32_t steps, bool logs_outside_cycle) {
  KN_ContextProgress& progress = context.progress;
  // Both values are copied before the cycle ends, since ending it sets them to 0: the last of 5
  // steps is still reported as 5/5. With no cycle open the total is 0, so the count is cleared at
  // once and does not pile up.
  const int32_t done = progress.steps_done += steps;
  const int32_t total = progress.steps_total;
  if (done >= total) KN_Progress_End_Steps(context);
  // Tested after the counting, so the cycle advances and ends even when the host takes no reports;
  // then nothing is logged either.
  if (!KN_Host_Has(context, KN_Callback::Process_Steps_Completed)) return KN_OK;

  const auto tell_host = [&] {
    return KN_Host_Call(context, KN_Callback::Process_Steps_Completed,
                        KN_Graph_Handle(progress.graph), done, total);
  };
  const bool in_cycle = total > 0;
  const KN_Status status = in_cycle ? KN_Host_Timed("kn_callback", tell_host) : KN_OK;
  // Logged only once the host has agreed to go on.
  if (status.ok() && (in_cycle || logs_outside_cycle) && KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(),
                 ".........................\nCompletion: %d/%d\n.........................\n", done,
                 total);
  return status;
}

void KN_Progress_Reset_Sequence(KN_Context& context) {
  context.progress.sequence = context.progress.sequences_total = 0;
}

void KN_Progress_Add_Sequences(KN_Context& context, KN_Graph* graph, int32_t sequences) {
  // Totals of several calls add up until the sequence is reset, while the graph is that of the
  // latest call.
  context.progress.sequences_total += sequences;
  context.progress.graph = graph;
}

void KN_Progress_Start_Sequence(KN_Context& context) {
  const KN_ContextProgress& progress = context.progress;
  // Counts even when no report follows, so later numbers stay right.
  const int32_t number = ++context.progress.sequence;
  if (number <= 0 || !KN_Host_Has(context, KN_Callback::Start_Sequence)) return;
  KN_Check(KN_Host_Timed("kn_callback", [&] {
    return KN_Host_Call(context, KN_Callback::Start_Sequence, KN_Graph_Handle(progress.graph),
                        number, progress.sequences_total);
  }));
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), "Sequence: %d/%d >>>\n", number, progress.sequences_total);
}

void KN_Progress_Reset_Counters(KN_Context& context) {
  KN_ContextCounts& counts = context.counts;
  counts.features_loaded = counts.processed = counts.segment_estimate = 0;
}

void KN_Progress_Place_Steps(KN_Context& context, int32_t done, int32_t others) {
  context.progress.step_offset = done;
  context.progress.step_total_offset = others;
}

void KN_Progress_Report_Step(const KN_ClassImage& image, int32_t step, int32_t steps,
                             int32_t processed, int32_t total) {
  KN_Check(KN_Progress_Step(KN_Log_Stream(), image, step, steps, processed, total));
}

void KN_Progress_Report_Final_Step(FILE* log, const KN_ClassImage& image, int32_t processed,
                                   int32_t total) {
  KN_Check(KN_Progress_Step(log, image, 2, 2, processed, total));
}

KN_Status KN_Progress_Step(FILE* log, const KN_ClassImage& image, int32_t step, int32_t steps,
                           int32_t processed, int32_t total) {
  const KN_Context& context = *image.context;
  if (!KN_Host_Has(context, KN_Callback::Progress_Call)) return KN_OK;
  // The log shows the step within the class, without the offsets of the series. With offsets 3 and
  // 4, step 2 of 2 is logged as 2/2, but the host is told 5 of 6.
  if (KN_Log_Enabled())
    KN_Log_Print(log,
                 "+++++++++++++++++++++++++++\nStep %d/%d Processed %d/%d\n"
                 "+++++++++++++++++++++++++++\n",
                 step, steps, processed, total);

  // A track has a context of its own, but its images belong to the operation's graph.
  const KN_ContextProgress& series = image.graph->context->progress;
  // Held until the host has answered.
  const auto turn = KN_Host_Turn();
  return KN_Host_Timed("kn_callback", [&] {
    return KN_Host_Call(context, KN_Callback::Progress_Call, image.graph->handle,
                        series.step_offset + step, series.step_total_offset + steps, processed,
                        total);
  });
}

void KN_Interrupt_Check(const KN_ClassImage& image) {
  KN_Check(KN_Interrupt_Ask(image));
}

void KN_Interrupt_Poll(const KN_Context& context, const KN_Graph* graph) {
  // The interval is tested first, so most calls in a tight loop can end without reaching the host.
  if (KN_Poll_Is_Due()) KN_Check(KN_Interrupt_Ask(context, graph));
}

void KN_Interrupt_Allow(KN_Context& context) {
  context.progress.changes_host = false;
}

KN_Status KN_Interrupt_Ask(const KN_ClassImage& image) {
  // Takes the image's own context, so for a track it is the track's changes_host that counts, not
  // that of the operation.
  return KN_Interrupt_Ask(*image.context, image.graph);
}

KN_Status KN_Interrupt_Ask(const KN_Context& context, const KN_Graph* graph) {
  // While this is set the answer is KN_OK without a call, for the direct check as well as the
  // poll.
  if (context.progress.changes_host) return KN_OK;
  if (!KN_Host_Has(context, KN_Callback::Interrupt_Call)) return KN_OK;
  const auto turn = KN_Host_Turn();
  return KN_Host_Timed("kn_interrupt", [&] {
    return KN_Host_Call(context, KN_Callback::Interrupt_Call, KN_Graph_Handle(graph));
  });
}
