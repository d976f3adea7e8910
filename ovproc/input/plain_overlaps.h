#pragma once

// Spares an intersection of two layers of areas most of its outlines: those that stand apart in
// their layer, and that cross outlines of the other one plainly or not at all. What such an area
// has in common with another shows in their coordinates. The run is made over the rest.

#include <span>
#include <vector>

#include "ovproc/input/feature_record.h"
#include "ovproc/input/ring_tests.h"

class OvPlainOverlaps {
 public:
  // What two areas have in common: the number of its first and last vertex.
  struct Polygon {
    std::size_t first, last;
    OvClassKey areas[2];  // in the order of the layers
  };

  // The result names the areas of the first layer, or of both.
  OvPlainOverlaps(OvWorkArea& work, int32_t layers_named);

  // The rings of both layers are shown one by one, then judged, and then read again in the same
  // order. Nothing is spared once the search has given up.
  void show(const OvFeatureRecord& record);
  void judge();
  bool gave_up() const { return gave_up_; }

  // Whether the next ring must not enter the store.
  bool next_is_spared();

  // All that a spared area has in common with others, from south to north by the tops: so a run
  // numbers its polygons too. An outline runs clockwise from its top, which it repeats at the end.
  std::span<const Polygon> polygons() const { return polygons_; }
  std::span<const OvPoint> outline(const Polygon& polygon) const {
    return {&outlines_[polygon.first], polygon.last - polygon.first + 1};
  }
  std::span<const OvClassKey> sources(const Polygon& polygon) const {
    return std::span(polygon.areas).first(layers_named_);
  }

 private:
  struct Ring {
    std::size_t first, end;  // of its vertices; none of a large ring
    OvBox box;               // with the margin
    OvClassKey area;
    bool is_firm;  // stands alone in its layer, and nothing in it can vanish
    bool is_spared = true;
  };
  // Where the ring of a pair's first area crosses that of its second.
  struct Crossing {
    std::size_t way[2];  // of either ring
    double along[2];     // the share of that way that lies before it
    OvPoint at;
    bool goes_in;  // the first ring, into the second area
  };
  struct Pair {
    const Ring* rings[2];     // by layer
    std::size_t first, last;  // crossings, as they follow each other on the first ring; or none
    int32_t inner;            // then this ring lies in the other one
  };

  bool comes_near_itself(std::span<const OvPoint> ring);
  void relate_neighbours();
  void give_way_to(Ring& large);
  template <class Visit>
  bool each_near_pair(const Ring& a, const Ring& b, Visit visit);
  bool lie_apart(const Ring& a, const Ring& b);
  bool cross_plainly(const Ring& a, const Ring& b);
  bool take_turns(std::size_t first, int32_t side);

  void make_polygons(const Pair& pair);
  void follow(const Pair& pair, int32_t side, const Crossing& from, const Crossing& to);
  void finish_polygon(const Pair& pair, std::size_t first);

  std::span<const OvPoint> vertices_of(const Ring& ring) const;
  void look(std::size_t count = 1);

  OvWorkArea& work_;
  const int64_t margin_;
  const std::size_t layers_named_;
  std::vector<Ring> rings_;
  std::vector<OvPoint> vertices_;  // of all rings
  std::vector<Crossing> crossings_;
  std::vector<Pair> pairs_;
  std::vector<OvPoint> outlines_;
  std::vector<Polygon> polygons_;
  bool gave_up_ = false;
  int64_t looks_left_;
  std::size_t next_ = 0;

  // Of the pair at hand.
  std::vector<std::size_t> near_[2];
  std::vector<std::size_t> order_, place_;  // of the crossings on the second ring
  std::vector<bool> passed_;
};
