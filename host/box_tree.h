#pragma once

// Finds, among many boxes that are known in advance, those that meet a given one.

#include <cstdint>
#include <span>
#include <vector>

#include "glenvor/records.h"
#include "ovproc/base/box_tree.h"

class KN_BoxTree {
 public:
  // A box with a coordinate that is not finite meets everything.
  explicit KN_BoxTree(std::span<const KN_Mbr> boxes);

  // Replaces `found` by the positions, ascending, of the boxes that meet or touch the given one.
  // Several threads may search at once.
  void find(const KN_Mbr& box, std::vector<int32_t>& found) const;

 private:
  OvBoxTree<KN_Mbr> tree_;
};
