/*
 * Builds grids of closed rings around the origin, and finds the box that two such grids fill. Each
 * vertex is computed from its whole-number position in the grid: a hash of that position shifts
 * it, and the turned layer is rotated only after the shift. No vertex is handed from one ring to
 * the next, so neighbours fit together solely because equal positions give equal coordinates.
 */
#pragma once

// Two layers of parcels that cross each other. Each parcel is an irregular quadrilateral with three
// more vertices inside every side.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "shapes.h"

using memory_host::Vertex;
using Ring = std::vector<Vertex>;
using Layer = std::vector<Ring>;

constexpr double kParcelSize = 100;
constexpr double kSlope = 0.5;  // radians between the layers

struct Size {
  int columns, rows;
};
constexpr Size kSizes[] = {{125, 100}, {200, 125}, {250, 200}, {400, 250}};

// The same number for the same place, so that neighbours share their vertices.
inline double offset(uint64_t seed) {
  seed = (seed ^ (seed >> 30)) * 0xbf58476d1ce4e5b9;
  seed = (seed ^ (seed >> 27)) * 0x94d049bb133111eb;
  // The shift leaves 53 bits, which a double holds exactly, so the result runs from -0.5 up to but
  // not including 0.5. Seed 0 stays 0 and gives -0.5.
  return static_cast<double>((seed ^ (seed >> 31)) >> 11) / 9007199254740992.0 - 0.5;
}

inline Layer make_layer(const Size& size, bool turned) {
  constexpr int kSteps = 4;  // from corner to corner
  const double sine = turned ? std::sin(kSlope) : 0, cosine = turned ? std::cos(kSlope) : 1;
  const auto displaced = [turned](double x, double y, int column, int row, double reach) {
    const uint64_t place = (uint64_t{turned} << 62) + (uint64_t(column) << 32) + 2 * uint64_t(row);
    return Vertex{x + reach * offset(place), y + reach * offset(place + 1)};
  };
  const auto corner = [&](int column, int row) {
    return displaced(kParcelSize * (column - size.columns / 2), kParcelSize * (row - size.rows / 2),
                     kSteps * column, kSteps * row, 0.4 * kParcelSize);
  };
  // Positions count in quarters of a parcel and must lie on a side, with one remainder 0. Position
  // (6, 4) has step 2, so it starts halfway from corner(1, 1) to corner(2, 1).
  const auto vertex = [&](int column, int row) {
    const int c = column / kSteps, r = row / kSteps, step = column % kSteps + row % kSteps;
    Vertex at = corner(c, r);
    if (step != 0) {
      const Vertex end = column % kSteps != 0 ? corner(c + 1, r) : corner(c, r + 1);
      const double part = double(step) / kSteps;
      at = displaced(at.x + part * (end.x - at.x), at.y + part * (end.y - at.y), column, row,
                     0.05 * kParcelSize);
    }
    return Vertex{cosine * at.x - sine * at.y, sine * at.x + cosine * at.y};
  };
  Layer layer;
  for (int row = 0; row < kSteps * size.rows; row += kSteps) {
    for (int column = 0; column < kSteps * size.columns; column += kSteps) {
      Ring& ring = layer.emplace_back();
      for (int i = 0; i < kSteps; ++i) ring.push_back(vertex(column, row + i));
      for (int i = 0; i < kSteps; ++i) ring.push_back(vertex(column + i, row + kSteps));
      for (int i = kSteps; i > 0; --i) ring.push_back(vertex(column + kSteps, row + i));
      // Runs down to 0 to repeat the first vertex, which closes the ring at 17 vertices.
      for (int i = kSteps; i >= 0; --i) ring.push_back(vertex(column + i, row));
    }
  }
  return layer;
}

inline KN_Mbr extent_of(const Layer& first, const Layer& second) {
  KN_Mbr extent{};
  for (const Layer* layer : {&first, &second})
    for (const Ring& ring : *layer)
      for (const Vertex& at : ring)
        extent = {std::min(extent.xmin, at.x), std::min(extent.ymin, at.y),
                  std::max(extent.xmax, at.x), std::max(extent.ymax, at.y)};
  return extent;
}
