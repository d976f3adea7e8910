/*
 * Checks that outlines close by counting, for each area and point, the pieces that leave against
 * those that come. Points that balance drop out at once, so an outline that closes exactly leaves
 * nothing behind. What is left over is gathered at the end into groups of ends near each other,
 * and each group has to balance.
 */
#include "exchange/outline_check.h"

#include <algorithm>
#include <cmath>
#include <vector>

void KN_OutlineCheck::count(int64_t area, const OvPoint& at, int64_t leaving) {
  const auto end = loose_.try_emplace({area, at.x, at.y}).first;
  if ((end->second += leaving) == 0) loose_.erase(end);
}

void KN_OutlineCheck::add(int64_t area, const OvPoint& from, const OvPoint& to) {
  if (from == to) return;
  count(area, from, 1);
  count(area, to, -1);
}

void KN_OutlineCheck::add_between(int64_t left, int64_t right, const OvPoint& from,
                                  const OvPoint& to) {
  // With the area on its left, the piece is turned round, which puts the area on the right as
  // add() expects.
  if (left > 1) add(left, to, from);
  if (right > 1) add(right, from, to);
}

// Ends that the clustering draws together cancel each other. In cells as wide as the tolerance,
// what lies near an end is in its own cell or in one beside it.
bool KN_OutlineCheck::all_close(double tolerance) const {
  struct End {
    OvPoint at;
    int64_t leaving;
  };
  using Cell = std::tuple<int64_t, int64_t, int64_t>;  // area, column and row
  const auto in_cells = [=](int64_t value) { return std::llround(value / tolerance); };
  std::map<Cell, std::vector<End>> cells;
  for (const auto& [place, leaving] : loose_) {
    const auto [area, x, y] = place;
    cells[{area, in_cells(x), in_cells(y)}].push_back({{x, y}, leaving});
  }

  std::vector<End> group;
  const auto take_near = [&](const OvPoint& at, const Cell& cell) {
    const auto found = cells.find(cell);
    if (found == cells.end()) return;
    std::vector<End>& ends = found->second;
    // Ends within the tolerance go to the back, where they can be cut off in one piece.
    const auto near = std::partition(ends.begin(), ends.end(), [&](const End& end) {
      return std::hypot(end.at.x - at.x, end.at.y - at.y) > tolerance;
    });
    group.insert(group.end(), near, ends.end());
    ends.erase(near, ends.end());
    if (ends.empty()) cells.erase(found);
  };
  while (!cells.empty()) {
    auto& [cell, ends] = *cells.begin();
    // Copied, because take_near may erase this cell.
    const int64_t area = std::get<0>(cell);
    group.assign(1, ends.back());
    ends.pop_back();
    int64_t leaving = 0;
    // The group grows while it is walked, so ends chain: with a tolerance of 10, ends at 0, 8 and
    // 16 form one group.
    for (std::size_t i = 0; i < group.size(); ++i) {
      const OvPoint at = group[i].at;
      leaving += group[i].leaving;
      for (const int column : {-1, 0, 1})
        for (const int row : {-1, 0, 1})
          take_near(at, {area, in_cells(at.x) + column, in_cells(at.y) + row});
    }
    if (leaving != 0) return false;
  }
  return true;
}
