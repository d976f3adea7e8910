/*
 * Works through the tiles of a tree until none waits, on the calling thread or on several tracks
 * at once. The status of each run goes to judge, which looks its code up in the operation's row of
 * rules and fits the rule to the tile. The outcome is a finished tile, a thrown status that ends
 * the loop, or a change to the tree through try_again, after which the work comes back as other or
 * altered tiles. Tracks take, judge and divide tiles under KN_ActionLock, but run the step outside
 * it on a copy of the tile's status.
 */
#include "tiling/tile_loop.h"

#include <algorithm>
#include <span>

#include "glenvor/host_data.h"
#include "host/progress.h"
#include "runtime/locks.h"
#include "runtime/log.h"
#include "tiling/tracks.h"

namespace {

// ---- The rules

enum class Verdict {
  // Stands in no row: apply returns it when the rule cannot be followed for this tile, and judge
  // then throws the status.
  fail,
  done,
  split,
  split_overloaded,
  split_marked,
  // This and the next are only rules. For a given tile, apply turns them into split or fail, so
  // nothing after it has to handle them.
  split_above_bottom,
  split_above_bottom_uncounted,  // the tile forgets its segment count first
  cancel,
  lock_family,
  retile,
  retile_unless_processor,  // the processor means something else by the code
};

// Matched by code alone, whatever the kind of the status. A code that a row does not list ends the
// loop.
struct Rule {
  int32_t code;
  Verdict verdict;
};

// What the processor and the channels answer for a tile that is too heavy for them.
constexpr int32_t kGridOverloaded = 310;

// The rows are static, so the span stays valid after the return. A value outside the switch gets
// an empty row, which makes every failure final.
std::span<const Rule> rules_of(KN_TileRules rules) {
  using enum Verdict;
  constexpr Rule divide{KN_RUN_DIVIDE, split}, estimate{KN_STATUS_MEMORY_ESTIMATE, split};
  constexpr Rule segments{OV_TOO_MANY_HALF_SEGMENTS, split}, links{OV_CLUSTER_LINK, split};
  constexpr Rule overflow{OV_CRACK_OVERFLOW, split_overloaded};
  constexpr Rule heavy{KN_RUN_OVERLOADED, split_overloaded};
  constexpr Rule grid{kGridOverloaded, split_overloaded};
  constexpr Rule in_vain{KN_STATUS_SPLIT_IN_VAIN, cancel}, empty{KN_STATUS_TILE_EMPTY, done};

  // clang-format off
  static constexpr Rule areas_overlay[] = {
      divide, estimate, segments, overflow, grid, {KN_STATUS_SPLIT_IN_VAIN, lock_family},
      {OV_OUTPUT_SPLIT, retile}, {KN_STATUS_BOOKKEEPING_MEMORY, retile_unless_processor},
      {KN_STATUS_POOL_ALLOC, retile_unless_processor},
      {KN_STATUS_POOL_GROW, retile_unless_processor}};
  static constexpr Rule chunks[] = {divide, estimate, in_vain};
  // The same code can be fatal in one row and not in another: KN_STATUS_SPLIT_IN_VAIN ends the
  // loop here, but cancels the split for lines with lines.
  static constexpr Rule lines_areas[] = {
      divide, estimate, overflow, {KN_STATUS_CHANNEL_TOO_LONG, split_above_bottom}};
  static constexpr Rule lines_lines[] = {divide, estimate, overflow, in_vain};
  static constexpr Rule points_areas[] = {divide, estimate, links, in_vain};
  static constexpr Rule get_arcs[] = {
      divide, estimate, overflow, {KN_STATUS_CHANNEL_TOO_LONG, split_above_bottom_uncounted}};
  static constexpr Rule integrate_arcs[] = {divide, estimate, overflow};
  static constexpr Rule labeled_areas[] = {
      divide, estimate, segments, overflow, in_vain, {OV_STORE_VERTEX_USE, split_overloaded}};
  // KN_RUN_OVERLOADED marks the split here, while the rows for tracks split as overloaded. An
  // empty tile counts as done.
  static constexpr Rule dissolve[] = {
      divide, estimate, segments, overflow, empty, {KN_STATUS_TILE_SEGMENT_LIMIT, split},
      {OV_OUTPUT_SPLIT, split_above_bottom}, {KN_RUN_OVERLOADED, split_marked}};
  static constexpr Rule subdivide[] = {divide, segments, empty, {KN_STATUS_PIECE_TOO_LARGE, split}};
  static constexpr Rule area_line_tracks[] = {
      divide, estimate, segments, overflow, heavy, grid, {OV_OUTPUT_SPLIT, split}};
  static constexpr Rule point_tracks[] = {divide, estimate, segments, links, overflow, heavy};

  switch (rules) {
    case KN_TileRules::Areas_Overlay:          return areas_overlay;
    case KN_TileRules::Chunks:                 return chunks;
    case KN_TileRules::Lines_Overlay_Areas:    return lines_areas;
    case KN_TileRules::Lines_Overlay_Lines:    return lines_lines;
    case KN_TileRules::Points_Overlay_Areas:   return points_areas;
    case KN_TileRules::Get_Arcs:               return get_arcs;
    case KN_TileRules::Integrate_And_Get_Arcs: return integrate_arcs;
    case KN_TileRules::Labeled_Areas:          return labeled_areas;
    case KN_TileRules::Dissolve:               return dissolve;
    case KN_TileRules::Subdivide:              return subdivide;
    case KN_TileRules::Area_And_Line_Tracks:   return area_line_tracks;
    case KN_TileRules::Point_Tracks:           return point_tracks;
  }
  // clang-format on
  return {};
}

// The parent does the work of all four children, so no other may have begun; and it does so once.
bool can_cancel(const KN_Tile& tile) {
  if (!tile.parent) return true;  // for the tree to refuse
  // The failing tile is itself taken, so it is left out of the test. If the first child fails
  // while the other three wait, the split can be cancelled; if the second fails after the first
  // was taken, it cannot.
  const auto untouched = [&](const KN_Tile* child) { return child == &tile || !child->taken; };
  return !tile.parent->restored && std::ranges::all_of(tile.parent->children, untouched);
}

// What the rule comes to for this tile.
Verdict apply(Verdict rule, const KN_TileTree& tree, KN_Tile& tile, KN_Status status) {
  using enum Verdict;
  switch (rule) {
    case split_above_bottom_uncounted:
      // Cleared even when no level is left and the verdict becomes fail.
      tile.segments = 0;
      [[fallthrough]];
    case split_above_bottom:
      return tile.levels_left > 0 ? split : fail;
    case cancel:
      return can_cancel(tile) ? cancel : fail;
    case lock_family:
      // A tile that is locked already has had this remedy, so a second failure ends the loop
      // instead of repeating it.
      return tile.locked ? fail : lock_family;
    case retile_unless_processor:
      if (status.kind == KN_KIND_PROCESSOR) return fail;
      [[fallthrough]];
    case retile:
      // Starting afresh is open only to the tile of the whole extent with at least two levels
      // left. With levels_left at 1 it falls to the next line, which splits if the tree starts
      // above its bottom level and fails otherwise.
      if (tile.whole_extent && tile.levels_left > 1) return retile;
      return tree.start_level < tree.bottom_level ? split : fail;
    default:
      return rule;
  }
}

// The verdicts that reach KN_TileTree_Subdivide_Tile, and so the ones that judge holds to the last
// level.
bool splits(Verdict verdict) {
  return verdict == Verdict::split || verdict == Verdict::split_overloaded ||
         verdict == Verdict::split_marked;
}

// A track writes the failures of its tiles to its own log. One that ends the operation comes to the
// engine log with that.
template <class Run>
KN_Status run_on_track(int32_t track, Run&& run) {
  // Turns whatever the step throws into a status, so that it can be judged under the lock.
  const KN_Status status = KN_Guarded([&] {
    run();
    return KN_OK;
  });
  if (!status.ok() && KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(track), "Status %d/%d\n", status.kind, status.code);
  return status;
}

// Throws the status that ends the loop.
Verdict judge(KN_TileRules rules, const KN_TileTree& tree, KN_Tile& tile, KN_Status status) {
  if (status.ok()) return Verdict::done;
  const std::span<const Rule> row = rules_of(rules);
  const auto rule = std::ranges::find(row, status.code, &Rule::code);
  // A tile that is handed over is not run again, so its failure is final even where the row has a
  // rule for the code, KN_STATUS_TILE_EMPTY included.
  if (rule == row.end() || tile.handed_over) throw status;

  constexpr int32_t kRetileSite = 1116;
  if (status.code == KN_STATUS_BOOKKEEPING_MEMORY && KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), "Out of memory %d\n", kRetileSite);
  const Verdict verdict = apply(rule->verdict, tree, tile, status);
  // With last_level at 3, a tile of level 3 throws here and one of level 2 may be split.
  // Cancelling, locking and retiling are not bound by the level.
  if (verdict == Verdict::fail || (splits(verdict) && tile.level >= tree.last_level)) throw status;
  return verdict;
}

