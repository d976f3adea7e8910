/*
 * Strikes points out of a seam image when they were already met under another value. The entry
 * point prepares a work area under the run guard, then the groups are read record by record and
 * each point is looked up among those met under the same key. Changes are written into the record
 * just read, so reading and marking alternate strictly.
 */
#include "request/pre_integration.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <tuple>
#include <utility>

#include "ovproc/base/coords.h"
#include "ovproc/input/readers.h"
#include "ovproc/run/run_guard.h"
#include "request/result_writer.h"
#include "runtime/channels.h"

namespace {

// Two tiles round a crossing differently, also without any tolerance.
constexpr int64_t kLeastReach = 2;

// The points met under one key, by their squares of the size of the reach.
class MetPoints {
 public:
  // Tolerances become grid units: 0.001 at a scale of 10000 gives a reach of 10, and 0 gives 2.
  // The reach is also a divisor in first_value, so it must never be 0.
  MetPoints(const OvCoordConversion& mapping, const KN_GraphParams& graph)
      : reach_(std::max(kLeastReach, ov_round(graph.xy_tolerance * mapping.xy.scale))),
        z_reach_(std::max(kLeastReach, ov_round(graph.z_tolerance * mapping.z.scale))) {}

  // The value under which the point was first met; now, if it is new.
  int32_t first_value(const OvFirstVertex& point, int32_t value) {
    // Coordinates within the reach have quotients at most 1 apart, so nine squares suffice. A
    // match is not inserted, so chains cannot grow: with a reach of 2, 7 is one with 5, but 8 is
    // then new.
    const int64_t column = point.at.x / reach_, row = point.at.y / reach_;
    for (int64_t x = column - 1; x <= column + 1; ++x) {
      const auto end = met_.upper_bound({point.point_id, x, row + 1});
      for (auto met = met_.lower_bound({point.point_id, x, row - 1}); met != end; ++met)
        if (are_one(met->second.point, point)) return met->second.value;
    }
    met_.insert({{point.point_id, column, row}, {point, value}});
    return value;
  }

  void clear() { met_.clear(); }

 private:
  struct Met {
    OvFirstVertex point;
    int32_t value;
  };

  bool are_one(const OvFirstVertex& a, const OvFirstVertex& b) const {
    return std::abs(a.at.x - b.at.x) <= reach_ && std::abs(a.at.y - b.at.y) <= reach_ &&
           std::abs(a.z - b.z) <= z_reach_;
  }

  int64_t reach_, z_reach_;
  std::multimap<std::tuple<uint32_t, int64_t, int64_t>, Met> met_;
};

OvFirstVertex read_point(OvWorkArea& work, const KN_ImageTable& table, int32_t record) {
  try {
    return ov_input_read_first_vertex(work, table.channel, record);
  } catch (const OvprocStatEnum) {
    throw KN_STATUS_IMAGE_RECORD;
  }
}

// The feature number is the first word of the current record.
void take_out(const KN_ImageTable& table) {
  constexpr int32_t kNoFeature = 0;
  if (KN_Channel_Write(*table.cache, 1, 1, &kNoFeature) < 1) throw KN_STATUS_RESULT_WRITE;
}

void take_repeats_out(OvWorkArea& work, const KN_ImageTable& table,
                      std::span<const KN_PointGroup> groups, const KN_GraphParams& graph) {
  MetPoints met(work.frame.mapping, graph);
  for (int32_t key = groups.front().key; const KN_PointGroup& group : groups) {
    if (std::exchange(key, group.key) != group.key) met.clear();
    for (int32_t i = 0; i < group.records; ++i) {
      const OvFirstVertex point = read_point(work, table, group.first_record + i);
      // A point met again under its own value stays. take_out writes to the record that read_point
      // made current, so no other read may come between.
      if (met.first_value(point, group.value) != group.value) take_out(table);
    }
  }
}

}  // namespace

void KN_ClassImage_PreIntegrate_Point_Groups(KN_ClassImage& image,
                                             std::span<const KN_PointGroup> groups) {
  // Set before anything can fail, so the image counts as done also after an error or without
  // groups.
  if (std::exchange(image.pre_integrated, true)) throw KN_STATUS_PRE_INTEGRATED;
  if (groups.empty()) return;
  const KN_ImageTable& table = image.kind(KN_FTYPE_POINT).geometry;
  if (!table.cache || table.cache != image.context->channels.current) throw KN_STATUS_IMAGE_RECORD;

  KN_OverlayRequest request(image.context);
  request.control.ProgressImage = &image;
  KN_Check(ov_run_guarded(request.control, 0, [&](OvWorkArea& work) {
    work.params->request = request.control;
    ov_start_pools(work);
    // MetPoints scales its tolerances by this mapping, so it has to be set first.
    work.frame.mapping = KN_ClassImage_Model(image);
    ov_coord_set_valid_ranges(work.frame);
    take_repeats_out(work, table, groups, image.graph->params);
  }));
}
