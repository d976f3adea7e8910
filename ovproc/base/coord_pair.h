#pragma once

// A place in the host's coordinates, not on the grid.
struct OvCoord {
  double x, y;
  constexpr bool operator==(const OvCoord&) const = default;
};
