/*
 * Walks a file of seam pieces group by group, where a group is a stretch of neighbouring records
 * with the same key, and writes what each group dissolves to under that key as label. SeamKind
 * holds what differs between areas, lines and points, and SeamRun is the state that the steps
 * share. After prepare has opened the channels, walk reads a group, and dissolve loads it, makes
 * it planar, classifies and writes it. Then walk moves on past its records, or has them rewritten
 * as groups of one and reads again from the same place.
 */
#include "ovproc/run/seam_runs.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>
#include <vector>

#include "ovproc/base/seam_record.h"
#include "ovproc/classify/classify.h"
#include "ovproc/crack/crack.h"
#include "ovproc/input/class_table.h"
#include "ovproc/input/extents.h"
#include "ovproc/input/input.h"
#include "ovproc/input/readers.h"
#include "ovproc/output/output_state.h"
#include "ovproc/output/writers.h"
#include "ovproc/run/run_guard.h"
#include "ovproc/structure/structure.h"
#include "runtime/channels.h"
#include "runtime/context.h"
#include "runtime/lent_value.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kReportEvery = 500;  // groups

// Groups of 1 to 9 pieces, and larger ones.
using GroupSizes = std::array<int32_t, 10>;

struct SeamRun;

struct SeamKind {
  void (*read)(SeamRun& run);  // the group
  void (*open)(OvWorkArea& work);
  void (*write)(SeamRun& run);
  void (*close)(OvWorkArea& work);
  int32_t OvLabels::*label;

  // When set, a result without polygons is tried again with no tolerance, and a group that ends in
  // OV_OUTPUT_SPLIT is broken up into its pieces.
  bool repeats_groups = false;  // that give too much or nothing
  // With 0 the accounting of the pools is never started anew during the walk.
  int32_t renews_limit_every = 0;

  // On a track.
  bool reports_to_track_log = false;
  bool reports_last_group = true;  // before it is written; else the report comes at the end
};

struct SeamRun {
  OvWorkArea& work;
  OvParamBlock& params;
  const SeamKind& kind;
  const int32_t track;
  // The caller's own count, so groups that a split adds show up there too.
  int32_t& total;

  int32_t file = 0, table = 0;  // channels
  // What the request gave as ListStorageCache; prepare takes it out, and write_areas lends it back
  // for a single piece.
  KN_MemoryCache* list_cache = nullptr;

  std::vector<KN_SeamPieceRecord> group = {};
  // Counts from 1 and moves on only after a group is written, so a group that was split is read
  // again from here.
  int32_t first_record = 1;  // of the group, in the file
  int32_t done = 0, new_keys = 0;
  // Whether the latest report showed the full total; report_end then need not repeat it.
  bool reported_total = false;
  GroupSizes sizes = {};

  KN_ChannelCache& cache() const { return *ov_context(work)->channels.current; }
};

// ---- The kinds

void read_areas(SeamRun& run) {
  ov_input_read_area_records(run.work, run.table, run.group);
}

template <void (*read_part)(SeamRun& run, const KN_SeamPieceRecord& piece, int32_t part)>
void read_parts(SeamRun& run) {
  // Parts count from 0: a piece with first_record 40 and part_count 3 gives the records 40, 41 and
  // 42.
  for (const KN_SeamPieceRecord& piece : run.group)
    for (int32_t part = 0; part < piece.part_count; ++part) read_part(run, piece, part);
}

// End tags are kept under the records of the operation's seam image, which a track has renumbered.
void read_line(SeamRun& run, const KN_SeamPieceRecord& piece, int32_t part) {
  const KN_IdLookupHook find_tags = run.params.request.IdLookupHook;
  if (!find_tags) throw OV_NO_SUCH_PIECE;
  // On a track the tile field stands in for the first record. With tile 70 and part 2 the hook is
  // asked for 71, while the line itself is still read from first_record + 2.
  const int32_t staged = (run.track ? piece.tile : piece.first_record) + part;
  int32_t first = 0, last = 0;
  ov_check(find_tags(&run.params, staged - 1, &first, &last));
  if (first == 0) return;
  ov_input_read_line_record(run.work, run.table, piece.first_record + part, first, last);
}