// Lets the work of a tile that is not done come again.
void try_again(Verdict verdict, KN_TileTree& tree, KN_Tile& tile,
               const std::function<void(KN_Tile&)>& after_split) {
  if (verdict == Verdict::cancel) return KN_TileTree_Cancel_Subdivision(tree, tile);
  if (verdict == Verdict::lock_family) return KN_TileTree_Lock_Family(tree, tile);
  if (verdict == Verdict::retile) return KN_TileTree_Retile(tree);
  KN_TileTree_Subdivide_Tile(tree, tile,
                             {.overloaded = verdict == Verdict::split_overloaded,
                              .marked = verdict == Verdict::split_marked});
  // Called for real subdivisions only, when the children exist; the three returns above pass it
  // by.
  if (after_split) after_split(tile);
}

// ---- Outlines

// It does not count as output in the log's report.
void add_outline(KN_Class& tile_class, int32_t tile, int32_t* shape, bool is_mask) {
  constexpr uint32_t kInt32 = 2;
  char number_name[] = "TILENUMBER", mask_name[] = "ISMASK";
  KN_Attribute number{number_name, kInt32, 0, {.int32 = tile}};
  KN_Attribute mask{mask_name, kInt32, 0, {.int32 = is_mask}};
  // Both lists end in null. The feature points to these locals, so it is valid only until this
  // function returns.
  KN_Attribute* attributes[] = {&number, &mask, nullptr};
  KN_AttributeRow row{2, attributes};
  KN_AttributeRow* rows[] = {&row, nullptr};
  KN_Feature feature;
  feature.shape = shape;
  feature.rows = rows;

  KN_Context& context = *tile_class.graph->context;
  // Only the code is kept; a failure to number the feature is thrown under the engine's kind.
  const KN_Status numbered = KN_Fid_Get_New(&context, &tile_class, &feature.id);
  KN_Check({KN_KIND_ENGINE, numbered.code});
  KN_Check(KN_Class_Add_Feature(&tile_class, &feature));
  if (KN_Log_Enabled()) --context.counts.features_added;
}

