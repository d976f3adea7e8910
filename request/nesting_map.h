#pragma once

// How deep the polygons of a run lie in each other, as far as their numbers tell: a polygon stands
// one level above the highest of its neighbours with larger numbers. An operation makes a map,
// lends it to one run and reads the levels afterwards.

#include <cstdint>
#include <map>
#include <set>
#include <utility>

struct KN_NestingMap {
  std::map<int32_t, int32_t> levels;            // by polygon
  std::set<std::pair<int32_t, int32_t>> pairs;  // neighbours, the smaller number first
};

// Notes the polygons on both sides of an edge; 0 stands for none. New polygons start at level 1.
void KN_NestingMap_Add_Pair(KN_NestingMap& map, int32_t a, int32_t b);

// Raises the polygons to their levels.
void KN_NestingMap_Propagate(KN_NestingMap& map);

// 0 for a polygon that was never noted.
int32_t KN_NestingMap_Get_Level(const KN_NestingMap& map, int32_t polygon);
