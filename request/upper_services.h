#pragma once

// Services of a run that belong to subsystems above this one: tiles, relations, validation. Every
// request names them, so they are declared here and defined there.

#include "glenvor/request.h"

struct KN_TileOutputStore;

// Where the outline of a piece crosses a border between two tiles. A border without a tile behind
// it has minus the side as its lower tile.
struct KN_TileCrossing {
  int32_t low_tile, high_tile;
  int32_t side;  // of `tile`: 1 west, 2 north, 3 east, 4 south
  int32_t piece, tile;
  int64_t position;  // on the grid, along the border
  int32_t end;       // 1 the lower, 2 the upper crossing of the piece on this side
};

// False when the merge does not hold the crossing.
bool KN_RegionMerge_Move_Edge(KN_RegionMerge& merge, const KN_TileCrossing& crossing,
                              int64_t position);

// False when the store has no such piece.
bool KN_TileOutputStore_Find_Piece(KN_TileOutputStore& store, int32_t piece, int32_t& first,
                                   int32_t& second);

// Throws KN_STATUS 247 for a feature that the set does not hold.
void KN_RelationSet_Report_Pair(void* relations, int32_t layer, int32_t layer_type, int32_t feature,
                                int32_t point_mode);

// Pieces of the tile output store of an image: 1 pages them, 2 looks one up. 289 for no such piece,
// 334 for no such operation.
int32_t KN_IdTable_Action(void* image, int32_t operation, uint32_t id, uint32_t* first,
                          uint32_t* second);

// Checks one topology rule at one element; 201 for a rule of no known type.
int32_t KN_Rule_Check_Dispatch(OvWorkArea* work, int32_t rule, int32_t operation, OvClassList* a,
                               OvClassList* out, OvClassList* b, OvTripleSet* pairs);