void KN_Tile_Add_Outline_Features(KN_Class& tile_class, int32_t tile,
                                  const KN_TileOutlines& outlines) {
  // Without an outline the mask is left out too.
  if (!outlines.outline) return;
  // The temporary that owns the shape lives to the end of the statement, hence through the call.
  add_outline(tile_class, tile, KN_Search_In(*outlines.outline).get(), false);
  std::vector<int32_t> mask = outlines.mask;  // the host may change what it is given
  if (!mask.empty() && KN_Shape_Read_Layout(mask.data()).points > 0)
    add_outline(tile_class, tile, mask.data(), true);
}

// ---- A track

void print_tile(int32_t track, const KN_TileStatus& tile) {
  if (!KN_Log_Enabled()) return;
  KN_Log_Print(KN_Log_Stream(track),
               "\n== PARALLEL PROCESSING =================================================\n"
               "   Tile: %d, Track: %d\n"
               "========================================================================\n"
               "\n-- Tile Status ------------------\n"
               "   BottomLevelTile %d\n   UFGridOverload  %d\n   TileLock        %d\n"
               "---------------------------------\n",
               tile.id, track, tile.bottom_level(), tile.grid_overload, tile.locked);
}

// Null when no tile waits.
KN_Tile* pop_tile(KN_TileTree& tree, int32_t track, KN_TileStatus& copy) {
  const KN_LockGuard action(KN_ActionLock);
  KN_Tile* tile = KN_TileTree_Next_Tile(tree);
  if (!tile) return nullptr;
  KN_Track_Log_Tile_Action(track, "Pop", tile->id);
  KN_Track_Log_Tile_Action(track, "Getparams", tile->id);
  // Takes only the status part of the tile, while the lock is held, so the step can read and
  // change it without meeting the other tracks.
  copy = *tile;
  return tile;
}

