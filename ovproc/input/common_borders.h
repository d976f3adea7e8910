#pragma once

// Tells which vertices vanish when pieces of one area are joined, so that the store never sees
// them.
//
// A tile ends whatever crosses its border there, and each of its areas along the border gets a
// vertex at that place. Of a hundred areas that lie in each other, each would bring those of all
// others into its join, only to lose them: between two pieces no border is left.

#include <span>
#include <vector>

#include "ovproc/input/feature_record.h"

class OvCommonBorders {
 public:
  // What comes that close to where a common border ends, on the grid, still counts there.
  explicit OvCommonBorders(int64_t clearance) : clearance_(clearance) {}

  // First each ring of the pieces is shown, then they are sorted.
  void show(std::span<const OvPoint> ring);
  void sort();

  // Takes the vertices out of a ring at which it goes straight on between two pieces. It covers
  // what it has covered.
  void thin(OvFeatureRecord& ring) const;

 private:
  enum Way : int8_t { kDown = -2, kWest, kAslant, kEast, kUp };  // the opposite has the other sign

  // Where a ring keeps to one line, as along the borders of tiles.
  struct Stretch {
    Way way = kAslant;
    int64_t line = 0, from = 0, to = 0;  // from below to

    auto operator<=>(const Stretch&) const = default;
  };
  static Stretch between(const OvPoint& a, const OvPoint& b);
  bool lies_between_pieces(const Stretch& part) const;

  const int64_t clearance_;
  std::vector<Stretch> stretches_;
};
