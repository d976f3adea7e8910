#pragma once

// The first zone of a buffer of lines. Both passes buffer every line of the zone's input by the
// zone's share of its distance, and answer the identifiers of those that they have dropped.
// Failures that no other zone can mend go to the buffer log. All are thrown.

#include "buffer/passes/line_attempt.h"

// Line after line, reported as steps. With tracks, those draw the stretches of the red pass.
std::vector<int64_t> KN_Buffer_Lines_DoFeature(const KN_LineRun& run, KN_BufferPass& pass);

// Every track takes a line at a time through the green pass, until none is left or a track has
// failed. The buffers enter the cache in the order of the lines. Not for a host that transforms or
// a class of lines.
std::vector<int64_t> KN_Buffer_Lines_DoGreenZone(const KN_LineRun& run, KN_BufferPass& pass);
