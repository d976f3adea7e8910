#pragma once

// Boxes in a tree that lies in one array: each node is followed by its parts. A box is any record
// of an xmin, xmax, ymin and ymax.

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

template <class Box>
struct OvBoxNode {
  Box box;
  int32_t first, last;  // the things that it stands for, by their order
  int32_t behind;       // the number of the first node that is no part of it
};

template <class Box>
constexpr Box ov_unite(Box box, const Box& other) {
  box.xmin = std::min(box.xmin, other.xmin);
  box.xmax = std::max(box.xmax, other.xmax);
  box.ymin = std::min(box.ymin, other.ymin);
  box.ymax = std::max(box.ymax, other.ymax);
  return box;
}

// Adds a node for some things, and one for each half of them, down to a few: `halve` puts them in
// order around the middle, and `box_of` answers the box around a few.
template <class Box, class Halve, class BoxOf>
void ov_add_nodes(std::vector<OvBoxNode<Box>>& nodes, int32_t first, int32_t last, int32_t few,
                  const Halve& halve, const BoxOf& box_of) {
  const std::size_t number = nodes.size();
  nodes.push_back({{}, first, last, 0});
  if (last - first <= few) {
    nodes[number].box = box_of(first, last);
  } else {
    const int32_t middle = first + (last - first) / 2;
    halve(first, middle, last);
    ov_add_nodes(nodes, first, middle, few, halve, box_of);
    const std::size_t second = nodes.size();
    ov_add_nodes(nodes, middle, last, few, halve, box_of);
    nodes[number].box = ov_unite(nodes[number + 1].box, nodes[second].box);
  }
  nodes[number].behind = static_cast<int32_t>(nodes.size());
}

// Visits the nodes without parts that a reach meets, and tells of the others that they lie beside
// it, until one of the two answers false; answers whether none did.
template <class Box, class Reach, class Visit, class Beside>
bool ov_walk(std::span<const OvBoxNode<Box>> nodes, const Reach& reach, Visit visit, Beside beside,
             int32_t start = 0) {
  for (int32_t i = start; i < std::ssize(nodes);) {
    const OvBoxNode<Box>& node = nodes[i];
    const bool meets = reach.meets(node.box);
    if (meets ? node.behind == i + 1 && !visit(node) : !beside(node)) return false;
    i = meets ? i + 1 : node.behind;
  }
  return true;
}

// Of boxes that count from 0.
template <class Box>
struct OvBoxTree {
  struct Item {
    Box box;
    int32_t number;
  };

  std::vector<Item> items;  // once sorted, those that lie near each other follow each other
  std::vector<OvBoxNode<Box>> nodes;

  void clear() {
    items.clear();
    nodes.clear();
  }
  void add(const Box& box) { items.push_back({box, static_cast<int32_t>(items.size())}); }

  void sort() {
    constexpr int32_t kFew = 8;
    const auto box_of = [this](int32_t first, int32_t last) {
      Box box = items[first].box;
      for (int32_t i = first + 1; i < last; ++i) box = ov_unite(box, items[i].box);
      return box;
    };
    nodes.clear();
    nodes.reserve(items.size());
    if (!items.empty())
      ov_add_nodes(
          nodes, 0, static_cast<int32_t>(items.size()), kFew,
          [this](int32_t first, int32_t middle, int32_t last) { halve(first, middle, last); },
          box_of);
  }

  // Visits the items that a reach meets, of those in a node and behind it. Answers at how many
  // boxes it has looked.
  template <class Reach, class Visit>
  int64_t each_in(const Reach& reach, Visit visit, int32_t start = 0) const {
    int64_t looks = 0;
    const auto look_at_each = [&](const OvBoxNode<Box>& few) {
      looks += few.last - few.first;
      for (int32_t i = few.first; i < few.last; ++i)
        if (reach.meets(items[i].box) && !visit(items[i])) return false;
      return true;
    };
    ov_walk<Box>(
        nodes, reach, look_at_each, [&](const auto&) { return ++looks; }, start);
    return looks;
  }

 private:
  // At the median of their centres, along the side on which these lie further apart.
  void halve(int32_t first, int32_t middle, int32_t last) {
    const auto x = [](const Item& item) { return item.box.xmin / 2 + item.box.xmax / 2; };
    const auto y = [](const Item& item) { return item.box.ymin / 2 + item.box.ymax / 2; };
    const std::span<Item> some(&items[first], last - first);
    auto left = x(some[0]), right = left, low = y(some[0]), high = low;
    for (const Item& item : some) {
      left = std::min(left, x(item));
      right = std::max(right, x(item));
      low = std::min(low, y(item));
      high = std::max(high, y(item));
    }
    const auto at = some.begin() + (middle - first);
    if (right - left > high - low)
      std::ranges::nth_element(some, at, {}, x);
    else
      std::ranges::nth_element(some, at, {}, y);
  }
};
