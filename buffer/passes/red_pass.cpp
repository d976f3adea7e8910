#include "buffer/passes/red_pass.h"

#include <algorithm>
#include <cmath>

#include "buffer/clear_outline.h"
#include "buffer/holes.h"
#include "buffer/input_dissolve.h"
#include "buffer/outline/deloop.h"
#include "buffer/passes/shrunk_holes.h"
#include "buffer/passes/tracks.h"
#include "buffer/slivers.h"
#include "host/shape_buffer.h"
#include "runtime/profile_clock.h"

KN_AreaRedPass::Shortcuts KN_AreaRedPass::shortcuts_for(const KN_Feature& feature,
                                                        bool no_clean) const {
  // Rings that a dissolve has made run around their inside.
  const bool has_clean_rings = op_.previous && !op_.globe && feature.second_id != kSliverMark;
  const bool has_many_holes =
      has_clean_rings &&
      KN_Shape_Read_Layout(feature.shape, KN_PartStarts::marked).parts > kManyRings;
  const bool planar = op_.options.planar();
  const bool shrinks_holes = has_many_holes && planar && !op_.target.has_z && !op_.target.has_m;
  return {
      // Thousands of lakes are worth closing however straight their shores are.
      .closes_holes = !op_.globe && (!no_clean || has_many_holes),
      .shrinks_holes = shrinks_holes,
      // The outline of one ring among several ends at the ring itself, and a dissolve with a
      // tolerance would open gaps between it and the area. That of the only ring covers all that
      // lies in it.
      .outer_side_of_one = has_clean_rings && !shrinks_holes,
      .outer_side_of_several = has_clean_rings && planar,
  };
}

void KN_AreaRedPass::buffer(KN_Feature& feature, const KN_BufferValues& given, bool no_clean) {
  const KN_BufferValues values =
      KN_Buffer_Set_Up_Feature(op_.graph, op_.context, pass_, feature, given, true);
  const Shortcuts shortcuts = shortcuts_for(feature, no_clean);
  if (shortcuts.closes_holes)
    KN_Buffer_Count_Closing_Holes(feature.shape, values, op_.context.buffer.stats);
  if (!op_.options.planar() &&
      KN_Buffer_Keep_Clear(op_, feature, values, &feature, pass_.zone.last))
    return;

  // Within the tolerance a hole's vertices may stay where they were, though it does not close.
  const double scrub_height =
      std::fmax(std::fmax(given.chord_height, values.chord_height), op_.graph.params.xy_tolerance);
  Area area{feature, {values, pass_.zone, no_clean}, {values.distance, scrub_height}};
  if (!op_.options.planar() && !pass_.is_retry) {
    if (const KN_BufferRun run =
            KN_Buffer_Dissolve_Rings(op_, feature, values, pass_.zone.last, images_.outlines)) {
      ++raw_dissolves;
      keep(*run, area, false);
      return images_.outlines.renew();
    }
  }
  std::vector<int32_t> with_shrunk_holes;
  if (shortcuts.shrinks_holes) {
    with_shrunk_holes = KN_Buffer_Shrink_Holes(op_, images_.feature, area.how, feature.shape);
    area.feature.shape = with_shrunk_holes.data();
  }
  KN_Buffer_Load_Feature(images_.feature, op_.source, feature);
  const KN_StretchTable stretches = KN_StretchTable_Fill_Rings(*images_.feature);
  if (stretches.empty()) return;

  area.how.outer_side_only =
      stretches.size() == 1 ? shortcuts.outer_side_of_one : shortcuts.outer_side_of_several;
  on_tracks_ ? draw_on_tracks(area, stretches) : draw_in_sequence(area, stretches);
  if (images_.group.records() > 0 || !area.bands.empty()) dissolve_group(area);
  if (pile_.full()) empty_pile();
}

void KN_AreaRedPass::finish() {
  if (!pile_.empty()) empty_pile();
  if (op_.options.planar() && !KN_Buffer_Dissolve_Few(op_, pass_) && !pass_.zone.last)
    KN_Buffer_Dissolve_Zone(op_, pass_.least_tolerance);
}

// Planar buffers take polygons as they come, for the last dissolve to unite.
void KN_AreaRedPass::add_piece(const KN_Feature& polygon) {
  KN_Buffer_Keep(op_, polygon, nullptr);
}

void KN_AreaRedPass::empty_pile() {
  std::vector<std::vector<KN_LineOutline>> groups = pile_.take_groups();
  std::vector<KN_KeptShapes> dissolved(groups.size());
  KN_Buffer_Share_Work(op_, groups.size(), [&](KN_Context& context, std::size_t group) {
    dissolved[group] = KN_Buffer_Dissolve_Outlines(op_, context, groups[group],
                                                   KN_Group_Dissolve(pass_.least_tolerance));
  });
  raw_dissolves += static_cast<int32_t>(groups.size());
  for (KN_KeptShapes& polygons : dissolved)
    for (KN_KeptShape& polygon : polygons) add_piece(polygon.feature());
}

