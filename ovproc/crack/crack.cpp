// One sweep through the store from bottom to top. Each segment is tested against those met before
// it in the cells of its corridor, then joins them there. The pieces of a segment that is cut come
// into the same sweep. Every segment is tested once in a pass, also when the sweep has gone back
// over it.
//
// Each cut of a segment costs as much as its corridor is long. A long segment that many short ones
// cut, piece by piece from one end, would take quadratic time. So long segments wait until all
// short ones are in their cells, and are tested from the middle: a cut halves them. Many long ones
// would still cut each other from one end. So they come in several sweeps: first a few from all
// over the place, then more and more. Those that come later find the others in short pieces.
//
// A later pass tests only what lies where something has changed since the last one. When it cuts a
// segment that leads away from there, one more sweep tests all others.
//
// Lines that share a route keep segments of their own between the same two points. Only the first
// of such twins joins the cells; the others are cut whenever it is, and are not tested again.

#include "ovproc/crack/crack.h"

#include <algorithm>
#include <ranges>
#include <vector>

#include "ovproc/crack/cell_chain.h"
#include "ovproc/crack/cells.h"
#include "ovproc/crack/crossing.h"
#include "ovproc/crack/cutting.h"
#include "ovproc/crack/settled.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kMostInCell = 10000;
constexpr int32_t kPatientIterations = 6;  // in which a crossing near a segment's end may wait
constexpr int64_t kLongCorridor = 128;     // cells
constexpr double kFirstLong = 64;          // long segments in the first sweep that takes any
constexpr double kMoreLong = 4;            // times as many in each later one

struct Twin {
  OvHalfSegment* half;
  uint32_t older;  // the number of the twin that came before it, or 0
};

struct CrackPass {
  CrackPass(OvWorkArea& work_area, OvCrossing crossing_rule)
      : work(work_area),
        findings{.tolerance = work.params->cluster_tolerance},
        crossings(crossing_rule),
        cells(work.pools),
        first_test(work.store.crack_tests + 1),
        walk(work) {
    ov_chain_start_pool(work.pools);
  }

  OvWorkArea& work;
  OvCrackFindings findings;
  OvCrossing crossings;
  OvCells<OvCellChain> cells;
  uint32_t first_test;  // those before it belong to earlier passes
  OvCrackWalk walk;
  OvUnsettled unsettled{};  // where it has something to do
  bool limit_chains = false;
  int64_t most_merges = INT64_MAX;
  bool overflow = false;
  bool split = false;
  bool left_restless = false;  // segments
  double long_share = 0;       // of the long segments, that have their turn by this sweep
  int64_t left = 0;            // segments that it leaves to a later one
  uint32_t last_uncut = 0;     // later sequence numbers are those of pieces, which never wait
  int32_t most_walked = 0;     // in one cell

  std::vector<Twin> twins;  // the one of them that lies in the cells knows the newest

  // Of the segment under test.
  OvCrackSegment ends{};
  OvChainSearch search;
  std::vector<OvCell> corridor;
  std::vector<OvCellChain*> chains;  // of its cells

  std::vector<OvCell> other_corridor;  // scratch

  bool is_crowded() const { return findings.merges() > most_merges; }
  bool gives_up() const { return overflow || is_crowded(); }
};

void find_corridor(const CrackPass& pass, const OvHalfSegment& half, std::vector<OvCell>& cells) {
  ov_ugrid_corridor(pass.work.grid, half.at(), half.partner()->at(), pass.findings.tolerance,
                    cells);
}

void leave_cells(CrackPass& pass, const OvHalfSegment& half) {
  find_corridor(pass, half, pass.other_corridor);
  for (const OvCell& cell : pass.other_corridor) {
    ov_chain_remove(pass.work.pools, pass.cells[cell], &half);
  }
}

OvCrossingPoint find_crossing(const CrackPass& pass, const OvCrackSegment& other) {
  if (!ov_crack_cross(pass.ends, other, pass.findings.tolerance)) return {OvCrossing::none, {}};
  return {pass.crossings, ov_crack_intersection_point(pass.ends, other)};
}

void add_twin(CrackPass& pass, OvSegmentRecord& first, OvHalfSegment* twin) {
  pass.twins.push_back({twin, first.newest_twin});
  first.newest_twin = static_cast<uint32_t>(pass.twins.size());
}

void cut(CrackPass& pass, OvHalfSegment* half, const OvSplitList& points) {
  if (!pass.unsettled.include(ov_segment_box(*half))) {
    pass.unsettled = {};
    ++pass.left;
  }
  ov_crack_split_segment(pass.work, half, points, pass.walk);
}

