#pragma once

// What the engine's grid allows: tolerances and conversion parameters of an extent or a scale.
//
// `precision` is 40, 41 or 55 (KN_OPTION_PRECISION_...); anything else gives {2, 105}. An extent
// without width gives {3, 88}, one without height {3, 89}, a null pointer {2, 3}. Unless a function
// says otherwise, a failure writes nothing.

#include "glenvor/records.h"

// The smallest tolerance that operations on this extent can work with. {3, 198} when even that one
// exceeds a fifth of the extent; it is written all the same.
KN_API KN_Status KN_Mbr_Get_Minimum_Tolerance(const KN_Mbr* extent, KN_OPTION precision,
                                              double* tolerance);

// The largest tolerance that makes sense: 100,000 times the smallest, or a fifth of the width.
KN_API KN_Status KN_Mbr_Get_Maximum_Tolerance(const KN_Mbr* extent, KN_OPTION precision,
                                              double* tolerance);

// The smallest tolerances at a scale, in grid units for each coordinate unit. {3, 247} and {3, 248}
// for a scale that is not above 0.
KN_API KN_Status KN_Get_Minimum_XYTolerance(double xy_scale, double* tolerance);
KN_API KN_Status KN_Get_Minimum_ZTolerance(double z_scale, double* tolerance);

// Scales and false origins for a graph that holds data of this extent: `false_x` is the x_origin of
// KN_GraphParams. An empty Z or M range (its maximum not above its minimum) gives a scale of 0.
KN_API KN_Status KN_GetFenwoldConvParamsFromExtents(KN_OPTION precision, const KN_Mbr* extent,
                                                    double zmin, double zmax, double mmin,
                                                    double mmax, double* xy_scale, double* false_x,
                                                    double* false_y, double* z_scale,
                                                    double* false_z, double* m_scale,
                                                    double* false_m);
