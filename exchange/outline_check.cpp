#include "exchange/outline_check.h"

#include <algorithm>
#include <cmath>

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
  if (left > 1) add(left, to, from);
  if (right > 1) add(right, from, to);
}

bool KN_OutlineCheck::all_close(double tolerance) const {
  auto ends = loose_;
  for (auto end = ends.begin(); end != ends.end(); ++end) {
    const auto [area, x, y] = end->first;
    for (auto other = std::next(end); end->second != 0; ++other) {
      if (other == ends.end()) return false;
      const auto [other_area, other_x, other_y] = other->first;
      if (other_area != area || other_x - x > tolerance) return false;
      if (std::hypot(other_x - x, other_y - y) > tolerance) continue;
      // As far as the signs differ.
      const int64_t joined = std::clamp(-other->second, std::min<int64_t>(end->second, 0),
                                        std::max<int64_t>(end->second, 0));
      end->second -= joined;
      other->second += joined;
    }
  }
  return true;
}
