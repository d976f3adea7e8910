#include "buffer/passes/red_pass.h"

#include <algorithm>
#include <cmath>

#include "buffer/holes.h"
#include "buffer/outline/deloop.h"
#include "buffer/passes/tracks.h"
#include "runtime/profile_clock.h"

namespace {

// Records in an image above which it is dissolved.
constexpr int32_t kMostOutlines = 200'000, kMostInGroup = 50'000;

}  // namespace

void KN_AreaRedPass::buffer(KN_Feature& feature, const KN_BufferValues& given, bool no_clean,
                            bool is_last) {
  const KN_BufferValues values =
      KN_Buffer_Set_Up_Feature(op_.graph, op_.context, pass_, feature, given, true);
  if (!no_clean && !op_.globe)
    KN_Buffer_Count_Closing_Holes(feature.shape, values, op_.context.buffer.stats);
  KN_Buffer_Load_Feature(images_.feature, op_.source, feature);
  const KN_StretchTable stretches = KN_StretchTable_Fill_Rings(*images_.feature);
  if (stretches.empty()) return;

  const double scrub_height = std::fmax(given.chord_height, values.chord_height);
  const Area area{
      feature, {values, pass_.zone, no_clean}, {values.distance, scrub_height}, is_last};
  on_tracks_ ? draw_on_tracks(area, stretches) : draw_in_sequence(area, stretches);

  const bool waits = op_.options.planar() && !pass_.zone.last && !is_last;
  if (images_.group.records() > (waits ? kMostInGroup : 0)) dissolve_group(&area);
}

void KN_AreaRedPass::finish() {
  if (images_.group.records() > 0) dissolve_group(nullptr);
}

void KN_AreaRedPass::draw_in_sequence(const Area& area, const KN_StretchTable& stretches) {
  KN_WorkImage& outlines = images_.outlines;
  outlines.add(op_.source, area.feature);
  const int32_t dissolves_before = op_.options.planar() ? 0 : raw_dissolves;
  for (const KN_Stretch& stretch : stretches) {
    KN_Buffer_Draw_Area_Stretch(op_, area.how, stretch, images_.feature, outlines, false);
    if (!stretch.ends_record && outlines.records() <= kMostOutlines) continue;
    const bool ends_work = &stretch == &stretches.back() && (area.is_last || !op_.options.planar());
    dissolve_outlines(area, ends_work && raw_dissolves == dissolves_before);
  }
}

void KN_AreaRedPass::draw_on_tracks(const Area& area, const KN_StretchTable& stretches) {
  const KN_ProfileScope clock("function");
  images_.group.add(op_.source, area.feature);
  std::vector<std::vector<OvCoord>> drawn(std::max(op_.tracks, 1) +
                                          1);  // the last stretch of each track
  const auto drawing = [&](KN_AreaOutlining how) -> KN_DrawStretch {
    return [&, how](int32_t track, const KN_Stretch& stretch, KN_WorkImage& feature,
                    KN_WorkImage& outlines) {
      KN_Buffer_Draw_Area_Stretch(op_, how, stretch, feature, outlines, false, &drawn[track]);
    };
  };

  // A band that is too narrow somewhere may have lost a loop that it needed.
  const KN_BufferValues& values = area.how.values;
  const auto passes = [&](int32_t track, const KN_Feature& band) {
    return std::ssize(drawn[track]) < kFewestGeodesicDelooped ||
           KN_Buffer_Zone_Geodesic_Check(band.shape, drawn[track], values, *op_.globe).ok();
  };
  const KN_BandCheck check{passes, drawing({values, pass_.zone, true})};
  const bool checks = op_.globe && op_.options.multi_part() && !area.how.no_clean &&
                      pass_.zone.first() && pass_.zone.last;
  KN_BufferTracks_Run(op_, area.feature, KN_FTYPE_AREA, stretches, drawing(area.how),
                      KN_Buffer_Stage(op_, images_.group), checks ? &check : nullptr);
}

// A dissolve that completes the buffer, having had all its pieces, goes past the group.
void KN_AreaRedPass::dissolve_outlines(const Area& area, bool completes) {
  ++raw_dissolves;
  const KN_BufferRun run =
      KN_Buffer_Dissolve_Image(images_.outlines, KN_Setup::Buffer_Dissolve, {OV_CRACK_OVERFLOW});
  if (completes)
    keep(*run, &area, false);
  else
    KN_Buffer_Write(op_, *run, KN_Buffer_By_Parts(op_), KN_Buffer_Stage(op_, images_.group));
  pass_.direct = completes;
  images_.outlines.renew();
}

// Without an area, of planar buffers that have waited.
void KN_AreaRedPass::dissolve_group(const Area* area) {
  ++group_dissolves;
  const KN_RoleChange factor(op_.context.buffer.tolerance_factor,
                             on_tracks_ ? 1 : pass_.zone.tolerance_factor);
  const KN_BufferRun run = KN_Buffer_Dissolve_Image(images_.group, KN_Setup::Buffer_Final_Dissolve);
  keep(*run, area, area && pass_.zone.last && op_.options.multi_part());
  pass_.direct = group_dissolves == 1 && (!area || area->is_last);
  images_.group.renew();
}

void KN_AreaRedPass::keep(KN_OverlayRequest& run, const Area* area, bool scrubs) {
  const KN_Feature* const source = area && !op_.options.planar() ? &area->feature : nullptr;
  const KN_BufferWriting writing = KN_Buffer_By_Parts(op_, source ? source->rows : nullptr);
  KN_Buffer_Write(op_, run, writing, [&](KN_Feature& buffer) {
    if (scrubs)
      op_.context.buffer.stats.output_holes +=
          KN_Buffer_Group_Scrub(buffer.shape, area->feature.shape, area->scrub, op_.globe);
    KN_Buffer_Keep(op_, buffer, source);
  });
}
