#pragma once

// The general way to buffer an area, for all that the red pass cannot do. The outlines of its rings
// are dissolved into a band along its boundary, and an overlay of area and band then grows or
// shrinks the area, or keeps the half of the band that lies outside or inside it.

#include "buffer/passes/steps.h"

// Adds the buffer, if anything is left of it, to the operation's: with the area's row, transformed
// back by the host, and noted under its input feature. `given` are the operation's values. Throws
// KN_STATUS_BUFFER_SOURCE and KN_STATUS_BUFFER_SOURCE_READ when a later zone of a band does not
// find its input feature.
void KN_Buffer_Dissolve_Run(KN_BufferOperation& op, KN_BufferPass& pass, KN_WorkImages& images,
                            const KN_Feature& area, const KN_BufferValues& given, bool no_clean);
