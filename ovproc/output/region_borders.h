#pragma once

// The regions of a run that tells of its areas only where they end
// (ovproc/classify/area_borders.h). An area has its polygons on the inner side of its outline, so
// the rings of all polygons pass the outlines of all areas.

#include <span>
#include <vector>

#include "ovproc/output/region_outline.h"

class OvRegionBorders {
 public:
  explicit OvRegionBorders(OvWorkArea& work) : work_(work) {}

  // Takes the rings of a polygon. They must stay as they are until all is written.
  void add(std::span<const OvRing> rings);

  // Once all polygons were added: notes for each feature that is left the polygon that is its
  // region. Where it has several, notes 0 and writes the outline to build the region from.
  void write();

 private:
  struct Region {
    int32_t polygon = 0;   // the first of them
    int32_t segments = 0;  // of the outline
    bool has_others = false;
  };
  struct Stretch : OvStretch {
    int32_t feature;
  };

  // Hands out the stretches of a ring, each with the areas that end all along it.
  template <class Visit>
  void for_each_stretch(const OvRing& ring, Visit visit) const;
  template <class Visit>
  void for_each_feature(const OvClassList& areas, Visit visit) const;
  std::vector<Stretch> outlines() const;
  bool is_polygon(const Region& region) const;
  int32_t features_before(int32_t layer) const;
  void write_reference(int32_t feature, int32_t polygon);

  OvWorkArea& work_;
  std::vector<int32_t> segments_;  // around each polygon
  std::vector<Region> regions_;    // of all features, numbered on from layer to layer
};
