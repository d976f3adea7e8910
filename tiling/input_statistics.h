#pragma once

// A look at the input before it is tiled. Areas that lie in heaps defeat tiles, since every tile
// then holds nearly all of them. A set of areas counts as such a heap when together they are larger
// than their envelope, or when they are much alike in size, width or shape.
//
// The tests read the features in an extent, or in the graph's without one, and pass over areas
// without width. They throw what the host answers, and KN_STATUS_NOT_A_POLYGON for a shape that is
// no area.

#include <vector>

#include "glenvor/operations.h"

// On samples of 1000 features of both classes: none, small sample or heavy.
// KN_STATUS_NOTHING_TO_MEASURE for a class without an area that has a width.
KN_OverlapStatus KN_Input_Stats_Heavy_Overlap_Test(KN_Class& input, KN_Class& overlay,
                                                   const KN_Mbr* extent);

// On a sample of 500, which must be full to count: none, heavy or no input.
KN_OverlapStatus KN_Input_Stats_Overlap_Test_PRL(KN_Class& input, const KN_Mbr* extent);

// Whoever looks at the boxes of areas takes no more, or those of a planet's buildings fill the
// memory.
constexpr std::size_t kMostSampledBoxes = 1'000'000;

// On all features, which must be more than 500 to count: none, heavy, no input or alike. Gives
// their boxes too, if they are wanted.
KN_OverlapStatus KN_Input_Stats_Overlap_Test_SEQ(KN_Class& input, const KN_Mbr* extent,
                                                 std::vector<KN_Mbr>* boxes = nullptr);

// More features than this that follow each other and look alike are taken for copies of one.
constexpr int32_t kMostAlikeFeatures = 100;

// ---- For the engine log, while logging is on

void KN_Print_Overlay_Options(KN_OPTION type, KN_OPTION planarity, KN_OPTION parts);

// Warns when the tolerance of the class's graph is less than six steps of its grid.
void KN_Tiling_Check_Tolerance_Ratio(const KN_Class& cls);
