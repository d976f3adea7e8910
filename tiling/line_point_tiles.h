#pragma once

// Overlays of lines and of points that are worked off tile by tile, with the seams joined
// afterwards.

#include "tiling/dispatch.h"

enum class KN_ElementOverlay {
  Lines_With_Areas,
  Lines_With_Lines,
  Points_With_Areas,
  Points_With_Lines,
  Points_With_Paths,
};

// Checks the kinds of the classes and the options first. Lines with lines also give points, and
// points with paths lines, to a second output; of the two outputs either may be null. Throws its
// failures and closes no class.
void KN_Elements_Overlay_Tiles_SEQ(KN_ElementOverlay overlay, const KN_TiledCall& call,
                                   KN_Class* second_output = nullptr);

// The same with areas, on 1 to 10 tracks.
void KN_Lines_Overlay_Tiles_PRL(int32_t tracks, const KN_TiledCall& call);
void KN_Points_Overlay_Tiles_PRL(int32_t tracks, const KN_TiledCall& call);
