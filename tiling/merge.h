#pragma once

// The first stage of a dissolve: neighbours are merged before strangers.
//
// Where areas lie in heaps, most of their outlines lie deep inside the union, and one run over all
// of them would meet every crossing there. So small groups of neighbours are dissolved first, then
// groups of groups, for as long as that drops some of the segments. What remains covers the same
// ground, but may still overlap: the tile stage dissolves it once more.

#include "host/mbr.h"
#include "request/feature_cache.h"
#include "request/kept_shape.h"
#include "tiling/base/box_index.h"
#include "writers/buffer.h"

struct KN_Merge {
  KN_Context& context;  // may be a track's; the runs take its first free slot
  KN_Graph& graph;
  const KN_FeatureClass& cls;
  const KN_BufferTarget& target;
};

// Merges areas that fit in memory, at the precision of the grid and without parentage. An area
// covers what its rings run around, whichever way they do. Groups that hardly overlap, or that the
// processor cannot dissolve, stay as they are; other failures are thrown.
KN_KeptShapes KN_Merge_Neighbours(const KN_Merge& merge, KN_KeptShapes areas);

// The same for any number of areas, on so many tracks. The index has a box for each area of the
// cache. What remains reaches the sink in an order that the tracks have no part in, and no two
// features at a time.
void KN_Areas_Dissolve_Batches(const KN_Merge& merge, int32_t tracks, knfeaturecache& areas,
                               const KN_FeatureBoxIndex& index, const KN_BufferSink& sink);

// Whether more than a few areas lie over each other anywhere, so that merging neighbours saves
// time.
bool KN_Areas_Lie_In_Heaps(const KN_FeatureBoxIndex& index, const KN_Mbr& extent);

// How areas lie to each other, judging by their boxes.
class KN_Spread {
 public:
  void add(const KN_Mbr& box);

  // How many others lie over an area, on average.
  double depth() const { return ground_ > 0 ? 2 * shared_ / ground_ : 0; }

  // So many that a dissolve would drop most of their outlines.
  bool is_heap() const { return depth() > 2; }

  // So few that it would drop next to nothing, with most of the ground around them free.
  bool is_loose() const { return depth() < 0.2 && ground_ < 0.5 * KN_Mbr_Area(around_); }

 private:
  std::vector<KN_Mbr> boxes_;
  KN_Mbr around_ = KN_EMPTY_MBR;
  double ground_ = 0;  // of all boxes
  double shared_ = 0;  // by each two of them
};

// Where the middle of a box lies on a curve that fills the extent. Places that are near on the
// curve are near in the plane.
uint64_t KN_Place_On_Curve(const KN_Mbr& box, const KN_Mbr& extent);
