#include "ovproc/output/region_borders.h"

#include <algorithm>

#include "ovproc/output/results.h"
#include "ovproc/structure/structure.h"

void OvRegionBorders::add(std::span<const OvRing> rings) {
  const int32_t polygon = rings.front().polygon;
  segments_.resize(std::max(segments_.size(), std::size_t{1} + polygon));
  for (const OvRing& ring : rings) {
    const OvHalfSegment* half = ring.start;
    do {
      const OvHalfSegment& first = *half;
      const OvClassRecord& classes = *first.segment()->classes;
      int32_t segments = 0;
      do {
        ++segments;
        half = ov_ring_next(half);
      } while (half != ring.start && half->segment()->classes == &classes &&
               half->half == first.half);
      note(first.is_first() ? classes.right : classes.left, polygon, first, segments);
      segments_[polygon] += segments;
    } while (half != ring.start);
  }
}

void OvRegionBorders::note(const OvClassList& ending, int32_t polygon, const OvHalfSegment& first,
                           int32_t segments) {
  for (const OvClassEntry* area = ending.first; area; area = area->next) {
    if (work_.params->tiled_run && ov_key_layer(area->key) == kTileLayer) continue;
    const int32_t feature = features_before(ov_key_layer(area->key)) + ov_key_feature(area->key);
    if (feature >= std::ssize(regions_)) regions_.resize(std::size_t{2} * feature + 1);
    Region& region = regions_[feature];
    if (region.segments == 0) region.polygon = polygon;
    region.segments += segments;
    region.has_others |= region.polygon != polygon;
    stretches_.push_back({{&first, segments}, feature});
  }
}

// The region is that polygon alone if it ends all around it.
bool OvRegionBorders::is_polygon(const Region& region) const {
  return !region.has_others && region.segments == segments_[region.polygon];
}

void OvRegionBorders::write() {
  std::erase_if(stretches_,
                [this](const Stretch& stretch) { return is_polygon(regions_[stretch.feature]); });
  std::ranges::stable_sort(stretches_, {}, &Stretch::feature);

  ov_output_open_outlines(work_);
  OvRegionOutline outline(work_);
  auto stretch = stretches_.begin();
  for (int32_t feature = 0; feature < std::ssize(regions_); ++feature) {
    const Region& region = regions_[feature];
    if (region.segments == 0) continue;
    KN_RecordPool_Poll(work_.pools);
    const bool is_whole = is_polygon(region);
    write_reference(feature, is_whole ? region.polygon : 0);
    if (is_whole) continue;
    for (; stretch != stretches_.end() && stretch->feature == feature; ++stretch)
      outline.add(*stretch);
    outline.write();
  }
}

int32_t OvRegionBorders::features_before(int32_t layer) const {
  return layer > 1 ? work_.params->layers[layer - 2].features : 0;
}

void OvRegionBorders::write_reference(int32_t feature, int32_t polygon) {
  int32_t layer = 1;
  while (layer < work_.params->layer_count && feature > features_before(layer + 1)) ++layer;
  ov_output_write_prf(work_, layer, feature - features_before(layer), polygon);
}
