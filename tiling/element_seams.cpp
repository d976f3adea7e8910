/*
 * Joins the line or point pieces that tiles have staged in one store of a seam image and adds the
 * results to an output class. The public functions differ only in store, tracks and sink; each
 * hands these to dissolve_lines or dissolve_points, which first prepares the store and then
 * describes the run in one KN_SeamDissolve. That description carries a setup chosen by planarity
 * and a write callback that starts the writer on the output before it writes anything. The
 * preparation must come before the run, which works on the prepared pieces.
 */
#include "tiling/element_seams.h"

#include "glenvor/host_data.h"
#include "request/pre_integration.h"
#include "runtime/profile_clock.h"
#include "tiling/base/border_stretches.h"
#include "writers/element_seams.h"
#include "writers/tiled_elements.h"

namespace {

// Tracks take the first store; none is a run on the caller's thread.
struct Place {
  // The store counts from 1, so it is lowered by one wherever it indexes seam_stores.
  int32_t store, tracks;
};

// Any track count but 0 takes the parallel run, so a single track is still a parallel run and not
// the sequential one.
void dissolve(const KN_SeamDissolve& seams, Place place) {
  place.tracks ? KN_Seams_Dissolve_PRL(seams, place.tracks) : KN_Seams_Dissolve(seams);
}

// ---- Lines

KN_VertexMethods line_methods(const KN_Context& context, const KN_OverlayOptions& options) {
  // Only planar single-part lines go without methods; the other three combinations take those of
  // the writer's context.
  if (options.planar() && !options.multi_part()) return {};
  return KN_Write_Context_Methods(context);
}

void dissolve_lines(KN_ClassImage& seam, KN_Class& output, const KN_OverlayOptions& options,
                    Place place, const KN_FeatureSink& add) {
  const bool planar = options.planar();
  // Lines that meet on a border may have hardly parted where a spare is cut, so that its end is
  // theirs together.
  KN_TileOutputStore_Group_Pieces(*seam.seam_stores[place.store - 1], seam,
                                  {.planar = planar, .shortest_spare = kTileReach});
  // Handed to the run through the adjust callback as GraphKindFlag, so it must be settled before
  // dissolve is called.
  const bool keeps_uprights = !planar && seam.context->settings.z_method == KN_ADJUST_SPREAD;
  const auto write = [&](KN_ResultWriter& writer, int32_t track) {
    // Only multi-part lines on a numbered track pass their track on and close the progress. Track
    // 3 gives 3 with multi-part and 0 with single-part, and a run on track 0 gives 0 either way.
    const bool of_track = track != 0 && options.multi_part();
    KN_LineSeams lines{.multi_part = options.multi_part(),
                       .merge = {},
                       .methods = line_methods(*writer.context, options),
                       .track = of_track ? track : 0,
                       .closes_progress = of_track};
    if (!planar) lines.merge = KN_SegmentMerge::pairs;
    KN_Write_Start(writer, output);
    KN_Write_Lines_Seams(writer, lines, KN_Seam_Sink(KN_SHAPE_POLYLINE, add));
  };
  dissolve({.seam = seam,
            .kind = KN_FTYPE_LINE,
            .store = place.store,
            .setup = planar ? KN_Setup::Line_Seam_Dissolve_Planar
                            : KN_Setup::Line_Seam_Dissolve_NonPlanar,
            .adjust = [&](OverlayControlData& control) { control.GraphKindFlag = keeps_uprights; },
            .write = write},
           place);
}

// ---- Points

void dissolve_points(KN_ClassImage& seam, KN_Class& output, const KN_OverlayOptions& options,
                     Place place, const KN_FeatureSink& add) {
  const KN_ProfileScope clock("finaldissolve");
  // Must precede dissolve, because it settles which tile's copy of a shared point stays in the
  // input. Planar runs go without it.
  if (!options.planar()) KN_ClassImage_PreIntegrate_Points(seam, place.store);
  // The sink's shape and the multi-part flag given to KN_Write_Points_Seams both follow from the
  // same option and have to agree.
  const KN_SHAPE_KIND shape = options.multi_part() ? KN_SHAPE_MULTIPOINT : KN_SHAPE_POINT;
  const auto write = [&](KN_ResultWriter& writer, int32_t) {
    KN_Write_Start(writer, output);
    KN_Write_Points_Seams(writer, options.multi_part(), KN_Seam_Sink(shape, add));
  };
  dissolve({.seam = seam,
            .kind = KN_FTYPE_POINT,
            .store = place.store,
            .setup = options.planar() ? KN_Setup::Point_Seam_Dissolve_Planar
                                      : KN_Setup::Point_Seam_Dissolve_NonPlanar,
            .write = write},
           place);
}

}  // namespace

void KN_ClassImage_PreIntegrate_Points(KN_ClassImage& seam, int32_t store) {
  // Each group keeps its key, its range of records and the tile it came from, in the order of the
  // store. A store without key groups yields an empty list.
  std::vector<KN_PointGroup> groups;
  for (const KN_KeyGroup& piece : seam.seam_stores[store - 1]->key_groups)
    groups.push_back({piece.key, piece.first_record, piece.part_count, piece.tile});
  KN_ClassImage_PreIntegrate_Point_Groups(seam, groups);
}

void KN_Dissolve_Line_Seams_SEQ(KN_ClassImage& seam, KN_Class& output,
                                const KN_OverlayOptions& options, int32_t store) {
  dissolve_lines(seam, output, options, {store, 0}, KN_Sink_Add(output));
}

void KN_Dissolve_Point_Seams_SEQ(KN_ClassImage& seam, KN_Class& output,
                                 const KN_OverlayOptions& options, int32_t store) {
  dissolve_points(seam, output, options, {store, 0}, KN_Sink_Add(output));
}

void KN_DissolveLineTileBoundaries_PRL(KN_ClassImage& seam, KN_Class& output,
                                       const KN_OverlayOptions& options, knfeaturecache& queue,
                                       int32_t tracks) {
  const KN_FeatureSink add_numbered = KN_Sink_Add_PRL(output, &queue);
  // Wraps the parallel add for multi-part lines: a non-planar line first asks the host for an
  // identifier, and a failure there is raised by KN_Check before anything is added. The second
  // identifier is cleared for planar lines too.
  const auto add_multi_part = [&](KN_ResultWriter& writer) {
    // Hosts see this request for every chained line, though the add gives it the running number.
    if (!options.planar()) KN_Check(KN_Fid_Get_New_PRL(&output, &writer.feature.id));
    writer.feature.second_id = 0;
    add_numbered(writer);
  };
  // Single-part lines go straight to the output's plain add, so the queue plays no part for them.
  dissolve_lines(seam, output, options, {1, tracks},
                 options.multi_part() ? add_multi_part : KN_Sink_Add(output));
}

void KN_DissolvePointTileBoundaries_PRL(KN_ClassImage& seam, KN_Class& output,
                                        const KN_OverlayOptions& options,
                                        KN_TileFeatureCache& delayed, int32_t tracks) {
  dissolve_points(seam, output, options, {1, tracks}, KN_Sink_Delay_Points(output, delayed));
}
