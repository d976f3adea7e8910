#pragma once

// How an operation tells the host how far it has come, and asks whether to go on. A host that
// answers with a failure ends the operation: its status is thrown whole.

#include "runtime/context.h"

struct KN_ClassImage;

// Starts a cycle of steps. It ends by itself when all of them are done.
void KN_Progress_Set_Steps(KN_Context& context, KN_Graph* graph, int32_t steps);
void KN_Progress_Steps_Completed(KN_Context& context, int32_t steps);

// Ends the cycle wherever it stands, so that the next operation reports none of its steps.
void KN_Progress_End_Steps(KN_Context& context);

void KN_Progress_Reset_Sequence(KN_Context& context);
void KN_Progress_Add_Sequences(KN_Context& context, KN_Graph* graph, int32_t sequences);
void KN_Progress_Start_Sequence(KN_Context& context);

// Forgets the counts of features read and segments made.
void KN_Progress_Reset_Counters(KN_Context& context);

// Makes the steps of the next classes part of a longer series: they come after `done` other steps,
// and their total grows by `others`. Holds until the next cycle starts or the operation ends.
void KN_Progress_Place_Steps(KN_Context& context, int32_t done, int32_t others);

// How much of one class is processed. The final step is step 2 of 2 and is logged to a track's own
// log.
void KN_Progress_Report_Step(const KN_ClassImage& image, int32_t step, int32_t steps,
                             int32_t processed, int32_t total);
void KN_Progress_Report_Final_Step(FILE* log, const KN_ClassImage& image, int32_t processed,
                                   int32_t total);

// Lets the host stop the operation: at once, or only when it is time to ask (poll_interval.h).
// After the first change to a feature that the host had before, nothing asks until the operation
// ends, since half of the changes would leave a class without the ground of the others.
void KN_Interrupt_Check(const KN_ClassImage& image);
void KN_Interrupt_Poll(const KN_Context& context, const KN_Graph* graph);

// For an operation that goes on after such changes: all that belong together are stored, so the
// host may be asked again, until the next one.
void KN_Interrupt_Allow(KN_Context& context);

// ---- What the service hooks share with these: the host's answer is returned, not thrown.

// Counts the steps and reports them. Outside a cycle the host is not told; `logs_outside_cycle`
// writes the log lines all the same.
KN_Status KN_Progress_Advance(KN_Context& context, int32_t steps, bool logs_outside_cycle = false);

// Reports a step of the image's class, with lines in the given log.
KN_Status KN_Progress_Step(FILE* log, const KN_ClassImage& image, int32_t step, int32_t steps,
                           int32_t processed, int32_t total);

KN_Status KN_Interrupt_Ask(const KN_ClassImage& image);
KN_Status KN_Interrupt_Ask(const KN_Context& context, const KN_Graph* graph);

// The host's handle of a graph; null for no graph.
inline void* KN_Graph_Handle(const KN_Graph* graph) {
  return graph ? graph->handle : nullptr;
}
