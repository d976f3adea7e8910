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
  int32_t write_polygons();
  int32_t finish();

 private:
  int32_t write_polygon(std::span<const OvRing> rings, bool is_outside);
  int32_t write_spared(const OvPoint* before);
  int32_t write_references(int32_t number);
  int32_t write_reference(int32_t number, int32_t layer, int32_t feature);
  int32_t write_to_files(int32_t polygon);
  int32_t write_record();

  OvWorkArea& work_;
  const OvParamBlock& params_;
  const OvSinkPlan& plan_;
  OvAreaSources sources_;
  OvRegionBorders borders_;
  OvRingWriter rings_;
  int32_t polygon_shapes_ = 0;
  int32_t last_polygon_ = 0;
  int32_t spared_ = 0;  // polygons so far that the structure does not know
};

void AreaWriter::begin() {
  if (ov_logging(work_)) {
    KN_Log_Print(work_.log, "\n");
    KN_Log_Section(work_.log, "OUTPUT");
    KN_Log_Print(work_.log, "\n");
  }
  if (params_.pre_overlay_pass) work_.params->window = OV_EMPTY_BOX;
  ov_table_rows(work_) = 0;
  work_.numbers.rings = work_.numbers.chains = 0;
}

int32_t AreaWriter::write_polygons() {
  const OvPolygons& polygons = work_.polygons;
  // Lines that enclose nothing are arcs of a coverage all the same.
  const bool only_lines =
      plan_.coverage && ov_outside_is_polygon(params_) && !polygons.outside.empty();
  if (polygons.count == 0 && !only_lines && !work_.plain_overlaps) {
    if (ov_logging(work_)) KN_Log_Print(work_.log, "No output\n");
    // A coverage always has a polygon 1, here one without arcs.
    return plan_.coverage ? ov_exchange.Coverage_Write_Polygon(work_, 1) : 0;
  }
  if (ov_outside_is_polygon(params_) || plan_.separate_universe)
    if (const int32_t status = write_polygon(polygons.outside, true)) return status;

  const std::span<const OvRing> rings = polygons.rings;
  for (std::size_t first = 0, last = 0; first < rings.size(); first = last) {
    while (last < rings.size() && rings[last].polygon == rings[first].polygon) ++last;
    if (const int32_t status = write_spared(&rings[first].start->at())) return status;
    if (const int32_t status = write_polygon(rings.subspan(first, last - first), false))
      return status;
  }
  if (const int32_t status = write_spared(nullptr)) return status;
  if (ov_logging(work_)) KN_Log_Print(work_.log, "  Void polygons: %d\n", polygons.voids);
  if (params_.has_labels()) ov_structure_label_unselected(work_);
  return 0;
}

int32_t AreaWriter::finish() {
  int32_t status = 0;
  if (plan_.region_references) status = sources_.regions().write();
  if (plan_.region_borders) status = borders_.write();
  if (ov_logging(work_)) {
    if (plan_.line_shapefile) KN_Log_Print(work_.log, "  Line shapes: %d\n", rings_.line_shapes());
    if (plan_.area_shapefile) KN_Log_Print(work_.log, "  Polygon shapes: %d\n", polygon_shapes_);
    if (plan_.coverage) KN_Log_Print(work_.log, "  Arcs: %d\n", work_.numbers.chains);
    KN_Log_Print(work_.log, "  Rows: %d\n", ov_table_rows(work_));
  }
  return status;
}

