#pragma once

// The source features of a polygon: those that cover it, and those that its boundary belongs to.

#include <span>
#include <vector>

#include "ovproc/output/region_references.h"
#include "ovproc/output/sinks.h"

// The keys of several lists.
class OvKeySet {
 public:
  void clear() {
    keys_.clear();
    last_ = 0;
  }
  void add(const OvClassList& list, bool negated = false);
  std::span<const OvClassKey> sorted();  // each key once

 private:
  std::vector<OvClassKey> keys_;
  std::size_t last_ = 0;  // where the keys of the last list begin
};

inline bool ov_is_of_type(const OvParamBlock& params, OvClassKey key, OvKind type) {
  return params.layers[ov_key_layer(key) - 1].type == type;
}
bool ov_belongs_to_area(const OvParamBlock& params, const OvClassList& features);

class OvAreaSources {
 public:
  explicit OvAreaSources(OvWorkArea& work);

  // Looks along the rings of a polygon, or of what lies outside all others. What follows is about
  // this polygon.
  void examine(std::span<const OvRing> rings, int32_t polygon, bool is_outside);

  // Whether the run wants the polygon at all. Some runs take only those whose boundary comes from
  // areas, or lies on one side of its lines.
  bool wanted();

  // Whether no area covers it, and some of its boundary belongs to none.
  bool without_area() const { return without_area_ && !is_covered_; }
  std::span<const OvClassKey> keys() { return keys_.sorted(); }

  // Of all polygons so far.
  OvRegionReferences& regions() { return regions_; }

 private:
  void look_along(const OvClassList& boundary, bool backwards);
  void look_inside(const OvSegmentRecord& segment);

  const OvParamBlock& params_;
  const OvSinkPlan& plan_;
  OvRegionReferences regions_;

  int32_t polygon_ = 0;
  bool is_outside_ = false;
  OvKeySet keys_;
  const OvClassRecord* last_inside_ = nullptr;
  const OvClassList* last_boundary_ = nullptr;
  bool is_covered_ = false;
  bool without_area_ = false;  // some of the boundary belongs to no area
  bool along_line_ = false, on_wrong_side_ = false;
};
