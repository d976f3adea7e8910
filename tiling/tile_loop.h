#pragma once

// The one loop over the tiles of a tree, on the caller's thread or on tracks. It takes a tile, runs
// it, logs and catches its failure, and acts on the code as the driver's rules say: the tile is
// done, is split, or runs again locked. Any other code is thrown, and so is every failure of a run
// that has handed something over (KN_TileStatus) and every wish to split a tile of level 30. So the
// loop always ends, and no result comes twice.
//
// Before a tile the host is asked whether to go on, when 250 ms have passed.

#include <functional>
#include <optional>
#include <vector>

#include "tiling/base/tile_tree.h"

// Which codes a driver takes as a wish to split; the table is in tile_loop.cpp.
enum class KN_TileRules {
  Areas_Overlay,  // the only one that may start the tree anew, two levels deeper
  Chunks,         // chunked overlay and relates, integrations, points with lines
  Lines_Overlay_Areas,
  Lines_Overlay_Lines,
  Points_Overlay_Areas,
  Get_Arcs,
  Integrate_And_Get_Arcs,
  Labeled_Areas,
  Dissolve,
  Subdivide,
  Area_And_Line_Tracks,
  Point_Tracks,
};

// What the tile class gets for a finished tile, with the attributes TILENUMBER and ISMASK.
struct KN_TileOutlines {
  std::optional<KN_Mbr> outline;   // none: the tile class gets nothing
  std::vector<int32_t> mask = {};  // a shape buffer; may be empty
};

// ---- On the caller's thread

struct KN_TileSteps {
  // Throws its failure. Afterwards the channel cache that was current before is current again. A
  // tile that is done by its code, without a result, has its extent as outline.
  std::function<KN_TileOutlines(KN_Tile& tile)> run;

  std::function<void(KN_Tile& tile)> after_done = {};   // before the outlines; may be empty
  std::function<void(KN_Tile& tile)> after_split = {};  // the tile has its children; may be empty
  KN_Class* tile_class = nullptr;
};

// Runs all waiting tiles. The driver has made the top tiles, and prints the summary.
void KN_Tiles_Run(KN_TileTree& tree, KN_TileRules rules, const KN_TileSteps& steps);

// ---- On tracks

struct KN_TrackSteps {
  // Runs under no lock, on a fresh private context whose slot 1 is made (KN_TrackContext) and on a
  // copy of the tile's status. Throws its failure.
  std::function<void(KN_Context& context, int32_t track, KN_TileStatus& tile)> run;

  // Under KN_ActionLock, before any track can take a child. May be empty.
  std::function<void(KN_Tile& tile)> after_split = {};

  // When the track finds no more tile. May be empty.
  std::function<void(int32_t track)> at_end = {};
};

// The same loop on each of `tracks` tracks, with the report and the failure of KN_Tracks_Run. A
// track ends when it finds no waiting tile.
void KN_Tiles_Run_PRL(int32_t tracks, KN_TileTree& tree, KN_TileRules rules,
                      const KN_TrackSteps& steps);

// Writes "--Tile Action Track %d <action> Tile %d --" to the engine log, while logging is on.
void KN_Track_Log_Tile_Action(int32_t track, const char* action, int32_t tile);
