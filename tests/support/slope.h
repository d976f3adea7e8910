#pragma once

// Heights and measures that follow from the place, so that they can be checked at any new vertex.

#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/measures.h"

inline std::vector<memory_host::Vertex> on_slope(std::vector<memory_host::Vertex> part) {
  for (memory_host::Vertex& at : part) at = {at.x, at.y, at.x + at.y / 2, at.x / 4 + 2 * at.y};
  return part;
}

// In those values that the class has.
inline testing::AssertionResult lies_on_slope(const memory_host::Class& cls) {
  constexpr double kSlack = 0.01;
  for (const auto& [id, feature] : cls.features) {
    for (const auto& part : stored_shape(feature).parts) {
      for (const memory_host::Vertex& at : part) {
        const memory_host::Vertex wanted = on_slope({at})[0];
        if ((cls.has_z && std::abs(at.z - wanted.z) > kSlack) ||
            (cls.has_m && std::abs(at.m - wanted.m) > kSlack))
          return testing::AssertionFailure() << at.x << ' ' << at.y << ' ' << at.z << ' ' << at.m;
      }
    }
  }
  return testing::AssertionSuccess();
}

// Of features that have one part.
inline double length_with_parentage(const memory_host::Class& cls) {
  double length = 0;
  for (const auto& [id, feature] : cls.features) {
    const auto part = stored_shape(feature).parts.at(0);
    for (std::size_t word = 1; word < feature.parentage.size(); word += 3) {
      const auto first = part.begin() + feature.parentage[word] - 1;
      length += outline_length({.parts = {{first, first + feature.parentage[word + 1] + 1}}});
    }
  }
  return length;
}
