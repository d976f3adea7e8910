#pragma once

// Arithmetic on rectangles. They are closed: a border belongs to its rectangle.

#include <algorithm>

#include "glenvor/records.h"

inline bool KN_Mbr_Is_Empty(const KN_Mbr& box) {
  return box.xmin > box.xmax || box.ymin > box.ymax;
}

// Touching counts. An empty rectangle meets none.
inline bool KN_Mbr_Meets(const KN_Mbr& a, const KN_Mbr& b) {
  return a.xmin <= b.xmax && b.xmin <= a.xmax && a.ymin <= b.ymax && b.ymin <= a.ymax;
}

inline bool KN_Mbr_Contains(const KN_Mbr& outer, const KN_Mbr& inner) {
  return outer.xmin <= inner.xmin && inner.xmax <= outer.xmax && outer.ymin <= inner.ymin &&
         inner.ymax <= outer.ymax;
}

inline KN_Mbr KN_Mbr_Union(const KN_Mbr& a, const KN_Mbr& b) {
  return {std::min(a.xmin, b.xmin), std::min(a.ymin, b.ymin), std::max(a.xmax, b.xmax),
          std::max(a.ymax, b.ymax)};
}

// Empty when they do not meet.
inline KN_Mbr KN_Mbr_Intersection(const KN_Mbr& a, const KN_Mbr& b) {
  return {std::max(a.xmin, b.xmin), std::max(a.ymin, b.ymin), std::min(a.xmax, b.xmax),
          std::min(a.ymax, b.ymax)};
}

// A negative margin shrinks it.
inline KN_Mbr KN_Mbr_Widened(const KN_Mbr& box, double margin) {
  return {box.xmin - margin, box.ymin - margin, box.xmax + margin, box.ymax + margin};
}

// 0 for an empty one.
inline double KN_Mbr_Area(const KN_Mbr& box) {
  return KN_Mbr_Is_Empty(box) ? 0 : (box.xmax - box.xmin) * (box.ymax - box.ymin);
}
