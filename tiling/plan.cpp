/*
 * Builds the first set of tiles for a parallel overlay and turns memory figures into limits and
 * levels. A plan takes tiles from the tree one by one and withdraws, accepts or splits them by the
 * segment counts that the feature index holds under their ids. So tree and index must change
 * together, and a tile's member list must last as long as its count is still read. If few tiles
 * were examined, a second pass looks for a dominant one. At the end the examined tiles are
 * released again.
 */
#include "tiling/plan.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>
#include <utility>

#include "runtime/log.h"
#include "runtime/memory_status.h"

namespace {

// Clamps before the cast, since converting a double beyond the range of int32_t is undefined.
// Fractions are dropped: 2.9 gives 2.
int32_t saturated(double count) {
  return static_cast<int32_t>(std::clamp<double>(count, INT32_MIN, INT32_MAX));
}

// Puts a trial count into the context, asks the estimate and restores the loaded count. Nobody
// else may use the context's count meanwhile.
bool fits(KN_Context& context, int32_t segments, bool (*estimate)(KN_Context&)) {
  const int32_t loaded = std::exchange(context.counts.segment_estimate, segments);
  const bool answer = estimate(context);
  context.counts.segment_estimate = loaded;
  return answer;
}

// ---- The initial tiling

constexpr int32_t kAreaLevelLimit = 5;
// Exceeded strictly: with 100 segments in the parent, 200 in the children still pass and 201 do
// not.
constexpr int64_t kMostSpread = 2;  // the children's segments over their parent's
// Compared with the tiles examined, which include withdrawn and split ones.
constexpr int32_t kFewTiles = 4;
constexpr int64_t kDominantSegments = 50'000;
constexpr double kDominantShare = 0.6;

struct Plan {
  KN_TileTree& tree;
  KN_TileFeatureIndex& index;
  bool of_areas;
  int32_t level_limit;
  KN_OPTION type;
  double factor;

  // The whole against which split_dominant_tiles measures a tile's share.
  int64_t accepted_segments = 0;
  int32_t cancelled = 0;

  int64_t segments(const KN_Tile& tile) const {
    return KN_TileFeatureIndex_Find_Tile(index, tile.id).segments();
  }
};

// Without overlay segments an intersection or clip is empty whatever the input holds; other types
// still give something if there is input. A tile with overlay segments is kept under each type,
// even without input.
bool gives_nothing(const Plan& plan, const KN_Tile& tile) {
  const KN_TileMembers& members = KN_TileFeatureIndex_Find_Tile(plan.index, tile.id);
  return !members.overlay_segments &&
         (!members.input_segments || plan.type == KN_OPTION_INTERSECTION ||
          plan.type == KN_OPTION_CLIP);
}

// With 40,000 segments and a factor of 1.5, the estimate is asked about 60,000.
bool is_accepted(const Plan& plan, const KN_Tile& tile) {
  const int64_t segments = plan.segments(tile);
  const int32_t weighted = saturated(static_cast<double>(segments) * plan.factor);
  const bool small = fits(*plan.tree.graph.context, weighted, KN_Memory_Estimate_Fits_PRL);
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), "--Tile %d Segs %" PRId64 " MultTileSegs %d Fits %d\n", tile.id,
                 segments, weighted, small);
  // The level limit and, for areas, the lock accept a tile that does not fit. This is what ends
  // the splitting.
  return small || tile.level >= plan.level_limit || (plan.of_areas && tile.locked);
}

// The index keeps the parent's list through the split, because the comparison below needs the
// parent's count and an undone split needs the list itself.
void try_split(Plan& plan, KN_Tile& tile) {
  KN_TileTree_Subdivide_Tile(plan.tree, tile, {.planned = true});
  KN_TileFeatureIndex_Split_Tile_Keep(plan.index, tile);
  int64_t spread = 0;
  for (const KN_Tile* child : tile.children) spread += plan.segments(*child);
  const bool in_vain = spread > kMostSpread * plan.segments(tile);
  if (in_vain) tile.grid_overload = false;

  if (in_vain && !plan.of_areas) {
    ++plan.cancelled;
    for (KN_Tile* child : tile.children) {
      KN_TileTree_Withdraw_Tile(plan.tree, *child);
      KN_TileFeatureIndex_Delete_Member_List(plan.index, child->id);
    }
    return KN_TileTree_Keep_Tile(plan.tree, tile);
  }
  // Or-ing keeps a lock that is already there. is_accepted then takes these children at any size,
  // so the line of splits ends with them.
  for (KN_Tile* child : tile.children) child->locked |= in_vain;
  KN_TileFeatureIndex_Delete_Member_List(plan.index, tile.id);
}

// Answers how many tiles were looked at.
int32_t split_for_memory(Plan& plan) {
  int32_t examined = 0;
  for (; KN_Tile* tile = KN_TileTree_Take_Next_Tile_Quiet(plan.tree); ++examined) {
    if (gives_nothing(plan, *tile))
      KN_TileTree_Withdraw_Tile(plan.tree, *tile);
    else if (is_accepted(plan, *tile))
      plan.accepted_segments += plan.segments(*tile);
    else
      try_split(plan, *tile);
  }
  return examined;
}

