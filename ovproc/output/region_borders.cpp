/*
 * Finds out which regions are a single polygon and writes the outlines of the others. add counts
 * the segments around a polygon and, for the features whose outline it passes, the segments they
 * have there. write compares these counts, then goes through the rings a second time to collect
 * the stretches of regions that need an outline. It must wait until all polygons are added, since
 * a later one can still show that a region has several.
 */
#include "ovproc/output/region_borders.h"

#include <algorithm>

#include "ovproc/output/results.h"
#include "ovproc/structure/structure.h"

// A stretch runs on while the segments share one class record, compared by address, and lie in the
// same direction. A ring that starts inside a stretch hands it out in two pieces, which leaves the
// sums unchanged.
template <class Visit>
void OvRegionBorders::for_each_stretch(const OvRing& ring, Visit visit) const {
  const OvHalfSegment* half = ring.start;
  do {
    KN_RecordPool_Count(work_.pools);
    const OvClassRecord& classes = *half->segment()->classes;
    OvStretch stretch{half, 0};
    do {
      ++stretch.segments;
      half = ov_ring_next(half);
    } while (half != ring.start && half->segment()->classes == &classes &&
             half->half == stretch.first->half);
    visit(stretch, stretch.first->is_first() ? classes.right : classes.left);
  } while (half != ring.start);
}

template <class Visit>
void OvRegionBorders::for_each_feature(const OvClassList& areas, Visit visit) const {
  for (const OvClassEntry* area = areas.first; area; area = area->next) {
    KN_RecordPool_Count(work_.pools);
    const int32_t layer = ov_key_layer(area->key);
    if (!work_.params->tiled_run || layer != kTileLayer)
      visit(features_before(layer) + ov_key_feature(area->key));
  }
}

void OvRegionBorders::add(std::span<const OvRing> rings) {
  const int32_t polygon = rings.front().polygon;
  segments_.resize(std::max(segments_.size(), std::size_t{1} + polygon));
  const auto count = [&](const OvStretch& stretch, const OvClassList& ending) {
    segments_[polygon] += stretch.segments;
    for_each_feature(ending, [&](int32_t feature) {
      // Grows to twice the need, as features come in no fixed order: feature 10 makes room for 21.
      if (feature >= std::ssize(regions_)) regions_.resize(std::size_t{2} * feature + 1);
      Region& region = regions_[feature];
      if (region.segments == 0) region.polygon = polygon;
      region.segments += stretch.segments;
      region.has_others |= region.polygon != polygon;
    });
  };
  for (const OvRing& ring : rings) for_each_stretch(ring, count);
}

// The region is that polygon alone if it ends all around it.
bool OvRegionBorders::is_polygon(const Region& region) const {
  // If polygon 4 has 12 segments around it, a region with 12 segments, all at polygon 4, is that
  // polygon. With 9, the area does not end at the other 3, so it goes on beyond them.
  return !region.has_others && region.segments == segments_[region.polygon];
}

// Of the regions that are no polygon, by feature.
std::vector<OvRegionBorders::Stretch> OvRegionBorders::outlines() const {
  std::vector<Stretch> outlines;
  const auto take = [&](const OvStretch& stretch, const OvClassList& ending) {
    for_each_feature(ending, [&](int32_t feature) {
      if (!is_polygon(regions_[feature])) outlines.push_back({stretch, feature});
    });
  };
  for (const OvRing& ring : work_.polygons.rings) for_each_stretch(ring, take);
  // A stable sort keeps the stretches of a feature in the order of the rings.
  std::ranges::stable_sort(outlines, {}, &Stretch::feature);
  return outlines;
}

void OvRegionBorders::write() {
  const std::vector<Stretch> stretches = outlines();
  ov_output_open_outlines(work_);
  OvRegionOutline outline(work_);
  auto stretch = stretches.begin();
  for (int32_t feature = 0; feature < std::ssize(regions_); ++feature) {
    const Region& region = regions_[feature];
    if (region.segments == 0) continue;
    KN_RecordPool_Poll(work_.pools);
    const bool is_whole = is_polygon(region);
    // The region build takes the next outline for a reference with 0, so these references and the
    // outlines must be written in the same order.
    write_reference(feature, is_whole ? region.polygon : 0);
    if (is_whole) continue;
    // Stretches and features both ascend, so one pass over the stretches serves all features.
    for (; stretch != stretches.end() && stretch->feature == feature; ++stretch)
      outline.add(*stretch);
    outline.write();
  }
}

// The feature counts of the layers are running totals. With totals of 5 and 8, feature 3 of layer
// 2 gets the number 5 + 3 = 8.
int32_t OvRegionBorders::features_before(int32_t layer) const {
  return layer > 1 ? work_.params->layers[layer - 2].features : 0;
}

void OvRegionBorders::write_reference(int32_t feature, int32_t polygon) {
  // Turns the running number back: 8 exceeds the 5 before layer 2 but not the 8 before layer 3,
  // which gives layer 2 and feature 3.
  int32_t layer = 1;
  while (layer < work_.params->layer_count && feature > features_before(layer + 1)) ++layer;
  ov_output_write_prf(work_, layer, feature - features_before(layer), polygon);
}
