#pragma once

// A place in the host's coordinates, not on the grid.
struct OvCoord {
  double x, y;
  constexpr bool operator==(const OvCoord&) const = default;
};

// Of two places of that or any other record of an x and a y in doubles.
template <class Place>
constexpr double ov_squared_distance(const Place& a, const Place& b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}