// One track would work on such a tile long after the others have ended.
void split_dominant_tiles(Plan& plan) {
  // Makes the tiles that the first pass has taken available for a second look.
  KN_TileTree_Release_Examined(plan.tree);
  while (KN_Tile* tile = KN_TileTree_Take_Next_Tile_Quiet(plan.tree)) {
    const int64_t segments = plan.segments(*tile);
    const double share = static_cast<double>(segments) / plan.accepted_segments;
    // Both bounds must be passed: 90,000 of 120,000 segments are a share of 0.75 and split, while
    // 45,000 of 50,000 are too few to matter.
    if (segments <= kDominantSegments || share <= kDominantShare || tile->level >= plan.level_limit)
      continue;
    KN_TileTree_Subdivide_Tile(plan.tree, *tile, {.planned = true});
    KN_TileFeatureIndex_Split_Tile(plan.index, *tile);
    if (KN_Log_Enabled())
      KN_Log_Print(KN_Log_Stream(), "--Subdivided dominant tile %d\n", tile->id);
  }
}

void make(Plan plan) {
  // The plan is a copy, so the limit can be lowered here without touching the caller's.
  plan.level_limit = std::min(plan.level_limit, plan.tree.last_level);
  if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "\n--Initial Tiling\n");
  const int32_t examined = split_for_memory(plan);
  if (examined <= kFewTiles) split_dominant_tiles(plan);
  if (KN_Log_Enabled()) {
    KN_Log_Print(KN_Log_Stream(), "\n--Number of canceled subdivisions: %d\n", plan.cancelled);
    KN_TileTree_Print_Summary(plan.tree);
  }
  KN_TileTree_Release_Examined(plan.tree);
}

// ---- The size of results

constexpr double kLowMemory = 1.24e9, kMemorySpan = 2.16e9;
constexpr double kLowerShare = 3.0 / 7;
constexpr int32_t kLeastSegmentLimit = 50'000;

// Rounds to the nearest thousand before the floor applies: 123,499 becomes 123,000 and 123,500
// becomes 124,000.
int32_t segment_limit(double segments) {
  const double thousands = std::trunc((std::trunc(segments) + 500) / 1000);
  return std::max(saturated(thousands * 1000), kLeastSegmentLimit);
}

}  // namespace

void KN_Tiling_Initial_Areas(KN_TileTree& tree, KN_TileFeatureIndex& index, KN_OPTION type,
                             double factor) {
  make({tree, index, true, kAreaLevelLimit, type, factor});
}

void KN_Tiling_Initial_Lines_Points(KN_TileTree& tree, KN_TileFeatureIndex& index,
                                    int32_t level_limit, KN_OPTION type, double factor) {
  make({tree, index, false, level_limit, type, factor});
}

void KN_Tiling_Start_PRL(KN_TileTree& tree, KN_TileFeatureIndex& index, const KN_Mbr& extent) {
  // The level test keeps the shift in range; level 3 gives a side of 4.
  if (KN_Log_Enabled() && tree.start_level <= kDeepestStartLevel) {
    const int32_t side = 1 << (tree.start_level - 1);
    KN_Log_Print(KN_Log_Stream(), "\n--Tiling top level is %d x %d --\n", side, side);
  }
  KN_TileTree_Create_Top_Tiles_PRL(tree, extent);
  KN_TileFeatureIndex_Assign_Tiles(index, tree);
}

void KN_Tiling_Max_Segs_Per_Feature(KN_Context& context, int32_t low, int32_t high,
                                    double available_bytes) {
  // With limits of 100,000 and 500,000, 2.32 GB is halfway up the span and gives 300,000; the
  // lower limit is then 128,571, rounded to 129,000.
  const double rising = (high - low) / kMemorySpan * (available_bytes - kLowMemory) + low;
  const double upper = std::min<double>(std::trunc(rising), high);
  KN_ContextOutput& output = context.output;
  output.upper_segments = segment_limit(upper);
  output.lower_segments = segment_limit(upper * kLowerShare);
  if (KN_Log_Enabled())
    KN_Log_Print_Both(
        "-------------------------------------\n"
        "  Upper max segs per feature: %d\n"
        "  Lower max segs per feature: %d\n"
        "-------------------------------------\n",
        output.upper_segments, output.lower_segments);
}

int32_t KN_Tiling_Choose_Top_Level(KN_Context& context, int64_t segments, int32_t start_level,
                                   int32_t bottom_level, int32_t factor) {
  int32_t top_level = start_level;
  int32_t per_tile = start_level;
  double share = static_cast<double>(segments) * factor;
  // Each level quarters the share: 4,000,000 segments with factor 2 ask for 8,000,000, then
  // 2,000,000, then 500,000. The search begins at 1 even below the start level, which the maximum
  // then restores.
  for (int32_t level = 1; level <= std::min(bottom_level, kDeepestTileLevel); ++level, share /= 4) {
    per_tile = saturated(share);
    if (!fits(context, per_tile, KN_Memory_Estimate_Fits)) continue;
    top_level = std::max(level, start_level);
    break;
  }
  if (KN_Log_Enabled())
    KN_Log_Print_Both("  Total Segs %" PRId64
                      ", SegsPerTile %d\n  NewTopLevel %d, NewBottomLevel %d\n",
                      segments, per_tile, top_level, bottom_level);
  return top_level;
}
