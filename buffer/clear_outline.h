#pragma once

// The buffer of a feature whose outline plainly does not come near itself. Such an outline is the
// buffer already: a dissolve would only draw vertices together that lie within its tolerance, and
// start at the topmost one. Here that is done at once, without images and runs. Most streets,
// parcels and single points are so.

#include <optional>

#include "buffer/passes/tracks.h"

// What the outline and the dissolve of those values would give, with the context's tolerance.
// Nothing when in doubt; also for several parts, a globe, a host that transforms features, lines on
// tracks, and wherever Z, M, identifiers or parentage are kept.
std::optional<KN_KeptShape> KN_Buffer_Clear_Outline(const KN_BufferOperation& op,
                                                    const KN_Feature& feature,
                                                    const KN_BufferValues& values);

// The buffer of an area from the outlines of its rings, each along the side on which it ends: they
// may cross each other and themselves, and go into an image that is dissolved. Null when in doubt;
// also for an area that touches itself or is very large, a globe, a host that transforms features,
// and wherever Z, M, identifiers or parentage are kept. Arcs get numbers only if asked.
KN_BufferRun KN_Buffer_Dissolve_Rings(const KN_BufferOperation& op, const KN_Feature& area,
                                      const KN_BufferValues& values, bool labels_arcs,
                                      KN_WorkImage& image);

// Adds that buffer to the operation's, with the feature's row; `source` is as for KN_Buffer_Keep.
// Arcs have parentage only in the last zone. False when there is no such buffer.
bool KN_Buffer_Keep_Clear(KN_BufferOperation& op, const KN_Feature& feature,
                          const KN_BufferValues& values, const KN_Feature* source,
                          bool is_last_zone = true);
