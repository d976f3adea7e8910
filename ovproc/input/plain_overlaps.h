#pragma once

// Spares an intersection of two layers of areas most of its outlines: those that stand alone in
// their layer and cross outlines of the other one plainly, or lie in one of its areas. What such an
// area has in common with others shows in their coordinates. The run is made over the rest.

#include <span>
#include <vector>

#include "ovproc/base/ring_index.h"
#include "ovproc/input/feature_record.h"

class OvPlainOverlaps {
 public:
  // What two areas have in common.
  struct Polygon {
    OvPoint top;
    std::size_t first, end;  // vertices
    OvClassKey areas[2];     // in the order of the layers
  };

  // The result names the areas of the first layer, or of both.
  OvPlainOverlaps(OvWorkArea& work, int32_t layers_named);

  // The rings of both layers are shown one by one, and asked whether the search pays: it does where
  // most areas of a layer stand alone. A part of the rings can tell, too. Then they are judged, and
  // read again in the same order.
  void show(const OvFeatureRecord& record);
  bool pays();
  void judge();

  // Nothing is spared then.
  bool gave_up() const { return !is_readable_ || !index_.looks.are_left(); }

  // Whether the next ring must not enter the store.
  bool next_is_spared();

  // All that a spared area has in common with others, from south to north by the tops: so a run
  // numbers its polygons too. An outline runs clockwise from its top, which it repeats at the end.
  std::span<const Polygon> polygons() const { return polygons_; }
  std::span<const OvPoint> outline(const Polygon& polygon) const {
    return {&outlines_[polygon.first], polygon.end - polygon.first};
  }
  std::span<const OvClassKey> sources(const Polygon& polygon) const {
    return std::span(polygon.areas).first(layers_named_);
  }

 private:
  // A bare one gives nothing of its own to vertices of others. A firm one is all of its area and
  // stands alone in its layer, and nothing in it can vanish.
  struct Ring {
    OvClassKey area;
    bool is_bare, is_firm;
    bool is_spared = true;

    int32_t layer() const { return ov_key_layer(area) - 1; }
  };
  // Where the ring of the first layer crosses that of the second.
  struct Crossing {
    int32_t way[2];   // of either ring
    double along[2];  // the share of that way that lies before it
    OvPoint at;
    bool goes_in;  // the first ring, into the second area
  };
  struct Pair {
    int32_t rings[2];         // by layer
    std::size_t first, last;  // crossings, as they follow each other on the first ring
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
  bool take_turns(std::size_t first, int32_t side);

  void count_areas_around();
  void copy_inner(const Cover& cover);
  void cut_out(const Pair& pair);
  void follow(const Pair& pair, int32_t side, const Crossing& from, const Crossing& to);
  void finish_polygon(int32_t a, int32_t b, std::size_t first);
  bool are_spared(int32_t a, int32_t b) const;  // one of them, or both

  OvWorkArea& work_;
  const int64_t margin_;
  const std::size_t layers_named_;
  std::vector<Ring> rings_;
  OvRingIndex index_;
  std::vector<Crossing> crossings_;
  std::vector<Pair> pairs_;
  std::vector<Cover> covers_;
  std::vector<OvPoint> outlines_;
  std::vector<Polygon> polygons_;
  bool is_readable_ = true;  // whatever is not ends the run when it is read again
  std::size_t next_ = 0;

  // Of the pair at hand.
  std::vector<std::size_t> order_, place_;  // of the crossings on the second ring
  std::vector<bool> passed_;
};
