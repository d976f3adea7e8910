#pragma once

// Which polygons lie in each source feature: what the regions are built from. They are collected
// while the polygons are written and go to the sinks afterwards, feature by feature.

#include <optional>
#include <vector>

#include "ovproc/output/region_outline.h"

class OvRegionReferences {
 public:
  explicit OvRegionReferences(OvWorkArea& work);

  // Notes the polygon for the features that cover it. Polygons come in the order of their numbers;
  // each may come many times.
  void add(const OvClassList& sources, int32_t polygon);

  // Writes them and, for the region build, the outlines of regions with several polygons.
  void write();

 private:
  // Where areas lie over each other in heaps, there are many times more references than polygons.
  // So each is kept once, and linked to the next one of its feature.
  struct Reference {
    int32_t polygon;
    int32_t next;  // its number, from 1; 0 ends the chain
  };
  struct Chain {
    int32_t first = 0, last = 0;
  };
  enum class Rule { all, polygons, update, sponge, tiled };

  static Rule rule_of(const OvWorkArea& work);
  uint32_t layers_of(const OvClassList& sources) const;  // whose features take a polygon
  int32_t running_number(OvClassKey key) const;
  void add_polygon(int32_t polygon);
  void note(int32_t feature, int32_t polygon);
  void write_layer(int32_t layer, int32_t first, int32_t last);
  void write_one(int32_t layer, int32_t feature, int32_t polygon);
  void write_outline();

  OvWorkArea& work_;
  const Rule rule_;
  std::vector<Reference> references_;
  std::vector<Chain> features_;  // of all layers, numbered on from layer to layer
  int32_t last_polygon_ = 0;

  const bool regions_alone_;       // nobody reads which polygons they have
  std::vector<int32_t> polygons_;  // of the feature at hand
  std::optional<OvPolygonBorders> borders_;
  OvRegionOutline outline_;
};
