/*
 * Cuts an extent into a quadtree of tiles and hands them out one at a time. Tiles live in a deque
 * from which none is erased singly, so the pointers among parents, children and the waiting set
 * hold until a retile drops everything. A new tile goes into the waiting set; taking, splitting,
 * withdrawing and restoring move it on by its two flags and that set. The top tiles must be made
 * first, in a tree without tiles, because lookups find them by position. Events are told after the
 * tree has changed, so a refusal by the host leaves the change in place.
 */
#include "tiling/base/tile_tree.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>
#include <tuple>

#include "host/callbacks.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "ovproc/base/tolerances.h"
#include "platform/clock.h"
#include "runtime/out_of_memory.h"
#include "runtime/status.h"
#include "tiling/base/tile_boxes.h"

namespace {

constexpr int32_t kTileSite = 1148;
constexpr int32_t kRetileLevels = 2;
constexpr double kQuarterLimit = 0.5, kChildrenLimit = 2.0;
constexpr char kRule[] =
    "------------------------------------------------------------------------\n";

// Level 1 has one tile a side, level 3 has 4, and level 30 has 536870912, which still fits. A
// level below 1 would shift by a negative count.
int32_t tiles_per_side(int32_t level) {
  return 1 << (level - 1);
}

// ---- Telling

// The streams that a tree writes to; either may be null.
struct Report {
  FILE* streams[2];

  explicit Report(const KN_TileTree& tree, bool to_engine_log = true)
      : streams{tree.log, to_engine_log ? KN_Log_Stream_If_Enabled() : nullptr} {}

