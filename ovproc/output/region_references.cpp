#include "ovproc/output/region_references.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "ovproc/base/exchange.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/text_tables.h"
#include "ovproc/structure/structure.h"

namespace {

bool has_layer(const OvClassList& sources, int32_t layer) {
  const OvClassEntry* entry = sources.first;
  while (entry && ov_key_layer(entry->key) != layer) entry = entry->next;
  return entry;
}

// Calls visit(key) for the features of A that are not in B.
template <class Visit>
void each_missing(const OvClassList* a, const OvClassList* b, Visit visit) {
  const OvClassEntry* in_b = b ? b->first : nullptr;
  for (const OvClassEntry* in_a = a ? a->first : nullptr; in_a; in_a = in_a->next) {
    while (in_b && in_b->key < in_a->key) in_b = in_b->next;
    if (!in_b || in_b->key != in_a->key) visit(in_a->key);
  }
}

}  // namespace

// In an integration all segments of a polygon name the same features, and each feature ends where
// its polygons have a neighbour without it. Part classes are told by whole rings alone.
bool ov_region_has_outline(const OvParamBlock& params, int32_t polygons) {
  constexpr int32_t kMany = 50;
  return polygons > kMany && params.code_is(OV_OP_INTEGRATE) && params.outputs.channels &&
         !params.has_part_classes;
}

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
  if (polygon >= std::ssize(sources_)) sources_.resize(std::size_t{2} * polygon + 1);
  if (std::exchange(sources_[polygon], &sources) == &sources) return;
  for (const OvClassEntry* entry = sources.first; entry; entry = entry->next)
    if (takes(entry->key, sources)) note(running_number(entry->key), polygon);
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
  note(region, polygon);
  int32_t& regions = work_.params->layers[0].features;
  regions = std::max(regions, region);
}

void OvRegionReferences::note(int32_t feature, int32_t polygon) {
  if (feature >= std::ssize(features_)) features_.resize(std::size_t{2} * feature + 1);
  Chain& chain = features_[feature];
  if (chain.last && references_[chain.last - 1].polygon == polygon) return;
  references_.push_back({polygon, 0});
  const auto number = static_cast<int32_t>(references_.size());
  (chain.last ? references_[chain.last - 1].next : chain.first) = number;
  chain.last = number;
  ++chain.count;
}

int32_t OvRegionReferences::write() {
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
  return write_outlines();
}

// Of the features whose regions have outlines, by feature; around each polygon in their order.
std::vector<OvRegionReferences::Border> OvRegionReferences::borders() const {
  const auto sources_of = [this](int32_t polygon) {
    return polygon < std::ssize(sources_) ? sources_[polygon] : nullptr;
  };
  std::vector<Border> found;
  std::vector<int32_t> ending;  // between two polygons
  for (const OvRing& ring : work_.polygons.rings) {
    const OvClassList* inside = sources_of(ring.polygon);
    int32_t last_beyond = -1;
    const OvHalfSegment* half = ring.start;
    do {
      const OvArc& arc = *half->segment->arc;
      const int32_t beyond = half->is_first() ? arc.left_polygon : arc.right_polygon;
      if (std::exchange(last_beyond, beyond) != beyond) {
        ending.clear();
        each_missing(inside, sources_of(beyond), [&](OvClassKey key) {
          const int32_t feature = running_number(key);
          const bool is_noted = feature < std::ssize(features_);
          if (is_noted && ov_region_has_outline(*work_.params, features_[feature].count))
            ending.push_back(feature);
        });
      }
      for (const int32_t feature : ending) found.push_back({feature, half});
      half = ov_ring_next(half);
    } while (half != ring.start);
  }
  std::ranges::stable_sort(found, {}, &Border::feature);
  return found;
}

int32_t OvRegionReferences::write_outlines() {
  const auto has_outline = [this](const Chain& chain) {
    return ov_region_has_outline(*work_.params, chain.count);
  };
  if (std::ranges::none_of(features_, has_outline)) return 0;
  if (const int32_t status = ov_output_open_outlines(work_)) return status;
  const auto add = [this](const OvVertex& vertex, bool new_part) {
    return ov_output_add_vertex(work_, OvSlot::polygon, new_part,
                                {.at = vertex.at, .values = vertex.attrs});
  };
  const std::vector<Border> all = borders();
  for (std::size_t k = 0; k < all.size(); ++k) {
    const auto& [feature, half] = all[k];
    const bool starts = k == 0 || all[k - 1].feature != feature;
    if (starts || ov_ring_next(all[k - 1].half) != half)
      if (const int32_t status = add(*half->vertex, true)) return status;
    if (const int32_t status = add(*half->partner->vertex, false)) return status;
    if (k + 1 == all.size() || all[k + 1].feature != feature)
      if (const int32_t status = ov_output_write_outline(work_)) return status;
  }
  return 0;
}

int32_t OvRegionReferences::write_layer(int32_t layer, int32_t first, int32_t last) {
  const int32_t end = std::min(last + 1, static_cast<int32_t>(features_.size()));
  for (int32_t feature = first; feature < end; ++feature) {
    for (int32_t k = features_[feature].first; k; k = references_[k - 1].next)
      if (const int32_t status = write_one(layer, feature - first + 1, references_[k - 1].polygon))
        return status;
  }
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
