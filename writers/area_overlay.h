#pragma once

// The results of overlays of areas with areas, as new features of an output class. Each carries one
// attribute row for each of its sources; the first two images of the writer are those of the
// layers.
//
// A planar result consists of polygons whose sources are loaded into the request
// (KN_Refs::Overlay); the multi-part form needs them indexed. In a result that is not planar each
// source has a region, which may consist of several polygons. "Single part" makes a feature of
// every polygon, "multi part" one of all polygons with the same sources, or of a region.

#include <span>

#include "writers/write_back.h"

void KN_Write_Areas_Overlay_Planar_SinglePart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Areas_Overlay_Planar_MultiPart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Areas_Overlay_NonPlanar_SinglePart(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Areas_Overlay_NonPlanar_MultiPart(KN_ResultWriter& writer, KN_Class& output);

// Either of the last two into a sink. Follows KN_Write_Start for the output class.
void KN_Write_Areas_Overlay_NonPlanar(KN_ResultWriter& writer, bool multi_part,
                                      const KN_FeatureSink& sink);

// Puts the polygons of a planar result into the writer's third image instead, as features of the
// class described. `cls` says which values they have.
void KN_Write_Areas_Clip_With_MBR(KN_ResultWriter& writer, KN_Class& cls,
                                  const KN_FeatureClass& staged);

// The polygons of a planar result that no reference names, as features without rows: its gaps.
void KN_Write_Areas_Overlay_Final(KN_ResultWriter& writer, KN_Class& output);

// Adds a row for each source of a polygon to the output feature.
void KN_Write_Load_Polygon_Attributes_Areas_Areas(KN_ResultWriter& writer, int32_t polygon);

// ---- The walks, for writers of tiles and chunks too. They follow KN_Write_Start.

struct KN_AreaWalk {
  bool planar, multi_part;

  // Record 1 is the outside, and polygon p is record p + 1: in tiles and chunks with filled gaps.
  bool starts_with_outside = false;
};

// Of layer 1, then of layer 2. The frame of a tile is no source.
using KN_AreaSources = std::span<const KN_SourceFeature>;

// Makes each feature that has sources, without rows, and gives them to take(), which releases it.
void KN_Write_Each_Area(KN_ResultWriter& writer, const KN_AreaWalk& walk,
                        const std::function<void(KN_AreaSources sources)>& take);

// Gives take() each record of a planar result that has no sources, ready to be assembled.
void KN_Write_Each_Gap(KN_ResultWriter& writer, bool starts_with_outside,
                       const std::function<void(int32_t record, const KN_ResultHeader&)>& take);

// Adds the rows of the sources to the output feature.
void KN_Write_Load_Area_Rows(KN_ResultWriter& writer, KN_AreaSources sources);