  template <class... Values>
  void print(const char* format, Values... values) const {
    for (FILE* stream : streams) KN_Log_Print(stream, format, values...);
  }
  // A call with text alone prefers this overload to the template, so a percent sign in the text is
  // printed and not read as a format.
  void print(const char* text) const { print("%s", text); }
};

const char* name_line(KN_TiledOperation operation) {
  using enum KN_TiledOperation;
  switch (operation) {
    case Areas_Overlay_Chunked:
      return "KN_Areas_Overlay_With_Areas_Chunked\n";
    case Areas_Overlay:
      return "KN_Areas_Overlay_With_Areas_Tiled\n";
    case Points_Overlay_Areas:
      return "KN_Points_Overlay_With_Areas_Tiled\n";
    case Points_Overlay_Lines:
      return "KN_Points_Overlay_With_Lines_Tiled\n";
    case Lines_Overlay_Areas:
      return "KN_Lines_Overlay_With_Areas_Tiled\n";
    case Labeled_Areas:
      return "KN_Labeled_Areas_Create_From_Lines_Tiled\n";
    case Dissolve:
      return "KN_Areas_Dissolve_Tiled\n";
    case Subdivide:
      return "KN_Areas_Subdivide_With_Tiles\n";
    case Get_Arcs:
      return "KN_Graph_Get_Arcs_WithLeftRights_Chunked\n";
    case Integrate_And_Get_Arcs:
      return "KN_Graph_Integrate_And_Get_Arcs_Chunked\n";
    case Unnamed:
      break;
  }
  return "";
}

void start(KN_TileTree& tree) {
  constexpr char kBannerRule[] = "========================================\n";
  // Asked once per start and remembered: a callback registered later goes unnoticed until a
  // retile.
  tree.tells_host = KN_Host_Has(*tree.graph.context, KN_Callback::Graph_Output_Tile_Info);
  Report(tree).print("\n%s%s%sGlenvor Version 1/11/2014-1\n%s", kBannerRule,
                     name_line(tree.operation), clock_local_time().c_str(), kBannerRule);
}

// Identifiers count from 1, so 0 can stand for no parent.
int32_t parent_id(const KN_Tile& tile) {
  return tile.parent ? tile.parent->id : 0;
}

void print_header(const Report& report, KN_TILELIST_ACTIONCODE action, const KN_Tile& tile) {
  switch (action) {
    case KN_TILE_TOP_CREATED:
      return report.print(
          "\n--Top level tile--------------------------------------------------------\n");
    case KN_TILE_TAKEN:
      return report.print(
          "\n--Processing -----------------------------------------------------------\n");
    case KN_TILE_CHILD_CREATED:
      return report.print(
          "\n--Subdividing tile: %d---------------------------------------------------\n",
          parent_id(tile));
    case KN_TILE_CHILD_CANCELLED:
      return report.print(
          "\n--Canceling subdivision tile: %d-----------------------------------------\n",
          parent_id(tile));
    case KN_TILE_PARENT_RESTORED:
      return report.print(
          "\n--Restoring tile: %d-----------------------------------------------------\n", tile.id);
  }
}

// Without to_engine_log only the engine log is spared; the caller's stream and the host still get
// the event.
void announce(const KN_TileTree& tree, KN_TILELIST_ACTIONCODE action, const KN_Tile& tile,
              bool to_engine_log = true) {
  const int32_t side = tiles_per_side(tile.level);
  const auto [xmin, ymin, xmax, ymax] = tile.extent;
  const Report report(tree, to_engine_log);
  print_header(report, action, tile);
  report.print(
      "  Tile: %d, Level: %d/%d, Column: %d/%d, Row: %d/%d, Parent: %d\n"
      "  XMin: %f, YMin: %f\n  XMax: %f, YMax: %f\n%s",
      tile.id, tile.level, tree.bottom_level, tile.column, side, tile.row, side, parent_id(tile),
      xmin, ymin, xmax, ymax, kRule);
  if (!tree.tells_host) return;
  const KN_Status answer = KN_Host_Call(
      *tree.graph.context, KN_Callback::Graph_Output_Tile_Info, tree.graph.handle, action, tile.id,
      tile.level, side, tile.column, tile.row, parent_id(tile), xmin, ymin, xmax, ymax);
  if (!answer.ok()) throw KN_STATUS_NO_CURRENT_TILE;
}

// ---- Making tiles

void let_wait(KN_TileTree& tree, KN_Tile& tile) {
  // The set orders tiles by level, row, column and identifier, so these must be final before this
  // call and must not change while the tile waits. Inserting a tile that already waits changes
  // nothing.
  KN_Insert_At_Site(kTileSite, [&] { tree.waiting.insert(&tile); });
  tile.taken = tile.in_progress = false;
}

KN_Tile& add_tile(KN_TileTree& tree, KN_Tile* parent, const KN_Mbr& extent, int32_t column,
                  int32_t row) {
  // Growing a deque at its end leaves references to the older tiles valid, so parent stays usable
  // here. The new size is the identifier, which keeps tile n at position n - 1.
  KN_Tile& tile = *KN_Insert_At_Site(kTileSite, [&] { return &tree.tiles.emplace_back(); });
  tile.id = static_cast<int32_t>(tree.tiles.size());
  tile.extent = extent;
  // The levels left can be negative: with bottom level 5 and last level 20, a tile at level 7 gets
  // 5 - 7 = -2. A tile at the last level gets 0 even if the bottom level lies deeper.
  tile.level = parent ? parent->level + 1 : tree.start_level;
  // Some tiles are split below the bottom level, but none below the last.
  tile.levels_left =
      tile.level == tree.last_level ? 0 : std::min(tree.bottom_level, tree.last_level) - tile.level;
  tile.column = column;
  tile.row = row;
  tile.locked = tile.bottom_level();
  tile.whole_extent = tile.level == 1;
  tile.parent = parent;
  // Comes last because the waiting set sorts by the fields filled in above.
  let_wait(tree, tile);
  return tile;
}

// The last edge is the given one: low + parts * width may fall short of it.
std::vector<double> edges_between(double low, double high, int32_t parts) {
  const double width = (high - low) / parts;
  // All edges start out as high and only the inner ones are computed: 0 to 10 in 4 parts gives 0,
  // 2.5, 5, 7.5 and 10.
  std::vector<double> edges(parts + 1, high);
  edges[0] = low;
  for (int32_t i = 1; i < parts; ++i) edges[i] = low + i * width;
  return edges;
}

double narrowest_tile(const KN_Graph& graph) {
  return kNarrowestTile * KN_Tile_Tolerance(graph);
}

// Widens a side about its middle, as far as the grid goes.
void make_room(double& low, double& high, double least, double first, double last) {
  if (high - low >= least) return;
  // A point at 5 that needs 2 within 0 to 5.5 would start at 4, but is pushed back to 3.5 and ends
  // at 5.5. If the whole range is narrower than least, the side starts at first and runs past
  // last.
  low = std::max(first, std::min((low + high - least) / 2, last - least));
  high = low + least;
}

// A run over all data refuses a tolerance that is too coarse for them. One over a tile cannot tell,
// since tiles have room for it. Data that all lie in one place lose nothing.
void require_fine_tolerance(const KN_GraphParams& graph) {
  const KN_Mbr& data = graph.extent;
  const double size = std::max(data.xmax - data.xmin, data.ymax - data.ymin);
  // Data whose longer side comes to less than 1 when scaled pass with any tolerance.
  if (size * graph.xy_scale >= 1 && graph.xy_tolerance > kToleranceOfExtent * size)
    throw KN_Status{KN_KIND_PROCESSOR, OV_TOLERANCE_TOO_LARGE};
}

// Levels without room for their tiles are left out.
void limit_levels(KN_TileTree& tree) {
  const KN_Mbr& box = tree.extent;
  if (KN_Mbr_Is_Empty(box)) return;
  const double narrowest = narrowest_tile(tree.graph);
  // This is the width of a tile at level 2, measured on the shorter side. With a side of 100 and a
  // narrowest tile of 30, level 2 has 50 and fits, level 3 would have 25 and does not, so the last
  // level is 2.
  double width = std::min(box.xmax - box.xmin, box.ymax - box.ymin) / 2;
  for (tree.last_level = 1; tree.last_level < kDeepestTileLevel && width >= narrowest; width /= 2)
    ++tree.last_level;
  // Lowers the tree's own start level, so that later lookups and the summary use the level that
  // the top tiles really have.
  tree.start_level = std::min(tree.start_level, tree.last_level);
}

// ---- Asking

bool skips_progress_tests(const KN_Tile& tile) {
  // The test for a parent also protects judge_progress, which reads the parent's segments.
  return tile.grid_overload || tile.split_mark || !tile.parent;
}

KN_Status judge_progress(const KN_Tile& tile, const char* counted, int64_t segments,
                         const char* ratio_name, double limit) {
  constexpr char kShortRule[] = " --------------------------------------\n";
  const double ratio = static_cast<double>(segments) / tile.parent->segments;
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(),
                 "\nSubdivision Progress\n%s Segs in Parent Tile %d\n Segs in %s %" PRId64
                 "\n %s %f, Limit %f\n%s",
                 kShortRule, tile.parent->segments, counted, segments, ratio_name, ratio, limit,
                 kShortRule);
  // The limit itself still passes. Of 1000 parent segments, 500 in the first child are accepted
  // and 501 are not; for all four children 2000 are accepted and 2001 are not.
  return ratio > limit ? KN_Status{KN_KIND_ENGINE, KN_STATUS_SPLIT_IN_VAIN} : KN_OK;
}

