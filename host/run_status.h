#pragma once

// What a run knows of its tile, and what becomes of a run that reports a memory or size failure
// where the operation could divide its work.

#include "glenvor/records.h"

// All that loaders, set-ups, classifiers and writers know of a tile. They find it in the first
// image of their run: the tile's own record in a sequential run, a copy on a track.
struct KN_TileStatus {
  int32_t id = 0;  // from 1, in the order in which the tree made its tiles
  KN_Mbr extent{};
  int32_t level = 1;            // of 2^(level - 1) columns and rows
  int32_t levels_left = 0;      // down to the bottom level; negative below it
  int32_t column = 1, row = 1;  // from 1 in the west and the south

  bool grid_overload = false;  // it was split, or comes from an overloaded tile
  bool locked = false;         // its run is not to ask for a split while it can go on
  bool split_mark = false;     // to be split once more without a run
  bool whole_extent = false;   // the only tile there is: nothing of it goes to the seams

  // Written by the loaders of an overlay of lines: which classes run so long and so closely along a
  // border that each of the two tiles there may leave a line to the other.
  struct Alongside {
    bool input = false, overlay = false;
  };
  Alongside west = {}, south = {};

  // What the run finds should come from another tile too, and counts only if it does not.
  bool gives_spares = false;

  // Written by the run.
  int32_t segments = 0;      // of its input
  bool handed_over = false;  // a result has left the run, even if it was refused: never run again

  bool bottom_level() const { return levels_left == 0; }
};

// To be called before a result of a run goes to the host or to a place where it outlives the run.
// Does nothing for an image without a tile.
void KN_Tile_Note_Output(const KN_ClassImage& image);

// An operation puts one of the services below in the place of the request's distress hook. The
// answer is 0 to go on, one of these two, or the code itself to fail.
constexpr int32_t KN_RUN_DIVIDE = 227;      // divide the tile and run its parts
constexpr int32_t KN_RUN_OVERLOADED = 286;  // the same, for a tile that is far too heavy

int32_t KN_Service_Chunk_Status(int32_t code, void* image);      // sequential tiles and chunks
int32_t KN_Service_Batch_Status(int32_t code, void* image);      // tracks of a batched clip
int32_t KN_Service_Track_Status(int32_t code, void* image);      // parallel tracks, each on a tile
int32_t KN_Service_Subdivide_Status(int32_t code, void* image);  // subdividing with tiles
int32_t KN_Service_Tiled_Status(int32_t code, void* image);      // clips and dissolves with tiles
