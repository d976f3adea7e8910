#pragma once

// A line whose buffer fails for the way its outlines happen to round is tried again in other ways:
//
//   in the operation's context   green in place of red, unless every line is finished by itself;
//                                mirrored; half the tolerance; twice; with its loops left in
//   on a track                   mirrored; half the tolerance, with its loops left in
//
// A one-sided buffer whose split fails stays unsplit. What the host has answered is never tried
// again.

#include "buffer/passes/line_attempt.h"

// Whether a failure of the engine is one of those, in the operation's context.
bool KN_Buffer_Line_May_Recover(KN_Status status);

// Buffers a line by the zone's share of its distance. Nothing when the line is dropped: it has no
// stretch, or every attempt has failed and it is tiny, on a track, or in a zone that may not be
// halved. Else the last failure is thrown. A failure that no attempt can mend is thrown at once,
// after `report` has been told of it.
std::optional<KN_LineResult> KN_Buffer_Line_With_Recovery(
    const KN_LineRun& run, KN_Context& context, const KN_BufferZone& zone, KN_BufferLine& line,
    bool green, const std::function<void(KN_Status failure)>& report);
