#pragma once

// Relations are decided from the parts of lines and the points of multipoints that take part in
// them. While such features are loaded into an image, this index remembers what the first word of
// each record stands for.

#include <cstdint>
#include <vector>

struct KN_PartIndex {
  bool numbers_parts = false;  // records carry the number of their part, not of the feature

  std::vector<int32_t> part_owners;    // the feature number of part n at n - 1
  std::vector<int32_t> point_sources;  // the first word of each record of the point table
  std::vector<int32_t> part_counts;  // the parts or points of each feature, in the order of loading

  // The first word for the next record of a feature.
  int32_t next_source(int32_t feature) {
    if (!numbers_parts) return feature;
    part_owners.push_back(feature);
    return static_cast<int32_t>(part_owners.size());
  }

  int32_t feature_of(int32_t source) const {
    return numbers_parts ? part_owners[source - 1] : source;
  }
};
