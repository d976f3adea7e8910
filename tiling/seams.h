#pragma once

// The end of a tiled operation: the pieces that its tiles have staged (KN_Seam_Add_Piece) are
// joined, key by key, and written. A driver
//
//   makes a KN_SeamImage in its slot 2 and runs its tiles
//   for each store:  if (KN_Seams_Finish(...))
//                      groups line pieces or pre-integrates points, where it does
//                      KN_Seams_Dissolve or KN_Seams_Dissolve_PRL
//
// The seam image's channel cache is the current one throughout. Failures are thrown, those of the
// seam run with kind 3.

#include <functional>
#include <initializer_list>

#include "operations/frame.h"
#include "tiling/base/output_store.h"
#include "tiling/base/tile_tree.h"

// An empty seam image in the current channel cache of the graph's context, with the tables of the
// kinds, a table for rows and its two stores.
struct KN_SeamImage {
  KN_TileOutputStore stores[2];
  const KN_BlockPtr<KN_ClassImage> image;

  KN_SeamImage(KN_Graph& graph, std::initializer_list<KN_FTYPE> kinds);
};

// After the last tile: flattens and counts store 1 or 2, finishes the tables and answers whether
// the store has a piece. If not, both steps of a dissolve are reported as done. Given the tree of a
// run on tracks, the pieces of a key are put in the order in which one track would have made them.
bool KN_Seams_Finish(KN_ClassImage& seam, int32_t store = 1, const KN_TileTree* tracked = nullptr);

// The same for a store that a region merge has flattened, whose pieces keep their own rows.
bool KN_Seams_Finish_Flattened(KN_ClassImage& seam, int32_t store = 1);

struct KN_SeamDissolve {
  KN_ClassImage& seam;  // finished, its store flattened
  KN_FTYPE kind;
  int32_t store = 1;  // tracks take the first

  KN_Setup setup;                                                // with one layer, of the kind
  std::function<void(OverlayControlData& control)> adjust = {};  // after the set-up; may be empty

  // Writes the result (writers/seam_join.h); may load references into the writer's request first.
  // The writer has no memory cache, and its first image holds the rows of the pieces: the seam
  // image, or a track's copy of its share, which has no identifier map. On a track the second image
  // is the seam image, which may not be changed. The track is 0 in a sequential run.
  std::function<void(KN_ResultWriter& writer, int32_t track)> write;
};

// In one run on the caller's thread.
void KN_Seams_Dissolve(const KN_SeamDissolve& dissolve);

// Each of 1 to 10 tracks copies its share of the keys into a context of its own, and runs and
// writes there. Reports and fails as KN_Tracks_Run does.
void KN_Seams_Dissolve_PRL(const KN_SeamDissolve& dissolve, int32_t tracks);