// The first interval between the edges that meets the closed range, and the one behind the last.
std::pair<int32_t, int32_t> intervals_meeting(const std::vector<double>& edges, double low,
                                              double high) {
  // The negated comparison also turns away coordinates that are not numbers. Without edges, as
  // before the top tiles are made, the range is empty.
  if (edges.empty() || !(low <= high)) return {0, 0};
  const auto starts = edges.begin(), ends = starts + 1;
  // The first interval is the first whose end reaches low, and the last is the last whose start
  // does not pass high. With edges 0, 10, 20, 30 the range 10 to 20 gives 0 and 3, as it touches
  // the outer two intervals; 40 to 50 gives 3 and 3, which is empty.
  return {std::lower_bound(ends, edges.end(), low) - ends,
          std::upper_bound(starts, edges.end() - 1, high) - starts};
}

void collect_meeting(const KN_Tile& tile, const KN_Mbr& box, std::vector<const KN_Tile*>& met) {
  // Children lie within their tile, so a tile that misses the box rules out everything below it.
  if (!KN_Mbr_Meets(tile.extent, box)) return;
  met.push_back(&tile);
  for (const KN_Tile* child : tile.children)
    if (child) collect_meeting(*child, box, met);
}

}  // namespace

// A restored tile can be split again, so a place can have several tiles.
bool KN_TileOrder::operator()(const KN_Tile* a, const KN_Tile* b) const {
  // The levels are compared the other way round, which puts the deepest first. The identifier
  // comes last so that two tiles of one place are never equal; otherwise erasing one could take
  // out the other.
  return std::tie(b->level, a->row, a->column, a->id) <
         std::tie(a->level, b->row, b->column, b->id);
}

