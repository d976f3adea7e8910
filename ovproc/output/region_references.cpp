#include "ovproc/output/region_references.h"

#include <algorithm>
#include <cstdlib>

#include "ovproc/base/exchange.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/text_tables.h"

namespace {

bool has_layer(const OvClassList& sources, int32_t layer) {
  const OvClassEntry* entry = sources.first;
  while (entry && ov_key_layer(entry->key) != layer) entry = entry->next;
  return entry;
}

}  // namespace

OvRegionReferences::OvRegionReferences(OvWorkArea& work) : work_(work), rule_(rule_of(work)) {}

OvRegionReferences::Rule OvRegionReferences::rule_of(const OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  if (!ov_output_plan(work).grid_region_references) return Rule::all;
  if (params.markers.merges_area_errors) return Rule::sponge;
  if (params.markers.update_nonplanar) return Rule::update;
  return params.tiled_run ? Rule::tiled : Rule::polygons;
}

void OvRegionReferences::add(const OvClassList& sources, int32_t polygon) {
  if (rule_ == Rule::polygons) return add_polygon(polygon);
  for (const OvClassEntry* entry = sources.first; entry; entry = entry->next)
    if (takes(entry->key, sources)) references_.push_back({running_number(entry->key), polygon});
}

bool OvRegionReferences::takes(OvClassKey key, const OvClassList& sources) const {
  const int32_t layer = ov_key_layer(key);
  switch (rule_) {
    case Rule::sponge:
      return layer == (ov_classlist_holds(sources, kTileFrameKey) ? 2 : 1);
    case Rule::update:  // the second layer replaces the first
      return layer != kTileLayer && (layer != 1 || !has_layer(sources, 2));
    case Rule::tiled:
      return layer != kTileLayer;
    default:
      return true;
  }
}

int32_t OvRegionReferences::running_number(OvClassKey key) const {
  const int32_t layer = ov_key_layer(key);
  const int32_t before = layer > 1 ? work_.params->layers[layer - 2].features : 0;
  return before + std::abs(ov_key_feature(key));
}

// Each polygon is a region, or part of the one to which the request's nesting map assigns it.
void OvRegionReferences::add_polygon(int32_t polygon) {
  if (polygon == last_polygon_) return;
  last_polygon_ = polygon;
  const OverlayControlData& request = work_.params->request;
  int32_t region = polygon;
  if (request.NestingMap && request.NestingLevelHook)
    request.NestingLevelHook(work_.params, OV_NESTING_GET_LEVEL, polygon, 0, &region);
  references_.push_back({region, polygon});
  int32_t& regions = work_.params->layers[0].features;
  regions = std::max(regions, region);
}

int32_t OvRegionReferences::write() {
  std::ranges::sort(references_);
  const auto repeated = std::ranges::unique(references_);
  references_.erase(repeated.begin(), repeated.end());

  const OvParamBlock& params = *work_.params;
  if (rule_ == Rule::polygons) return write_layer(1, 1, params.layers[0].features);
  if (rule_ == Rule::sponge) return write_layer(1, 1, params.layers[1].features);
  // Chunks of a run have no tile frame: both their layers have regions.
  const int32_t layers =
      params.tiled_run ? std::min(params.layer_count, kTileLayer - 1) : params.layer_count;
  for (int32_t layer = 1, first = 1; layer <= layers; ++layer) {
    const int32_t last = params.layers[layer - 1].features;
    if (const int32_t status = write_layer(layer, first, last)) return status;
    first = last + 1;
  }
  return 0;
}

int32_t OvRegionReferences::write_layer(int32_t layer, int32_t first, int32_t last) {
  auto at = std::ranges::lower_bound(references_, Reference{first, 0});
  for (; at != references_.end() && at->feature <= last; ++at)
    if (const int32_t status = write_one(layer, at->feature - first + 1, at->polygon))
      return status;
  return 0;
}

int32_t OvRegionReferences::write_one(int32_t layer, int32_t feature, int32_t polygon) {
  const OvSinkPlan& plan = ov_output_plan(work_);
  const bool is_outside = feature == 1 && work_.params->layers[layer - 1].has_outside();
  if (plan.coverage && !is_outside)
    if (const int32_t status =
            ov_exchange.Coverage_Write_Region_Parentage(work_, layer, feature, polygon))
      return status;
  ov_table_par(work_, layer, feature, polygon);
  return plan.channels ? ov_output_write_prf(work_, layer, feature, polygon) : 0;
}
