#include "host/run_status.h"

#include "host/class_image.h"
#include "runtime/log.h"

namespace {

// A dissolve skips a level only where two are left, and while its tiles are few.
constexpr int32_t kLevelsToSkipOne = 2;
constexpr int32_t kDeepestLevelToSkipFrom = 6;

KN_TileStatus* tile_of(void* image) {
  if (!image) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_NULL_CLASS_IMAGE};
  return static_cast<KN_ClassImage*>(image)->tile_status;
}

bool above_bottom(const KN_TileStatus* tile) {
  return tile && !tile->bottom_level();
}

bool unlocked(const KN_TileStatus* tile) {
  return tile && !tile->locked;
}

// The warnings that come before memory ends: a run that is not divided goes on.
bool is_warning(int32_t code) {
  return code == OV_ALLOCATION_LIMIT || code == OV_ALLOCATION_LIMIT_LISTS;
}

// For all other codes. Without its segment count the tile's split cannot be found to be in vain.
int32_t failure_status(int32_t code, KN_TileStatus* tile) {
  const bool too_large =
      (code >= OV_TOO_MANY_HALF_SEGMENTS && code <= OV_TOO_MANY_RINGS) || code == OV_OUT_OF_MEMORY;
  if (!too_large || !above_bottom(tile)) return code;
  tile->segments = 0;
  return KN_RUN_DIVIDE;
}

int32_t chunk_status(int32_t code, KN_TileStatus* tile) {
  if (is_warning(code)) return unlocked(tile) ? KN_RUN_DIVIDE : 0;
  if (code == OV_OUT_OF_MEMORY && KN_Log_Enabled()) KN_Log_Print_Both("Status 3/%d\n", code);
  return failure_status(code, tile);
}

}  // namespace

void KN_Tile_Note_Output(const KN_ClassImage& image) {
  if (image.tile_status) image.tile_status->handed_over = true;
}

int32_t KN_Service_Chunk_Status(int32_t code, void* image) {
  return chunk_status(code, tile_of(image));
}

// A batch can always be divided, so its first warning is taken up.
int32_t KN_Service_Batch_Status(int32_t code, void* image) {
  KN_TileStatus* tile = tile_of(image);
  return code == OV_ALLOCATION_LIMIT && !tile ? KN_RUN_DIVIDE : chunk_status(code, tile);
}

int32_t KN_Service_Subdivide_Status(int32_t code, void* image) {
  KN_TileStatus* tile = tile_of(image);
  if (is_warning(code)) return 0;
  if (code == OV_OUT_OF_MEMORY) return above_bottom(tile) ? KN_RUN_DIVIDE : code;
  return failure_status(code, tile);
}

int32_t KN_Service_Tiled_Status(int32_t code, void* image) {
  KN_TileStatus* tile = tile_of(image);
  const bool skips_level = code == OV_ALLOCATION_LIMIT_LISTS && unlocked(tile) &&
                           tile->levels_left >= kLevelsToSkipOne &&
                           tile->level <= kDeepestLevelToSkipFrom;
  return skips_level ? KN_RUN_OVERLOADED : chunk_status(code, tile);
}

int32_t KN_Service_Track_Status(int32_t code, void* image) {
  KN_TileStatus* tile = tile_of(image);
  if (!tile) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_TILE};
  if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "Tile %d Status 3/%d\n", tile->id, code);
  if (!is_warning(code)) return failure_status(code, tile);
  if (tile->locked) return 0;
  return code == OV_ALLOCATION_LIMIT ? KN_RUN_DIVIDE : KN_RUN_OVERLOADED;
}
