#pragma once

// Boxes in a tree that lies in one array: each node is followed by its parts.

#include <cmath>
#include <span>
#include <vector>

#include "ovproc/base/ring_tests.h"

struct OvNode {
  OvBox box;
  int32_t first, last;  // what it stands for: things by their order, or vertices of a ring
  int32_t behind;       // the number of the first node that is no part of it
};

// All that lies no further from a way than a distance, and little else.
class OvCorridor {
 public:
  OvCorridor(const OvWay& way, int64_t distance)
      : way_(way), distance_(distance), box_(way.box().grown(distance)) {}

  bool meets(const OvBox& box) const { return box_.meets(box) && !lies_beside(box); }

 private:
  // Whether all corners of a box lie on one side.
  bool lies_beside(const OvBox& box) const {
    const auto& [from, to] = way_;
    const auto dx = static_cast<double>(to.x - from.x), dy = static_cast<double>(to.y - from.y);
    const auto x = static_cast<double>(box.xmin - from.x + (box.xmax - from.x)),
               y = static_cast<double>(box.ymin - from.y + (box.ymax - from.y)),
               width = static_cast<double>(box.xmax - box.xmin + 2 * distance_),
               height = static_cast<double>(box.ymax - box.ymin + 2 * distance_);
    return std::abs(dx * y - dy * x) > std::abs(dx) * height + std::abs(dy) * width;
  }

  OvWay way_;
  int64_t distance_;
  OvBox box_;
};

// Visits the nodes without parts that meet a box or corridor, and tells of the others that they lie
// beside it, until one of the two answers false; answers whether none did.
template <class Reach, class Visit, class Beside>
bool ov_walk(std::span<const OvNode> nodes, const Reach& reach, Visit visit, Beside beside) {
  for (int32_t i = 0; i < std::ssize(nodes);) {
    const OvNode& node = nodes[i];
    const bool meets = reach.meets(node.box);
    if (meets ? node.behind == i + 1 && !visit(node) : !beside(node)) return false;
    i = meets ? i + 1 : node.behind;
  }
  return true;
}

// Of things with boxes. Those that lie near each other follow each other in `order`, and few of
// them make a node without parts.
struct OvBoxTree {
  std::vector<OvNode> nodes;
  std::vector<int32_t> order;

  OvBoxTree() = default;
  explicit OvBoxTree(std::span<const OvBox> boxes);
};
