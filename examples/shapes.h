#pragma once

// Shape buffers from points and back. The format stands in glenvor/shapes.h.

#include <glenvor/glenvor.h>

#include <cstddef>
#include <limits>
#include <vector>

namespace memory_host {

constexpr double kNoValue = std::numeric_limits<double>::lowest();

struct Vertex {
  double x = 0, y = 0;
  double z = kNoValue, m = kNoValue;
  int32_t id = 0;

  bool operator==(const Vertex&) const = default;
};

enum class Geometry : int32_t { point = 1, polyline = 3, polygon = 5, multipoint = 8 };

// Points and multipoints have one part. Rings repeat their first vertex at the end; outer rings run
// clockwise.
struct Shape {
  Geometry geometry = Geometry::point;
  std::vector<std::vector<Vertex>> parts;
  bool has_z = false, has_m = false, has_ids = false;

  bool operator==(const Shape&) const = default;
};

std::vector<int32_t> write_shape(const Shape& shape);
Shape read_shape(const int32_t* words);

// The length of a shape buffer, for copying it, and its box.
std::size_t shape_words(const int32_t* words);
KN_Mbr shape_box(const int32_t* words);

}  // namespace memory_host
