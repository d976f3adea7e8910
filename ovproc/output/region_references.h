#pragma once

// Which polygons lie in each source feature: what the regions are built from. They are collected
// while the polygons are written and go to the sinks afterwards, feature by feature.

#include <vector>

#include "ovproc/base/work_area.h"

class OvRegionReferences {
 public:
  explicit OvRegionReferences(OvWorkArea& work);

  // Notes the polygon for the features that cover it.
  void add(const OvClassList& sources, int32_t polygon);

  // 0 or a status.
  int32_t write();

 private:
  // Features of all layers are numbered on from layer to layer.
  struct Reference {
    int32_t feature, polygon;
    auto operator<=>(const Reference&) const = default;
  };
  enum class Rule { all, polygons, update, sponge, tiled };

  static Rule rule_of(const OvWorkArea& work);
  bool takes(OvClassKey key, const OvClassList& sources) const;
  int32_t running_number(OvClassKey key) const;
  void add_polygon(int32_t polygon);
  int32_t write_layer(int32_t layer, int32_t first, int32_t last);
  int32_t write_one(int32_t layer, int32_t feature, int32_t polygon);

  OvWorkArea& work_;
  const Rule rule_;
  std::vector<Reference> references_;
  int32_t last_polygon_ = 0;
};
