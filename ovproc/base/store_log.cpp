// What the segment store writes to the logs.

#include <cinttypes>
#include <cmath>

#include "ovproc/base/segment_store.h"
#include "ovproc/base/work_area.h"
#include "runtime/log.h"

void ov_store_dump_segment(OvWorkArea& work, const OvHalfSegment* half) {
  if (!KN_Log_Enabled()) return;
  // Point segments are shown from their second half and other kinds from their first, whichever
  // half is passed in. Only the Bt field tells which one that was.
  const bool takes_partner = half->is_first() == (half->segment()->kind == kPointSegment);
  const OvHalfSegment* shown = takes_partner ? half->partner() : half;
  const OvVertex& v1 = *shown->vertex;
  // At this corner of the frame the partner is left out and a default vertex takes its place, so
  // the printed length is measured to that one.
  const bool upper_left_limit = v1.at == OvPoint{-OV_GRID_NULL, OV_GRID_NULL};
  const OvVertex v2 = upper_left_limit ? OvVertex{} : *shown->partner()->vertex;
  // Frame ends lie too far apart for a difference of integers.
  const double length = std::hypot(static_cast<double>(v2.at.x) - static_cast<double>(v1.at.x),
                                   static_cast<double>(v2.at.y) - static_cast<double>(v1.at.y));
  const OvCoordConversion& mapping = work.frame.mapping;
  // Both ends appear twice, in grid units and as converted coordinates.
  KN_Log_Print(KN_Log_Stream(),
               "SegDump Point IDs %d %d\n"
               "SegDump Line ID %d Bt %d\n"
               "SegDump %" PRId64 " %" PRId64 " %d %" PRId64 " %" PRId64
               " %d %f\n"
               "SegDump %f %f %f %f\n",
               v1.number, v2.number, static_cast<int32_t>(half->segment()->sequence), half->half,
               v1.at.x, v1.at.y, v1.serial, v2.at.x, v2.at.y, v2.serial, length,
               ov_coord_x_from_grid(mapping, v1.at.x), ov_coord_y_from_grid(mapping, v1.at.y),
               ov_coord_x_from_grid(mapping, v2.at.x), ov_coord_y_from_grid(mapping, v2.at.y));
}

// The figures are the tree's levels and its leaves. A new root raises the levels, and removals do
// not lower them; the leaves follow both splits and removals.
void ov_yskip_print_stats(OvWorkArea& work) {
  KN_Log_Print(work.log,
               "\n"
               "  Y-skiplist top level: %d\n"
               "  Y-bone number of lists: %d\n",
               work.store.levels, work.store.leaves);
}
