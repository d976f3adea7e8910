#pragma once

// Tells by their boxes how areas lie to each other. In a heap, outlines cross in places that no
// result shows, and their number grows with the square of the areas': whoever finds one takes a
// few neighbours at a time.

#include <cstddef>
#include <span>
#include <vector>

#include "host/mbr.h"
#include "tiling/base/box_index.h"

class KN_Spread {
 public:
  // Any limit from 1 to 4 is about as good. Where no heap is found, dissolving 500 small areas that
  // lie on each other takes ten times as long.
  static constexpr double kHeapDepth = 2;

  void add(const KN_Mbr& box);

  // How many others lie over an area, on average.
  double depth() const { return ground_ > 0 ? 2 * shared_ / ground_ : 0; }

  // So many that a dissolve would drop most of their outlines.
  bool is_heap() const { return depth() > kHeapDepth; }

  // So few that it would drop next to nothing, with most of the ground around them free. Without
  // this test scattered circles take a third longer. Parcels that only touch are not loose: left
  // alone they take less time, but three times the memory in the run that follows.
  bool is_loose() const { return depth() < 0.2 && ground_ < 0.5 * KN_Mbr_Area(around_); }

 private:
  std::vector<KN_Mbr> boxes_;
  KN_Mbr around_ = KN_EMPTY_MBR;
  double ground_ = 0;  // of all boxes
  double shared_ = 0;  // by each two of them
};

// Whether more than a few areas lie over each other anywhere.
bool KN_Areas_Lie_In_Heaps(std::span<const KN_Mbr> boxes);

// Whether most areas lie in heaps. Copies count once: they cost a run next to nothing.
bool KN_Areas_Lie_Mostly_In_Heaps(std::vector<KN_Mbr> boxes);

// The positions of boxes in an order in which neighbours in the plane mostly follow each other.
std::vector<std::size_t> KN_Sort_By_Place(std::span<const KN_Mbr> boxes);

std::vector<KN_Mbr> KN_Boxes_Of(const KN_FeatureBoxIndex& index);
