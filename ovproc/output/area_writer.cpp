// The area result: polygon by polygon, in the order of their numbers. The outside of all polygons
// comes first where the run numbers or wants it as one.

#include <span>

#include "ovproc/base/exchange.h"
#include "ovproc/input/plain_overlaps.h"
#include "ovproc/input/readers.h"
#include "ovproc/input/source_tally.h"
#include "ovproc/output/area_sources.h"
#include "ovproc/output/region_borders.h"
#include "ovproc/output/results.h"
#include "ovproc/output/ring_writer.h"
#include "ovproc/output/text_tables.h"
#include "ovproc/output/writers.h"
#include "ovproc/structure/structure.h"
#include "runtime/log.h"

namespace {

// One instance serves one run. It gives out the polygon numbers and gathers, in sources_ and
// borders_, what write_regions needs at the end.
class AreaWriter {
 public:
  explicit AreaWriter(OvWorkArea& work)
      : work_(work),
        params_(*work.params),
        plan_(ov_output_plan(work)),
        sources_(work),
        borders_(work),
        rings_(work) {}

  void begin();
  void write_polygons();
  void write_regions();  // once all polygons are written
  void log_counts() const;

 private:
  void write_polygon(std::span<OvRing> rings, bool is_outside);
  void write_skipped(const OvPoint* before);
  void write_references(int32_t number);
  void write_reference(int32_t number, int32_t layer, int32_t feature);
  void write_to_files(int32_t polygon);
  void write_record();

