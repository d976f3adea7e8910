/*
 * Walks a ring's vertices in pairs and adds a segment where the two differ. The rank is settled
 * before the ends are built, since the vertex lambda reads its current value.
 */
#include "ovproc/input/ring_segments.h"

#include <algorithm>
#include <utility>

#include "ovproc/base/coords.h"

void ov_input_add_ring(OvFeatureRecord& record, int32_t first, int32_t end,
                       const OvRingValues& values) {
  OvWorkArea& work = record.work;
  const std::vector<OvPoint>& points = record.points;
  const auto& parts = record.parts;
  OvSides sides = values.sides;
  int32_t rank = values.rank;

  // Attributes go to the first end built from a vertex; the next segment, which starts there,
  // finds null, so they enter the store once.
  const auto vertex = [&](int32_t i) -> OvEnd {
    const bool on_seam = points[i].x == values.seam[0] || points[i].x == values.seam[1];
    const bool part_end = i == first || i + 1 == end || parts[i] != parts[i - 1];
    return {.at = points[i],
            .weight = values.weight,
            .rank = std::min(rank + on_seam, kMaxVertexRank),
            .key = i == first || !values.key_at_start ? values.key : 0,
            .attrs = std::exchange(record.attrs[i], nullptr),
            .part_end = values.marks_part_ends && part_end};
  };

  for (int32_t i = first; i < end; ++i) {
    ov_coord_check_range(work.frame, points[i]);
    if (i == first) continue;
    if (points[i] == points[i - 1]) {
      // The next segment starts at i, so attributes still waiting at i - 1 have to move along.
      ov_vattr_list_merge(work.pools, record.attrs[i], record.attrs[i - 1]);
      continue;
    }
    // With bounds 3 and 6 and rank 2, segments ending at 4 and 5 get ranks 3 and 4, and later ones
    // keep 4.
    if (i > values.rises_behind && i < values.rises_before) ++rank;
    sides.own = parts[i - 1];
    if (values.segment_number) sides.number = ++*values.segment_number;
    OvEnd from = vertex(i - 1), to = vertex(i);
    ov_store_add_segment(work, from, to, sides);
  }
}
