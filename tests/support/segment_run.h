#pragma once

// A processor run whose store is filled by hand. Coordinates are grid values; the cluster tolerance
// is the smallest one, 2.687, unless the run asks for more.

#include <algorithm>
#include <vector>

#include "ovproc/base/tolerances.h"
#include "ovproc/crack/crack.h"
#include "ovproc/input/input.h"
#include "tests/support/thrown_code.h"

struct Segment {
  OvPoint from, to;
  constexpr bool operator==(const Segment&) const = default;
};

class SegmentRun {
 public:
  explicit SegmentRun(OvKind kind = OvKind::area, double tolerance = 0) {
    params.current = kind;
    params.code = kind == OvKind::area ? OV_OP_OVERLAY : OV_OP_LINES_LINES;
    params.xy_requested = params.xy_used = tolerance;
    work.params = &params;
    work.frame.mapping.xy.scale = work.frame.mapping.xy.inverse_scale = 1;
    work.frame.xy_low = -OV_GRID_LIMIT;
    work.frame.xy_high = OV_GRID_LIMIT;
    ov_start_pools(work);
    ov_yskip_init_levels(work);
    ov_input_init_store(work);
  }

  void add(const OvPoint& a, const OvPoint& b, int32_t rank = 2) {
    OvEnd from{.at = a, .rank = rank}, to{.at = b, .rank = rank};
    ov_store_add_segment(work, from, to, {});
  }
  void add(const std::vector<Segment>& segments) {
    for (const auto& [from, to] : segments) add(from, to);
  }

  // With serials, as lines that are not planar have them: equal segments do not merge.
  void add_apart(const std::vector<Segment>& segments) {
    for (const auto& [a, b] : segments) {
      OvEnd from{.at = a, .serial = --work.store.serial},
          to{.at = b, .serial = --work.store.serial};
      ov_store_add_segment(work, from, to, {});
    }
  }

  // Each segment from its first half to its second, in store order.
  std::vector<Segment> segments() {
    std::vector<Segment> result;
    for (const OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      if (half->is_first()) result.push_back({half->at(), half->partner()->at()});
    }
    return result;
  }

  int32_t make_planar(const OvPlanarOptions& options = {}) {
    work.counts = {};
    ov_ugrid_size(work);
    return thrown_code([&] { ov_crack_cluster(work, options); });
  }

  OvParamBlock params{};
  OvWorkArea work;
};