KN_TileTree::KN_TileTree(KN_Graph& graph, int32_t start_level, int32_t bottom_level, FILE* log,
                         KN_TiledOperation operation)
    : graph(graph),
      log(log),
      operation(operation),
      start_level(start_level),
      bottom_level(bottom_level) {
  // Runs in the body because it reads the graph, log and operation set above, and gives tells_host
  // its first value.
  start(*this);
}

// Clips the extent to the grid joined with the data, then widens sides that are too narrow,
// staying inside that joined box where it has room. An extent that misses the box is returned
// unclipped.
KN_Mbr KN_Tiled_Ground(const KN_Graph& graph, const KN_Mbr& extent) {
  KN_Mbr grid = KN_Grid_Ground(graph.params);
  // Some tile must meet data that lie off the grid, for its run to refuse them.
  const KN_Mbr& data = graph.params.extent;
  if (std::isfinite(KN_Mbr_Area(data))) grid = KN_Mbr_Union(grid, data);
  KN_Mbr ground = KN_Mbr_Intersection(extent, grid);
  if (KN_Mbr_Is_Empty(ground)) return extent;
  const double least = narrowest_tile(graph);
  make_room(ground.xmin, ground.xmax, least, grid.xmin, grid.xmax);
  make_room(ground.ymin, ground.ymax, least, grid.ymin, grid.ymax);
  return ground;
}

void KN_TileTree_Create_Top_Tiles(KN_TileTree& tree, const KN_Mbr& extent) {
  // Compares the level as it was asked for, before limit_levels may lower it: start 5 with bottom
  // 4 is refused even where only level 2 has room.
  if (tree.start_level > tree.bottom_level) throw KN_STATUS_TILE_LEVELS;
  KN_TileTree_Create_Top_Tiles_PRL(tree, extent);
}

void KN_TileTree_Create_Top_Tiles_PRL(KN_TileTree& tree, const KN_Mbr& extent) {
  // Level 16 makes 32768 tiles a side, 1073741824 in all, which an int32_t identifier can still
  // count. Level 17 would make four times as many and overflow it.
  if (tree.start_level > kDeepestStartLevel) throw KN_STATUS_TILE_LEVELS;
  require_fine_tolerance(tree.graph.params);
  tree.extent = KN_Tiled_Ground(tree.graph, extent);
  // Needs tree.extent, and must come before the side is computed because it may lower the start
  // level.
  limit_levels(tree);
  const int32_t side = tiles_per_side(tree.start_level);
  const auto& x = tree.x_edges = edges_between(tree.extent.xmin, tree.extent.xmax, side);
  const auto& y = tree.y_edges = edges_between(tree.extent.ymin, tree.extent.ymax, side);
  // Going row by row fixes the positions that KN_TileTree_Tiles_Meeting computes: with 4 a side,
  // row 2 and column 3 is tile 7, at position 6.
  for (int32_t row = 1; row <= side; ++row) {
    KN_Interrupt_Poll(*tree.graph.context, &tree.graph);
    for (int32_t column = 1; column <= side; ++column) {
      // Neighbours read the same element of the edge list, so their common edge agrees to the last
      // bit.
      const KN_Mbr box{x[column - 1], y[row - 1], x[column], y[row]};
      announce(tree, KN_TILE_TOP_CREATED, add_tile(tree, nullptr, box, column, row));
    }
  }
}

