#pragma once

// What the engine's grid allows: tolerances and conversion parameters of an extent or a scale.
//
// `precision` is a KN_OPTION_PRECISION_...; anything else gives KN_STATUS_BAD_PRECISION. An extent
// without width gives OV_EXTENT_X_EMPTY, one without height OV_EXTENT_Y_EMPTY, a null pointer
// KN_STATUS_NULL_ITEM. Unless a function says otherwise, a failure writes nothing.

#include "glenvor/records.h"

// The smallest tolerance that operations on this extent can work with. OV_TOLERANCE_TOO_LARGE when
// even that one exceeds a fifth of the extent; it is written all the same.
KN_API KN_Status KN_Mbr_Get_Minimum_Tolerance(const KN_Mbr* extent, KN_OPTION precision,
                                              double* tolerance);

// The largest tolerance that makes sense: 100,000 times the smallest, or a fifth of the width.
KN_API KN_Status KN_Mbr_Get_Maximum_Tolerance(const KN_Mbr* extent, KN_OPTION precision,
                                              double* tolerance);

// The smallest tolerances at a scale, in grid units for each coordinate unit.
// OV_XY_SCALE_NOT_POSITIVE and OV_Z_SCALE_NOT_POSITIVE for a scale that is not above 0.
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
