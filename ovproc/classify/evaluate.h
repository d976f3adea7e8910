#pragma once

// What the loaded selection program says about segments and points. The program sees only which
// layers are present: a bit for each on either side of a segment, or one set for a point.

#include "ovproc/base/work_area.h"

// The program with the rules of the classification at hand.
struct OvSelection {
  const OvStatement* program;
  bool dissolves;             // segments of some layers may dissolve
  bool both_sides = false;    // a segment selected on one side is selected on both
  bool folds_layers = false;  // self lists hold layers above kFoldedLayers
};
OvSelection ov_classify_selection(const OvWorkArea& work);

// The layers of a list's entries; none for an absent list.
uint32_t ov_classify_layers(const OvClassList* list);

// The layers of all features on a segment, which decide whether it may dissolve; none when the
// program dissolves nothing.
uint32_t ov_classify_segment_mask(const OvSelection& selection, const OvClassRecord& classes);

// Hangs a dissolved segment on its left neighbour in the sweep, which bounds the piece that it now
// lies in.
void ov_classify_hang_piece(OvSegmentRecord& left, OvSegmentRecord& segment);

// Set the selected sides of a segment from its masks. A segment that dissolves, by its `layers`,
// has none and is hung on its left neighbour. In runs that keep all features, a segment whose right
// side is selected only for the sake of the left gets a kind that tells so.
void ov_classify_eval_area(const OvSelection& selection, OvSegmentRecord& left,
                           OvSegmentRecord& segment, uint32_t layers);
void ov_classify_eval_area_features(const OvSelection& selection, OvSegmentRecord& left,
                                    OvSegmentRecord& segment, uint32_t layers);

// The same for lines, which have their own layers on both sides and are hung nowhere. The tiled one
// sets the tile mark in place of the sides.
void ov_classify_eval_line_features(const OvSelection& selection, OvSegmentRecord& segment,
                                    uint32_t layers);
void ov_classify_eval_line_tiled(const OvSelection& selection, OvSegmentRecord& segment,
                                 uint32_t layers);

// Whether a classified line would be selected if it lay inside these layers as well.
bool ov_classify_selects_line_within(const OvSelection& selection, const OvSegmentRecord& segment,
                                     uint32_t within);

// Whether a segment that belongs to `layers` dissolves, given those that cover its sides.
bool ov_classify_dissolves(const OvSelection& selection, uint32_t left, uint32_t right,
                           uint32_t layers);

// Removes the features of dissolved layers from the sides of a segment inside the selection.
void ov_classify_strip_lists(KN_PoolSet& pools, const OvSelection& selection,
                             OvClassRecord& classes);

// Whether the program selects what belongs to these layers. Check first that it can: the check
// throws OV_DISSOLVE_POINT when it has statements that only segments can answer.
void ov_classify_check_for_points(const OvStatement* program);
bool ov_classify_eval_layers(const OvStatement* program, uint32_t layers);
