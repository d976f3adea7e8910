#pragma once

// The quadtree over which a tiled or chunked operation cuts its extent. It hands out tiles, the
// deepest first and within a level row by row from the south-west, and splits them on request.
// Neighbours share their edges bit for bit, and the outer edges are those of the extent.
//
// No tile is so narrow that its run would lose features: a tree starts above the level that it was
// asked for where that has no room, and locks a tile that cannot be split.
//
// Each event goes to the caller's stream, to the engine log and to the host's
// Graph_Output_Tile_Info, if that was registered when the tree was made; a host that refuses one
// gives KN_STATUS_NO_CURRENT_TILE. Missing memory gives KN_STATUS_BOOKKEEPING_MEMORY. The tree has
// no lock: tracks use it under KN_ActionLock.

#include <array>
#include <cstdio>
#include <deque>
#include <set>
#include <vector>

#include "host/run_status.h"
#include "runtime/context.h"

constexpr int32_t kDeepestStartLevel = 16;
constexpr int32_t kDeepestTileLevel = 30;

//              taken  in progress
//   waiting    no     no            with children: restored after a split that was in vain
//   handed out yes    yes           stays so when it is done
//   split      yes    no            has children
//   withdrawn  yes    no            has none
// Only the tree's functions change these two flags.
struct KN_Tile : KN_TileStatus {
  bool taken = false, in_progress = false;
  bool restored = false;
  int64_t feature = 0;  // an oversized area that is still to be cut up; children inherit it
  KN_Tile* parent = nullptr;
  std::array<KN_Tile*, 4> children{};  // south-west, south-east, north-west, north-east

  bool is_first_child() const { return parent && parent->children[0] == this; }
};

// The order in which tiles are handed out.
struct KN_TileOrder {
  bool operator()(const KN_Tile* a, const KN_Tile* b) const;
};

// Whose name the banner shows.
enum class KN_TiledOperation {
  Unnamed,
  Areas_Overlay_Chunked,
  Areas_Overlay,
  Points_Overlay_Areas,
  Points_Overlay_Lines,
  Lines_Overlay_Areas,
  Labeled_Areas,
  Dissolve,
  Subdivide,
  Get_Arcs,
  Integrate_And_Get_Arcs,
};

struct KN_TileTree {
  KN_Graph& graph;  // its context is the operation's
  FILE* log;        // the caller's; may be null
  KN_TiledOperation operation;
  int32_t start_level, bottom_level;       // tiles made at the bottom level are locked
  int32_t last_level = kDeepestTileLevel;  // whose tiles are too narrow to be split
  bool tells_host;

  KN_Mbr extent{};
  std::vector<double> x_edges, y_edges;  // of the top tiles
  std::deque<KN_Tile> tiles;             // tile n at n - 1, the top tiles first; they never move
  std::set<KN_Tile*, KN_TileOrder> waiting;

  // Prints the banner. The levels are at least 1.
  KN_TileTree(KN_Graph& graph, int32_t start_level, int32_t bottom_level, FILE* log,
              KN_TiledOperation operation);
  KN_TileTree(const KN_TileTree&) = delete;
  KN_TileTree& operator=(const KN_TileTree&) = delete;

  KN_Tile& tile(int32_t id) { return tiles[id - 1]; }
  const KN_Tile& tile(int32_t id) const { return tiles[id - 1]; }
};

// What is tiled for an extent: as much of it as the host's grid or the graph's extent has, but at
// least one tile. The box of a point or of an upright line has no ground of its own. An extent
// beyond both, where no data can be, and an empty one stay as they are.
KN_Mbr KN_Tiled_Ground(const KN_Graph& graph, const KN_Mbr& extent);

// Makes the tiles of the start level; on a deep one they are millions, so the host is asked now and
// then whether to go on. KN_STATUS_TILE_LEVELS for a start level above 16; in the first form also
// for one beyond the bottom level. OV_TOLERANCE_TOO_LARGE as from one run over the graph's extent.
void KN_TileTree_Create_Top_Tiles(KN_TileTree& tree, const KN_Mbr& extent);
void KN_TileTree_Create_Top_Tiles_PRL(KN_TileTree& tree, const KN_Mbr& extent);

// Drops all tiles and starts as a new tree, two levels deeper: with a banner, and with tile 1.
void KN_TileTree_Retile(KN_TileTree& tree);

// ---- Taking and splitting

// Hands out the next waiting tile; null when there is none. The quiet form is no event.
KN_Tile* KN_TileTree_Next_Tile(KN_TileTree& tree);
KN_Tile* KN_TileTree_Take_Next_Tile_Quiet(KN_TileTree& tree);

struct KN_SplitOptions {
  bool overloaded = false;  // the children are; else they take after the tile
  bool marked = false;      // the children get the split mark
  bool planned = false;     // not written to the engine log
};

// Gives a tile that was handed out four waiting children, whatever its lock and level say.
void KN_TileTree_Subdivide_Tile(KN_TileTree& tree, KN_Tile& tile,
                                const KN_SplitOptions& options = {});

// Two answers to a split that was in vain; KN_STATUS_NO_CURRENT_TILE for a tile without a parent.
// The first withdraws the tile and its siblings and lets their parent wait again, locked. The
// second locks all four and lets the tile wait again.
void KN_TileTree_Cancel_Subdivision(KN_TileTree& tree, KN_Tile& tile);
void KN_TileTree_Lock_Family(KN_TileTree& tree, KN_Tile& tile);

// For planning, without events. A withdrawn tile is never handed out again; a tile that is kept
// counts as handed out; releasing lets all that are handed out wait again.
void KN_TileTree_Withdraw_Tile(KN_TileTree& tree, KN_Tile& tile);
void KN_TileTree_Keep_Tile(KN_TileTree& tree, KN_Tile& tile);
void KN_TileTree_Release_Examined(KN_TileTree& tree);

// ---- Questions

// Whether a split has lessened the work, by the segment counts: KN_STATUS_SPLIT_IN_VAIN when the
// first child holds more than half of its parent's segments, or all four more than twice as many.
// Tiles that are overloaded, marked or at the top always pass.
KN_Status KN_TileTree_Check_Quarter_Progress(const KN_Tile& tile);
KN_Status KN_TileTree_Check_Children_Progress(const KN_Tile& tile, int64_t sibling_segments);

// The top tiles that a box meets or touches, counted from 0, each end excluded. The tile of a
// column and row is tiles[row * columns + column].
struct KN_TileRange {
  int32_t columns;
  int32_t first_column, end_column, first_row, end_row;
};
KN_TileRange KN_TileTree_Top_Range(const KN_TileTree& tree, const KN_Mbr& box);

// The tiles of all levels and states that a box meets or touches, in KN_TileOrder.
std::vector<const KN_Tile*> KN_TileTree_Tiles_Meeting(const KN_TileTree& tree, const KN_Mbr& box);

// How many tiles of each level were handed out and not split.
void KN_TileTree_Print_Summary(const KN_TileTree& tree);