void KN_TileTree_Retile(KN_TileTree& tree) {
  // Waiting tiles are pointers into tree.tiles, so both are emptied together. Pointers to tiles
  // that a caller still holds are invalid from here on.
  tree.waiting.clear();
  tree.tiles.clear();
  // Two levels make four times as many tiles a side, sixteen times as many in all, unless the
  // extent lacks room for them. A level that is now too deep is refused only after the old tiles
  // are gone.
  tree.start_level += kRetileLevels;
  start(tree);
  KN_TileTree_Create_Top_Tiles(tree, tree.extent);
}

// ---- Taking and splitting

KN_Tile* KN_TileTree_Take_Next_Tile_Quiet(KN_TileTree& tree) {
  if (tree.waiting.empty()) return nullptr;
  KN_Tile* tile = *tree.waiting.begin();
  // Takes the tile out of the waiting set only; the tile itself stays in tree.tiles.
  KN_TileTree_Keep_Tile(tree, *tile);
  return tile;
}

KN_Tile* KN_TileTree_Next_Tile(KN_TileTree& tree) {
  KN_Tile* tile = KN_TileTree_Take_Next_Tile_Quiet(tree);
  if (tile) announce(tree, KN_TILE_TAKEN, *tile);
  return tile;
}

void KN_TileTree_Subdivide_Tile(KN_TileTree& tree, KN_Tile& tile, const KN_SplitOptions& options) {
  // Must be read before the tile's own flag is set below, or every child would count as overloaded
  // and skip the progress tests.
  const bool overloaded = options.overloaded || tile.grid_overload;
  tile.in_progress = false;
  // The flag outlasts a cancelled split. If the restored tile is split again, its new children
  // inherit it and pass the progress tests unseen.
  tile.grid_overload = true;
  const std::vector<double> x = edges_between(tile.extent.xmin, tile.extent.xmax, 2);
  const std::vector<double> y = edges_between(tile.extent.ymin, tile.extent.ymax, 2);
  for (int32_t quarter = 0; quarter < 4; ++quarter) {
    const int32_t east = quarter % 2, north = quarter / 2;
    KN_Tile& child = add_tile(tree, &tile, {x[east], y[north], x[east + 1], y[north + 1]},
                              2 * tile.column - 1 + east, 2 * tile.row - 1 + north);
    child.feature = tile.feature;
    child.grid_overload = overloaded;
    child.split_mark = options.marked;
    // A second split of a restored tile replaces the earlier children here. Those stay in
    // tree.tiles, but searches from the parent no longer reach them.
    tile.children[quarter] = &child;
    announce(tree, KN_TILE_CHILD_CREATED, child, !options.planned);
  }
}

void KN_TileTree_Cancel_Subdivision(KN_TileTree& tree, KN_Tile& tile) {
  if (!tile.parent) throw KN_STATUS_NO_CURRENT_TILE;
  KN_Tile& parent = *tile.parent;
  for (KN_Tile* child : parent.children) {
    // The tile itself is among these children. Siblings that were already handed out are withdrawn
    // as well.
    KN_TileTree_Withdraw_Tile(tree, *child);
    announce(tree, KN_TILE_CHILD_CANCELLED, *child);
  }
  parent.locked = parent.restored = true;
  // The parent waits under its old identifier and, being less deep, comes after any waiting tiles
  // of deeper levels.
  let_wait(tree, parent);
  announce(tree, KN_TILE_PARENT_RESTORED, parent);
}

void KN_TileTree_Lock_Family(KN_TileTree& tree, KN_Tile& tile) {
  if (!tile.parent) throw KN_STATUS_NO_CURRENT_TILE;
  for (KN_Tile* child : tile.parent->children) child->locked = true;
  // Only this tile goes back to waiting; its siblings get the lock but keep their state.
  let_wait(tree, tile);
}

