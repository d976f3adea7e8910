#pragma once

// The whole state of one processor run, or of one parallel track. The driver makes it, hands it to
// every phase and frees it; phases that fail throw (check.h) and free nothing.

#include <cstdio>
#include <memory>
#include <vector>

#include "ovproc/base/check.h"
#include "ovproc/base/param_block.h"
#include "ovproc/base/phases.h"
#include "ovproc/base/segment_store.h"
#include "ovproc/base/selection.h"
#include "ovproc/base/uniform_grid.h"
#include "runtime/buffer_counts.h"
#include "runtime/coord_conversion.h"
#include "runtime/record_pool.h"

// The mapping to the grid, and what is valid on it.
struct OvCoordFrame {
  OvCoordConversion mapping;
  int64_t xy_low = 0, xy_high = 0;
  int64_t zm_low = 0, zm_high = 0;
};

// How the readers number and mark what they load.
struct OvInputSwitches {
  int32_t points = 0;          // met so far
  bool own_numbering = false;  // else every vertex of a line gets a serial of its own
  bool area_result = false;
  bool coverage_line = false;
  bool second_phase = false;
};

// What the run report says.
struct OvRunCounts {
  int32_t iterations = 0;
  int32_t crack_status = 0;
  bool split = false, merged = false;
  int32_t skipped = 0;  // outlines that the store does not need; only the log tells
};

// The last numbers given to elements of the result. The structure starts the nodes, the writers the
// others.
struct OvNumbers {
  int32_t nodes = 0, chains = 0, rings = 0, points = 0;
};

// A ring of a polygon, which lies on its right. It starts with a half-segment and goes on with
// ov_ring_next (ovproc/structure/structure.h).
struct OvRing {
  OvHalfSegment* start;
  int32_t polygon;
};

// What the structure found. Its rings are those of the store as it was then.
struct OvPolygons {
  std::vector<OvRing> rings;    // by polygon, the outer ring of each first
  std::vector<OvRing> outside;  // around all polygons, where the outside is selected too
  int32_t count = 0;            // without the outside
  int32_t voids = 0;            // closed faces that are not selected
};

// Labels for region, line and point records, and how many regions there are: later runs go on from
// them.
struct OvLabels {
  int32_t region = 0, line = 0, point = 0;
  int32_t regions = 0;
};

// What one run leaves in the context for the next.
struct OvRunSettings {
  OvCoordFrame frame;
  OvUniformGrid grid{};
  OvLabels labels;
};

class OvClearRings;
class OvLoneRings;
class OvPlainOverlaps;
struct OvOutputState;
struct KN_ShapefileOutput;
struct KN_CoverageOutput;
struct KN_CoverageChange;
struct KN_SpatialDbState;

struct OvWorkArea {
  OvParamBlock* params = nullptr;
  FILE* log = nullptr;  // the engine log or the track's
  KN_PoolSet pools;
  OvCoordFrame frame;
  OvInputSwitches input;
  // Areas that the store has not, beside points, lines or other areas; or null.
  std::shared_ptr<OvClearRings> clear_rings;
  std::shared_ptr<OvLoneRings> lone_rings;
  std::shared_ptr<OvPlainOverlaps> plain_overlaps;
  OvStore store{};
  OvUniformGrid grid{};
  OvStatement program[kStatements]{};
  OvRunCounts counts;
  KN_BufferCounts buffer_counts;
  OvNumbers numbers;
  OvPolygons polygons;
  OvLabels labels;
  const OvPhases* phases = nullptr;  // set by the driver
  OvOutputState* output = nullptr;  // result channels and sinks, made and freed by the output stage

  // The open files and connections of exchange/, which are closed when the run ends. These pointers
  // can free what is only declared here.
  std::shared_ptr<KN_ShapefileOutput> shapefiles;
  std::shared_ptr<KN_CoverageOutput> coverage;
  std::vector<std::shared_ptr<KN_CoverageChange>> coverage_changes;  // until the end of the run
  std::shared_ptr<KN_SpatialDbState> database;

  OvWorkArea() = default;
  OvWorkArea(const OvWorkArea&) = delete;
  OvWorkArea& operator=(const OvWorkArea&) = delete;
};

// The run's engine context, in whose current channel cache it reads and writes; may be null.
struct KN_Context;
inline KN_Context* ov_context(const OvWorkArea& work) {
  return static_cast<KN_Context*>(work.params->request.HookContext);
}

// True while this run writes log lines.
bool ov_logging(const OvWorkArea& work);

// Starts the accounting of the run's records, with the hooks of its request.
void ov_start_pools(OvWorkArea& work);