void read_point(SeamRun& run, const KN_SeamPieceRecord& piece, int32_t part) {
  ov_input_read_point_record(run.work, run.table, piece.first_record + part);
}

// Opens the lists of regions anew, in a memory cache or on the heap.
void move_lists(SeamRun& run, KN_MemoryCache* cache) {
  ov_output_close_slot(run.work, OvSlot::region);
  // Changed between closing and opening, so no open channel sees its storage switch.
  run.params.request.ListStorageCache = cache;
  ov_output_open_region_channel(run.work);
}

// A single piece cannot be split further, so it gets the room of the memory cache.
void write_areas(SeamRun& run) {
  ov_structure_run(run.work, nullptr);
  if (run.group.size() > 1 || !run.list_cache) return ov_output_write_areas(run.work);
  move_lists(run, run.list_cache);
  ov_output_write_areas(run.work);
  // A throw from the writing skips this, which does no harm to later groups: a failure on a single
  // piece ends the run.
  move_lists(run, nullptr);
}

constexpr SeamKind kAreas = {.read = read_areas,
                             .open = ov_output_open_areas,
                             .write = write_areas,
                             .close = ov_output_close_areas,
                             .label = &OvLabels::region,
                             .repeats_groups = true,
                             .reports_to_track_log = true,
                             .reports_last_group = false};
constexpr SeamKind kLines = {.read = read_parts<read_line>,
                             .open = ov_output_open_lines,
                             .write = [](SeamRun& run) { ov_output_write_lines(run.work); },
                             .close = ov_output_close_lines,
                             .label = &OvLabels::line,
                             .reports_to_track_log = true};
constexpr SeamKind kPoints = {.read = read_parts<read_point>,
                              .open = ov_output_open_points,
                              .write = [](SeamRun& run) { ov_output_write_points(run.work); },
                              .close = ov_output_close_points,
                              .label = &OvLabels::point,
                              .renews_limit_every = 100};

// ---- Reports

void report(SeamRun& run) {
  const OverlayControlData& request = run.params.request;
  run.reported_total = run.done == run.total;
  // On a track, a kind that reports to the log does not fall back on the plain hook; without a
  // stream hook it reports nothing.
  if (run.track && run.kind.reports_to_track_log) {
    if (const KN_StepProgressStreamHook hook = request.StepProgressStreamHook)
      ov_check(hook(run.work.log, request.ProgressImage, 1, 2, run.done, run.total));
  } else if (const KN_StepProgressHook hook = request.StepProgressHook) {
    ov_check(hook(request.ProgressImage, 1, 2, run.done, run.total));
  }
}

void count_group(SeamRun& run) {
  ++run.done;
  // A group of 3 counts in sizes[2], and groups of 10 and of 25 both in sizes[9]. The group must
  // not be empty, or the index would wrap; walk stops before that.
  ++run.sizes[std::min(run.group.size(), run.sizes.size()) - 1];
  // The last group of areas may still be split and raise the total, so on a track its report waits
  // for report_end.
  const bool is_last = run.done == run.total && (!run.track || run.kind.reports_last_group);
  // A sequential run of 1200 groups without splits reports at 500, 1000 and 1200.
  if (is_last || run.done % kReportEvery == 0) report(run);
}

void report_end(SeamRun& run) {
  // For areas on a track this always holds. For lines it holds when the total was not yet
  // reported, for instance because there were no groups.
  const bool is_due = run.track && run.kind.reports_to_track_log &&
                      !(run.kind.reports_last_group && run.reported_total);
  if (is_due) report(run);
}