void KN_AreaRedPass::draw_in_sequence(Area& area, const KN_StretchTable& stretches) {
  const auto draw = [&](const KN_Stretch& stretch, const KN_BufferSink& sink) {
    KN_Buffer_Draw_Area_Stretch(op_, area.how, stretch, images_.feature, sink, false);
  };
  if (op_.options.planar()) {
    add_piece(area.feature);
    for (const KN_Stretch& stretch : stretches)
      draw(stretch, [&](KN_Feature& outline) { pile_.add({KN_KeptShape(outline)}); });
    return;
  }

  // Outlines are counted by how often they run around a place. In an area that crosses itself one
  // half would be taken off the other, so that has to wait for the group.
  KN_WorkImage& outlines = images_.outlines;
  const bool waits = KN_Buffer_Crosses_Itself(area.feature.shape);
  (waits ? images_.group : outlines).add(op_.source, area.feature);
  const int32_t dissolves_before = raw_dissolves;
  KN_OutlinePile pile;
  for (const KN_Stretch& stretch : stretches) {
    draw(stretch, [&](KN_Feature& outline) { pile.add({KN_KeptShape(outline)}); });
    if (!stretch.ends_record && !pile.full()) continue;
    KN_Buffer_Stage_Pile(op_, pile, area.how.values.tolerance, outlines);
    const bool completes =
        &stretch == &stretches.back() && raw_dissolves == dissolves_before && !waits;
    dissolve_outlines(area, completes);
  }
}

void KN_AreaRedPass::draw_on_tracks(Area& area, const KN_StretchTable& stretches) {
  const KN_ProfileScope clock("function");
  const bool planar = op_.options.planar();
  planar ? add_piece(area.feature) : images_.group.add(op_.staged, area.feature);
  const auto sink = [&](KN_Feature& polygon) {
    planar ? add_piece(polygon) : area.bands.push_back(KN_KeptShape(polygon));
  };
  const int32_t tracks = std::max(op_.tracks, 1);
  std::vector<std::vector<OvCoord>> drawn(tracks + 1);  // the last stretch of each, from 1
  const auto drawing = [&](KN_AreaOutlining how) -> KN_DrawStretch {
    return [&, how](int32_t track, const KN_Stretch& stretch, KN_WorkImage& feature,
                    KN_WorkImage& outlines) {
      KN_Buffer_Draw_Area_Stretch(op_, how, stretch, feature, KN_Buffer_Stage(op_, outlines), false,
                                  &drawn[track]);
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
  KN_BufferTracks_Run(op_, area.feature, KN_FTYPE_AREA, stretches, values.tolerance,
                      drawing(area.how), sink, checks ? &check : nullptr);
}

// A dissolve that completes the buffer, having had all its pieces, goes past the group.
void KN_AreaRedPass::dissolve_outlines(Area& area, bool completes) {
  ++raw_dissolves;
  const KN_BufferRun run = KN_Buffer_Dissolve_Image(images_.outlines, KN_Setup::Buffer_Dissolve,
                                                    area.how.values.tolerance);
  if (completes) {
    keep(*run, area, false);
  } else {
    KN_BufferWriting writing = KN_Buffer_By_Parts(op_);
    writing.if_empty = {};  // a band that is far narrower than the tolerance adds nothing
    KN_Buffer_Write(op_, *run, writing, [&](KN_Feature& band) { area.bands.emplace_back(band); });
  }
  images_.outlines.renew();
}

void KN_AreaRedPass::dissolve_group(Area& area) {
  ++group_dissolves;
  for (KN_KeptShape& band : KN_Buffer_Merge_Heap(op_, op_.context, std::move(area.bands)))
    images_.group.add(op_.staged, band.feature());
  const double tolerance =
      op_.graph.params.xy_tolerance * (on_tracks_ ? 1 : pass_.zone.tolerance_factor);
  const KN_BufferRun run =
      KN_Buffer_Dissolve_Image(images_.group, KN_Setup::Buffer_Final_Dissolve, tolerance);
  keep(*run, area, pass_.zone.last && op_.options.multi_part());
  images_.group.renew();
}

void KN_AreaRedPass::keep(KN_OverlayRequest& run, const Area& area, bool scrubs) {
  KN_Buffer_Write(op_, run, KN_Buffer_By_Parts(op_, area.feature.rows), [&](KN_Feature& buffer) {
    if (scrubs)
      op_.context.buffer.stats.output_holes +=
          KN_Buffer_Group_Scrub(buffer.shape, area.feature.shape, area.scrub, op_.globe);
    KN_Buffer_Keep(op_, buffer, &area.feature);
  });
}
