#pragma once

// The areas that cover a place, and how often each does. Neighbouring places differ in few areas,
// so a copy takes no time, a change that of a search, and a comparison no more than the differences
// ask for, however many areas there are.

#include <cstdint>
#include <span>
#include <vector>

#include "ovproc/base/class_list.h"

// One area, or all those whose keys differ in no bit above a certain one.
struct OvCoverNode {
  OvClassKey area;  // the first of them
  uint32_t span;    // from one such group of keys to the next; 1 for an area
  uint32_t layers;  // a bit for each
  int32_t times;    // how often the area covers the place; not 0
  int32_t users;
  OvCoverNode* halves[2];  // of a group
};

struct OvCoverChange {
  OvClassKey area;
  int32_t times;
};

class OvCover {
 public:
  explicit OvCover(KN_PoolSet& pools) : pools_(&pools) {}  // which must outlive it
  OvCover(const OvCover& other);
  OvCover& operator=(const OvCover& other);
  ~OvCover();

  // What was copied and changed since, and what came about otherwise, is no copy.
  bool is_copy_of(const OvCover& other) const { return root_ == other.root_; }

  uint32_t layers() const { return root_ ? root_->layers : 0; }
  bool is_one_area() const { return root_ && root_->span == 1; }

  // Adds to how often areas cover the place, given in ascending order. Where an outline crosses
  // itself that can be a negative number, and its area covers the place all the same.
  void add(std::span<const OvCoverChange> changes);

  // Adds the areas that another cover has in these layers. Afterwards it means nothing how often an
  // area covers the place.
  void unite(const OvCover& other, uint32_t layers);

  // Finds the areas of these layers that the other cover lacks, or has in none of its own layers,
  // in ascending order.
  void find_lone(uint32_t layers, const OvCover& other, uint32_t other_layers,
                 std::vector<OvClassKey>& areas) const;

  // Names the areas in a list, each with how often it covers the place, in place of what was there.
  void name(OvClassList& list) const;

 private:
  KN_PoolSet* pools_;
  OvCoverNode* root_ = nullptr;
};
