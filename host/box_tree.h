#pragma once

// Finds, among many boxes that are known in advance, those that meet a given one. The boxes are
// halved again and again at the median of their centres, so the tree needs no links: a node is a
// range of the boxes, and its halves are the nodes 2n and 2n + 1.

#include <cstdint>
#include <span>
#include <vector>

#include "glenvor/records.h"

class KN_BoxTree {
 public:
  // A box with a coordinate that is not finite meets everything.
  explicit KN_BoxTree(std::span<const KN_Mbr> boxes);

  // Replaces `found` by the positions, ascending, of the boxes that meet or touch the given one.
  // Several threads may search at once.
  void find(const KN_Mbr& box, std::vector<int32_t>& found) const;

 private:
  struct Item {
    KN_Mbr box;
    int32_t position;
  };

  void build(std::size_t node, std::span<Item> items);
  void search(std::size_t node, std::span<const Item> items, const KN_Mbr& box,
              std::vector<int32_t>& found) const;

  std::vector<Item> items_;
  std::vector<KN_Mbr> bounds_;  // of each node, from 1
};
