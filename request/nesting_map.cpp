#include "request/nesting_map.h"

#include <algorithm>
#include <ranges>

void KN_NestingMap_Add_Pair(KN_NestingMap& map, int32_t a, int32_t b) {
  for (const int32_t polygon : {a, b})
    if (polygon != 0) map.levels.try_emplace(polygon, 1);
  if (a != 0 && b != 0 && a != b) map.pairs.emplace(std::min(a, b), std::max(a, b));
}

// From the largest number downwards, so that a neighbour's level is final when it is asked for.
void KN_NestingMap_Propagate(KN_NestingMap& map) {
  for (const auto& [polygon, neighbour] : std::views::reverse(map.pairs)) {
    int32_t& level = map.levels[polygon];
    level = std::max(level, map.levels[neighbour] + 1);
  }
}

int32_t KN_NestingMap_Get_Level(const KN_NestingMap& map, int32_t polygon) {
  const auto found = map.levels.find(polygon);
  return found == map.levels.end() ? 0 : found->second;
}
