#pragma once

// An intersection of two layers of areas can skip most outlines: those that stand alone in their
// layer and cross outlines of the other one plainly, or lie in one of its areas. What such an area
// has in common with others shows in their coordinates. The run is made over the rest.

#include <span>
#include <vector>

#include "ovproc/base/ring_index.h"
#include "ovproc/input/feature_record.h"

class OvPlainOverlaps {
 public:
  // What two areas have in common.
  struct Polygon {
    std::span<const OvPoint> outline;
    OvClassKey areas[2];  // in the order of the layers
    int32_t rings[2];     // as they were shown
  };

  // The result names the areas of the first layer, or of both.
  OvPlainOverlaps(OvWorkArea& work, int32_t layers_named);

  // The rings of both layers are shown one by one, and asked whether the search pays: it does where
  // most areas of a layer stand alone. A part of the rings can tell, too. Then they are judged, and
  // read again.
  void show(const OvFeatureRecord& record);
  bool pays();
  void judge();

  // Nothing is skipped then.
  bool gave_up() const { return !is_readable_ || !index_.looks.are_left(); }

  // Whether the record's ring must not enter the store.
  bool skips(const OvFeatureRecord& record);

  // All that a skipped area has in common with others, from south to north by the tops: so a run
  // numbers its polygons too. An outline runs clockwise from its top, which it repeats at the end.
  std::span<const Polygon> polygons() const { return polygons_; }
  std::span<const OvClassKey> sources(const Polygon& polygon) const {
    return std::span(polygon.areas).first(layers_named_);
  }

 private:
  // A bare one gives nothing of its own to vertices of others. A firm one is all of its area and
  // stands alone in its layer, and nothing in it can vanish.
  struct Ring {
    OvRecordPlace place;
    OvClassKey area;
    bool is_bare, is_firm;
    bool is_skipped = true;

    int32_t layer() const { return ov_key_layer(area) - 1; }
  };
  // Where the ring of the first layer crosses that of the second.
  struct Crossing {
    int32_t way[2];   // of either ring
    double along[2];  // the share of that way that lies before it
    OvPoint at;
    bool goes_in;               // the first ring, into the second area
    std::size_t place[2] = {};  // among the crossings of either ring
  };
  struct Cover {
    int32_t inner, outer;
    int32_t turns;  // of the outer ring around the inner one
  };

  void part_layers();
  void cross_layers();
  bool meet_plainly(int32_t a, int32_t b);
  bool lie_in_each_other(int32_t a, int32_t b);
  bool cross(int32_t a, int32_t b);
  bool take_turns(int32_t side);
  void cut_out(int32_t a, int32_t b);
  void follow(int32_t ring, int32_t side, const Crossing& from, const Crossing& to);
  void add_polygon(int32_t a, int32_t b);

  void count_areas_around();
  void copy_inner_rings();

  OvWorkArea& work_;
  const int64_t margin_;
  const std::size_t layers_named_;
  std::vector<Ring> rings_;
  OvRingIndex index_;
  std::vector<Cover> covers_;
  std::vector<Polygon> polygons_;
  KN_ArrayRoom outlines_;    // theirs
  bool is_readable_ = true;  // whatever is not ends the run when it is read again

  // Of the pair at hand.
  std::vector<Crossing> crossings_;     // as they follow each other on the first ring
  std::vector<std::size_t> on_second_;  // the same by their places on the second ring
  std::vector<OvPoint> outline_;
};
