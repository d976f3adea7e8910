#pragma once

// The last stage of a tiled overlay of lines or points: what the tiles have staged in a store of
// the seam image is joined and added to the output class. The store is finished (KN_Seams_Finish)
// and has pieces. Failures are those of KN_Seams_Dissolve and of the host.

#include "operations/options.h"
#include "tiling/seams.h"

// A point that several tiles have staged stays in the input of a seam run for the first of them
// alone. Throws as KN_ClassImage_PreIntegrate_Point_Groups does.
void KN_ClassImage_PreIntegrate_Points(KN_ClassImage& seam, int32_t store);

// On the caller's thread, with identifiers from the host. The store is 1 or 2: the paths of points
// on 3D lines lie in the second, and so do the crossings of lines.
void KN_Dissolve_Line_Seams_SEQ(KN_ClassImage& seam, KN_Class& output,
                                const KN_OverlayOptions& options, int32_t store);
void KN_Dissolve_Point_Seams_SEQ(KN_ClassImage& seam, KN_Class& output,
                                 const KN_OverlayOptions& options, int32_t store);

// The first store on tracks. Multi-part lines pass the parallel add, which may queue them; all
// points are kept in `delayed`.
void KN_DissolveLineTileBoundaries_PRL(KN_ClassImage& seam, KN_Class& output,
                                       const KN_OverlayOptions& options, knfeaturecache& queue,
                                       int32_t tracks);
void KN_DissolvePointTileBoundaries_PRL(KN_ClassImage& seam, KN_Class& output,
                                        const KN_OverlayOptions& options,
                                        KN_TileFeatureCache& delayed, int32_t tracks);
