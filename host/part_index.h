#pragma once

// Relations with lines are decided from the parts of lines and the points of multipoints that take
// part in them. While such features are loaded, this index numbers their parts and remembers to
// which feature each belongs.

#include <cstdint>
#include <vector>

struct KN_PartIndex {
  struct Feature {
    int32_t class_number;
    int64_t id;
    int32_t parts;
  };

  bool numbers_parts = false;         // records carry the number of their part, not of the feature
  std::vector<int32_t> part_owners;   // the feature number of part n at n - 1
  std::vector<int32_t> point_owners;  // the same for lines that shrank to a point
  std::vector<Feature> features;      // in the order in which they were loaded
};

// Numbers a part of a feature, counting from 1.
inline int32_t KN_RelationStore_New_Part(KN_PartIndex& index, int32_t feature) {
  index.part_owners.push_back(feature);
  return static_cast<int32_t>(index.part_owners.size());
}

// The feature number of a part; false when there is no such part.
inline bool KN_RelationStore_Find_Part(const KN_PartIndex& index, int32_t part, int32_t& feature) {
  if (part < 1 || part > static_cast<int64_t>(index.part_owners.size())) return false;
  feature = index.part_owners[part - 1];
  return true;
}

inline void KN_RelationStore_Add_Feature(KN_PartIndex& index, int32_t class_number, int64_t id,
                                         int32_t parts) {
  index.features.push_back({class_number, id, parts});
}