// Each twin has its own serials and weights, and so its own split points.
void cut_twin(CrackPass& pass, OvHalfSegment* twin, const OvCrackSegment& by,
              OvCrossingPoint crossing) {
  OvCrackSegment ends;
  ov_store_segment_ends(pass.work, twin, ends);
  const OvSplitList points =
      ov_crack_split_points(pass.work.store.serial, pass.findings, ends, by, crossing);
  cut(pass, twin, points);
}

// Cuts the twins of a segment as the one at hand cuts that.
void cut_twins(CrackPass& pass, const OvHalfSegment* first, const OvCrossingPoint& crossing) {
  std::vector<OvHalfSegment*> twins;
  for (uint32_t k = first->segment()->newest_twin; k != 0; k = pass.twins[k - 1].older) {
    twins.push_back(pass.twins[k - 1].half);
  }
  for (OvHalfSegment* twin : twins | std::views::reverse) cut_twin(pass, twin, pass.ends, crossing);
}

// A twin that the sweep has yet to reach would meet other neighbours, and take another way. But the
// route of a coverage is the twin of its arcs, and must stay on them.
void cut_twins_ahead(CrackPass& pass, const OvHalfSegment* first, const OvCrackSegment& by,
                     const OvCrossingPoint& crossing) {
  if (!pass.work.params->code_is(OV_OP_COVERAGE)) return;
  std::vector<OvHalfSegment*> ahead;
  for (const auto step : {ov_yskip_prev, ov_yskip_next}) {
    OvHalfSegment* half = step(pass.work, first);
    for (; half && half->at() == first->at(); half = step(pass.work, half))
      if (half->partner()->at() == first->partner()->at() &&
          half->segment()->last_test < pass.first_test)
        ahead.push_back(half);
  }
  for (OvHalfSegment* twin : ahead) cut_twin(pass, twin, by, crossing);
}

// Tests the segment at hand against one met earlier; false when it is not to join the cells, since
// it was cut and is gone or has met its twin.
bool test_pair(CrackPass& pass, OvHalfSegment* half, OvHalfSegment* other) {
  OvStore& store = pass.work.store;
  if (other->segment()->last_test == store.crack_tests) return true;  // in a cell before this one
  other->segment()->last_test = store.crack_tests;

  OvCrackSegment other_ends;
  ov_store_segment_ends(pass.work, other, other_ends);
  OvCrossingPoint crossing = find_crossing(pass, other_ends);
  const int64_t unstable = pass.findings.unstable;
  const OvSplitList on_other =
      ov_crack_split_points(store.serial, pass.findings, other_ends, pass.ends, crossing);
  if (on_other.count > 0) {
    leave_cells(pass, *other);
    cut_twins(pass, other, crossing);
    cut_twins_ahead(pass, other, pass.ends, crossing);
    cut(pass, other, on_other);
    pass.split = true;
  }
  const OvSplitList on_this =
      ov_crack_split_points(store.serial, pass.findings, pass.ends, other_ends, crossing);
  if (on_this.count == 0) {
    // What neither is cut for, another pass must look at.
    if (on_other.count == 0 && pass.findings.unstable != unstable)
      half->segment()->restless = other->segment()->restless = pass.left_restless = true;
    const bool is_twin = other_ends.p1 == pass.ends.p1 && other_ends.p2 == pass.ends.p2;
    if (is_twin) add_twin(pass, *other->segment(), half);
    return !is_twin;
  }
  cut_twins_ahead(pass, half, other_ends, crossing);
  cut(pass, half, on_this);
  pass.split = true;
  return false;
}

// False when the segment is not to join the cells, or this one holds too many.
bool test_in_cell(CrackPass& pass, OvHalfSegment* half, OvCellChain& chain) {
  if (chain.empty()) {
    if (half->segment()->restless) ++pass.findings.unstable;
    return true;
  }
  int32_t walked = 0;
  const auto gives_up = [&] {
    pass.overflow |= pass.limit_chains && walked > kMostInCell;
    return pass.gives_up();
  };
  const bool kept = ov_chain_visit(
      pass.work.pools, chain, pass.search, walked,
      [&](OvHalfSegment* other) { return !gives_up() && test_pair(pass, half, other); });
  pass.most_walked = std::max(pass.most_walked, walked);
  return kept && !gives_up();
}

bool is_long(const OvUniformGrid& grid, const OvHalfSegment& half) {
  const OvBox box = ov_segment_box(half);
  return (box.xmax - box.xmin) / kLongCorridor > grid.x_spacing ||
         (box.ymax - box.ymin) / kLongCorridor > grid.y_spacing;
}

// The newest cell first, as the chains are read; a long corridor from its middle to both ends.
void order_corridor(std::vector<OvCell>& cells) {
  std::reverse(cells.begin(), cells.end());
  if (std::ssize(cells) > kLongCorridor)
    std::reverse(cells.begin(), cells.begin() + std::ssize(cells) / 2);
}