void print_summary(FILE* stream, const GroupSizes& sizes) {
  KN_Log_Print(stream,
               "\n--Dissolve Summary--------------------------------------------------------\n\n"
               "  Number of Dissolves by Tile Units\n"
               "  ---------------------------------\n"
               "  Units     Dissolves\n"
               "  -----     ---------\n");
  // Cuts off empty rows at the end but keeps gaps: if only sizes 1 and 4 occurred, rows 1 to 4 are
  // printed, with 0 for 2 and 3.
  std::size_t rows = sizes.size();
  while (rows > 0 && sizes[rows - 1] == 0) --rows;
  for (std::size_t row = 1; row <= rows; ++row) {
    if (row < sizes.size())
      KN_Log_Print(stream, "%7d %13d\n", static_cast<int32_t>(row), sizes[row - 1]);
    else
      KN_Log_Print(stream, "    > 9 %13d\n", sizes[row - 1]);
  }
  KN_Log_Print(stream,
               "  ------------------------\n"
               "------------------------------------------------------------------------\n");
}

// ---- One group

// The records of the next key; none at the end of the file.
void read_group(SeamRun& run) {
  run.group.clear();
  int32_t words;
  for (int32_t n = run.first_record; KN_Channel_Seek_Record(run.cache(), run.file, n, words) == 1;
       ++n) {
    KN_SeamPieceRecord piece;
    if (KN_Channel_Read(run.cache(), 1, kSeamRecordWords, &piece) != 1) throw OV_SEAM_FILE_READ;
    // The record that ends the group is dropped here and read again as the first of the next one.
    // Only neighbours are compared, so a key that comes back later in the file makes another
    // group.
    if (!run.group.empty() && piece.key != run.group.front().key) break;
    run.group.push_back(piece);
  }
}

// Starting the accounting anew measures the machine's memory, which takes longer than most groups.
void load_group(SeamRun& run) {
  KN_PoolSet_Release(run.work.pools);
  const int32_t every = run.kind.renews_limit_every;
  // The first group is left out, as prepare has just started the pools.
  if (every && run.done > 0 && run.done % every == 0) ov_start_pools(run.work);
  ov_input_init_store(run.work);
  run.kind.read(run);
}

void make_planar(SeamRun& run) {
  ov_ugrid_size(run.work);
  ov_crack_cluster(run.work, {.repels = false});
}

// False for segments that cross.
bool try_classify(OvWorkArea& work) {
  try {
    ov_classify_run(work);
    return true;
  } catch (const KN_RunEnd& end) {
    // Only this status is an answer about the data; any other end of the run passes through to the
    // guard.
    if (end.status != OV_STORE_CONTRADICTION) throw;
    return false;
  }
}

// In a dense spot the last cut can move a segment over another one. One such spot is no reason to
// fail: its pieces are cut once more, and if that is in vain they stay as the tiles gave them.
void classify(SeamRun& run) {
  constexpr int32_t kMostPasses = 10;
  if (try_classify(run.work)) return;

  // Loaded afresh, so that the second try starts from the pieces as read and not from what the
  // failed one left.
  load_group(run);
  make_planar(run);
  for (int32_t pass = 0; pass < kMostPasses && ov_crack_crossings(run.work); ++pass) {
  }
  if (try_classify(run.work)) return;

  // Several pieces get the status that dissolve turns into a split. A single piece cannot be
  // split, so its contradiction ends the run.
  if (run.kind.repeats_groups)
    throw run.group.size() > 1 ? OV_OUTPUT_SPLIT : OV_STORE_CONTRADICTION;
  // Lines and points are loaded once more and selected as a whole, with no cutting or classifying
  // after it.
  load_group(run);
  run.work.store.rules.select_all = true;
}

void dissolve_group(SeamRun& run) {
  load_group(run);
  // Counted before the work is done, so whoever repeats or splits the group has to take one off
  // run.done again. The reloads in classify go through load_group and do not count.
  count_group(run);
  if (run.group.size() > 1) make_planar(run);
  classify(run);
  run.work.labels.*run.kind.label = run.group.front().key;
  run.kind.write(run);
}

// Pieces that are narrower than the tolerance may still make an area together.
void dissolve_without_tolerance(SeamRun& run) {
  // Both objects have to live until the group has been dissolved again, so that all its steps see
  // a tolerance of 0.
  const KN_LentValue requested(run.params.xy_requested, 0.0), used(run.params.xy_used, 0.0);
  --run.done;
  dissolve_group(run);
}

