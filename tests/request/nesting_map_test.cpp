/*
 * Checks the propagation of nesting levels against a slow version that lifts polygons step by
 * step, first on a small map with known levels and then on 300 random ones from a fixed seed.
 */
#include "request/nesting_map.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// A polygon rises by one, pass after pass, while a neighbour with a larger number stands at its
// level.
std::map<int32_t, int32_t> levels_by_passes(const KN_NestingMap& map) {
  std::map<int32_t, int32_t> levels = map.levels;
  for (bool changed = true; changed;) {
    changed = false;
    // Ascending order moves a polygon before its larger neighbours, so none of them gets past it;
    // if one did, the test for equal levels would no longer lift the polygon.
    for (auto& [polygon, level] : levels) {
      const int32_t old = level;
      for (const auto& [smaller, larger] : map.pairs)
        if (smaller == polygon && levels[larger] == old) level = old + 1;
      changed |= level != old;
    }
  }
  return levels;
}

TEST(NestingMap, RaisesPolygonsAboveNeighboursWithLargerNumbers) {
  KN_NestingMap map;
  KN_NestingMap_Add_Pair(map, 5, 7);
  KN_NestingMap_Add_Pair(map, 9, 7);
  KN_NestingMap_Add_Pair(map, 0, 4);
  KN_NestingMap_Add_Pair(map, 0, 0);
  KN_NestingMap_Propagate(map);
  EXPECT_EQ(map.levels, (std::map<int32_t, int32_t>{{4, 1}, {5, 3}, {7, 2}, {9, 1}}));
  EXPECT_EQ(KN_NestingMap_Get_Level(map, 6), 0);

  std::mt19937 random(7);
  for (int32_t round = 0; round < 300; ++round) {
    KN_NestingMap graph;
    const uint32_t polygons = 2 + random() % 12, edges = random() % 30;
    for (uint32_t i = 0; i < edges; ++i) {
      // a and b can be equal. Such a pair must not stay in the map, or levels_by_passes would
      // raise its polygon for ever.
      const int32_t a = 1 + random() % polygons, b = 1 + random() % polygons;
      KN_NestingMap_Add_Pair(graph, a, b);
    }
    const std::map<int32_t, int32_t> expected = levels_by_passes(graph);
    KN_NestingMap_Propagate(graph);
    ASSERT_EQ(graph.levels, expected) << "round " << round;
  }
}

}  // namespace
