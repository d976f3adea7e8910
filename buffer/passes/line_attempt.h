#pragma once

// One attempt at the buffer of one line. The green pass takes the line part by part and finishes
// its buffer. The red pass, for full buffers with round ends, takes it in stretches, and leaves the
// dissolve to the zone where the work of many lines can share one.

#include <optional>

#include "buffer/connect/connect.h"
#include "buffer/passes/line_steps.h"

// A line of the zone's input, apart from the cache that it came from.
struct KN_BufferLine {
  int64_t id;
  KN_KeptShape shape;
  KN_BufferValues values;     // for the whole distance
  bool has_own_values;        // from its row, with a chord height that is not adjusted yet
  std::vector<int32_t> ends;  // how many lines meet at the start and end of each part, if known
};

// What one attempt does otherwise than another.
struct KN_LineTry {
  bool green;
  bool splits;  // a one-sided buffer by its line
  bool mirrored = false;
  bool no_clean = false;
  double tolerance_factor = 1;  // on top of the zone's
};

// States: buffers alone; or what waits for the pile, outlines or from tracks polygons; or outlines
// for a class of lines. All is empty when the line has vanished.
struct KN_LineResult {
  KN_KeptShapes buffers{};
  std::vector<KN_LineOutline> outlines{};
  KN_KeptShapes polygons{};
  double tolerance = 0;  // with which they are to be dissolved
};

struct KN_LineRun;

// Runs in the operation's context or in a track's, whose tolerance is set for the line's values in
// the zone. Nothing for a line without a stretch. Throws its failures.
using KN_LineAttempt = std::function<std::optional<KN_LineResult>(
    const KN_LineRun& run, KN_Context& context, KN_BufferLine& line, const KN_BufferValues& values,
    const KN_LineTry& how)>;

std::optional<KN_LineResult> KN_Buffer_Lines_Attempt(const KN_LineRun& run, KN_Context& context,
                                                     KN_BufferLine& line,
                                                     const KN_BufferValues& values,
                                                     const KN_LineTry& how);

// What stays the same for all lines of an operation.
struct KN_LineRun {
  KN_BufferOperation& op;
  const KN_LineConnection* connection;  // null when the lines were not connected
  bool uniform;                         // all lines have one distance
  bool no_split;                        // zones may not be halved
  KN_LineAttempt attempt;

  int32_t stretch_vertices = kStretchVertices;  // of the red pass

  bool green_first() const { return op.options.one_sided() || op.options.flat(); }

  // Every line is finished by itself.
  bool finishes_each() const { return !op.options.planar() || op.host_transforms || !uniform; }
};

// Copies a feature of the zone's input, after the host has transformed it. `given` are the
// operation's values, adjusted.
KN_BufferLine KN_Buffer_Take_Line(const KN_LineRun& run, KN_Feature& feature,
                                  const KN_BufferValues& given);

// Hands the buffers or outlines of a line, or without one those of the pile, to the operation's
// cache or to a class of lines: numbered, transformed back and with the line's row unless planar.
void KN_Buffer_Hand_Over(KN_BufferOperation& op, KN_LineResult& result, const KN_Feature* line);
