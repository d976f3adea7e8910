#pragma once

// Points, lines and polygons, single or multiple, as well-known text.

#include <string>

#include "shapes.h"

namespace memory_host {

// Rings may run in any direction. Throws std::invalid_argument for other types, and unless a point
// has two coordinates.
Shape read_well_known_text(const std::string& text);
std::string write_well_known_text(const Shape& shape);

}  // namespace memory_host
