/*
 * Measures how deeply boxes lie over each other, in groups of eight neighbours. Both tests go
 * through depths_in, which orders the boxes along a space-filling curve, feeds them to a KN_Spread
 * and takes one depth per group. One test then looks at the deepest group, the other at the share
 * of groups that are deep. Since KN_Spread compares every pair it holds, small groups keep the
 * work from growing with the square of the input.
 */
#include "tiling/heaps.h"

#include <algorithm>
#include <cfloat>
#include <tuple>
#include <utility>

namespace {

constexpr std::size_t kNeighbours = 8;  // that are looked at together

// Hilbert's curve through 2^32 by 2^32 cells: a town has many of them, also where a stray feature
// makes the extent as wide as the world.
uint64_t place_on_curve(const KN_Mbr& box, const KN_Mbr& extent) {
  constexpr uint32_t kLast = UINT32_MAX;
  // One side for both axes keeps the cells square, and DBL_MIN keeps the division defined when the
  // extent is a single point.
  const double side = std::max({extent.xmax - extent.xmin, extent.ymax - extent.ymin, DBL_MIN});
  const auto cell = [&](double middle, double low) {
    return static_cast<uint32_t>(std::clamp((middle - low) / side, 0.0, 1.0) * kLast);
  };
  uint32_t x = cell((box.xmin + box.xmax) / 2, extent.xmin);
  uint32_t y = cell((box.ymin + box.ymax) / 2, extent.ymin);
  uint64_t place = 0;
  for (uint32_t half = kLast / 2 + 1; half > 0; half /= 2) {
    const bool right = x & half, upper = y & half;
    // Appends two bits per level: lower left 0, upper left 1, upper right 2, lower right 3. The 32
    // levels fill the 64 bits exactly. Upper quarters keep their orientation, while lower ones
    // swap the axes, the right one after mirroring both, so that the curve stays connected.
    place = 4 * place + ((3 * right) ^ upper);
    if (upper) continue;
    if (right) {
      x = kLast - x;
      y = kLast - y;
    }
    std::swap(x, y);
  }
  return place;
}

// Of all neighbours.
std::vector<double> depths_in(std::span<const KN_Mbr> boxes) {
  std::vector<double> depths;
  KN_Spread spread;
  for (std::size_t count = 0; const std::size_t position : KN_Sort_By_Place(boxes)) {
    spread.add(boxes[position]);
    // The exchange empties the spread for the next group. A remainder of fewer than eight is
    // dropped, so 20 boxes give two depths and 7 give none.
    if (++count % kNeighbours == 0) depths.push_back(std::exchange(spread, {}).depth());
  }
  return depths;
}

}  // namespace

void KN_Spread::add(const KN_Mbr& box) {
  // Runs before the box is stored, so each pair counts once and no box meets itself. Two equal
  // boxes of area 10 share 10 on a ground of 20, which is a depth of 1.
  for (const KN_Mbr& other : boxes_) shared_ += KN_Mbr_Area(KN_Mbr_Intersection(box, other));
  ground_ += KN_Mbr_Area(box);
  around_ = KN_Mbr_Union(around_, box);
  boxes_.push_back(box);
}

bool KN_Areas_Lie_In_Heaps(std::span<const KN_Mbr> boxes) {
  const std::vector<double> depths = depths_in(boxes);
  // The maximum of an empty range is undefined, so the emptiness test has to come first.
  return !depths.empty() && std::ranges::max(depths) > 2 * KN_Spread::kHeapDepth;
}

bool KN_Areas_Lie_Mostly_In_Heaps(std::vector<KN_Mbr> boxes) {
  const auto sides = [](const KN_Mbr& box) {
    return std::tuple(box.xmin, box.ymin, box.xmax, box.ymax);
  };
  // Unique only drops equal neighbours, so copies must be sorted next to each other first.
  std::ranges::sort(boxes, {}, sides);
  const auto copies = std::ranges::unique(boxes, {}, sides);
  boxes.erase(copies.begin(), copies.end());
  const std::vector<double> depths = depths_in(boxes);
  const auto is_heap = [](double depth) { return depth > KN_Spread::kHeapDepth; };
  // A strict majority: of five groups three must be heaps, and with no groups the answer is false.
  return 2 * std::ranges::count_if(depths, is_heap) > std::ssize(depths);
}

std::vector<std::size_t> KN_Sort_By_Place(std::span<const KN_Mbr> boxes) {
  KN_Mbr extent = KN_EMPTY_MBR;
  for (const KN_Mbr& box : boxes) extent = KN_Mbr_Union(extent, box);
  std::vector<std::pair<uint64_t, std::size_t>> places;
  // The size before the insertion is the position of this box. It also breaks ties in the sort, so
  // boxes in the same cell keep their input order.
  for (const KN_Mbr& box : boxes) places.emplace_back(place_on_curve(box, extent), places.size());
  std::ranges::sort(places);
  std::vector<std::size_t> order;
  for (const auto& [place, position] : places) order.push_back(position);
  return order;
}

std::vector<KN_Mbr> KN_Boxes_Of(const KN_FeatureBoxIndex& index) {
  std::vector<KN_Mbr> boxes;
  for (const KN_FeatureBox& area : index.boxes) boxes.push_back(area.box);
  return boxes;
}
