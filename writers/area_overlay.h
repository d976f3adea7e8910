#pragma once

// The results of overlays of areas with areas, as new features of an output class. Each carries one
// attribute row for each of its sources; the first two images of the writer are those of the
// layers.
//
// A planar result consists of polygons whose sources are loaded into the request
// (KN_Refs::Overlay); the multi-part form needs them indexed. In a result that is not planar each
// source has a region, which may consist of several polygons. "Single part" makes a feature of
// every polygon, "multi part" one of all polygons with the same sources, or of a region.

#include "host/add_feature.h"
#include "writers/result_features.h"

void KN_Write_Areas_Overlay_Planar_SinglePart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Areas_Overlay_Planar_MultiPart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Areas_Overlay_NonPlanar_SinglePart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Areas_Overlay_NonPlanar_MultiPart(KN_ResultWriter& writer, KN_Class& output);

// Puts the polygons of a planar result into the writer's third image instead, as features of the
// class described. `cls` says which values they have.
void KN_Write_Areas_Clip_With_MBR(KN_ResultWriter& writer, KN_Class& cls,
                                  const KN_FeatureClass& staged);

// Add a row for each source of a polygon, or of an indexed one, to the output feature.
void KN_Write_Load_Polygon_Attributes_Areas_Areas(KN_ResultWriter& writer, int32_t polygon);
void KN_Write_Load_Run_Attributes_Areas_Areas(KN_ResultWriter& writer, const KN_Run& run);