void KN_TileTree_Keep_Tile(KN_TileTree& tree, KN_Tile& tile) {
  // Erasing a tile that is not waiting does nothing, so this also serves tiles that were already
  // handed out.
  tree.waiting.erase(&tile);
  tile.taken = tile.in_progress = true;
}

void KN_TileTree_Withdraw_Tile(KN_TileTree& tree, KN_Tile& tile) {
  KN_TileTree_Keep_Tile(tree, tile);
  // Taken but not in progress: neither the release of examined tiles nor the summary picks it up.
  tile.in_progress = false;
}

void KN_TileTree_Release_Examined(KN_TileTree& tree) {
  // Split and withdrawn tiles are not in progress, so they stay out.
  for (KN_Tile& tile : tree.tiles)
    if (tile.in_progress) let_wait(tree, tile);
}

// ---- Questions

KN_Status KN_TileTree_Check_Quarter_Progress(const KN_Tile& tile) {
  // The order matters: the first test covers a missing parent before its segments are read, and
  // the second avoids dividing by zero. Siblings other than the first are not judged.
  if (skips_progress_tests(tile) || tile.parent->segments == 0 || !tile.is_first_child())
    return KN_OK;
  return judge_progress(tile, "Current Tile", tile.segments, "QuarterFBar", kQuarterLimit);
}

// The caller passes the sum for the other three children. A feature on a shared edge is a member
// of each tile it touches, so the four together can exceed the parent without the split being in
// vain.
KN_Status KN_TileTree_Check_Children_Progress(const KN_Tile& tile, int64_t sibling_segments) {
  if (skips_progress_tests(tile)) return KN_OK;
  return judge_progress(tile, "Child Tiles", tile.segments + sibling_segments, "FBar",
                        kChildrenLimit);
}

KN_TileRange KN_TileTree_Top_Range(const KN_TileTree& tree, const KN_Mbr& box) {
  const auto [first_column, end_column] = intervals_meeting(tree.x_edges, box.xmin, box.xmax);
  const auto [first_row, end_row] = intervals_meeting(tree.y_edges, box.ymin, box.ymax);
  return {tiles_per_side(tree.start_level), first_column, end_column, first_row, end_row};
}

std::vector<const KN_Tile*> KN_TileTree_Tiles_Meeting(const KN_TileTree& tree, const KN_Mbr& box) {
  std::vector<const KN_Tile*> met;
  const KN_TileRange range = KN_TileTree_Top_Range(tree, box);
  for (int32_t row = range.first_row; row < range.end_row; ++row)
    for (int32_t column = range.first_column; column < range.end_column; ++column)
      collect_meeting(tree.tiles[row * range.columns + column], box, met);
  // The search lists a parent before its children, while KN_TileOrder wants the deepest first.
  std::sort(met.begin(), met.end(), KN_TileOrder{});
  return met;
}

// A host may name any bottom level, but no tile lies below the deepest.
void KN_TileTree_Print_Summary(const KN_TileTree& tree) {
  int32_t of_level[kDeepestTileLevel + 1] = {}, total = 0;
  for (const KN_Tile& tile : tree.tiles) {
    // The flag stays set when a tile is done, so this adds 1 for a tile handed out and neither
    // split nor withdrawn.
    of_level[tile.level] += tile.in_progress;
    total += tile.in_progress;
  }
  const Report report(tree);
  report.print(
      "\n--Tiling Summary--------------------------------------------------------\n\n"
      "  Tiles Processed by Level\n  ------------------------\n"
      "  Level     Tiles\n  -----     -----\n");
  // Keeps the loop inside of_level when the bottom level is beyond the deepest one.
  const int32_t last = std::min(tree.bottom_level, kDeepestTileLevel);
  for (int32_t level = tree.start_level; level <= last; ++level)
    report.print("%7d %9d\n", level, of_level[level]);
  report.print("  ------------------------\n  Total Tiles: %d\n%s", total, kRule);
}
