#pragma once

// One tile of an overlay of areas, lines or points, from its input to its writer. Both classes are
// loaded into images of their own and the tile's rectangle into a third, which confines the run. A
// tile whose input can give no result under the overlay's type ends without a run.
//
// Where a line runs along a border, the tile looks once more at a strip across it, and hands what
// it finds to the seam as spare pieces (writers/tiled_elements.h).
//
// A driver describes its run once and gives the steps made of it to the tile loop. They refer to
// the description, and throw their failures for the loop to judge.

#include <functional>
#include <optional>

#include "operations/options.h"
#include "request/reference_loader.h"
#include "tiling/tile_input.h"
#include "tiling/tile_loop.h"

struct KN_TileRun {
  KN_Class &input, &overlay;
  KN_OverlayOptions options;  // as chosen

  KN_TileLoader loader = KN_TileLoader::Plain;
  bool union_needs_input = false;  // overlay features alone give no result

  // The frame has the borders of the neighbouring tiles too, as far as the tile sees them.
  bool frames_neighbours = false;

  // A single tile with fewer than 100 segments is cut at the graph's extent, not at its own.
  bool small_runs_take_all = false;

  KN_Setup setup;
  std::function<void(OverlayControlData& control)> adjust = {};  // after the set-up; may be empty
  std::optional<KN_Refs> refs = {};  // none: the writer finds the sources itself

  // Indexes the references if it needs to, and writes. The writer's images are input, overlay and
  // `seams`, its output image is `gaps`. The first image has the tile's status and the stores of
  // the seam image. The track is 0 in a sequential run.
  std::function<void(KN_ResultWriter& writer, int32_t track)> write;

  // The operation's; each may be null.
  KN_ClassImage *seams = nullptr, *gaps = nullptr;
  KN_MemoryCache* memory_cache = nullptr;
};

// With input from the host. Each tile runs in slot 1, which must be free.
KN_TileSteps KN_Tile_Run_Steps(const KN_TileRun& run, KN_Class* tile_class);

// With input that was fetched up front and assigned to the tiles. A split hands it down.
KN_TrackSteps KN_Tile_Run_Steps_PRL(const KN_TileRun& run, KN_CachedInput& cached);

// ---- For the tiles of other operations

// A finished image in the current channel cache whose only area is the rectangle, at the lowest
// rank.
KN_BlockPtr<KN_ClassImage> KN_Tile_Frame_Image(KN_Context& context, KN_Graph& graph,
                                               const KN_Mbr& frame);

// KN_Run_Setup for a finished image that points to its tile, with one of the services of
// host/run_status.h. Frame and memory cache may be null.
KN_BlockPtr<KN_OverlayRequest> KN_Tile_Run_Setup(KN_Setup setup, KN_ClassImage& image,
                                                 KN_ClassImage* frame, KN_DistressHook classify,
                                                 KN_MemoryCache* memory_cache);
