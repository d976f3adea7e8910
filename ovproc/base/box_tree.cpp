/*
 * Builds a tree over boxes by halving them at the median of their centres until at most four are
 * left together. One recursive pass writes the nodes, each ahead of its parts, and lists the box
 * numbers leaf by leaf, so that a node's first and last are places in that list. The boxes of the
 * nodes are united on the way back up.
 */
#include "ovproc/base/box_tree.h"

#include <algorithm>

namespace {

constexpr int32_t kThingsInALeaf = 4;

struct Thing {
  OvPoint centre;
  int32_t number;
};

Thing thing_in(const OvBox& box, int32_t number) {
  return {{box.xmin + (box.xmax - box.xmin) / 2, box.ymin + (box.ymax - box.ymin) / 2}, number};
}

class Sorting {
 public:
  Sorting(std::span<const OvBox> boxes, OvBoxTree& tree) : boxes_(boxes), tree_(tree) {
    things_.reserve(boxes.size());
    for (const OvBox& box : boxes) things_.push_back(thing_in(box, std::ssize(things_)));
  }

  // Halves them at the median of their centres.
  OvBox add(int32_t first, int32_t last) {
    // Kept as a number, because the recursion adds nodes and can move the vector's storage.
    const std::size_t number = tree_.nodes.size();
    tree_.nodes.push_back({{}, first, last, 0});
    OvBox box;
    if (last - first > kThingsInALeaf) {
      const int32_t half = first + (last - first) / 2;
      halve(first, half, last);
      box = add(first, half);
      box = box.united(add(half, last));
    } else {
      box = boxes_[things_[first].number];
      for (int32_t i = first; i < last; ++i) {
        tree_.order.push_back(things_[i].number);
        box = box.united(boxes_[things_[i].number]);
      }
    }
    tree_.nodes[number].box = box;
    tree_.nodes[number].behind = static_cast<int32_t>(tree_.nodes.size());
    return box;
  }

 private:
  void halve(int32_t first, int32_t half, int32_t last) {
    const auto begin = things_.begin() + first, end = things_.begin() + last;
    OvBox extent = OvWay{begin->centre, begin->centre}.box();
    for (auto thing = begin; thing != end; ++thing)
      extent = extent.united(OvWay{thing->centre, thing->centre}.box());
    const bool is_wide = extent.xmax - extent.xmin > extent.ymax - extent.ymin;
    // Only the sides matter, not the order within them. The split goes by number, so equal centres
    // part too: 5 things give 2 and 3.
    std::nth_element(begin, things_.begin() + half, end, [is_wide](const Thing& a, const Thing& b) {
      return is_wide ? a.centre.x < b.centre.x : a.centre.y < b.centre.y;
    });
  }

  const std::span<const OvBox> boxes_;
  OvBoxTree& tree_;
  std::vector<Thing> things_;
};

}  // namespace

OvBoxTree::OvBoxTree(std::span<const OvBox> boxes) {
  // A leaf reads its first thing, so there must be one.
  if (boxes.empty()) return;
  order.reserve(boxes.size());
  Sorting(boxes, *this).add(0, static_cast<int32_t>(boxes.size()));
}
