#include "host/box_tree.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>

#include "host/mbr.h"

namespace {

constexpr std::size_t kLeafBoxes = 8;
constexpr KN_Mbr kEverything{-DBL_MAX, -DBL_MAX, DBL_MAX, DBL_MAX};

KN_Mbr centre_of(const KN_Mbr& box) {
  const double x = box.xmin / 2 + box.xmax / 2, y = box.ymin / 2 + box.ymax / 2;
  return {x, y, x, y};
}

}  // namespace

KN_BoxTree::KN_BoxTree(std::span<const KN_Mbr> boxes) {
  if (boxes.empty()) return;
  items_.reserve(boxes.size());
  for (const KN_Mbr& box : boxes) {
    const bool finite = std::isfinite(box.xmin + box.ymin + box.xmax + box.ymax);
    items_.push_back({finite ? box : kEverything, static_cast<int32_t>(items_.size())});
  }
  bounds_.resize(2 * std::bit_ceil(boxes.size() / kLeafBoxes + 1));
  build(1, items_);
}

void KN_BoxTree::build(std::size_t node, std::span<Item> items) {
  KN_Mbr bounds = items[0].box, centres = centre_of(bounds);
  for (const Item& item : items) {
    bounds = KN_Mbr_Union(bounds, item.box);
    centres = KN_Mbr_Union(centres, centre_of(item.box));
  }
  bounds_[node] = bounds;
  if (items.size() <= kLeafBoxes) return;

  const bool wide = centres.xmax - centres.xmin > centres.ymax - centres.ymin;
  const std::size_t half = items.size() / 2;
  std::ranges::nth_element(items, items.begin() + half, {}, [wide](const Item& item) {
    const KN_Mbr centre = centre_of(item.box);
    return wide ? centre.xmin : centre.ymin;
  });
  build(2 * node, items.first(half));
  build(2 * node + 1, items.subspan(half));
}

void KN_BoxTree::find(const KN_Mbr& box, std::vector<int32_t>& found) const {
  found.clear();
  if (!items_.empty()) search(1, items_, box, found);
  std::ranges::sort(found);
}

void KN_BoxTree::search(std::size_t node, std::span<const Item> items, const KN_Mbr& box,
                        std::vector<int32_t>& found) const {
  if (!KN_Mbr_Meets(bounds_[node], box)) return;
  if (items.size() <= kLeafBoxes) {
    for (const Item& item : items)
      if (KN_Mbr_Meets(item.box, box)) found.push_back(item.position);
    return;
  }
  const std::size_t half = items.size() / 2;
  search(2 * node, items.first(half), box, found);
  search(2 * node + 1, items.subspan(half), box, found);
}
