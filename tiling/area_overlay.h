#pragma once

// What the tiled and the chunked overlay of areas with areas have in common.
//
// No tile can tell a gap from the outside, so to fill gaps each stages the ground that its result
// covers. The holes in the union of all that ground are the gaps.

#include "tiling/dispatch.h"
#include "writers/area_overlay.h"

// A call whose classes and options are checked.
struct KN_AreaOverlay {
  KN_Class &input, &overlay, &output;
  KN_OverlayOptions options;
  int32_t start_level, bottom_level;

  KN_Graph& graph() const { return *input.graph; }
  KN_Context& context() const { return *graph().context; }
  bool fills_gaps() const { return options.gaps == KN_OPTION_GAPS_FILL; }
  KN_AreaWalk walk() const { return {options.planar(), options.multi_part(), fills_gaps()}; }
  int32_t output_number() const;  // of the output class in its graph
};

// Checks a call with these options in place of its own. Its levels are raised to the least one.
// Throws as KN_Required, KN_Require_Kind and KN_Choose_Overlay_Options do.
KN_AreaOverlay KN_Check_Area_Overlay(const KN_TiledCall& call, const KN_OverlayOptions& given,
                                     int32_t least_level);

// An image for areas, open in the current channel cache.
KN_BlockPtr<KN_ClassImage> KN_New_Area_Image(const KN_AreaOverlay& job);

// Whether an image, which may be null, has an area.
bool KN_Holds_Areas(const KN_ClassImage* image);

// Where the ground is staged; null unless gaps are filled.
KN_BlockPtr<KN_ClassImage> KN_New_Ground_Image(const KN_AreaOverlay& job);

// Adds the gaps to the output class.
void KN_Write_Gaps(const KN_AreaOverlay& job, KN_ClassImage* ground);