// A split that fails half-way leaves children without their features. The operation fails, so no
// track need run them.
void divide_tile(Verdict verdict, KN_TileTree& tree, KN_Tile& tile, int32_t track,
                 const KN_TrackSteps& steps) try {
  // Cancelling, locking and retiling are logged as "Divide" as well.
  KN_Track_Log_Tile_Action(track, verdict == Verdict::split_overloaded ? "Overload" : "Divide",
                           tile.id);
  try_again(verdict, tree, tile, steps.after_split);
} catch (...) {
  for (KN_Tile* child : tile.children)
    if (child) KN_TileTree_Withdraw_Tile(tree, *child);
  throw;
}

void run_track(int32_t track, KN_TileTree& tree, KN_TileRules rules, const KN_TrackSteps& steps) {
  KN_TileStatus copy;
  // A track leaves at the first pop that finds nothing. Tiles that another track makes later are
  // not lost, since the track that divided comes back here itself.
  while (KN_Tile* tile = pop_tile(tree, track, copy)) {
    // Outside the guarded run, so what it throws leaves the track at once and is not judged as a
    // failure of the tile.
    KN_Interrupt_Poll(*tree.graph.context, &tree.graph);
    const KN_Status status = run_on_track(track, [&] {
      print_tile(track, copy);
      const KN_TrackContext context(*tree.graph.context);
      steps.run(*context, track, copy);
    });

    // Held to the end of the pass, so after_split runs under it too.
    const KN_LockGuard action(KN_ActionLock);
    // Only these two fields come back; other changes to the copy are dropped. This must precede
    // judge, which reads handed_over and may clear the segments.
    tile->segments = copy.segments;
    tile->handed_over = copy.handed_over;
    const Verdict verdict = judge(rules, tree, *tile, status);
    if (verdict != Verdict::done) divide_tile(verdict, tree, *tile, track, steps);
  }
  // Not reached when the track ends by a throw.
  if (steps.at_end) steps.at_end(track);
}

}  // namespace

void KN_Tiles_Run(KN_TileTree& tree, KN_TileRules rules, const KN_TileSteps& steps) {
  KN_ContextChannels& channels = tree.graph.context->channels;
  KN_ChannelCache* const drivers_cache = channels.current;
  while (KN_Tile* tile = KN_TileTree_Next_Tile(tree)) {
    KN_Interrupt_Poll(*tree.graph.context, &tree.graph);
    // Stays the tile's extent when the step fails, so a tile that a rule counts as done, such as
    // an empty one, still gets an outline.
    KN_TileOutlines outlines{tile->extent};
    const KN_Status status = KN_Run_Operation([&] { outlines = steps.run(*tile); });
    // The step may have made another cache current; the driver's is put back after failures too,
    // before the tree is changed or the next tile runs.
    channels.current = drivers_cache;

    const Verdict verdict = judge(rules, tree, *tile, status);
    if (verdict != Verdict::done) {
      try_again(verdict, tree, *tile, steps.after_split);
      continue;
    }
    // Reached once for a tile that is done, never for one whose work comes again.
    if (steps.after_done) steps.after_done(*tile);
    if (steps.tile_class) KN_Tile_Add_Outline_Features(*steps.tile_class, tile->id, outlines);
  }
}

void KN_Tiles_Run_PRL(int32_t tracks, KN_TileTree& tree, KN_TileRules rules,
                      const KN_TrackSteps& steps) {
  // No tile is assigned beforehand: each track draws its next one from the shared tree.
  KN_Tracks_Run(tracks, KN_TrackReport::Tiles,
                [&](int32_t track) { run_track(track, tree, rules, steps); });
}

void KN_Track_Log_Tile_Action(int32_t track, const char* action, int32_t tile) {
  // Goes to the common log, not the track's, so the actions of all tracks stand in one sequence.
  // The callers here hold KN_ActionLock.
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), "--Tile Action Track %d %s Tile %d --\n", track, action, tile);
}
