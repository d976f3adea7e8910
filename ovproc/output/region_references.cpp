/*
 * Chains up the polygons of each feature as they arrive and replays the chains in feature order at
 * the end. The rule fixed at construction decides which source layers count, or that polygons
 * themselves make the regions; add() and write() both follow it. Features of all layers share one
 * running numbering, which is turned back into numbers within the layer on output.
 */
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

OvRegionReferences::OvRegionReferences(OvWorkArea& work)
    : work_(work),
      rule_(rule_of(work)),
      regions_alone_(work.params->outputs.only_channels() &&
                     work.params->request.FeatureType[0] == KN_OUTPUT_REGION),
      outline_(work) {}

OvRegionReferences::Rule OvRegionReferences::rule_of(const OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  // The order counts: without grid references no marker matters, and merging area errors goes
  // before the nonplanar update.
  if (!ov_output_plan(work).grid_region_references) return Rule::all;
  if (params.markers.merges_area_errors) return Rule::sponge;
  if (params.markers.update_nonplanar) return Rule::update;
  return params.tiled_run ? Rule::tiled : Rule::polygons;
}

void OvRegionReferences::add(const OvClassList& sources, int32_t polygon) {
  if (rule_ == Rule::polygons) return add_polygon(polygon);
  const uint32_t layers = layers_of(sources);
  for (const OvClassEntry* entry = sources.first; entry; entry = entry->next)
    if (layers & ov_layer_bit(ov_key_layer(entry->key))) note(running_number(entry->key), polygon);
}

uint32_t OvRegionReferences::layers_of(const OvClassList& sources) const {
  constexpr uint32_t kAll = ~0u, kTile = ov_layer_bit(kTileLayer);
  switch (rule_) {
    case Rule::sponge:
      // Just one layer takes the polygon: the second where the tile frame's key is in the list,
      // else the first.
      return ov_layer_bit(ov_classlist_holds(sources, kTileFrameKey) ? 2 : 1);
    case Rule::update:  // the second layer replaces the first
      return kAll & ~kTile & ~(has_layer(sources, 2) ? ov_layer_bit(1) : 0);
    case Rule::tiled:
      return kAll & ~kTile;
    default:
      return kAll;
  }
}

int32_t OvRegionReferences::running_number(OvClassKey key) const {
  const int32_t layer = ov_key_layer(key);
  // The layers' counts run on: with 5 features in layer 1 and 3 in layer 2 they are 5 and 8, and
  // feature 2 of layer 2 gets 7.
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
  note(region, polygon);
  // write() goes no further than this count, so a region above it would be lost.
  int32_t& regions = work_.params->layers[0].features;
  regions = std::max(regions, region);
}

void OvRegionReferences::note(int32_t feature, int32_t polygon) {
  // Has to come before the reference below is taken, since growing can move the chains. Feature 10
  // makes 21 entries.
  if (feature >= std::ssize(features_)) features_.resize(std::size_t{2} * feature + 1);
  Chain& chain = features_[feature];
  // Polygons come in ascending order, so a repeat can only match the end of the chain.
  if (chain.last && references_[chain.last - 1].polygon == polygon) return;
  references_.push_back({polygon, 0});
  // If a feature gets polygons 4, 4 and 7 and nothing was noted before, references_ holds {4, 2}
  // and {7, 0}, and the chain has first 1 and last 2.
  const auto number = static_cast<int32_t>(references_.size());
  (chain.last ? references_[chain.last - 1].next : chain.first) = number;
  chain.last = number;
}

void OvRegionReferences::write() {
  const OvParamBlock& params = *work_.params;
  if (rule_ == Rule::polygons) return write_layer(1, 1, params.layers[0].features);
  // Both layers go out as layer 1, under their running numbers.
  if (rule_ == Rule::sponge) return write_layer(1, 1, params.layers[1].features);
  // Chunks of a run have no tile frame: both their layers have regions.
  const int32_t layers =
      params.tiled_run ? std::min(params.layer_count, kTileLayer - 1) : params.layer_count;
  for (int32_t layer = 1, first = 1; layer <= layers; ++layer) {
    const int32_t last = params.layers[layer - 1].features;
    write_layer(layer, first, last);
    first = last + 1;
  }
}

void OvRegionReferences::write_layer(int32_t layer, int32_t first, int32_t last) {
  // Features past the table's end have no polygon; those within it whose chain is empty write
  // nothing either.
  const int32_t end = std::min(last + 1, static_cast<int32_t>(features_.size()));
  for (int32_t feature = first; feature < end; ++feature) {
    polygons_.clear();
    for (int32_t k = features_[feature].first; k; k = references_[k - 1].next)
      polygons_.push_back(references_[k - 1].polygon);
    const bool has_outline = polygons_.size() > 1 && ov_output_plan(work_).channels;
    if (has_outline) write_outline();
    // The outline is built from the polygons, so they give way to a single 0 only after it is
    // written.
    if (has_outline && regions_alone_) polygons_.assign(1, 0);
    for (const int32_t polygon : polygons_) write_one(layer, feature - first + 1, polygon);
  }
}

void OvRegionReferences::write_outline() {
  KN_RecordPool_Poll(work_.pools);
  // Put off until a region has several polygons, as the borders of all rings are collected here;
  // later regions use them again.
  if (!borders_) {
    ov_output_open_outlines(work_);
    borders_.emplace(work_.polygons);
  }
  borders_->add_outline(polygons_, outline_);
  outline_.write();
}

void OvRegionReferences::write_one(int32_t layer, int32_t feature, int32_t polygon) {
  const OvSinkPlan& plan = ov_output_plan(work_);
  // Feature 1 of a layer with an outside gets no coverage parentage, but its other records are
  // still written.
  const bool is_outside = feature == 1 && work_.params->layers[layer - 1].has_outside();
  if (plan.coverage && !is_outside)
    ov_exchange.Coverage_Write_Region_Parentage(work_, layer, feature, polygon);
  ov_table_par(work_, layer, feature, polygon);
  if (plan.channels) ov_output_write_prf(work_, layer, feature, polygon);
}
