#include "host/run_status.h"

#include "host/class_image.h"
#include "runtime/locks.h"
#include "runtime/log.h"

namespace {

const KN_ClassImage& image_of(void* image) {
  if (!image) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_NULL_CLASS_IMAGE};
  return *static_cast<KN_ClassImage*>(image);
}

bool too_many_segments(int32_t code) {
  return code >= OV_TOO_MANY_HALF_SEGMENTS && code <= 154;
}

// A run that works on no tile cannot be divided: it ignores the warnings that come before memory
// ends, and fails with everything else.
int32_t undivided_status(int32_t code) {
  return code == OV_ALLOCATION_LIMIT || code == OV_ALLOCATION_LIMIT_LISTS ? 0 : code;
}

void log_out_of_memory(int32_t code) {
  if (code == OV_OUT_OF_MEMORY && KN_Log_Enabled()) KN_Log_Print_Both("Status 3/%d\n", code);
}

}  // namespace

int32_t KN_Service_Chunk_Status(int32_t code, void* image) {
  image_of(image);
  log_out_of_memory(code);
  return undivided_status(code);
}

// A batch can always be divided, so its first warning is taken up.
int32_t KN_Service_Batch_Status(int32_t code, void* image) {
  image_of(image);
  log_out_of_memory(code);
  return code == OV_ALLOCATION_LIMIT ? KN_RUN_DIVIDE : undivided_status(code);
}

int32_t KN_Service_Subdivide_Status(int32_t code, void*) {
  return undivided_status(code);
}

int32_t KN_Service_Tiled_Status(int32_t code, void*) {
  log_out_of_memory(code);
  return undivided_status(code);
}

int32_t KN_Service_Track_Status(int32_t code, void* image) {
  const KN_LockGuard host(KN_HostLock);
  const KN_ClassImage& track = image_of(image);
  if (track.tile == 0) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_TILE};
  if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "Tile %d Status 3/%d\n", track.tile, code);

  const KN_TileStatus* tile = track.tile_status;
  if (too_many_segments(code) || code == OV_OUT_OF_MEMORY)
    return tile && !tile->bottom_level ? KN_RUN_DIVIDE : code;
  const bool divisible = tile && !tile->locked;
  if (code == OV_ALLOCATION_LIMIT) return divisible ? KN_RUN_DIVIDE : 0;
  if (code == OV_ALLOCATION_LIMIT_LISTS) return divisible ? KN_RUN_OVERLOADED : 0;
  return code;
}
