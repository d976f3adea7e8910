#pragma once

// Layers from text tables. A row is a vertex: whole numbers between blanks, X and Y on the grid
// already. Rows that follow each other in one line, chain or ring make its segments. Blank lines
// and further columns are passed over.
//
// The readers take a layer's index. They throw OV_TEXT_OPEN for a file that cannot be read, a row
// with too few whole numbers or a polygon that is not closed, another OV_TEXT_... for a number that
// is too large, OV_X_OUT_OF_RANGE or OV_Y_OUT_OF_RANGE.

#include "ovproc/base/work_area.h"

// Line, X, Y, left layer, right layer. The layers are those of the segment that ends at the row.
void KN_Input_Read_Text_Segments(OvWorkArea& work, int32_t layer);

// Chain, left polygon, right polygon, X, Y. Polygon 1 is the outside.
void KN_Input_Read_Table_CX(OvWorkArea& work, int32_t layer);

// Polygon, ring, chain, adjacent polygon, X, Y. The polygon lies on the right.
void KN_Input_Read_Table_PX(OvWorkArea& work, int32_t layer);
