#pragma once

// Random features that lie on top of each other in a square of 60, and two circles to cut them
// with. Every vertex has a Z and an M value; a class says whether they count.

#include <cmath>
#include <numbers>
#include <random>

#include "memory_host.h"

class Heaps {
 public:
  using Part = std::vector<memory_host::Vertex>;
  static constexpr double kLow = 20, kHigh = 80;

  explicit Heaps(uint32_t seed = 1) : random_(seed) {}

  memory_host::Vertex spot() { return with_values(between(kLow, kHigh), between(kLow, kHigh)); }

  // Five steps of up to 3 in each direction.
  Part walk() {
    Part line{spot()};
    for (int step = 0; step < 5; ++step) {
      const double east = between(-3, 3), north = between(-3, 3);
      line.push_back(with_values(line.back().x + east, line.back().y + north));
    }
    return line;
  }

  // A 16-gon of radius 8.
  Part disc() { return ring(spot(), 8, 16); }

  // They overlap each other.
  static std::vector<Part> circles() {
    return {ring({40, 50, 1, 2}, 18, 100), ring({62, 52, 3, 4}, 15, 100)};
  }

 private:
  double between(double low, double high) {
    return std::uniform_real_distribution(low, high)(random_);
  }
  memory_host::Vertex with_values(double x, double y) {
    return {x, y, std::round(between(0, 100)), std::round(between(0, 100))};
  }
  static Part ring(const memory_host::Vertex& centre, double radius, int corners) {
    Part ring;
    for (int i = 0; i <= corners; ++i) {
      const double angle = 2 * std::numbers::pi * (i % corners) / corners;
      ring.push_back({centre.x + radius * std::sin(angle), centre.y + radius * std::cos(angle),
                      centre.z, centre.m});
    }
    return ring;
  }

  std::mt19937 random_;
};