int32_t AreaWriter::write_polygon(std::span<const OvRing> rings, bool is_outside) {
  if (rings.empty()) return OV_POLYGON_EMPTY;
  KN_RecordPool_Poll(work_.pools);
  const int32_t polygon = last_polygon_ = rings.front().polygon + spared_;
  // Ring 1 is left to a border around all.
  if (polygon == 1 && work_.numbers.rings == 0) work_.numbers.rings = 1;
  sources_.examine(rings, polygon, is_outside);
  if (plan_.region_borders) borders_.add(rings);
  const bool wanted = sources_.wanted();
  for (const OvRing& ring : rings)
    if (const int32_t status = rings_.write(ring, polygon, wanted)) return status;
  if (!wanted) return 0;

  const int32_t number = plan_.area_shapefile ? ++polygon_shapes_ : polygon;
  if (const int32_t status = write_references(number)) return status;
  if (const int32_t status = write_to_files(polygon)) return status;
  return plan_.channels ? write_record() : 0;
}

// What spared areas have in common with others, as far as its tops lie before that of a polygon.
int32_t AreaWriter::write_spared(const OvPoint* before) {
  if (!work_.plain_overlaps) return 0;
  const OvPlainOverlaps& spared = *work_.plain_overlaps;
  while (spared_ < std::ssize(spared.polygons())) {
    const OvPlainOverlaps::Polygon& polygon = spared.polygons()[spared_];
    const std::span<const OvPoint> outline = spared.outline(polygon);
    if (before && !ov_point_before(polygon.top, *before)) break;
    KN_RecordPool_Poll(work_.pools);
    for (const OvPoint& at : outline)
      if (const int32_t status =
              ov_output_add_vertex(work_, OvSlot::polygon, &at == outline.data(), {.at = at}))
        return status;
    ++spared_;
    ++last_polygon_;
    for (const OvClassKey area : spared.sources(polygon))
      if (const int32_t status =
              write_reference(last_polygon_, ov_key_layer(area), ov_key_feature(area)))
        return status;
    if (const int32_t status = ov_output_write_record(work_, OvSlot::polygon)) return status;
  }
  return 0;
}

int32_t AreaWriter::write_references(int32_t number) {
  if (params_.code_is(OV_OP_LABEL_COVERAGE) || plan_.region_mode) return 0;
  const std::span<const OvClassKey> sources = sources_.keys();
  for (const OvClassKey source : sources)
    if (const int32_t status =
            write_reference(number, ov_key_layer(source), ov_key_feature(source)))
      return status;
  // Readers number the polygons by their references.
  if (sources.empty() && plan_.channels && plan_.polygon_arcs_as_lines)
    return ov_output_write_prf(work_, number, 0, 0);
  return 0;
}

int32_t AreaWriter::write_reference(int32_t number, int32_t layer, int32_t feature) {
  if (plan_.coverage)
    if (const int32_t status =
            ov_exchange.Coverage_Write_Polygon_Parentage(work_, number, layer, feature))
      return status;
  ov_table_par(work_, number, layer, feature);
  if (!plan_.channels) return 0;
  if (!plan_.dissolve) return ov_output_write_prf(work_, number, layer, feature);
  return params_.dissolve_mode == kGroupTallied ? ov_output_tally_source_record(work_, feature) : 0;
}

int32_t AreaWriter::write_to_files(int32_t polygon) {
  if (plan_.area_shapefile)
    if (const int32_t status = ov_exchange.Shapefile_Write_Polygon(work_)) return status;
  if (plan_.coverage)
    if (const int32_t status = ov_exchange.Coverage_Write_Polygon(work_, polygon)) return status;
  return plan_.database ? ov_exchange.SpatialDb_Write_Polygon(work_, polygon) : 0;
}

int32_t AreaWriter::write_record() {
  if (plan_.region_mode) return ov_output_write_record(work_, OvSlot::region);
  if (plan_.dissolve) {
    ov_output_drop_feature(work_, OvSlot::polygon);
    return 0;
  }
  const bool marked = plan_.counted_polygons && sources_.without_area();
  return ov_output_write_record(work_, OvSlot::polygon, marked);
}

}  // namespace

int32_t ov_output_write_areas(OvWorkArea& work) {
  AreaWriter writer(work);
  writer.begin();
  const int32_t written = writer.write_polygons();
  const int32_t finished = writer.finish();
  return written ? written : finished;
}
