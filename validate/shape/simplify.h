#pragma once

// The work behind KN_Shape_Simplify (glenvor/shapes.h). buffer/ may include this header.

#include "glenvor/shapes.h"
#include "validate/shape/workplace.h"

// For a line or polygon that has parts and no curves. Only reads the context, so it may be called
// in the midst of an operation. Throws KN_STATUS_SIMPLIFY_KIND for an unknown kind, and {3, status}
// when a run fails.
KN_SimplifiedShape KN_Shape_Simplify_Run(const KN_Context& context, const int32_t* shape,
                                         const int32_t* parentage, KN_STYPE kind, KN_OPTION option,
                                         double tolerance);