  OvWorkArea& work_;
  const OvParamBlock& params_;
  const OvSinkPlan& plan_;
  OvAreaSources sources_;
  OvRegionBorders borders_;
  OvRingWriter rings_;
  int32_t polygon_shapes_ = 0;
  // The number last given out, to a polygon of the structure or to a skipped one; write_skipped
  // counts on from it.
  int32_t last_polygon_ = 0;
  int32_t skipped_ = 0;  // polygons so far that the structure does not know
};

void AreaWriter::begin() {
  if (ov_logging(work_)) {
    KN_Log_Print(work_.log, "\n");
    KN_Log_Section(work_.log, "OUTPUT");
    KN_Log_Print(work_.log, "\n");
  }
  if (params_.pre_overlay_pass) work_.params->window = OV_EMPTY_BOX;
  // log_counts reports the rows and chains counted from here, and write_polygon tests the ring
  // count for 0, so this must come before the first polygon.
  ov_table_rows(work_) = 0;
  work_.numbers.rings = work_.numbers.chains = 0;
}

void AreaWriter::write_polygons() {
  OvPolygons& polygons = work_.polygons;
  // Lines that enclose nothing are arcs of a coverage all the same.
  const bool only_lines =
      plan_.coverage && ov_outside_is_polygon(params_) && !polygons.outside.empty();
  // With plain overlaps alone the run goes on: the loop over the rings finds nothing, and the last
  // write_skipped writes them all.
  if (polygons.count == 0 && !only_lines && !work_.plain_overlaps) {
    if (ov_logging(work_)) KN_Log_Print(work_.log, "No output\n");
    // A coverage always has a polygon 1, here one without arcs.
    if (plan_.coverage) ov_exchange.Coverage_Write_Polygon(work_, 1);
    return;
  }
  if (ov_outside_is_polygon(params_) || plan_.separate_universe)
    write_polygon(polygons.outside, true);

  // The rings of a polygon must stand next to each other. Ring polygons 2, 2, 3 give the groups
  // [0, 2) and [2, 3); a polygon whose rings were scattered would be written several times.
  const std::span<OvRing> rings = polygons.rings;
  for (std::size_t first = 0, last = 0; first < rings.size(); first = last) {
    while (last < rings.size() && rings[last].polygon == rings[first].polygon) ++last;
    // The start of a polygon's first ring stands for its top. The skipped ones before it must go
    // first, since they shift its number.
    write_skipped(&rings[first].start->at());
    write_polygon(rings.subspan(first, last - first), false);
  }
  // Without a limit this writes the skipped ones that lie behind the last polygon.
  write_skipped(nullptr);
  if (ov_logging(work_)) KN_Log_Print(work_.log, "  Void polygons: %d\n", polygons.voids);
  if (params_.has_labels()) ov_structure_label_unselected(work_);
}

// Both collections span polygons: examine fills the references and write_polygon the borders, so
// neither is complete before the last polygon.
void AreaWriter::write_regions() {
  if (plan_.region_references) sources_.regions().write();
  if (plan_.region_borders) borders_.write();
}

void AreaWriter::log_counts() const {
  if (!ov_logging(work_)) return;
  if (plan_.line_shapefile) KN_Log_Print(work_.log, "  Line shapes: %d\n", rings_.line_shapes());
  if (plan_.area_shapefile) KN_Log_Print(work_.log, "  Polygon shapes: %d\n", polygon_shapes_);
  if (plan_.coverage) KN_Log_Print(work_.log, "  Arcs: %d\n", work_.numbers.chains);
  KN_Log_Print(work_.log, "  Rows: %d\n", ov_table_rows(work_));
}

void AreaWriter::write_polygon(std::span<OvRing> rings, bool is_outside) {
  if (rings.empty()) throw OV_POLYGON_EMPTY;
  KN_RecordPool_Poll(work_.pools);
  // The structure's numbers leave out the skipped polygons. If its polygon 2 is followed by one
  // skipped, that one becomes 3, and the structure's polygon 3 is written as 4.
  const int32_t polygon = last_polygon_ = rings.front().polygon + skipped_;
  // Ring 1 is left to a border around all.
  if (polygon == 1 && work_.numbers.rings == 0) work_.numbers.rings = 1;
  // wanted, keys and without_area answer from what examine finds here, so it has to run before
  // them for each polygon.
  sources_.examine(rings, polygon, is_outside);
  if (plan_.region_borders) borders_.add(rings);
  const bool wanted = sources_.wanted();
  // The rings of an unwanted polygon are passed on as well, with the flag, and it keeps its
  // number; just its references, shapes and records are left out.
  for (OvRing& ring : rings) rings_.write(ring, polygon, wanted);
  if (!wanted) return;

  // Shapes are numbered without gaps, so references follow the shape count where there is an area
  // shapefile. If polygon 5 is the third one wanted, its references name 3, while the coverage and
  // the database still get 5.
  const int32_t number = plan_.area_shapefile ? ++polygon_shapes_ : polygon;
  write_references(number);
  write_to_files(polygon);
  if (plan_.channels) write_record();
}

// What skipped areas have in common with others, as far as its tops lie before that of a polygon.
void AreaWriter::write_skipped(const OvPoint* before) {
  if (!work_.plain_overlaps) return;
  const OvPlainOverlaps& skipped = *work_.plain_overlaps;
  // skipped_ is both the index of the next overlap and the shift for the structure's numbers. The
  // overlaps must be sorted by their first outline point, as the loop stops at the first that does
  // not lie before the limit.
  while (skipped_ < std::ssize(skipped.polygons())) {
    const OvPlainOverlaps::Polygon& polygon = skipped.polygons()[skipped_];
    const std::span<const OvPoint> outline = polygon.outline;
    if (before && !ov_point_before(outline.front(), *before)) break;
    KN_RecordPool_Poll(work_.pools);
    for (const OvPoint& at : outline)
      ov_output_add_vertex(work_, OvSlot::polygon, &at == outline.data(), {.at = at});
    // Both counts move before the references are written, because these carry the new
    // last_polygon_.
    ++skipped_;
    ++last_polygon_;
    for (const OvClassKey area : skipped.sources(polygon))
      write_reference(last_polygon_, ov_key_layer(area), ov_key_feature(area));
    ov_output_write_record(work_, OvSlot::polygon);
  }
}

void AreaWriter::write_references(int32_t number) {
  if (params_.code_is(OV_OP_LABEL_COVERAGE) || plan_.region_mode) return;
  // The keys come sorted and without repeats, so a source met along many segments is referred to
  // once.
  const std::span<const OvClassKey> sources = sources_.keys();
  for (const OvClassKey source : sources)
    write_reference(number, ov_key_layer(source), ov_key_feature(source));
  // Readers number the polygons by their references.
  if (sources.empty() && plan_.channels && plan_.polygon_arcs_as_lines)
    return ov_output_write_prf(work_, number, 0, 0);
}

void AreaWriter::write_reference(int32_t number, int32_t layer, int32_t feature) {
  if (plan_.coverage) ov_exchange.Coverage_Write_Polygon_Parentage(work_, number, layer, feature);
  ov_table_par(work_, number, layer, feature);
  if (!plan_.channels) return;
  // Dissolved polygons get no reference in the channels; at most their source feature is tallied,
  // and that without the polygon's number.
  if (!plan_.dissolve) return ov_output_write_prf(work_, number, layer, feature);
  if (params_.dissolve_mode == kGroupTallied) ov_output_tally_source_record(work_, feature);
}

void AreaWriter::write_to_files(int32_t polygon) {
  if (plan_.area_shapefile) ov_exchange.Shapefile_Write_Polygon(work_);
  if (plan_.coverage) ov_exchange.Coverage_Write_Polygon(work_, polygon);
  if (plan_.database) ov_exchange.SpatialDb_Write_Polygon(work_, polygon);
}

void AreaWriter::write_record() {
  if (plan_.region_mode) return ov_output_write_record(work_, OvSlot::region);
  if (plan_.dissolve) {
    ov_output_drop_feature(work_, OvSlot::polygon);
    return;
  }
  // The mark needs both: a plan that counts polygons, and a polygon that no area covers and whose
  // boundary belongs in part to none.
  const bool marked = plan_.counted_polygons && sources_.without_area();
  ov_output_write_record(work_, OvSlot::polygon, marked);
}

}  // namespace

void ov_output_write_areas(OvWorkArea& work) {
  AreaWriter writer(work);
  writer.begin();
  // begin stays outside the attempt, so the counters are already reset whenever log_counts reads
  // them.
  OvAttempts writing;  // the log has the counts of a failed run, too
  writing.take([&] {
    writer.write_polygons();
    writer.write_regions();
  });
  writer.log_counts();
  writing.conclude();
}
