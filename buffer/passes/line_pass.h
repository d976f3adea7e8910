#pragma once

// The first zone of a buffer of lines. Both passes buffer every line of the zone's input by the
// zone's share of its distance, and answer the identifiers of those that they have dropped.
// Failures that no other zone can mend go to the buffer log. All are thrown.

#include "buffer/passes/line_attempt.h"

// Line after line, reported as steps. With tracks, those draw the stretches of the red pass and
// share the dissolves of what piles up.
std::vector<int64_t> KN_Buffer_Lines_DoFeature(const KN_LineRun& run, KN_BufferPass& pass);

// Every track takes a line at a time, until none is left, the pile is full or a track has failed.
// What the lines give is taken up in their order. Not for a host that transforms or a class of
// lines.
std::vector<int64_t> KN_Buffer_Lines_DoGreenZone(const KN_LineRun& run, KN_BufferPass& pass);
