#pragma once

// How large the example host's shapes are.

#include <cmath>
#include <string>

#include "memory_host.h"

// Positive for a ring that runs clockwise, which need not be closed.
inline double ring_area(const std::vector<memory_host::Vertex>& ring) {
  double twice = 0;
  for (std::size_t i = 2; i < ring.size(); ++i)
    twice += (ring[i].x - ring[0].x) * (ring[i - 1].y - ring[0].y) -
             (ring[i - 1].x - ring[0].x) * (ring[i].y - ring[0].y);
  return twice / 2;
}

inline double shape_area(const memory_host::Shape& shape) {
  double area = 0;
  for (const auto& ring : shape.parts) area += ring_area(ring);
  return area;
}

// Of a line, or of the rings of an area.
inline double outline_length(const memory_host::Shape& shape) {
  double length = 0;
  for (const auto& part : shape.parts)
    for (std::size_t i = 1; i < part.size(); ++i)
      length += std::hypot(part[i].x - part[i - 1].x, part[i].y - part[i - 1].y);
  return length;
}

inline memory_host::Shape stored_shape(const memory_host::Feature& feature) {
  return memory_host::read_shape(feature.shape.data());
}

// The value of a row's attribute, or the empty one.
template <class Value>
Value value_in(const memory_host::Row& row, const std::string& name) {
  for (const memory_host::Attribute& attribute : row)
    if (attribute.name == name) return std::get<Value>(attribute.value);
  return {};
}

// Of all features that have a row with that value as "name".
inline double area_named(const memory_host::Class& cls, const std::string& name) {
  double area = 0;
  for (const auto& [id, feature] : cls.features)
    for (const memory_host::Row& row : feature.rows)
      if (value_in<std::string>(row, "name") == name) area += shape_area(stored_shape(feature));
  return area;
}