// From 0 to 1, alike for twins, and scattered over the segments.
double turn_of(const OvHalfSegment& half) {
  uint64_t mixed = 0;
  for (const OvPoint& end : {half.at(), half.partner()->at()}) {
    for (const int64_t coordinate : {end.x, end.y}) {
      mixed = (mixed ^ static_cast<uint64_t>(coordinate)) * 0x9E3779B97F4A7C15;
      mixed ^= mixed >> 32;
    }
  }
  return static_cast<double>(mixed >> 32) / (uint64_t{1} << 32);
}

bool waits(const CrackPass& pass, const OvHalfSegment& half) {
  if (pass.long_share >= 1 || !is_long(pass.work.grid, half)) return false;
  const bool is_piece = pass.long_share > 0 && half.segment()->sequence > pass.last_uncut;
  return !is_piece && turn_of(half) >= pass.long_share;
}

void test_segment(CrackPass& pass, OvHalfSegment* half) {
  pass.walk.tick_off(*half);
  if (waits(pass, *half)) {
    ++pass.left;
    return;
  }
  half->segment()->last_test = ++pass.work.store.crack_tests;
  half->segment()->newest_twin = 0;
  ov_store_segment_ends(pass.work, half, pass.ends);
  half->segment()->restless = ov_crack_collapses(pass.ends, pass.findings.tolerance);
  pass.left_restless |= half->segment()->restless;
  find_corridor(pass, *half, pass.corridor);
  order_corridor(pass.corridor);
  pass.search.start(pass.ends.p1, pass.ends.p2, static_cast<int64_t>(pass.findings.tolerance));
  pass.chains.clear();
  for (const OvCell& cell : pass.corridor) {
    OvCellChain& chain = pass.cells[cell];
    if (!test_in_cell(pass, half, chain)) return;
    pass.chains.push_back(&chain);
  }
  for (OvCellChain* chain : pass.chains) ov_chain_add(pass.work.pools, *chain, half);
}

// Most second halves are passed over without a look at their segments, which lie far off in memory.
bool needs_test(const CrackPass& pass, const OvHalfSegment& half) {
  if (!half.is_first() && !half.changed) return false;
  const bool of_frame = half.partner()->end_mark;  // met when the sweep has gone back to its start
  return !of_frame && half.segment()->last_test < pass.first_test &&
         pass.unsettled.touch(ov_segment_box(half.is_first() ? half : *half.partner()));
}

void sweep(CrackPass& pass) {
  OvCrackWalk& walk = pass.walk;
  for (walk.start(); !walk.position()->end_mark && !pass.gives_up(); walk.advance()) {
    OvHalfSegment* half = walk.position();
    if (needs_test(pass, *half)) test_segment(pass, half->is_first() ? half : half->partner());
  }
}

void run(CrackPass& pass) {
  pass.unsettled = ov_crack_unsettled(pass.work);
  if (pass.unsettled.is_nowhere()) return;
  sweep(pass);
  pass.last_uncut = static_cast<uint32_t>(pass.work.store.sequence);
  pass.long_share = kFirstLong / static_cast<double>(std::max<int64_t>(pass.left, 1));
  for (; pass.left > 0 && !pass.gives_up(); pass.long_share *= kMoreLong) {
    pass.left = 0;
    sweep(pass);
  }
  OvStore& store = pass.work.store;
  if (pass.gives_up() || pass.findings.only_crossings) {
    store.last_whole_pass = 0;
  } else if (pass.unsettled.is_everywhere()) {
    store.last_whole_pass = pass.first_test;
  }
  store.settled = store.last_whole_pass != 0 && !pass.left_restless ? store.sequence : 0;
  ov_pools_release_work(pass.work.pools);
}

OvCrackStatus status_of(const CrackPass& pass) {
  const OvCrackFindings& found = pass.findings;
  if (pass.overflow) return OvCrackStatus::overflow;
  if (pass.is_crowded()) return OvCrackStatus::crowded;
  if (found.unstable == 0) return found.feet ? OvCrackStatus::stable_splits : OvCrackStatus::stable;
  return found.feet && !found.crossings ? OvCrackStatus::foot_splits : OvCrackStatus::unstable;
}

}  // namespace

OvCrackStatus ov_crack_run(OvWorkArea& work, int32_t iteration, bool limit_chains, bool& split,
                           int64_t most_merges) {
  CrackPass pass(work, iteration <= kPatientIterations ? OvCrossing::may_wait : OvCrossing::cut);
  pass.limit_chains = limit_chains;
  pass.most_merges = most_merges;
  run(pass);
  if (ov_logging(work)) KN_Log_Print(work.log, "  MaxDepth: %d\n", pass.most_walked);
  split |= pass.split;
  return status_of(pass);
}

bool ov_crack_crossings(OvWorkArea& work) {
  CrackPass pass(work, OvCrossing::cut);
  pass.findings.only_crossings = true;
  run(pass);
  return pass.split;
}
