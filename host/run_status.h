#pragma once

// What becomes of a run that reports a memory or size failure, where the operation could divide its
// work. An operation puts one of these services in the place of the request's distress hook. The
// answer is 0 to go on, KN_RUN_DIVIDE, KN_RUN_OVERLOADED, or the code itself to fail.

#include <cstdint>

constexpr int32_t KN_RUN_DIVIDE = 227;      // divide the tile and run its parts
constexpr int32_t KN_RUN_OVERLOADED = 286;  // run the tile again on a coarser grid

// What a parallel track knows of the tile that it runs.
struct KN_TileStatus {
  bool bottom_level = false;   // too small to be divided
  bool grid_overload = false;  // made from an overloaded tile
  bool locked = false;         // not to be divided again
};

int32_t KN_Service_Chunk_Status(int32_t code, void* image);      // chunks of a relate or integrate
int32_t KN_Service_Batch_Status(int32_t code, void* image);      // tracks of a batched clip
int32_t KN_Service_Track_Status(int32_t code, void* image);      // parallel tracks, each on a tile
int32_t KN_Service_Subdivide_Status(int32_t code, void* image);  // subdividing with tiles
int32_t KN_Service_Tiled_Status(int32_t code, void* image);      // clips and dissolves with tiles
