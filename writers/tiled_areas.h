#pragma once

// The result of one tile of an overlay of areas, sequential or on a track. A feature that may go on
// in another tile is staged in the seam image, under the identifiers of its sources; any other is
// final.
//
// The writer is that of the tile run (tiling/tile_run.h), with the references of a planar run
// loaded, and indexed for multi-part features. Failures are those of writers/result_features.h.

#include "tiling/base/output_store.h"
#include "writers/area_overlay.h"

struct KN_TiledAreas {
  KN_Class& output;
  int32_t class_number;  // of the output class in its graph
  KN_OPTION type;
  KN_AreaWalk walk;  // with filled gaps the tile's ground goes to the writer's output image
  bool on_track;
  KN_FeatureSink add;  // takes the final features
};

void KN_Write_Areas_Overlay_Tiled(KN_ResultWriter& writer, const KN_TiledAreas& areas);

// ---- Shared with the chunks

// Gives the output feature the rows of its sources, and answers what the host calls them.
KN_SourceGroup KN_ResultWriter_Load_Polygon_Sources(KN_ResultWriter& writer,
                                                    KN_AreaSources sources);

// Adds the geometry of the output feature to an image, under a number of its own, and releases the
// feature.
void KN_Write_Stage_Geometry(KN_ResultWriter& writer, KN_ClassImage& image, int32_t class_number);

// Makes the output feature the ground that a result with filled gaps covers: the outside and the
// gaps, read backwards. False, and no feature, for an empty result.
bool KN_Write_Make_Ground(KN_ResultWriter& writer);
