#pragma once

// Whether a shape whose envelope meets a tile really reaches it. The tests only spare work: a
// feature too many costs a tile nothing, while one too few is lost. So touching counts.

#include "runtime/context.h"

// Whether an area has a point in common with the closed rectangle. May make a run on the context,
// which must be the calling thread's. A malformed shape is answered as KN_Shape_Read_Layout throws
// it, curves as KN_STATUS_SHAPE_CURVES, and a host that ends the run with its status.
KN_Status KN_Shape_Area_Meets_Rectangle(KN_Graph& graph, KN_Context& context, const int32_t* shape,
                                        const KN_Mbr& rectangle, bool& meets);

// Whether a line, an outline or a point has a point in common with the rectangle's border. Throws
// as KN_Shape_Read_Layout does.
bool KN_Shape_Crosses_Rectangle_Boundary(const int32_t* shape, const KN_Mbr& rectangle);

// Whether a line or an outline runs on inside the rectangle for more than a length. Throws as
// KN_Shape_Read_Layout does.
bool KN_Shape_Stays_In_Rectangle(const int32_t* shape, const KN_Mbr& rectangle, double length);
