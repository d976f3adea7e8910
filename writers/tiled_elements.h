#pragma once

// The sink through which the writers of lines and points (element_overlay.h, line_overlay.h) serve
// a tile. A feature that may go on in another tile, or come from it once more, is staged in the
// seam image (KN_Seam_Add_Piece); the others are final. That is so for
//
//   a single part   when its shape leaves the tile's inner box
//   multi parts     when a source does; only lines are asked, and for points that come from
//                   points only those
//
// and never in a tile that is the whole extent. Of a run that gives spares only the lines for the
// seam count. The writer is that of a tile run (tile_run.h).

#include "tiling/base/output_store.h"
#include "writers/element_overlay.h"

struct KN_TileOutput {
  KN_Class& cls;
  KN_FTYPE kind;
  bool multi_part;
  std::array<KN_FTYPE, 2> layers;  // the kinds of the two input classes
  int32_t store;                   // of the seam image: 1 or 2
  bool turns_tags;                 // a line that is assembled backwards has its tags exchanged
  KN_FeatureSink add;              // takes the final features
};

// Calls write(sink) after KN_Write_Start. Throws KN_STATUS_CLASS_NOT_IN_GRAPH for a class that the
// graph does not list, KN_STATUS_NO_CURRENT_TILE without a tile, and KN_STATUS_NO_SUCH_FEATURE for
// a source that is in no image.
void KN_Write_Tile_Elements(KN_ResultWriter& writer, const KN_TileOutput& output,
                            const std::function<void(const KN_ElementSink& sink)>& write);

// On a track: numbers a point or multipoint and keeps it in the store (KN_Track_Add_Point).
KN_FeatureSink KN_Sink_Delay_Points(KN_Class& cls, KN_TileFeatureCache& delayed);

// The same without a lock, for a store that one track has to itself and that numbers its points.
KN_FeatureSink KN_Sink_Keep_Points(KN_Class& cls, KN_TileFeatureCache& own);
