/*
 * Answers queries over a fixed set of boxes with a tree that the constructor fills and sorts once.
 */
#include "host/box_tree.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "host/mbr.h"

namespace {

constexpr KN_Mbr kEverything{-DBL_MAX, -DBL_MAX, DBL_MAX, DBL_MAX};

struct Reach {
  KN_Mbr box;
  bool meets(const KN_Mbr& other) const { return KN_Mbr_Meets(box, other); }
};

}  // namespace

KN_BoxTree::KN_BoxTree(std::span<const KN_Mbr> boxes) {
  // One infinite or NaN coordinate makes the sum not finite, so one test covers all four.
  for (const KN_Mbr& box : boxes)
    tree_.add(std::isfinite(box.xmin + box.ymin + box.xmax + box.ymax) ? box : kEverything);
  tree_.sort();
}

void KN_BoxTree::find(const KN_Mbr& box, std::vector<int32_t>& found) const {
  found.clear();
  tree_.each_in(Reach{box}, [&found](const auto& item) {
    found.push_back(item.number);
    return true;
  });
  std::ranges::sort(found);
}
