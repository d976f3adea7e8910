/*
 * Cuts each side of a box into count equal segments, giving a closed ring of 4 * count + 1
 * vertices in which no corner is doubled.
 */
#pragma once

#include "tests/writers/writer_fixture.h"

// With so many segments to a side.
inline Part dense_box(double xmin, double ymin, double xmax, double ymax, int count) {
  const Part corners = box(xmin, ymin, xmax, ymax);
  Part ring;
  for (int side = 0; side < 4; ++side) {
    const auto &from = corners[side], &to = corners[side + 1];
    for (int i = 0; i < count; ++i)
      ring.push_back({from.x + (to.x - from.x) * i / count, from.y + (to.y - from.y) * i / count});
  }
  ring.push_back(ring[0]);
  return ring;
}