// False for a group that gives too much.
bool dissolve(SeamRun& run) {
  const bool repeats = run.kind.repeats_groups;
  try {
    dissolve_group(run);
    if (repeats && run.work.polygons.count == 0) dissolve_without_tolerance(run);
    return true;
  } catch (const OvprocStatEnum status) {
    // Splitting a single piece would give the same group again without end, so here its failure is
    // final.
    if (!repeats || status != OV_OUTPUT_SPLIT || run.group.size() == 1) throw;
    return false;
  }
}

// Makes a group of each piece. What was written under the old key then belongs to no group.
void split_group(SeamRun& run) {
  for (int32_t n = run.first_record; KN_SeamPieceRecord piece : run.group) {
    // With LargestSeamGroup 200, a first split into 3 gives the keys 201 to 203 and the next split
    // starts at 204. No key in the file may lie above LargestSeamGroup, or new keys could meet old
    // ones.
    piece.key = run.params.request.LargestSeamGroup + ++run.new_keys;
    piece.count = 1;
    if (KN_Channel_Begin_Record(run.cache(), run.file, n++, kSeamRecordWords) != 1 ||
        KN_Channel_Write(run.cache(), 1, kSeamRecordWords, &piece) != 1)
      throw OV_SEAM_FILE_WRITE;
  }
  // The group gives way to its pieces: with 8 done of 20 and 3 pieces, 7 are done of 22.
  --run.done;
  run.total += static_cast<int32_t>(run.group.size()) - 1;
}

// ---- The run

void walk(SeamRun& run) {
  // This comes to an end because each round either moves first_record on or leaves groups of one,
  // for which dissolve never answers false.
  for (read_group(run); !run.group.empty(); read_group(run)) {
    if (dissolve(run))
      run.first_record += static_cast<int32_t>(run.group.size());
    else
      split_group(run);
  }
}

void prepare(SeamRun& run, const OverlayControlData& request) {
  OvWorkArea& work = run.work;
  Ovproc_Load_Control(&request, run.params);
  // This and the next line have to follow the loading, which fills the parameters from the
  // request.
  run.params.log_run = false;
  // Taken out before the kind opens its sinks, so that they start without the cache.
  run.list_cache = std::exchange(run.params.request.ListStorageCache, nullptr);

  run.file = ov_output_open_channel(work, kSeamSuffix, OV_SEAM_FILE_OPEN);
  run.table = ov_input_open_table(work, request.InputFile[0]).channel;
  run.kind.open(work);
  ov_start_pools(work);
  ov_yskip_init_levels(work);
  ov_input_coordinate_conversion(work);
  if (run.params.no_features) return ov_input_check_no_features(work);
  ov_input_read_extents(work);
  ov_input_check_sources(run.params);
}

const SeamKind& kind_of(const OverlayControlData& request) {
  const auto type = static_cast<OvKind>(request.LayerType[0]);
  // Whatever is neither area nor line is taken as points.
  return type == OvKind::area ? kAreas : type == OvKind::line ? kLines : kPoints;
}

}  // namespace

KN_Status Ovproc_Dissolve_Tile_Seams(const OverlayControlData& request, int32_t track,
                                     int32_t& groups) {
  return ov_run_guarded(request, track, [&](OvWorkArea& work) {
    if (!track && request.LogSwitch && KN_Log_Enabled()) {
      KN_Log_Print_Both("\n");
      KN_Log_Section(work.log, "DISSOLVING TILE BOUNDARIES");
    }
    SeamRun run{work, *work.params, kind_of(request), track, groups};
    prepare(run, request);
    if (!run.params.no_features) walk(run);
    report_end(run);
    // Reached only when the walk went well; after a throw the guard releases the sinks.
    run.kind.close(work);
    if (KN_Log_Enabled()) {
      if (!track) print_summary(stdout, run.sizes);
      print_summary(work.log, run.sizes);
    }
  });
}
