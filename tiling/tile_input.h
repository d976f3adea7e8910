#pragma once

// Loads the features of one tile or chunk into the class images of its run: from the host, or from
// a cache that was filled before the first tile.
//
// The loaders add the segments of what they take to the count of the images' context, and stop
// before the run would outgrow its memory: they throw KN_STATUS_MEMORY_ESTIMATE, or
// KN_STATUS_SPLIT_IN_VAIN when they find that the split which made the tile was in vain. A locked
// tile takes all there is. Failures of the host and of the images are thrown too. In every case the
// host has its feature and iterator back, and what was loaded stays in the images.
//
// The images' tables are open, unless it is said otherwise, and the input image, or the only one,
// points to the tile's status.

#include <functional>

#include "operations/frame.h"
#include "request/feature_cache.h"
#include "tiling/base/box_index.h"
#include "tiling/base/feature_cache.h"
#include "tiling/base/output_store.h"
#include "tiling/base/tile_index.h"

// ---- The memory guard

// Adds to the context's count of loaded segments, which stops at the largest integer.
void KN_Tile_Count_Segments(KN_Context& context, int64_t segments);

// KN_STATUS_MEMORY_ESTIMATE when the segments counted do not fit in memory and the image's tile is
// not locked. Throws KN_STATUS_NO_CURRENT_TILE for an image without a tile. On a track, which is
// one from 1 to 10, the limit is that of parallel tiles and the log the track's.
KN_Status KN_Tile_Memory_Guard(const KN_ClassImage& image, int32_t track = 0);

// Whether the split that made a chunk was in vain, since what its first child has loaded covers
// more than so many times the child's area. Never for chunks that are overloaded or marked.
bool KN_Chunk_Split_In_Vain(const KN_Tile& chunk, double loaded_area, double times = 4);

// ---- From the host

struct KN_TileInput {
  KN_Class &input, &overlay;  // may be one class
  KN_ClassImage &input_image, &overlay_image;

  // Of overlays of lines whose pieces find each other by the numbers of their segments: a line then
  // comes with all its parts, which are counted together.
  bool numbers_segments = false;
};

// How the features of an overlay's tile are chosen.
enum class KN_TileLoader {
  // Those that meet the tile.
  Plain,

  // Those that meet it when its inner sides are moved out by ten tolerances.
  Widened,

  // Those that meet it, of areas with areas.
  Areas,
};

// Loads the overlay class, then the input class, which an intersection or clip leaves out when no
// overlay feature came. Areas without point identifiers are clipped to the outer box of their tile,
// unless it is the only one: else a huge area would make every tile as heavy as the whole. So would
// lines and multipoints that lie all over the extent: of these come the parts and points that are
// near, unless it is said otherwise.
//
// A feature that leaves the tile's inner box gets the crossing mark (KN_IdEntry::part). Of lines
// only the segments with an end in the tile count. The tile gets the count. Areas or points against
// areas are counted to the end also when the tile is full, and the split that made it is tested for
// progress (tile_tree.h).
void KN_Tile_Fetch_Input(const KN_TileInput& classes, KN_TileLoader loader, KN_OPTION type,
                         KN_Tile& tile);

// Asked about a feature that a chunk finds, with its layer and box: false passes it over.
using KN_ChunkChoice = std::function<bool(KN_Source feature, const KN_Mbr& box)>;

// Loads the input class, then the overlay class, as far as they lie in an area, are taken, and are
// not in the images yet; these keep their extents.
void KN_Chunk_Fetch_Input(const KN_TileInput& classes, const KN_Tile& chunk, const KN_Mbr& area,
                          const KN_ChunkChoice& takes);

// Loads lines and labels into one image, and opens and finishes its tables. Labels that miss the
// tile are left out, whatever the host hands out, and what leaves its inner box gets the crossing
// mark. KN_STATUS_NO_SUCH_FEATURE for a label that is not one point.
void KN_Tile_Fetch_Labeled_Areas_Input(KN_Class& lines, KN_Class& labels, const KN_SearchArea& area,
                                       KN_ClassImage& image);

// ---- Through a cache

// Loads the geometry of the areas that the index lists for the image's tile. Below level 1 they are
// clipped to its outer box, unless any has point identifiers. Throws KN_STATUS_TILE_EMPTY when
// nothing came, and KN_STATUS_TILE_SEGMENT_LIMIT for more segments than the limit, which is none
// when negative or the tile locked.
void KN_Tile_Fetch_Dissolve_Input(knfeaturecache& areas, const KN_FeatureBoxIndex& index,
                                  const KN_FeatureClass& cls, KN_ClassImage& image,
                                  int32_t most_segments);

// The input of a whole operation.
struct KN_CachedInput {
  KN_TileFeatureCache cache;
  KN_TileFeatureIndex index;

  KN_CachedInput(KN_Graph& graph, int32_t slot) : cache(graph, slot) {}
};

// Fills it with the features of two classes whose envelopes meet the extent, and tells the index
// which class is which.
void KN_Tiling_Fetch_Upfront_Input(KN_CachedInput& cached, KN_Class& input, KN_Class& overlay,
                                   const KN_Mbr& extent);

// Fills it with the areas and lines that the host has in the extent, of all classes of the cache's
// graph but one, which may be null. KN_STATUS_NO_CLASSES for a graph without classes.
void KN_Tiling_Fetch_Graph_Features(KN_CachedInput& cached, const KN_Mbr& extent,
                                    const KN_Class* left_out);

// KN_Tile_Fetch_Input for a track, which asks the host for nothing. Only the tile's members are
// looked at, so a widened tile finds more only where the index has a margin. Takes KN_ActionLock
// and then KN_InputLock, each for a moment.
void KN_Tile_Fetch_Input_PRL(const KN_TileInput& classes, KN_TileLoader loader, KN_OPTION type,
                             KN_TileStatus& tile, KN_CachedInput& cached, int32_t track);

// Loads what a chunk needs to answer for all features that lie in an area: these and the members of
// all tiles that come as near to it as the index's margin. Nothing when the image's own chunk has
// no members.
void KN_Chunk_Load_Cached_Features(KN_CachedInput& cached, const KN_TileTree& tree,
                                   const KN_Mbr& answered, KN_ClassImage& image);
