#pragma once

// Polygons and multipolygons as well-known text.

#include <string>

#include "shapes.h"

namespace memory_host {

// Rings may run in any direction. Throws std::invalid_argument for anything but a polygon or a
// multipolygon with two coordinates a point.
Shape read_well_known_text(const std::string& text);
std::string write_well_known_text(const Shape& shape);

}  // namespace memory_host
